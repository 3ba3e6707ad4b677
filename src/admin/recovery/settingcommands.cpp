// The SET commands for disaster recovery, QUERY DRMSTATUS and the settings' SQL tables.
#include "accounts/drmsettings.h"
#include "admin/admquery.h"
#include "admin/recovery/recoverycommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/drm.h"

// ---- SET -----------------------------------------------------------------------------------------------------------

namespace
{
using Values = std::vector<TableValue>;

// Carries out the SET commands for disaster recovery, shows the settings through QUERY DRMSTATUS
// and offers them as SQL tables. A table ties each SET command to the key of its setting and to a
// reader that checks the text and turns it into table values. One handler, setSetting, serves all
// those commands: it finds the row by command name, runs the reader, and writes the values under
// the exclusive lock. The query and the SQL tables go the other way, loading the settings into a
// DrmSettings and picking their columns from it.
struct SetRow {
    const char* command;
    const char* setting;
    AdmRc (*read)(const AdmCmdDesc& cmd, const std::string& text, Values& values);
};
} // namespace

// Reads a file name, or a prefix of file names.
template <std::size_t most, const Message<Text, Int>& isTooLong>
static AdmRc readFileName(const AdmCmdDesc& cmd, const std::string& text, Values& values)
{
    // The limit and its message are template arguments, so each instance still has the plain
    // signature that SetRow::read can point to.
    if (text.size() > most) return admRefuse(cmd, RC_SYNTAX, isTooLong, most);
    // Text of blanks alone is stored as a default TableValue, which clears the setting. Other text
    // is stored untrimmed.
    values = {strTrim(text).empty() ? TableValue() : TableValue(text)};
    return RC_OK;
}

// Unlike a file name, a place cannot be cleared: blank text is refused, with the message given as
// template argument.
template <const Message<Text, Text>& isInvalid>
static AdmRc readPlace(const AdmCmdDesc& cmd, const std::string& text, Values& values)
{
    static constexpr std::size_t most = 255;
    if (text.size() > most) return admRefuse(cmd, RC_SYNTAX, DRM_LOCATION_TOO_LONG, most);
    if (strTrim(text).empty()) return admRefuse(cmd, RC_SYNTAX, isInvalid, text);
    values = {TableValue(text)};
    return RC_OK;
}

static AdmRc readMark(const AdmCmdDesc& cmd, const std::string& text, Values& values)
{
    // Exactly one character from '!' to '~'. A space, a control character or a byte outside ASCII
    // fails, whether char is signed or not.
    const bool isPrintable = text.size() == 1 && text[0] > ' ' && text[0] <= '~';
    // Filled even when the check fails; setSetting drops the values once a reader returns an
    // error.
    values = {TableValue(text)};
    return isPrintable ? RC_OK : admRefuse(cmd, RC_SYNTAX, DRM_INV_VOL_POSTFIX, text);
}

static AdmRc readDays(const AdmCmdDesc& cmd, const std::string& text, Values& values)
{
    std::uint64_t days = 0;
    // Both the length and the range are limited: "0" and "9999" pass, while "00010" is refused for
    // its five characters although its value is in range.
    const bool isGood = text.size() <= 4 && admTakeNumber(text, 0, 9999, days);
    values = {TableValue(days)};
    return isGood ? RC_OK : admRefuse(cmd, RC_SYNTAX, DRM_INV_EXPDAYS, text);
}

static AdmRc readYesNo(const AdmCmdDesc& cmd, const std::string& text, Values& values)
{
    bool isYes = false;
    // The parser writes through its reference to isYes, so the value is stored below as 1 for yes
    // and 0 for no.
    const bool isGood = aYesNo(isYes)(text);
    values = {TableValue(std::uint64_t{isYes})};
    return isGood ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, text);
}

static AdmRc readPools(const AdmCmdDesc& cmd, const std::string& text, Values& values)
{
    static constexpr std::size_t longest = 30;
    const std::string names = strUpper(strTrim(text));
    // A view into names, which therefore has to live as long as the loop. strNextCommaItem
    // shortens the view as it takes items off.
    std::string_view list = names;
    for (std::string_view item; strNextCommaItem(list, item);) {
        if (item.size() > longest) return admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, std::string(item));
        // Empty items are skipped. The text "pool1,,pool2" gives the two values POOL1 and POOL2.
        if (!item.empty()) values.emplace_back(std::string(item));
    }
    // An empty list becomes one default value, so the writer gets at least one value from this
    // reader, as from the others.
    if (values.empty()) values.emplace_back();
    return RC_OK;
}

