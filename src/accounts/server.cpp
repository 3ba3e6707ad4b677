// Definitions of other servers.
#include "accounts/server.h"

#include <map>

#include "accounts/accounts.h"
#include "accounts/accounts_private.h"
#include "accounts/lock.h"
#include "db/db.h"
#include "kernel/convert.h"
#include "kernel/options.h"
#include "kernel/secretoptions.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "platform/mutex.h"

// ---- Keys of a storage agent ---------------------------------------------------------------------------------------

// A storage agent reads the definitions of other servers from its own server, but not their keys. The agent agrees on a
// separate key with each of these servers.
static PkMutex agentKeysMutex("keys of agents");
static std::map<std::string, std::string, std::less<>> agentKeys GUARDED_BY(agentKeysMutex);

static bool hasAgentKey(std::string_view server) { return isStorageAgent() && server != options.agentServerName.get(); }

// ---- Looking up ----------------------------------------------------------------------------------------------------

void admReadServerKeys(ServerDefinition& definition)
{
    if (const auto server = serverDirectory.find(definition.name)) {
        definition.key = server->key;
        definition.nodeKey = server->info.nodeKey;
        definition.keyReset = (server->info.resets & resetServerKey) != 0;
        definition.nodeKeyReset = (server->info.resets & resetNodeKey) != 0;
    }
    if (!hasAgentKey(definition.name)) return;
    const Locked lock(agentKeysMutex);
    definition.key = agentKeys[definition.name];
    definition.keyReset = definition.key.empty();
}

static void describe(const ServerEntry& server, ServerDefinition& definition)
{
    definition.name = server.name;
    definition.method = server.method;
    definition.highAddress = server.highAddress;
    definition.lowAddress = server.lowAddress;
    definition.nodeName = server.info.nodeName;
    definition.graceDays = server.info.graceDays.value_or(ServerDefinition().graceDays);
    definition.isLocked = server.info.isLocked;
    definition.definedBy = server.definedBy;
    definition.description = server.description;
    definition.url = server.url;
}

AdmAnswer admLookupServer(std::string_view name, ServerDefinition& definition)
{
    const auto server = serverDirectory.find(name);
    if (!server || server->highAddress.empty() || server->lowAddress.empty()) return admNoServer;
    if (server->info.isLocked) return admNodeLocked;
    const std::uint32_t seed = admNameSum(name);
    if (const AdmAnswer answer = admDecryptPassword({server->password, server->cipher}, seed, definition.password))
        return answer;
    const StoredPassword nodePassword{server->info.nodePassword, server->info.cipher};
    if (const AdmAnswer answer = admDecryptPassword(nodePassword, seed, definition.nodePassword)) return answer;
    describe(*server, definition);
    admReadServerKeys(definition);
    serverDirectory.addUse(name);
    return admOk;
}

void admReleaseServer(std::string_view name) { serverDirectory.endUse(name); }

// ---- Defining ------------------------------------------------------------------------------------------------------

// Locks a server's name and reads its rows.
static AdmAnswer lockServer(TmTxnDesc* txn, std::string_view name, ServerConnect& connect, ServerInfo& info)
{
    if (const AdmAnswer answer = admLock(txn, LockType::server, name)) return answer;
    connect.name = info.name = name;
    TbRc rc = serverConnects.fetch(txn, connect);
    if (!rc) rc = serverInfos.fetch(txn, info);
    return rc == tbNotFound ? admNoServer : admAnswerOfTable(rc);
}

static AdmAnswer setPasswords(const ServerDefinition& definition, ServerConnect& connect, ServerInfo& info)
{
    StoredPassword server, node;
    const std::uint32_t seed = admNameSum(connect.name);
    if (const AdmAnswer answer = admNewPassword(definition.password, seed, server)) return answer;
    if (const AdmAnswer answer = admNewPassword(definition.nodePassword, seed, node)) return answer;
    connect.password = server.bytes;
    connect.cipher = server.cipher;
    info.nodePassword = node.bytes;
    info.cipher = node.cipher;
    const auto dateOf = [](const StoredPassword& password) {
        return password.bytes.empty() ? std::nullopt : std::optional(localDate());
    };
    connect.passwordDate = dateOf(server);
    info.passwordDate = dateOf(node);
    connect.badPasswords = info.badPasswords = 0;
    return admOk;
}

