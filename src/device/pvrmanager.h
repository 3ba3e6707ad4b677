// What the manager of a shared library does for its clients. A client, another server or a storage agent, gets mount
// points, each named by a token; on one it has a volume opened, which it then reads and writes by itself in the drive
// that it is told. Closed volumes stay in their drives for a while, and are fetched back when somebody needs the drive.
//
// A client can only name what is its own. Its drives stay its own when this server ends and starts again.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "device/mms/mms.h"
#include "session/smlibclient.h"

enum PvrMgrRc : int { // fixed: sent
    pvrMgrOk = 0,
    pvrMgrCancelled = 2,
    pvrMgrNoVolume = 3, // this one cannot be used
    pvrMgrFailed = 4,
    pvrMgrNoDrives = 15,
    pvrMgrRefused = 21,
    pvrMgrNotFound = 46,
    pvrMgrNoMountPoint = 50, // of this token
};

// The class that fits to the client's one best; null after a message.
DevClassPointer pvrFindServerClassMatch(const LibShareClass& of, const std::string& client);

[[nodiscard]] int pvrMgrAcquireMountPoint(const std::string& client, const LibShareClass& of,
                                          const LibShareWanted& wanted, std::vector<LibShareToken>& tokens);
[[nodiscard]] int pvrMgrReleaseMountPoint(const std::string& client, const LibShareToken& token);
// A sign of life. After a restart of this server only the volume is known.
[[nodiscard]] int pvrMgrConfirmMountPoint(const std::string& client, const LibShareToken& token,
                                          const std::string& volume);
// The owner is the server that the volume belongs to, or will belong to.
[[nodiscard]] int pvrMgrOpenVol(const std::string& client, const std::string& owner, const LibShareToken& token,
                                LibShareOpen& open);
// The client did not hear of what was opened. A scratch volume becomes one again; `scratchOf`: the owner that it got.
void pvrMgrTakeBack(const std::string& client, const LibShareToken& token, const std::string& scratchOf);
// The token becomes that of the idle volume; UINT32_MAX: it leaves its drive.
[[nodiscard]] int pvrMgrCloseVol(const std::string& client, const LibShareClose& close, std::uint32_t& token);
[[nodiscard]] int pvrDismountSharedIdleVol(const std::string& client, const std::string& volume, bool waits);
// All that the client has in the library and has not confirmed since: it has begun anew.
void pvrFreeSharedLibDrives(const std::string& library, const std::string& client, std::uint64_t sinceNs);
void pvrFreeAllSharedDrives(const std::string& client); // it has begun anew, and has none

// The same for clients that ask for a volume at once, without a mount point.
struct PvrSharedMount {
    std::string library{};
    std::uint32_t deviceType = UINT32_MAX, format = 0; // UINT32_MAX: any
    std::vector<std::string> drives{};                 // that the client knows; empty: by their paths
};
[[nodiscard]] int pvrMountSharedLibVol(const std::string& client, const std::string& owner,
                                       const PvrSharedMount& wanted, LibShareOpen& open);
[[nodiscard]] int pvrDismountSharedLibVol(const std::string& client, const std::string& library,
                                          const std::string& volume, const std::string& drive);
[[nodiscard]] int pvrChangeSharedMpStatus(const std::string& client, const std::string& library,
                                          const std::string& drive, const std::string& volume, bool dismounts);
bool pvrConfirmDriveOwner(const std::string& library, const std::string& drive, const std::string& client);

// ---- For the rest of this server -----------------------------------------------------------------------------------

// Volumes that clients have left in drives. mmsVolumeIsNotThere; mmsVolumeInUse.
[[nodiscard]] MmsRc pvrTakeBackVolume(const std::string& library, const std::string& volume);
bool pvrTakeBackDrive(const std::string& library, DeviceType type); // of any type if that is none

struct PvrLentVolume { // in a drive that a client has, without a mount point
    DevClassPointer devClass{};
    std::string volume{};
    bool writes = false, isIdle = false;
};
std::vector<PvrLentVolume> pvrListLentVolumes();

void PvrMgrMpPoll(); // once a minute: takes back what nobody has confirmed for long, and what was idle for long enough
void pvrMgrResume(); // at the start: clients may be using drives
void pvrMgrHalt();
