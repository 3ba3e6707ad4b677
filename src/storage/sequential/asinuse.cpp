// What memory knows of volumes: who writes or reads them at the moment, and which ones had errors.
#include <algorithm>
#include <array>
#include <list>

#include "device/pvr.h"
#include "kernel/options.h"
#include "kernel/process.h"
#include "messages/storage.h"
#include "storage/sequential/as_private.h"

static pkMutex mutex("&ASV->usesMutex");
static std::list<AsUse> uses GUARDED_BY(mutex);
static std::vector<AsErrors> errors GUARDED_BY(mutex); // in the order of their first one

AsUsed::AsUsed(AsUse made)
    : note({made.isOutput ? MediaState::outputInUse : MediaState::inputInUse, made.poolName, made.name})
{
    made.user = pkGetThreadContext();
    const Locked lock(mutex);
    use = &uses.emplace_back(std::move(made));
}

AsUsed::~AsUsed()
{
    const Locked lock(mutex);
    uses.remove_if([this](const AsUse& one) { return &one == use; });
}

std::vector<AsUse> asListUses()
{
    const Locked lock(mutex);
    return {uses.begin(), uses.end()};
}

std::set<std::uint32_t> asListOutputs()
{
    const Locked lock(mutex);
    std::set<std::uint32_t> volumes;
    for (const AsUse& one : uses)
        if (one.isOutput) volumes.insert(one.volume);
    return volumes;
}

bool asIsUsed(std::uint32_t volume)
{
    const Locked lock(mutex);
    return std::any_of(uses.begin(), uses.end(), [=](const AsUse& one) { return one.volume == volume; });
}

bool asIsMountedAnew(const SequentialVolume& volume)
{
    static std::map<std::array<std::uint32_t, 3>, std::uint32_t> mounted GUARDED_BY(
        mutex); // by whom, and in which pool
    const ThreadContext user = pkGetThreadContext();
    const std::array key{user.process ? 0 : user.session, user.process, static_cast<std::uint32_t>(volume.pool)};
    const Locked lock(mutex);
    const auto last = mounted.find(key);
    if (last != mounted.end() && last->second == volume.id) return false;
    std::erase_if(mounted, [&](const auto& one) { return one.second == volume.id || one.first == key; });
    mounted[key] = volume.id;
    return true;
}

// ---- Errors --------------------------------------------------------------------------------------------------------

void asCountError(std::uint32_t volume, const std::string& name)
{
    if (options.scratchVolumeErrors == 0) return;
    const Locked lock(mutex);
    auto at = std::find_if(errors.begin(), errors.end(), [=](const AsErrors& one) { return one.volume == volume; });
    if (at == errors.end()) at = errors.insert(at, {volume, name, 0});
    at->count++;
}

std::vector<AsErrors> asListErrors()
{
    const Locked lock(mutex);
    return errors;
}

bool asForgetErrors(std::uint32_t volume)
{
    const Locked lock(mutex);
    return std::erase_if(errors, [=](const AsErrors& one) { return one.volume == volume; }) > 0;
}
