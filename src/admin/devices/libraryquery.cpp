// QUERY LIBRARY and QUERY DRIVE, and the tables LIBRARIES and DRIVES.
#include "accounts/settings.h"
#include "admin/admquery.h"
#include "admin/devices/inlibraries.h"
#include "admin/devices/librarycommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "command/names.h"
#include "device/pvr.h"
#include "device/tapetypes.h"
#include "messages/device.h"
#include "messages/nas.h"
#include "messages/output.h"

// ---- Cells ---------------------------------------------------------------------------------------------------------

template <auto field, typename Row> static Cell number(const Row& row) { return admOrNone(row.*field); }
// The field must be an optional string. An unset field and an empty one both reach admTextOrNone
// as empty text, so they look alike in the output.
template <auto field, typename Row> static Cell text(const Row& row)
{
    return admTextOrNone((row.*field).value_or(""));
}
// Keeps three cases apart: an unset field gives an empty cell, 0 gives no, and other numbers give
// yes.
template <auto field, typename Row> static Cell flag(const Row& row)
{
    const auto& value = row.*field;
    return value ? admYesNo(*value != 0) : Cell();
}

static const char* typeName(const Library& library) { return mmsTypeOf(library.type).name; }

// An unset value leaves the cell empty. OVERWRITE has a word of its own, and the two remaining
// values are shown as yes or no.
static Cell autoLabel(const Library& library)
{
    if (!library.autoLabel) return {};
    return *library.autoLabel == AutoLabel::overwrite ? Cell(RESP_OVERWRITE)
                                                      : admYesNo(*library.autoLabel == AutoLabel::yes);
}

static std::string deviceTypeName(const Drive& drive)
{
    // The lookup can find no row for a stored type, so its result is tested before the name is
    // used.
    const PvrTypeRow* const type = pvrTypeOf({.type = static_cast<DeviceType>(drive.deviceType)});
    return type ? type->name : "UNKNOWN";
}

// The formats are passed together with the drive's type, which mmsGetFormatNames takes to name
// them.
template <auto field> static std::string formatNames(const Drive& drive)
{
    return mmsGetFormatNames(static_cast<DeviceType>(drive.deviceType), drive.*field);
}

// Turns the stored number back into the words that CLEANFREQUENCY takes: 0 becomes ASNEEDED, 50
// becomes "50". The value for NONE is tested before the conversion, or it would be printed as a
// number. An unset frequency gives empty text, which callers show as a missing value.
static std::string cleaning(const Drive& drive)
{
    if (!drive.cleanFrequency) return {};
    if (*drive.cleanFrequency == mmsNeverCleaned) return "NONE";
    return *drive.cleanFrequency ? std::to_string(*drive.cleanFrequency) : "ASNEEDED";
}

// ---- QUERY LIBRARY -------------------------------------------------------------------------------------------------

static constexpr AdmColumn<Library> libraryColumns[] = {
    {{HD_LIBRARY, 12}, inAll, [](const Library& l) -> Cell { return l.name; }},
    {{HD_LIBTYPE, 8}, inAll, [](const Library& l) -> Cell { return typeName(l); }},
    {{HD_ACSID, 4, alignRight}, inAll, number<&Library::acsId, Library>},
    {{HD_PRIVATECAT, 8, alignRight}, inAll, number<&Library::privateCategory, Library>},
    {{HD_SCRATCHCAT, 8, alignRight}, inAll, number<&Library::scratchCategory, Library>},
    {{HD_WORMSCRCAT, 8, alignRight}, inAll, number<&Library::wormScratchCategory, Library>},
    {{HD_EXTERNALMAN, 12}, inAll, text<&Library::externalManager, Library>},
    {{HD_MEDIATYPE, 10}, inLong, text<&Library::mediaType, Library>},
    {{HD_SHARED, 6}, inAll, flag<&Library::isShared, Library>},
    {{HD_LANFREE, 8}, inLong, flag<&Library::isLanFree, Library>},
    {{HD_OBEYMOUNTRETENTION, 9}, inLong, flag<&Library::obeysMountRetention, Library>},
    {{HD_PRI_LIB_MGR, 12}, inLong, text<&Library::primaryManager, Library>},
    {{HD_WWN, 16}, inLong, text<&Library::wwn, Library>},
    {{HD_SERIAL, 16}, inLong, text<&Library::serial, Library>},
    {{HD_AUTOLABEL, 9}, inLong, autoLabel},
    {{HD_RESETDRIVE, 6}, inLong, flag<&Library::resetsDrives, Library>},
    {{HD_RELABELSCRATCH, 7}, inLong, flag<&Library::relabelsScratch, Library>},
    {{HD_LAST_UPDATOR, 12}, inLong, [](const Library& l) { return admTextOrNone(l.changedBy); }},
    {{HD_LAST_UPDDATE, 10, alignCentre}, inLong, [](const Library& l) -> Cell { return l.changed; }}};

