/*
 * Answers whether a storage agent reaches a device class by asking a function that is registered
 * at run time, and translates the directory in a volume's name. Until pvrSetAgentPaths() has been
 * called, no agent reaches anything.
 */
#include "device/pvrlanfree.h"

#include <atomic>

static std::atomic<PvrAgentPaths> findPath{nullptr};

void pvrSetAgentPaths(PvrAgentPaths find) { findPath = find; }

// Replaces the directory in the volume's name with the agent's name for it. Subdirectories are tried first.
static bool rename(const PvrAgentPath& path, std::string& volume)
{
    // The map is sorted, so going backwards meets /a/b before /a, and the longer match wins.
    for (auto at = path.directories.rbegin(); at != path.directories.rend(); ++at) {
        if (!volume.starts_with(at->first + "/")) continue;
        volume.replace(0, at->first.size(), at->second);
        return true;
    }
    return path.directories.empty();
}

static bool hasPath(const std::string& agent, const DevClass& devClass, PvrAgentPath& path)
{
    // Copied once, so that the test for null and the call see the same function.
    const PvrAgentPaths find = findPath;
    return find && find(agent, devClass, path);
}

bool pvrTestLanFreePath(const std::string& agent, const DevClass& devClass, std::string* volume)
{
    PvrAgentPath path;
    return hasPath(agent, devClass, path) && (!volume || rename(path, *volume));
}

bool pvrReachesNewVolumes(const std::string& agent, const DevClass& devClass)
{
    PvrAgentPath path;
    const auto isKnown = [&path](const std::string& directory) { return path.directories.contains(directory); };
    return hasPath(agent, devClass, path) &&
           (path.directories.empty() || std::all_of(devClass.directories.begin(), devClass.directories.end(), isKnown));
}
