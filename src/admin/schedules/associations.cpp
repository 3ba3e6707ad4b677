// DEFINE, DELETE and QUERY ASSOCIATION: which nodes run a client schedule.
#include <algorithm>

#include "accounts/node.h"
#include "admin/admquery.h"
#include "admin/schedules/schedulecommands.h"
#include "command/names.h"
#include "messages/policy.h"
#include "messages/schedule.h"

// ---- DEFINE and DELETE ---------------------------------------------------------------------------------------------

static AdmRc findNodes(const AdmCmdDesc& cmd, const std::vector<std::string>& items, const std::string& domain,
                       bool isNew, std::vector<std::uint32_t>& found)
{
    // Collects the ids of the nodes that the items name and that may take part. Items that do not
    // qualify are reported but do not fail the command as long as one node is left.
    AdmNames wanted;
    if (const AdmRc rc = admReadNodeNames(cmd, items, wanted)) return rc;
    // A node must belong to the schedule's domain. Nodes of type nas are barred only from new
    // associations, so an existing one can still be deleted.
    const auto fits = [&](const Node& node) { return node.domain == domain && !(isNew && node.type == NodeType::nas); };
    for (const std::string& name : wanted.names)
        if (const auto node = nodeDirectory.find(name); !node || !fits(*node))
            admReportUnknownName(cmd, CS_NODE_NOT_PROCESSED, name);
    // Runs over the directory with names and patterns together. Nodes that fail the test here are
    // skipped without a message.
    admForEach(nodeDirectory, wanted, [&](const Node& node) {
        if (fits(node)) found.push_back(node.id);
        return true;
    });
    if (!found.empty()) return RC_OK;
    return admTell(cmd, RC_NOTFOUND, CS_NO_MATCHING_NODES_IN_DOMAIN, domain);
}

static AdmRc change(AdmCmdDesc& cmd, bool isNew)
{
    // Serves both commands: isNew chooses between adding and removing, and with it the messages
    // and the return code when nothing changed.
    ScheduleNames names;
    Schedule schedule;
    std::vector<std::string> items;
    if (const AdmRc rc = admOperands(cmd, 3, {aPattern(names.first), aPattern(names.second), aPatternList(items)}))
        return rc;
    if (const AdmRc rc = csTakeNames(cmd, false, names, schedule)) return rc;
    if (const AdmRc rc = csDemand(cmd, schedule)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        // The order matters. The lock comes first, so that the schedule read next cannot change
        // before the associations are written, and the nodes are looked up last, because they are
        // tested against its domain.
        std::vector<std::uint32_t> nodes, changed;
        if (const AdmRc rc = csLockForChange(cmd, change, schedule)) return rc;
        if (const AdmRc rc = csFind(cmd, change, schedule)) return rc;
        if (const AdmRc rc = findNodes(cmd, items, schedule.domain, isNew, nodes)) return rc;
        const TbRc rc = isNew ? csAddAssociations(change, schedule, nodes, cmd.administrator, changed)
                              : csRemoveAssociations(change, schedule, nodes, changed);
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        // Reports from changed and not from nodes, so a node that already was in the wanted state
        // gets no message.
        for (const std::uint32_t node : changed)
            change.tell(isNew ? CS_NODE_ASSOC : CS_NODE_DISASSOC, admNodeNameForId(node), schedule.name,
                        schedule.domain);
        // One change is enough for success. If five nodes were named and changed holds one, there
        // is one message and RC_OK. If it holds none, the command is refused.
        if (!changed.empty()) return RC_OK;
        return isNew ? admRefuse(cmd, RC_EXISTS, CS_NO_NODE_ASSOC) : admRefuse(cmd, RC_NOTFOUND, CS_NO_NODE_DISASSOC);
    });
}

static AdmRc defineAssociation(AdmCmdDesc& cmd) { return change(cmd, true); }
static AdmRc deleteAssociation(AdmCmdDesc& cmd) { return change(cmd, false); }

// ---- QUERY ---------------------------------------------------------------------------------------------------------

namespace
{
// One row of the answer: a schedule and the names of its nodes.
struct Assigned {
    std::string domain{}, schedule{};
    std::vector<std::string> nodes{};
};
} // namespace

static constexpr AdmColumn<Assigned> columns[] = {
    {{HD_DOMAIN_NAME, 30}, inAll, [](const Assigned& a) -> Cell { return a.domain; }},
    {{HD_SCHEDULE_NAME, 30}, inAll, [](const Assigned& a) -> Cell { return a.schedule; }},
    {{HD_ASSOC_NODES, 64}, inAll, [](const Assigned& a) { return admNameList(a.nodes); }},
};

static TbRc readAssigned(const std::string& domain, const std::string& schedule, std::vector<Assigned>& found)
{
    // Works in two passes within one transaction: first the fitting client schedules, then the
    // nodes of each. The second scan thus starts after the first has ended.
    const AdmNames domains = admNames(domain), names = admNames(schedule);
    TmTxn txn(HERE);
    TbRc rc;
    for (const Schedule& one : schedules.scan(txn, rc))
        if (!one.isServerCommand() && domains.fits(one.domain) && names.fits(one.name))
            found.push_back({one.domain, one.name});
    for (Assigned& one : found) {
        // Catches an error of the schedule scan as well as one of the previous association scan.
        // Without it the next scan could overwrite rc and hide the failure.
        if (rc) break;
        for (const Association& row : associations.scan(txn, rc, one.domain, one.schedule))
            one.nodes.push_back(admNodeNameForId(row.node));
        // The rows hold node ids, whose order says nothing to a reader, so the names are sorted
        // once they are known.
        std::sort(one.nodes.begin(), one.nodes.end());
    }
    return rc;
}

static AdmRc queryAssociation(AdmCmdDesc& cmd)
{
    // Operands left out keep "*", so the bare command lists all client schedules. Those without
    // nodes are shown too, with an empty list.
    std::string domain = "*", schedule = "*";
    std::vector<Assigned> found;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(domain), aPattern(schedule)})) return rc;
    if (const TbRc rc = readAssigned(domain, schedule, found)) return admReply(cmd, admAnswerOfTable(rc));
    return admShowAll(cmd, columns, AdmFormat::standard, found);
}

static const AdmCommands commands{{"DEFINE ASSOCIATION", defineAssociation},
                                  {"DELETE ASSOCIATION", deleteAssociation},
                                  {"QUERY ASSOCIATION", queryAssociation}};