static void fill(const ServerDefinition& definition, ServerConnect& connect, ServerInfo& info)
{
    connect.method = admCut(definition.method, 8);
    connect.highAddress = admCut(definition.highAddress, 64);
    connect.lowAddress = admCut(definition.lowAddress, 32);
    connect.definedBy = admCut(definition.definedBy, 64);
    connect.defined = localDate();
    connect.changedBy.clear();
    connect.changed.reset();
    connect.url = admCut(definition.url, 200);
    connect.description = admCut(definition.description, 255);
    connect.key = admCut(definition.key, 64);
    info.nodeName = strUpper(admCut(definition.nodeName, 64));
    info.nodeKey = admCut(definition.nodeKey, 64);
    info.graceDays = definition.graceDays;
    info.resets = static_cast<std::uint8_t>((definition.keyReset ? resetServerKey : 0) |
                                            (definition.nodeKeyReset ? resetNodeKey : 0));
    info.isLocked = definition.isLocked;
    info.mayBeReplaced = 1;
    if (!info.lastAccess) info.lastAccess = connect.defined;
}

AdmAnswer admDefineServer(TmTxnDesc* txn, const ServerDefinition& definition)
{
    const std::string name = strUpper(definition.name);
    if (!admIsName(name)) return admBadName;
    ServerConnect connect;
    ServerInfo info;
    const AdmAnswer missing = lockServer(txn, name, connect, info);
    if (missing && missing != admNoServer) return missing;
    if (const AdmAnswer answer = setPasswords(definition, connect, info)) return answer;
    fill(definition, connect, info);

    TbRc rc = tbOk;
    if (!missing) {
        rc = serverConnects.remove(txn, connect);
        if (!rc) rc = serverInfos.remove(txn, info);
    } else if (const AdmAnswer answer = admGetNextServerId(info.id)) {
        return answer;
    }
    if (!rc) rc = serverConnects.insert(txn, connect);
    if (!rc) rc = serverInfos.insert(txn, info);
    return admAnswerOfTable(rc);
}

// ---- Data of sessions ----------------------------------------------------------------------------------------------

// Reads both rows of a server for a change. `work` writes the rows that it has changed.
template <typename Work> static AdmAnswer changeServer(TmTxnDesc* txn, std::string_view name, Work work)
{
    ServerConnect connect;
    ServerInfo info;
    if (const AdmAnswer answer = lockServer(txn, name, connect, info)) return answer;
    return work(txn, connect, info);
}
template <typename Work> static AdmAnswer changeServer(std::string_view name, Work work)
{
    return admInTxn(HERE, [&](TmTxnDesc* txn) { return changeServer(txn, name, work); });
}

bool admIsAgentsServer(std::string_view name) { return isStorageAgent() && name == options.agentServerName.get(); }

static AdmAnswer countWrongPassword(std::string_view name)
{
    return changeServer(name, [](TmTxnDesc* txn, ServerConnect& connect, ServerInfo&) {
        if (!admCountMistake(connect.badPasswords)) return admOk;
        return admAnswerOfTable(serverConnects.update(txn, connect, &ServerConnect::badPasswords));
    });
}

AdmAnswer admRecordServerSignOn(std::string_view name, const ClientLevel& level, const FunctionMap& map, bool success)
{
    if (isStorageAgent()) return admOk;
    if (!success) return countWrongPassword(name);
    return admNoted(changeServer(name, [&](TmTxnDesc* txn, ServerConnect& connect, ServerInfo& info) {
        connect.badPasswords = 0;
        connect.version = level.version;
        connect.release = level.release;
        connect.level = level.level;
        connect.sublevel = level.sublevel;
        connect.functions.assign(reinterpret_cast<const char*>(map.bytes().data()), FunctionMap::size);
        info.lastAccess = localDate();
        TbRc rc = serverConnects.update(txn, connect, &ServerConnect::badPasswords, &ServerConnect::version,
                                        &ServerConnect::release, &ServerConnect::level, &ServerConnect::sublevel,
                                        &ServerConnect::functions);
        if (!rc) rc = serverInfos.update(txn, info, &ServerInfo::lastAccess);
        return admAnswerOfTable(rc);
    }));
}

