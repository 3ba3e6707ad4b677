// GRANT AUTHORITY and REVOKE AUTHORITY.
#include "command/rights.h"

#include <algorithm>

#include "accounts/lock.h"
#include "command/change.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/policy.h"
#include "schedule/csplan.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

namespace
{
enum NodeRight : std::uint32_t { anyRight = 0, ownerRight = 1, accessRight = 2 }; // fixed: stored
struct Rights {
    std::string admin{};
    unsigned classes = 0;
    std::vector<std::string> domains{}, pools{}, nodes{};
    NodeRight nodeRight = anyRight;
};
} // namespace

static unsigned impliedClasses(const Rights& rights)
{
    unsigned classes = 0;
    if (!rights.pools.empty()) classes |= classStorage;
    if (rights.nodeRight || !rights.nodes.empty())
        classes |= classNode;
    else if (!rights.domains.empty())
        classes |= classPolicy;
    return classes;
}

static AdmRc refuseUnusedLists(const AdmCmdDesc& cmd, const Rights& rights)
{
    const struct {
        const char* keyword;
        bool isGiven;
        unsigned classes;
    } lists[] = {{"DOMAINS", !rights.domains.empty(), classPolicy | classNode},
                 {"STGPOOLS", !rights.pools.empty(), classStorage},
                 {"NODE", !rights.nodes.empty(), classNode},
                 {"AUTHORITY", rights.nodeRight != anyRight, classNode}};
    for (const auto& list : lists)
        if (list.isGiven && !(rights.classes & list.classes))
            return admRefuse(cmd, RC_SYNTAX, ADM_AUTH_SCOPE_UNUSED, list.keyword);
    return RC_OK;
}

static AdmRc readRights(AdmCmdDesc& cmd, Rights& rights)
{
    std::vector<std::string> classes;
    if (const AdmRc rc = admOperands(
            cmd, 1, {aPattern(rights.admin)},
            {{"CLASSES", aPatternList(classes)},
             {"DOMAINS", aPatternList(rights.domains)},
             {"STGPOOLS", aPatternList(rights.pools)},
             {"AUTHORITY", aWord<NodeRight>(rights.nodeRight, {{"OWNER", 1, ownerRight}, {"ACCESS", 1, accessRight}})},
             {"NODE", aPatternList(rights.nodes)}}))
        return rc;
    if (const AdmRc rc = admReadClasses(cmd, classes, rights.classes)) return rc;
    if (!rights.classes) rights.classes = impliedClasses(rights);
    return refuseUnusedLists(cmd, rights);
}

// Replaces the patterns by the existing names that fit them.
static AdmRc expand(const AdmCmdDesc& cmd, std::vector<std::string>& items, const std::vector<std::string>& known,
                    Message<Text, Text> missing)
{
    const AdmNames wanted = admNames(items);
    for (const std::string& name : wanted.names)
        if (std::find(known.begin(), known.end(), name) == known.end()) return admRefuse(cmd, RC_SYNTAX, missing, name);
    std::vector<std::string> found;
    for (const std::string& name : known)
        if (wanted.fits(name)) found.push_back(name);
    if (found.empty()) return admRefuse(cmd, RC_SYNTAX, missing, items[0]);
    items = found;
    return RC_OK;
}

// Lists the nodes for which the right is granted or revoked: the given nodes, or all nodes in the given domains.
static AdmRc expandNodes(const AdmCmdDesc& cmd, Rights& rights)
{
    std::vector<std::string> found;
    if (!(rights.classes & classNode)) return RC_OK;
    if (!rights.nodes.empty()) {
        if (const AdmRc rc = admFindNodes(cmd, rights.nodes, found)) return rc;
    } else if (!rights.domains.empty()) {
        const AdmNames domains = admNames(rights.domains);
        admForEach(nodeDirectory, admNames("*"), [&](const Node& node) {
            if (domains.fits(node.domain)) found.push_back(node.name);
            return true;
        });
    }
    rights.nodes = found;
    return RC_OK;
}

