// Consoles, scheduled commands and sessions with other servers, on a whole server.
#include "command/command.h"
#include "kernel/bytes.h"
#include "messages/schedule.h"
#include "output/events.h"
#include "output/outmsg.h"
#include "output/receivers/record.h"
#include "output/streamwriter.h"
#include "platform/clock.h"
#include "platform/socket.h"
#include "session/liveserver.h"
#include "session/smcancel.h"
#include "session/smmonitor.h"
#include "session/smruncommand.h"

// Runs a whole server with its monitor and checks what consoles receive, which sessions outlive
// their peers, what scheduled commands log and how a session is preempted through an agent.
// Clients connect and sign on as in real use, while some sessions are made directly to give them a
// state that is hard to reach. The monitor starts once the base class has built the server and
// stops before the base class takes it down. Where a test cannot wait for the monitor's period, it
// calls the pass itself.
class WatchedServer : public LiveServer
{
protected:
    WatchedServer() { EXPECT_EQ(smMonitorStart(), 0); }
    ~WatchedServer() override { smMonitorStop(); }
};

// Reads on until a line contains the text, and drops the lines before it, so lines must be asked
// for in the order in which they were sent. An empty text takes the very next line. If the
// connection ends first, the answer is "nothing".
static std::string lineWith(TestClient& console, const char* part)
{
    while (const Verb verb = console.receive()) {
        const std::span<const std::byte> record = verb[vb::AdmCmdResp::output];
        const std::size_t head = record[0] == std::byte{3} ? 13 : 3; // messages have a longer header than other lines
        // The last two bytes of the header hold the length of the text without the header: bytes
        // 11 and 12 in a message, bytes 1 and 2 in other lines.
        EXPECT_EQ(be16(&record[head - 2]), record.size() - head);
        const std::string line(reinterpret_cast<const char*>(record.data()) + head, record.size() - head);
        if (line.find(part) != std::string::npos) return line;
    }
    return "nothing";
}

static bool isWatching(const Session& sess)
{
    // The session's own thread sets the stream, so it is read under the session's mutex.
    const Locked locked(sess->mutex);
    return sess->adminStream != nullptr;
}

