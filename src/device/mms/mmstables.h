// The tables of libraries, their drives, and the volumes in them. Code that only reads libraries and drives uses
// their copies in memory (mms.h).
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "db/table.h"
#include "device/pvrclass.h"
#include "kernel/date.h"

enum class LibraryType : std::uint32_t { // fixed: stored
    manual = 0,
    scsi = 1,
    l8tx = 2,
    external = 3,
    acsls = 4,
    rsm = 6,
    file = 7,
    shared = 8,
    old = 100 // of older databases; works like manual
};
enum class AutoLabel : std::uint32_t { no = 0, yes = 1, overwrite = 2 }; // fixed: stored

inline constexpr std::size_t mmsLongestName = 30; // of a library or a drive

struct Library {
    std::string name{}; // the key
    LibraryType type = LibraryType::manual;
    std::optional<std::string> oldDevices{}; // from older databases
    std::optional<std::uint32_t> oldScratchCategory{}, privateCategory{};
    Date changed{};
    std::string changedBy{};
    std::uint32_t status = 2; // 4: the library has an ACS id
    std::optional<std::string> externalManager{};
    std::optional<std::uint32_t> acsId{};
    std::optional<std::string> mediaType{};
    std::optional<std::uint32_t> isShared{};
    std::optional<std::string> primaryManager{}, secondaryManager{}; // servers
    std::optional<std::uint32_t> isLanFree{}, obeysMountRetention{};
    std::optional<std::string> wwn{}, serial{}; // an empty serial is taken from the device
    std::optional<AutoLabel> autoLabel{};
    std::optional<std::string> vendor{};
    std::optional<std::uint32_t> scratchCategory{}, wormScratchCategory{};
    std::optional<std::uint32_t> leavesUnlocked{}, resetsDrives{}, hasBarcodes{}, relabelsScratch{};
    // The server finds out by itself which volumes are there.
    bool isSeen() const { return type == LibraryType::scsi || type == LibraryType::shared; }
};
extern const Table<Library> libraries;

inline constexpr std::uint32_t mmsUnknownDevice = 65535; // until a path shows the drive's type

struct Drive {
    std::string library{}, name{};               // the key
    std::optional<std::string> oldDevice{};      // from older databases
    std::uint32_t deviceType = mmsUnknownDevice; // a DeviceType
    std::uint32_t model = 0;                     // 999: a drive of a FILE library
    std::optional<std::uint16_t> element{};
    Date changed{};
    std::string changedBy{};
    std::uint32_t isOnline = 1;
    std::optional<std::string> acsDriveId{};
    std::optional<std::uint32_t> cleanFrequency{}; // GB between cleanings; 0: as needed; or mmsNeverCleaned
    std::optional<std::uint32_t> kilobytesLow{};   // processed since the last cleaning
    std::optional<std::string> owner{}, volume{};  // the server that has the drive, and the volume in it
    std::uint64_t readFormats = 0, writeFormats = 0;
    std::optional<std::uint32_t> word16{};
    std::optional<std::string> wwn{}, serial{};
    std::optional<std::string> identity{};
    std::optional<std::uint8_t> deviceByte{};
    std::optional<std::uint32_t> kilobytesHigh{};
};
extern const Table<Drive> drives;
inline constexpr std::uint32_t mmsNeverCleaned = UINT32_MAX;

inline constexpr std::uint32_t mmsAnyDevice = 998; // fixed: stored in LibVolume::deviceType
enum MmsMedium : std::uint16_t {                   // fixed: stored in LibVolume::mediaCode
    mmsOrdinaryMedium = 101,                       // or not known yet
    mmsOpticalMedium = 102,
    mmsWormMedium = 103,
    mmsRewritableMedium = 104 // a tape that classes for write-once media cannot use
};
enum class LibVolumeStatus : std::uint32_t { scratch = 0, inPrivate = 1, cleaner = 2 }; // fixed: stored

struct LibVolume {
    std::string library{}, name{}; // the key
    LibVolumeStatus status = LibVolumeStatus::scratch;
    std::uint32_t lastUse = 0; // 0: none, 2 and 8: database backup, 4: export, 5: dump, 10: backup set, else data
    std::string libraryData{}; // of a SCSI library: the volume's place, beginning with its home element
    std::optional<std::uint32_t> mountCount{}, swapPriority{};
    std::string useData{};              // of a cleaner cartridge: bytes 4 to 7 count the cleanings that are left
    std::optional<std::string> owner{}; // a server; null: this server
    std::optional<std::uint16_t> mediaCode{};
    std::optional<std::uint32_t> deviceType{}, mediaType{}, statusBefore{};
};
extern const Table<LibVolume> libVolumes;

struct MmsGlobals { // a table with a single row
    std::string key = "MMSGA_KEY_STRING";
    std::uint32_t tellsAlerts = 0;
};
extern const Table<MmsGlobals> mmsGlobals;
