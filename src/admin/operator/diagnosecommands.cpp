// Commands for diagnosis.
#include "admin/show.h"
#include "command/change.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "messages/db.h"
#include "messages/log.h"
#include "output/format.h"
#include "output/instrument.h"
#include "output/output.h"
#include "output/repository.h"
#include "output/stream.h"
#include "output/tracecontrol.h"

using Words = std::vector<std::string>;

static AdmRc readList(const AdmCmdDesc& cmd, std::size_t least, Words& words)
{
    for (std::size_t i = 2; i < cmd.tokens.size(); i++) {
        if (cmd.tokens[i].isKeyword) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, cmd.tokens[i].text);
        words.push_back(cmd.tokens[i].text);
    }
    return words.size() < least ? admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG) : RC_OK;
}

// ---- The trace -----------------------------------------------------------------------------------------------------

template <TraceForm form> static AdmRc beginTrace(AdmCmdDesc& cmd)
{
    static constexpr unsigned mostMegabytes = 65535;
    std::string file;
    unsigned megabytes = 0;
    if (const AdmRc rc = admOperands(cmd, 0, {aText(file, 1024)}, {{"MAXSIZE", aNumber(megabytes, 1, mostMegabytes)}}))
        return rc;
    if (file.empty() && form == TraceForm::tagged) return admTell(cmd, RC_SYNTAX, TRACE_NO_FILE);
    return trBeginTrace(cmd.out, file, megabytes, form) == 0 ? RC_OK : RC_ERROR;
}

static AdmRc endTrace(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    if (trFlush(cmd.out)) return RC_ERROR;
    trEndTrace(cmd.out);
    return RC_OK;
}

static AdmRc flushTrace(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    return trFlush(cmd.out) ? RC_ERROR : RC_OK;
}

template <auto change, std::size_t least> static AdmRc changeClasses(AdmCmdDesc& cmd)
{
    Words classes;
    if (const AdmRc rc = readList(cmd, least, classes)) return rc;
    if (classes.empty()) classes.emplace_back("*");
    for (const std::string& name : classes) change(cmd.out, name);
    return RC_OK;
}

static AdmRc readFocus(AdmCmdDesc& cmd, bool& isAll, TraceFocus& kind, std::string& value)
{
    const auto on = [&](TraceFocus of) -> AdmValue {
        return [&, of](std::string_view text) {
            const bool isFirst = value.empty();
            kind = of;
            value = text;
            return isFirst && !text.empty() && text.size() <= 64;
        };
    };
    if (const AdmRc rc = admOperands(cmd, 0, {aWord<bool>(isAll, {{"ALL", 3, true}})},
                                     {{"NODENAME", on(TraceFocus::node)},
                                      {"SESSIONID", on(TraceFocus::session)},
                                      {"PROCESSNAME", on(TraceFocus::process)}}))
        return rc;
    return isAll || !value.empty() ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
}

static AdmRc focusTrace(AdmCmdDesc& cmd)
{
    bool isAll = false;
    TraceFocus kind{};
    std::string value;
    if (const AdmRc rc = readFocus(cmd, isAll, kind, value)) return rc;
    if (isAll) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "ALL");
    trFocusAdd(kind, value);
    return RC_OK;
}

static AdmRc endFocus(AdmCmdDesc& cmd)
{
    bool isAll = false;
    TraceFocus kind{};
    std::string value;
    if (const AdmRc rc = readFocus(cmd, isAll, kind, value)) return rc;
    if (isAll)
        trFocusClear();
    else
        trFocusEnd(kind, value);
    return RC_OK;
}

// ---- Reports with messages -----------------------------------------------------------------------------------------

template <void (*change)(std::uint32_t number)> static AdmRc changeReports(AdmCmdDesc& cmd)
{
    static constexpr std::size_t fewestDigits = 3, mostDigits = 8;
    Words numbers;
    if (const AdmRc rc = readList(cmd, 1, numbers)) return rc;
    for (const std::string& number : numbers)
        if (strIsNumeric(number) && number.size() >= fewestDigits && number.size() <= mostDigits)
            change(static_cast<std::uint32_t>(aToInt64(number)));
        else
            outTextf(cmd.out, ADM_INV_MSGNO, cmd.name, number);
    return RC_OK;
}

