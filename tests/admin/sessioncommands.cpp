// The commands that end and show sessions.
#include <thread>

#include "command/command.h"
#include "process/media.h"
#include "session/signonfixture.h"
#include "session/smmonitor.h"
#include "session/smruncommand.h"

// Tests the commands that cancel, query and show sessions by running them in this process and
// reading what they print. answerTo collects the output in one string and hands back the result
// code, and run keeps the code alone. The sessions they act on come from worker threads, from
// peers that sign on, or are begun by hand with made-up figures. They stand in the one list that
// smSessions gives, so a session left over from one step can change what the next one finds.
static std::string answerTo(const std::string& command, int& rc, const std::string& administrator = serverConsole)
{
    std::string answer;
    rc = smExecuteCommand(
        {administrator, command, 200, [&answer](std::string_view lines) { answer.append(lines).append("\n"); }});
    return answer;
}

static int run(const std::string& command)
{
    int rc = 0;
    answerTo(command, rc);
    return rc;
}

// The monitor runs for the length of each test. The base class is built before it starts and taken
// down after it stops, so the monitor does not outlive what SignOns sets up.
class Commands : public SignOns
{
protected:
    Commands() { EXPECT_EQ(smMonitorStart(), 0); }
    ~Commands() override { smMonitorStop(); }

    static std::uint32_t lastNumber() { return smSessions().back()->sessNum; }
};

TEST_F(Commands, CancelEndsSessionsWhereverTheyWait)
{
    enum Wait { sending, receiving, watching };
    for (const Wait wait : {sending, receiving, watching}) {
        SCOPED_TRACE(wait);
        // The verb of 1000 bytes does not fit into a connection with room for 100, so the sending
        // thread has to wait for a client that does not read.
        constexpr std::size_t room = 100;
        const auto [client, server] = MemoryConnection::pair(room);
        std::atomic<std::uint32_t> number{0};
        // The thread uses number and wait by reference, so it must be joined before this round of
        // the loop ends.
        const auto work = [&, connection = server] {
            const Session sess = smBeginSession(connection);
            sess->clientType = ClientType::admin;
            number = sess->sessNum;
            const OutStream stream = outOpenStream("AMENG", catchNothing, StreamType::command);
            {
                // The number is already known to the test's thread, which may cancel at this
                // moment, so the stream is set under the mutex.
                const Locked locked(sess->mutex);
                sess->adminStream = stream;
            }
            std::vector<std::byte> verb(1000);
            verbWriteHeader(verb.data(), VB_AdmCmdResp, verb.size());
            if (wait == sending) {
                // Sending may only fill a buffer and succeed; then the flush is what has to fail.
                EXPECT_FALSE(smSendVerb(*sess, verb) && smFlushVerb(*sess));
            } else if (wait == receiving) {
                EXPECT_FALSE(smRecvVerb(*sess));
            } else {
                EXPECT_EQ(outReadStream(*stream, verb), 5);
            }
            EXPECT_EQ(sess->termReason, TermReason::cancelled);
            outCloseStream(stream);
            endSession(*sess);
            return 0;
        };
        ThreadIndex thread = -1;
        ASSERT_EQ(pkCreateThread("session", work, &thread), 0);
        // The watching thread waits for its stream and not on the connection, so there is no
        // waiting end to await in that case.
        if (wait != watching) client->awaitWaitingEnd();
        while (number == 0) std::this_thread::yield();
        EXPECT_EQ(run("cancel session " + std::to_string(number)), RC_OK);
        pkJoinThread(thread);
        EXPECT_EQ(run("can ses " + std::to_string(number)), RC_NOTFOUND);
    }
}

TEST_F(Commands, ACancelledClientIsToldAtItsNextSignOn)
{
    TestPeer first, second, admin;
    for (TestPeer* const peer : {&first, &second}) {
        EXPECT_EQ(peer->signOn({.name = "ANN"}), signOnAccepted);
        EXPECT_EQ(peer->prove("secret"), AuthVerdict::accepted);
    }
    EXPECT_EQ(admin.signOn(asAdmin("JOE")), signOnAccepted);
    EXPECT_EQ(admin.prove("joes"), AuthVerdict::accepted);
    EXPECT_EQ(run("cancel session al"), RC_OK);
    EXPECT_FALSE(first.receive() || second.receive());
    EXPECT_TRUE(admin.send(VB_Ping) && admin.receive().code() == VB_Ping);
    TestPeer again;
    EXPECT_EQ(again.signOn({.name = "ANN"}), signOnAfterCancel);
}

