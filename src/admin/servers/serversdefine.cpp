// DEFINE, UPDATE and DELETE SERVER.
#include "accounts/lock.h"
#include "accounts/settings.h"
#include "admin/admoperand.h"
#include "admin/servers/servers_private.h"
#include "command/change.h"
#include "command/names.h"
#include "device/pvrclass.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "nas/na.h"
#include "session/signon/outbound.h"

namespace
{
struct ServerOperands {
    std::string name{};
    AdmSecret password{}, nodePassword{};
    bool crossDefine = false, resetsKeys = false;
};
enum class Purpose { defines, updates };
} // namespace

// ---- Operands ------------------------------------------------------------------------------------------------------

// The address must not contain blanks, since it becomes a word of the device configuration file.
static AdmValue address(std::string& to, std::size_t longest)
{
    return [&to, longest](std::string_view text) {
        to = strTrim(text);
        const auto divides = [](unsigned char one) { return one <= ' '; };
        return !to.empty() && to.size() <= longest && std::none_of(to.begin(), to.end(), divides);
    };
}

static AdmRc readOperands(AdmCmdDesc& cmd, Purpose purpose, ServerEntry& server, ServerOperands& given)
{
    constexpr std::uint16_t all = 2; // fixed: stored
    const bool defines = purpose == Purpose::defines;
    std::string ignored; // a server cannot register its own URL: browsers may send a sign-on token there
    return admOperands(
        cmd, 1, {defines ? aName(given.name) : aPattern(given.name)},
        {{"PASSWORD", aText(given.nodePassword.text, SIZE_MAX)},
         {"SERVERPASSWORD", aText(given.password.text, SIZE_MAX)},
         {"DESCRIPTION", aClearable(server.description, 255)},
         {"COMMMETHOD", [](std::string_view text) { return admFits(text, "TCPIP", 3); }},
         {"HLADDRESS", address(server.highAddress, 64)},
         {"LLADDRESS", address(server.lowAddress, 32)},
         {"CROSSDEFINE", aYesNo(given.crossDefine)},
         {"FORCESYNC", aYesNo(given.resetsKeys)},
         {"NODENAME", aName(server.info.nodeName)},
         {"URL", aClearable(cmd.isRegistration ? ignored : server.url, 200)},
         {"DELGRACEPERIOD", aNumber(server.info.graceDays, 0, 9999)},
         {"ALLOWREPLACE", aYesNo(server.info.mayBeReplaced)},
         {"VALIDATEPROTOCOL", aWord<std::uint16_t>(server.validateProtocol, {{"NO", 1, 0}, {"ALL", 1, all}})}});
}

// Checks the authority to define or update a server. A server that registers itself may name no server but itself.
static AdmRc demand(const AdmCmdDesc& cmd, const std::string& name)
{
    if (!cmd.isRegistration) return admDemand(cmd, admAuthSystem);
    const bool isItsOwn = name == cmd.administrator && name != admGetServerName();
    return isItsOwn && admIsObjectName(name, 64) ? RC_OK : admReply(cmd, admNotAuthorized);
}

static AdmRc setPasswords(const AdmCmdDesc& cmd, const ServerOperands& given, ServerEntry& server)
{
    const auto set = [&](const AdmSecret& password, std::string& bytes, auto& row) {
        if (password.text.empty()) return admOk;
        StoredPassword stored;
        const AdmSecret upper{strUpper(password.text)};
        if (const AdmAnswer answer = admEncryptPassword(upper.text, admNameSum(server.name), stored)) return answer;
        bytes = stored.bytes;
        row.cipher = stored.cipher;
        row.passwordDate = localDate();
        row.badPasswords = 0;
        return admOk;
    };
    AdmAnswer answer = set(given.password, server.password, static_cast<ServerConnect&>(server));
    if (!answer) answer = set(given.nodePassword, server.info.nodePassword, server.info);
    // The node there keeps its name when this server gets another one.
    if (!given.nodePassword.text.empty() && server.info.nodeName.empty()) server.info.nodeName = admGetServerName();
    return admReply(cmd, answer);
}

