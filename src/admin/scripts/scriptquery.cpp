// QUERY SCRIPT: as tables, raw lines, or a macro that defines the script again.
#include "admin/admquery.h"
#include "admin/managing.h"
#include "command/names.h"
#include "kernel/listfile.h"
#include "kernel/paths.h"
#include "kernel/pkfile.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/output.h"
#include "output/stream.h"

using Rows = std::vector<StoredCommand>;

// ---- Tables --------------------------------------------------------------------------------------------------------

static void showNames(OutStreamDesc* out, const Rows& rows)
{
    static constexpr Column columns[] = {
        {HD_NAME, 15}, {HD_DESCR, 50, alignLeft, 506}, {HD_MANAGE_PROFILE, 20, alignLeft, 1205}};
    OutputTable table(out, columns);
    std::string_view shown;
    for (const StoredCommand& row : rows) { // line 0, the description, comes first
        if (row.script != shown)
            table.row(row.script, row.line ? Cell() : admTextOrNone(row.text),
                      ccProfilesOf(CcType::script, row.script));
        shown = row.script;
    }
}

static void showDetails(OutStreamDesc* out, const Rows& rows)
{
    static constexpr Column columns[] = {
        {HD_NAME, 30}, {HD_LINE, 4, alignRight}, {HD_COMMAND, 100}, {HD_LAST_UPDATOR, 12}, {HD_LAST_UPDDATE, 10}};
    OutputTable table(out, columns);
    for (const StoredCommand& row : rows)
        table.row(row.script, row.line, admTextOrNone(row.text), row.changedBy, row.changed);
}

static void showLines(OutStreamDesc* out, const Rows& rows)
{
    static constexpr Column columns[] = {{HD_NAME, 10}, {HD_LINE, 4, alignRight}, {HD_COMMAND, 60}};
    OutputTable table(out, columns);
    for (const StoredCommand& row : rows) table.row(row.script, row.line, admTextOrNone(row.text));
}

// ---- The formats RAW and MACRO -------------------------------------------------------------------------------------

static std::string rawLines(const Rows& rows)
{
    std::string text;
    for (const StoredCommand& row : rows)
        if (row.line) text += row.text + "\n";
    return text;
}

static std::string macroLines(const Rows& rows)
{
    std::string text;
    std::string_view defined;
    for (const StoredCommand& row : rows) {
        text += row.script == defined ? "UPDATE SCRIPT  " : "DEFINE SCRIPT  ";
        text += row.script + (row.line ? " " : " DESC=") + pkQuote(row.text) + "\n";
        defined = row.script;
    }
    return text;
}

static AdmRc writeFile(const AdmCmdDesc& cmd, const std::string& name, const std::string& text)
{
    PkFile file;
    if (psCheckList(psInInstance(name), psIsText) || file.open(name, "a"))
        return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_FILE_OPEN, name);
    file.puts(text);
    return file.close() ? admRefuse(cmd, RC_ERROR, ADMC_SCRIPT_FILE_WRITE, name) : RC_OK;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc readScripts(const AdmCmdDesc& cmd, const std::string& pattern, Rows& rows)
{
    const AdmNames wanted = admNames(pattern);
    TbRc rc;
    TmTxn txn(HERE);
    for (const StoredCommand& row : storedCommands.scan(txn, rc))
        if (wanted.fits(row.script)) rows.push_back(row);
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    return rows.empty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc admQueryScript(AdmCmdDesc& cmd)
{
    using Show = void (*)(OutStreamDesc*, const Rows&);
    using Write = std::string (*)(const Rows&);
    std::string pattern = "*", file;
    struct Format {
        Show show = nullptr;
        Write write = nullptr;
    } format{showNames};
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(pattern)},
                                     {{"FORMAT", aWord<Format>(format, {{"STANDARD", 1, {showNames}},
                                                                        {"DETAILED", 1, {showDetails}},
                                                                        {"LINES", 1, {showLines}},
                                                                        {"RAW", 1, {nullptr, rawLines}},
                                                                        {"MACRO", 1, {nullptr, macroLines}}})},
                                      {"OUTPUTFILE", aText(file, 1024)}}))
        return rc;
    if (!file.empty() && !format.write) return admRefuse(cmd, RC_SYNTAX, ADMC_SCRIPT_OUTPUTFILE);
    Rows rows;
    if (const AdmRc rc = readScripts(cmd, pattern, rows)) return rc;
    if (!file.empty()) return writeFile(cmd, file, format.write(rows));
    if (format.write)
        outWriteText(cmd.out, format.write(rows));
    else
        format.show(cmd.out, rows);
    return RC_OK;
}

static const AdmCommands commands{{"QUERY SCRIPT", admQueryScript}};
