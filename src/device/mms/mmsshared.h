// What the manager of a shared library records for its clients: the owner of each volume, and the user of each drive. A
// volume belongs to one server from its first use until that server gives it up.
#pragma once

#include <string>
#include <vector>

#include "device/mms/mms.h"

struct MmsSharedVolume {
    std::string name{}, owner{}; // owner: a server's name, or a blank for a scratch volume
};
// Lists the volumes of a shared library, or only `volume` if that is not empty. `withHistory` adds clients' volumes
// that are recorded only in the volume history.
[[nodiscard]] MmsRc mmsQuerySharedLibVols(const std::string& library, const std::string& volume, bool withHistory,
                                          std::vector<MmsSharedVolume>& volumes);

// Checks whether a server (empty: this server) may use the volume. mmsOwnerRefused: it belongs to another server.
[[nodiscard]] MmsRc mmsCheckSharedLibVolOwner(const std::string& library, const std::string& volume,
                                              const std::string& server);
// Makes the server the volume's owner. mmsOwnerRefused: the volume belongs to another server.
[[nodiscard]] MmsRc mmsAcquireSharedLibVol(const std::string& library, const std::string& volume,
                                           const std::string& server);
// Checks whether the volume can get this status and, if given, this owner; else mmsWrongStatus or mmsOwnerRefused.
[[nodiscard]] MmsRc mmsCheckStatus(TmTxnDesc* txn, const std::string& volume, LibVolumeStatus status,
                                   const std::string& owner);
// Whether the volume can be checked in with the request's status and owner.
bool mmsMayCheckIn(const struct MmsCheckin& request, const std::string& volume);
// Changes the volume's owner in the volume history, if the volume is recorded there. mmsOwnerRefused: another server
// still uses the volume. Call this before the libraries are locked.
[[nodiscard]] MmsRc mmsChangeOwner(TmTxnDesc* txn, const std::string& volume, const std::string& server);
// Finds the volume's owner in the volume history. `owner` is empty if no other server owns the volume.
[[nodiscard]] MmsRc mmsFindRemoteOwner(TmTxnDesc* txn, const std::string& volume, std::string& owner);
// Gives up the server's volume: makes it a scratch volume, or deletes its file.
[[nodiscard]] MmsRc mmsReleaseSharedLibVol(const std::string& library, const std::string& volume,
                                           const std::string& server);

// Corrects the owners in the rows of a shared library's volumes.
[[nodiscard]] MmsRc mmsSyncLibOwnership(const std::string& library);

// Whether the client that wants the mount can use the drive.
bool mmsIsReached(const MmsMount& mount, const Drive& drive);
// Records which client has the drive, and the volume in it.
[[nodiscard]] MmsRc mmsRecordDriveOwner(const Drive& drive, const std::string& client, const std::string& volume);
