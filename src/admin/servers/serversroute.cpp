// Commands that run on other servers, and PING SERVER.
#include "admin/servers/servers.h"
#include "admin/servers/servers_private.h"
#include "kernel/atend.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "session/signon/adminrelay.h"
#include "session/smissue.h"

// ---- Resolving names -----------------------------------------------------------------------------------------------

// Replaces groups by their servers.
static AdmRc resolve(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::vector<std::string> names,
                     std::vector<std::string>& servers)
{
    std::set<std::string> seen;
    AdmRc found = RC_OK;
    TbRc rc = tbOk;
    for (std::size_t i = 0; i < names.size() && !rc; i++) {
        const std::string name = names[i];
        ServerNameKind kind;
        if (!seen.insert(name).second) continue;
        rc = admKindOfServerName(txn, name, kind);
        if (rc) break;
        if (kind == ServerNameKind::unknown && admIsAgentsServer(name)) kind = ServerNameKind::server;
        if (kind == ServerNameKind::server) servers.push_back(name);
        if (kind == ServerNameKind::unknown) found = admTell(cmd, RC_NOTFOUND, ADM_STOS_SKIPPING_ITEM, name);
        if (kind != ServerNameKind::group) continue;
        for (const ServerGroupMember& row : serverGroupMembers.scan(txn, rc, name)) names.push_back(row.member);
    }
    if (rc) outTextf(cmd.out, ADM_STOS_ERROR_RESOLVE);
    return rc ? RC_ERROR : found;
}

// Resolves a list of servers and server groups into the names of single servers. RC_NOTFOUND: unknown names were
// reported and skipped.
static AdmRc resolveServers(const AdmCmdDesc& cmd, std::string_view items, std::vector<std::string>& servers)
{
    std::vector<std::string> names;
    for (std::string_view item; strNextCommaItem(items, item);)
        if (!item.empty()) names.push_back(strUpper(item));
    const AdmChange txn(cmd); // no admChange(): the command changes objects of the other servers
    return txn ? resolve(cmd, txn, names, servers) : admReply(cmd, admServerAway);
}

// ---- One thread for each server ------------------------------------------------------------------------------------

namespace
{
class Issuer // the administrator who signs on to the other servers
{
public:
    explicit Issuer(const AdmCmdDesc& cmd) : name(cmd.administrator)
    {
        isOpen = admOpenAdmin(name, admin) == admOk;
        if (!*this) outTextf(cmd.out, ADM_STOS_NO_CREDENTIALS, name);
    }
    ~Issuer()
    {
        wipeMemory(std::as_writable_bytes(std::span(admin.password)));
        if (isOpen) admCloseAdmin(name);
    }
    Issuer(const Issuer&) = delete;
    Issuer& operator=(const Issuer&) = delete;
    explicit operator bool() const { return atServer || !admin.password.empty(); }

    const std::shared_ptr<SmServSess> atServer = smSessionAtServer(pkGetThreadContext().session); // storage agents only

    ServRc open(const std::string& server, OutStreamDesc* out, ServerSession& opened) const
    {
        return smServOpenSession({.server = server,
                                  .mode = OpenMode::routedCommand,
                                  .connectAs = name,
                                  .password = admin.password,
                                  .out = out},
                                 opened);
    }

private:
    const std::string name;
    AdminOpen admin;
    bool isOpen = false;
};
} // namespace

// Runs `work` for all servers at the same time.
static std::vector<int> onEach(const std::vector<std::string>& servers, std::function<int(const std::string&)> work)
{
    std::vector<int> results(servers.size(), RC_NOTHREAD);
    {
        std::vector<ThreadIndex> threads;
        const AtEnd join([&threads] {
            for (const ThreadIndex thread : threads) pkJoinThread(thread);
        });
        threads.reserve(servers.size());
        for (std::size_t i = 0; i < servers.size(); i++) {
            ThreadIndex thread = -1;
            const auto run = [&, i] { return results[i] = work(servers[i]); };
            if (pkCreateThread("ServIssueCmdThread", run, &thread) == 0) threads.push_back(thread);
        }
    }
    return results;
}

