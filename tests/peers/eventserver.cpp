// Events on their way between two servers: one is in this process, the other one a program of its own.
#include "accounts/settings.h"
#include "command/command.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "messages/server.h"
#include "messages/session.h"
#include "platform/pointcontrol.h"
#include "support/adminclient.h"
#include "support/program.h"
#include "support/server.h"

namespace
{
// Each command runs inside this process under the server console, so it acts on alpha. A result
// other than RC_OK is recorded with the command's text, and the commands after it still run.
void runOnConsole(std::initializer_list<std::string> commands)
{
    for (const std::string& command : commands) {
        AdmCmdDesc cmd;
        cmd.administrator = serverConsole;
        cmd.text = command;
        EXPECT_EQ(admCommand(cmd), RC_OK) << command;
    }
}

// The constructor sets up both ends before a test begins: beta gets its name, password and
// administrator through its own console, then alpha defines beta and begins event logging towards
// it. JOE is registered on both servers with the same password, so the same helpers can query
// either one.
class EventServerTest : public testing::Test
{
protected:
    EventServerTest()
    {
        beta.prepare("FORMAT 1 log=13 1 db=13");
        beta.start();
        for (const char* command : {"set crossdefine on", "set serverpassword betas", "register admin joe joes",
                                    "set servername beta", "grant authority joe classes=system"})
            beta.type(command);
        // The grant is the last command typed, so its message is the sign that beta has worked
        // through the list before alpha is told about it.
        EXPECT_TRUE(beta.says(ADM_AUTH_GRANTED));
        // The order matters: the server definition must exist before the event server that names
        // it, and logging begins last. The password "betas" has to match what beta was given
        // above. With crossdefine on at both ends beta learns of alpha too, which a later test
        // relies on when it defines alpha as its event server.
        runOnConsole({"register admin joe joes", "grant authority joe classes=system", "set servername alpha",
                      "set serverpassword alphas", "set serverhladdress 127.0.0.1",
                      "define server beta serverpassword=betas crossdefine=yes hladdress=127.0.0.1 lladdress=" +
                          std::to_string(beta.port),
                      "define eventserver beta", "begin eventlogging eventserver"});
    }
    // This body runs before beta and alpha are destroyed, so no hold or failure set by a test is
    // left when the servers end or the next test starts.
    ~EventServerTest() override { pointsForget(); }

    static AdminReply run(const Connection& to, const std::string& command)
    {
        return AdminClient(to, asAdmin("JOE"), "joes").run(command);
    }
    // The filter selects what the named server sent, as stored in the log of the server behind the
    // connection. The last column of each row is kept, one row to a line, so that callers can
    // search the whole as one string.
    static std::string eventsOf(const Connection& at, const std::string& server)
    {
        std::string lines;
        for (const auto& row : run(at, "query actlog originator=server servername=" + server).rows)
            lines += row.back() + "\n";
        return lines;
    }
    // Polls beta's log with a new connection each time. Any event from alpha that contains the
    // text counts, so a test needs words that don't turn up elsewhere.
    bool arrives(const std::string& text)
    {
        return untilTrue([&] { return eventsOf(beta.connect(), "alpha").find(text) != std::string::npos; });
    }

    TestServer alpha;
    // Declared after alpha because it takes its port from there: with alpha at 1500, beta gets
    // 1502. It is also destroyed first.
    TestProgram beta{"korbserver", alpha.port + 2};
};
} // namespace

TEST_F(EventServerTest, GetsTheEventsThatAreEnabledAndSaysWhoseTheyAre)
{
    runOnConsole({"issue message w one"});
    EXPECT_TRUE(arrives("one"));
    // Only the warning has the number 1497. The error has another one, passes the filter and marks
    // the point by which "two" would have come.
    runOnConsole({"disable events eventserver kvq1497", "issue message w two", "issue message e behind"});
    EXPECT_TRUE(arrives("behind")); // else the next command could still let "two" through
    runOnConsole({"enable events eventserver kvq1497", "issue message w three"});
    EXPECT_TRUE(arrives("three"));
    // Now the receiver does the filtering: alpha may send the warning, but beta keeps it out of
    // its activity log.
    EXPECT_EQ(run(beta.connect(), "disable events actlog kvq1497 servernames=alpha").rc, RC_OK);
    runOnConsole({"issue message w four", "issue message e five"});
    EXPECT_TRUE(arrives("five"));
    const std::string events = eventsOf(beta.connect(), "alpha");
    // With the parenthesis only a word straight after a closing one matches, so a logged command
    // such as "issue message w two" does not.
    EXPECT_EQ(events.find(") two"), events.npos) << events;
    EXPECT_EQ(events.find(") four"), events.npos) << events;

    // A restart of alpha begins event logging again.
    runOnConsole({"end eventlogging eventserver", "issue message e six"});
    alpha.halt();
    alpha.start();
    runOnConsole({"issue message e seven"});
    EXPECT_TRUE(arrives("seven"));
    EXPECT_TRUE(arrives("KVQ8000")) << eventsOf(beta.connect(), "alpha");
    // "six" was issued while logging was ended. As "seven" has arrived since, "six" is not merely
    // late.
    EXPECT_EQ(eventsOf(beta.connect(), "alpha").find(") six"), std::string::npos);
}

