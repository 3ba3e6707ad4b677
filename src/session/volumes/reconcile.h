// All volumes that another server keeps for this one:
//
//     VolumeReconciliation there;
//     if (int rc = there.beginReconcile("FAR")) return rc;
//     for (const ReconcileVolume& volume : there.volumes) ...
#pragma once

#include "session/volumes/volumesession.h"

struct ReconcileVolume {
    std::string prefix{}, name{}, use{}, deviceClass{};
    std::uint64_t size = 0;
    Date marked{};
    bool isMarked = false;
    bool isDamaged = false;
    bool isWhole = false;                // false: objects are missing, or do not belong together
    std::vector<VolumeObject> objects{}; // begins with the volume's first object, if that exists
};
std::vector<ReconcileVolume> smGroupVolumes(std::vector<VolumeObject> objects);

class VolumeReconciliation // servRefused: the volumes can only be read
{
public:
    ~VolumeReconciliation();
    [[nodiscard]] ServRc beginReconcile(const std::string& server); // fills `volumes`
    // Marks the volume for deletion after the grace period, or withdraws the mark.
    [[nodiscard]] ServRc markReconcileVolume(const ReconcileVolume& volume, bool isMarked);
    [[nodiscard]] ServRc renameReconcileVolume(const ReconcileVolume& volume, const std::string& prefix);
    void cancel(); // may come from any thread

    std::vector<ReconcileVolume> volumes;

private:
    ServRc provideSession();
    ServRc end(ServRc rc);

    std::string server;
    VolumeSessionPointer session;
    PkMutex mutex{"reconciling session"};
    Session conversation GUARDED_BY(mutex);
};
