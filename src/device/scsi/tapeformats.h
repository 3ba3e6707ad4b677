// Recording formats of tapes: a bit each, as the device support table has them, and the density code by which drives
// know them.
#pragma once

#include <cstdint>

#include "device/scsi/scsimodels.h"

struct TapeFormat {
    DeviceFamily family = DeviceFamily::none;
    std::uint32_t plain = 0, compressed = 0; // the two formats: without and with compression by the drive
    std::uint8_t density = 0;                // 0: the drive has only its own one
    int mediumType = -1;                     // where the density tells it
};
const TapeFormat* tapeFormatOf(DeviceFamily family, std::uint32_t format); // null: not known
const TapeFormat* tapeFormatBy(DeviceFamily family, std::uint8_t density);

struct TapeModel { // what the drives of a model can do; of optical ones, too
    std::uint32_t deviceType = 13;
    std::uint32_t readFormats = 0, writeFormats = 0;
};
TapeModel tapeModelOf(int model);

// The formats for which a medium type is made, of drives of a device type: one of them must be among those that a drive
// reads or writes. All of them when the medium type is not known.
std::uint32_t MmsFindDstEntry(std::uint32_t deviceType, int mediumType);
