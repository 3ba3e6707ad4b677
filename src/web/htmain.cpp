// Answers the requests of browsers: the page for a path, and the commands of a form.
#include <algorithm>
#include <deque>

#include "accounts/accounts.h"
#include "accounts/settings.h"
#include "command/command.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "messages/export.h"
#include "messages/web.h"
#include "output/outmsg.h"
#include "process/process.h"
#include "session/smruncommand.h"
#include "web/htpages.h"

// ---- Commands ------------------------------------------------------------------------------------------------------

static void leadTo(HtPage& page, ProcessNumber process)
{
    ProcInfo info;
    if (!process || !procNextInfo(process, info) || info.number != process) return;
    const HtContext place = HtContext().with(HtType::ofClass, "PROCESS");
    page.html << "<p><a target=\"_top\" href=\"" << page.url(place) << "\">"
              << outGetMsgText(XI_PROCESS_STARTED, info.name, process) << "</a></p>";
}

// Each message's identifier, KVQ2020E, leads to its explanation. Clients' messages, KVJ4005E, have none.
void htWriteMessages(HtPage& page, std::string_view text)
{
    constexpr std::string_view prefix = "KV", digits = "0123456789";
    constexpr std::size_t length = 8;
    for (std::size_t at; (at = text.find(prefix)) != std::string_view::npos;) {
        const std::string identifier(text.substr(at, length));
        const bool isOne = identifier.size() == length && identifier.find_first_not_of(digits, 3) == length - 1;
        const bool isBad = isOne && (identifier.back() == 'E' || identifier.back() == 'S');
        page.html << text.substr(0, at);
        if (isOne && identifier[2] == 'Q') {
            page.html << "<a target=\"_blank\" href=\"" << page.url("/HELP/" + identifier) << "\"";
            if (isBad) page.html << " class=\"failed\"";
            page.html << ">" << identifier << "</a>";
        } else if (isBad)
            page.html << "<span class=\"failed\">" << identifier << "</span>";
        else
            page.html << identifier;
        text.remove_prefix(at + identifier.size());
    }
    page.html << text;
}

// Links a line of a list in HELP to the section that it names. HELP alone lists commands, "    BACKUP DB    ..."; other
// lists have numbers of sections, "2.17 BACKUP DB: ...".
static void linkToHelp(HtPage& page, std::string_view& line)
{
    const bool isAlone = strUpper(page.at.fixed) == "/HELP";
    const std::size_t begin = isAlone ? 4 : 0, end = line.find(isAlone ? "  " : " ", begin);
    if (!line.starts_with(isAlone ? "    " : "2.") || end == std::string_view::npos) return;
    const std::string words(line.substr(begin, end - begin));
    page.html << line.substr(0, begin);
    page.link(page.url("/HELP/" + htConvertToURLFormat(words)), words);
    line.remove_prefix(end);
}

// Runs commands, and writes their output into the page. Several commands are one transaction. False: failed.
static bool runCommands(HtPage& page, const std::vector<std::string>& commands, bool isAutoRefresh = false)
{
    constexpr int width = 110;
    const bool isHelp = strUpper(page.at.fixed).starts_with("/HELP");
    const auto show = [&](std::string_view lines) {
        if (isHelp) linkToHelp(page, lines);
        htWriteMessages(page, lines);
        if (!lines.ends_with('\n')) page.html << "\n";
        page.html.flush();
        page.output.flush();
    };
    CommandRun run{page.visitor.administrator(), {}, width, show, std::make_shared<AdmSessionState>()};
    run.peer = page.output.session();
    run.isAutoRefresh = isAutoRefresh;
    run.confirms = page.at.fixed == "/COMMAND"; // typed there; a form is itself the question, and scripts are not asked
    run.impliedCommit = commands.size() == 1;
    page.html << "<pre>";
    int rc = RC_OK;
    ProcessNumber process = 0;
    CommandOutcome outcome;
    for (const std::string& command : commands) {
        run.text = command;
        rc = smExecuteCommand(run, &outcome);
        if (outcome.process) process = outcome.process;
        if (rc != RC_OK) break;
    }
    run.text = rc == RC_OK ? "COMMIT" : "ROLLBACK";
    if (!run.impliedCommit && smExecuteCommand(run) != RC_OK) rc = RC_NOTXN;
    page.html << "</pre>";
    leadTo(page, process);
    if (rc == RC_CONFIRM) { // the button sends the command without the page that asks
        page.beginForm(page.visitor.proxy.empty() ? "/COMMANDFRAME" : "/COMMANDPOST");
        page.html << "<input type=\"hidden\" name=\"$PP1\" value=\"" << commands.front() << "\"><button>"
                  << HT_CONFIRM_ACTION << "</button></form>";
        return true;
    }
    return rc == RC_OK || (!outcome.hasFailed && run.impliedCommit); // a query that finds nothing is no failure
}

void htShowQuery(HtPage& page, const std::string& command) { (void)runCommands(page, {command}, true); }

