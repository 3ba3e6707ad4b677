// Recording formats of tapes: a bit for each, as in device/tapetypes.h, and the drives' density codes for them.
#pragma once

#include <cstdint>

#include "device/scsi/scsimodels.h"

struct TapeFormat {
    DeviceFamily family = DeviceFamily::none;
    std::uint32_t plain = 0, compressed = 0; // without and with compression by the drive
    std::uint8_t density = 0;                // 0: the drive's own
};
const TapeFormat* tapeFormatOf(DeviceFamily family, std::uint32_t format);
const TapeFormat* tapeFormatBy(DeviceFamily family, std::uint8_t density);

struct TapeModel { // what a model of tape drives or optical drives can do
    std::uint32_t deviceType = 13;
    std::uint32_t readFormats = 0, writeFormats = 0;
};
TapeModel tapeModelOf(int model);

struct TapeDensity { // as a drive reports it
    std::uint8_t code = 0, otherCode = 0;
    bool isWritable = false;
    std::uint32_t megabytes = 0;
};
// What a drive of an unknown model can do. A drive that knows densities of LTO is an LTO drive.
TapeModel tapeModelOf(std::span<const TapeDensity> densities);

// Returns the formats that drives of a device type have for a medium type; all formats if the medium type is not known.
std::uint32_t mmsFindDstEntry(std::uint32_t deviceType, int mediumType);