static constexpr auto readPrefix = readFileName<200, DRM_SET_PREFIX_TOO_LONG>;
// The first text must equal the command's full name, since rowOf looks it up by that; the second
// is the key passed to admWriteDrmSetting. A new SET command needs only a row here, as
// registration walks this table too.
static constexpr SetRow settings[] = {
    {"SET DRMCMDFILENAME", "DRM.CMDFILE", readFileName<1025, DRM_ORM_CMD_FILE_NAME_TOO_LONG>},
    {"SET DRMCOPYSTGPOOL", "DRM.CSTGP", readPools},
    {"SET DRMPRIMSTGPOOL", "DRM.PSTGP", readPools},
    {"SET DRMCOURIERNAME", "DRM.COURIER", readPlace<DRM_INV_COURIER_NAME>},
    {"SET DRMVAULTNAME", "DRM.VAULT", readPlace<DRM_INV_VAULT_NAME>},
    {"SET DRMNOTMOUNTABLENAME", "DRM.NOTMOUNT", readPlace<DRM_INV_NOTMOUNT_NAME>},
    {"SET DRMPLANPREFIX", "DRM.PLNPFX", readPrefix},
    {"SET DRMINSTRPREFIX", "DRM.INSTRPFX", readPrefix},
    {"SET DRMPLANVPOSTFIX", "DRM.REPVPFX", readMark},
    {"SET DRMDBBACKUPEXPIREDAYS", "DRM.DBBEXPD", readDays},
    {"SET DRMRPFEXPIREDAYS", "DRM.RPFEXPD", readDays},
    {"SET DRMFILEPROCESS", "DRM.FILPROC", readYesNo},
    {"SET DRMCHECKLABEL", "DRM.CHKLABL", readYesNo}};

static const SetRow& rowOf(const AdmCmdDesc& cmd)
{
    // The result is dereferenced without a test for the end. That holds because setSetting is
    // registered only for commands taken from this table.
    return *std::find_if(std::begin(settings), std::end(settings),
                         [&](const SetRow& row) { return cmd.name == row.command; });
}

static AdmRc setSetting(AdmCmdDesc& cmd)
{
    const SetRow& row = rowOf(cmd);
    std::string text;
    Values values;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(text, SIZE_MAX)})) return rc;
    // Checking the text needs no table, so a bad value is refused before a change is opened.
    if (const AdmRc rc = row.read(cmd, text, values)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = drmLock(cmd, change)) return rc;
        change.tell(DRM_SET_COMPLETE, cmd.name);
        return drmReply(cmd, admWriteDrmSetting(change, row.setting, values));
    });
}

// ---- QUERY DRMSTATUS -----------------------------------------------------------------------------------------------

using Settings = const DrmSettings&;

static Cell daysCell(std::uint32_t days) { return Cell::list({Cell(days), RESP_DAYS}); }

// Days and yes/no settings have two columns each: a readable one in all formats and a bare number
// for the GUI.
static constexpr AdmColumn<DrmSettings> columns[] = {
    {{HD_PLAN_PREFIX, 30}, inAll, [](Settings s) { return admTextOrNone(s.planPrefix); }},
    {{HD_INSTR_PREFIX, 30}, inAll, [](Settings s) { return admTextOrNone(s.instructionsPrefix); }},
    {{HD_PLAN_VOL_POSTFIX, 10}, inAll, [](Settings s) { return admTextOrNone(s.replacementMark); }},
    {{HD_PSTG_POOLS, 30}, inAll, [](Settings s) { return admNameList(s.primaryPools); }},
    {{HD_CSTG_POOLS, 30}, inAll, [](Settings s) { return admNameList(s.copyPools); }},
    {{HD_NOTMOUNT_NAME, 30}, inAll, [](Settings s) { return admTextOrNone(s.notMountableName); }},
    {{HD_COURIER_NAME, 30}, inAll, [](Settings s) { return admTextOrNone(s.courierName); }},
    {{HD_VAULT_NAME, 30}, inAll, [](Settings s) { return admTextOrNone(s.vaultName); }},
    {{HD_DBBACKUP_EXPDAYS, 15}, inAll, [](Settings s) { return daysCell(s.dbBackupDays); }},
    {{HD_DBBACKUP_EXPDAYS_GUI, 15}, inGui, [](Settings s) -> Cell { return s.dbBackupDays; }},
    {{HD_RPF_EXPDAYS, 15}, inAll, [](Settings s) { return daysCell(s.planDays); }},
    {{HD_RPF_EXPDAYS_GUI, 15}, inGui, [](Settings s) -> Cell { return s.planDays; }},
    {{HD_CHECKLABEL, 10}, inAll, [](Settings s) { return admYesNo(s.checksLabels); }},
    {{HD_CHECKLABEL_GUI, 10}, inGui, [](Settings s) -> Cell { return int{s.checksLabels}; }},
    {{HD_FILE_PROCESS, 10}, inAll, [](Settings s) { return admYesNo(s.movesFileVolumes); }},
    {{HD_FILE_PROCESS_GUI, 10}, inGui, [](Settings s) -> Cell { return int{s.movesFileVolumes}; }},
    {{HD_CMD_FILE_NAME, 30}, inAll, [](Settings s) { return admTextOrNone(s.commandFile); }},
};

