// Runs command lines.
#include "command/command.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/admin.h"
#include "accounts/serverdate.h"
#include "command/autorefresh.h"
#include "command/change.h"
#include "command/commandtable.h"
#include "command/halt.h"
#include "command/operands.h"
#include "command/queryright.h"
#include "command/txn.h"
#include "kernel/check.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/lanfree.h"
#include "messages/schedule.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "output/streamerror.h"
#include "process/scheduled.h"

static const AdmCommands commands{
    {"HALT", admHalt}, {"HELP", admHelp}, {"COMMIT", admCommit}, {"ROLLBACK", admRollback}};

// ---- Registered commands -------------------------------------------------------------------------------------------

using Handler = AdmRc (*)(AdmCmdDesc&);

static std::map<std::string_view, Handler>& handlers() // changes only before any command runs
{
    static std::map<std::string_view, Handler> all;
    return all;
}

static Handler findHandler(std::string_view name)
{
    const auto found = handlers().find(name);
    return found == handlers().end() ? nullptr : found->second;
}

AdmCommands::AdmCommands(std::initializer_list<AdmCommandRow> rows)
{
    for (const AdmCommandRow& row : rows) KORB_CHECK(handlers().emplace(row.name, row.handler).second, "ADMCMD01");
}

// ---- Finding a command ---------------------------------------------------------------------------------------------

std::span<const AdmCommandInfo> admCatalogue() { return commandTable; }

static std::string nameOf(const AdmCommandInfo& info)
{
    return info.object ? std::string(info.verb) + ' ' + info.object : info.verb;
}

static const AdmCommandInfo* findFullName(std::string_view verb, std::string_view object)
{
    for (const AdmCommandInfo& info : commandTable)
        if (info.object && object == info.object && strAbbrevMatch(verb, info.verb, info.leastVerb)) return &info;
    return nullptr;
}

// Finds the first command that two words in capitals can mean.
static const AdmCommandInfo* findInfo(std::string_view verb, std::string_view object)
{
    if (const AdmCommandInfo* const info = findFullName(verb, object)) return info;
    const auto fits = [&](const AdmCommandInfo& info) {
        return strAbbrevMatch(verb, info.verb, info.leastVerb) &&
               (!info.object || strAbbrevMatch(object, info.object, info.leastObject));
    };
    const auto* const found = std::find_if(std::begin(commandTable), std::end(commandTable), fits);
    return found == std::end(commandTable) ? nullptr : found;
}

std::span<const AdmKeywordInfo> admKeywordsOf(std::string_view command)
{
    const std::string_view verb = strNextWord(command);
    const AdmCommandInfo* const info = findInfo(verb, strNextWord(command));
    return info ? info->keywords : std::span<const AdmKeywordInfo>();
}

std::string admResolveCmdName(std::string_view verb, std::string_view object)
{
    const AdmCommandInfo* const info = findInfo(strUpper(verb), strUpper(object));
    return info && findHandler(nameOf(*info)) ? nameOf(*info) : "";
}

std::string admNameOfLine(std::string_view text)
{
    std::string command(text);
    admTakeServers(command);
    std::vector<AdmToken> tokens;
    if (pkTokenizeCommand(command, tokens) != TokenRc::ok) return "";
    const std::string verb = strUpper(tokens[0].text), object = tokens.size() > 1 ? strUpper(tokens[1].text) : "";
    const AdmCommandInfo* const info = findInfo(verb, object);
    if (info) return info->agentUse == wordOnly ? "" : nameOf(*info);
    const std::string name = verb + ' ' + object;
    return findHandler(name) ? name : "";
}

// ---- Running a command ---------------------------------------------------------------------------------------------

AdmRc admSplitCommand(AdmCmdDesc& cmd)
{
    switch (pkTokenizeCommand(cmd.text, cmd.tokens)) {
    case TokenRc::ok:
        return RC_OK;
    case TokenRc::noClosingQuote:
        outTextf(cmd.out, ADM_MISSING_CLOSING_QUOTE);
        return RC_SYNTAX;
    case TokenRc::missingValue:
        outTextf(cmd.out, ADM_MISSING_VALUE, cmd.tokens.back().text);
        return RC_SYNTAX;
    case TokenRc::missingKeyword:
        if (cmd.tokens.back().text == "=")
            outTextf(cmd.out, ADM_KEYWCHAR_BLANKS);
        else
            outTextf(cmd.out, ADM_ILLEGAL_KEYWCHAR, cmd.tokens.back().text);
        return RC_SYNTAX;
    case TokenRc::tooLong:
        outTextf(cmd.out, CS_TYPE_TOO_LONG, strUpper(cmd.tokens.front().text), admCommandLimit);
        return RC_SYNTAX;
    case TokenRc::tooManyTokens:
        outTextf(cmd.out, ADM_TOO_MANY_ARGS, strUpper(cmd.tokens.front().text));
        return RC_SYNTAX;
    }
    return RC_ERROR;
}

static std::string objectOf(const AdmCmdDesc& cmd) { return cmd.tokens.size() > 1 ? strUpper(cmd.tokens[1].text) : ""; }