void admRecordServerStats(std::string_view name, const ServerSessionStats& stats)
{
    if (isStorageAgent()) return;
    (void)changeServer(name, [&](TmTxnDesc* txn, ServerConnect&, ServerInfo& info) {
        info.lastBytesReceived = stats.bytesReceived;
        info.lastBytesSent = stats.bytesSent;
        info.lastDurationMs = stats.durationMs;
        info.lastIdleMs = stats.idleMs;
        info.lastCommMs = stats.commMs;
        info.lastMediaMs = stats.mediaMs;
        return admAnswerOfTable(serverInfos.update(
            txn, info, &ServerInfo::lastBytesReceived, &ServerInfo::lastBytesSent, &ServerInfo::lastDurationMs,
            &ServerInfo::lastIdleMs, &ServerInfo::lastCommMs, &ServerInfo::lastMediaMs));
    });
}

static void setKey(ServerConnect& connect, ServerInfo& info, std::string_view key, bool ofNode)
{
    (ofNode ? info.nodeKey : connect.key) = admCut(key, 64);
    info.resets &= static_cast<std::uint8_t>(~(ofNode ? resetNodeKey : resetServerKey));
}

static AdmAnswer rememberServerKey(std::string_view name, std::string_view key, bool ofNode)
{
    if (hasAgentKey(name)) {
        const Locked lock(agentKeysMutex);
        agentKeys[std::string(name)] = key;
        return admOk;
    }
    const auto known = serverDirectory.find(name);
    if (!known) return admNoServer;
    const auto server = std::make_shared<ServerEntry>(*known);
    setKey(*server, server->info, key, ofNode);
    serverDirectory.publish(server->name, server);
    return admOk;
}

AdmAnswer admSetServerKey(TmTxnDesc* txn, std::string_view name, std::string_view key, bool ofNode)
{
    if (isStorageAgent()) return rememberServerKey(name, key, ofNode);
    return changeServer(txn, name, [&](TmTxnDesc*, ServerConnect& connect, ServerInfo& info) {
        setKey(connect, info, key, ofNode);
        TbRc rc = serverConnects.update(txn, connect, &ServerConnect::key);
        if (!rc) rc = serverInfos.update(txn, info, &ServerInfo::nodeKey, &ServerInfo::resets);
        return admAnswerOfTable(rc);
    });
}

AdmAnswer admKeepServerKey(std::string_view name, std::string_view key, bool ofNode)
{
    if (isStorageAgent()) return rememberServerKey(name, key, ofNode);
    const DbVitalWork vital;
    return admInTxn(HERE, [&](TmTxnDesc* txn) { return admSetServerKey(txn, name, key, ofNode); });
}

AdmAnswer admSetNodePasswordAt(std::string_view name, std::string_view password)
{
    return changeServer(name, [&](TmTxnDesc* txn, ServerConnect&, ServerInfo& info) {
        StoredPassword stored;
        if (const AdmAnswer answer = admNewPassword(password, admNameSum(name), stored)) return answer;
        if (stored.bytes.empty()) return admBadPassword;
        info.nodePassword = stored.bytes;
        info.cipher = stored.cipher;
        info.passwordDate = localDate();
        info.badPasswords = 0;
        return admAnswerOfTable(serverInfos.update(txn, info, &ServerInfo::nodePassword, &ServerInfo::cipher,
                                                   &ServerInfo::passwordDate, &ServerInfo::badPasswords));
    });
}

// ---- Passwords in files --------------------------------------------------------------------------------------------

// The first character of a password in a file, and the cipher that it stands for.
static constexpr std::pair<char, std::uint8_t> fileMarks[] = {{'\x18', 1}, {'!', 2}, {'#', 4}}; // fixed: stored

std::string admFilePassword(std::string_view password, std::string_view server)
{
    const bool isShared = secretOptions.passwordKeys.get().empty();
    StoredPassword stored;
    if (password.empty() || admEncryptPassword(password, admNameSum(server), stored, isShared) != admOk) return {};
    const auto* const mark = std::find_if(std::begin(fileMarks), std::end(fileMarks),
                                          [&](const auto& one) { return one.second == stored.cipher; });
    return strLower(strToHex(mark->first + stored.bytes));
}

AdmAnswer admReadFilePassword(std::string_view text, std::string_view server, std::string& password)
{
    std::string bytes; // empty unless the text has the digits of whole bytes
    (void)strFromHex(text, bytes);
    for (const auto& [mark, cipher] : fileMarks)
        if (bytes.starts_with(mark)) return admDecryptPassword({bytes.substr(1), cipher}, admNameSum(server), password);
    password = strUpper(text);
    return strIsValidName(password) ? admOk : admBadPassword;
}
