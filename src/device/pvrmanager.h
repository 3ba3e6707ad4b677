// Services of the manager of a shared library for its clients, which are other servers and storage agents. A client
// gets mount points, each named by a token, and has volumes opened on them.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "device/mms/mms.h"
#include "session/smlibclient.h"

enum PvrMgrRc : int { // fixed: sent
    pvrMgrOk = 0,
    pvrMgrCancelled = 2,
    pvrMgrNoVolume = 3,
    pvrMgrFailed = 4,
    pvrMgrNoDrives = 15,
    pvrMgrRefused = 21,
    pvrMgrNotFound = 46,
    pvrMgrNoMountPoint = 50, // no free mount point has this token
};

[[nodiscard]] int pvrMgrAcquireMountPoint(const std::string& client, const LibShareClass& of,
                                          const LibShareWanted& wanted, std::vector<LibShareToken>& tokens);
[[nodiscard]] int pvrMgrReleaseMountPoint(const std::string& client, const LibShareToken& token);
// Confirms that a mount point is in use. After a restart of this server the mount point is found by its volume.
[[nodiscard]] int pvrMgrConfirmMountPoint(const std::string& client, const LibShareToken& token,
                                          const std::string& volume);
// Opens a volume on a mount point. The owner is the server that the volume belongs to.
[[nodiscard]] int pvrMgrOpenVol(const std::string& client, const std::string& owner, const LibShareToken& token,
                                LibShareOpen& open);
// Undoes pvrMgrOpenVol if its result did not reach the client: takes back the mount point and the volume. `scratchOf`:
// the owner of a new volume, which becomes a scratch volume again; empty: the volume is not new.
void pvrMgrTakeBack(const std::string& client, const LibShareToken& token, const std::string& scratchOf);
// Ends a volume's use. `token` gets a number for the volume if it stays idle in its drive, else UINT32_MAX.
[[nodiscard]] int pvrMgrCloseVol(const std::string& client, const LibShareClose& close, std::uint32_t& token);
[[nodiscard]] int pvrDismountSharedIdleVol(const std::string& client, const std::string& volume, bool waits);
// For a restarted client: takes back its mount points in the library that are not confirmed since `sinceNs`.
void pvrFreeSharedLibDrives(const std::string& library, const std::string& client, std::uint64_t sinceNs);
void pvrFreeAllSharedDrives(const std::string& client); // the same for all libraries

// The following routines are for clients that request volumes without mount points.
struct PvrSharedMount {
    std::string library{};
    std::uint32_t deviceType = UINT32_MAX, format = 0; // UINT32_MAX: any
    std::vector<std::string> drives{}; // the drives that the client can use; empty: those to which it has paths
};
[[nodiscard]] int pvrMountSharedLibVol(const std::string& client, const std::string& owner,
                                       const PvrSharedMount& wanted, LibShareOpen& open);
[[nodiscard]] int pvrDismountSharedLibVol(const std::string& client, const std::string& library,
                                          const std::string& volume, const std::string& drive);
[[nodiscard]] int pvrChangeSharedMpStatus(const std::string& client, const std::string& library,
                                          const std::string& drive, const std::string& volume, bool dismounts);
bool pvrConfirmDriveOwner(const std::string& library, const std::string& drive, const std::string& client);

// ---- For the rest of this server -----------------------------------------------------------------------------------

// Takes an idle volume back from a client. mmsVolumeInUse: the client uses it; mmsVolumeIsNotThere: no client has it.
[[nodiscard]] MmsRc pvrTakeBackVolume(const std::string& library, const std::string& volume);
bool pvrTakeBackDrive(const std::string& library, const std::set<std::string>* among = nullptr); // see mmsFreeIdleDrive

std::vector<struct MmsMounted> pvrListLentVolumes();        // those without a mount point
std::size_t pvrCountLentDrives(const std::string& library); // those that clients have, or are about to get

void pvrMgrMpPoll(); // called periodically: takes back unconfirmed mount points, and volumes idle for long enough
void pvrMgrResume(); // at the start: notes which clients may be using drives
void pvrMgrHalt();
