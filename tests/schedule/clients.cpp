// Client nodes that ask for their schedules or are called by the server.
#include <set>

#include "accounts/node.h"
#include "messages/schedule.h"
#include "node/nodefixture.h"
#include "platform/clock.h"
#include "schedule/cssession.h"
#include "schedule/cssettings.h"
#include "session/methods/tcp_private.h"

namespace
{
// Gives the tests a server on which node ANN has two schedules: BACKUP, whose window is open at
// once, and NIGHTLY, which starts two hours later. A run goes through ask, start and results in
// this order, handing on the token that ask received, and statusOf shows what the server has noted
// about it.
class ClientSchedules : public NodeRequests
{
protected:
    ClientSchedules()
    {
        EXPECT_TRUE(server.says(CS_MGR_STARTING));
        command("define schedule standard nightly action=archive objects=/home/* starttime=now+2");
        command("define schedule standard backup");
        command("define association standard nightly ann");
        command("define association standard backup ann");
    }
    NodeClient enterScheduled() { return enter({.kind = SessionKind::scheduledNode, .name = "ANN"}); }

    // Gives the status as its number, or "none" without an event. The tests below expect 1 for a
    // run that has begun, 2 for one begun again, 8 after a broken session, 16 for a failure and 32
    // for a success; " ended" follows once the event has a completion time.
    static std::string statusOf(const std::string& schedule) // of the last event
    {
        TmTxn txn(HERE);
        TbRc rc;
        std::string status = "none";
        for (const ScheduleEvent& event : scheduleEvents.scan(txn, rc))
            if (event.schedule == schedule)
                status = std::to_string(static_cast<int>(event.status)) + (event.completed ? " ended" : "");
        return status;
    }
};
} // namespace

static VerbBuilder question(std::uint16_t port = 0)
{
    VerbBuilder verb(VB_CSQryPending);
    // Port 0 means that the client gives no address to be called at; otherwise the server is told
    // the local address and the port as text.
    verb.set(vb::CSQryPending::node, "ann").set(vb::CSQryPending::addrType, port != 0);
    if (port) verb.set(vb::CSQryPending::hlAddress, "127.0.0.1").set(vb::CSQryPending::llAddress, std::to_string(port));
    return verb;
}

// What the server has offered. The token belongs to one start of one schedule and must go back
// unchanged in start and results.
struct Planned {
    std::string schedule{};
    Date token{};
    std::uint32_t minutesToStart = 0;
};
static Planned ask(TestClient& client, std::uint16_t port = 0)
{
    EXPECT_TRUE(client.send(question(port)));
    const Verb answer = client.receive();
    EXPECT_EQ(answer.code(), VB_CSQryPendResp);
    using namespace vb::CSQryPendResp;
    return {std::string(answer[schedule]), answer[token], answer[minutesToStart]};
}

static int start(TestClient& client, const Planned& planned) // 1: the client may begin
{
    using namespace vb::CSStartOp;
    client.send(VerbBuilder(VB_CSStartOp).set(node, "ANN").set(schedule, planned.schedule).set(token, planned.token));
    return client.receive()[vb::ConfirmResp::status];
}

static VerbBuilder results(const Planned& planned, int code)
{
    using namespace vb::CSResults;
    return VerbBuilder(VB_CSResults)
        .set(node, "ANN")
        .set(schedule, planned.schedule)
        .set(token, planned.token)
        .set(success, code < 8)
        .set(rc, static_cast<std::uint32_t>(code));
}

TEST_F(ClientSchedules, AreAskedForBegunAndReported)
{
    NodeClient ann = enterScheduled();
    Planned planned = ask(ann);
    EXPECT_EQ(planned.schedule, "BACKUP");
    EXPECT_EQ(start(ann, {"NIGHTLY", planned.token}), 2); // the token belongs to another schedule
    EXPECT_EQ(start(ann, planned), 1);
    EXPECT_EQ(statusOf("BACKUP"), "1");
    ann.send(results(planned, 4));
    EXPECT_EQ(ann.receive().code(), VB_ConfirmResp);
    EXPECT_TRUE(server.says(CS_SCHED_SUCCESS));
    EXPECT_EQ(statusOf("BACKUP"), "32 ended");
    EXPECT_EQ(start(ann, planned), 2); // the result was already reported

    planned = ask(ann);
    EXPECT_EQ(planned.schedule, "NIGHTLY");
    // The start was set to two hours ahead when the fixture was built, and a minute may have gone
    // by since, hence 119 and not 120.
    EXPECT_GE(planned.minutesToStart, 119);
    EXPECT_LE(planned.minutesToStart, 120 + 15); // a quarter of its window
    EXPECT_EQ(start(ann, planned), 2);           // too early

    EXPECT_EQ(ann.ask(VerbBuilder(VB_CSQrySchedules).set(vb::CSQrySchedules::node, "ANN")), nodeOk);
    // The names are joined with a blank after each, so this checks their order as well.
    EXPECT_EQ(ann.texts(vb::CSQrySchedResp::schedule), "NIGHTLY BACKUP ");
}

