// What the manager of a shared library records for its clients: the owner of each volume, and the user of each drive. A
// volume belongs to one server from its first use until that server gives it up.
#pragma once

#include <string>
#include <vector>

#include "device/mms/mms.h"

struct MmsSharedVolume {
    std::string name{}, owner{}; // owner: a server; a blank: the volume is scratch
};
// Lists the volumes of a shared library, or only `volume` if that is not empty; if `withHistory`, also clients' volumes
// that only the volume history has.
[[nodiscard]] MmsRc MmsQuerySharedLibVols(const std::string& library, const std::string& volume, bool withHistory,
                                          std::vector<MmsSharedVolume>& volumes);

// Whether a server (empty: this one) may use the volume. mmsOwnerRefused: another server's volume.
[[nodiscard]] MmsRc MmsCheckSharedLibVolOwner(const std::string& library, const std::string& volume,
                                              const std::string& server);
// Makes the server the volume's owner. Answers as MmsCheckSharedLibVolOwner.
[[nodiscard]] MmsRc MmsAcquireSharedLibVol(const std::string& library, const std::string& volume,
                                           const std::string& server);
// Whether a server (empty: this one) may use the volume, by the volume history and the pools; else mmsOwnerRefused.
// Call it before the libraries are locked, since it waits for transactions that take the volume.
[[nodiscard]] MmsRc MmsCheckOwner(tmTxnDesc* txn, const std::string& volume, const std::string& server);
// Whether the volume can get this status, and this owner if one is given; else mmsWrongStatus or mmsOwnerRefused.
[[nodiscard]] MmsRc MmsCheckStatus(tmTxnDesc* txn, const std::string& volume, LibVolumeStatus status,
                                   const std::string& owner);
[[nodiscard]] MmsRc MmsCheckStatus(const std::string& volume, LibVolumeStatus status, const std::string& owner);
// Whether the volume can be checked in with the request's status and owner.
bool MmsMayCheckIn(const struct MmsCheckin& request, const std::string& volume);
// Changes the owner in the volume's entry of the volume history, if there is one. mmsOwnerRefused: another server still
// uses the volume. Call it before the libraries are locked.
[[nodiscard]] MmsRc MmsChangeOwner(tmTxnDesc* txn, const std::string& volume, const std::string& server);
// The owner in the volume history; empty: none, or this server.
[[nodiscard]] MmsRc MmsFindRemoteOwner(tmTxnDesc* txn, const std::string& volume, std::string& owner);
// Gives up the server's volume: makes it a scratch volume, or deletes its file.
[[nodiscard]] MmsRc MmsReleaseSharedLibVol(const std::string& library, const std::string& volume,
                                           const std::string& server);

// Corrects the owners in the rows of a shared library's volumes.
[[nodiscard]] MmsRc MmsSyncLibOwnership(const std::string& library);

// Whether the client that wants the mount can use the drive.
bool MmsIsReached(const MmsMount& mount, const Drive& drive);
// Records which client has the drive, and the volume in it.
[[nodiscard]] MmsRc MmsRecordDriveOwner(const Drive& drive, const std::string& client, const std::string& volume);
