// REGISTER and UPDATE NODE.
#include "accounts/email.h"
#include "admin/admoperand.h"
#include "admin/nodes/emailoperand.h"
#include "admin/policy/archives.h"
#include "admin/policy/policychecks.h"
#include "command/change.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/policy.h"
#include "messages/session.h"
#include "schedule/csplan.h"

namespace
{
struct NodeOperands { // operands that are not simply a field of the row
    std::string name{};
    AdmSecret password{};
    std::optional<std::string> domain{}, emailText{}, userId{};
    std::vector<std::string> emails{};
};
} // namespace

// ---- Operands ------------------------------------------------------------------------------------------------------

static AdmValue txnGroupMax(std::uint32_t& to) // 0: the server's value
{
    constexpr std::uint64_t least = 4, most = 65000;
    return [&to](std::string_view text) { return aNumber(to, 0, most)(text) && (to == 0 || to >= least); };
}

static AdmValue optionSetName(std::string& to)
{
    return [&to](std::string_view text) {
        to = strUpper(text);
        return to.empty() || admIsObjectName(to, 64);
    };
}

static AdmRc checkOperands(const AdmCmdDesc& cmd, NodeOperands& given)
{
    given.name = strUpper(given.name);
    if (given.domain) given.domain = strUpper(*given.domain);
    if (given.userId) given.userId = strUpper(*given.userId);
    if (given.domain && !admIsObjectName(*given.domain, 30))
        return admRefuse(cmd, RC_SYNTAX, PM_INV_DOMAIN_NAME, *given.domain);
    if (const AdmRc rc = admCheckNewPassword(cmd, given.password.text)) return rc;
    return admParseEmails(cmd, given.emailText.value_or(""), given.emails);
}

static AdmRc readOperands(AdmCmdDesc& cmd, Node& node, NodeOperands& given)
{
    const auto path = [](std::uint8_t& to) {
        return aWord<std::uint8_t>(to, {{"ANY", 1, 0}, {"LAN", 3, 1}, {"LANFREE", 4, 2}});
    };
    if (const AdmRc rc = admOneWordAtMost(cmd)) return rc;
    const AdmRc rc = admOperands(
        cmd, 1, {aText(given.name, SIZE_MAX), aText(given.password.text, SIZE_MAX)},
        {{"DOMAIN", aText(given.domain, SIZE_MAX)},
         {"CONTACT", aClearable(node.contact, 255)},
         {"COMPRESSION", aWord<std::uint8_t>(node.compression, {{"NO", 1, 1}, {"YES", 1, 2}, {"CLIENT", 1, 0}})},
         {"ARCHDELETE", aYesNo(node.mayDeleteArchives)},
         {"BACKDELETE", aYesNo(node.mayDeleteBackups)},
         {"URL", aClearable(node.url, 200)},
         {"CLOPTSET", optionSetName(node.optionSet)},
         {"FILEAGGR", aYesNo(node.aggregates)},
         {"PASSEXP", aNumber(node.passwordDays, 0, 9999)},
         {"TYPE", aWord<NodeType>(
                      node.type,
                      {{"CLIENT", 1, NodeType::client}, {"SERVER", 1, NodeType::server}, {"NAS", 1, NodeType::nas}})},
         {"AUTOFSRENAME", aWord<std::uint8_t>(node.autoFsRename, {{"NO", 1, 0}, {"YES", 1, 1}, {"CLIENT", 1, 2}})},
         {"VALIDATEPROTOCOL",
          aWord<std::uint8_t>(node.validateProtocol, {{"NO", 1, 0}, {"DATAONLY", 1, 1}, {"ALL", 1, 2}})},
         {"TXNGROUPMAX", txnGroupMax(node.txnGroupMax)},
         {"DATAWRITEPATH", path(node.writePath)},
         {"DATAREADPATH", path(node.readPath)},
         {"SESSIONINIT",
          aWord<bool>(node.sessionsByServerOnly, {{"CLIENTORSERVER", 1, false}, {"SERVERONLY", 1, true}})},
         {"HLADDRESS", aClearable(node.highAddress, 64)},
         {"LLADDRESS", aClearable(node.lowAddress, 32)},
         {"KEEPMP", aYesNo(node.keepsMountPoint)},
         {"MAXNUMMP", aNumber(node.maxMountPoints, 0, 999)},
         {"EMAILADDRESS", aText(given.emailText, SIZE_MAX)},
         {"USERID", aText(given.userId, 64)}});
    return rc ? rc : checkOperands(cmd, given);
}

