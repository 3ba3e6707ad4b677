// The volumes of a pool that are still to be worked through, shared by all processes of a run.
#pragma once

#include <memory>
#include <vector>

#include "movement/moveprocess.h"
#include "platform/mutex.h"
#include "storage/ss.h"

struct VolumeJob {
    PoolVolume volume{};
    bool reclaims = false;                  // the volume is to be reclaimed, not migrated
    bool isOut = false;                     // cannot be read
    std::shared_ptr<const SsLease> lease{}; // null: the volume is not leased
    std::vector<std::uint32_t> nodes{};     // not empty: in place of a volume, the data of these nodes in a disk pool
};

class VolumeList
{
public:
    explicit VolumeList(std::vector<VolumeJob> jobs) : jobs(std::move(jobs)) {}
    bool next(VolumeJob& job)
    {
        const Locked lock(mutex);
        if (jobs.empty()) return false;
        job = std::move(jobs.back());
        jobs.pop_back();
        return true;
    }

    // Ends a process's work on a volume. If it was broken off, the others take the volume up again, as the last one: it
    // can itself be the reason.
    void done(VolumeJob job, BfRc rc)
    {
        const Locked lock(mutex);
        if (rc && !bfConcernsOnlySomeFiles(rc)) jobs.insert(jobs.begin(), std::move(job));
    }

    std::size_t left() const
    {
        const Locked lock(mutex);
        return jobs.size();
    }

private:
    mutable PkMutex mutex{"volumes to be worked on"};
    std::vector<VolumeJob> jobs GUARDED_BY(mutex);
};

struct VolumeCandidate {
    PoolVolume volume{};
    VolumeStatus status{};
};
[[nodiscard]] bool bfFindVolumes(TmTxnDesc* txn, const StoragePool& pool, std::vector<VolumeCandidate>& found);
