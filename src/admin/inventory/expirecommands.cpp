// Commands for the expiration.
#include "accounts/admin.h"
#include "command/change.h"
#include "command/names.h"
#include "inventory/imexpire.h"
#include "inventory/imexptable.h"
#include "inventory/imretention.h"
#include "messages/admin.h"
#include "messages/inventory.h"

// Turns administrator commands on expiration into calls to the inventory code. The handlers parse
// their operands into locals or a request struct, refuse combinations that contradict each other,
// and only then call the im function that does the work. EXPIRE INVENTORY and REPAIR EXPIRATION
// get a process number back and answer through admReplyProcess, while the other two map an
// ImExpirationRc to their own reply. findNodes and checkArchiveRepair serve the repair command
// alone. The handlers share no state; what they know comes from the command descriptor.
static AdmRc expireInventory(AdmCmdDesc& cmd)
{
    ImExpiration wanted;
    // FOREGROUND and WAIT write the same flag, so either keyword can make the command wait.
    bool waits = false, ignored = false;
    std::optional<std::uint32_t> first, last;
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"QUIET", aYesNo(wanted.isQuiet)},
                                      {"FORCEREMOVE", aYesNo(ignored)},
                                      {"FOREGROUND", aYesNo(waits)},
                                      {"WAIT", aYesNo(waits)},
                                      {"DURATION", aNumber(wanted.minutes, 1, 999999)},
                                      {"SKIPDIRS", aYesNo(wanted.skipsDirectories)},
                                      {"BEGINNODEID", aNumber(first, 1, UINT32_MAX)},
                                      {"ENDNODEID", aNumber(last, 1, UINT32_MAX)}}))
        return rc;
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    // One end without the other is refused. After this check both are set or both are empty, and
    // two empty optionals do not compare as greater, so the next line dereferences them only when
    // they hold values.
    if (first.has_value() != last.has_value())
        return admRefuse(cmd, RC_SYNTAX, ADM_BEGINNODEID_ENDNODEID_BOTH_REQUIRED);
    if (first > last) return admRefuse(cmd, RC_SYNTAX, ADM_INV_BEGINNODEID_ENDNODEID, *first, *last);
    // Typed ids start at 1, so 0 in both fields can only mean that no range was given.
    wanted.firstNode = first.value_or(0);
    wanted.lastNode = last.value_or(0);
    wanted.administrator = cmd.administrator;
    ProcessNumber process = 0;
    const ProcRc rc = imBeginExpiration(wanted, process, cmd.out, waits);
    return admReplyProcess(cmd, rc, process);
}

static AdmRc cancelExpiration(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    switch (imCancelExpiration()) {
    case ImExpirationRc::ok:
        return admTell(cmd, RC_OK, IM_EXPCANCEL_SUCCESS);
    case ImExpirationRc::notRunning:
        return admTell(cmd, RC_NOTFOUND, IM_EXPCANCEL_NOT_RUNNING);
    default:
        return admTell(cmd, RC_ERROR, IM_EXPCANCEL_ERROR);
    }
}

// ---- The table of expiring objects ---------------------------------------------------------------------------------

static AdmRc cleanUpTable(AdmCmdDesc& cmd)
{
    constexpr std::uint32_t most = INT32_MAX;
    // The defaults lie just outside the range that can be typed, which is 1 to INT32_MAX - 1.
    // Either end may be given alone: BEGINNODEID=5 checks 5 to INT32_MAX.
    std::uint32_t first = 0, last = most;
    if (const AdmRc rc = admOperands(
            cmd, 0, {}, {{"BEGINNODEID", aNumber(first, 1, most - 1)}, {"ENDNODEID", aNumber(last, 1, most - 1)}}))
        return rc;
    if (first > last) return admRefuse(cmd, RC_SYNTAX, ADM_INV_BEGINNODEID_ENDNODEID, first, last);
    const ImExpirationRc rc = imVerifyExpirationTable(first, last);
    // A run already in progress is the one failure that gets its own message. Any other failure
    // becomes RC_NOTHREAD.
    if (rc != ImExpirationRc::runsAlready) return rc == ImExpirationRc::ok ? RC_OK : RC_NOTHREAD;
    outTextLogf(cmd.out, IM_EXPIRE_RUNNING);
    return RC_ERROR;
}

static AdmRc findNodes(const AdmCmdDesc& cmd, const std::string& pattern, std::vector<std::uint32_t>& nodes)
{
    if (pattern == "*") return RC_OK; // an empty list means all nodes
    AdmNames wanted;
    if (const AdmRc rc = admReadNodeNames(cmd, {pattern}, wanted)) return rc;
    admForEach(nodeDirectory, wanted, [&nodes](const Node& node) {
        nodes.push_back(node.id);
        return true;
    });
    // A pattern without a match must be refused here, because the empty list it leaves would be
    // taken for all nodes.
    return nodes.empty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc checkArchiveRepair(const AdmCmdDesc& cmd, const ImExpirationRepair& wanted)
{
    // Restoring the event dates needs FIX=YES and a database for which imIsRetInitRepairNeeded
    // still says yes.
    if (wanted.events == ImEventDates::restored && (!wanted.fix || !imIsRetInitRepairNeeded()))
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG_VALUE, "EVENTBASEUSED", "FIX");
    if (wanted.events == ImEventDates::used && wanted.fix)
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG_VALUE, "FIX", "YES");
    return admConfirm(cmd, wanted.fix ? IM_REPAIR_EXP_ARCHFIX : IM_REPAIR_EXP_ARCHNOFIX, "ARCHIVE");
}

static AdmRc repairExpiration(AdmCmdDesc& cmd)
{
    std::string pattern;
    std::optional<bool> isOfArchives;
    ImExpirationRepair wanted;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aPattern(pattern)},
                        {{"TYPE", aWord<bool>(isOfArchives, {{"ARCHIVE", 7, true}, {"BACKUP", 6, false}})},
                         {"EVENTBASEUSED", aWord<ImEventDates>(wanted.events, {{"NEVER", 5, ImEventDates::unused},
                                                                               {"YES", 1, ImEventDates::used},
                                                                               {"FIX", 3, ImEventDates::restored}})},
                         {"FIX", aYesNo(wanted.fix)}}))
        return rc;
    // TYPE has no default. The optional shows whether it was typed, and the dereference below
    // depends on this check.
    if (const AdmRc rc = admNeed(cmd, {{isOfArchives.has_value(), "TYPE"}})) return rc;
    wanted.isOfArchives = *isOfArchives;
    if (cmd.administrator == serverConsole)
        return admTell(cmd, RC_SYNTAX, IM_REPAIR_EXP_NO_CONSOLE, wanted.isOfArchives ? "ARCHIVE" : "BACKUP");
    if (wanted.isOfArchives) {
        if (const AdmRc rc = checkArchiveRepair(cmd, wanted)) return rc;
    } else {
        // Backups skip the archive checks and the confirmation, and whatever was typed for
        // EVENTBASEUSED is overwritten.
        wanted.events = ImEventDates::used;
    }
    if (const AdmRc rc = findNodes(cmd, pattern, wanted.nodes)) return rc;
    ProcessNumber process = 0;
    const ProcRc rc = imRepairExpiration(wanted, process);
    return admReplyProcess(cmd, rc, process);
}

static const AdmCommands commands{
    {"CANCEL EXPIRATION", cancelExpiration},
    {"CLEANUP EXPTABLE", cleanUpTable},
    {"EXPIRE INVENTORY", expireInventory},
    {"REPAIR EXPIRATION", repairExpiration},
};
