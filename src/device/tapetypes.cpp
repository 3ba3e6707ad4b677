/*
 * Holds the table of tape and optical disk types with their recording formats, and answers
 * questions about it: which types exist, which format a code or name means, and how many bytes a
 * cartridge takes. The lookups return pointers and spans into constant tables, so the results stay
 * valid and nobody frees them. The order of rows carries meaning twice: within a format table the
 * last row stands for an unknown format, and in the table of types the optical disks come last. A
 * format code means something only together with its type, because the types use the same bits
 * again.
 */
#include "device/tapetypes.h"

#include <algorithm>

// ---- Formats -------------------------------------------------------------------------------------------------------

// The last format of a type counts as its best.
static constexpr TapeFormatRow k7x4Formats[] = {{"K7X4B", 0x100000, 10000, 1},    {"K7X4C", 0x200000, 10000, 2},
                                                {"K7X4E-B", 0x400000, 20000, 1},  {"K7X4E-C", 0x800000, 20000, 2},
                                                {"K7X4H-B", 0x1000000, 30000, 1}, {"K7X4H-C", 0x2000000, 30000, 2}};
// Plain and compressed recording are separate formats with the same megabytes; only the factor
// differs. K5X2C counts as 5000 times 2, so 10000 megabytes.
static constexpr TapeFormatRow k5x2Formats[] = {{"K5X2B", 0x40000, 5000, 1}, {"K5X2C", 0x80000, 5000, 2}};
// The last row also sets the capacity for format 0: K7X6-4C gives 3200000 times 3, so 9600000
// megabytes. A row added at the end changes that estimate for this type.
static constexpr TapeFormatRow k7x6Formats[] = {{"K7X6", 0x1, 500000, 1},         {"K7X6C", 0x2, 500000, 3},
                                                {"K7X6-2", 0x4, 500000, 1},       {"K7X6-2C", 0x8, 500000, 3},
                                                {"K7X6-3", 0x40000, 500000, 1},   {"K7X6-3C", 0x80000, 500000, 3},
                                                {"K7X6-4", 0x100000, 3200000, 1}, {"K7X6-4C", 0x200000, 3200000, 3}};
// The codes do not rise with the capacity: 18T has the highest bit, and T10000C the lowest.
// Anything that looks for the best format must go by the order of rows, not by the value of the
// bits. A new row needs a bit that no other row of this table has.
static constexpr TapeFormatRow ecartridgeFormats[] = {
    {"18T", 0x80000000, 360, 1},      {"18TC", 0x1000000, 360, 4},        {"36T", 0x2000000, 720, 1},
    {"36TC", 0x4000000, 720, 4},      {"SD3A", 0x800000, 10000, 1},       {"SD3AC", 0x400000, 10000, 4},
    {"SD3B", 0x200000, 25000, 1},     {"SD3BC", 0x100000, 25000, 4},      {"SD3C", 0x80000, 50000, 1},
    {"SD3CC", 0x40000, 50000, 4},     {"9840", 0x1000, 20000, 1},         {"9840-C", 0x2000, 20000, 4},
    {"T9840C", 0x10, 40000, 1},       {"T9840C-C", 0x20, 40000, 2},       {"9940", 0x4000, 60000, 1},
    {"9940-C", 0x8000, 60000, 4},     {"9940B", 0x100, 200000, 1},        {"9940B-C", 0x200, 200000, 2},
    {"M8100", 0x10000, 10000, 1},     {"M8100C", 0x20000, 10000, 3},      {"T10000A", 0x400, 500000, 1},
    {"T10000A-C", 0x800, 500000, 2},  {"T10000B", 0x40, 1000000, 1},      {"T10000B-C", 0x80, 1000000, 2},
    {"T9840D", 0x10000000, 75000, 1}, {"T9840D-C", 0x20000000, 75000, 2}, {"T10000C", 0x1, 5000000, 1},
    {"T10000C-C", 0x2, 5000000, 2}};
// These rows repeat rows of the table above with the same codes, sizes and factors. A change to
// one of them belongs in both tables, or the same recording format would have two capacities.
static constexpr TapeFormatRow volsafeFormats[] = {{"9840", 0x1000, 20000, 1},  {"9840-C", 0x2000, 20000, 4},
                                                   {"T9840C", 0x10, 40000, 1},  {"T9840C-C", 0x20, 40000, 2},
                                                   {"9940", 0x4000, 60000, 1},  {"9940-C", 0x8000, 60000, 4},
                                                   {"9940B", 0x100, 200000, 1}, {"9940B-C", 0x200, 200000, 2}};