static AdmRc checkNode(const AdmCmdDesc& cmd, const Node& node)
{
    if (node.sessionsByServerOnly && (node.highAddress.empty() || node.lowAddress.empty()))
        return admRefuse(cmd, RC_SYNTAX, ADM_SERVER_ONLY_NEEDS_ADDRESS, node.name);
    if (node.type != NodeType::client && !node.aggregates)
        return admRefuse(cmd, RC_SYNTAX, ADM_FILEAGGR_CLIENT_ONLY, node.name);
    return RC_OK;
}

// ---- Common steps --------------------------------------------------------------------------------------------------

static AdmRc explain(const AdmCmdDesc& cmd, AdmAnswer answer, const Node& node)
{
    if (answer == admNoDomain) return admRefuse(cmd, RC_SYNTAX, PM_DOMAIN_NOT_DEFINED, node.domain);
    if (answer == admNoPolicySet) return admRefuse(cmd, RC_SYNTAX, ADM_DOMAIN_NOT_ACTIVATED, node.domain);
    return admReply(cmd, answer,
                    {{admBadName, ADM_INV_NODE_NAME, RC_SYNTAX},
                     {admNodeExists, ADM_NODE_NAME_TAKEN, RC_EXISTS},
                     {admNoNode, ADM_NODE_NOT_DEFINED, RC_NOTFOUND}},
                    node.name);
}

// Warns if the node's option set is missing.
static AdmRc lookForOptionSet(const AdmCmdDesc& cmd, AdmChange& change, const Node& node)
{
    if (node.optionSet.empty()) return RC_OK;
    OptionSet set{node.optionSet};
    const TbRc rc = optionSets.fetch(change, set);
    if (rc == tbNotFound) change.tell(ADM_NODE_OPTSET_UNKNOWN, node.name, node.optionSet);
    return rc == tbNotFound ? RC_OK : admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc setEmails(const AdmCmdDesc& cmd, AdmChange& change, const Node& node, const NodeOperands& given)
{
    return given.emailText ? admReply(cmd, admSetEmailAddrs(change, nodeEmails, node.id, given.emails)) : RC_OK;
}

// ---- REGISTER NODE -------------------------------------------------------------------------------------------------

// Registers an administrator as the node's owner, if one is wanted.
static AdmRc registerOwner(const AdmCmdDesc& cmd, AdmChange& change, const Node& node, const NodeOperands& given)
{
    const bool isWanted =
        given.userId ? *given.userId != "NONE" : node.type == NodeType::client && !given.password.text.empty();
    if (!isWanted) return RC_OK;
    const std::string name = given.userId.value_or(node.name);
    AdminRegistration owner{
        .name = name, .password = given.password.text, .contact = node.contact, .by = cmd.administrator};
    owner.ownedNode = node.name;
    const AdmAnswer answer = admRegisterAdmin(change, owner);
    admWipe(owner.password);
    if (answer == admAdminExists) return RC_OK;
    if (answer == admBadName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ADMIN_NAME, name);
    if (!answer) change.tell(ADM_NODE_USERID_DEFINED, name, node.name);
    return admReply(cmd, answer);
}

static AdmRc registerNode(AdmCmdDesc& cmd)
{
    Node node;
    NodeOperands given;
    if (const AdmRc rc = readOperands(cmd, node, given)) return rc;
    node.name = given.name;
    node.registeredBy = cmd.administrator;
    if (given.domain) node.domain = *given.domain;
    if (const AdmRc rc = checkNode(cmd, node)) return rc;
    if (const AdmRc rc = admDemandNode(cmd, node)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = explain(cmd, admAddNode(change, node, given.password.text), node)) return rc;
        change.tell(ADM_NODE_REGISTERED, node.name, node.domain);
        if (given.password.text.empty()) change.tell(ADM_NO_PASSWORD, node.name);
        if (const AdmRc rc = lookForOptionSet(cmd, change, node)) return rc;
        if (const AdmRc rc = setEmails(cmd, change, node, given)) return rc;
        return registerOwner(cmd, change, node, given);
    });
}

