// DEFINE CLIENTACTION: defines schedules in the domains of the nodes.
#include "admin/schedules/schedulecommands.h"
#include "command/names.h"
#include "messages/policy.h"
#include "messages/schedule.h"
#include "schedule/csactions.h"

namespace
{
// The defaults are what the bare command means: all nodes in all domains, and no waiting. An
// action left unset becomes incremental in defineIn.
struct ClientAction {
    std::vector<std::string> nodes{"*"};
    std::string domains = "*";
    std::optional<ScheduleAction> action{};
    std::string options{}, objects{};
    bool waits = false;
};
} // namespace

static AdmRc read(AdmCmdDesc& cmd, ClientAction& wanted)
{
    static constexpr std::size_t longest = 512;
    return admOperands(cmd, 0, {aPatternList(wanted.nodes)},
                       {{"DOMAIN", aPattern(wanted.domains)},
                        {"ACTION", csActionValue(wanted.action), CS_INV_ACTION},
                        {"OPTIONS", aText(wanted.options, longest)},
                        {"OBJECTS", aText(wanted.objects, longest)},
                        {"WAIT", aYesNo(wanted.waits)}});
}

static std::vector<std::uint32_t> nodesOf(const AdmNames& names, const std::string& domain)
{
    // Called twice for a domain: once to see whether it is worth an event, and again under the
    // lock to get the nodes that count. Nodes of type nas are left out both times.
    std::vector<std::uint32_t> nodes;
    admForEach(nodeDirectory, names, [&](const Node& node) {
        if (node.domain == domain && node.type != NodeType::nas) nodes.push_back(node.id);
        return true;
    });
    return nodes;
}

// Defines the schedule for one domain. Finds the nodes again once the domain is locked, since they can have changed.
static AdmRc defineIn(const AdmCmdDesc& cmd, AdmChange& change, const ClientAction& wanted, const AdmNames& nodes,
                      AwaitedEvent& event)
{
    Schedule schedule = csMakeAction(event.domain);
    // The name must be known before csLockForChange, which locks the schedule by domain and name.
    if (const AdmAnswer answer = csNextActionName(schedule.name)) return admReply(cmd, answer);
    schedule.action = wanted.action.value_or(ScheduleAction::incremental);
    schedule.options = wanted.options;
    schedule.objects = wanted.objects;
    schedule.changedBy = cmd.administrator;
    // The event takes over name and start, since csDefineAction later waits by the events alone
    // and no longer has the schedule.
    event.schedule = schedule.name;
    event.start = schedule.start;
    std::vector<std::uint32_t> added;
    if (const AdmRc rc = csLockForChange(cmd, change, schedule)) return rc;
    event.nodes = nodesOf(nodes, event.domain);
    // The nodes may have left the domain since the first look. Then no schedule is stored, and the
    // empty event is dropped by csDefineAction, while the other domains go on.
    if (event.nodes.empty()) return RC_OK;
    TbRc rc = schedules.insert(change, schedule);
    // The associations are added only if the row went in, and the first error is the one reported.
    if (!rc) rc = csAddAssociations(change, schedule, event.nodes, cmd.administrator, added);
    change.tell(CS_SCHED_DEFINED, schedule.name, schedule.domain);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc csDefineAction(AdmCmdDesc& cmd)
{
    ClientAction wanted;
    std::vector<AwaitedEvent> events;
    if (const AdmRc rc = read(cmd, wanted)) return rc;
    if (const AdmRc rc = admMayWait(cmd, wanted.waits)) return rc;
    AdmNames nodes;
    if (const AdmRc rc = admReadNodeNames(cmd, wanted.nodes, nodes)) return rc;
    const AdmNames domains = admNames(wanted.domains);
    bool fitsAny = false;
    AdmRc refused = RC_OK;
    // Picks the domains that fit and have at least one wanted node, and makes an event for each.
    // Nothing is changed yet.
    for (const std::string& domain : admAllDomains()) {
        if (!domains.fits(domain)) continue;
        fitsAny = true;
        if (nodesOf(nodes, domain).empty()) continue;
        // Lacking authority for one domain does not stop the others. With three domains and one
        // refusal, two events remain and the command goes on. The refusal is returned only if no
        // event is left.
        if (const AdmRc rc = admDemandPolicy(cmd, domain))
            refused = rc;
        else
            events.push_back({domain});
    }
    if (!fitsAny) return admRefuse(cmd, RC_NOTFOUND, PM_NO_MATCHED_DOMAINS);
    if (events.empty()) {
        for (const std::string& item : wanted.nodes)
            if (!refused) admReportUnknownName(cmd, CS_NODE_NOT_PROCESSED, item);
        return refused;
    }
    // Covers names that were typed in full. One that is unknown, of type nas or in a domain that
    // was not asked for is reported, and the rest is still processed.
    for (const std::string& name : nodes.names)
        if (const auto node = nodeDirectory.find(name);
            !node || node->type == NodeType::nas || !domains.fits(node->domain))
            admReportUnknownName(cmd, CS_NODE_NOT_PROCESSED, name);
    // All domains share one change, so a failure in one of them ends it for all.
    const AdmRc rc = admChange(cmd, [&](AdmChange& change) {
        for (AwaitedEvent& event : events)
            if (const AdmRc failed = defineIn(cmd, change, wanted, nodes, event)) return failed;
        return RC_OK;
    });
    if (rc) return rc;
    // Must happen before the count is shown and the wait begins, since neither should include
    // domains for which no schedule was stored.
    std::erase_if(events, [](const AwaitedEvent& event) { return event.nodes.empty(); });
    outTextf(cmd.out, CS_NUM_NEWSCHEDS, events.size(), cmd.name);
    const bool hasLasted = !cmd.session->txn; // false: not committed yet, so no client can see the schedules
    return wanted.waits && hasLasted ? static_cast<AdmRc>(csWaitForScheduleEvents(events, cmd.out)) : RC_OK;
}

static const AdmCommands commands{{"DEFINE CLIENTACTION", csDefineAction}};