static constexpr TapeFormatRow qicFormats[] = {
    {"QIC120", 0x4000, 172, 1},        {"QIC150", 0x8000, 207, 1},         {"QIC525", 0x10000, 427, 1},
    {"QIC1000", 0x20000, 1100, 1},     {"QIC2GB", 0x40000, 2000, 1},       {"QIC2GBC", 0x80000, 2000, 2},
    {"QIC4GB", 0x100000, 4000, 1},     {"QIC4GBC", 0x200000, 4000, 2},     {"QIC12GB", 0x400000, 12000, 1},
    {"QIC12GBC", 0x800000, 12000, 2},  {"QIC5010", 0x1000000, 16000, 1},   {"QIC5010C", 0x2000000, 16000, 2},
    {"QIC20GB", 0x40000000, 20000, 1}, {"QIC20GBC", 0x80000000, 20000, 2}, {"QIC25GB", 0x4000000, 25000, 1},
    {"QIC25GBC", 0x8000000, 25000, 2}, {"QIC30GB", 0x1, 30000, 1},         {"QIC30GBC", 0x2, 30000, 2},
    {"QIC50GB", 0x10000000, 50000, 1}, {"QIC50GBC", 0x20000000, 50000, 2}, {"QIC70GB", 0x4, 70000, 1},
    {"QIC70GBC", 0x8, 70000, 2}};
// Format 0 takes the last row, DLT4C, which gives 160000 times 2, so 320000 megabytes. Rows before
// it can hold more, as DLTS4C does with 1600000, so sorting this table by size would change the
// result.
static constexpr TapeFormatRow dltFormats[] = {
    {"DLT10", 0x1000000, 10000, 1},   {"DLT10C", 0x2000000, 10000, 2},  {"DLT15", 0x10000000, 15000, 1},
    {"DLT15C", 0x20000000, 15000, 2}, {"DLT20", 0x4000000, 20000, 1},   {"DLT20C", 0x8000000, 20000, 2},
    {"DLT35", 0x40000000, 35000, 1},  {"DLT35C", 0x80000000, 35000, 2}, {"DLT40", 0x100000, 40000, 1},
    {"DLT40C", 0x200000, 40000, 2},   {"SDLT", 0x400000, 100000, 1},    {"SDLTC", 0x800000, 100000, 2},
    {"SDLT320", 0x10000, 160000, 1},  {"SDLT320C", 0x20000, 160000, 2}, {"DLT1", 0x40000, 40000, 1},
    {"DLT1C", 0x80000, 40000, 2},     {"DLT2", 0x1000, 80000, 1},       {"DLT2C", 0x2000, 80000, 2},
    {"SDLT600", 0x4000, 300000, 1},   {"SDLT600C", 0x8000, 300000, 2},  {"DLTS4", 0x400, 800000, 1},
    {"DLTS4C", 0x800, 800000, 2},     {"DLT4", 0x100, 160000, 1},       {"DLT4C", 0x200, 160000, 2}};
// The factor is set for each row and does not follow from the name: 8200C has factor 1, so its
// capacity equals that of 8200.
static constexpr TapeFormatRow eightMmFormats[] = {
    {"8200", 0x100, 2300, 1},        {"8200C", 0x200, 2300, 1},      {"8500", 0x400, 2300, 1},
    {"8500C", 0x800, 2300, 2},       {"8900", 0x1000, 2300, 1},      {"M2", 0x2000, 60000, 1},
    {"M2C", 0x4000, 60000, 2},       {"AIT", 0x100000, 35000, 1},    {"AITC", 0x200000, 35000, 2},
    {"VXA2", 0x1000000, 80000, 1},   {"VXA2C", 0x2000000, 80000, 2}, {"SAIT", 0x4000000, 500000, 1},
    {"SAITC", 0x8000000, 500000, 2}, {"VXA3", 0x10000, 160000, 1},   {"VXA3C", 0x20000, 160000, 2}};
static constexpr TapeFormatRow fourMmFormats[] = {
    {"DDS1", 0x1, 2000, 1},    {"DDS1C", 0x2, 2000, 2},    {"DDS2", 0x4, 4000, 1},    {"DDS2C", 0x8, 4000, 2},
    {"DDS3", 0x10, 12000, 1},  {"DDS3C", 0x20, 12000, 2},  {"DDS4", 0x40, 20000, 1},  {"DDS4C", 0x80, 20000, 2},
    {"DDS5", 0x100, 36000, 1}, {"DDS5C", 0x200, 36000, 2}, {"DDS6", 0x400, 80000, 1}, {"DDS6C", 0x800, 80000, 2}};
static constexpr TapeFormatRow dtfFormats[] = {
    {"DTF", 0x1, 42000, 1}, {"DTFC", 0x2, 42000, 2}, {"DTF2", 0x4, 200000, 1}, {"DTF2C", 0x8, 200000, 2}};
