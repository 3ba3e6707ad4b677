// RESTART EXPORT: reads the original command again.
#include <algorithm>

#include "accounts/node.h"
#include "admin/export/exportoperands.h"
#include "export/xisessions.h"
#include "inventory/imfs.h"
#include "kernel/strings.h"
#include "messages/export.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "output/trace.h"

// ---- Dates ---------------------------------------------------------------------------------------------------------

static std::string valueOf(const AdmCmdDesc& saved, const char* keyword)
{
    const auto token = std::find_if(saved.tokens.begin(), saved.tokens.end(),
                                    [&](const AdmToken& one) { return admIsKeyword(saved, one, keyword); });
    return token == saved.tokens.end() ? "" : strUpper(strTrim(token->value));
}

static bool beginsWithAny(const std::string& value, std::initializer_list<const char*> words)
{
    return std::any_of(words.begin(), words.end(), [&](const char* word) { return value.starts_with(word); });
}

// Counts relative dates and times from the moment at which the export began: if that was on Monday, FROMDATE=TODAY-1 is
// Sunday, also on Wednesday. BOTM and EOLM only move when the month has changed.
static void moveBack(const AdmCmdDesc& saved, const char* dateWord, const char* timeWord, const Date& began, Date& date)
{
    const std::string day = valueOf(saved, dateWord);
    Date now = localDate(), then = began;
    std::int64_t seconds = 0;
    if (beginsWithAny(valueOf(saved, timeWord), {"+", "-", "NOW"}))
        seconds = ((now.hour - then.hour) * 60 + now.minute - then.minute) * 60 + now.second - then.second;
    const bool isOfMonth = beginsWithAny(day, {"EOLM", "BOTM"});
    if (isOfMonth) now.day = then.day = 1;
    if (now > then && (isOfMonth || beginsWithAny(day, {"+", "-", "TODAY"})))
        seconds += std::int64_t{daysBetween(now, then)} * 24 * 3600;
    date = addSeconds(date, -seconds);
}

// ---- The original command ------------------------------------------------------------------------------------------

static AdmRc readAgain(const AdmCmdDesc& cmd, const ExportSession& session, XiParms& parms)
{
    AdmCmdDesc saved;
    saved.out = cmd.out;
    saved.administrator = cmd.administrator;
    saved.text = session.command;
    saved.name = admNameOfLine(session.command);
    if (pkTokenizeCommand(saved.text, saved.tokens) != TokenRc::ok) {
        outDiagf(HERE, "Internal command parser error detected on Restarted Export.~");
        return RC_ERROR;
    }
    parms.kind = saved.name == "EXPORT SERVER" ? XiKind::server : XiKind::node;
    if (const AdmRc rc = xiReadExport(saved, parms)) return rc;
    moveBack(saved, "FROMDATE", "FROMTIME", session.started, parms.from);
    moveBack(saved, "TODATE", "TOTIME", session.started, parms.to);
    parms.identifier = session.identifier;
    parms.isRestartable = true;
    if (session.phase == XiPhase::definitions) return RC_OK; // all definitions are sent again
    parms.isRestarted = true;
    parms.replaceDefs = parms.previewImport = parms.proxyNodeAssoc = false;
    parms.mergeFilespaces = true; // the first run has created the filespaces
    return RC_OK;
}

// Reads the filespaces that earlier runs have reached.
static TbRc reloadFslist(TmTxnDesc* txn, XiParms& parms)
{
    TbRc rc;
    for (const ExportFilespace& row : exportFilespaces.scan(txn, rc, parms.identifier))
        parms.restartFilespaces.push_back({row.node, row.name, xiNotedName(row), row.place});
    if (rc || parms.restartFilespaces.empty() || !parms.isRestarted) return rc;
    parms.nodes.clear();
    parms.domains.clear();
    for (const XiRestartFs& fs : parms.restartFilespaces) // sorted by node
        if (parms.nodes.empty() || parms.nodes.back() != fs.node) parms.nodes.push_back(fs.node);
    return tbOk;
}

// Refuses the restart if a filespace was renamed or deleted.
static AdmRc checkNames(const AdmCmdDesc& cmd, TmTxnDesc* txn, const XiParms& parms)
{
    if (!parms.isRestarted) return RC_OK;
    for (const XiRestartFs& fs : parms.restartFilespaces) {
        std::uint32_t id = 0;
        const std::optional<std::uint32_t> node = admGetNodeId(fs.node);
        const bool isThere = node && imGetFsId(txn, *node, fs.name, id) != imNoFs;
        if (!isThere || (fs.place && fs.place != xiPlaceOf(*node, id)))
            return admRefuse(cmd, RC_NOTFOUND, XI_RESTART_FS_GONE, parms.identifier, outDisplayName(fs.name), fs.node);
    }
    return RC_OK;
}

// ---- The restart ---------------------------------------------------------------------------------------------------

AdmRc xiRestartOperation(AdmCmdDesc& cmd, TmTxn& txn, const ExportSession& session)
{
    const auto parms = std::make_shared<XiParms>();
    ProcessNumber process = 0;
    if (const AdmRc rc = readAgain(cmd, session, *parms)) return rc;
    if (const TbRc rc = reloadFslist(txn, *parms)) return admReply(cmd, admAnswerOfTable(rc));
    if (const AdmRc rc = checkNames(cmd, txn, *parms)) return rc;
    bool isNoted = false;
    const auto prepare = [&](ProcessNumber number) {
        ExportSession row = session;
        row.state = XiState::running;
        row.process = number;
        row.restarts++;
        row.lastStart = parms->started;
        return isNoted = exportSessions.replace(txn, row) == tbOk && txn.end() == tmOk;
    };
    if (xiBeginExport(parms, process, prepare) != procOk || !isNoted)
        return admRefuse(cmd, RC_ERROR, XI_PROCESS_NOT_STARTED);
    TRACE(XI, "Restarting export operation %s", session.identifier.c_str());
    return admTell(cmd, RC_OK, XI_RESTARTABLE_PROCESS_STARTED, session.identifier, process);
}
