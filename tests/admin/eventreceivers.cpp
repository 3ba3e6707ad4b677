// Event receivers, and the trace of one node.
#include "command/command.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "output/output.h"
#include "platform/file.h"
#include "support/adminclient.h"
#include "support/server.h"

namespace
{
class EventReceivers : public testing::Test
{
protected:
    EventReceivers()
    {
        server.add(AdminRegistration{.name = "ADMIN", .password = "admin"});
        AdmCmdDesc grant;
        grant.administrator = serverConsole;
        grant.text = "grant authority admin classes=system";
        EXPECT_EQ(admCommand(grant), RC_OK);
    }
    AdminReply run(const std::string& command)
    {
        return AdminClient(server.connect(), asAdmin("ADMIN"), "admin").run(command);
    }
    std::string contentOf(const std::string& name) const
    {
        std::string content;
        (void)fileReadAll(server.folder / "home/" + name, content);
        return content;
    }
    bool gets(const std::string& text)
    {
        return untilTrue([&] { return contentOf("events.txt").find(text) != std::string::npos; });
    }

    TestServer server{"FILETEXTEXIT events.txt\nFILEEXIT NO records\nUSEREXIT /nowhere/exit.so\n"};
};
} // namespace

TEST_F(EventReceivers, BeginWithTheServerAndEndWhenSomebodySaysSo)
{
    EXPECT_TRUE(server.says(EVENTLOG_STARTED));
    EXPECT_TRUE(server.says(EVENTLOG_RECEIVER_FAILED));
    run("enable events filetext kvq1497");
    run("issue message w one");
    EXPECT_TRUE(gets("one"));
    server.halt();
    server.start();
    run("issue message w two");
    EXPECT_TRUE(gets("two"));
    EXPECT_FALSE(fileExists(server.folder / "home/records"));

    run("evgen 1823"); // the message says that logging has ended
    run("issue message w three");
    EXPECT_TRUE(gets("three"));
    EXPECT_TRUE(run("end eventlogging filetext").says(EVENTLOG_ENDED));
    run("issue message w four");
    EXPECT_TRUE(outFlush(10'000)); // so that no receiver gets the event later
    EXPECT_TRUE(run("begin eventlogging filetext,file").says(EVENTLOG_STARTED));
    run("issue message w five");
    EXPECT_TRUE(gets("five"));
    const std::string events = contentOf("events.txt");
    EXPECT_EQ(events.find("four"), std::string::npos);
    EXPECT_LT(events.find("three"), events.find("FILETEXT receiver."));
    EXPECT_LT(events.find("FILETEXT receiver."), events.find("five"));
    EXPECT_TRUE(fileExists(server.folder / "home/records"));
}

TEST_F(EventReceivers, TellWhoBeginsThemWhyTheyCannot)
{
    const AdminReply reply = run("begin eventlogging snmp,userexit");
    EXPECT_TRUE(reply.says(EVENTLOG_RECEIVER_NOT_DEFINED)) << reply.text;
    EXPECT_NE(reply.text.find("/nowhere/exit.so"), std::string::npos) << reply.text;
}

TEST_F(EventReceivers, ATraceCanShowTheWorkOfOneNode)
{
    for (const char* name : {"ANN", "BOB"}) server.add(NodeRegistration{.name = name, .password = "secret"});
    for (const char* command : {"trace enable session", "trace focus nodename=ann", "trace begin trace.txt"})
        EXPECT_EQ(run(command).rc, RC_OK) << run("query trace").text;
    for (const char* name : {"BOB", "ANN", "BOB"})
        EXPECT_TRUE(TestClient(server.connect()).enter({.name = name}, "secret"));
    const auto sessions = [this] {
        const std::string trace = contentOf("trace.txt");
        std::size_t ends = 0;
        for (std::size_t at = 0; (at = trace.find(" ends", at)) != std::string::npos; at++) ends++;
        return ends;
    };
    EXPECT_TRUE(untilTrue([&] { return sessions() > 0; }));
    for (const char* command : {"trace end", "trace disable", "trace focusend all"}) run(command);
    EXPECT_EQ(sessions(), 1u) << contentOf("trace.txt");
}
