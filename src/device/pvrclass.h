// Device classes: kinds of storage devices, and the rules for using them. Whoever opens volumes of a class takes it
// once from memory; it never changes while he has it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

// Fixed: stored. None: of the class DISK.
enum class DeviceType : std::uint32_t {
    none = 0xFFFFFFFF,
    file = 2,
    removableFile = 12,
    server = 17,

    eightMm = 0, // tapes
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

    optical = 4, // disks; the others are written only once
    worm = 10,
    worm12 = 11,
    worm14 = 15,

    centera = 26, // each part of an object is kept as one, under a name that the storage gives it
};
inline constexpr DeviceType filerTapes = static_cast<DeviceType>(23); // fixed, too: a file server writes them by itself
enum class DriveEncryption : std::uint32_t { allow = 0, off = 1, on = 2, external = 3 }; // fixed: stored

inline constexpr std::uint32_t pvrAllDrives = 9999; // a mount limit: as many as there are drives

struct DevClass {
    std::uint32_t id = 0; // 0: the class DISK
    std::string name{};
    DeviceType type = DeviceType::none;
    std::uint32_t mountLimit = pvrAllDrives; // volumes that are open at once
    std::uint32_t mountWaitMinutes = 60, mountRetentionMinutes = 60;
    std::uint64_t capacity = 0; // bytes of a volume: what it can hold, or what is expected to fit on it
    bool hasOwnCapacity = true; // else it is that of a format
    std::string prefix = "KORB";
    std::string library{};
    std::vector<std::string> directories{}; // of a FILE class, absolute; new volumes go to each in turn
    bool isShared = false;
    bool isTwoSided = false;                            // its media are turned over by people
    std::string server{};                               // that keeps the volumes of a SERVER class
    std::string addresses{};                            // of the storage behind a CENTERA class
    std::uint32_t retryMinutes = 10, retrySeconds = 30; // it is tried to reach it for so long, and so often
    std::uint32_t format = 0;                           // of tapes; 0: the drive's own
    bool isWorm = false;                                // its media can be written only once
    DriveEncryption encryption = DriveEncryption::allow;
    std::uint32_t scalePercent = 100; // of its media that is used: less is found sooner
};
using DevClassPointer = std::shared_ptr<const DevClass>;

DevClassPointer pvrFindDevClass(std::uint32_t id); // null: there is none
DevClassPointer pvrFindDevClass(std::string_view name);
std::vector<DevClassPointer> pvrAllDevClasses(); // by their ids

// For the catalogue, when a change of a class has lasted. Whoever has taken the old one keeps it as it was.
void pvrPutDevClass(DevClass changed); // in the place of the one with its id
void pvrDropDevClass(std::uint32_t id);
void pvrDropAllDevClasses();
