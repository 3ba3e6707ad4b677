// Reads the device configuration files. Messages show the number of a wrong line, not its text: it may have a password.
#include "admin/deviceconfig/devconfig.h"

#include "accounts/settings.h"
#include "admin/deviceconfig/serversconfig.h"
#include "admin/devices/librarycommands.h"
#include "admin/devices/pathconfig.h"
#include "admin/storage/classoperands.h"
#include "command/operands.h"
#include "command/scriptline.h"
#include "kernel/optionfile.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "output/outmsg.h"
#include "platform/file.h"

// ---- This server ---------------------------------------------------------------------------------------------------

static AdmRc setName(AdmCmdDesc& cmd)
{
    ServerIdentity own = admGetIdentity();
    if (const AdmRc rc = admOperands(cmd, 1, {aName(own.serverName)})) return rc;
    admTakeIdentity(own);
    return RC_OK;
}

static AdmRc setPassword(AdmCmdDesc& cmd)
{
    ServerIdentity own = admGetIdentity();
    AdmSecret password;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(password.text, SIZE_MAX)})) return rc;
    if (const AdmAnswer answer = admReadFilePassword(password.text, own.serverName, own.serverPassword))
        return admReply(cmd, answer);
    admTakeIdentity(own);
    return RC_OK;
}

template <std::string ServerIdentity::*field, std::size_t longest> static AdmRc setAddress(AdmCmdDesc& cmd)
{
    ServerIdentity own = admGetIdentity();
    if (const AdmRc rc = admOperands(cmd, 1, {aText(own.*field, longest)})) return rc;
    admTakeIdentity(own);
    return RC_OK;
}

// ---- Device classes ------------------------------------------------------------------------------------------------

// Defines the device class in memory only.
static AdmRc defineClass(AdmCmdDesc& cmd)
{
    ClassOperands operands;
    ClassChanges attributes;
    ClassDefinition one;
    if (const AdmRc rc = admReadClassOperands(cmd, operands)) return rc;
    if (const AdmRc rc = admDescribeNewClass(cmd, operands, attributes)) return rc;
    for (const DevClassPointer& other : pvrAllDevClasses()) one.id = std::max(one.id, other->id);
    one.id++;
    one.name = operands.name;
    attributes.apply(one);
    pvrPutDevClass(ssToDevClass(one));
    return RC_OK;
}

static AdmRc keepKey(AdmCmdDesc&)
{
    admKeepPasswordKeys(); // the statement's key was already read with the options
    return RC_OK;
}

// ---- Statements ----------------------------------------------------------------------------------------------------

namespace
{
struct ConfigStatement {
    const char* object;
    unsigned least; // shortest abbreviation
    AdmRc (*take)(AdmCmdDesc&);
};
} // namespace
static constexpr auto setHighAddress = setAddress<&ServerIdentity::highAddress, 64>;
static constexpr auto setLowAddress = setAddress<&ServerIdentity::lowAddress, 32>;
static constexpr ConfigStatement statements[] = {
    {"DEVCLASS", 3, defineClass},         {"LIBRARY", 4, admDefineLibraryFromConfig},
    {"PATH", 2, admDefinePathFromConfig}, {"DRIVE", 2, admDefineDriveFromConfig},
    {"SERVERNAME", 7, setName},           {"STANAME", 4, setName},
    {"PASSWORDKEY", 9, keepKey},          {"SERVERPASSWORD", 7, setPassword},
    {"STAPASSWORD", 7, setPassword},      {"SERVERHLADDRESS", 7, setHighAddress},
    {"STAHLADDRESS", 7, setHighAddress},  {"SERVERLLADDRESS", 7, setLowAddress},
    {"STALLADDRESS", 7, setLowAddress},   {"SERVER", 4, admDefineServerFromConfig},
};

