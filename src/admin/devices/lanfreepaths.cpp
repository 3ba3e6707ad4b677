// VALIDATE LANFREE shows which data of a node a storage agent can write to the volumes itself. SHOW PATHQ asks the
// manager of a shared library whether it knows a path.
#include "accounts/accounts.h"
#include "admin/admquery.h"
#include "bitfile/bfagent.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "messages/lanfree.h"
#include "messages/output.h"
#include "messages/schedule.h"
#include "policy/policy.h"
#include "session/smlibclient.h"
#include "storage/sstables.h"

// ---- VALIDATE LANFREE ----------------------------------------------------------------------------------------------

namespace
{
struct Route {
    std::string node{}, agent{}, className{}, pool{};
    std::optional<Message<>> obstacle{}; // null: the data can go without the network
};
} // namespace

static constexpr AdmColumn<Route> columns[] = {
    {{HD_NODE_NAME, 15}, inAll, [](const Route& r) -> Cell { return r.node; }},
    {{HD_SERVER_NAME, 15}, inAll, [](const Route& r) -> Cell { return r.agent; }},
    {{HD_MGMTCLASS_NAME, 15}, inAll, [](const Route& r) -> Cell { return r.className; }},
    {{HD_STGPOOL_NAME, 15}, inAll, [](const Route& r) -> Cell { return r.pool; }},
    {{HD_LANFREE, 8}, inAll, [](const Route& r) { return admYesNo(!r.obstacle); }},
    {{HD_REASON, 30}, inAll, [](const Route& r) { return admOrNone(r.obstacle); }}};

static std::optional<Message<>> reasonOf(BfObstacle obstacle)
{
    switch (obstacle) {
    case BfObstacle::none:
        return {};
    case BfObstacle::noPool:
        return RESP_LF_NO_POOL;
    case BfObstacle::disk:
        return RESP_LF_DISK_POOL;
    case BfObstacle::retention:
        return RESP_LF_RETENTION_POOL;
    case BfObstacle::copies:
        return RESP_LF_COPY_POOLS;
    case BfObstacle::noPath:
        break;
    }
    return RESP_LF_NO_PATH;
}

static std::set<std::string> destinationsOf(const PolicyClass& one)
{
    std::set<std::string> pools;
    if (one.backup) pools.insert(one.backup->pool);
    if (one.archive) pools.insert(one.archive->pool);
    if (one.technique != SpaceTechnique::none) pools.insert(one.migrationPool);
    return pools;
}

static AdmRc list(AdmCmdDesc& cmd, const Node& node, const std::string& agent)
{
    constexpr std::uint8_t lanOnly = 1;
    const PolicyPointer policy = pmOpenDomain(node.id);
    if (!policy) return admNothingFits(cmd);
    const bool usesNetwork = node.writePath == lanOnly;
    TmTxn txn(HERE);
    if (!txn) return admReply(cmd, admServerAway);
    AdmTable<Route> table(cmd, columns, AdmFormat::standard);
    for (const auto& [id, one] : policy->classes)
        for (const std::string& pool : destinationsOf(one)) {
            Route route{node.name, agent, one.name, pool};
            StoragePool found{pool};
            route.obstacle = usesNetwork ? RESP_LF_NODE_USES_LAN : reasonOf(bfFindObstacle(txn, agent, found));
            if (!table.put(route)) return RC_OK;
        }
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static AdmRc validate(AdmCmdDesc& cmd)
{
    std::string name, agent;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(name), aName(agent)})) return rc;
    const auto node = nodeDirectory.find(name);
    if (!node) return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, name);
    if (!serverDirectory.find(agent)) return admRefuse(cmd, RC_NOTFOUND, ADM_VVOLS_SERVER_NOT_DEFINED, agent);
    ServerSession session;
    const ServRc rc = smServOpenSession({.server = agent, .mode = OpenMode::librarySharing, .out = cmd.out}, session);
    outTextf(cmd.out, rc ? ADM_STOS_PING_NO_CONTACT : ADM_STOS_PING_CONTACT, agent);
    return list(cmd, *node, agent);
}

// ---- SHOW PATHQ ----------------------------------------------------------------------------------------------------

static AdmRc naShowPathQuery(AdmCmdDesc& cmd)
{
    std::string source, destination, manager;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(source), aPattern(destination), aPattern(manager)})) return rc;
    const char* const missing = source.empty()        ? "Source name needed~"
                                : destination.empty() ? " Destination name needed~"
                                : manager.empty()     ? "Library Server name needed~"
                                                      : nullptr;
    if (missing) {
        outPrintf(cmd.out, "%s", missing);
        return RC_OK;
    }
    ServerSession session;
    bool exists = false;
    if (smServOpenSession({.server = manager, .mode = OpenMode::librarySharing}, session) != servOk) {
        outPrintf(cmd.out, "~Failure opening library manager session for %s~", destination.c_str());
        return RC_OK;
    }
    if (smQueryLibraryPath(*session, destination, source, exists) == 0 && exists)
        outPrintf(cmd.out, "~Path found for %s %s. on %s~~", destination.c_str(), source.c_str(), manager.c_str());
    else
        outPrintf(cmd.out, "~Path not found.~~");
    return RC_OK;
}

static const AdmCommands commands{{"VALIDATE LANFREE", validate}, {"SHOW PATHQ", naShowPathQuery}};