static AdmRc checkPasswords(const AdmCmdDesc& cmd, const ServerOperands& given)
{
    if (const AdmRc rc = admCheckNewPassword(cmd, given.password.text)) return rc;
    return admCheckNewPassword(cmd, given.nodePassword.text);
}

// ---- DEFINE SERVER -------------------------------------------------------------------------------------------------

static AdmRc checkDefinition(const AdmCmdDesc& cmd, const ServerOperands& given, const ServerEntry& server)
{
    const bool hasPassword = !given.password.text.empty(), hasNodePassword = !given.nodePassword.text.empty();
    if (const AdmRc rc = admNeed(cmd, {{hasPassword || (hasNodePassword && !given.crossDefine), "SERVERPASSWORD"},
                                       {hasNodePassword || server.info.nodeName.empty(), "PASSWORD"},
                                       {!server.highAddress.empty(), "HLADDRESS"},
                                       {!server.lowAddress.empty(), "LLADDRESS"}}))
        return rc;
    return checkPasswords(cmd, given);
}

static AdmRc checkCrossDefinition(const AdmCmdDesc& cmd, const ServerSettings& own, const ServerEntry& server)
{
    if (own.highAddress.empty() || own.serverPassword.empty()) return admTell(cmd, RC_SYNTAX, ADM_SERVER_NO_CROSS);
    if (server.highAddress != own.highAddress || server.lowAddress != own.port()) return RC_OK;
    return admTell(cmd, RC_SYNTAX, ADM_SERVER_CIRCULAR_CROSS);
}

// Returns the command that defines this server on another one.
static std::string ownDefinition(const ServerSettings& own, const std::string& nodePassword)
{
    std::string command = "DEFINE SER " + own.serverName + " HLA=" + own.highAddress + " LLA=" + own.port();
    if (!nodePassword.empty()) command += " PA=" + nodePassword;
    command += " SERVERPA=" + own.serverPassword + " COMM=TCPIP";
    return own.url.empty() ? command : command + " URL=" + own.url;
}

// Runs the command on a server that does not know this one yet.
static int registerOn(const ServerDefinition& server, const std::string& command, OutStreamDesc* out)
{
    ServerSession there;
    const ServRc rc = smServOpenSession({.server = server.name,
                                         .mode = OpenMode::registration,
                                         .password = server.password,
                                         .highAddress = server.highAddress,
                                         .lowAddress = server.lowAddress,
                                         .out = out},
                                        there);
    return rc ? int{RC_ERROR} : smSendRegServ(*there, command);
}

// Makes the new server define this server, too.
static AdmRc crossDefine(const AdmCmdDesc& cmd, const ServerOperands& given, const ServerEntry& server)
{
    const ServerSettings own = admGetSettings();
    if (const AdmRc rc = checkCrossDefinition(cmd, own, server)) return rc;
    const ServerDefinition there{.name = server.name,
                                 .highAddress = server.highAddress,
                                 .lowAddress = server.lowAddress,
                                 .password = strUpper(given.password.text)};
    const AdmSecret command{ownDefinition(own, there.password)};
    const int rc = registerOn(there, command.text, cmd.out);
    if (rc == RC_OK) return RC_OK;
    if (rc == RC_EXISTS) outTextf(cmd.out, ADM_VVOLS_NODE_ALREADY_DEFINED, cmd.name, own.serverName);
    return admTell(cmd, RC_NOTXN, ADM_SERVER_CROSS_FAIL, server.name);
}

