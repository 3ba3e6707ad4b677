// What the manager of a shared library keeps of its clients, which are other servers and storage agents: whose a volume
// is, and who has a drive. A volume belongs to one server from its first use until that server gives it up; the row of
// the volume and an entry of the volume history say so, so that nobody else gets it, whatever happens in between.
#pragma once

#include <string>
#include <vector>

#include "device/mms/mms.h"

struct MmsSharedVolume {
    std::string name{}, owner{}; // a server; a blank: scratch
};
// Of one library, or one volume of it. With its history: also those that are not in the library now. mmsNoLibrary:
// there is none, or it is not shared.
[[nodiscard]] MmsRc MmsQuerySharedLibVols(const std::string& library, const std::string& volume, bool withHistory,
                                          std::vector<MmsSharedVolume>& volumes);

// An empty name of a server stands for this one. Whether it may use the volume: mmsVolumeIsNotThere; mmsOwnerRefused:
// it is another one's.
[[nodiscard]] MmsRc MmsCheckSharedLibVolOwner(const std::string& library, const std::string& volume,
                                              const std::string& server);
// The volume is the server's from now on; the same answers.
[[nodiscard]] MmsRc MmsAcquireSharedLibVol(const std::string& library, const std::string& volume,
                                           const std::string& server);
// The same, whatever library it is in: what this server uses belongs to nobody else. Asked before the libraries are
// locked, since it waits for whoever takes the volume, or deletes its entries; nobody else takes it until the
// transaction ends.
[[nodiscard]] MmsRc MmsCheckOwner(tmTxnDesc* txn, const std::string& volume, const std::string& server);
// Whether it can become a volume of this status and this owner, if one is given. mmsWrongStatus, mmsOwnerRefused.
[[nodiscard]] MmsRc MmsCheckStatus(tmTxnDesc* txn, const std::string& volume, LibVolumeStatus status,
                                   const std::string& owner);
[[nodiscard]] MmsRc MmsCheckStatus(const std::string& volume, LibVolumeStatus status, const std::string& owner);
bool MmsMayCheckIn(const struct MmsCheckin& request, const std::string& volume); // the same; false: after a message
// Somebody says whose it is from now on, for example when a server has got another name. mmsOwnerRefused: it is still
// used by another one. Asked as early as MmsCheckOwner.
[[nodiscard]] MmsRc MmsChangeOwner(tmTxnDesc* txn, const std::string& volume, const std::string& server);
// The owner that the history knows; empty: none but perhaps this server.
[[nodiscard]] MmsRc MmsFindRemoteOwner(tmTxnDesc* txn, const std::string& volume, std::string& owner);
// It is scratch again. mmsOwnerRefused, as above.
[[nodiscard]] MmsRc MmsReleaseSharedLibVol(const std::string& library, const std::string& volume,
                                           const std::string& server);

// The rows of a shared library's volumes follow what is known of their owners: this server's pools and history, and the
// history of others.
[[nodiscard]] MmsRc MmsSyncLibOwnership(const std::string& library);

// Whether the client that wants the mount can use the drive.
bool MmsIsReached(const MmsMount& mount, const Drive& drive);
// Who has the drive, and what is in it; an empty name: nobody but this server.
[[nodiscard]] MmsRc MmsRecordDriveOwner(const Drive& drive, const std::string& client, const std::string& volume);