// Here the codes do rise with the generation, two bits for each. firstEncryptedLto is the bit of
// ULTRIUM4 and must stay in step with this table. Format 0 does not use the last row for this
// type, because its row in the table of types gives its own megabytes.
static constexpr TapeFormatRow ltoFormats[] = {
    {"ULTRIUM", 0x1, 100000, 1},        {"ULTRIUMC", 0x2, 100000, 2},       {"ULTRIUM2", 0x4, 200000, 1},
    {"ULTRIUM2C", 0x8, 200000, 2},      {"ULTRIUM3", 0x10, 400000, 1},      {"ULTRIUM3C", 0x20, 400000, 2},
    {"ULTRIUM4", 0x40, 800000, 1},      {"ULTRIUM4C", 0x80, 800000, 2},     {"ULTRIUM5", 0x100, 1500000, 1},
    {"ULTRIUM5C", 0x200, 1500000, 2},   {"ULTRIUM6", 0x400, 2500000, 1},    {"ULTRIUM6C", 0x800, 2500000, 2},
    {"ULTRIUM7", 0x1000, 6000000, 1},   {"ULTRIUM7C", 0x2000, 6000000, 2},  {"ULTRIUM8", 0x4000, 12000000, 1},
    {"ULTRIUM8C", 0x8000, 12000000, 2}, {"ULTRIUM9", 0x10000, 18000000, 1}, {"ULTRIUM9C", 0x20000, 18000000, 2}};
static constexpr TapeFormatRow opticalFormats[] = {{"650MB", 0x1, 650, 1, 2},     {"1300MB", 0x4, 1300, 1, 2},
                                                   {"2600MB", 0x40, 2600, 1, 2},  {"5200MB", 0x10, 5200, 1, 2},
                                                   {"9100MB", 0x800, 9100, 1, 2}, {"30GB", 0x10000, 30000, 1, 2},
                                                   {"23GB", 0x20000, 23000, 1},   {"60GB", 0x40000, 60000, 1, 2}};
// The smaller disks have other bits here than in opticalFormats: 650MB is 0x2 instead of 0x1. The
// formats 30GB, 23GB and 60GB have the same bits in both tables, so a code alone cannot tell
// whether a disk is rewritable.
static constexpr TapeFormatRow wormFormats[] = {{"650MB", 0x2, 650, 1, 2},     {"1300MB", 0x8, 1300, 1, 2},
                                                {"2600MB", 0x80, 2600, 1, 2},  {"5200MB", 0x20, 5200, 1, 2},
                                                {"9100MB", 0x400, 9100, 1, 2}, {"30GB", 0x10000, 30000, 1, 2},
                                                {"23GB", 0x20000, 23000, 1},   {"60GB", 0x40000, 60000, 1, 2}};
static constexpr TapeFormatRow worm12Formats[] = {{"5600MB", 0x100, 5600, 1}, {"12000MB", 0x200, 12000, 1}};
// The nameless row can still be found by its code 0x1000, which gives 6800 megabytes. Both the
// search by name and the list of names have a test that passes over it.
static constexpr TapeFormatRow worm14Formats[] = {{"", 0x1000, 6800, 1, 2}, // no command can choose this format
                                                  {"10200MB", 0x2000, 10200, 1, 2},
                                                  {"14800MB", 0x4000, 14800, 1, 2}};

// ---- Types ---------------------------------------------------------------------------------------------------------