namespace
{
struct Command {
    const AdmCommandInfo* info = nullptr;
    Handler handler = nullptr; // null: this server does not support the command
    explicit operator bool() const { return info || handler; }
};
} // namespace

static Command identify(AdmCmdDesc& cmd)
{
    if (!cmd.tokens[0].text.empty() && strUpper(cmd.tokens[0].text) == strUpper(options.haltAlias.get()))
        cmd.tokens[0].text = "HALT";
    const std::string verb = strUpper(cmd.tokens[0].text), object = objectOf(cmd);
    const AdmCommandInfo* const info = findInfo(verb, object);
    cmd.name = info ? nameOf(*info) : object.empty() ? verb : verb + ' ' + object;
    const bool isOneWord = verb.find(' ') == std::string::npos; // "QUERY NODE" as one word in quotes is no command
    return {info, isOneWord ? findHandler(cmd.name) : nullptr};
}

static bool lacksObject(const AdmCmdDesc& cmd)
{
    const std::string verb = strUpper(cmd.tokens[0].text);
    if (!objectOf(cmd).empty()) return false;
    for (const AdmCommandInfo& info : commandTable) {
        if (!strAbbrevMatch(verb, info.verb, info.leastVerb)) continue;
        outTextf(cmd.out, ADM_MISSING_SUBCMD, info.verb);
        return true;
    }
    return false;
}

AdmAnswer admMayQuery(std::string_view administrator)
{
    static constexpr AdmAnswer (*rights[])(std::string_view) = {nullptr,          admAuthAnalyst,    admAuthOperator,
                                                                admAuthAnyPolicy, admAuthAnyStorage, admAuthSystem};
    static_assert(std::size(rights) == queryBySystem + 1);
    const auto right = rights[options.queryAuthority];
    return right && administrator != serverConsole ? right(administrator) : admOk;
}

static AdmRc demandQueryRight(const AdmCmdDesc& cmd)
{
    const bool looks = cmd.name.starts_with("QUERY ") || cmd.name.starts_with("SHOW ") || cmd.name == "SELECT" ||
                       cmd.name == "OPEN CURSOR";
    return looks ? admDemand(cmd, admMayQuery) : RC_OK;
}

// Checks the right to keywords that name files or programs. Keywords that take a list or a file with the list are
// checked where they are read.
static AdmRc demandOperands(const AdmCmdDesc& cmd, const AdmCommandInfo& info)
{
    for (const AdmKeywordInfo& keyword : info.keywords) {
        const std::string_view value = keyword.value;
        if (value != "file" && value != "program") continue;
        for (const AdmToken& token : cmd.tokens) {
            if (!token.isKeyword || !admFits(token.text, keyword.name, keyword.least)) continue;
            if (const AdmRc rc = value == "program" ? admDemand(cmd, admAuthSystem) : admDemandFiles(cmd)) return rc;
        }
    }
    return RC_OK;
}

static AdmRc demandOneOf(const AdmCmdDesc& cmd, std::uint8_t rights)
{
    struct Right {
        AdmRight right;
        AdmAnswer (*check)(std::string_view administrator);
    };
    static constexpr Right all[] = {
        {needsSystem, admAuthSystem},
        {needsPolicy, admAuthAnyPolicy},
        {needsStorage, admAuthAnyStorage},
        {needsOperator, admAuthOperator},
        {needsAnalyst, admAuthAnalyst},
        {needsAllPolicy, [](std::string_view name) { return admAuthPolicy(name); }},
        {needsAllStorage, [](std::string_view name) { return admAuthStorage(name); }},
    };
    AdmAnswer (*last)(std::string_view) = nullptr;
    for (const Right& right : all) {
        if (!(rights & right.right)) continue;
        if (cmd.administrator == serverConsole || right.check(cmd.administrator) == admOk) return RC_OK;
        last = right.check;
    }
    return last ? admDemand(cmd, last) : RC_OK;
}

static bool isForwarded(const AdmCommandInfo& info) { return isStorageAgent() && info.agentUse == forwardedByAgent; }

// Whether the administrator may run a known command on this server.
static AdmRc checkCommand(const AdmCmdDesc& cmd, const AdmCommandInfo& info, Handler handler)
{
    if (const AdmRc rc = demandQueryRight(cmd)) return rc;
    if (info.agentUse == wordOnly) return admRefuse(cmd, RC_SYNTAX, ADM_UNKNOWN_CMD);
    if (isStorageAgent() && info.agentUse == notOnAgent) return admTell(cmd, RC_NOTAVAILABLE, DBCLIENT_CMD_NOTSUPP);
    if (!cmd.isRegistration)
        if (const AdmRc rc = demandOneOf(cmd, info.rights)) return rc;
    if (const AdmRc rc = demandOperands(cmd, info)) return rc;
    return handler || isForwarded(info) ? RC_OK : admRefuse(cmd, RC_NOTAVAILABLE, ADM_CMD_NOT_YET);
}

