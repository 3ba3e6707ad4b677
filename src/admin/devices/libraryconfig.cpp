// Libraries and drives in the device configuration files. A process that reads these files has no database.
#include "admin/devices/librarycommands.h"
#include "device/mms/mmsinventory.h"
#include "kernel/bytes.h"
#include "kernel/options.h"
#include "kernel/strings.h"

static constexpr std::string_view inventoryKeyword = "LIBRARYINVENTORY", scratchWord = "SCRATCH";

namespace
{
template <typename Row> struct Written {
    const char* keyword;
    std::string (*value)(const Row& row); // empty: not set
};
} // namespace

static std::string yesNo(const std::optional<std::uint32_t>& value) { return !value ? "" : *value ? "YES" : "NO"; }

template <auto field, typename Row> static std::string flag(const Row& row) { return yesNo(row.*field); }
template <auto field, typename Row> static std::string number(const Row& row)
{
    return row.*field ? std::to_string(*(row.*field)) : "";
}
template <auto field, typename Row> static std::string text(const Row& row)
{
    const std::string value = (row.*field).value_or("");
    return value.empty() ? value : pkQuote(value);
}

static std::string labels(const Library& library)
{
    if (!library.autoLabel) return {};
    return *library.autoLabel == AutoLabel::overwrite ? "OVERWRITE"
           : *library.autoLabel == AutoLabel::yes     ? "YES"
                                                      : "NO";
}

static constexpr Written<Library> libraryAttributes[] = {
    {"ACSID", number<&Library::acsId, Library>},
    {"PRIVATECATEGORY", number<&Library::privateCategory, Library>},
    {"SCRATCHCATEGORY", number<&Library::scratchCategory, Library>},
    {"WORMSCRATCHCATEGORY", number<&Library::wormScratchCategory, Library>},
    {"EXTERNALMANAGER", text<&Library::externalManager, Library>},
    {"MEDIATYPE", text<&Library::mediaType, Library>},
    {"PRIMARYLIBMANAGER", text<&Library::primaryManager, Library>},
    {"SECONDARYLIBMANAGER", text<&Library::secondaryManager, Library>},
    {"WWN", text<&Library::wwn, Library>},
    {"SERIAL", text<&Library::serial, Library>},
    {"SHARED", flag<&Library::isShared, Library>},
    {"LANFREE", flag<&Library::isLanFree, Library>},
    {"OBEYMOUNTRETENTION", flag<&Library::obeysMountRetention, Library>},
    {"AUTOLABEL", labels},
    {"RESETDRIVES", flag<&Library::resetsDrives, Library>},
    {"RELABELSCRATCH", flag<&Library::relabelsScratch, Library>}};

static constexpr Written<Drive> driveAttributes[] = {
    {"ELEMENT", number<&Drive::element, Drive>},
    {"ACSDRVID", text<&Drive::acsDriveId, Drive>},
    {"ONLINE", [](const Drive& drive) { return yesNo(drive.isOnline); }},
    {"WWN", text<&Drive::wwn, Drive>},
    {"SERIAL", text<&Drive::serial, Drive>}};

template <typename Row> static std::string describe(std::span<const Written<Row>> attributes, const Row& row)
{
    std::string line;
    for (const Written<Row>& one : attributes)
        if (const std::string value = one.value(row); !value.empty())
            line += std::string(" ") + one.keyword + "=" + value;
    return line + "\n";
}

// Comment lines with the places of a library's volumes.
static std::string describeVolumes(const std::string& library, const char* type)
{
    static constexpr int noCode = 100;
    std::string lines;
    TbRc rc;
    const TmTxn txn(HERE);
    for (const LibVolume& row : libVolumes.scan(txn, rc, library)) {
        if (row.libraryData.size() < 2) continue;
        const int home = le16(row.libraryData.data()), code = row.mediaCode ? *row.mediaCode : noCode;
        lines += "/* " + std::string(inventoryKeyword) + " " + type + " " + library + " " + row.name + " " +
                 std::to_string(home) + " " + std::to_string(code) +
                 (row.status == LibVolumeStatus::scratch ? " " + std::string(scratchWord) : "") + "*/\n";
    }
    return lines;
}

std::string admLibraryConfigLines()
{
    std::string lines, driveLines, volumeLines;
    for (const LibraryPointer& library : mmsAllLibraries()) {
        lines += "DEFINE LIBRARY " + library->name + " LIBTYPE=" + mmsTypeOf(library->type).name +
                 describe<Library>(libraryAttributes, *library);
        const bool hasDrives = mmsTypeOf(library->type).hasDrives;
        for (const DriveView& view : hasDrives ? mmsListDrives(library->name) : std::vector<DriveView>())
            driveLines += "DEFINE DRIVE " + library->name + " " + view.drive->name +
                          describe<Drive>(driveAttributes, *view.drive);
        if (library->type == LibraryType::scsi)
            volumeLines += describeVolumes(library->name, mmsTypeOf(library->type).name);
    }
    return lines + driveLines + volumeLines;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

AdmRc admDefineLibraryFromConfig(AdmCmdDesc& cmd)
{
    Library library;
    LibraryChanges changes;
    const char* keyword = "";
    if (const AdmRc rc = mmsParseLibAttrs(cmd, library.name, changes)) return rc;
    const MmsRc rc = mmsDescribeLibrary(library, changes, keyword);
    if (rc) return pvrCmdReportRc(cmd, rc, {.library = library.name, .keyword = keyword});
    if (platformOptions.sanDiscovery != sanOn) library.serial.reset(); // the library may be a new one after a disaster
    mmsPutLibrary(library);
    return RC_OK;
}

AdmRc admDefineDriveFromConfig(AdmCmdDesc& cmd)
{
    Drive drive;
    DriveChanges changes;
    const char* keyword = "";
    if (const AdmRc rc = mmsParseDriveParms(cmd, drive.library, drive.name, changes)) return rc;
    const LibraryPointer library = mmsFindLibDesc(drive.library);
    const MmsRc rc = library ? mmsDescribeDrive(library->type, drive, changes, keyword) : mmsNoLibrary;
    if (rc) return pvrCmdReportRc(cmd, rc, {.library = drive.library, .drive = drive.name, .keyword = keyword});
    mmsPutDrive(drive);
    return RC_OK;
}

void admTakeLibVolumeLine(std::string_view line)
{
    static constexpr std::uint64_t most = UINT16_MAX;
    if (strNextWord(line) != "/*" || strNextWord(line) != inventoryKeyword || strNextWord(line).empty()) return;
    LibVolume row{std::string(strNextWord(line)), std::string(strNextWord(line)), LibVolumeStatus::inPrivate};
    const std::string_view home = strNextWord(line);
    if (!strIsNumeric(home) || aToInt64(home) > most) return;
    (void)strNextWord(line); // skips the volume's media code
    if (strNextWord(line).starts_with(scratchWord)) row.status = LibVolumeStatus::scratch;
    row.libraryData.assign(8, '\0');
    putLe16(row.libraryData.data(), static_cast<std::uint16_t>(aToInt64(home)));
    mmsPutLibVolume(std::move(row));
}
