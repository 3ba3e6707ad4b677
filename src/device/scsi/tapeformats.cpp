// Tables of tape formats, drives and media.
#include "device/scsi/tapeformats.h"

#include <algorithm>
#include <bit>

using enum DeviceFamily;

// A bit has a meaning only together with its family: 0x001 occurs in lto, tape4mm, qic and others.
// Within a family no bit occurs twice, but a density code can, and then the order of the rows
// matters: tapeFormatBy() returns the first, so 0x2B of ecartridge gives the row of 0x800000. A
// compressed value of 0 means that the row has no second format.
static constexpr TapeFormat formats[] = {
    {lto, 0x001, 0x002, 0x40},
    {lto, 0x004, 0x008, 0x42},
    {lto, 0x010, 0x020, 0x44},
    {lto, 0x040, 0x080, 0x46},
    {lto, 0x100, 0x200, 0x58},
    {lto, 0x400, 0x800, 0x5A},
    {lto, 0x1000, 0x2000, 0x5C},
    {lto, 0x4000, 0x8000, 0x5E},
    {lto, 0x10000, 0x20000, 0x60},
    {tape4mm, 0x001, 0x002, 0x13},
    {tape4mm, 0x004, 0x008, 0x24},
    {tape4mm, 0x010, 0x020, 0x25},
    {tape4mm, 0x040, 0x080, 0x26},
    {tape4mm, 0x100, 0x200, 0x47},
    {tape4mm, 0x400, 0x800, 0x48},
    {tape8mm, 0x100, 0x200},
    {tape8mm, 0x400, 0x800},
    {tape8mm, 0x1000, 0},
    {tape8mm, 0x2000, 0x4000, 0x28},
    {tape8mm, 0x1000000, 0x2000000},
    {tape8mm, 0x10000, 0x20000},
    {tape8mm, 0x100000, 0x200000, 0x30},
    {tape8mm, 0x4000000, 0x8000000, 0x40},
    {qic, 0x10000, 0},
    {qic, 0x20000, 0},
    {qic, 0x40000, 0x80000, 0x22},
    {qic, 0x100000, 0x200000, 0x26},
    {qic, 0x400000, 0x800000, 0x33},
    {qic, 0x1000000, 0x2000000, 0x21},
    {qic, 0x4000000, 0x8000000, 0x30},
    {qic, 0x40000000, 0x80000000, 0x34},
    {qic, 0x1, 0x2, 0x34},
    {qic, 0x10000000, 0x20000000, 0x34},
    {qic, 0x4, 0x8},
    {dtf, 0x1, 0x2},
    {dtf, 0x4, 0x8},
    {k5x2, 0x40000, 0x80000},
    {k7x4, 0x100000, 0x200000},
    {k7x4, 0x400000, 0x800000},
    {k7x4, 0x1000000, 0x2000000},
    {dlt, 0x1000000, 0x2000000, 0x19},
    {dlt, 0x10000000, 0x20000000, 0x19},
    {dlt, 0x4000000, 0x8000000, 0x1A},
    {dlt, 0x40000000, 0x80000000, 0x1B},
    {dlt, 0x100000, 0x200000, 0x41},
    {dlt, 0x40000, 0x80000, 0x40},
    {dlt, 0x400000, 0x800000, 0x48},
    {dlt, 0x10000, 0x20000, 0x49},
    {dlt, 0x4000, 0x8000, 0x4A},
    {dlt, 0x400, 0x800, 0x4B},
    {dlt, 0x1000, 0x2000, 0x50},
    {dlt, 0x100, 0x200, 0x51},
    {ecartridge, 0x80000000, 0x1000000, 0x09},
    {ecartridge, 0x2000000, 0x4000000, 0x28},
    {ecartridge, 0x800000, 0x400000, 0x2B},
    {ecartridge, 0x200000, 0x100000, 0x2B},
    {ecartridge, 0x80000, 0x40000, 0x2B},
    {ecartridge, 0x10000, 0x20000},
    {ecartridge, 0x1000, 0x2000, 0x42},
    {ecartridge, 0x4000, 0x8000, 0x43},
    {ecartridge, 0x100, 0x200, 0x44},
    {ecartridge, 0x10, 0x20, 0x45},
    {ecartridge, 0x10000000, 0x20000000, 0x46},
    {ecartridge, 0x400, 0x800, 0x4A},
    {ecartridge, 0x40, 0x80, 0x4B},
    {ecartridge, 0x1, 0x2, 0x4C},
    {k7x6, 0x00001, 0x00002, 0x51},
    {k7x6, 0x00004, 0x00008, 0x52},
    {k7x6, 0x40000, 0x80000, 0x53},
    {k7x6, 0x100000, 0x200000, 0x54},
};