static AdmRc queryStatus(AdmCmdDesc& cmd)
{
    AdmFormat format = AdmFormat::standard;
    DrmSettings read;
    // GUI is the one word listed; without FORMAT the standard form is used.
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FORMAT", aWord<AdmFormat>(format, {{"GUI", 1, AdmFormat::gui}})}}))
        return rc;
    {
        // The inner block ends the transaction, and with it the shared lock, before any output is
        // written.
        TmTxn txn(HERE);
        if (const AdmRc rc = drmLock(cmd, txn, LockMode::shared)) return rc;
        if (const TbRc rc = admReadDrmSettings(txn, read)) return drmReply(cmd, rc);
    }
    AdmTable<DrmSettings> table(cmd, columns, format);
    table.put(read);
    return RC_OK;
}

static const AdmCommands commands = [] {
    // Each temporary is there for what its constructor does with the command. The table is
    // constexpr, so it is ready whatever the order of static initialisation.
    for (const SetRow& row : settings) AdmCommands{{row.command, setSetting}};
    return AdmCommands{{"QUERY DRMSTATUS", queryStatus}};
}();

// ---- SQL -----------------------------------------------------------------------------------------------------------

static TbRc readStatus(TmTxnDesc* txn, std::vector<DrmSettings>& rows)
{
    // The settings form a single row. It is added before the read, and the return code tells
    // whether its contents count.
    rows.emplace_back();
    return admReadDrmSettings(txn, rows.back());
}

// The member pointer selects the list, so one function serves the primary and the copy pools.
template <std::vector<std::string> DrmSettings::*pools>
static TbRc readPoolNames(TmTxnDesc* txn, std::vector<std::string>& names)
{
    DrmSettings read;
    const TbRc rc = admReadDrmSettings(txn, read);
    names = read.*pools;
    return rc;
}

int sqlDeclareDrmSettings(SqlDb& db)
{
    using Pool = const std::string&;
    // Captured by value below, because the column functions live in a static object and are called
    // after this local is gone.
    const auto yesNo = [](bool value) { return value ? "YES" : "NO"; };
    // These three descriptions are static so that they remain valid after the function returns.
    static const SqlRecords<DrmSettings> status{
        "DRMSTATUS",
        readStatus,
        {{"PLANPREFIX", &DrmSettings::planPrefix},
         {"INSTRPREFIX", &DrmSettings::instructionsPrefix},
         {"PLANVPOSTFIX", &DrmSettings::replacementMark},
         {"NONMOUNTNAME", &DrmSettings::notMountableName},
         {"COURIERNAME", &DrmSettings::courierName},
         {"VAULTNAME", &DrmSettings::vaultName},
         {"DBBEXPIREDAYS", &DrmSettings::dbBackupDays},
         {"CHECKLABEL", [yesNo](Settings s) { return yesNo(s.checksLabels); }},
         {"FILEPROCESS", [yesNo](Settings s) { return yesNo(s.movesFileVolumes); }},
         {"CMDFILENAME", &DrmSettings::commandFile},
         {"RPFEXPIREDAYS", &DrmSettings::planDays}}};
    static const SqlRecords<std::string> primary{
        "DRMPSTGPOOLS", readPoolNames<&DrmSettings::primaryPools>, {{"STGPOOL_NAME", [](Pool pool) { return pool; }}}};
    static const SqlRecords<std::string> copies{
        "DRMCSTGPOOLS", readPoolNames<&DrmSettings::copyPools>, {{"STGPOOL_NAME", [](Pool pool) { return pool; }}}};
    return sqlDeclareAll(db, status, primary, copies);
}
