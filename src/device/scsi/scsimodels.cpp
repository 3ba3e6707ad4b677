// The tables of models. A device's model is that of the first row whose name begins the device's product name.
#include "device/scsi/scsimodels.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace
{
// One row of a product table: the device has this model if its product name begins with one of the
// names. A model may have several rows where the order of names demands it.
struct Products {
    int model;
    std::initializer_list<const char*> names;
};
// Both ends belong to the range, so a single model has the same number twice.
struct ModelRange {
    int first, last;
    DeviceFamily family;
};
// Both ends belong to the range here too, but ranges may overlap: the first that fits counts.
struct TimeoutRange {
    int first, last;
    ScsiTimeouts seconds;
};
} // namespace

// A longer name has to stand above a shorter one that begins it: "SLR60" (46) comes before "SLR6"
// (42), and "K7X6-2" (23) before "K7X6" (22). The other way round, the longer name would never be
// reached. Upper and lower case differ: "Ultrium 2-SCSI" gives 64, "ULTRIUM 2" gives 70.
static constexpr Products tapeProducts[] = {
    {25, {"EXB-85058HE-"}},
    {31, {"EXB-8900"}},
    {32, {"Mammoth2"}},
    {26, {"VXA-2"}},
    {27, {"VXA-3"}},
    {34, {"SDX-250V", "SDX-300", "SDX-400C", "SDX-450V", "SDX-500C", "SDX-500V", "SDX-550V"}},
    {35, {"SDX-700C", "SDX-700V", "SDX-800V", "SDX-900V", "SDX-1100"}},
    {34, {"TSL-A300", "TSL-A500C", "TSL-A400C", "AIT-LDR"}},
    {36, {"SDZ-100", "SDZ-130"}},
    {0, {"HP35470A"}},
    {1, {"HP35480A"}},
    {20, {"Python 06241-XXX"}},
    {5, {"Python"}},
    {8, {"Model 3400DX"}},
    {17, {"SDT-5000", "SDT-7000", "TSL-7000"}},
    {18, {"SDT-9000", "TSL-9000"}},
    {19, {"SDT-10000", "PV-100T-DDS4", "TSL-10000", "TSL-11000"}},
    {7, {"Model 3300DX"}},
    {9, {"C1533A"}},
    {10, {"C1553A"}},
    {11, {"C1537A"}},
    {12, {"C1557A"}},
    {13, {"C5683A", "C5713A"}},
    {14, {"C7438A", "DAT72X6"}},
    {21, {"DAT    DAT72-000", "DAT    DAT72-052", "DAT    DAT72-400"}},
    {20, {"DAT    06241-XXX", "DAT    241T7-XXX", "DAT    "}},
    {21, {"DDS Gen5"}},
    {15, {"DAT160", "DAT   DAT160-000"}},
    {41, {"51000"}},
    {40, {"5525ES"}},
    {45, {"SLR40"}},
    {46, {"SLR60"}},
    {42, {"SLR6"}},
    {44, {"MLR3"}},
    {43, {"MLR1", " TDC 4222", " TDC 4200", " TDC 4100"}},
    {47, {"SLR100"}},
    {48, {"SLR140"}},
    {49, {"DLT2000", "DLT2500", "DLT2700"}},
    {50, {"DLT4000", "DLT4500", "DLT4700"}},
    {51, {"DLT7000"}},
    {52, {"DLT8000"}},
    {53, {"SuperDLT1"}},
    {54, {"SDLT320"}},
    {55, {"SDLT600"}},
    {56, {"DLT1", "VS640", "C9264CB-VS80", "DLT VS80"}},
    {57, {"VS160", "DLT VS160"}},
    {58, {"DLT-V4"}},
    {59, {"DLT-S4"}},
    {60, {"CY-9000", "GY-10C", "GY-2120"}},
    {61, {"GY-8240"}},
    {93, {"M8100A2"}},
    {78, {"9490"}},
    {79, {"9840", "T9840B", "VDRIVE"}},
    {80, {"T9840C"}},
    {81, {"T9840D"}},
    {82, {"T9940A"}},
    {83, {"T9940B"}},
    {84, {"SD-3"}},
    {85, {"T10000A"}},
    {86, {"T10000B"}},
    {87, {"T10000C"}},
    {63, {"Ultrium 1", "PV-136T-LTO"}},
    {62, {"ULTRIUM06242-XXX"}},
    {70, {"ULTRIUM 2"}},
    {69, {"ULTRIUM 5"}},
    {64, {"Ultrium 2-SCSI", "LTO-2 HH"}},
    {65, {"Ultrium 3-SCSI", "LTO-3 HH"}},
    {66, {"Ultrium 4-SCSI", "LTO-4 HH"}},
    {67, {"Ultrium 5-SCSI", "LTO-5 HH"}},
    {23, {"K7X6-2"}},
    {88, {"K7X6-3"}},
    {24, {"K7X6-4"}},
    {22, {"K7X6"}},
    {89, {"K5X2"}},
    {92, {"K7X4H"}},
    {91, {"K7X4E"}},
    {90, {"K7X4"}},
    {72, {"TS400"}},
    {73, {"TS800"}},
};