static AdmRc insert(const AdmCmdDesc& cmd, TmTxnDesc* txn, ServerEntry& server)
{
    if (const AdmAnswer answer = admGetNextServerId(server.info.id)) return admReply(cmd, answer);
    TbRc rc = serverConnects.insert(txn, server);
    if (!rc) rc = serverInfos.insert(txn, server.info);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc defineServer(AdmCmdDesc& cmd)
{
    ServerOperands given;
    ServerEntry server;
    if (const AdmRc rc = readOperands(cmd, Purpose::defines, server, given)) return rc;
    if (const AdmRc rc = demand(cmd, given.name)) return rc;
    if (const AdmRc rc = checkDefinition(cmd, given, server)) return rc;
    server.name = server.info.name = given.name;
    server.method = "TCPIP";
    server.definedBy = cmd.administrator;
    server.defined = localDate();
    server.info.lastAccess = server.defined;
    if (const AdmRc rc = setPasswords(cmd, given, server)) return rc;

    return admChange(cmd, [&](AdmChange& change) {
        AdmRc rc = admLockServerNames(cmd, change, {server.name});
        if (!rc) rc = admDemandFreeServerName(cmd, change, server.name);
        if (!rc) rc = insert(cmd, change, server);
        if (!rc && given.crossDefine) rc = crossDefine(cmd, given, server);
        change.changesDevices();
        if (!rc) change.tell(ADM_VVOLS_SERVER_DEFINED, server.name);
        return rc;
    });
}

// ---- UPDATE SERVER -------------------------------------------------------------------------------------------------

static AdmRc lockServer(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name, ServerEntry& server)
{
    if (const AdmRc rc = admLockServerNames(cmd, txn, {name})) return rc;
    server.name = server.info.name = name;
    TbRc rc = serverConnects.fetch(txn, server);
    if (!rc) rc = serverInfos.fetch(txn, server.info);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_VVOLS_SERVER_NOT_DEFINED, name);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc change(AdmCmdDesc& cmd, AdmChange& change, const std::string& name)
{
    constexpr std::uint8_t bothKeys = 4 | 8; // fixed: stored
    ServerEntry server;
    ServerOperands given;
    if (const AdmRc rc = lockServer(cmd, change, name, server)) return rc;
    if (const AdmRc rc = readOperands(cmd, Purpose::updates, server, given)) return rc;
    if (const AdmRc rc = setPasswords(cmd, given, server)) return rc;
    if (given.resetsKeys) server.info.resets |= bothKeys;
    admSign(server, cmd.administrator);

    TbRc rc = serverConnects.remove(change, server);
    if (!rc) rc = serverConnects.insert(change, server);
    if (!rc) rc = serverInfos.remove(change, server.info);
    if (!rc) rc = serverInfos.insert(change, server.info);
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    change.changesDevices();
    change.tell(ADM_VVOLS_SERVER_UPDATED, name);
    return RC_OK;
}

static AdmRc refuseGroup(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name, AdmRc otherwise)
{
    ServerNameKind kind;
    if (const TbRc rc = admKindOfServerName(txn, name, kind)) return admReply(cmd, admAnswerOfTable(rc));
    return kind == ServerNameKind::group ? admRefuse(cmd, otherwise, ADM_SERVER_WRONG_NAME_SPECIFIED, name) : RC_OK;
}

static AdmRc updateServer(AdmCmdDesc& cmd)
{
    ServerOperands given;
    ServerEntry probe;
    if (const AdmRc rc = readOperands(cmd, Purpose::updates, probe, given)) return rc;
    if (const AdmRc rc = demand(cmd, given.name)) return rc;
    if (const AdmRc rc = checkPasswords(cmd, given)) return rc;
    if (!cmd.tokens.back().isKeyword) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);

    return admChange(cmd, [&](AdmChange& all) {
        std::vector<std::string> names;
        if (const AdmRc rc = refuseGroup(cmd, all, given.name, RC_NOTFOUND)) return rc;
        if (const AdmRc rc = admFind(cmd, serverDirectory, admNames(given.name), ADM_VVOLS_SERVER_NOT_DEFINED, names))
            return rc;
        for (const std::string& name : names)
            if (const AdmRc rc = change(cmd, all, name)) return rc;
        return RC_OK;
    });
}