static std::vector<std::string> allPools()
{
    std::vector<std::string> names;
    TmTxn txn(HERE);
    TbHandle* pools;
    TbRow row;
    if (tbOpen(txn, "SS.Pools", pools) != tbOk || tbSearchBounds(*pools, {}) != tbOk) return names;
    while (tbFetchNext(*pools, row) == tbOk) names.emplace_back(row[0].text());
    return names;
}

static AdmRc expandLists(const AdmCmdDesc& cmd, Rights& rights)
{
    if (!rights.domains.empty())
        if (const AdmRc rc = expand(cmd, rights.domains, admAllDomains(), PM_DOMAIN_NOT_DEFINED)) return rc;
    if (!rights.pools.empty())
        if (const AdmRc rc = expand(cmd, rights.pools, allPools(), ADM_STGPOOL_NOT_DEFINED)) return rc;
    return expandNodes(cmd, rights);
}

// ---- One administrator ---------------------------------------------------------------------------------------------

namespace
{
// Changes the rights of one administrator.
class Holder
{
public:
    Holder(AdmChange& change, const Administrator& admin, std::string by) : change(change), admin(admin), by(by) {}

    template <typename Row> TbRc add(const Table<Row>& table, Row row, const std::string& what)
    {
        row.granted = localDate();
        row.grantedBy = by;
        const TbRc rc = table.insert(change, row);
        if (!rc) tellGranted(what);
        return rc == tbExists ? tbOk : rc;
    }
    template <typename Row> TbRc take(const Table<Row>& table, const Row& row, const std::string& what)
    {
        const TbRc rc = table.remove(change, row);
        if (!rc) tellRevoked(what);
        return rc == tbNotFound ? tbOk : rc;
    }
    void tellGranted(const std::string& what)
    {
        change.tell(ADM_AUTH_GRANTED, admin.name, what);
        isChanged = true;
    }
    void tellRevoked(const std::string& what)
    {
        change.tell(ADM_AUTH_REVOKED, admin.name, what);
        isChanged = true;
    }

    AdmChange& change;
    const Administrator& admin;
    const std::string by;
    bool isChanged = false;
};
} // namespace

static const struct {
    AdmClass value;
    const Table<ClassHolder>& table;
    const char* shown;
} wholeClasses[] = {{classSystem, systemAdmins, "system"},
                    {classOperator, operatorAdmins, "operator"},
                    {classAnalyst, analystAdmins, "analyst"}};

static TbRc hasAll(Holder& holder, const Table<ScopedHolder>& table, bool& all)
{
    ScopedHolder row{holder.admin.id, std::nullopt};
    const TbRc rc = table.fetch(holder.change, row);
    all = rc == tbOk;
    return rc == tbNotFound ? tbOk : rc;
}

// ---- GRANT AUTHORITY -----------------------------------------------------------------------------------------------

// Replaces an administrator's rights over single domains or pools by the right over all of them.
static TbRc grantAll(Holder& holder, const Table<ScopedHolder>& table, const std::string& what)
{
    const TbRc rc = table.removeAll(holder.change, holder.admin.id);
    return rc ? rc : holder.add(table, ScopedHolder{holder.admin.id, std::nullopt}, "unrestricted " + what);
}

static TbRc grantScope(Holder& holder, const Table<ScopedHolder>& table, const std::vector<std::string>& names,
                       const std::string& what)
{
    bool all = false;
    TbRc rc = hasAll(holder, table, all);
    if (rc || all) return rc;
    if (names.empty()) return grantAll(holder, table, what);
    for (const std::string& name : names)
        if (!rc) rc = holder.add(table, ScopedHolder{holder.admin.id, name}, what + " (" + name + ")");
    return rc;
}