TEST_F(Commands, WrongOnesSayWhatIsWrong)
{
    TestPeer exporter;
    EXPECT_EQ(exporter.signOn(asAdmin("JOE", SessionKind::serverExport)), signOnAccepted);
    const std::string number = std::to_string(lastNumber());
    const struct {
        std::string command;
        int rc;
        const char* told;
        const char* administrator = serverConsole;
    } cases[] = {
        {"cancel", RC_SYNTAX, "2021"},
        {"cancel nothing", RC_UNKNOWN, "2000"},
        {"cancel session", RC_SYNTAX, "2022"},
        {"cancel session 0", RC_SYNTAX, "2020"},
        {"cancel session a", RC_SYNTAX, "2020"},
        {"cancel session 1x", RC_SYNTAX, "2020"},
        {"cancel session number=1", RC_SYNTAX, "2022"}, // as for all commands
        {"cancel session 1 2", RC_SYNTAX, "2023"},
        {"cancel session 99999", RC_NOTFOUND, "0491"},
        {"cancel session " + number, RC_OK, "0495"},
        {"cancel session " + number, RC_NOAUTH, "2035", "JOE"},
        {"query session abc", RC_SYNTAX, "2020"},
        {"query session 0", RC_SYNTAX, "2020"},
        {"query session 5 6", RC_SYNTAX, "2023"},
        {"query session f=x", RC_SYNTAX, "2020"},
        {"query session mintime=0", RC_SYNTAX, "2020"},
        {"query session mintime=123456789", RC_SYNTAX, "2020"},
        {"query session 99999", RC_NOTFOUND, "2034"},
        {"show sessions", RC_NOAUTH, "2035", "JOE"},
    };
    for (const auto& [command, rc, told, administrator] : cases) {
        int answered = 0;
        const std::string answer = answerTo(command, answered, administrator);
        EXPECT_EQ(answered, rc) << command;
        EXPECT_NE(answer.find(told), std::string::npos) << command << ": " << answer;
    }
    // Cancelling the exporter's session was answered with RC_OK, yet the session has not been
    // marked to end.
    EXPECT_EQ(smSessions().back()->termReason, TermReason::none);
}

// Begins a session with no client behind it and no sign-on. No thread serves it, so the caller
// must end it with endSession.
static Session beginClient(const std::string& name)
{
    const Session sess = smBeginSession(MemoryConnection::pair().first);
    const Locked locked(sess->mutex);
    sess->clientType = ClientType::node;
    sess->id = name;
    sess->platform = "TestOS";
    return sess;
}

TEST_F(Commands, QuerySessionShowsWhatTheyDoAndWaitFor)
{
    const Session slow = beginClient("SLOW"), fast = beginClient("FAST"), fresh = beginClient("FRESH");
    slow->signedOnAs = "PROXY";
    // 1536 / 1024 gives 1.5 K and 5 * 2^30 gives 5.0 G, while 1023 stays below the first unit and
    // is shown in full.
    slow->bytesSent = 1023;
    slow->bytesReceived = 1536;
    fast->bytesReceived = std::uint64_t{5} << 30;
    // 540 seconds are 9 minutes, between the thresholds 10 and 8 used below. SLOW moved 2559 bytes
    // in that time, about 5 a second, and FAST about 10 million a second. FRESH has no first data
    // and is in none of these lists.
    slow->firstDataTime = fast->firstDataTime = dateToTime(localDate()) - 540;
    // The media note goes to the session set for this thread. It must live until the queries are
    // done, or SLOW would no longer show MediaW.
    pkSetThreadSession(slow->sessNum);
    const MediaNote mount({MediaState::outputMountWait, "TAPE"});
    pkSetThreadSession(0);

    int rc = 0;
    const std::string all = answerTo("q ses", rc), details = answerTo("q ses f=d", rc);
    for (const char* const expected : {"MediaW", "1,023", "1.5 K", "5.0 G", "SLOW (PROXY)", "FRESH", "TestOS"})
        EXPECT_NE(all.find(expected), std::string::npos) << expected << " in " << all;
    EXPECT_EQ(all.find("TAPE"), std::string::npos);
    EXPECT_NE(details.find("TAPE,SCRATCH VOLUME,("), std::string::npos) << details;
    EXPECT_NE(answerTo("q ses f=gui", rc).find("1,536"), std::string::npos); // for programs the number is exact

    // Gives the names in the order of its own loop, whatever the order in the answer, so SLOWFAST
    // means both.
    const auto listed = [&](const std::string& operands) {
        const std::string answer = answerTo("query session " + operands, rc);
        std::string names;
        for (const char* const name : {"SLOW", "FAST", "FRESH"})
            if (answer.find(name) != std::string::npos) names += name;
        return names;
    };
    EXPECT_EQ(listed(std::to_string(fast->sessNum)), "FAST");
    EXPECT_EQ(listed("mintimethreshold=10"), "");
    EXPECT_EQ(listed("mintimethreshold=8"), "SLOWFAST");
    EXPECT_EQ(listed("maxthroughput=100"), "SLOW");
    EXPECT_NE(answerTo("show sess", rc).find("SLOW (PROXY)"), std::string::npos);
    for (const Session& sess : {slow, fast, fresh}) endSession(*sess);
}

TEST_F(Commands, DisplaysOfTheProgramShowSomething)
{
    // Checks no content, only that each display succeeds and prints more than ten characters.
    for (const char* const item : {"affinity", "paths", "mutex", "mutex all", "condvar", "threads", "threads full",
                                   "memory", "memutil 0", "regkey", "affinitycluster"}) {
        int rc = 0;
        EXPECT_GT(answerTo(std::string("show ") + item, rc).size(), 10u) << item;
        EXPECT_EQ(rc, RC_OK) << item;
    }
}