// ---- DELETE SERVER -------------------------------------------------------------------------------------------------

static AdmAnswer findPaths(TmTxnDesc* txn, const std::string& name, bool& hasAny)
{
    std::vector<PathPointer> paths;
    NaRc rc = naLockCatalogue(txn);
    if (!rc) rc = naListPathsFrom({name}, paths);
    hasAny = !paths.empty();
    return rc ? rc == naLockConflict ? admLockConflict : admInternal : admOk;
}

static AdmAnswer findUse(TmTxnDesc* txn, const std::string& name, CcFate& fate)
{
    bool hasPaths = false, keepsVolumes = false;
    for (const DevClassPointer& one : pvrAllDevClasses()) keepsVolumes |= one->server == name;
    if (const AdmAnswer answer = findPaths(txn, name, hasPaths)) return answer;
    if (hasPaths) fate = ccHasPaths;
    if (keepsVolumes || serverDirectory.usesOf(name)) fate = ccInUse;
    if (admGetSettings().eventServer == name) fate = ccEventServer;
    return admOk;
}

// Finds out what a server's definition from the configuration manager replaces. A group of the same name is deleted.
static AdmAnswer findReplaced(TmTxnDesc* txn, const ServerInfo& info, CcDeletion reason, CcFate& fate)
{
    CcFate ofGroup = ccAbsent;
    if (reason == CcDeletion::replacesLocal && fate == ccGone && !info.mayBeReplaced) fate = ccNotReplaceable;
    if (fate != ccAbsent) return admOk;
    if (const AdmAnswer answer = admDeleteServerGroupObj(txn, info.name, CcDeletion::byCommand, ofGroup)) return answer;
    if (ofGroup == ccGone) fate = ccReplacedGroup;
    return admOk;
}

AdmAnswer admDeleteServerObj(TmTxnDesc* txn, const std::string& name, CcDeletion reason, CcFate& fate)
{
    ServerInfo info{name};
    if (const AdmAnswer answer = admLock(txn, LockType::server, name)) return answer;
    TbRc rc = serverInfos.fetch(txn, info);
    if (rc && rc != tbNotFound) return admAnswerOfTable(rc);
    fate = rc ? ccAbsent : ccGone;
    if (admReplaces(reason)) return findReplaced(txn, info, reason, fate);
    if (fate == ccAbsent) return admOk;
    if (const AdmAnswer answer = findUse(txn, name, fate); answer || fate) return answer;
    rc = admLeaveServerGroups(txn, name);
    if (!rc) rc = serverConnects.remove(txn, {name});
    return admAnswerOfTable(rc ? rc : serverInfos.remove(txn, info));
}

static AdmRc deleteServer(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        CcFate fate = ccGone;
        if (const AdmRc rc = refuseGroup(cmd, change, name, RC_ERROR)) return rc;
        if (const AdmRc rc = admLockServerNames(cmd, change, {name})) return rc;
        if (const AdmAnswer answer = admDeleteServerObj(change, name, CcDeletion::byCommand, fate))
            return admReply(cmd, answer);
        change.changesDevices();
        change.tell(ADM_VVOLS_SERVER_DELETED, name);
        return admReply(cmd, fate,
                        {{ccAbsent, ADM_VVOLS_SERVER_NOT_DEFINED, RC_NOTFOUND},
                         {ccEventServer, ADM_VVOLS_DELETE_NOT_ALLOWED, RC_ISREFERENCED},
                         {ccInUse, ADM_VVOLS_SERVER_IN_USE, RC_INUSE},
                         {ccHasPaths, ADM_FILEPATH_SERVER_IN_USE, RC_INUSE}},
                        name);
    });
}

static const AdmCommands commands{
    {"DEFINE SERVER", defineServer}, {"UPDATE SERVER", updateServer}, {"DELETE SERVER", deleteServer}};