static TbRc grantNode(Holder& holder, const std::string& name, NodeRight right)
{
    const auto node = nodeDirectory.find(name);
    if (!node) return tbOk;
    const std::string what = (right == ownerRight ? "owner (" : "access (") + name + ")";
    NodeHolder row{holder.admin.id, node->id};
    const TbRc rc = clientAdmins.fetch(holder.change, row);
    if (rc && rc != tbNotFound) return rc;
    const bool hadOwner = row.kind == ownerRight;
    if (!rc && hadOwner == (right == ownerRight)) return tbOk;
    if (!rc)
        if (const TbRc failed = clientAdmins.remove(holder.change, row)) return failed;
    row.kind = right;
    return holder.add(clientAdmins, row, what);
}

static TbRc grant(Holder& holder, const Rights& rights)
{
    TbRc rc = tbOk;
    for (const auto& each : wholeClasses)
        if (!rc && rights.classes & each.value) rc = holder.add(each.table, ClassHolder{holder.admin.id}, each.shown);
    if (!rc && rights.classes & classPolicy) rc = grantScope(holder, policyAdmins, rights.domains, "policy");
    if (!rc && rights.classes & classStorage) rc = grantScope(holder, storageAdmins, rights.pools, "storage");
    if (!(rights.classes & classNode)) return rc;
    for (const std::string& name : rights.nodes)
        if (!rc) rc = grantNode(holder, name, rights.nodeRight == ownerRight ? ownerRight : accessRight);
    return rc;
}

static AdmRc lockAll(const AdmCmdDesc& cmd, AdmChange& change, const Rights& rights, Administrator& admin)
{
    for (const std::string& name : rights.nodes)
        if (const AdmAnswer answer = admLock(change, LockType::node, name, LockMode::shared))
            return admReply(cmd, answer);
    return admReply(cmd, admLockAdmin(change, rights.admin, admin), {{admNoAdmin, ADM_ADMIN_NOT_DEFINED, RC_NOTFOUND}},
                    rights.admin);
}

static AdmRc grantAuthority(AdmCmdDesc& cmd)
{
    Rights rights;
    if (const AdmRc rc = readRights(cmd, rights)) return rc;
    if (const AdmRc rc = admNeed(cmd, {{rights.classes != 0, "CLASSES"}})) return rc;
    if (rights.classes & classNode && rights.nodes.empty() && rights.domains.empty())
        return admRefuse(cmd, RC_SYNTAX, ADM_AUTH_NEEDS_SCOPE);
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (const AdmRc rc = expandLists(cmd, rights)) return rc;
    if (rights.classes == classNode && rights.nodes.empty()) return admRefuse(cmd, RC_NOTFOUND, ADM_AUTH_NO_NODES);
    return admChange(cmd, [&](AdmChange& change) {
        Administrator admin;
        if (const AdmRc rc = lockAll(cmd, change, rights, admin)) return rc;
        Holder holder(change, admin, cmd.administrator);
        if (const TbRc rc = grant(holder, rights)) return admReply(cmd, admAnswerOfTable(rc));
        return holder.isChanged ? RC_OK : admRefuse(cmd, RC_EXISTS, ADM_AUTH_NOTHING_GRANTED, admin.name);
    });
}

// ---- REVOKE AUTHORITY ----------------------------------------------------------------------------------------------

static AdmRc revokeScope(const AdmCmdDesc& cmd, Holder& holder, const Table<ScopedHolder>& table,
                         const std::vector<std::string>& items, const std::string& what)
{
    const AdmNames wanted = admNames(items);
    std::vector<ScopedHolder> rows;
    TbRc rc = table.list(holder.change, rows, holder.admin.id);
    for (const ScopedHolder& row : rows) {
        if (rc) break;
        if (!items.empty() && !row.scope)
            return admRefuse(cmd, RC_SYNTAX, ADM_AUTH_LIMITS_ALL, holder.admin.name, what);
        if (!row.scope || wanted.fits(*row.scope))
            rc = holder.take(table, row, row.scope ? what + " (" + *row.scope + ")" : what);
    }
    return admReply(cmd, admAnswerOfTable(rc));
}

