// Agents are other machines: what is one directory for the server and for them can have two names.
#include "device/pvrlanfree.h"

#include <atomic>

static std::atomic<PvrAgentPaths> findPath{nullptr};

void pvrSetAgentPaths(PvrAgentPaths find) { findPath = find; }

static void rename(const DevClass& devClass, const PvrAgentPath& path, std::string& volume)
{
    const std::size_t count = std::min(devClass.directories.size(), path.directories.size());
    for (std::size_t i = 0; i < count; i++) {
        const std::string& here = devClass.directories[i];
        if (!volume.starts_with(here + "/")) continue;
        volume.replace(0, here.size(), path.directories[i]);
        return;
    }
}

bool pvrTestLanFreePath(const std::string& agent, const DevClass& devClass, std::string* volume)
{
    const PvrAgentPaths find = findPath;
    PvrAgentPath path;
    if (!find || !find(agent, devClass, path)) return false;
    if (volume) rename(devClass, path, *volume);
    return true;
}