TEST_F(ClientSchedules, CanBeBegunAgainAfterABrokenSession)
{
    Planned planned;
    {
        NodeClient ann = enterScheduled();
        planned = ask(ann);
        EXPECT_EQ(start(ann, planned), 1);
    }
    // The block above ended the session without a result. The server notices this in its own time,
    // so the test has to wait before it signs on again.
    EXPECT_TRUE(untilTrue([] { return statusOf("BACKUP") == "8 ended"; }));
    NodeClient ann = enterScheduled();
    // The same token shows that the broken run is offered again and not a new one.
    EXPECT_EQ(ask(ann).token, planned.token);
    EXPECT_EQ(start(ann, planned), 1);
    EXPECT_EQ(statusOf("BACKUP"), "2");
    ann.send(results(planned, 12));
    EXPECT_EQ(ann.receive().code(), VB_ConfirmResp);
    EXPECT_TRUE(server.says(CS_SCHED_FAILED));
    EXPECT_EQ(statusOf("BACKUP"), "16 ended");
}

TEST_F(ClientSchedules, AreAtWorkAlsoInASessionOfAnotherNode)
{
    command("grant proxynode target=ann agent=bob");
    NodeClient bob = enter({.kind = SessionKind::scheduledNode, .name = "BOB"});
    bob.send(VerbBuilder(VB_PNBegin).set(vb::PNBegin::node, "ANN"));
    EXPECT_EQ(bob.receive().code(), VB_PNOpResp);
    const Planned planned = ask(bob);
    EXPECT_EQ(start(bob, planned), 1);
    // The run must be found under the node id of ANN, although the session that began it was
    // opened by BOB.
    EXPECT_TRUE(csIsSchedOpRunning({*admGetNodeId("ANN"), "STANDARD", "BACKUP", planned.token}));
}

TEST_F(ClientSchedules, HaveNoMoreSessionsThanTheyMay)
{
    command("set maxschedsessions 0");
    TestClient ann(server.connect());
    EXPECT_EQ(ann.signOn({.kind = SessionKind::scheduledNode, .name = "ANN"}), signOnNoRoom);
}

TEST_F(ClientSchedules, MustComeAgainWhileTheDateIsBehind)
{
    constexpr std::int64_t seconds = 2 * 86400;
    // Must come before the jump: the server has to hold the present date for the clock to fall two
    // days behind it.
    command("accept date");
    clockJump(-seconds);
    TestClient ann(server.connect());
    EXPECT_EQ(ann.signOn({.kind = SessionKind::scheduledNode, .name = "ANN"}), signOnNoRoom);
    clockJump(seconds);
    NodeClient again = enterScheduled();
    EXPECT_EQ(ask(again).schedule, "BACKUP");
}

