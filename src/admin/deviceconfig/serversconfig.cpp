// Servers in the device configuration files, with encrypted passwords.
#include "admin/deviceconfig/serversconfig.h"

#include "accounts/settings.h"
#include "admin/deviceconfig/devconfig.h"
#include "admin/servers/servers_private.h"
#include "command/change.h"
#include "kernel/optionfile.h"
#include "kernel/secretoptions.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "output/console.h"
#include "platform/crypto.h"
#include "platform/file.h"

// ---- Lines ---------------------------------------------------------------------------------------------------------

// Quotes a word that would be misread.
static std::string asWord(const std::string& text)
{
    const bool isPlain = text.find_first_of("\"' =/\\") == text.npos && !text.ends_with("-");
    return isPlain ? text : pkQuote(text);
}

std::vector<std::string> admKeyConfigLines()
{
    std::vector<std::string> lines;
    for (const std::string& key : secretOptions.passwordKeys.get())
        lines.push_back(std::string(optKeyStatement) + asWord(key) + "\n");
    return lines;
}

static std::string definitionOf(const ServerDefinition& server)
{
    std::string line = "DEFINE SERVER " + server.name + " COMMMETHOD=TCPIP HLADDRESS=" + asWord(server.highAddress) +
                       " LLADDRESS=" + asWord(server.lowAddress);
    if (!server.nodePassword.empty()) {
        line += " NODENAME=" + (server.nodeName.empty() ? admGetServerName() : server.nodeName);
        line += " PASSWORD=" + admFilePassword(server.nodePassword, server.name);
    }
    if (!server.password.empty()) line += " SERVERPASSWORD=" + admFilePassword(server.password, server.name);
    if (!server.key.empty()) line += " SERVERKEY=" + admFilePassword(server.key, server.name);
    return line + "\n";
}

std::string admServerConfigLines()
{
    std::string lines;
    for (const auto& entry : serverDirectory.all()) {
        ServerDefinition server;
        if (admLookupServer(entry->name, server) != admOk) {
            outMsgf(ADM_VVOLS_DEVCONFIG_WRITE_SKIP, entry->name);
            continue;
        }
        admReleaseServer(entry->name);
        lines += definitionOf(server);
        for (std::string* const password : {&server.password, &server.nodePassword})
            wipeMemory(std::as_writable_bytes(std::span(*password)));
    }
    const ServerSettings own = admGetSettings();
    lines += "SET SERVERNAME " + asWord(own.serverName) + "\n";
    if (!own.serverPassword.empty())
        lines += "SET SERVERPASSWORD " + admFilePassword(own.serverPassword, own.serverName) + "\n";
    return lines;
}

// ---- Reading lines -------------------------------------------------------------------------------------------------

static AdmAnswer takePassword(const std::string& text, ServerEntry& server, std::string& bytes, std::uint8_t& cipher)
{
    AdmSecret password;
    StoredPassword stored;
    if (text.empty()) return admOk;
    if (const AdmAnswer answer = admReadFilePassword(text, server.name, password.text)) return answer;
    if (const AdmAnswer answer = admEncryptPassword(password.text, admNameSum(server.name), stored)) return answer;
    bytes = stored.bytes;
    cipher = stored.cipher;
    return admOk;
}

AdmRc admDefineServerFromConfig(AdmCmdDesc& cmd)
{
    const auto server = std::make_shared<ServerEntry>();
    std::string method, password, nodePassword, key;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(server->name)},
                                     {{"COMMMETHOD", aText(method, SIZE_MAX)},
                                      {"HLADDRESS", aText(server->highAddress, 64)},
                                      {"LLADDRESS", aText(server->lowAddress, 32)},
                                      {"NODENAME", aName(server->info.nodeName)},
                                      {"PASSWORD", aText(nodePassword, SIZE_MAX)},
                                      {"SERVERPASSWORD", aText(password, SIZE_MAX)},
                                      {"SERVERKEY", aText(key, SIZE_MAX)}}))
        return rc;
    if (const AdmRc rc =
            admNeed(cmd, {{!server->highAddress.empty(), "HLADDRESS"}, {!server->lowAddress.empty(), "LLADDRESS"}}))
        return rc;
    AdmAnswer answer = takePassword(password, *server, server->password, server->cipher);
    if (!answer) answer = takePassword(nodePassword, *server, server->info.nodePassword, server->info.cipher);
    if (!answer && !key.empty()) answer = admReadFilePassword(key, server->name, server->key);
    if (answer) return admReply(cmd, answer);
    for (const auto& other : serverDirectory.all()) server->id = std::max(server->id, other->id);
    server->id++;
    server->info.resets = resetNodeKey; // the next sign-on to that server makes a new key
    if (server->key.empty()) server->info.resets |= resetServerKey;
    serverDirectory.publish(server->name, server);
    return RC_OK;
}