// Order counts between distant rows as well: "FastStor 2.1" gives 94 and "FastStor 2" gives 108,
// while "FastStor" (95) stands far below to take the rest. Blanks at the end of a name are
// compared too, which keeps "MULTI-3 " (174) apart from "MULTI-3E" (175). A name can also be in
// the table of tape drives with another number: "VS640" is 112 here and 56 there, as the device
// type selects the table.
static constexpr Products changerProducts[] = {
    {106,
     {"MSL G3 Series", "FlexStor II", "FibreCAT TX08", "1x8 G2 AUTOLDR", "GECKO", "33622LX", "FibreCAT-TX24 S2",
      "FibreCAT-TX48 S2"}},
    {107, {"ETERNUS LT S2"}},
    {94, {"FastStor 2.1"}},
    {108, {"FastStor 2", "ThinStor AutoLdr"}},
    {109, {"1x8 autoloader"}},
    {179, {"36232LX", "36232SX"}},
    {112, {"VS640", "PV-122T"}},
    {128, {"Exabyte EZ17"}},
    {130, {"FibreCAT TX24", "FibreCAT TX48", "MAGNUM 224", "MAGNUM 448"}},
    {235, {"VXA AutoPak 1x10", "VXA 1x10 1U"}},
    {181, {"LTO 1x7 2U"}},
    {236, {"87691VX"}},
    {184, {"Q2.40", "Q1.16", "T16A2", "T16A", "T40A2", "T40A"}},
    {200, {"LTO LDR CLL1600", "LTO2 LDRCLL3200", "LTO3 LDRCLL6400"}},
    {121, {"SA100", "SA200"}},
    {135, {"ITL-64", "ITL-180"}},
    {134, {"IVD-250l", "ITL-250s"}},
    {136, {"ITL-340i"}},
    {134, {"IVD-340i"}},
    {136, {"ITL-5000s", "ITL-10000", "ITL-5000l"}},
    {205, {"LIB-162"}},
    {125, {"LIB-304", "FTA21"}},
    {133, {"FTA102"}},
    {125, {"FTA", "Exabyte 110L", "Exabyte 221L    "}},
    {126, {"EXB-440"}},
    {183, {"SL0101H-0S", "LL0101H", "DL0101H"}},
    {184, {"LL009F"}},
    {110, {"108", "216"}},
    {111, {"110"}},
    {127, {"Exabyte 230D", "Exabyte 690D"}},
    {129, {"Exabyte X200", "Exabyte X80"}},
    {97, {"Scalar 100"}},
    {117, {"PV-132T"}},
    {118, {"PV-136T "}},
    {101, {"Scalar 24"}},
    {96, {"Pathlight VX"}},
    {98, {"Scalar 10K"}},
    {99, {"Scalar i2000", "Scalar i40-i80", "Scalar i500", "Scalar i6000"}},
    {100, {"ESL G3 Series"}},
    {186, {"ARCvault"}},
    {188, {"4560SLX"}},
    {187, {"LXB", "LIBRARYPRO"}},
    {188, {"NEO Series"}},
    {190, {"NEXTGEN"}},
    {189, {"LXL1U11", "VIPER 2000"}},
    {191, {"REO Series"}},
    {103, {"M2500"}},
    {190, {"MSL5000 Series"}},
    {159, {"MSL6000 Series"}},
    {182, {"MagFile", "1500"}},
    {124, {"DST410"}},
    {172, {"TK MO", "TK MO/WORM"}},
    {171, {"JR WORM", "JR MO", "JR MO/WORM"}},
    {170, {"SR WORM", "SR MO", "SR MO/WORM"}},
    {173, {"MICRO", "MULTI-1"}},
    {174, {"MULTI-2", "MULTI-3 "}},
    {175, {"MULTI-3E"}},
    {195, {"MULTI-5"}},
    {194, {"MULTI", "G-Enterprise", "G-Midrange", "Midrange-G"}},
    {193, {"D-SERIES"}},
    {120, {"NSM3000", "NSM4000", "NSM6000", "NSM7000"}},
    {199, {"DAT    DAT72-400", "DAT    06241-XXX", "DAT    241T7-XXX", "DAT    "}},
    {201, {"Python"}},
    {198, {"PX500", "SCALAR50", "33614LX"}},
    {197, {"UHDL"}},
    {116, {"PV-124T"}},
    {123,
     {"T4000", "T5100", "T5300", "T5500", "T6200", "T7100", "T7200", "T7300", "T7400", "T7500", "T7600", "TL71", "TL72",
      "TL73"}},
    {146, {"C5151-2000", "15/30GB DLT LIB", "35/70GB DLT LIB"}},
    {142, {"C1713C", "C1713T"}},
    {138, {"C1718C", "C1718T", "C1708C", "C1708T"}},
    {142, {"C1710C", "C1710T", "C1700C", "C1700T"}},
    {149, {"C1714C", "C1714T", "C1704C", "C1704T"}},
    {151, {"C1715C", "C1715T", "C1705C", "C1705T"}},
    {152, {"C1100", "C1160", "C1107", "C1118J", "C1118M", "C1160M", "C1107M"}},
    {153, {"AA962A", "AA965A", "AA969A"}},
    {143, {"C6280"}},
    {145, {"C7200-8000", "C7200"}},
    {144, {"C7145-8000", "C7145"}},
    {146, {"C5151-4000", "C5173-4000", "C5173-7000"}},
    {147, {"C1194F", "C5177-4000", "C5177-7000"}},
    {157, {"C9264CB-VS80"}},
    {214, {"215"}},
    {213, {"LIB-152", "LIB-302"}},
    {215, {"4000"}},
    {216, {"10000"}},
    {217, {"GATOR"}},
    {218, {"PYTHON"}},
    {219, {"GigaStream TxxL"}},
    {115, {"1800", "1602", "1802", "1803", "ASM224W"}},
    {104,
     {"DX30     6220050", "DX30     6499050", "DX30", "DX100    6516050", "DX100", "DX3000   6532501", "DX3000",
      "DX5000   6532502", "DX5000", "DXi6700", "DXi7500", "DXi8500", "DXi", "P1000    6220050", "P1000"}},
    {105, {"P3000", "P4000", "P7000", "ESL9000 Series ", "ESL E-Series", "PX720", "P2000"}},
    {119, {"D1050-2", "D150U-1", "D245-1", "D255-1U", "D510-2", "D280U-1", "D525-1", "D350-1U", "D525-1U"}},
    {196, {"Quad 7", "Quad 47"}},
    {113, {"Q2", "Q4"}},
    {114, {"QSx70"}},
    {192, {"CHANGR"}},
    {180, {"ADL"}},
    {95, {"FastStor DLT", "FastStor"}},
    {231, {"SLR AUTOLOADER"}},
    {230, {"AT1280-1R VS160", "AT3200-1R LTO2", "StorageLoader", "1U FastStor"}},
    {202, {"RLS-4", "RLS-5", "RLS-6"}},
    {203, {"RLS-8236"}},
    {202, {"RLS-8"}},
    {232, {"TLS-2"}},
    {233, {"TLS-4", "TDS 1210", "TDS 1420", "TDS 1440", "TLS-5", "TLS-6", "TLS-8111"}},
    {234, {"TLS-8"}},
    {233, {"QLS SDX 220", "QLS SDX 440", "QLS SDX 480", "QLS SDX 6120", "QLS SDX 660"}},
    {237, {"XLS-8"}},
    {220, {"9710", "A4845A"}},
    {221, {"A4846A", "9714"}},
    {222, {"9740"}},
    {223, {"9730", "9738", "A4853A", "130T"}},
    {224, {"L700", "A5597A"}},
    {132, {"NML10A", "NML9A"}},
    {131, {"NML7A"}},
    {225, {"L20", "L40", "L80", "L180", "A5617A"}},
    {226, {"SL3000", "SL500"}},
    {158, {"EML E-Series"}},
    {227, {"VLIBRARY"}},
    {204, {"LIB-81"}},
    {209, {"LIB-D81"}},
    {206, {"AIT-LDR"}},
    {210, {"DMS-B9"}},
    {206, {"TSL-A300", "TSL-A500C", "TSL-A400C", "TSL-7000", "TSL-9000", "TSL-10000", "TSL-11000"}},
    {207, {"OSL-2500", "OSL-6000", "OSL-10000", "OSL-15000", "OSL-25000"}},
    {211, {"DMS-B35"}},
    {212, {"BW-J601"}},
    {122, {"DLTstor108", "DLTstor314", "L500", "Powerstor L200", "L200"}},
    {211, {"DMS-8400", "DMS-B80L", "DMS-B150L", "CSM-100", "CSM-200", "CSM-60"}},
    {208, {"CSM-20"}},
    {228, {"ACSLS-SCSI"}},
    {102, {"ASM20", "ASM30", "ASM50", "ASM60", "ASM100", "ASM150", "ASM1100", "ASM1200", "ASM1300", "ASM1400"}},
    {155, {"C1553A", "C1557A", "C5713A", "DAT72X6"}},
    {156, {"DAT Autoloader"}},
    {160, {"VLS"}},
    {154, {"D2DBS"}},
};