// The server calls the address that the client has given.
TEST_F(ClientSchedules, ClientsAreCalledWhenAWindowOpens)
{
    Socket port, caller;
    // Port 0 lets the system choose a free port, which port.port() then gives.
    ASSERT_EQ(port.listen(0), 0);
    {
        NodeClient ann = enter({.name = "ANN"});
        // Leaves the address with the server; the session is closed before the window opens, so
        // the server has to call.
        ask(ann, port.port());
    }
    command("update schedule standard backup starttime=now");
    ASSERT_EQ(port.accept(caller), 0);
    // Only the connection is reversed: the test accepted it, but still plays the client. It first
    // receives the ping and then signs on and proves its password as usual.
    TestClient ann(std::make_shared<TcpConnection>(std::move(caller), "Tcp/Ip", std::nullopt));
    const Verb ping = ann.receive();
    ASSERT_EQ(ping.code(), VB_CSSchedPing);
    EXPECT_EQ(ping[vb::CSSchedPing::node], "ANN");
    EXPECT_EQ(ann.signOn({.kind = SessionKind::scheduledNode, .name = "ANN"}), signOnAccepted);
    EXPECT_EQ(ann.prove("secret"), AuthVerdict::accepted);
    EXPECT_EQ(start(ann, ask(ann, port.port())), 1);

    // Asks the server for a second connection, which comes to the same port and opens with another
    // verb than the first call. It has to sign on and prove the password again.
    ann.send(VB_OpenClientSession);
    ASSERT_EQ(port.accept(caller), 0);
    TestClient further(std::make_shared<TcpConnection>(std::move(caller), "Tcp/Ip", std::nullopt));
    EXPECT_EQ(further.receive().code(), VB_NewClientSession);
    EXPECT_EQ(further.signOn({.kind = SessionKind::scheduledNode, .name = "ANN"}), signOnAccepted);
    EXPECT_EQ(further.prove("secret"), AuthVerdict::accepted);

    // SAFE may be reached only at its own address. The connection was made to the address of ANN,
    // so even the right password must not let SAFE in; the sign-on itself is still answered
    // normally, and the refusal comes with the proof.
    command("register node safe secretword sessioninit=serveronly hladdress=127.0.0.1 lladdress=1");
    ann.send(VB_OpenClientSession);
    ASSERT_EQ(port.accept(caller), 0);
    TestClient other(std::make_shared<TcpConnection>(std::move(caller), "Tcp/Ip", std::nullopt));
    EXPECT_EQ(other.receive().code(), VB_NewClientSession);
    EXPECT_EQ(other.signOn({.name = "SAFE"}), signOnAccepted);
    EXPECT_NE(other.prove("secretword"), AuthVerdict::accepted);

    Socket given; // by an administrator, whose word counts for a node that may not begin sessions
    ASSERT_EQ(given.listen(0), 0);
    // From now on the call must go to the administrator's address and no longer to the port that
    // the client gave. Its arrival at the new socket is enough, so it is not accepted.
    command("update node ann sessioninit=serveronly hladdress=127.0.0.1 lladdress=" + std::to_string(given.port()));
    ann.send(VB_OpenClientSession);
    SocketEvent call{&given};
    socketAwait({&call, 1}, 10'000);
    EXPECT_TRUE(call.hasCome);
}

TEST_F(ClientSchedules, AnActionIsAScheduleOfItsOwn)
{
    command("define clientaction ann action=command objects='ls'");
    NodeClient ann = enterScheduled();
    // A set, because the order in which the two are offered is left open. If one were offered
    // twice, the set would have a single member and the comparison would fail.
    std::set<std::string> done; // the windows of two schedules are open
    for (int i = 0; i < 2; i++) {
        const Planned planned = ask(ann);
        EXPECT_EQ(start(ann, planned), 1);
        ann.send(results(planned, 0));
        EXPECT_EQ(ann.receive().code(), VB_ConfirmResp);
        done.insert(planned.schedule);
    }
    EXPECT_EQ(done, (std::set<std::string>{"@1", "BACKUP"}));
    EXPECT_EQ(ask(ann).schedule, "NIGHTLY");
}

// While the clock is ahead, events of the coming days are marked as deleted.
TEST_F(ClientSchedules, EventsAreSeenAfterTheClockWasAhead)
{
    constexpr std::int64_t seconds = 20 * 86400;
    // Read before the jump, so that a change shows that the deletion has run with the later date.
    const Date installed = csGetSettings().eventsDeletedBefore;
    clockJump(seconds);
    command("update schedule standard backup priority=4"); // also wakes the deletion of events
    EXPECT_TRUE(untilTrue([&] { return csGetSettings().eventsDeletedBefore != installed; }));
    clockJump(-seconds);
    command("update schedule standard backup priority=5");
    // The date noted while the clock was ahead must come back to the present, or new events would
    // count as deleted.
    EXPECT_TRUE(untilTrue([] { return csGetSettings().eventsDeletedBefore <= localDate(); }));
}

// At the console itself commands may not wait for their processes.
TEST_F(ClientSchedules, CommandsThatWereScheduledAtTheConsoleMayWait)
{
    command("define schedule expire cmd='expire inventory wait=yes' active=yes perunits=onetime");
    EXPECT_TRUE(server.says(CS_SCHCMD_COMPLETE_SUCCESS));
}
