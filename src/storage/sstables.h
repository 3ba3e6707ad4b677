// The catalogue of storage: device classes, storage pools, volumes.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "db/table.h"
#include "kernel/date.h"

enum class Strategy : std::uint16_t { disk = 10, sequential = 30 }; // these are fixed: stored and sent
enum class PoolType { primary = 0, copy = 1, activeData = 4 };
enum class VolumeAccess : std::uint16_t { readWrite = 0, readOnly = 1, unavailable = 2, offsite = 3, destroyed = 4 };
enum class Collocation : std::uint16_t { none = 0, node = 1, filespace = 2, group = 3 };

struct StorageGlobals { // a single row with the next ids
    std::string key = "SSGAKEY";
    std::uint32_t nextClass = 1;
    std::int32_t nextPool = 1;
    std::uint32_t nextVolume = 2;
    std::int32_t nextCopyPool = -1, nextActivePool = -1'000'000;
};
extern const Table<StorageGlobals> storageGlobals;

// An attribute's value: text, or a 32-bit or 64-bit number, little-endian.
using ClassAttribute = std::optional<std::string>; // null: not set
ClassAttribute ssClassNumber(std::uint32_t number);
ClassAttribute ssClassNumber(std::uint64_t number);
std::optional<std::uint64_t> ssNumberOf(const ClassAttribute& attribute); // null if it does not have 4 or 8 bytes

struct DeviceClass {
    std::string name{}; // the key
    std::uint32_t id = 0;
    Strategy strategy = Strategy::disk;
    std::uint32_t poolCount = 0;
    std::uint16_t canBeDeleted = 1, canBeChanged = 1; // 0 for the class DISK
    Date changed{};
    std::string changedBy{};

    // Attributes of sequential classes.
    ClassAttribute first{}; // always 0
    ClassAttribute deviceType{}, format{}, mountWaitMinutes{}, mountLimit{}, mountRetentionMinutes{};
    ClassAttribute expectedCapacity{}, maxCapacity{}, minCapacity{}; // bytes
    ClassAttribute prefix{}, driveLetter{}, library{};
    ClassAttribute directory{}; // if there is only one; classDirectories has all
    ClassAttribute isTwoSided{}, serverName{}, retryPeriod{}, retryInterval{}, isShared{}, isWorm{};
    ClassAttribute scaledCapacityPct{}, highAddress{}, snaplock{}, driveEncryption{};
};
extern const Table<DeviceClass> deviceClasses;

struct ClassDirectory {
    std::uint32_t classId = 0; // the key: all fields up to `number`
    std::uint32_t server = 0;  // 0: this server
    std::string library{}, destination{};
    std::uint32_t number = 0; // from 1
    std::string directory{};
    std::string source{}, sourceDirectory{};
};
extern const Table<ClassDirectory> classDirectories;

// Primary pools have positive ids, copy pools -1 to -999,999, active-data pools lower ones.
PoolType poolTypeOf(std::int32_t id);

inline constexpr std::uint32_t ssNoReclaimLimit = 100'000;
struct StoragePool {
    std::string name{}; // the key
    std::int32_t id = 0;
    Strategy strategy = Strategy::disk;
    std::uint32_t classId = 0;
    std::int32_t next = 0; // 0: none
    std::uint16_t highMig = 90, lowMig = 70;
    VolumeAccess access = VolumeAccess::readWrite;
    std::string description{};
    std::uint64_t maxSize = 0; // of an object; 0: any
    std::uint16_t caches = 0;
    Collocation collocation = Collocation::none;
    std::uint16_t reclaimPct = 60;
    std::uint32_t maxScratch = 0;
    Date changed{};
    std::string changedBy{};
    std::uint32_t migrationProcesses = 1, reuseDelayDays = 0;
    std::string overflowLocation{};
    std::int32_t reclaimPool = 0;
    std::uint32_t migrationDelayDays = 0;
    std::uint16_t migrationContinues = 1;
    std::uint16_t format = 0;
    std::string copyPools{}; // ids: see pmEncodePools
    std::uint16_t copyContinues = 1, hasCrc = 0, verifies = 1;
    std::uint32_t reclaimProcesses = 1, offsiteReclaimLimit = ssNoReclaimLimit;
    std::uint16_t reclamationType = 0;
    std::uint32_t shredCount = 0;
};
extern const Table<StoragePool> storagePools;

struct PoolName {
    std::int32_t id = 0;
    std::string name{};
};
extern const Table<PoolName> poolNames;

struct PoolVolume {
    std::string name{}; // the key
    std::uint32_t id = 0;
    std::int32_t pool = 0;
    Strategy strategy = Strategy::disk;
    Date changed{};
    std::string changedBy{};
};
extern const Table<PoolVolume> poolVolumes;

struct VolumeName {
    std::uint32_t id = 0;
    std::string name{};
};
extern const Table<VolumeName> volumeNames;

struct PoolContent {
    std::int32_t pool = 0;
    std::uint32_t volume = 0;
};
extern const Table<PoolContent> poolContents;
