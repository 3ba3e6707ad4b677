// Keeps in memory, for each disk pool and copy pool, the id below which all bitfiles have copies.
#include "bitfile/bf_private.h"
#include "bitfile/bfbackup.h"
#include "platform/mutex.h"

using Pools = std::pair<std::int32_t, std::int32_t>; // a pool and a copy pool

static PkMutex mutex("copied disk files");
// A pair without an entry begins at 0, which means that nothing is known to be copied.
static std::map<Pools, std::uint64_t> allCopied GUARDED_BY(mutex); // the first bitfile that may lack a copy
static std::set<DfBackup*> running GUARDED_BY(mutex);
static std::set<const DfAddedBitfiles*> uncommitted GUARDED_BY(mutex);

// Bounds are only lowered here. A backup that is running must hear of it too, or its result would
// raise the bound again.
template <typename Wanted> static void mayLackCopies(std::uint64_t first, const Wanted& isWanted) REQUIRES(mutex)
{
    for (auto& [pools, upTo] : allCopied)
        if (isWanted(pools)) upTo = std::min(upTo, first);
    for (DfBackup* const one : running)
        if (isWanted(one->pools)) one->newcomer = std::min(one->newcomer, first);
}

void DfAddedBitfiles::add(std::int32_t pool, std::uint64_t id)
{
    const Locked lock(mutex);
    uncommitted.insert(this);
    const auto [first, isNew] = firsts.emplace(pool, id);
    if (!isNew) first->second = std::min(first->second, id);
    mayLackCopies(id, [pool](const Pools& pools) { return pools.first == pool; });
}

DfAddedBitfiles::~DfAddedBitfiles()
{
    // Without an entry in `firsts`, add() has never put this object into `uncommitted`.
    if (firsts.empty()) return;
    const Locked lock(mutex);
    uncommitted.erase(this);
}

DfBackup::DfBackup(std::int32_t pool, std::int32_t copyPool) : pools(pool, copyPool)
{
    const Locked lock(mutex);
    first = allCopied[pools];
    // These bitfiles may be invisible to the backup and still be committed while it runs.
    for (const DfAddedBitfiles* const one : uncommitted)
        if (const auto found = one->firsts.find(pool); found != one->firsts.end())
            newcomer = std::min(newcomer, found->second);
    running.insert(this);
}

DfBackup::~DfBackup()
{
    const Locked lock(mutex);
    running.erase(this);
}

void DfBackup::succeeded(std::uint64_t missing) const
{
    const Locked lock(mutex);
    // Only this can raise a bound. If the backup missed nothing below 800 but bitfile 500 was
    // added meanwhile, the bound becomes 500.
    allCopied[pools] = std::min(newcomer, missing);
}

void dfNoteLostCopies(const std::set<std::int32_t>& pools)
{
    const Locked lock(mutex);
    mayLackCopies(0, [&pools](const Pools& of) { return pools.count(of.second) > 0; });
}