// ---- Routed commands -----------------------------------------------------------------------------------------------

static AdmRc report(const AdmCmdDesc& cmd, const std::string& shown, const std::vector<std::string>& servers,
                    const std::vector<int>& results)
{
    int succeeded = 0, warned = 0, highest = RC_OK;
    for (std::size_t i = 0; i < servers.size(); i++) {
        const int rc = results[i];
        succeeded += rc == RC_OK;
        warned += rc == RC_NOTFOUND;
        highest = std::max(highest, rc);
        if (rc == RC_NOTHREAD) outTextf(cmd.out, ADM_STOS_THREAD_START_ERROR, shown, servers[i]);
        outTextf(cmd.out,
                 rc == RC_OK         ? ADM_STOS_IND_RESULT_SUCCESS
                 : rc == RC_NOTFOUND ? ADM_STOS_IND_RESULT_WARNING
                                     : ADM_STOS_IND_RESULT_ERROR,
                 servers[i], shown);
    }
    const int count = static_cast<int>(servers.size());
    outTextf(cmd.out, ADM_STOS_SUMMARY_RESULT, shown, count, succeeded, warned, count - succeeded - warned);
    return static_cast<AdmRc>(highest);
}

AdmRc admRouteCommand(AdmCmdDesc& cmd, std::string_view items)
{
    if (cmd.administrator == serverConsole) return admTell(cmd, RC_SYNTAX, ADM_SERVER_ROUTE_NOT_ALLOWED);
    std::vector<std::string> servers;
    const AdmRc found = resolveServers(cmd, items, servers);
    if (found && found != RC_NOTFOUND) return found;
    if (servers.empty()) return admTell(cmd, RC_NOTFOUND, ADM_STOS_NONE_FOUND, strUpper(items));
    const Issuer issuer(cmd);
    if (!issuer) return RC_ERROR;

    RoutedCommand command{
        .out = cmd.out, .text = cmd.text, .shown = admMaskPasswords(cmd.text), .issuer = pkGetThreadContext().session};
    outTextf(cmd.out, ADM_STOS_STARTED_PROCESSING, strUpper(items), servers.size(), command.shown);
    const auto issue = [&](const std::string& name) {
        ServerSession server;
        if (issuer.atServer && admIsAgentsServer(name)) return issueCmd(*issuer.atServer, command);
        if (issuer.open(name, cmd.out, server) != servOk) return int{RC_ERROR};
        return issueCmd(*server, command);
    };
    const std::vector<int> results = onEach(servers, issue);
    wipeMemory(std::as_writable_bytes(std::span(command.text)));
    const AdmRc rc = report(cmd, command.shown, servers, results);
    return rc ? rc : found;
}

// ---- PING SERVER ---------------------------------------------------------------------------------------------------

static AdmRc pingServer(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(name)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    std::vector<std::string> servers;
    if (resolveServers(cmd, name, servers) != RC_OK || servers.empty()) return RC_ERROR;
    const Issuer issuer(cmd);
    if (!issuer) return RC_ERROR;

    const std::vector<int> results = onEach(servers, [&](const std::string& server) {
        ServerSession opened;
        return issuer.open(server, cmd.out, opened);
    });
    for (std::size_t i = 0; i < servers.size(); i++) {
        if (results[i] == servOk) outTextf(cmd.out, ADM_STOS_PING_CONTACT, servers[i]);
        if (results[i] == servUnreachable) outTextf(cmd.out, ADM_STOS_PING_NO_CONTACT, servers[i]);
    }
    const auto answered = std::count(results.begin(), results.end(), servOk);
    if (answered == 0) return RC_ERROR;
    return answered == std::ssize(servers) ? RC_OK : RC_NOTFOUND;
}

static const AdmCommands commands{{"PING SERVER", pingServer}};