// Serves both optical device types, 4 and 7. No name here begins another one, so the order of the
// rows does not matter yet; a shorter name added later would have to go below the longer ones.
static constexpr Products opticalProducts[] = {{243, {"SMO-F541"}},
                                               {245, {"LD 4100"}},
                                               {246, {"LD 6100"}},
                                               {247, {"LF 6600"}},
                                               {248, {"C1716C", "C1716T"}},
                                               {249, {"C1113M"}},
                                               {250, {"C1113F", "C1113H"}},
                                               {251, {"C1113J", "C1113L"}},
                                               {252, {"2000"}},
                                               {253, {"UDO1"}},
                                               {254, {"UDO2"}},
                                               {253, {"AA961A"}},
                                               {256, {"SMO-F561"}},
                                               {257, {"BW-F101"}},
                                               {255, {"SMO-F551"}}};

// Finds the models that product names alone cannot tell apart.
static int byDetails(std::string_view product, std::span<const std::byte> inquiry)
{
    // Bytes past the end of the reply read as 0, so the tests below need no check of the length.
    const auto at = [inquiry](std::size_t index) {
        return index < inquiry.size() ? std::to_integer<char>(inquiry[index]) : 0;
    };
    // The vendor's name is in bytes 8 to 15, filled up with blanks. The fixed offset relies on the
    // caller having refused replies of less than 36 bytes.
    const std::string_view vendor(reinterpret_cast<const char*>(inquiry.data()) + 8, 8);
    // Changers are finished within this block, so the names of drives below are never compared
    // with theirs. Virtual libraries of different vendors share a product name, and the vendor
    // decides: "SUN" gives 229, "NETAPP" gives 185, another one stays unknown.
    if (at(0) == 8) {
        if (!product.starts_with("VTL")) return -1;
        return vendor.starts_with("SUN") ? 229 : vendor.starts_with("NETAPP") ? 185 : -1;
    }
    // Byte 35 is the last one of the revision, which follows the product name. An 'F' there turns
    // "ULTRIUM 3" into 65 instead of 71, and "ULTRIUM 4" into 66 instead of 68.
    const bool isFullHeight = at(35) == 'F';
    // A blank in byte 36 leaves the model unknown. A reply of just 36 bytes has no such byte: `at`
    // gives 0, which is not a blank, and the result is 28.
    if (product.starts_with("EXB-8200")) return at(36) == ' ' ? -1 : 28;
    if (product.starts_with("ULTRIUM 3")) return isFullHeight ? 65 : 71;
    if (product.starts_with("ULTRIUM 4")) return isFullHeight ? 66 : 68;
    // Here one bit of byte 55 decides, so a reply that ends before it counts as having the bit
    // clear and gives 74.
    if (product.starts_with("4220") || product.starts_with("4280")) return at(55) & 2 ? 75 : 74;
    return -1;
}

