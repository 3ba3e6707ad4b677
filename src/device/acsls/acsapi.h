// The client module of an automated cartridge system (ACS) is libacs.so. It exports the routines of `AcsApi`, each
// under the name in its comment. A request returns at once; 0: it was accepted. acs_response returns its results later,
// under the request's sequence number.
#pragma once

#include <cstdint>

using AcsSequence = std::uint16_t; // chosen by the caller; 0: none
using AcsLockId = std::uint16_t;   // 0: none
using AcsNumber = std::uint8_t;    // of an ACS
struct AcsVolumeId {
    char name[7]; // ends with a zero byte
};
struct AcsUserId {
    char name[64]; // ends with a zero byte
};
struct AcsDriveId {
    std::uint8_t acs, module, panel, drive;
    bool operator==(const AcsDriveId&) const = default;
};
inline constexpr std::uint8_t acsAny = 255;
struct AcsPortId { // a cartridge access port
    std::uint8_t acs, module, port;
};

enum AcsStatus : std::int32_t { // the values that the server uses
    acsSuccess = 0,
    acsPortIsFree = 10,
    acsNotFound = 23, // the volume is unknown
    acsDriveIsFree = 28,
    acsDriveInUse = 29,
    acsNoAccess = 52,
    acsBroken = 54, // the request or its answer got lost
    acsPending = 72,
    acsNoProcess = 74, // the system does not answer
    acsAtHome = 90,
    acsInDrive = 91,
    acsOnItsWay = 92,
    acsNotInLibrary = 94,
    acsIsBusy = 99,
    acsNetworkFailed = 104,
    acsNotLocked = 128
};
enum AcsState : std::int32_t { acsIsInDiagnosis = 2, acsIsOffline = 5, acsIsOnline = 7 };

enum class AcsPart : std::int32_t { acknowledgement = 1, intermediate = 2, none = 3, end = 4 };
enum class AcsPlace : std::uint8_t { none = 0, cell = 1, drive = 2 };

struct AcsItem {           // describes a volume, a drive, a port, a lock, an ACS or its server
    std::int32_t status;   // an AcsStatus
    std::int32_t state;    // an AcsState; of a port: how many cartridges it takes at once
    AcsVolumeId volume;    // the volume itself, or the one in the drive
    AcsPlace kind;         // what `place` stands for
    std::uint8_t place[5]; // of a volume: its cell's ACS, module, panel, row and column, or its AcsDriveId
    std::uint8_t reserved;
    AcsLockId lock;
    AcsUserId user; // who has locked the volume or drive
};
inline constexpr std::size_t acsMostItems = 42; // in an answer, or in a request
inline constexpr std::size_t acsAnswerSize = 4096;
struct AcsAnswer {
    std::int32_t status; // of the whole request
    std::uint32_t count;
    AcsItem items[acsMostItems];
};
static_assert(sizeof(AcsItem) == 88 && sizeof(AcsAnswer) <= acsAnswerSize);

struct AcsApi {
    int (*auditAcs)(AcsSequence, const AcsNumber* systems, AcsPortId, std::uint16_t count);   // acs_audit_acs
    int (*cancel)(AcsSequence, std::uint16_t request);                                        // acs_cancel
    int (*clearLockVolume)(AcsSequence, const AcsVolumeId*, std::uint16_t count);             // acs_clear_lock_volume
    int (*dismount)(AcsSequence, AcsLockId, AcsVolumeId, AcsDriveId, int forces);             // acs_dismount
    int (*eject)(AcsSequence, AcsLockId, AcsPortId, std::uint16_t count, const AcsVolumeId*); // acs_eject
    int (*enter)(AcsSequence, AcsPortId, int isContinuous);                                   // acs_enter
    int (*lockDrive)(AcsSequence, AcsLockId, AcsUserId, const AcsDriveId*, int waits,
                     std::uint16_t count); // acs_lock_drive; lock id 0: makes a new lock
    int (*mount)(AcsSequence, AcsLockId, AcsVolumeId, AcsDriveId, int isReadOnly, int bypasses); // acs_mount
    int (*queryAcs)(AcsSequence, const AcsNumber* systems, std::uint16_t count);                 // acs_query_acs
    int (*queryPort)(AcsSequence, const AcsPortId*, std::uint16_t count);                        // acs_query_cap
    int (*queryDrive)(AcsSequence, const AcsDriveId*, std::uint16_t count);                      // acs_query_drive
    int (*queryLockDrive)(AcsSequence, const AcsDriveId*, AcsLockId, std::uint16_t count);       // acs_query_lock_drive
    int (*queryLockVolume)(AcsSequence, const AcsVolumeId*, AcsLockId, std::uint16_t count); // acs_query_lock_volume
    int (*queryServer)(AcsSequence);                                                         // acs_query_server
    int (*queryVolume)(AcsSequence, const AcsVolumeId*, std::uint16_t count); // acs_query_volume; count 0: all
    int (*response)(int seconds, AcsSequence*, std::uint16_t* request, AcsPart*, void* answer); // acs_response
    int (*setAccess)(const char* user);                                                         // acs_set_access
    const char* (*state)(int state);                                                            // acs_state
    const char* (*status)(int status);                                                          // acs_status
    int (*unlockDrive)(AcsSequence, AcsLockId, const AcsDriveId*, std::uint16_t count);         // acs_unlock_drive
};