// ---- Pages with a name ---------------------------------------------------------------------------------------------

static void htAboutPage(HtPage& page)
{
    page.begin(ID_MAIN_GROUP);
    page.html << "<p>"
              << outGetMsgText(CLIENT_VERSION, product.version, product.release, product.level, product.sublevel)
              << "</p>";
    page.paragraph(ABOUT_LEGAL_NOTICE);
}

// "/HELP/UPDATE/STGPOOL" shows what HELP says about these words.
static void htHelpPage(HtPage& page)
{
    std::string command = strUpper(page.at.fixed);
    std::replace(command.begin(), command.end(), '/', ' ');
    if (command.find_first_not_of(" ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789.") != std::string::npos)
        return ht404Page(page);
    page.begin(HT_HELP);
    htShowQuery(page, std::string(strTrim(command)));
}

// An invisible frame that keeps the live part of its page up to date.
static void htRenewalPage(HtPage& page)
{
    page.output.begin({.hasScript = true});
    page.html << "<!DOCTYPE html>\n<p id=\"old\" class=\"failed\">" << HT_PAGE_IS_OLD << R"( <span></span></p>
<script>
const old = document.getElementById('old');
let since = new Date();
async function renew() {
    const live = parent.document.getElementById('live');
    try {
        const answer = await fetch(parent.location.href, {signal: AbortSignal.timeout(30000)});
        const now = new DOMParser().parseFromString(await answer.text(), 'text/html').getElementById('live');
        if (!now)
            parent.location.reload(); // the time of the sign-on is over
        else if (parent.getSelection().isCollapsed && !live.contains(parent.document.activeElement))
            live.innerHTML = now.innerHTML;
        since = new Date();
        old.remove();
    } catch {
        old.lastChild.textContent = since.toLocaleTimeString();
        live.before(old);
    } finally {
        setTimeout(renew, 5000);
    }
}
setTimeout(renew, 5000);
</script>
)";
}

static void htEventFrame(HtPage& page)
{
    page.beginBare();
    page.beginLive();
    page.html << "<pre>";
    TmTxn txn(HERE);
    constexpr std::size_t most = 200;
    std::deque<std::string> lines;
    const auto take = [&lines](const IdRow& row) {
        lines.push_back(row[0].value_or(""));
        if (lines.size() > most) lines.pop_front();
        return true;
    };
    (void)idExecSQL(txn, page.visitor.administrator(),
                    "SELECT MESSAGE FROM ACTLOG WHERE DATE_TIME>=CURRENT_TIMESTAMP - 10 MINUTES", take);
    for (const std::string& line : lines) htWriteMessages(page, line + "\n");
    page.html << "</pre>";
    page.endLive();
}

static void htCommandPage(HtPage& page)
{
    page.begin(HT_COMMAND);
    if (page.visitor.proxy.empty())
        page.html << "<iframe title=\"" << ID_ACTIVITY_LOG << "\" src=\"" << page.url("/EVENTFRAME")
                  << "\" style=\"height:14em\"></iframe>";
    page.html << "<h2>" << HT_SERVER_COMMAND << "</h2>";
    if (page.visitor.proxy.empty())
        page.beginForm("/COMMANDFRAME", "output");
    else
        page.beginForm("/COMMANDPOST");
    page.html << "<input type=\"hidden\" name=\"$FORM\" value=\"/COMMAND\"><p class=\"line\"><input aria-label=\""
              << HT_SERVER_COMMAND << "\" name=\"$PP1\" value=\"" << (page.typed ? page.typed->get("$PP1") : "")
              << "\" maxlength=\"1500\" autofocus required><button>" << HT_SUBMIT << "</button></p></form>";
    if (page.visitor.proxy.empty())
        page.html << "<iframe title=\"" << HT_OUTPUT << "\" name=\"output\" style=\"height:28em\"></iframe>";
}

namespace
{
struct Named {
    std::string path; // also stands for all paths below it
    void (*write)(HtPage& page);
};
} // namespace
static const Named namedPages[] = {{"/ABOUT", htAboutPage},
                                   {"/COMMAND", htCommandPage},
                                   {"/EVENTFRAME", htEventFrame},
                                   {"/HELP", htHelpPage},
                                   {"/RENEWAL", htRenewalPage}};

void htProcessGetUrl(HtOutput& output, const HtVisitor& visitor, const std::string& path)
{
    HtContext context;
    const bool isKnown = htUrlToContext(path, context);
    HtPage page(output, visitor, context);
    if (visitor.mustChangePassword() || strUpper(context.fixed) == "/PWCHANGEFORM")
        return htNewPasswordForm(output, visitor);
    if (isKnown && context.fixed.empty()) return htElementPage(page);
    for (const Named& named : namedPages)
        if (isKnown && (strUpper(context.fixed) + "/").starts_with(named.path + "/")) return named.write(page);
    ht404Page(page);
}

// ---- Forms ---------------------------------------------------------------------------------------------------------

