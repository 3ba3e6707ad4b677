// Device classes: kinds of storage devices, and the rules for using them. A DevClass never changes: when the class
// does, a new DevClass takes its place.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Fixed: stored. `none` is the type of the class DISK.
enum class DeviceType : std::uint32_t {
    none = 0xFFFFFFFF,
    file = 2,
    removableFile = 12,
    server = 17,

    eightMm = 0, // the following types are tapes
    fourMm = 6,
    qic = 7,
    k7x4 = 8,
    dlt = 9,
    genericTape = 13,
    dtf = 14,
    k5x2 = 16,
    ecartridge = 19,
    lto = 21,
    volsafe = 24,
    k7x6 = 25,

    optical = 4, // the following types are optical disks
    worm = 10,
    worm12 = 11,
    worm14 = 15,

    centera = 26,
};
inline constexpr DeviceType filerTapes = static_cast<DeviceType>(23); // fixed; tapes that a file server writes itself
enum class DriveEncryption : std::uint32_t { allow = 0, off = 1, on = 2, external = 3 }; // fixed: stored

inline constexpr std::uint32_t pvrAllDrives = 9999; // a mount limit: as many as there are drives

struct DevClass {
    std::uint32_t id = 0; // 0: the class DISK
    std::string name{};
    DeviceType type = DeviceType::none;
    std::uint32_t mountLimit = pvrAllDrives; // how many volumes can be open at once
    std::uint32_t mountWaitMinutes = 60, mountRetentionMinutes = 60;
    std::uint64_t capacity = 0; // bytes of a volume
    bool hasOwnCapacity = true; // false: the capacity depends on the format
    std::string prefix = "KORB";
    std::string library{};
    std::vector<std::string> directories{}; // of a FILE class, absolute
    bool isShared = false;
    bool isTwoSided = false;
    std::string server{};                               // the server that keeps the volumes of a SERVER class
    std::string addresses{};                            // of the storage behind a CENTERA class
    std::uint32_t retryMinutes = 10, retrySeconds = 30; // for how long, and at which interval, a connection is tried
    std::uint32_t format = 0;                           // the format of tapes; 0: the drive's own
    bool isWorm = false;
    DriveEncryption encryption = DriveEncryption::allow;
    std::uint32_t scalePercent = 100; // share of each tape that is used
};
using DevClassPointer = std::shared_ptr<const DevClass>;

DevClassPointer pvrFindDevClass(std::uint32_t id);
DevClassPointer pvrFindDevClass(std::string_view name);
std::vector<DevClassPointer> pvrAllDevClasses();

void pvrPutDevClass(DevClass changed); // replaces the class with the same id
void pvrDropDevClass(std::uint32_t id);
void pvrDropAllDevClasses();