// Chooses a table by the device type, takes the first name that fits, and asks byDetails if none
// does. A name that byDetails handles must therefore not be matched by a row of the table: a row
// "ULTRIUM 3" would hide the distinction between 65 and 71.
int dd_find_model(std::span<const std::byte> inquiry)
{
    // 36 bytes are the standard part of an inquiry's reply, up to the end of the revision. Vendor
    // and product can be read below without further checks.
    if (inquiry.size() < 36) return -1;
    // The view runs on to the end of the reply, not just over the 16 bytes of the product name.
    // Since names are compared as beginnings, what follows does no harm.
    const std::string_view product(reinterpret_cast<const char*>(inquiry.data()) + 16, inquiry.size() - 16);
    std::span<const Products> products;
    // The whole first byte is compared, including its upper three bits, which tell whether a
    // device is connected there. If they are not 0, no table is chosen and the model is -1.
    if (inquiry[0] == std::byte{1}) products = tapeProducts;
    if (inquiry[0] == std::byte{8}) products = changerProducts;
    if (inquiry[0] == std::byte{4} || inquiry[0] == std::byte{7}) products = opticalProducts;
    for (const Products& one : products)
        for (const char* name : one.names)
            if (product.starts_with(name)) return one.model;
    // No table means a device type without models, for which the details would say nothing.
    return products.empty() ? -1 : byDetails(product, inquiry);
}