static AdmRc queryLibrary(AdmCmdDesc& cmd)
{
    // Without an operand the pattern stays "*". FORMAT likewise keeps the standard format unless
    // it is given.
    std::string pattern = "*";
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)}, {{"FORMAT", aFormat(format)}})) return rc;
    TmTxn txn(HERE);
    const AdmNames names = admNames(pattern);
    AdmTable<Library> table(cmd, libraryColumns, format);
    TbRc rc;
    // The scan reports through rc, which is read after the loop. The loop also ends early when the
    // table takes no more rows.
    for (const Library& library : libraries.scan(txn, rc))
        if (names.fits(library.name) && !table.put(library)) break;
    // Tested before the table is looked at, so that a failed scan is not answered as if no library
    // fitted the pattern.
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- QUERY DRIVE ---------------------------------------------------------------------------------------------------

namespace
{
// Derives from Drive, so that the column helpers can use pointers to members of Drive on it. The
// added fields hold what is known in memory beside the stored row.
struct ShownDrive : Drive {
    DriveView now{}; // empty if the drive is not in memory
    LibraryPointer of{};
};
} // namespace

// Joins a stored drive with its state in memory. Both the command and the SQL table go through
// here, so they judge a drive by the same rules.
static ShownDrive look(const Drive& drive)
{
    ShownDrive shown{drive};
    (void)mmsFindDriveDesc(drive.library, drive.name, shown.now);
    // May be null, so users of the pointer test it first, as user does.
    shown.of = mmsFindLibDesc(drive.library);
    return shown;
}

// The server that uses a drive of a shared library.
static std::string user(const ShownDrive& drive)
{
    // Allocation has a meaning in shared libraries alone. A library that is not in memory, or
    // whose flag is unset, counts as not shared and gives empty text.
    if (!drive.of || !drive.of->isShared.value_or(0)) return {};
    // A recorded owner wins over the drive's state: the drive is shown as allocated to it even
    // while it is empty.
    if (!drive.owner.value_or("").empty()) return *drive.owner;
    const DriveState state = drive.now.state;
    // Without an owner the state decides. In these three states the drive is free; in another one
    // this server is using it, so its own name is returned.
    const bool isFree = state == DriveState::unknown || state == DriveState::empty || state == DriveState::unavailable;
    return isFree ? "" : admGetIdentity().serverName;
}

// Needs both the stored setting and the state in memory: a drive set online is still shown as
// offline while it is away.
static bool isOnline(const ShownDrive& drive) { return drive.isOnline && !drive.now.isAway(); }

// The cells are functions of ShownDrive, so they can read state that is not in the table of
// drives. The template arguments name ShownDrive as the row even where the field belongs to Drive.
static constexpr AdmColumn<ShownDrive> driveColumns[] = {
    {{HD_LIBRARY, 12}, inAll, [](const ShownDrive& d) -> Cell { return d.library; }},
    {{HD_DRIVE, 12}, inAll, [](const ShownDrive& d) -> Cell { return d.name; }},
    {{HD_PVR_DEVTYPE, 13}, inAll, [](const ShownDrive& d) -> Cell { return deviceTypeName(d); }},
    {{HD_ONLINE, 6}, inAll, [](const ShownDrive& d) { return admYesNo(isOnline(d)); }},
    {{HD_ELEMENT, 7, alignRight}, inLong, number<&Drive::element, ShownDrive>},
    {{HD_ACSDRVID, 12}, inLong, text<&Drive::acsDriveId, ShownDrive>},
    {{HD_DRIVE_STATE, 11}, inLong, [](const ShownDrive& d) -> Cell { return mmsGetDriveStateName(d.now.state); }},
    {{HD_ALLOCATED_TO, 12}, inLong, [](const ShownDrive& d) { return admTextOrNone(user(d)); }},
    {{HD_WWN, 16}, inLong, text<&Drive::wwn, ShownDrive>},
    {{HD_SERIAL, 16}, inLong, text<&Drive::serial, ShownDrive>},
    {{HD_LAST_UPDATOR, 12}, inLong, [](const ShownDrive& d) { return admTextOrNone(d.changedBy); }},
    {{HD_LAST_UPDDATE, 10, alignCentre}, inLong, [](const ShownDrive& d) -> Cell { return d.changed; }},
    {{HD_CLEANFREQ, 9}, inLong, [](const ShownDrive& d) { return admTextOrNone(cleaning(d)); }}};

