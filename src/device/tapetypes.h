// The device types of tapes and optical disks, their recording formats, and how much fits on a cartridge.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>

#include "device/pvrclass.h"

inline constexpr std::size_t mediaLongestName = 32; // of a volume's name on its label

struct TapeFormatRow {
    const char* name;
    std::uint32_t code;      // one bit; fixed: stored
    std::uint32_t megabytes; // without compression
    std::uint32_t factor;    // expected gain by the drive's compression; 1: none
    unsigned sides = 1;
};
struct TapeType {
    DeviceType type;
    const char* name;
    unsigned least; // length of the name's shortest abbreviation
    int code;       // for programs that read listings; fixed
    std::span<const TapeFormatRow> formats;
    bool canBeWorm = false, canEncrypt = false, canBeScaled = false;
    bool isAlwaysWorm = false;
    bool countsLabels = false;   // the numbering of blocks includes the labels at the tape's start
    std::uint32_t megabytes = 0; // of a cartridge whose format is not known; 0: as many as in the best format
};
std::span<const TapeType> tapeTypes(), opticalTypes();
const TapeType* tapeTypeOf(DeviceType type); // tapes and optical disks; null: neither
bool isOpticalType(DeviceType type);
const TapeFormatRow* tapeFindFormat(const TapeType& type, std::uint32_t code);
const TapeFormatRow* tapeFindFormat(const TapeType& type, std::string_view name);
std::string mmsGetFormatNames(DeviceType type, std::uint64_t formats); // the best one first

inline constexpr std::uint32_t firstEncryptedLto = 0x40; // ULTRIUM4: older tapes cannot be encrypted

// The bytes that fit on a cartridge. Format 0: the drive chooses it.
std::uint64_t tapeCapacity(const TapeType& type, std::uint32_t format);