// The ranges do not overlap, so their order is free. Numbers in gaps, such as 77, belong to no
// family. scsiAnyLto (76) lies outside the range 62 to 73 of the other LTO drives and needs a row
// of its own.
static constexpr ModelRange families[] = {
    {0, 5, DeviceFamily::tape4mm},        {6, 6, DeviceFamily::dlt},
    {7, 21, DeviceFamily::tape4mm},       {22, 24, DeviceFamily::k7x6},
    {25, 36, DeviceFamily::tape8mm},      {37, 48, DeviceFamily::qic},
    {49, 59, DeviceFamily::dlt},          {60, 61, DeviceFamily::dtf},
    {62, 73, DeviceFamily::lto},          {78, 87, DeviceFamily::ecartridge},
    {88, 88, DeviceFamily::k7x6},         {89, 89, DeviceFamily::k5x2},
    {90, 92, DeviceFamily::k7x4},         {93, 93, DeviceFamily::ecartridge},
    {94, 237, DeviceFamily::changer},     {238, 243, DeviceFamily::optical},
    {244, 244, DeviceFamily::opticalOld}, {245, 247, DeviceFamily::worm12},
    {248, 251, DeviceFamily::optical},    {252, 252, DeviceFamily::worm14},
    {253, 257, DeviceFamily::optical},    {scsiAnyLto, scsiAnyLto, DeviceFamily::lto},
};

