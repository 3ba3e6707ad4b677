// The operands of device classes for tapes and optical disks, and for the tapes of file servers.
#include "admin/storage/classkeywords.h"
#include "admin/storage/storagecommands.h"
#include "device/optical/pvroptical.h"
#include "device/tape/pvrtape.h"
#include "device/tapetypes.h"
#include "kernel/strings.h"
#include "messages/device.h"

// The type in `to` must be known to tapeTypeOf, because its result is dereferenced unchecked. The
// same holds for takeWorm and setDefaults.
static AdmRc takeFormat(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    const std::string name = strUpper(text);
    const TapeFormatRow* const format = tapeFindFormat(*tapeTypeOf(to.type), name);
    // DRIVE is accepted without a row in the format table and is stored as 0, which describe turns
    // back into DRIVE.
    if (!format && name != "DRIVE") return admIsBadForClass(cmd, "FORMAT");
    to.set(&DeviceClass::format, ssClassNumber(format ? format->code : 0U));
    return RC_OK;
}

// Adapts admTakeCapacity to the signature of a keyword row by adding the keyword and the field.
// The tape, optical and filer tables share it.
static AdmRc takeExpectedCapacity(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    return admTakeCapacity(cmd, "ESTCAPACITY", text, &DeviceClass::expectedCapacity, to);
}

static AdmRc takeWorm(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    bool isWorm = false;
    const TapeType& type = *tapeTypeOf(to.type);
    // YES needs a type that can be WORM, and NO needs one that is not always WORM. For a type with
    // isAlwaysWorm, NO leaves isWorm false, so the second test applies and the operand is refused.
    if (!aYesNo(isWorm)(text) || (isWorm ? !type.canBeWorm : type.isAlwaysWorm)) return admIsBadForClass(cmd, "WORM");
    to.set(&DeviceClass::isWorm, ssClassNumber(isWorm ? 1U : 0U));
    return RC_OK;
}

static constexpr const char* encryptions[] = {"ALLOW", "OFF", "ON", "EXTERNAL"}; // in the order of DriveEncryption

static AdmRc takeEncryption(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    // Runs parallel to encryptions, so both must change together. The index of the match is what
    // gets stored: ON is stored as 2, which checkWhole compares with DriveEncryption::on.
    static constexpr unsigned least[] = {5, 3, 2, 3};
    for (std::uint32_t i = 0; i < std::size(encryptions); i++) {
        if (!admFits(text, encryptions[i], least[i])) continue;
        to.set(&DeviceClass::driveEncryption, ssClassNumber(i));
        return RC_OK;
    }
    return admIsBadForClass(cmd, "DRIVEENCRYPTION");
}

static AdmRc takeScale(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    std::uint32_t percent = 0;
    // The range check alone would let through values such as 50; just 20, 90 and 100 are valid.
    if (!aNumber(percent, 0, 100)(text) || (percent != 100 && percent != 90 && percent != 20))
        return admIsBadForClass(cmd, "SCALECAPACITY");
    to.set(&DeviceClass::scaledCapacityPct, ssClassNumber(percent));
    return RC_OK;
}

// ---- Attributes ----------------------------------------------------------------------------------------------------

static void setDefaults(ClassChanges& to)
{
    const TapeType& tape = *tapeTypeOf(to.type);
    // The number 0 is the stored form of FORMAT=DRIVE. LIBRARY gets no default here, which is why
    // check demands it.
    to.set(&DeviceClass::format, ssClassNumber(0U));
    to.set(&DeviceClass::mountLimit, ssClassNumber(pvrAllDrives));
    to.set(&DeviceClass::mountWaitMinutes, ssClassNumber(60U));
    to.set(&DeviceClass::mountRetentionMinutes, ssClassNumber(60U));
    const bool isOptical = isOpticalType(to.type);
    // Optical classes have no PREFIX keyword, so no prefix is set for them.
    if (!isOptical) to.set(&DeviceClass::prefix, "KORB");
    // Types that are always WORM start with 1, because takeWorm would refuse NO for them; the
    // others start with 0.
    if (tape.canBeWorm || isOptical) to.set(&DeviceClass::isWorm, ssClassNumber(tape.isAlwaysWorm ? 1U : 0U));
    // The number 0 is ALLOW, the first entry of encryptions.
    if (tape.canEncrypt) to.set(&DeviceClass::driveEncryption, ssClassNumber(0U));
    if (tape.canBeScaled) to.set(&DeviceClass::scaledCapacityPct, ssClassNumber(100U));
}

