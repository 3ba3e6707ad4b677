// What is still to be worked through in a pool, volume by volume, for all processes that do so.
#pragma once

#include <memory>
#include <vector>

#include "platform/mutex.h"
#include "storage/ss.h"

struct VolumeJob {
    PoolVolume volume{};
    bool reclaims = false;                  // into its own pool or that for reclamations, not into the next one
    bool isOut = false;                     // it cannot be read
    std::shared_ptr<const SsLease> lease{}; // when it was taken at once
    std::vector<std::uint32_t> nodes{};     // in place of a volume: what these have in a disk pool
};

class VolumeList
{
public:
    explicit VolumeList(std::vector<VolumeJob> jobs) : jobs(std::move(jobs)) {}
    bool next(VolumeJob& job) // the last one; false: there is none
    {
        const Locked lock(mutex);
        if (jobs.empty()) return false;
        job = std::move(jobs.back());
        jobs.pop_back();
        return true;
    }

    std::size_t left() const
    {
        const Locked lock(mutex);
        return jobs.size();
    }

private:
    mutable pkMutex mutex{"volumes to be worked on"};
    std::vector<VolumeJob> jobs GUARDED_BY(mutex);
};

struct VolumeCandidate {
    PoolVolume volume{};
    VolumeStatus status{};
};
[[nodiscard]] bool BfFindVolumes(tmTxnDesc* txn, const StoragePool& pool, std::vector<VolumeCandidate>& found);