static void htNewPasswordResult(HtOutput& output, HtVisitor& visitor, const HtForm& form)
{
    const std::string_view password = form.get("NEWPW");
    if (password.empty() || password != form.get("NEWPW1"))
        return htNewPasswordForm(output, visitor, outGetMsgText(HT_PASS_NO_MATCH));
    const HtRc rc = visitor.changePassword(password);
    if (rc == htRefused)
        return htNewPasswordForm(output, visitor,
                                 outGetMsgText(HT_PASSWORD_INVALID) + " " + admCheckPassword(strUpper(password)));
    if (rc != htOk) return htNewPasswordForm(output, visitor, outGetMsgText(HT_ERROR_INFO));
    visitor.logOff();
    const HtVisitor nobody;
    HtPage page(output, nobody);
    htMessagePage(page, HT_PASSWORD, HT_PASSWORD_CHG_SUCCESS);
}

static HtContext returnPage(const std::string& path)
{
    HtContext context;
    const bool isKnown = path.starts_with("/") && htUrlToContext(path, context);
    return isKnown ? context : HtContext{};
}

static void showAgain(HtPage& page, const HtForm& form)
{
    page.typed = &form;
    if (page.at.fixed == "/COMMAND") return htCommandPage(page);
    if (page.at.endsIn(HtType::operation) || page.at.endsIn(HtType::task)) htElementPage(page);
}

void htResumeForm(HtOutput& output, const HtVisitor& visitor, const HtForm& form, const std::string& cookie)
{
    HtPage page(output, visitor, returnPage(std::string(form.get("$FORM"))));
    page.begin(outGetMsgText(HT_NOT_DONE), {.cookie = cookie});
    page.paragraph(HT_SEND_AGAIN);
    showAgain(page, form);
}

static void runForm(HtOutput& output, const HtVisitor& visitor, const HtForm& form)
{
    const HtCommands commands = htBuildCommands(form);
    const HtContext returnTo = returnPage(commands.returnTo);
    if (commands.isCancelled) return htProcessGetUrl(output, visitor, htContextToUrl(returnTo));
    HtPage page(output, visitor, returnPage(std::string(form.get("$FORM"))));
    if (commands.lines.empty()) return htMessagePage(page, HT_SERVER_NOCMD, HT_NO_CMD_SPEC);
    page.begin(HT_OUTPUT);
    if (!runCommands(page, commands.lines)) {
        const Message<> failure = commands.lines.size() > 1 ? HT_STEPS_UNDONE : HT_STEP_FAILED_MSG;
        page.html << "<p class=\"failed\">" << failure << "</p>";
        return showAgain(page, form);
    }
    const auto offer = [&page](const HtContext& to, Message<> title) {
        page.html << "<a class=\"button\" href=\"" << page.url(to) << "\">" << title << "</a>";
    };
    page.html << "<p>";
    offer(returnTo, HT_RETURN);
    if (page.at.endsIn(HtType::operation) && page.at.endsIn(HtType::ofClass, 1)) offer(page.at, ID_ANOTHER);
    const HtContext set = returnTo.upTo("POLICYSET"); // the set's changes take effect at its activation
    if (!set.path.empty() && form.get("$PP1") != "ACTIVATE")
        offer(set.with(HtType::operation, "ACTIVATE"), ID_ACTIVATE_NOW);
    page.html << "</p>";
}

// Redirects to another server, with a token made for that server alone. A server defined with this server's own name
// gets no token, since that would be valid here.
static void leadToServer(HtOutput& output, const HtVisitor& visitor, const HtForm& form)
{
    const auto server = serverDirectory.find(strUpper(form.get("SERVER")));
    std::string url = server ? server->url : "";
    if (!url.starts_with("https://") || !output.isEnciphered()) {
        HtPage page(output, visitor);
        return ht404Page(page);
    }
    while (url.ends_with('/')) url.pop_back();
    if (server->name != admGetServerName()) url += visitor.passTo(server->name);
    output.begin({.status = "303 See Other", .location = url});
}

void htProcessPost(HtOutput& output, HtVisitor& visitor, const std::string& path, const HtForm& form)
{
    if (form.get("$KEY") != visitor.formKey || visitor.formKey.empty()) {
        const std::string sent = path == "/COMMANDFRAME" ? "" : form.kept(); // the page still shows the command
        if (!sent.empty()) return htResumeForm(output, visitor, HtForm(sent));
        HtPage page(output, visitor);
        return htMessagePage(page, HT_NO_AUTH, HT_FOREIGN_FORM, "403 Forbidden");
    }
    if (path == "/NEWPASSWORD") return htNewPasswordResult(output, visitor, form);
    if (visitor.mustChangePassword()) return htNewPasswordForm(output, visitor);
    if (path == "/SERVERLINK") return leadToServer(output, visitor, form);
    if (path != "/COMMANDFRAME") return runForm(output, visitor, form);
    HtPage page(output, visitor, returnPage(std::string(form.get("$FORM"))));
    page.beginBare();
    runCommands(page, htBuildCommands(form).lines);
}