TEST_F(WatchedServer, ConsolesGetWhatTheServerSays)
{
    TestClient remote(server.connect()), mounts(server.connect());
    ASSERT_TRUE(remote.enter(asAdmin("JOE", SessionKind::remoteConsole), "joes"));
    ASSERT_TRUE(mounts.enter(asAdmin("JOE", SessionKind::mountConsole), "joes"));
    // A console gets only what is said after its stream is set, so nothing may be sent before both
    // are watching. The count is needed because all_of is also true for an empty list.
    EXPECT_TRUE(untilTrue([] {
        const std::vector<Session> all = smSessions();
        return all.size() == 2 && std::all_of(all.begin(), all.end(), isWatching);
    }));

    outElEnableVector(receiverConsole, EventVector().set(CS_SCHCMD_COMPLETE_SUCCESS.number));
    outMsgf(CS_SCHCMD_COMPLETE_SUCCESS, "NIGHTLY");
    // Far longer than one record can carry, so the first piece has 32,000 bytes and the remainder
    // comes in further records, which the next search on this console skips.
    outMountMsgf(CS_SCHCMD_COMPLETE_SUCCESS, "TAPE " + std::string(40'000, 'x'));
    EXPECT_EQ(lineWith(remote, "NIGHTLY"), "KVQ2751I Schedule NIGHTLY has completed.~");
    EXPECT_EQ(lineWith(remote, "TAPE").size(), 32'000u) << "the rest follows";
    // The empty text takes the first line that this console gets. As it is the TAPE message, the
    // NIGHTLY one did not go to the mount console.
    EXPECT_EQ(lineWith(mounts, "").substr(0, 22), "KVQ2751I Schedule TAPE") << "and nothing before it";

    Event event;
    event.number = 4007;
    event.origin = EventOrigin::client;
    event.session = 12;
    event.node = "ANN";
    event.text = "KVJ4007E Access denied";
    // The session and node of a client's event are put between its message number and its text.
    outCatchEvent(1 << receiverConsole, eventStreamRecord(event));
    EXPECT_EQ(lineWith(remote, "4007"), "KVJ4007E (Session: 12, Node: ANN) Access denied~");

    // Cancelling ends the connection. Without that, the search below would wait for further lines
    // instead of returning "nothing".
    for (const Session& sess : smSessions())
        if (sess->kind == SessionKind::remoteConsole) smCancelSessionByNum(sess->sessNum);
    EXPECT_EQ(lineWith(remote, "never said"), "nothing");
}

TEST_F(WatchedServer, ConsolesWithoutAPeerEnd)
{
    for (const Way way : allWays) {
        SCOPED_TRACE(static_cast<int>(way));
        TestClient gone(server.connect(way)), stays(server.connect(way));
        for (TestClient* const each : {&gone, &stays})
            ASSERT_TRUE(each->enter(asAdmin("JOE", SessionKind::mountConsole), "joes"));
        EXPECT_TRUE(untilTrue([] {
            const std::vector<Session> all = smSessions();
            return all.size() == 2 && std::all_of(all.begin(), all.end(), isWatching);
        }));
        gone.send(VB_SignOff); // the server does not read it
        gone.leave();
        // A console session mostly writes, so the monitor has to find out that its peer has left.
        // Passes are run here until it does, rather than waiting for the next regular one.
        EXPECT_TRUE(untilTrue([] {
            smMonitorPass(clockMonotonicNs());
            return smSessions().size() < 2;
        }));
        outMountMsgf(CS_SCHCMD_COMPLETE_SUCCESS, "TAPE");
        EXPECT_NE(lineWith(stays, "TAPE"), "nothing");
        stays.leave();
        EXPECT_TRUE(untilTrue([] {
            smMonitorPass(clockMonotonicNs());
            return smSessions().empty();
        }));
    }
}

TEST_F(WatchedServer, OtherServersMayTakeLongAsLongAsTheyLive)
{
    // Port 0 lets the system choose a free port. Nobody accepts or answers here, so whoever
    // connects gets silence.
    Socket silent;
    ASSERT_EQ(silent.listen(0), 0);
    options.commTimeoutSeconds = 1;
    // Makes a session that this server began, waiting for the peer at the given port. Only the
    // port tells a living peer from a frozen one.
    const auto waitFor = [](std::uint16_t port) {
        Session sess = smBeginSession(MemoryConnection::pair().first, true);
        sess->peer = {"localhost", std::to_string(port)};
        sess->isSignedOn = true;
        sess->state = SessState::idleWait;
        return sess;
    };
    // The server is defined as its own neighbour, so the peer of the import is alive.
    server.add(ServerDefinition{
        .name = "THERE", .highAddress = "localhost", .lowAddress = std::to_string(server.port), .password = "theirs"});
    const Session importing = smBeginSession(MemoryConnection::pair().first);
    importing->kind = SessionKind::serverExport;
    importing->id = "THERE";
    importing->isSignedOn = true;
    importing->state = SessState::recvWait;
    importing->stateNs = clockMonotonicNs();
    const Session busy = waitFor(static_cast<std::uint16_t>(server.port)), frozen = waitFor(silent.port());
    // Both waiting sessions are past the limit of one second before long, but only the one whose
    // peer stays silent is ended.
    EXPECT_TRUE(untilTrue([&] {
        smMonitorPass(clockMonotonicNs());
        return smHasEnded(*frozen);
    }));
    EXPECT_EQ(frozen->termReason, TermReason::commTimeout);
    EXPECT_FALSE(smHasEnded(*importing));
    // Four hours, or 14,400 seconds, are added to the clock instead of being waited for. That ends
    // the import, while the session with the living peer still stays.
    smMonitorPass(clockMonotonicNs() + std::uint64_t{4 * 3600} * 1'000'000'000);
    EXPECT_TRUE(smHasEnded(*importing)) << "nobody else can fill its filespace";
    EXPECT_EQ(busy->termReason, TermReason::none);
    // A session that has been told to end still has to be closed by whoever began it.
    for (const Session& sess : {busy, frozen, importing}) endSession(*sess);
}

TEST_F(WatchedServer, ScheduledCommandsAnswerInTheLogWithoutPasswords)
{
    bool hasFailed = false;
    // The first command fails because JOE may not give it, the second because of its syntax. The
    // third is sound but finds no sessions, and it must also clear the flag that the second one
    // set.
    EXPECT_EQ(smRunSchedCommand({"NIGHTLY", "JOE", "show paths"}, hasFailed), RC_NOAUTH);
    EXPECT_EQ(smRunSchedCommand({"DAILY", serverConsole, "query session pa=hidden"}, hasFailed), RC_SYNTAX);
    EXPECT_TRUE(hasFailed);
    EXPECT_EQ(smRunSchedCommand({"WEEKLY", serverConsole, "query session"}, hasFailed), RC_NOTFOUND);
    EXPECT_FALSE(hasFailed); // "not found" is no failure
    ASSERT_TRUE(server.says(CS_SCHCMD_COMPLETE_SUCCESS));
    EXPECT_EQ(server.count(CS_SCHCMD_COMPLETE_FAILURE), 2u);
    std::string all;
    for (const ToldMessage& message : server.messages()) all += message.text + "\n";
    EXPECT_NE(all.find("NIGHTLY): KVQ2035E SHOW PATHS"), std::string::npos) << all;
    // The value after "pa=" is masked although the command is wrong, since the log shows the
    // command before its result.
    EXPECT_NE(all.find("DAILY starts: query session pa=?***?"), std::string::npos) << all;
}

// Here the server is its own storage agent.
TEST_F(WatchedServer, AnAgentsSessionIsPreemptedWhereItRuns)
{
    // The routine below captures nothing, so it shares these statics with the test. The answer is
    // atomic because the test sets it while sessions run in other threads.
    static std::atomic<std::uint16_t> answer;
    static std::string asked;
    static std::function<void()> meanwhile;
    // Plays the agent: it notes whom it is asked to cancel, lets the test act while the request is
    // open, and then answers. The last receive keeps the session until the caller is done.
    smSessionRoutines[SessionKind::libraryClient] = [](SmSession& sess, SignOn&) {
        const Verb verb = smRecvVerb(sess);
        using namespace vb::SrvCancelSess;
        asked = std::string(verb[sessId]) + std::to_string(verb[sessNum]) + std::string(verb[volume]);
        if (meanwhile) meanwhile();
        VerbBuilder response(VB_SrvCancelSessResp);
        (void)smSendVerb(sess, response.set(vb::SrvCancelSessResp::rc, answer));
        (void)smRecvVerb(sess);
    };
    server.add(ServerDefinition{
        .name = "SERVER1", .highAddress = "127.0.0.1", .lowAddress = std::to_string(server.port), .password = "OWN"});

    const Session sess = smBeginSession(MemoryConnection::pair().first);
    sess->id = "ANN";
    sess->agentName = "SERVER1";
    sess->agentSessNum = 77;
    // A refusal by the agent is reported as 11 and leaves the session as it was, with the mark of
    // a running preemption removed, so that a second attempt can succeed.
    answer = 3;
    EXPECT_EQ(smPreemptSession(*sess, "VOL1"), 11);
    EXPECT_EQ(asked, "ANN77VOL1");
    EXPECT_FALSE(smHasEnded(*sess) || sess->preemptInFlight) << "it can still end otherwise";
    answer = 0;
    EXPECT_EQ(smPreemptSession(*sess, "VOL1"), 0);
    EXPECT_EQ(sess->termReason, TermReason::preempted);
    // After a successful preemption the connection is closed, so flushing it fails.
    EXPECT_FALSE(sess->connection->flush());
    endSession(*sess);

    const Session cancelled = smBeginSession(MemoryConnection::pair().first);
    cancelled->id = "ANN";
    cancelled->agentName = "SERVER1";
    cancelled->agentSessNum = 78;
    answer = 3;
    // The cancel arrives while the agent has not yet answered. It is accepted but held back, and
    // takes effect when the preemption is over, even though the agent refuses.
    meanwhile = [&] {
        EXPECT_EQ(smCancelSessionByNum(cancelled->sessNum), cancelDone);
        EXPECT_FALSE(smHasEnded(*cancelled));
    };
    EXPECT_EQ(smPreemptSession(*cancelled, "VOL1"), 11);
    EXPECT_EQ(cancelled->termReason, TermReason::cancelled) << "the agent's refusal must not save it";
    // The function refers to a local variable of this test but is static itself, so it must be
    // cleared before the variable goes away.
    meanwhile = nullptr;
    endSession(*cancelled);
}
