// Requests of a library client to its library manager, and of the manager to a library client. Each routine is one
// exchange on a session for library sharing, which the caller has opened.
#pragma once

#include <string>
#include <vector>

#include "session/signon/outbound.h"

enum LibShareRc : int { // the results of the routines here
    libShareOk = 0,
    libShareRefused = 2,
    libShareUnknown = 4, // the other server knows no such library, volume or mount point
    libShareLost = 8,    // the session is lost, which has been logged
};

struct LibShareClass {
    std::string name{}, library{};
    std::uint32_t deviceType = 0, format = 0;
    bool isWorm = false;
};

// ---- Libraries and their volumes -----------------------------------------------------------------------------------

struct LibShareDrive {
    std::string name{}, device{}, owner{};
    bool isOnline = true;
};
[[nodiscard]] int smQuerySharedLib(SmServSess& manager, const std::string& library, std::vector<LibShareDrive>& drives);
// Whether `server` has a path to a drive of the library; an empty name stands for this server.
[[nodiscard]] int smQueryLibraryPath(SmServSess& manager, const std::string& library, const std::string& server,
                                     bool& exists);
struct LibShareVolume {
    std::string name{}, owner{}; // owner: a server; a blank: it is a scratch volume
};
[[nodiscard]] int smQuerySharedLibVols(SmServSess& manager, const std::string& library, const std::string& volume,
                                       bool withHistory, std::vector<LibShareVolume>& volumes);
[[nodiscard]] int smAcquireSharedLibVol(SmServSess& manager, const std::string& library, const std::string& volume);
[[nodiscard]] int smReleaseSharedLibVol(SmServSess& manager, const std::string& library, const std::string& volume);
[[nodiscard]] int smReportSharedVolumeUsed(SmServSess& manager, const std::string& volume, bool& isUsed);
struct LibShareCheckout {
    bool checksLabel = true, forces = false, removes = true, waitsForPort = true, isBulk = false;
};
[[nodiscard]] int smCheckoutSharedLibVol(SmServSess& manager, const std::string& library, const std::string& volume,
                                         const LibShareCheckout& how);
[[nodiscard]] int smReleaseAllSharedDrives(SmServSess& manager, const std::string& library);
// Tells the manager that this server reaches the drive by another device than its path says.
void smUpdatePathInfo(SmServSess& manager, const std::string& library, const std::string& drive,
                      const std::string& device);

// ---- Mount points --------------------------------------------------------------------------------------------------

struct LibShareToken { // names a mount point of the manager
    std::uint32_t number = UINT32_MAX;
    Date time{};
};
struct LibShareWanted {
    std::uint32_t inputs = 0, outputs = 0;
    bool waits = false;
    std::uint32_t priority = 0;
};
// Asks the manager for mount points. When it grants none, there are no tokens, and `result` is its reason.
[[nodiscard]] int smAcquireMountPoint(SmServSess& manager, const LibShareClass& of, const LibShareWanted& wanted,
                                      std::vector<LibShareToken>& tokens, int& result);
[[nodiscard]] int smReleaseMountPoint(SmServSess& manager, const LibShareClass& of, const LibShareToken& token);
[[nodiscard]] int smConfirmMountPoint(SmServSess& manager, const LibShareClass& of, const LibShareToken& token,
                                      const std::string& drive, const std::string& volume);

struct LibShareOpen {
    std::string volume{}; // empty: any scratch volume; afterwards the chosen one
    bool writes = false;
    std::uint32_t use = 1; // as in LibVolume::lastUse
    std::string drive{}, device{}, serial{};
    std::uint32_t deviceType = 0, cleanFrequency = 0;
};
[[nodiscard]] int smOpenVol(SmServSess& manager, const LibShareClass& of, const LibShareToken& token,
                            LibShareOpen& open, int& result);
struct LibShareClose {
    std::string volume{};
    std::uint32_t retentionMinutes = 0; // how long the volume stays in its drive
    bool dismounts = false, waits = false, needsCleaning = false;
    bool hasDriveFailed = false, isDriveBroken = false; // failed: mounts prefer other drives; broken: to go offline
    std::uint64_t kilobytes = 0;                        // read and written
};
// `token` becomes the idle volume's new token; UINT32_MAX: the volume does not stay in its drive.
[[nodiscard]] int smCloseVol(SmServSess& manager, const LibShareClose& close, std::uint32_t& token);
[[nodiscard]] int smDismountVol(SmServSess& manager, const std::string& volume, bool waits);

// ---- From a manager to its client ----------------------------------------------------------------------------------

[[nodiscard]] int smGetIdleVol(SmServSess& client, const std::string& volume);
[[nodiscard]] int smPreemptMP(SmServSess& client, const LibShareClass& of, std::uint32_t token);