static const ConfigStatement* findStatement(const std::vector<AdmToken>& tokens)
{
    const std::string verb = strUpper(tokens[0].text);
    if (tokens.size() < 2 || (!strAbbrevMatch(verb, "SET", 3) && !strAbbrevMatch(verb, "DEFINE", 3))) return nullptr;
    const std::string object = strUpper(tokens[1].text);
    for (const ConfigStatement& statement : statements)
        if (strAbbrevMatch(object, statement.object, statement.least)) return &statement;
    return nullptr;
}

bool ssIsDevConfig(std::string_view start)
{
    std::vector<AdmToken> tokens;
    const std::string word(strNextWord(start));
    if (word.starts_with("/*")) return true;
    return pkTokenizeCommand(word + " " + std::string(strNextWord(start)), tokens) == TokenRc::ok && !tokens.empty() &&
           findStatement(tokens);
}

static bool isPassedOver(const ConfigStatement& statement, const AdmCmdDesc& cmd, const std::string& deviceClass)
{
    if (statement.take != defineClass) return false;
    return cmd.tokens.size() < 3 || strUpper(cmd.tokens[2].text) != deviceClass || pvrFindDevClass(deviceClass);
}

// Whether an unreadable line is ignored: it defines a path, or a device class that is not wanted.
static bool isUnneeded(std::string_view text, const std::string& deviceClass)
{
    const std::string verb = strUpper(strNextWord(text)), object = strUpper(strNextWord(text));
    if (!strAbbrevMatch(verb, "DEFINE", 3)) return false;
    return strAbbrevMatch(object, "PATH", 2) ||
           (strAbbrevMatch(object, "DEVCLASS", 3) && strUpper(strNextWord(text)) != deviceClass);
}

static bool take(const ScriptCommand& line, const std::string& file, const std::string& deviceClass)
{
    AdmCmdDesc cmd;
    cmd.text = line.text;
    const TokenRc rc = pkTokenizeCommand(cmd.text, cmd.tokens);
    if (rc != TokenRc::ok && isUnneeded(cmd.text, deviceClass)) return true;
    const bool isReadable = rc == TokenRc::ok && !cmd.tokens.empty();
    const ConfigStatement* const statement = isReadable ? findStatement(cmd.tokens) : nullptr;
    if (statement) cmd.name = strUpper(cmd.tokens[0].text) + " " + statement->object;
    if (statement && (isPassedOver(*statement, cmd, deviceClass) || statement->take(cmd) == RC_OK)) return true;
    if (statement)
        outMsgf(INV_OPTIONS_STMT, cmd.name, file);
    else
        outMsgf(INV_OPTIONS_KEYWORD, file);
    outMsgf(OPTIONS_PRT_LINE, line.line);
    return false;
}

// ---- Files ---------------------------------------------------------------------------------------------------------

static bool readFile(const std::string& file, const std::string& deviceClass)
{
    AdmSecret content;
    if (fileReadAll(psInInstance(file), content.text)) return false;
    ScriptReader reader;
    int number = 0;
    for (std::size_t at = 0; at < content.text.size();) {
        const std::size_t end = std::min(content.text.find('\n', at), content.text.size());
        std::string_view line = std::string_view(content.text).substr(at, end - at);
        if (strUpper(line.substr(0, optKeyStatement.size())) == optKeyStatement) line = optKeyStatement;
        reader.take(++number, line);
        admTakeLibVolumeLine(line);
        at = end + 1;
    }
    for (const ScriptCommand& line : reader.end())
        if (!take(line, file, deviceClass)) return false;
    return true;
}

int ssReadDevConfig(const std::string& deviceClass, bool tells)
{
    const std::vector<std::string> files = options.deviceConfigFiles.get();
    bool isRead = false;
    for (const std::string& file : files)
        if (readFile(file, deviceClass)) {
            isRead = true;
            if (deviceClass.empty() || pvrFindDevClass(deviceClass)) break; // an old file may lack it
        } else if (tells && file != files.back())
            outMsgf(SS_DEVCONFIG_SKIPPED, file);
    if (tells && !isRead) outMsgf(SS_DEVCONFIG_READ_ERROR_ALL);
    return isRead ? 0 : 1;
}