// An unknown model (-1) is below every range and gets `none`, so callers need not test for it
// first.
DeviceFamily scsiFamilyOf(int model)
{
    for (const ModelRange& range : families)
        if (model >= range.first && model <= range.last) return range.family;
    return DeviceFamily::none;
}

// Lists just the exceptions. A new changer model whose door the server does not lock and unlock
// needs a case here.
PortDoor scsiDoorOf(int model)
{
    switch (model) {
    case 115:
        return PortDoor::exchanged;
    case 138:
    case 142:
    case 149:
    case 151:
        return PortDoor::turned;
    case 152:
    case 207:
        return PortDoor::unlocked;
    case 196:
        return PortDoor::pushed;
    case 155:
    case 199:
    case 201:
    case 206:
    case 218:
        // These numbers come mostly from changers that report the product name of their drive:
        // "DAT    DAT72-400" is 199 as a changer, but 21 as a tape drive.
        return PortDoor::magazine;
    case 232:
    case 233:
    case 234:
        return PortDoor::readied;
    // Also taken for unknown models (-1) and for devices that are no changers.
    default:
        return PortDoor::locked;
    }
}

// Fields that are not named keep the defaults of ScsiTimeouts: `load` and `rewind` stay at 900
// seconds here. The longest time, 18000 seconds, is five hours.
static constexpr ScsiTimeouts dltTimeouts{.writeFilemark = 9000, .readWrite = 9000, .locate = 18000};
// Allows less time for a move than the default of 300 seconds, but half an hour for reading the
// element status and for initialising.
static constexpr ScsiTimeouts smallChanger{.move = 200, .elementStatus = 1800, .initialise = 1800};
// Gives a move 900 seconds, more than four times as long as smallChanger does, but the inventory
// only half as long.
static constexpr ScsiTimeouts largeChanger{.move = 900, .elementStatus = 900, .initialise = 900};
// The first range that fits counts, so the two wide ones have to stay at the end. Model 53 finds
// {51, 59} and may locate for 18000 seconds; model 50 is in no narrow range, falls to {-1, 93} and
// gets 3600. That range begins at -1 to include unknown models. The last row has a second use, as
// the fallback of scsiTimeoutsOf, so nothing may be added after it.
static constexpr TimeoutRange timeouts[] = {
    {6, 6, dltTimeouts},        {51, 59, dltTimeouts},
    {63, 69, {.locate = 3600}}, {78, 85, {.locate = 7200}},
    {110, 111, smallChanger},   {125, 127, smallChanger},
    {129, 129, smallChanger},   {131, 132, largeChanger},
    {133, 136, smallChanger},   {158, 158, largeChanger},
    {183, 183, smallChanger},   {193, 195, smallChanger},
    {204, 205, smallChanger},   {208, 209, smallChanger},
    {220, 227, largeChanger},   {229, 229, largeChanger},
    {-1, 93, {.locate = 3600}}, {94, 237, {.move = 900, .elementStatus = 1800, .initialise = 1800}},
};

// The reference points into the constant table and stays valid for as long as the program runs.
const ScsiTimeouts& scsiTimeoutsOf(int model)
{
    const auto found = std::find_if(std::begin(timeouts), std::end(timeouts), [model](const TimeoutRange& range) {
        return model >= range.first && model <= range.last;
    });
    // Models above 237 are in no range and get the last row. Model 253, an optical drive, thus has
    // 900 seconds for reading and writing, which that row leaves at the default.
    return (found == std::end(timeouts) ? std::end(timeouts) - 1 : found)->seconds;
}