static void echo(const AdmCmdDesc& cmd, const std::string& text)
{
    const bool isQuery = cmd.name.starts_with("QUERY ") || cmd.name == "HELP";
    const bool isForPage = (admIsAutoRefresh && isQuery) || cmd.name == "HTML" || cmd.name == "GETFILE";
    const bool isAtStart = cmd.administrator.empty(); // HELP on the program's command line
    if (!isForPage && !isAtStart) outMsgf(ADM_CMD_ECHO, cmd.administrator, admMaskPasswords(text));
}

static AdmRc run(AdmCmdDesc& cmd, const Command& command)
{
    if (cmd.name.empty()) return RC_SYNTAX;
    if (!command) return lacksObject(cmd) ? RC_SYNTAX : admRefuse(cmd, RC_UNKNOWN, ADM_UNKNOWN_CMD);
    echo(cmd, cmd.text); // even if it is refused
    if (command.info)
        if (const AdmRc rc = checkCommand(cmd, *command.info, command.handler)) return rc;
    if (command.info && isForwarded(*command.info)) return admRoute(cmd, options.agentServerName.get());
    const AdmRc rc = command.handler(cmd);
    const bool isForRemoval = cmd.name.starts_with("DELETE ") || cmd.name.starts_with("REMOVE ");
    if (rc == RC_NOTFOUND && isForRemoval && cmd.out) (void)outTakeError(*cmd.out); // the object is gone, as wanted
    return rc;
}

// Refuses commands of schedules, and of sessions that must accept the date first, while the server's date is in doubt.
static AdmRc checkDate(const AdmCmdDesc& cmd)
{
    const bool mustAccept = cmd.session->mustAcceptDate && cmd.administrator != serverConsole;
    const bool isScheduled = !Scheduled::by().schedule.empty();
    if ((!mustAccept && !isScheduled) || cmd.name == "ACCEPT DATE") return RC_OK;
    const bool isDateGood = cmd.name.starts_with("DELETE ") ? admCheckServerDate() : !admIsDateBehind();
    if (isDateGood) return RC_OK;
    if (cmd.name == "ROLLBACK") return RC_NOAUTH; // clients send it on their own: no message
    outTextf(cmd.out, ADM_BAD_DATE, admBothDates());
    return admRefuse(cmd, RC_NOAUTH, ADM_DATE_CHECK_RESTRICTION, cmd.administrator);
}

// Whether the command stays outside of the session's transaction. This holds for SHOW, and for commands that are run by
// a command in that transaction.
static bool standsApart(const AdmCmdDesc& cmd)
{
    const std::shared_ptr<AdmCmdTxn>& txn = cmd.session->txn;
    const bool isInside = txn && AdmSight::txn() == static_cast<TmTxnDesc*>(*txn);
    return isInside || strAbbrevMatch(strUpper(cmd.tokens[0].text), "SHOW", 2);
}

AdmRc admCommand(AdmCmdDesc& cmd)
{
    const std::string servers = admTakeServers(cmd.text);
    if (const AdmRc rc = admSplitCommand(cmd)) return rc;
    const Command command = identify(cmd);
    if (const AdmRc rc = checkDate(cmd)) return rc;
    if (!servers.empty()) {
        echo(cmd, strUpper(servers) + ":" + cmd.text);
        return admRoute(cmd, servers);
    }
    const bool isApart = standsApart(cmd);
    if (!isApart)
        if (const AdmRc rc = admJoinTxn(cmd)) return rc;
    const std::shared_ptr<const AdmCmdTxn> txn = cmd.session->txn; // lives on when the command ends it
    const AdmSight sight(txn.get());
    const AdmRc rc = run(cmd, command);
    return isApart ? rc : admLeaveTxn(cmd, rc);
}

AdmRc admCheckCommand(AdmCmdDesc& cmd, bool& maySchedule)
{
    maySchedule = false;
    admTakeServers(cmd.text);
    if (const AdmRc rc = admSplitCommand(cmd)) return rc;
    const Command command = identify(cmd);
    if (!command) return lacksObject(cmd) ? RC_SYNTAX : RC_UNKNOWN;
    if (command.info && command.info->agentUse == wordOnly) return RC_UNKNOWN;
    maySchedule = command.info && command.info->isScheduled;
    return demandQueryRight(cmd);
}

// ---- For handlers --------------------------------------------------------------------------------------------------

bool admIsService(const AdmCmdDesc& cmd)
{
    return cmd.administrator == serverConsole || cmd.administrator == options.serviceAdministrator.get();
}

AdmRc admDemand(const AdmCmdDesc& cmd, AdmAnswer (*right)(std::string_view))
{
    if (cmd.administrator == serverConsole) return RC_OK;
    const AdmAnswer answer = right(cmd.administrator);
    return admReply(cmd, answer, {{admNoAdmin, ADM_ADMIN_NOT_DEFINED, RC_INVADMIN}}, cmd.administrator);
}

// ---- HALT ----------------------------------------------------------------------------------------------------------

AdmRc admHalt(AdmCmdDesc& cmd)
{
    if (cmd.tokens.size() > 1) return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, cmd.tokens[1].text);
    if (const auto& work = Scheduled::by().work) work->hasHalted = true;
    admHaltServer(START_CAUSE_COMMAND);
    return RC_OK;
}