// Compares for equality, so the format must be a single bit: for lto, 0x008 finds the row with
// 0x004, 0x008 and 0x42, but the mask 0x00C finds nothing. The result points into the constant
// table and is nullptr for 0 or an unknown bit.
const TapeFormat* tapeFormatOf(DeviceFamily family, std::uint32_t format)
{
    // Without the test of format itself, 0 would match rows that have no compressed format, such
    // as that of tape8mm with 0x1000.
    for (const TapeFormat& one : formats)
        if (one.family == family && format && (one.plain == format || one.compressed == format)) return &one;
    return nullptr;
}

const TapeFormat* tapeFormatBy(DeviceFamily family, std::uint8_t density)
{
    // Density 0 is refused, since rows without a code hold 0 as well: for tape8mm it would
    // otherwise find the row of 0x100.
    for (const TapeFormat& one : formats)
        if (one.family == family && density && one.density == density) return &one;
    return nullptr;
}

// ---- Drives --------------------------------------------------------------------------------------------------------

namespace
{
struct ModelRow {
    int model;
    TapeModel can;
};
} // namespace

// LoadedTape::type() casts these numbers to DeviceType, so they must agree with that enumeration.
// The default of TapeModel, 13, is not among them.
static constexpr std::uint32_t type8mm = 0, type4mm = 6, typeQic = 7, typeK7x4 = 8, typeDlt = 9, typeDtf = 14,
                               typeK5x2 = 16, typeEcartridge = 19, typeLto = 21, typeK7x6 = 25;
// Drives of these types have rows among the models only; the tables of formats and media have none
// for them.
static constexpr std::uint32_t typeOptical = 4, typeWorm12 = 11, typeWorm14 = 15;

