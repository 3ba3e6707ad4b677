// SET and RESET PASSEXP: the days until passwords expire.
#include "accounts/settings.h"
#include "command/change.h"
#include "command/names.h"
#include "messages/admin.h"
#include "messages/command.h"

namespace
{
struct Owners { // of passwords
    std::vector<std::string> nodes{}, admins{};
    int nodesChanged = 0, adminsChanged = 0;
};
} // namespace

static AdmRc findOwners(const AdmCmdDesc& cmd, Owners& owners)
{
    std::vector<std::string> nodes, admins;
    if (!owners.nodes.empty())
        if (const AdmRc rc = admFindNodes(cmd, owners.nodes, nodes)) return rc;
    if (!owners.admins.empty())
        if (const AdmRc rc = admFind(cmd, adminDirectory, admNames(owners.admins), ADM_ADMIN_NOT_DEFINED, admins))
            return rc;
    owners.nodes = nodes;
    owners.admins = admins;
    return RC_OK;
}

// Sets the days until the node's password expires. Without `days`, the node uses the server's setting.
static AdmAnswer changeNode(AdmChange& change, const std::string& name, std::optional<std::uint32_t> days, int& changed)
{
    Node node;
    if (const AdmAnswer answer = admLockNode(change, name, node)) return answer == admNoNode ? admOk : answer;
    if (node.passwordDays == days) return admOk;
    node.passwordDays = days;
    changed++;
    return admUpdateNode(change, node, &Node::passwordDays);
}

static AdmAnswer changeAdmin(AdmChange& change, const std::string& name, std::optional<std::uint32_t> days,
                             int& changed)
{
    Administrator admin;
    if (const AdmAnswer answer = admLockAdmin(change, name, admin)) return answer == admNoAdmin ? admOk : answer;
    if (adminDirectory.find(name)->passwordDays == days) return admOk;
    changed++;
    return admSetAdminDays(change, name, days);
}

static AdmRc changeOwners(const AdmCmdDesc& cmd, AdmChange& change, Owners& owners, std::optional<std::uint32_t> days)
{
    for (const std::string& name : owners.nodes)
        if (const AdmAnswer answer = changeNode(change, name, days, owners.nodesChanged)) return admReply(cmd, answer);
    for (const std::string& name : owners.admins)
        if (const AdmAnswer answer = changeAdmin(change, name, days, owners.adminsChanged))
            return admReply(cmd, answer);
    return RC_OK;
}

static AdmRc setForEverybody(const AdmCmdDesc& cmd, std::uint16_t days)
{
    return admChange(cmd, [&](AdmChange& change) {
        ServerSettings settings;
        if (const AdmAnswer answer = admGetSettingsForChange(change, settings)) return admReply(cmd, answer);
        settings.passwordDays = days;
        change.tell(ADM_SETTING_CHANGED, "PASSEXP",
                    days ? std::to_string(days) + " days, and older passwords are expired at once" : "0 (never)");
        return admReply(cmd, admChangeSettings(change, settings));
    });
}

static AdmRc setPassExp(AdmCmdDesc& cmd)
{
    Owners owners;
    std::uint16_t days = 0;
    if (const AdmRc rc = admOperands(cmd, 1, {aNumber(days, 0, 9999)},
                                     {{"NODE", aPatternList(owners.nodes)}, {"ADMIN", aPatternList(owners.admins)}}))
        return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    if (owners.nodes.empty() && owners.admins.empty()) return setForEverybody(cmd, days);
    if (const AdmRc rc = findOwners(cmd, owners)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = changeOwners(cmd, change, owners, days)) return rc;
        change.tell(ADM_PASSEXP_SET, owners.nodes.size(), owners.admins.size(), days);
        return RC_OK;
    });
}

static AdmRc resetPassExp(AdmCmdDesc& cmd)
{
    Owners owners;
    if (const AdmRc rc =
            admOperands(cmd, 0, {}, {{"NODE", aPatternList(owners.nodes)}, {"ADMIN", aPatternList(owners.admins)}}))
        return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    const bool everybody = owners.nodes.empty() && owners.admins.empty();
    if (everybody) owners.admins = {"*"};
    if (const AdmRc rc = findOwners(cmd, owners)) return rc;
    if (everybody)
        admForEach(nodeDirectory, admNames("*"), [&owners](const Node& node) {
            if (node.passwordDays) owners.nodes.push_back(node.name);
            return true;
        });
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = changeOwners(cmd, change, owners, std::nullopt)) return rc;
        change.tell(ADM_PASSEXP_RESET, owners.nodesChanged, owners.adminsChanged);
        return RC_OK;
    });
}

static const AdmCommands commands{{"SET PASSEXP", setPassExp}, {"RESET PASSEXP", resetPassExp}};