static AdmRc check(const AdmCmdDesc& cmd, const ClassChanges& to)
{
    return admClassMustHave(cmd, to, &DeviceClass::library, "LIBRARY", *pvrTypeOf({.type = to.type}));
}

// Tests combinations of attributes, which the keyword functions cannot do as each sees one
// operand. An unset scale counts as 100 and an unset format as 0, so missing values do not cause a
// refusal.
static AdmRc checkWhole(const AdmCmdDesc& cmd, const DeviceClass& one)
{
    // WORM=YES goes with full capacity only: with SCALECAPACITY=90 the class is refused, with 100
    // it passes.
    if (ssNumberOf(one.isWorm) == 1 && ssNumberOf(one.scaledCapacityPct).value_or(100) != 100)
        return admIsBadForClass(cmd, "SCALECAPACITY");
    const std::uint64_t format = ssNumberOf(one.format).value_or(0);
    const bool isOn = ssNumberOf(one.driveEncryption) == static_cast<std::uint64_t>(DriveEncryption::on);
    // The remaining rules concern LTO classes with DRIVEENCRYPTION=ON; others are done here.
    if (!isOn || ssDeviceTypeOf(one) != DeviceType::lto) return RC_OK;
    // Format 0 means DRIVE and names no particular format, so it is exempt from the lower limit.
    if (format && format < firstEncryptedLto) return admIsBadForClass(cmd, "FORMAT");
    if (ssNumberOf(one.isWorm) != 1) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, DEVCLASS_ATTRIB_INVALID, "DRIVEENCRYPTION=ON", "LTO with WORM=YES");
}

// Shared by the tape, optical and filer descriptions. The leading space lets callers append the
// text directly after the library name.
static std::string describeMounts(const DevClass& one)
{
    const std::string limit = one.mountLimit == pvrAllDrives ? "DRIVES" : std::to_string(one.mountLimit);
    return " MOUNTL=" + limit + " MOUNTWAIT=" + std::to_string(one.mountWaitMinutes) +
           " MOUNTRETENTION=" + std::to_string(one.mountRetentionMinutes);
}

// Builds the attributes as command operands. Keywords that the type does not support are left out,
// so that the text does not contain operands its keyword table lacks.
static std::string describe(const DevClass& one)
{
    const TapeType& tape = *tapeTypeOf(one.type);
    const TapeFormatRow* const format = tapeFindFormat(tape, one.format);
    std::string text = std::string("FORMAT=") + (format ? format->name : "DRIVE");
    // The shift turns bytes into K and drops any remainder: 5242880 becomes 5120K. A capacity that
    // is not the class's own is not written.
    if (one.hasOwnCapacity) text += " ESTCAPACITY=" + std::to_string(one.capacity >> 10) + "K";
    if (!isOpticalType(one.type)) text += " PREFIX=" + one.prefix;
    text += " LIBRARY=" + one.library + describeMounts(one); // must not be last: a final "-" would continue the line
    if (tape.canBeWorm) text += std::string(" WORM=") + (one.isWorm ? "YES" : "NO");
    if (tape.canEncrypt)
        text += std::string(" DRIVEENCRYPTION=") + encryptions[static_cast<std::size_t>(one.encryption)];
    if (tape.canBeScaled) text += " SCALECAPACITY=" + std::to_string(one.scalePercent);
    return text;
}

// ---- The rows ------------------------------------------------------------------------------------------------------

// The keywords of classes for tapes. The last keywords are only valid for some device types.
static constexpr ClassKeyword keywords[] = {{"FORMAT", takeFormat},
                                            {"MOUNTLIMIT", admTakeMountLimit},
                                            {"MOUNTWAIT", admTakeMountWait},
                                            {"MOUNTRETENTION", admTakeMountRetention},
                                            {"ESTCAPACITY", takeExpectedCapacity},
                                            {"PREFIX", admTakePrefix},
                                            {"LIBRARY", admTakeMediaLibrary},
                                            {"WORM", takeWorm},
                                            {"DRIVEENCRYPTION", takeEncryption},
                                            {"SCALECAPACITY", takeScale}};

// Lacks PREFIX, DRIVEENCRYPTION and SCALECAPACITY, in line with what setDefaults and describe
// leave out for optical types.
static constexpr ClassKeyword opticalKeywords[] = {{"FORMAT", takeFormat},
                                                   {"MOUNTLIMIT", admTakeMountLimit},
                                                   {"MOUNTWAIT", admTakeMountWait},
                                                   {"MOUNTRETENTION", admTakeMountRetention},
                                                   {"ESTCAPACITY", takeExpectedCapacity},
                                                   {"LIBRARY", admTakeMediaLibrary},
                                                   {"WORM", takeWorm}};