// The look function is handed over as the conversion from a stored Drive to the row that the
// columns expect.
static AdmRc queryDrive(AdmCmdDesc& cmd) { return admQueryInLibraries<ShownDrive>(cmd, drives, driveColumns, look); }

// The handlers are static and reached through this table, so a new command needs an entry here.
static const AdmCommands commands{{"QUERY LIBRARY", queryLibrary}, {"QUERY DRIVE", queryDrive}};

// ---- SQL tables ----------------------------------------------------------------------------------------------------

static std::optional<SqlOrdinal> yesNo(const std::optional<std::uint32_t>& value)
{
    // An unset flag becomes null in SQL, not "no". Comparing with 0 gives different nonzero
    // numbers the same ordinal.
    return value ? std::optional(SqlOrdinal{*value != 0}) : std::nullopt;
}

// Makes empty text null, so that a query can tell a missing value with IS NULL.
static std::optional<std::string> orNull(const std::string& text)
{
    return text.empty() ? std::nullopt : std::optional(text);
}

static std::optional<std::string> labelWord(const Library& library)
{
    // Indexed by the number of the AutoLabel value, so the order of the words has to follow that
    // enumeration.
    static constexpr const char* words[] = {"NO", "YES", "OVERWRITE"};
    const auto index = static_cast<std::size_t>(library.autoLabel.value_or(AutoLabel::no));
    // The default used for the index is not shown: an unset value gives null. A stored number
    // beyond the three words gives null as well instead of reading past the array.
    return library.autoLabel && index < std::size(words) ? std::optional<std::string>(words[index]) : std::nullopt;
}

// Declares the drives along with the libraries. The descriptions are static, so they are built on
// the first call and stay in place afterwards.
int sqlDeclareLibraries(SqlDb& db)
{
    using L = const Library&;
    static const SqlRecords<Library> all{"LIBRARIES",
                                         libraries,
                                         {{"LIBRARY_NAME", &Library::name},
                                          {"LIBRARY_TYPE", typeName},
                                          {"ACS_ID", &Library::acsId},
                                          {"PRIVATE_CATEGORY", &Library::privateCategory},
                                          {"SCRATCH_CATEGORY", &Library::scratchCategory},
                                          {"EXTERNAL_MGR", &Library::externalManager},
                                          {"RSM_MEDIATYPE", &Library::mediaType},
                                          {"SHARED", [](L l) { return yesNo(l.isShared); }},
                                          {"LANFREE", [](L l) { return yesNo(l.isLanFree); }},
                                          {"OBEYMOUNTRETENTION", [](L l) { return yesNo(l.obeysMountRetention); }},
                                          {"PRIMARY_LIB_MGR", &Library::primaryManager},
                                          {"AUTOLABEL", labelWord},
                                          {"LAST_UPDATE_BY", &Library::changedBy},
                                          {"LAST_UPDATE", &Library::changed},
                                          {"LIBRARY_SERIAL", [](L l) { return l.serial.value_or(""); }},
                                          {"WORMSCRATCH_CAT", &Library::wormScratchCategory},
                                          {"RESETDRIVES", [](L l) { return yesNo(l.resetsDrives); }},
                                          {"RELABELSCRATCH", [](L l) { return yesNo(l.relabelsScratch); }}}};
    using D = const Drive&;
    // ONLINE, DRIVE_STATE, ALLOCATED_TO and VOLUME_NAME call look separately, so their values are
    // taken at separate moments. The other columns come from the stored row. An unset serial
    // number gives empty text here, where other columns give null.
    static const SqlRecords<Drive> allDrives{
        "DRIVES",
        drives,
        {{"LIBRARY_NAME", &Drive::library},
         {"DRIVE_NAME", &Drive::name},
         {"DEVICE_TYPE", deviceTypeName},
         {"ONLINE", [](D d) { return isOnline(look(d)) ? "YES" : "NO"; }},
         {"READ_FORMATS", formatNames<&Drive::readFormats>},
         {"WRITE_FORMATS", formatNames<&Drive::writeFormats>},
         {"ELEMENT", &Drive::element},
         {"ACS_DRIVE_ID", &Drive::acsDriveId},
         {"DRIVE_STATE", [](D d) { return mmsGetDriveStateName(look(d).now.state); }},
         {"ALLOCATED_TO", [](D d) { return orNull(user(look(d))); }},
         {"LAST_UPDATE_BY", &Drive::changedBy},
         {"LAST_UPDATE", &Drive::changed},
         {"CLEAN_FREQ", [](D d) { return orNull(cleaning(d)); }},
         {"DRIVE_SERIAL", [](D d) { return d.serial.value_or(""); }},
         {"VOLUME_NAME", [](D d) { return orNull(look(d).now.volume); }}}};
    return sqlDeclareAll(db, all, allDrives);
}
