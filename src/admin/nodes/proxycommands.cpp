// GRANT, REVOKE and QUERY PROXYNODE. Each pair of nodes has two rows.
#include "accounts/proxy.h"

#include <algorithm>

#include "admin/admquery.h"
#include "command/change.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/node.h"

// ---- GRANT PROXYNODE, REVOKE PROXYNODE -----------------------------------------------------------------------------

namespace
{
struct Nodes {
    std::vector<Node> targets{}, agents{};
};
} // namespace

static AdmRc lockNodes(const AdmCmdDesc& cmd, AdmChange& change, const std::vector<std::string>& targets,
                       const std::vector<std::string>& agents, Nodes& found)
{
    std::set<std::string> names(targets.begin(), targets.end());
    names.insert(agents.begin(), agents.end());
    for (const std::string& name : names) { // locked in a fixed order
        Node node;
        if (const AdmAnswer answer = admLockNode(change, name, node))
            return admReply(cmd, answer, {{admNoNode, ADM_NODE_NOT_DEFINED, RC_NOTFOUND}}, name);
        if (node.type != NodeType::client) return admRefuse(cmd, RC_SYNTAX, ADM_PROXY_NOT_CLIENT, name);
        if (const AdmRc rc = admDemandNode(cmd, node)) return rc;
        const auto isIn = [&name](const std::vector<std::string>& list) {
            return std::find(list.begin(), list.end(), name) != list.end();
        };
        if (isIn(targets)) found.targets.push_back(node);
        if (isIn(agents)) found.agents.push_back(node);
    }
    return RC_OK;
}

using PairWork = TbRc (*)(AdmChange& change, const Node& target, const Node& agent, const std::string& by,
                          bool& isDone);

static TbRc grantPair(AdmChange& change, const Node& target, const Node& agent, const std::string& by, bool& isDone)
{
    const Date now = localDate();
    TbRc rc = proxyNodes.insert(change, {ProxySide::target, target.id, agent.id, now, by});
    if (!rc) rc = proxyNodes.insert(change, {ProxySide::agent, agent.id, target.id, now, by});
    isDone = !rc;
    if (rc == tbExists) change.tell(ADM_PROXY_EXISTS, agent.name, target.name);
    if (!rc) change.tell(ADM_PROXY_GRANTED, agent.name, target.name);
    return rc == tbExists ? tbOk : rc;
}

static TbRc revokePair(AdmChange& change, const Node& target, const Node& agent, const std::string&, bool& isDone)
{
    TbRc rc = proxyNodes.remove(change, {ProxySide::target, target.id, agent.id});
    if (!rc) rc = proxyNodes.remove(change, {ProxySide::agent, agent.id, target.id});
    isDone = !rc;
    if (!rc) change.tell(ADM_PROXY_REVOKED, agent.name, target.name);
    return rc == tbNotFound ? tbOk : rc;
}

static AdmRc changePairs(AdmCmdDesc& cmd, PairWork work, AdmRc nothingDone)
{
    std::vector<std::string> targetItems, agentItems, targets, agents;
    if (const AdmRc rc =
            admOperands(cmd, 0, {}, {{"TARGET", aPatternList(targetItems)}, {"AGENT", aPatternList(agentItems)}}))
        return rc;
    if (const AdmRc rc = admNeed(cmd, {{!targetItems.empty(), "TARGET"}, {!agentItems.empty(), "AGENT"}})) return rc;
    if (const AdmRc rc = admFindNodes(cmd, targetItems, targets)) return rc;
    if (const AdmRc rc = admFindNodes(cmd, agentItems, agents)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        Nodes found;
        bool isAnyDone = false;
        if (const AdmRc rc = lockNodes(cmd, change, targets, agents, found)) return rc;
        for (const Node& target : found.targets)
            for (const Node& agent : found.agents) {
                if (target.id == agent.id) continue;
                bool isDone = false;
                if (const TbRc rc = work(change, target, agent, cmd.administrator, isDone))
                    return admReply(cmd, admAnswerOfTable(rc));
                isAnyDone |= isDone;
            }
        return isAnyDone ? RC_OK : admRefuse(cmd, nothingDone, ADM_PROXY_NOTHING_DONE);
    });
}

static AdmRc grantProxy(AdmCmdDesc& cmd) { return changePairs(cmd, grantPair, RC_EXISTS); }
static AdmRc revokeProxy(AdmCmdDesc& cmd) { return changePairs(cmd, revokePair, RC_NOTFOUND); }

// ---- QUERY PROXYNODE -----------------------------------------------------------------------------------------------

namespace
{
struct Target {
    std::string name{};
    std::vector<std::string> agents{};
};
} // namespace

static constexpr AdmColumn<Target> columns[] = {
    {{HD_PROXYNODE_TARGET, 20, alignLeft, 746}, inAll, [](const Target& target) -> Cell { return target.name; }},
    {{HD_PROXYNODE_AGENT, 30, alignLeft, 747}, inAll, [](const Target& target) { return admNameList(target.agents); }},
};

static AdmRc queryProxy(AdmCmdDesc& cmd)
{
    std::vector<std::string> items;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(items)}, {{"TARGET", aPatternList(items)}})) return rc;
    AdmNames wanted;
    if (const AdmRc rc = admReadNodeNames(cmd, items, wanted)) return rc;
    AdmAnswer answer = admOk;
    AdmTable<Target> table(cmd, columns, AdmFormat::standard);
    admForEach(nodeDirectory, wanted, [&](const Node& node) {
        Target target{node.name};
        TmTxn txn(HERE);
        answer = admProxyPartners(txn, ProxySide::target, node.id, target.agents);
        txn.abort();
        return !answer && (target.agents.empty() || table.put(target));
    });
    if (answer) return admReply(cmd, answer);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{
    {"GRANT PROXYNODE", grantProxy}, {"REVOKE PROXYNODE", revokeProxy}, {"QUERY PROXYNODE", queryProxy}};
