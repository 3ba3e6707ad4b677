// Commands on all archives of a node.
#include "accounts/accounts.h"
#include "admin/fsnames.h"
#include "command/change.h"
#include "inventory/imarchiveclean.h"
#include "inventory/imaudit.h"
#include "inventory/imdescription.h"
#include "inventory/imsorting.h"
#include "messages/admin.h"
#include "messages/inventory.h"
#include "process/process.h"

// Finds the node, checks the administrator's rights and refuses nodes of type server. The id is
// already set when that last refusal is returned, so callers must use it only after RC_OK.
static AdmRc findNode(const AdmCmdDesc& cmd, const std::string& name, std::uint32_t& id)
{
    const auto node = nodeDirectory.find(name);
    if (!node) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, name);
    if (const AdmRc rc = admDemandNode(cmd, *node)) return rc;
    id = node->id;
    return node->type == NodeType::server ? admRefuse(cmd, RC_SYNTAX, IM_ARCH_NOT_BANODE, name) : RC_OK;
}

// ---- Sorting by description ----------------------------------------------------------------------------------------

static AdmRc begin(AdmCmdDesc& cmd, std::uint32_t node, ImSorting sorting, bool waits)
{
    ProcessNumber process = 0;
    // Node and sorting are captured by value, because the process may still be running when this
    // function has returned.
    const auto work = [node, sorting](ProcStatus& status) { return imSortArchives(node, sorting, status) == imOk; };
    // The output is passed on only if the command waits for the process.
    const ProcRc rc =
        procBeginProcess(cmd.name, std::make_shared<ProcStatus>(), work, &process, waits ? cmd.out : nullptr);
    return admReplyProcess(cmd, rc, process);
}

enum class Reorg { no, yes, withoutNames };

static AdmRc convertArchive(AdmCmdDesc& cmd)
{
    std::string name;
    bool waits = false, areSorted = false, hasNames = false;
    Reorg reorg = Reorg::no;
    if (const AdmRc rc = admOperands(
            cmd, 1, {aName(name)},
            {{"WAIT", aYesNo(waits)},
             {"REORG",
              aWord<Reorg>(reorg, {{"NO", 1, Reorg::no}, {"YES", 1, Reorg::yes}, {"IMAB", 4, Reorg::withoutNames}})}}))
        return rc;
    // Whether the command may wait is settled before the node is looked up and before any process
    // is started.
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    std::uint32_t node = 0;
    if (const AdmRc rc = findNode(cmd, name, node)) return rc;
    {
        // This transaction only reads the present state and ends before the process is started.
        TmTxn txn(HERE);
        ImRc rc = imAreArchivesSorted(txn, node, areSorted);
        // The second question is asked only if the first succeeded, so that its result can't hide
        // an earlier error.
        if (!rc) rc = imHaveEntriesNames(txn, node, hasNames);
        if (rc) return admReplyIm(cmd, rc);
    }
    // Sorted archives are left alone for REORG=NO, and for YES if their entries already have
    // names. YES on sorted archives without names goes ahead, as does IMAB in every case. Archives
    // that aren't sorted yet are converted whatever REORG says.
    if (areSorted && reorg != Reorg::withoutNames && (hasNames || reorg == Reorg::no))
        return admTell(cmd, RC_SYNTAX, IM_ARCH_ALREADY_CONVERTED, name);
    const bool withNames = reorg != Reorg::withoutNames;
    return begin(cmd, node, withNames ? ImSorting::byDescriptionsAndNames : ImSorting::byDescriptions, waits);
}

// Uses the same process as the conversion, with the order set back to names. There is no WAIT
// operand, so the command returns once the process has begun.
static AdmRc undoConversion(AdmCmdDesc& cmd)
{
    std::string name;
    std::uint32_t node = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    if (const AdmRc rc = findNode(cmd, name, node)) return rc;
    return begin(cmd, node, ImSorting::byNames, false);
}

// ---- UPDATE ARCHIVE ------------------------------------------------------------------------------------------------

static AdmRc updateArchive(AdmCmdDesc& cmd)
{
    // The words start with a space because they are appended to the command's name: "UPDATE
    // ARCHIVE" with deleteDirectories becomes "UPDATE ARCHIVE DELETEDIRS". A new action needs an
    // entry here as well as in the operand below.
    static constexpr std::pair<ImCleanup, const char*> words[] = {
        {ImCleanup::showStatistics, " SHOWSTATS"},
        {ImCleanup::removeDuplicates, " REMOVEDUPLICATEDIRS"},
        {ImCleanup::resetDescriptions, " RESETDESCRIPTIONS"},
        {ImCleanup::deleteDirectories, " DELETEDIRS"},
    };
    ImCleanupWork work;
    bool waits = false;
    AdmFormat format = AdmFormat::standard; // both formats show the same
    if (const AdmRc rc =
            admOperands(cmd, 1,
                        {aName(work.nodeName),
                         aWord<ImCleanup>(work.action, {{"SHOWSTATS", 4, ImCleanup::showStatistics},
                                                        {"REMOVEDUPLICATEDIRS", 18, ImCleanup::removeDuplicates},
                                                        {"RESETDESCRIPTIONS", 6, ImCleanup::resetDescriptions},
                                                        {"DELETEDIRS", 8, ImCleanup::deleteDirectories}})},
                        {{"FORMAT", aFormat(format)}, {"WAIT", aYesNo(waits)}}))
        return rc;
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    if (const AdmRc rc = findNode(cmd, work.nodeName, work.node)) return rc;
    work.text = cmd.name;
    // The text is built from the action and not from what was typed, so an abbreviated word
    // appears in full.
    for (const auto& [action, word] : words)
        if (action == work.action) work.text += word;
    // Unlike in begin(), the output is passed even without WAIT, and the flag tells the callee
    // whether to wait.
    return admReplyProcess(cmd, imBeginArchiveCleanup(work, cmd.out, waits));
}

// ---- AUDIT ARCHDESCRIPTIONS ----------------------------------------------------------------------------------------

static AdmRc auditDescriptions(AdmCmdDesc& cmd)
{
    std::string name;
    // Without FIX the audit is started with fixing turned off.
    bool fixes = false;
    std::uint32_t node = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)}, {{"FIX", aYesNo(fixes)}})) return rc;
    if (const AdmRc rc = findNode(cmd, name, node)) return rc;
    ProcessNumber process = 0;
    // The process number is filled in by this call and is then used in the reply, so the call must
    // come first.
    const ProcRc rc = imBeginDescriptionAudit(node, fixes, process);
    return admReplyProcess(cmd, rc, process);
}

static const AdmCommands commands{
    {"AUDIT ARCHDESCRIPTIONS", auditDescriptions},
    {"CONVERT ARCHIVE", convertArchive},
    {"UNDO ARCHCONVERSION", undoConversion},
    {"UPDATE ARCHIVE", updateArchive},
};