static TbRc revokeNodes(Holder& holder, const Rights& rights, bool all)
{
    std::vector<NodeHolder> rows;
    TbRc rc = clientAdmins.list(holder.change, rows, holder.admin.id);
    for (const NodeHolder& row : rows) {
        const bool isOwner = row.kind == ownerRight;
        const std::string name = admNodeNameForId(row.node);
        if (rc) break;
        if (rights.nodeRight && (rights.nodeRight == ownerRight) != isOwner) continue;
        if (all || std::find(rights.nodes.begin(), rights.nodes.end(), name) != rights.nodes.end())
            rc = holder.take(clientAdmins, row, (isOwner ? "owner (" : "access (") + name + ")");
    }
    return rc;
}

static AdmRc revoke(const AdmCmdDesc& cmd, Holder& holder, const Rights& rights)
{
    TbRc rc = tbOk;
    for (const auto& each : wholeClasses)
        if (!rc && rights.classes & each.value) rc = holder.take(each.table, ClassHolder{holder.admin.id}, each.shown);
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    if (rights.classes & classPolicy)
        if (const AdmRc failed = revokeScope(cmd, holder, policyAdmins, rights.domains, "policy")) return failed;
    if (rights.classes & classStorage)
        if (const AdmRc failed = revokeScope(cmd, holder, storageAdmins, rights.pools, "storage")) return failed;
    if (!(rights.classes & classNode)) return RC_OK;
    const bool allNodes = rights.nodes.empty() && rights.domains.empty();
    return admReply(cmd, admAnswerOfTable(revokeNodes(holder, rights, allNodes)));
}

static AdmRc keepOneSystemAdmin(const AdmCmdDesc& cmd, AdmChange& change, const Rights& rights)
{
    bool isLast = false;
    if (!(rights.classes & classSystem)) return RC_OK;
    if (rights.admin == serverConsole) return admRefuse(cmd, RC_SYNTAX, ADM_ADMIN_BUILT_IN, rights.admin);
    if (const AdmAnswer answer = admAreLastSystemAdmins(change, {rights.admin}, isLast)) return admReply(cmd, answer);
    return isLast ? admRefuse(cmd, RC_INUSE, ADM_ADMIN_LAST_SYSTEM, rights.admin) : RC_OK;
}

// Warns of schedules that run with this administrator's rights, unless these include system authority.
static AdmRc tellSchedules(const AdmCmdDesc& cmd, AdmChange& change, const Administrator& admin,
                           const std::string& schedules)
{
    ClassHolder system{admin.id};
    const TbRc rc = systemAdmins.fetch(change, system);
    if (rc == tbNotFound && !schedules.empty()) change.tell(ADM_AUTH_SCHEDULES, admin.name, schedules);
    return rc == tbNotFound ? RC_OK : admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc revokeAuthority(AdmCmdDesc& cmd)
{
    constexpr unsigned allClasses = 63;
    Rights rights;
    if (const AdmRc rc = readRights(cmd, rights)) return rc;
    if (!rights.classes) rights.classes = allClasses;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (const AdmRc rc = expandNodes(cmd, rights)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        Administrator admin;
        if (const AdmRc rc = lockAll(cmd, change, rights, admin)) return rc;
        if (const AdmRc rc = keepOneSystemAdmin(cmd, change, rights)) return rc;
        std::string schedules;
        if (const TbRc rc = csFindOwned(change, admin.name, schedules)) return admReply(cmd, admAnswerOfTable(rc));
        Holder holder(change, admin, cmd.administrator);
        if (const AdmRc rc = revoke(cmd, holder, rights)) return rc;
        if (!holder.isChanged) return admRefuse(cmd, RC_NOTFOUND, ADM_AUTH_NOTHING_REVOKED, admin.name);
        return tellSchedules(cmd, change, admin, schedules);
    });
}

static const AdmCommands commands{{"GRANT AUTHORITY", grantAuthority}, {"REVOKE AUTHORITY", revokeAuthority}};
