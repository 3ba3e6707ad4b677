// AUDIT RECLAIM, which lists files that may have lost data, and the commands that belong to it.
#include "admin/fsnames.h"
#include "bitfile/bfreclaim.h"
#include "command/names.h"
#include "inventory/imdelete.h"
#include "inventory/imids.h"
#include "inventory/imreclaim.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "output/displayname.h"
#include "output/stream.h"

// ---- AUDIT RECLAIM -------------------------------------------------------------------------------------------------

static AdmRc tell(const AdmCmdDesc& cmd, AdmRc rc, const char* text)
{
    outPrintf(cmd.out, "%s~", text);
    return rc;
}

static AdmRc answer(const AdmCmdDesc& cmd, BfReclaimAuditRc rc, bool isShort, ProcessNumber process)
{
    switch (rc) {
    case BfReclaimAuditRc::ok:
        return admReplyProcess(cmd, procOk, process);
    case BfReclaimAuditRc::runs:
        return tell(cmd, RC_INUSE, "Audit reclaim already started.");
    case BfReclaimAuditRc::notNeeded:
        return tell(cmd, RC_ERROR,
                    isShort ? "Abbreviated audit reclaim is not required." : "Audit reclaim is not required.");
    case BfReclaimAuditRc::completeNeeded:
        return tell(cmd, RC_ERROR, "Complete audit reclaim is required.");
    case BfReclaimAuditRc::shortNeeded:
        return tell(cmd, RC_ERROR, "Complete audit reclaim is not required, run the abbreviated audit reclaim.");
    case BfReclaimAuditRc::noThread:
        return admReplyProcess(cmd, procNoThread);
    default:
        return admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED);
    }
}

static AdmRc auditReclaim(AdmCmdDesc& cmd)
{
    enum class Again { no, yes, reset } again{};
    enum class Last { yes, no, examined } last{};
    BfReclaimAudit wanted;
    if (const AdmRc rc = admOperands(
            cmd, 0, {},
            {{"FORCEREANALYSIS",
              aWord<Again>(again, {{"YES", 1, Again::yes}, {"NO", 1, Again::no}, {"RESET", 5, Again::reset}})},
             {"LASTONLY",
              aWord<Last>(last, {{"YES", 1, Last::yes}, {"NO", 1, Last::no}, {"EXAMINELAST", 11, Last::examined}})},
             {"EXAMINECOPIES", aYesNo(wanted.examinesCopies)},
             {"MODE", aWord<bool>(wanted.isShort, {{"COMPLETE", 4, false}, {"ABBREV", 4, true}})}}))
        return rc;
    wanted.restarts = again != Again::no;
    wanted.resets = again == Again::reset;
    wanted.onlyDefinite = last == Last::yes;
    if (wanted.examinesCopies && last == Last::no)
        return tell(cmd, RC_ERROR, "Examinecopies=yes and lastonly=no not allowed.");
    if (wanted.isShort && !wanted.onlyDefinite && !wanted.examinesCopies)
        return tell(cmd, RC_ERROR, "Mode=abbrev and lastonly=no not allowed.");
    ProcessNumber process = 0;
    const BfReclaimAuditRc rc = bfBeginReclaimAudit(wanted, process);
    return answer(cmd, rc, wanted.isShort, process);
}

// ---- The list of files ---------------------------------------------------------------------------------------------

static AdmValue anObjectId(std::uint64_t& id) // an id as two halves, such as "0.17"
{
    return [&id](std::string_view text) {
        std::string_view high;
        std::uint64_t highNumber = 0, lowNumber = 0;
        const bool isId = strTokenize(text, ".", high) && admTakeNumber(high, 0, UINT32_MAX, highNumber) &&
                          admTakeNumber(text, 0, UINT32_MAX, lowNumber);
        id = highNumber << 32 | lowNumber;
        return isId;
    };
}

// Refuses the command while AUDIT RECLAIM is making its list, or if there is no list.
static AdmRc demandList(const AdmCmdDesc& cmd)
{
    const TmTxn txn(HERE);
    bool has = false;
    if (bfIsAuditReclaimRunning())
        return tell(cmd, RC_ERROR,
                    "This command cannot be executed while audit reclaim is running.  Please try again after audit "
                    "reclaim processing has completed.");
    if (const ImRc rc = imHasReclaimAnalysis(txn, has)) return admReplyIm(cmd, rc);
    return has ? RC_OK
               : tell(cmd, RC_NOTFOUND, "Command cannot be performed, Audit Reclaim is not required or not completed.");
}