// Each row holds the model, its device type, the formats it reads and those it writes. Model 65
// reads 0x03F, three lto pairs, but writes 0x03C, the pairs 0x00C and 0x030, so it can only read
// the oldest format. What a model writes is also among what it reads in all rows. The rows are not
// sorted by model.
static constexpr ModelRow models[] = {
    {62, {typeLto, 0x003, 0x003}},
    {63, {typeLto, 0x003, 0x003}},
    {64, {typeLto, 0x00F, 0x00F}},
    {70, {typeLto, 0x00F, 0x00F}},
    {65, {typeLto, 0x03F, 0x03C}},
    {71, {typeLto, 0x03F, 0x03C}},
    {66, {typeLto, 0x0FC, 0x0F0}},
    {68, {typeLto, 0x0FC, 0x0F0}},
    {67, {typeLto, 0x3F0, 0x3C0}},
    {69, {typeLto, 0x3F0, 0x3C0}},
    {0, {type4mm, 0x001, 0x001}},
    {1, {type4mm, 0x003, 0x003}},
    {7, {type4mm, 0x003, 0x003}},
    {5, {type4mm, 0x00F, 0x00F}},
    {8, {type4mm, 0x00F, 0x00F}},
    {9, {type4mm, 0x00F, 0x00F}},
    {10, {type4mm, 0x00F, 0x00F}},
    {17, {type4mm, 0x00F, 0x00F}},
    {11, {type4mm, 0x03F, 0x03F}},
    {12, {type4mm, 0x03F, 0x03F}},
    {18, {type4mm, 0x03F, 0x03F}},
    {13, {type4mm, 0x0FC, 0x0FC}},
    {19, {type4mm, 0x0FC, 0x0FC}},
    {20, {type4mm, 0x0FC, 0x0FC}},
    {14, {type4mm, 0x3F0, 0x3F0}},
    {21, {type4mm, 0x3F0, 0x3F0}},
    {15, {type4mm, 0xFC0, 0xFC0}},
    {28, {type8mm, 0x00000100, 0x00000100}},
    {25, {type8mm, 0x00000D00, 0x00000C00}},
    {31, {type8mm, 0x00001D00, 0x00001000}},
    {32, {type8mm, 0x00007000, 0x00006000}},
    {26, {type8mm, 0x03000000, 0x03000000}},
    {27, {type8mm, 0x03030000, 0x03030000}},
    {34, {type8mm, 0x00300000, 0x00300000}},
    {35, {type8mm, 0x00300000, 0x00300000}},
    {36, {type8mm, 0x0C000000, 0x0C000000}},
    {40, {typeQic, 0x00010000, 0x00010000}},
    {41, {typeQic, 0x00030000, 0x00030000}},
    {42, {typeQic, 0x00FC0000, 0x00C00000}},
    {43, {typeQic, 0x03FF0000, 0x033F0000}},
    {44, {typeQic, 0x0FFC0000, 0x0F000000}},
    {45, {typeQic, 0xC3F00000, 0xC3C00000}},
    {46, {typeQic, 0xCFF00003, 0xCC000003}},
    {47, {typeQic, 0x3FC00003, 0x3C000003}},
    {48, {typeQic, 0xFC00000F, 0xFC00000F}},
    {60, {typeDtf, 0x3, 0x3}},
    {61, {typeDtf, 0xF, 0xC}},
    {49, {typeDlt, 0x03000000, 0x03000000}},
    {50, {typeDlt, 0x3F000000, 0x3F000000}},
    {51, {typeDlt, 0xFF000000, 0xFF000000}},
    {52, {typeDlt, 0xFF300000, 0xFF300000}},
    {53, {typeDlt, 0xCCF00000, 0x00C00000}},
    {54, {typeDlt, 0xCCF30000, 0x00C30000}},
    {55, {typeDlt, 0x00C3C000, 0x0000C000}},
    {56, {typeDlt, 0x000C0000, 0x000C0000}},
    {57, {typeDlt, 0x000C3000, 0x00003000}},
    {58, {typeDlt, 0x00003300, 0x00000300}},
    {59, {typeDlt, 0x0003CC00, 0x00000C00}},
    {78, {typeEcartridge, 0x87000000, 0x06000000}},
    {84, {typeEcartridge, 0x00FC0000, 0x00FC0000}},
    {79, {typeEcartridge, 0x00003000, 0x00003000}},
    {80, {typeEcartridge, 0x00003030, 0x00000030}},
    {81, {typeEcartridge, 0x30003030, 0x30000000}},
    {82, {typeEcartridge, 0x0000C000, 0x0000C000}},
    {83, {typeEcartridge, 0x0000C300, 0x00000300}},
    {85, {typeEcartridge, 0x00000C00, 0x00000C00}},
    {86, {typeEcartridge, 0x00000CC0, 0x000000C0}},
    {87, {typeEcartridge, 0x00000CC3, 0x00000003}},
    {93, {typeEcartridge, 0x00030000, 0x00030000}},
    {22, {typeK7x6, 0x00000003, 0x00000003}},
    {23, {typeK7x6, 0x0000000F, 0x0000000F}},
    {88, {typeK7x6, 0x000C000F, 0x000C000C}},
    {24, {typeK7x6, 0x003C000F, 0x003C0000}},
    {89, {typeK5x2, 0x000C0000, 0x000C0000}},
    {90, {typeK7x4, 0x00300000, 0x00300000}},
    {91, {typeK7x4, 0x00F00000, 0x00C00000}},
    {92, {typeK7x4, 0x03F00000, 0x03000000}},
    {248, {typeOptical, 0x0000F, 0x0000F}},
    {243, {typeOptical, 0x000CF, 0x000CC}},
    {249, {typeOptical, 0x000CF, 0x000CC}},
    {250, {typeOptical, 0x000FF, 0x000F0}},
    {255, {typeOptical, 0x000FF, 0x000F0}},
    {251, {typeOptical, 0x00CFF, 0x00CFC}},
    {256, {typeOptical, 0x00CFF, 0x00CFC}},
    {253, {typeOptical, 0x10000, 0x10000}},
    {254, {typeOptical, 0x50000, 0x40000}},
    {257, {typeOptical, 0x20000, 0x20000}},
    {245, {typeWorm12, 0x100, 0x100}},
    {246, {typeWorm12, 0x300, 0x200}},
    {247, {typeWorm12, 0x300, 0x200}},
    {252, {typeWorm14, 0x7000, 0x6000}},
};