static constexpr TapeType types[] = {
    {.type = DeviceType::lto,
     .name = "LTO",
     .least = 3,
     .code = 22,
     .formats = ltoFormats,
     .canBeWorm = true,
     .canEncrypt = true,
     .countsLabels = true,
     .megabytes = 3'000'000},
    {.type = DeviceType::k7x4, .name = "K7X4", .least = 4, .code = 11, .formats = k7x4Formats, .countsLabels = true},
    {.type = DeviceType::k5x2, .name = "K5X2", .least = 4, .code = 10, .formats = k5x2Formats, .countsLabels = true},
    {.type = DeviceType::k7x6,
     .name = "K7X6",
     .least = 4,
     .code = 25,
     .formats = k7x6Formats,
     .canBeWorm = true,
     .canEncrypt = true,
     .canBeScaled = true,
     .countsLabels = true},
    {.type = DeviceType::ecartridge,
     .name = "ECARTRIDGE",
     .least = 5,
     .code = 21,
     .formats = ecartridgeFormats,
     .canBeWorm = true},
    {.type = DeviceType::volsafe,
     .name = "VOLSAFE",
     .least = 7,
     .code = 24,
     .formats = volsafeFormats,
     .canBeWorm = true,
     .isAlwaysWorm = true},
    {.type = DeviceType::dlt, .name = "DLT", .least = 3, .code = 12, .formats = dltFormats, .canBeWorm = true},
    {.type = DeviceType::qic, .name = "QIC", .least = 3, .code = 8, .formats = qicFormats},
    {.type = DeviceType::eightMm, .name = "8MM", .least = 3, .code = 3, .formats = eightMmFormats, .canBeWorm = true},
    {.type = DeviceType::fourMm, .name = "4MM", .least = 3, .code = 9, .formats = fourMmFormats},
    {.type = DeviceType::dtf, .name = "DTF", .least = 3, .code = 17, .formats = dtfFormats},
    {.type = DeviceType::genericTape, .name = "GENERICTAPE", .least = 7, .code = 16, .formats = {}, .megabytes = 1000},
    {.type = DeviceType::optical, .name = "OPTICAL", .least = 3, .code = 5, .formats = opticalFormats},
    {.type = DeviceType::worm,
     .name = "WORM",
     .least = 4,
     .code = 13,
     .formats = wormFormats,
     .canBeWorm = true,
     .isAlwaysWorm = true},
    {.type = DeviceType::worm12,
     .name = "WORM12",
     .least = 6,
     .code = 14,
     .formats = worm12Formats,
     .canBeWorm = true,
     .isAlwaysWorm = true},
    {.type = DeviceType::worm14,
     .name = "WORM14",
     .least = 6,
     .code = 18,
     .formats = worm14Formats,
     .canBeWorm = true,
     .isAlwaysWorm = true}};

// The table has 16 rows, 12 tapes and then 4 disks. A new tape belongs before OPTICAL; a new disk
// belongs behind it and raises this number, or tapeTypes() would return a disk as a tape.
static constexpr std::size_t opticalCount = 4; // how many types at the end of the table are optical disks

std::span<const TapeType> tapeTypes() { return std::span(types).first(std::size(types) - opticalCount); }
std::span<const TapeType> opticalTypes() { return std::span(types).last(opticalCount); }

bool isOpticalType(DeviceType type)
{
    // The place in the table decides, not a flag of the row. A type that is in neither group gives
    // false.
    const std::span<const TapeType> all = opticalTypes();
    return std::any_of(all.begin(), all.end(), [type](const TapeType& one) { return one.type == type; });
}

const TapeType* tapeTypeOf(DeviceType type)
{
    // Searches tapes and disks alike. Callers must expect null for types that have no row here.
    for (const TapeType& one : types)
        if (one.type == type) return &one;
    return nullptr;
}

std::string mmsGetFormatNames(DeviceType type, std::uint64_t formats)
{
    std::string names;
    const TapeType* const found = tapeTypeOf(type);
    // Runs from the last row to the first to put the best format in front. For LTO, formats 0x5
    // has the bits of ULTRIUM and ULTRIUM2 and gives "ULTRIUM2,ULTRIUM". An unknown type has no
    // rows to visit and gives an empty string, and bits without a row are ignored.
    for (std::size_t i = found ? found->formats.size() : 0; i-- > 0;)
        if (found->formats[i].code & formats && *found->formats[i].name)
            names += (names.empty() ? "" : ",") + std::string(found->formats[i].name);
    return names;
}

const TapeFormatRow* tapeFindFormat(const TapeType& type, std::uint32_t code)
{
    // Compares the whole code instead of testing bits, so a mask of several formats finds nothing.
    // Code 0 finds nothing either, which tapeCapacity() relies on.
    for (const TapeFormatRow& one : type.formats)
        if (one.code == code) return &one;
    return nullptr;
}

const TapeFormatRow* tapeFindFormat(const TapeType& type, std::string_view name)
{
    // The name must match exactly, including case. The test for an empty name keeps it from
    // matching the nameless row of WORM14.
    for (const TapeFormatRow& one : type.formats)
        if (!name.empty() && name == one.name) return &one;
    return nullptr;
}

std::uint64_t tapeCapacity(const TapeType& type, std::uint32_t format)
{
    // Format 0 uses the type's own megabytes if it has them, since the search for code 0 fails,
    // and otherwise the last row. GENERICTAPE has no formats, so only its megabytes keep back()
    // from being called on an empty span; a new type without formats needs them too. An unknown
    // code other than 0 also falls back to the type's megabytes, which gives 0 bytes for types
    // that have none.
    const TapeFormatRow* const found = format || type.megabytes ? tapeFindFormat(type, format) : &type.formats.back();
    // Widens to 64 bits before the shift from megabytes to bytes. ULTRIUM9C gives 36000000
    // megabytes, so 37748736000000 bytes, far more than 32 bits hold.
    return (found ? std::uint64_t{found->megabytes} * found->factor : type.megabytes) << 20;
}