// ---- UPDATE NODE ---------------------------------------------------------------------------------------------------

// Whether the command only changes what the node's owner may change.
static bool isForOwners(const AdmCmdDesc& cmd)
{
    return std::all_of(cmd.tokens.begin() + 2, cmd.tokens.end(), [&cmd](const AdmToken& token) {
        return !token.isKeyword || admIsKeyword(cmd, token, "CONTACT") || admIsKeyword(cmd, token, "URL") ||
               admIsKeyword(cmd, token, "EMAILADDRESS");
    });
}

static AdmRc demandUpdate(const AdmCmdDesc& cmd, const Node& node)
{
    if (isForOwners(cmd) && admAuthOwner(cmd.administrator, node.name) == admOk) return RC_OK;
    return admDemandNode(cmd, node);
}

// Warns once for each domain that nodes leave: these are in `left`.
static AdmRc changeDomain(const AdmCmdDesc& cmd, AdmChange& change, Node& node, const std::string& domain,
                          std::set<std::string>& left)
{
    if (node.domain == domain) return RC_OK;
    if (const AdmRc rc = admDemandPolicy(cmd, domain)) return rc;
    if (const AdmRc rc = admDemandNoArchives(cmd, change, node.id)) return rc; // the archives' policy would change
    std::string schedules;
    if (const TbRc rc = csFindOfNode(change, node.id, node.domain, schedules))
        return admReply(cmd, admAnswerOfTable(rc));
    if (!schedules.empty()) change.tell(ADM_NODE_LEFT_SCHEDULES, node.name, node.domain, schedules);
    const auto [from, isFirst] = left.insert(node.domain);
    if (const AdmRc rc = explain(cmd, admPutDomain(change, node, domain), node)) return rc;
    return isFirst ? pmTellLostRules(cmd, change, *from, domain) : RC_OK;
}

static AdmRc updateOne(AdmCmdDesc& cmd, AdmChange& change, const std::string& name, std::set<std::string>& left)
{
    Node node;
    NodeOperands given;
    if (const AdmAnswer answer = admLockNode(change, name, node)) return explain(cmd, answer, node);
    if (const AdmRc rc = demandUpdate(cmd, node)) return rc;
    const std::string optionSet = node.optionSet;
    if (const AdmRc rc = readOperands(cmd, node, given)) return rc;
    if (const AdmRc rc = checkNode(cmd, node)) return rc;
    if (given.domain)
        if (const AdmRc rc = changeDomain(cmd, change, node, *given.domain, left)) return rc;
    if (!given.password.text.empty())
        if (const AdmRc rc = admReply(cmd, admChangePassword(change, node, given.password.text))) return rc;
    if (const AdmRc rc = setEmails(cmd, change, node, given)) return rc;
    if (const AdmRc rc = admReply(cmd, admReplaceNode(change, node))) return rc;
    change.tell(ADM_NODE_UPDATED, name);
    return node.optionSet == optionSet ? RC_OK : lookForOptionSet(cmd, change, node);
}

static AdmRc updateNode(AdmCmdDesc& cmd)
{
    Node any;
    NodeOperands given;
    if (const AdmRc rc = readOperands(cmd, any, given)) return rc;
    if (cmd.tokens.size() < 4) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    const AdmNames wanted = admNames(given.name);
    if (!wanted.patterns.empty() && !given.password.text.empty())
        return admRefuse(cmd, RC_SYNTAX, ADM_PASSWORD_FOR_MANY);
    std::vector<std::string> names;
    if (const AdmRc rc = admFind(cmd, nodeDirectory, wanted, ADM_NODE_NOT_DEFINED, names)) return rc;
    std::set<std::string> left;
    return admChange(cmd, [&](AdmChange& change) {
        for (const std::string& name : names)
            if (const AdmRc rc = updateOne(cmd, change, name, left)) return rc;
        return RC_OK;
    });
}

static const AdmCommands commands{{"REGISTER NODE", registerNode}, {"UPDATE NODE", updateNode}};