std::span<const DeviceTypeRow> admTapeClasses()
{
    // Built once, on the first call. The vector is not changed afterwards, so the returned span
    // stays valid.
    static const std::vector<DeviceTypeRow> rows = [] {
        std::vector<DeviceTypeRow> made;
        for (const PvrTypeRow& device : pvrTapeTypes()) {
            const TapeType& tape = *tapeTypeOf(device.type);
            // Counts the keywords to cut from the end of the table, so its last three must stay in
            // the order WORM, DRIVEENCRYPTION, SCALECAPACITY. A type that can encrypt but not
            // scale loses one and keeps nine of the ten. This relies on scalable types also
            // supporting encryption and WORM, and on encrypting types supporting WORM.
            const std::size_t lacks = tape.canBeScaled ? 0 : tape.canEncrypt ? 1 : tape.canBeWorm ? 2 : 3;
            made.push_back({device, tape.least, tape.code, std::span(keywords).first(std::size(keywords) - lacks),
                            setDefaults, describe, check, checkWhole});
        }
        for (const PvrTypeRow& device : pvrOpticalTypes()) {
            const TapeType& type = *tapeTypeOf(device.type);
            // No checkWhole is given, since its rules concern scaling and encryption, which
            // optical classes do not accept.
            made.push_back({device, type.least, type.code, opticalKeywords, setDefaults, describe, check});
        }
        return made;
    }();
    return rows;
}

// ---- NAS -----------------------------------------------------------------------------------------------------------

static AdmRc takeNoRetention(const AdmCmdDesc& cmd, const std::string& text, ClassChanges& to)
{
    // Zero is the one value accepted: 5 is read as a number but then refused in the same way as
    // text that is no number.
    std::uint32_t minutes = 1;
    if (!aNumber(minutes, 0, 9999)(text) || minutes) return admIsBadForClass(cmd, "MOUNTRETENTION");
    to.set(&DeviceClass::mountRetentionMinutes, ssClassNumber(0U));
    return RC_OK;
}

static void setFilerDefaults(ClassChanges& to)
{
    // MOUNTRETENTION, ESTCAPACITY and LIBRARY are left unset on purpose, so that checkFilerClass
    // can tell whether they were given.
    to.set(&DeviceClass::format, ssClassNumber(0U));
    to.set(&DeviceClass::mountLimit, ssClassNumber(pvrAllDrives));
    to.set(&DeviceClass::mountWaitMinutes, ssClassNumber(60U));
    to.set(&DeviceClass::prefix, "KORB");
}

static AdmRc checkFilerClass(const AdmCmdDesc& cmd, const ClassChanges& to)
{
    // The first missing attribute ends the check, so one is reported at a time. MOUNTRETENTION
    // must be given although takeNoRetention accepts nothing but 0.
    const PvrTypeRow& type = pvrFilerType();
    if (const AdmRc rc = admClassMustHave(cmd, to, &DeviceClass::mountRetentionMinutes, "MOUNTRETENTION", type))
        return rc;
    if (const AdmRc rc = admClassMustHave(cmd, to, &DeviceClass::expectedCapacity, "ESTCAPACITY", type)) return rc;
    return admClassMustHave(cmd, to, &DeviceClass::library, "LIBRARY", type);
}

static std::string describeFilerClass(const DevClass& one)
{
    // The capacity is written unconditionally, unlike in describe, because checkFilerClass
    // requires it. The mounts come last, so the text does not end with a library name that could
    // end in "-".
    return "ESTCAPACITY=" + std::to_string(one.capacity >> 10) + "K PREFIX=" + one.prefix + " LIBRARY=" + one.library +
           describeMounts(one);
}

// FORMAT is not offered, so the 0 from setFilerDefaults stays. MOUNTRETENTION uses its own
// function here instead of admTakeMountRetention.
static constexpr ClassKeyword filerKeywords[] = {
    {"MOUNTLIMIT", admTakeMountLimit},     {"MOUNTWAIT", admTakeMountWait}, {"MOUNTRETENTION", takeNoRetention},
    {"ESTCAPACITY", takeExpectedCapacity}, {"PREFIX", admTakePrefix},       {"LIBRARY", admTakeMediaLibrary}};

const DeviceTypeRow& admFilerClass()
{
    // Made on the first call and kept until the program ends, so callers may hold the reference.
    static const DeviceTypeRow row{pvrFilerType(), 3, 23, filerKeywords, setFilerDefaults, describeFilerClass,
                                   checkFilerClass};
    return row;
}