static AdmRc removeSuspect(AdmCmdDesc& cmd)
{
    std::uint64_t id = 0;
    bool deletes = false;
    if (const AdmRc rc = admOperands(cmd, 1, {anObjectId(id)}, {{"DELOBJECT", aYesNo(deletes)}})) return rc;
    if (const AdmRc rc = demandList(cmd)) return rc;
    const std::string shown = smFormatId(id);
    std::optional<DamagedReclamation> found;
    TmSteps steps(HERE);
    TbRc rc;
    for (const DamagedReclamation& suspect : damagedReclamations.scan(steps.txn(), rc)) {
        if (suspect.id != id) continue;
        found = suspect;
        break;
    }
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    if (!found) {
        outPrintf(cmd.out, "Object %s is not in RECLAIM_ANALYSIS table.~", shown.c_str());
        return RC_OK;
    }
    std::uint32_t deleted = 0;
    const ImRc gone = deletes ? imDeleteWithDependents(steps, {.id = id}, deleted) : imOk;
    if (gone && gone != imNotFound) return admReplyIm(cmd, gone, {{imRetained, ADM_OBJECT_RETAINED, RC_ERROR}}, shown);
    if ((rc = damagedReclamations.remove(steps.txn(), *found))) return admReply(cmd, admAnswerOfTable(rc));
    if (steps.end() != tmOk) return admRefuse(cmd, RC_NOTXN, ADM_CMD_ABORTED);
    outPrintf(cmd.out, "Object %s deleted.~", shown.c_str());
    return RC_OK;
}

static std::function<bool(const std::string&)> fitsFs(const std::string& list)
{
    std::vector<std::string> patterns;
    std::string_view rest(list);
    for (std::string_view item; strNextCommaItem(rest, item);) patterns.push_back(encodePattern(item));
    return [patterns](const std::string& name) {
        const std::string shown = outDisplayName(name);
        return std::any_of(patterns.begin(), patterns.end(),
                           [&](const std::string& pattern) { return matchPattern(shown, pattern); });
    };
}

static AdmRc deleteSuspects(AdmCmdDesc& cmd)
{
    std::vector<std::string> nodes;
    std::string filespaces = "*";
    ImReclaimDeletion wanted;
    using Type = ImReclaimType;
    using Choice = std::optional<bool>;
    if (const AdmRc rc = admOperands(
            cmd, 1, {aPatternList(nodes)},
            {{"FILESPACE", aText(filespaces, SIZE_MAX)},
             {"FILETYPE", aWord<Type>(wanted.type, {{"ALL", 2, Type::all},
                                                    {"ARCHIVE", 2, Type::archive},
                                                    {"BACKUP", 1, Type::backup},
                                                    {"BACKUPACTIVE", 7, Type::activeBackup},
                                                    {"ALLACTIVE", 4, Type::allActive},
                                                    {"INACTIVE", 2, Type::inactiveBackup},
                                                    {"SPACEMANAGED", 2, Type::spaceManaged}})},
             {"CATEGORY",
              aWord<Choice>(wanted.isPossible, {{"ALL", 2, Choice()}, {"DEFINITE", 8, false}, {"POSSIBLE", 4, true}})},
             {"STATE", aWord<Choice>(wanted.isMarked,
                                     {{"ALL", 2, Choice()}, {"IDENTIFIED", 5, false}, {"MARKEDDAMAGED", 6, true}})}}))
        return rc;
    if (const AdmRc rc = demandList(cmd)) return rc;
    wanted.isNode = [names = admNames(nodes)](const std::string& name) { return names.fits(name); };
    wanted.isFs = fitsFs(filespaces);
    ProcessNumber process = 0;
    const ProcRc rc = imBeginReclaimDeletion(std::move(wanted), process);
    return admReplyProcess(cmd, rc, process);
}

static AdmRc cleanUp(AdmCmdDesc& cmd)
{
    bool isForced = false;
    ReclaimAuditState state;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FORCE", aYesNo(isForced)}})) return rc;
    const TmTxn txn(HERE);
    if (bfReadReclaimAudit(txn, state) != bfOk) return admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED);
    if (!state.finished && !isForced)
        return tell(cmd, RC_ERROR, "This command cannot be executed until the audit reclaim has been run.");
    if (!state.finished) tell(cmd, RC_OK, "Forcing cleanup reclaim, audit reclaim has NOT been run.");
    if (bfIsAuditReclaimRunning()) return demandList(cmd);
    ProcessNumber process = 0;
    const ProcRc rc = imBeginReclaimCleanup(process);
    return admReplyProcess(cmd, rc, process);
}

static AdmRc showReclaim(AdmCmdDesc& cmd)
{
    std::uint64_t id = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {anObjectId(id)})) return rc;
    const BfRc rc = bfShowReclaimAudit(cmd.out, id);
    return rc == bfNotFound ? admNothingFits(cmd) : admReplyIm(cmd, imRcOf(rc));
}

static const AdmCommands commands{
    {"AUDIT RECLAIM", auditReclaim},   {"CLEANUP RECLAIM", cleanUp},  {"DELETE RECLAIM", deleteSuspects},
    {"REMOVE RECLAIM", removeSuspect}, {"SHOW RECLAIM", showReclaim},
};
