// Up to which number all bitfiles of a disk pool have copies in another pool, so that the next backup of the pool looks
// only at those behind it. That is known as long as the server runs. Whatever comes into the pool, and numbers can come
// late or return, takes it back to its own.
#include <limits>

#include "bitfile/bf_private.h"
#include "bitfile/bfbackup.h"
#include "platform/mutex.h"

namespace
{
constexpr std::uint64_t all = std::numeric_limits<std::uint64_t>::max();
struct Copied {
    std::uint64_t upTo = 0;     // without this one
    std::uint64_t newcomer = 0; // the first one since the last backup has begun
};
} // namespace

static pkMutex mutex("&BFV->copied");
static std::map<std::pair<std::int32_t, std::int32_t>, Copied> allCopied GUARDED_BY(mutex); // by pool and copy pool
static std::set<const DfNewcomers*> uncommitted GUARDED_BY(mutex);

void DfNewcomers::add(std::int32_t pool, std::uint64_t id)
{
    const Locked lock(mutex);
    uncommitted.insert(this);
    const auto [first, isNew] = firsts.emplace(pool, id);
    if (!isNew) first->second = std::min(first->second, id);
    for (auto& [pools, copied] : allCopied) {
        if (pools.first != pool) continue;
        copied.upTo = std::min(copied.upTo, id);
        copied.newcomer = std::min(copied.newcomer, id);
    }
}

DfNewcomers::~DfNewcomers()
{
    if (firsts.empty()) return;
    const Locked lock(mutex);
    uncommitted.erase(this);
}

std::uint64_t dfBeginBackup(std::int32_t pool, std::int32_t copyPool)
{
    const Locked lock(mutex);
    Copied& copied = allCopied[{pool, copyPool}];
    copied.newcomer = all;
    for (const DfNewcomers* const one : uncommitted)
        if (const auto first = one->firsts.find(pool); first != one->firsts.end())
            copied.newcomer = std::min(copied.newcomer, first->second);
    return copied.upTo;
}

void dfEndBackup(std::int32_t pool, std::int32_t copyPool, std::uint64_t missing)
{
    const Locked lock(mutex);
    Copied& copied = allCopied[{pool, copyPool}];
    copied.upTo = std::min(copied.newcomer, missing);
}

void dfNoteLostCopies(const std::set<std::int32_t>& pools)
{
    const Locked lock(mutex);
    for (auto& [of, copied] : allCopied)
        if (pools.count(of.second) > 0) copied = {};
}
