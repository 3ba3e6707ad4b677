// Lists of the sequential volumes in use, and of errors on scratch volumes.
#include <algorithm>
#include <array>
#include <list>

#include "device/mms/mmsmounted.h"
#include "kernel/options.h"
#include "storage/sequential/as_private.h"

// Keeps lists, shared by all threads, of volumes in use and of error counts, with one mutex for
// all of them. An AsUsed object enters its use when it is made and takes it out when it is
// destroyed. The listing functions return copies, so callers can go through them without the lock.
static PkMutex mutex("sequential volumes in use");
// A list, because each AsUsed keeps a pointer to its element, which stays valid while other
// elements come and go or it is spliced elsewhere.
static std::list<AsUse> uses GUARDED_BY(mutex);
static std::list<AsUse> forgotten GUARDED_BY(mutex); // removed from the list while still in use
static std::vector<AsErrors> errors GUARDED_BY(mutex);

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
    // Compares addresses, since one volume can have several uses. Both lists are searched because
    // asForgetUses may have moved the element.
    for (std::list<AsUse>* const all : {&uses, &forgotten})
        all->remove_if([this](const AsUse& one) { return &one == use; });
}

bool asForgetUses(std::uint32_t volume)
{
    const Locked lock(mutex);
    const std::size_t before = uses.size();
    for (auto one = uses.begin(); one != uses.end();) {
        // Taken before the splice, after which the iterator would lead on through the other list.
        const auto next = std::next(one);
        if (one->volume == volume) forgotten.splice(forgotten.end(), uses, one);
        one = next;
    }
    return uses.size() < before;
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

// True the first time a combination is seen. With a mount number, all users share one key; without
// one, the caller's context tells uses apart. For volume 7, process 3 and session 12 the key is
// {7, 0, 0, 3}, so session 13 of that process gets false.
bool asIsMountedAnew(const SequentialVolume& volume)
{
    static constexpr std::size_t most = 10'000;
    static std::set<std::array<std::uint64_t, 4>> counted GUARDED_BY(mutex);
    const DevClassPointer devClass = pvrFindDevClass(volume.classId);
    const std::uint64_t mount = devClass ? mmsMountOf(devClass->library, volume.name) : 0;
    const ThreadContext user = mount ? ThreadContext{} : pkGetThreadContext();
    const Locked lock(mutex);
    // Bounds the memory; after this, combinations seen before count as new once more.
    if (counted.size() >= most) counted.clear();
    return counted.insert({volume.id, mount, user.process ? 0 : user.session, user.process}).second;
}

// ---- Errors --------------------------------------------------------------------------------------------------------

void asCountError(std::uint32_t volume, const std::string& name)
{
    if (options.scratchVolumeErrors == 0) return;
    const Locked lock(mutex);
    auto at = std::find_if(errors.begin(), errors.end(), [=](const AsErrors& one) { return one.volume == volume; });
    // Inserting can move the elements, so the iterator is renewed. The entry starts at 0 and the
    // line below makes it 1.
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
