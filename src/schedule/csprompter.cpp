// Calls clients whose schedules are due. Each call has a thread of its own.
#include "schedule/csprompter.h"

#include <map>
#include <set>
#include <tuple>

#include "accounts/accounts.h"
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "messages/schedule.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "schedule/cs_private.h"
#include "schedule/cssession.h"
#include "schedule/cssettings.h"
#include "session/methods/tcp.h"
#include "session/smcall.h"
#include "session/smview.h"
#include "session/verbs/verbs.h"

// ---- Addresses -----------------------------------------------------------------------------------------------------

AdmAnswer csRegisterNodeAddress(const PromptAddress& address)
{
    TmTxn txn(HERE);
    if (const AdmAnswer answer = csLock(txn, LockType::scheduledNode, std::to_string(address.node))) return answer;
    PromptAddress known{address.node};
    TbRc rc = promptAddresses.fetch(txn, known);
    // An address without a method, a host or a port means that the client does not want calls, so
    // a known row is then only removed.
    const bool isKnown = rc == tbOk, isWanted = address.method && !address.address.empty() && !address.port.empty();
    if (rc && rc != tbNotFound) return admAnswerOfTable(rc);
    // Nothing has changed, so the function returns without a write or a commit.
    if (isKnown == isWanted && known.address == address.address && known.port == address.port) return admOk;
    // A changed address is replaced by removing the old row and inserting the new one in the same
    // transaction.
    rc = isKnown ? promptAddresses.remove(txn, known) : tbOk;
    if (!rc && isWanted) rc = promptAddresses.insert(txn, address);
    return rc ? admAnswerOfTable(rc) : admAnswerOfTxn(txn.end());
}

// ---- Calls ---------------------------------------------------------------------------------------------------------

static PkMutex mutex("prompted nodes");
static std::set<std::uint32_t> called GUARDED_BY(mutex); // nodes that are being called
static std::set<std::uint32_t> failed GUARDED_BY(mutex); // due nodes that could not be called, which is told once

static void call(const PromptAddress& to, const std::string& name)
{
    int error = 0;
    // Connects before the mutex is taken, so a slow or dead address does not hold up isBusy or the
    // other calling threads.
    const Connection connection = tcpTry(to.address, to.port, error);
    bool isNews;
    {
        const Locked locked(mutex);
        // The first failure enters the node and is news; later ones find it there and stay silent.
        // A successful connection takes it out, so the next failure is told again.
        isNews = connection ? failed.erase(to.node) : failed.insert(to.node).second;
    }
    if (!connection) {
        if (isNews) outMsgf(CS_PROMPT_PING_FAILED, name, "TCP/IP", to.address, to.port);
        return;
    }
    (void)smCallClient(connection, to.node, [&name](SmSession& sess) {
        VerbBuilder ping(VB_CSSchedPing);
        ping.set(vb::CSSchedPing::node, name);
        outMsgf(CS_PROMPT_PING_NODE, name, sess.sessNum);
        return smSendVerb(sess, ping) && smFlushVerb(sess);
    });
}

static void csPromptNode(const PromptAddress& to, const std::string& name)
{
    {
        const Locked locked(mutex);
        // The node is entered before its thread exists. Otherwise the prompter could look again
        // before the thread ran and call the node twice, or a quick thread could erase the entry
        // before it was made.
        called.insert(to.node);
    }
    // The address and the name are copied, because the thread goes on after this function has
    // returned.
    const auto run = [to, name] {
        call(to, name);
        const Locked locked(mutex);
        called.erase(to.node);
        return 0;
    };
    if (pkCreateThread("SchedulerAcceptorThread", run) == 0) return;
    const Locked locked(mutex);
    // Without a thread nobody else would take the node out, and isBusy would report it as being
    // called from then on.
    called.erase(to.node);
}

// ---- Choosing nodes ------------------------------------------------------------------------------------------------

// Nodes in the order of their calls. All have their turn: the one whose last call is the longest ago comes first.
using DueNodes = std::set<std::tuple<std::uint64_t, std::uint16_t, std::uint32_t>>; // last call, priority, node

static bool isBusy(const Node& node)
{
    {
        // The mutex is released before the sessions are searched. A node counts as busy while its
        // call is under way and also while one of its scheduled sessions exists.
        const Locked locked(mutex);
        if (called.contains(node.id)) return true;
    }
    for (const Session& sess : smSessions())
        if (const SessionWho who = smGetWho(*sess); who.kind == SessionKind::scheduledNode && who.client == node.name)
            return true;
    return false;
}

static std::map<std::uint32_t, std::uint64_t> lastCallNs; // of due nodes; only for the prompter's thread