// ---- SETSTORAGESERVER ----------------------------------------------------------------------------------------------

// Adds the name of the agent's server to the options file.
static int nameServer(const std::string& name)
{
    const std::string path = optFileName();
    std::string text;
    int error = fileReadAll(path, text);
    if (!error) error = fileReplace(path, text + "\nSERVERNAME " + name + "\n");
    if (error)
        outMsgf(ADM_OPT_FILE_ERROR, "SETSTORAGESERVER", path);
    else
        outMsgf(ADM_OPT_CHANGED, "SERVERNAME");
    return error ? admInternal : admOk;
}

static int writeDefinition(const StorageServer& definition) // 0, or an error that has been reported
{
    const ServerDefinition& server = definition.server;
    const std::string lines = "SET STANAME " + asWord(definition.agent) + "\nSET STAPASSWORD " +
                              admFilePassword(definition.agentPassword, definition.agent) + "\nSET STAHLADDRESS " +
                              asWord(definition.agentAddress) + "\n" + definitionOf(server);
    return ssAddToDevConfig(lines) == DevConfigRc::written ? nameServer(server.name) : int{admInternal};
}

static AdmRc takeSecret(const AdmCmdDesc& cmd, const std::string& keyword, std::string& secret)
{
    const bool isThere = !secret.empty() || outConsoleGetSecret(keyword + ": ", secret);
    if (!isThere || secret.empty()) return admTell(cmd, RC_SYNTAX, ADM_MISSING_VALUE, keyword);
    secret = strUpper(secret);
    return admIsObjectName(secret, 64) ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, keyword);
}

static AdmRc readStorageServer(AdmCmdDesc& cmd, StorageServer& to)
{
    ServerDefinition& server = to.server;
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"MYNAME", aName(to.agent)},
                                      {"MYPASSWORD", aText(to.agentPassword, SIZE_MAX)},
                                      {"MYHLADDRESS", aText(to.agentAddress, 64)},
                                      {"SERVERNAME", aName(server.name)},
                                      {"HLADDRESS", aText(server.highAddress, 64)},
                                      {"LLADDRESS", aName(server.lowAddress, 32)},
                                      {"SERVERPASSWORD", aText(server.password, SIZE_MAX)}}))
        return rc;
    const std::pair<const char*, const std::string&> all[] = {{"MYNAME", to.agent},
                                                              {"MYHLADDRESS", to.agentAddress},
                                                              {"SERVERNAME", server.name},
                                                              {"HLADDRESS", server.highAddress},
                                                              {"LLADDRESS", server.lowAddress}};
    AdmRc rc = RC_OK;
    for (const auto& [keyword, value] : all) {
        if (!value.empty()) continue;
        outTextf(cmd.out, ADM_MISSING_VALUE, keyword);
        rc = RC_SYNTAX;
    }
    if (!rc) rc = takeSecret(cmd, "MYPASSWORD", to.agentPassword);
    return rc ? rc : takeSecret(cmd, "SERVERPASSWORD", server.password);
}

int admSetStorageServerCmd(AdmCmdDesc& cmd)
{
    StorageServer definition;
    if (readStorageServer(cmd, definition) != RC_OK) return 1;
    const int rc = writeDefinition(definition);
    outMsgf(rc ? SETSTORSERV_ERROR : SETSTORSERV_DONE);
    return rc ? 1 : 0;
}