// ---- Times of threads ----------------------------------------------------------------------------------------------

static AdmRc beginInstrumentation(AdmCmdDesc& cmd)
{
    unsigned threads = instrUsualThreads;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"MAXTHREAD", aNumber(threads, 0, UINT32_MAX)}})) return rc;
    return instrStart(cmd.out, threads) == 0 ? RC_OK : RC_INVALIDUSE;
}

static AdmRc endInstrumentation(AdmCmdDesc& cmd)
{
    std::string file;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FILE", aText(file, 1024)}})) return rc;
    if (!instrActive) {
        outPrintf(cmd.out, "Nothing is measured. INSTRUMENTATION BEGIN starts it.~");
        return RC_INVALIDUSE;
    }
    instrStop();
    AdmRc rc = RC_OK;
    if (file.empty())
        instrReport(cmd.out);
    else if (instrReportFile(file, cmd.out))
        rc = RC_OFILEOPEN;
    instrClear();
    return rc;
}

// ---- Small tests ---------------------------------------------------------------------------------------------------

static AdmRc issueEvents(AdmCmdDesc& cmd)
{
    std::optional<std::uint16_t> number;
    if (const AdmRc rc = admOperands(cmd, 0, {aNumber(number, 1, UINT16_MAX)})) return rc;
    if (number && outMsgIdentifier(*number).empty())
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_MSGNO, std::to_string(*number));
    if (number) {
        outPutMsg(*number, {});
        return RC_OK;
    }
    outMsgf(LVM_DISKDEF_WRITERR, "test");
    for (const Message<> message :
         {LVM_CKPT_READ_FAILED, LVM_DB_NO_MEMORY, LVM_MAX_LOG_VOLS_EXCEEDED, DB_LOG_ANALYSIS_PASS, IC_NO_MEMORY,
          IC_INTERNAL_ERROR, IC_VOLUME_NOT_USABLE, IC_NO_OUTPUT_SPACE})
        outMsgf(message);
    return RC_OK;
}

static AdmRc formatNumber(AdmCmdDesc& cmd)
{
    static constexpr std::size_t widest = 100;
    std::uint32_t number = 0;
    std::size_t width = 0, decimals = 0;
    if (const AdmRc rc = admOperands(
            cmd, 3, {aNumber(number, 0, UINT32_MAX), aNumber(width, 0, widest), aNumber(decimals, 0, widest)}))
        return rc;
    outPrintf(cmd.out, "%u with width %zu and %zu decimals: \"%s\"~", number, width, decimals,
              outFmtNumber(number, width, decimals).c_str());
    return RC_OK;
}

static AdmRc resolve(AdmCmdDesc& cmd)
{
    std::string verb, object;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(verb, 64), aText(object, 64)})) return rc;
    const std::string name = admResolveCmdName(verb, object);
    if (name.empty()) return admRefuse(cmd, RC_OK, ADM_NO_MATCH);
    outPrintf(cmd.out, "%s~", name.c_str());
    return RC_OK;
}

// ---- The table of commands -----------------------------------------------------------------------------------------

static const AdmCommands commands{
    {"TRACE BEGIN", beginTrace<TraceForm::plain>},
    {"TRACE KVSTRCFM", beginTrace<TraceForm::tagged>},
    {"TRACE END", endTrace},
    {"TRACE FLUSH", flushTrace},
    {"TRACE ENABLE", changeClasses<trEnableClasses, 1>},
    {"TRACE DISABLE", changeClasses<trDisableClasses, 0>},
    {"TRACE LIST", show<trListClasses>},
    {"TRACE FOCUS", focusTrace},
    {"TRACE FOCUSEND", endFocus},
    {"QUERY TRACE", show<trQuery>},
    {"MSGSTACKTRACE ENABLE", changeReports<outMsgStackTraceEnable>},
    {"MSGSTACKTRACE DISABLE", changeReports<outMsgStackTraceDisable>},
    {"MSGCORE ENABLE", changeReports<outMsgCoreEnable>},
    {"MSGCORE DISABLE", changeReports<outMsgCoreDisable>},
    {"INSTRUMENTATION BEGIN", beginInstrumentation},
    {"INSTRUMENTATION END", endInstrumentation},
    {"EVGEN", issueEvents},
    {"FNUM", formatNumber},
    {"RESOLVE", resolve},
};