TEST_F(EventServerTest, GetsWhatHappenedWhileItWasAway)
{
    runOnConsole({"issue message e one"});
    EXPECT_TRUE(arrives("one"));
    // Set before beta stops, so that alpha can't slip past this point once its sending fails.
    pointHold("eventserver.rest");
    pointFail("eventserver.rest", 1);
    beta.stop();
    runOnConsole({"issue message e two", "issue message e three"});
    EXPECT_TRUE(pointAwait("eventserver.rest"));
    // alpha is still held here. Releasing it only after beta has started lets its next attempt
    // find a running server.
    beta.start();
    pointRelease("eventserver.rest");
    EXPECT_TRUE(arrives("two"));
    EXPECT_TRUE(arrives("three"));
    const std::string events = eventsOf(beta.connect(), "alpha"); // the last event was sent again, but stored once
    // Searching from both ends finds the same position for a single match, whereas a second copy
    // would move rfind further back.
    EXPECT_EQ(events.find(") one"), events.rfind(") one")) << events;

    // However often alpha has tried, it goes on.
    beta.stop();
    // At ten tries a second, 600 passes cover about a minute.
    for (unsigned pass = 1; pass <= 600; pass++) pointFail("eventserver.rest", 1, pass); // it tries ten times a second
    runOnConsole({"issue message e four"});
    EXPECT_TRUE(pointAwait("eventserver.rest", 12));
    beta.start();
    EXPECT_TRUE(arrives("four"));
}

TEST_F(EventServerTest, NoEventGoesBackToWhereItCameFrom)
{
    // From here on each server is the event server of the other, so an event from alpha could
    // travel back from beta.
    for (const char* command : {"define eventserver alpha", "begin eventlogging eventserver", "issue message e there"})
        EXPECT_EQ(run(beta.connect(), command).rc, RC_OK) << command;
    runOnConsole({"issue message e here"});
    EXPECT_TRUE(arrives("here"));
    EXPECT_TRUE(beta.says(EVENTLOG_CIRCULAR_EVENTSERVER));
    EXPECT_TRUE(untilTrue([&] { return eventsOf(alpha.connect(), "beta").find("there") != std::string::npos; }));
    // "there" contains "here", so the plain word would match the event that beta rightly sent. The
    // parenthesis tells them apart.
    EXPECT_EQ(eventsOf(alpha.connect(), "beta").find(") here"), std::string::npos);
}

TEST(EventLogSession, TakesWhatMakesSenseAndGoesOn)
{
    TestServer server;
    server.addSystemAdmin("JOE", "joes");
    server.add(ServerDefinition{.name = "PARTNER", .highAddress = "there", .lowAddress = "1", .password = "partners"});
    runOnConsole({"set serverpassword own"});
    TestClient partner(server.connect());
    // The test plays the sending server itself. It shows the password under which PARTNER is
    // defined here and expects this server's own in return.
    ASSERT_TRUE(partner.enter(asServer(SessionKind::eventServer), "partners", "own"));

    // 13999 and 15000 are refused while 14007 is taken and logged as 4007, and number 1497 is
    // refused with 13 inserts but taken with none. A line feed in the text becomes a blank in the
    // log.
    const struct {
        std::uint16_t number, inserts;
        std::uint8_t charset;
        std::string text;
        bool isTaken;
    } events[] = {
        {14007, 0, 21, "KVJ4007E of a client", true},
        {13999, 0, 21, "KVJ3999E of nobody", false},
        {15000, 0, 21, "KVJ5000E of nobody", false},
        {1497, 13, 21, "KVQ1497E too much", false},
        {1497, 0, 22, "\xD2\xE5\xD8\xF1\xF4\xF9\xF7\xC5\x40\xC1\xC2\xC3", true}, // KVQ1497E ABC
        {1497, 0, 21, "KVQ1497E first\nsecond", true},
    };
    for (const auto& event : events) {
        using namespace vb::EventLog;
        VerbBuilder verb(VB_EventLog);
        verb.set(vb::EventLog::event, event.number).set(severity, 'E').set(insertCount, event.inserts);
        verb.set(charset, event.charset).set(text, event.text);
        // The event in charset 22 goes without a trail, which makes the difference between the two
        // queries below.
        if (event.charset == 21) verb.set(sourceTrail, "ANN>PARTNER");
        // A successful send says nothing about whether the event is taken. It does show that a
        // refused one has not ended the session.
        EXPECT_TRUE(partner.send(verb));
    }
    const auto logged = [&] {
        std::string lines;
        const std::string query = "select severity,message,nodename from actlog where nodename='PARTNER'";
        for (const auto& row : AdminClient(server.connect(), asAdmin("JOE"), "joes").run(query).rows)
            lines += row[0] + " " + row[1] + " " + row[2] + "\n";
        return lines;
    };
    // The last event sent is awaited, so those before it have been dealt with when the whole log
    // is compared.
    EXPECT_TRUE(untilTrue([&] { return logged().find("first second") != std::string::npos; })) << logged();
    EXPECT_EQ(logged(), "E KVJ4007E of a client PARTNER\n"
                        "E KVQ1497E ABC PARTNER\n"
                        "E KVQ1497E first second PARTNER\n");
    const std::string query = "query actlog originator=server servername=partner";
    // Three events were logged for the node, but only the two with a source trail count as coming
    // from the server partner.
    EXPECT_EQ(AdminClient(server.connect(), asAdmin("JOE"), "joes").run(query).rows.size(), 2u);
    // A verb that doesn't belong in an event session ends it: nothing is received and the server
    // reports the sequence error.
    partner.send(VB_Ping);
    EXPECT_FALSE(partner.receive());
    EXPECT_TRUE(server.says(SESS_PROTO_OUTOFSEQ));
}