// Adds the node to `due` if one of its windows is open and has no event yet.
static TbRc lookAtNode(TmTxnDesc* txn, std::uint32_t node, Date& next, DueNodes& due)
{
    const Date now = localDate();
    TbRc rc;
    for (const PendingEntry& entry : pendingEntries.scan(txn, rc, node)) {
        if (entry.start > now) {
            // Brings the prompter's next look forward to the opening of the earliest future
            // window.
            next = std::min(next, entry.start);
            break; // the entries of a node are sorted by their start
        }
        ScheduleEvent event{entry.node, entry.domain, entry.schedule, entry.start};
        // A window that has closed, or that already has an event of whatever status, is no reason
        // for a call. A failed read of the event also passes over it.
        if (entry.deadline <= now || scheduleEvents.fetch(txn, event) != tbNotFound) continue;
        // A node that has not been called yet gets 0 here and so comes before those with a time.
        // Among equal times the smaller priority number wins: (0, 3, node 9) comes before (0, 5,
        // node 7), and both before (100, 1, node 4).
        due.emplace(lastCallNs[node], entry.priority, node);
        return tbOk;
    }
    // With no window due, the last call and the noted failure are forgotten. When the next window
    // opens, the node is again among the first, and a failed call is told anew.
    lastCallNs.erase(node);
    const Locked locked(mutex);
    failed.erase(node);
    return rc;
}

using Addresses = std::map<std::uint32_t, PromptAddress>; // by the node

// Nodes that may not begin sessions are called where an administrator says, all others where their clients want it.
static TbRc readAddresses(TmTxnDesc* txn, Addresses& addresses)
{
    TbRc rc;
    for (const PromptAddress& address : promptAddresses.scan(txn, rc)) addresses[address.node] = address;
    // This comes after the stored addresses, so for such a node the administrator's address
    // replaces the one that the client registered.
    for (const auto& node : nodeDirectory.all())
        if (node->sessionsByServerOnly)
            addresses[node->id] = {.node = node->id, .address = node->highAddress, .port = node->lowAddress};
    return rc;
}

static bool isLocked(const Node& node)
{
    if (!node.isLocked) return false;
    const Locked locked(mutex);
    // Shares `failed` with call(), so the message appears once and not at every look.
    if (failed.insert(node.id).second) outMsgf(CS_PROMPT_SKIP_PING_NODE, node.name);
    return true;
}

static Date callDueNodes() // returns the time of the next look
{
    static constexpr int soonSeconds = 5, oftenSeconds = 30, idleSeconds = 60;
    const Date now = localDate();
    Date next = addSeconds(now, idleSeconds);
    Addresses addresses;
    DueNodes due;
    {
        // The transaction ends with this block, before any node is called. Only nodes with an
        // address are looked at.
        TmTxn txn(HERE);
        TbRc rc = readAddresses(txn, addresses);
        for (const auto& [node, address] : addresses)
            if (!rc) rc = lookAtNode(txn, node, next, due);
        if (rc) outDiagf(HERE, "The plan of the nodes cannot be read, result %d.", rc.code);
    }
    int room = csFreeSessions(), restSeconds = oftenSeconds;
    for (const auto& [lastNs, priority, id] : due) {
        const auto node = nodeDirectory.find(id);
        // Nodes that are not reached keep their old call time, so they come ahead of the ones
        // called now at the next look.
        if (room <= 0 || !(pkGetSessionsEnabled() & clientSessions)) break;
        if (!node || isLocked(*node)) continue;
        if (isBusy(*node)) {
            // A busy node keeps its place in the order, and the next look comes after 5 seconds
            // instead of 30, because its session may end soon.
            restSeconds = soonSeconds;
            continue;
        }
        csPromptNode(addresses[id], node->name);
        lastCallNs[id] = clockMonotonicNs();
        // csStartSession counts a client's session only when it begins, so the loop counts down
        // its own copy of the free places.
        room--;
    }
    // With due nodes at 12:00:00 and the next window at 12:00:20, the next look is at 12:00:20, or
    // at 12:00:05 if one of them was busy.
    return due.empty() ? next : std::min(next, addSeconds(now, restSeconds));
}

static void csSchedulePrompter()
{
    std::uint64_t lastChange = 0;
    Date next;
    do {
        const CsPace pace;
        // In polling mode the clients ask by themselves, so nobody is called and the wait has no
        // end time.
        next = csGetSettings().mode == SchedulingMode::polling ? foreverDate : callDueNodes();
    } while (csWaitUntil(next, lastChange));
}

int csStartPrompter() { return csBeginThread("CsSchedulePrompter", csSchedulePrompter) ? 0 : -1; }

// ---- Further sessions of a called client ----------------------------------------------------------------------------

bool csCallAgain(std::uint32_t node)
{
    Addresses addresses;
    if (readAddresses(TmTxn(HERE), addresses) != tbOk || !addresses.contains(node)) return false;
    // The thread gets its own copy of the address, since the map is gone when this function
    // returns. The result true says only that the thread started, not that the client was reached.
    const auto run = [to = addresses[node]] {
        const Connection connection = tcpOpen(to.address, to.port);
        if (!connection) return -1;
        return smCallClient(connection, to.node, [](SmSession& further) {
            VerbBuilder greeting(VB_NewClientSession);
            return smSendVerb(further, greeting) && smFlushVerb(further);
        });
    };
    return pkCreateThread("SchedulerSessionThread", run) == 0;
}