// Returns a copy. Model 0 is a real row and does not stand for an unknown model; a number without
// a row gives the default TapeModel, of type 13 and with empty masks.
TapeModel tapeModelOf(int model)
{
    const auto found =
        std::find_if(std::begin(models), std::end(models), [model](auto& row) { return row.model == model; });
    return found == std::end(models) ? TapeModel{} : found->can;
}

// Joins the formats behind all reported density codes, the writable ones also in a second mask, so
// repeated codes do no harm. An empty list or a doubtful result gives the default TapeModel.
TapeModel tapeModelOf(std::span<const TapeDensity> densities)
{
    TapeModel can{typeLto};
    for (const TapeDensity& one : densities) {
        const TapeFormat* const known = tapeFormatBy(lto, one.code);
        // A code that lto does not have adds nothing and does not end the search.
        const std::uint32_t both = known ? known->plain | known->compressed : 0;
        can.readFormats |= both;
        if (one.isWritable) can.writeFormats |= both;
    }
    // Other types share the densities of the first four generations, but have only one of them.
    static constexpr std::uint32_t firstFour = 0xFF;
    // 0x44 alone gives 0x030, two bits within the first four generations, and proves nothing,
    // because ecartridge has that code too. 0x42 and 0x44 give 0x03C with four bits, and 0x58
    // alone gives 0x300, above 0xFF; either is enough for an LTO drive.
    return can.readFormats > firstFour || std::popcount(can.readFormats) > 2 ? can : TapeModel{};
}

// ---- Media ---------------------------------------------------------------------------------------------------------

namespace
{
struct MediumRow {
    std::uint32_t deviceType;
    int mediumType;
    std::uint32_t formats;
};
} // namespace

// A medium can have several pairs of formats: 0xCC3C0000 of type 358 joins 0xC0000000, 0x0C000000,
// 0x00300000 and 0x000C0000.
static constexpr MediumRow media[] = {
    {typeLto, 387, 0x003},
    {typeLto, 394, 0x00C},
    {typeLto, 417, 0x030},
    {typeLto, 427, 0x0C0},
    {typeLto, 430, 0x300},
    {typeLto, 436, 0xC00},
    {typeLto, 437, 0x3000},
    {typeLto, 438, 0xC000},
    {typeLto, 439, 0x30000},
    {typeDlt, 356, 0x03000000},
    {typeDlt, 357, 0x30000000},
    {typeDlt, 358, 0xCC3C0000},
    {typeDlt, 390, 0x00C30000},
    {typeDlt, 410, 0x0000C000},
    {typeDlt, 425, 0x00000C00},
    {typeEcartridge, 381, 0x00C00000},
    {typeEcartridge, 382, 0x00300000},
    {typeEcartridge, 383, 0x000C0000},
    {typeEcartridge, 384, 0x30003030},
    {typeEcartridge, 392, 0x0000C300},
    {typeEcartridge, 421, 0x00000CC0},
    {typeEcartridge, 433, 0x00000003},
};

// Both numbers must match: 387 is found for typeLto but not for typeDlt.
std::uint32_t mmsFindDstEntry(std::uint32_t deviceType, int mediumType)
{
    for (const MediumRow& row : media)
        if (row.deviceType == deviceType && row.mediumType == mediumType) return row.formats;
    // All bits are set, so that a bitwise AND with the formats of a drive excludes none of them. A
    // result of 0 would mean that no format fits.
    return UINT32_MAX;
}
