// Sessions that the monitor ends.
#include "kernel/optiontable.h"
#include "session/signonfixture.h"
#include "session/smmonitor.h"

// Runs the session monitor against sessions made by hand and checks which of them it ends, and
// why. Most tests put a session into a state, pretend that some time has passed, run one monitor
// pass and read the reason left in the session. The limits come from the global options, which a
// test must set before the pass. The last test instead starts the monitor itself and waits for
// real clients to be dropped.
static constexpr std::uint64_t second = 1'000'000'000;

class Monitor : public testing::Test
{
protected:
    Monitor()
    {
        // The options are global and the tests change them, so they are reset here and again in
        // the destructor. Otherwise the limits of one test would decide the next.
        optSetDefaults();
        smInit();
    }
    ~Monitor() override { optSetDefaults(); }

    static Session begin()
    {
        const Session sess = smBeginSession(MemoryConnection::pair().first);
        sess->clientType = ClientType::node;
        sess->kind = SessionKind::node;
        return sess;
    }
    // The state begins at second 1 and the pass is told that it is second seconds + 1, so the
    // session has waited for exactly the given time: 899 means from 1 to 900. The pass takes no
    // session, only a time, so the session is ended here to keep it out of the passes of later
    // cases.
    static TermReason reasonAfter(SmSession& sess, std::uint64_t seconds)
    {
        sess.stateNs = second;
        smMonitorPass((seconds + 1) * second);
        endSession(sess);
        return sess.termReason;
    }
};

TEST_F(Monitor, EndsWhoWaitsTooLongForItsPeer)
{
    options.idleTimeoutMinutes = 15;
    options.commTimeoutSeconds = 60;
    // Limits are inclusive: 15 minutes are 900 seconds, so 899 is spared and 900 is not. A
    // signed-on session that runs through an agent is left alone, but before sign-on the
    // communication limit holds even for kinds and agents that are otherwise exempt.
    const struct {
        SessionKind kind;
        SessState state;
        std::uint64_t seconds;
        TermReason reason;
        const char* agent = "";
        bool isSignedOn = true;
    } cases[] = {
        {SessionKind::node, SessState::idleWait, 899, TermReason::none},
        {SessionKind::node, SessState::idleWait, 900, TermReason::idleTimeout},
        {SessionKind::node, SessState::recvWait, 59, TermReason::none},
        {SessionKind::node, SessState::recvWait, 60, TermReason::commTimeout},
        {SessionKind::admin, SessState::sendWait, 60, TermReason::commTimeout},
        {SessionKind::node, SessState::run, 99999, TermReason::none},
        {SessionKind::exportImport, SessState::idleWait, 99999, TermReason::none},
        {SessionKind::exportImport, SessState::recvWait, 60, TermReason::commTimeout},
        {SessionKind::serverExport, SessState::recvWait, 14000, TermReason::none},
        {SessionKind::serverNode, SessState::idleWait, 99999, TermReason::none},
        {SessionKind::libraryClient, SessState::idleWait, 99999, TermReason::none},
        {SessionKind::node, SessState::recvWait, 99999, TermReason::none, "AGENT"},
        {SessionKind::exportImport, SessState::recvWait, 60, TermReason::commTimeout, "", false},
        {SessionKind::libraryClient, SessState::sendWait, 60, TermReason::commTimeout, "", false},
        {SessionKind::agentProxy, SessState::recvWait, 60, TermReason::commTimeout, "AGENT", false},
    };
    for (const auto& [kind, state, seconds, reason, agent, isSignedOn] : cases) {
        const Session sess = begin();
        sess->kind = kind;
        sess->state = state;
        sess->inTxn = state != SessState::idleWait;
        sess->isSignedOn = isSignedOn;
        sess->agentName = agent;
        EXPECT_EQ(reasonAfter(*sess, seconds), reason) << static_cast<int>(kind) << " " << seconds;
    }
}

TEST_F(Monitor, EndsClientsThatAreTooSlow)
{
    constexpr std::int64_t tenMinutes = 600;
    constexpr std::uint64_t limit = 100 * 1024 * tenMinutes; // bytes at 100 KB/s
    // Exactly the limit in ten minutes is still too slow, twice as much is not. A threshold of 0
    // turns the check off, and an admin client is not measured.
    const struct {
        std::uint64_t bytes;
        std::int64_t seconds;
        TermReason reason;
        int threshold = 100;
        ClientType type = ClientType::node;
    } cases[] = {
        {limit, tenMinutes, TermReason::throughput},
        {limit * 2, tenMinutes, TermReason::none},
        {0, tenMinutes - 60, TermReason::none}, // has not lasted long enough
        {0, 0, TermReason::none},               // has not moved any data yet
        {0, tenMinutes, TermReason::none, 0},
        {0, tenMinutes, TermReason::none, 100, ClientType::admin},
    };
    for (const auto& [bytes, seconds, reason, threshold, type] : cases) {
        options.throughputDataThresholdKBPerSecond = threshold;
        options.throughputTimeThresholdMinutes = 10;
        const Session sess = begin();
        sess->clientType = type;
        sess->state = SessState::recvWait;
        sess->bytesReceived = bytes;
        // This time is taken from the real clock, unlike the made-up one of the pass. With 0
        // seconds the field stays unset, which means that no data has come. The single second of
        // waiting below is too short to be a reason by itself.
        if (seconds) sess->firstDataTime = dateToTime(localDate()) - seconds;
        EXPECT_EQ(reasonAfter(*sess, 1), reason) << bytes << " " << seconds;
    }
}

TEST_F(Monitor, LooksMoreOftenWhenTimesAreShort)
{
    // The rows hold idle minutes, communication seconds and the expected period. They agree with
    // the shorter limit deciding: 10 seconds give 2, 11 give 5, 60 give 15, 300 give 30 and 301
    // give 60.
    const int cases[][3] = {{1, 60, 15},  {15, 60, 15}, {15, 10, 2}, {15, 11, 5},
                            {1, 300, 15}, {5, 300, 30}, {9, 301, 60}};
    for (const auto& [idleMinutes, commSeconds, period] : cases) {
        options.idleTimeoutMinutes = idleMinutes;
        options.commTimeoutSeconds = commSeconds;
        EXPECT_EQ(smMonitorPeriodSeconds(), static_cast<unsigned>(period));
    }
}

TEST_F(SignOns, WhoStopsWhileHeSignsOnIsEnded)
{
    ASSERT_EQ(smMonitorStart(), 0);
    options.commTimeoutSeconds = 1;
    TestPeer silent, halfway;
    EXPECT_EQ(halfway.signOn(asAdmin("JOE", SessionKind::exportImport)), signOnAccepted);
    // One client has sent nothing and the other stopped after its sign-on was accepted. Both calls
    // wait until the monitor has ended the session at the other end.
    EXPECT_FALSE(silent.receive());
    EXPECT_FALSE(halfway.receive());
    smMonitorStop();
}
