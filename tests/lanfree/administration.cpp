// Administrators and nodes sign on at a storage agent, which is a program of its own.
#include "accounts/accounts.h"
#include "accounts/eventrules.h"
#include "device/mms/mms.h"
#include "messages/command.h"
#include "messages/lanfree.h"
#include "session/signon/outbound.h"
#include "support/adminclient.h"
#include "support/agentpath.h"
#include "support/program.h"
#include "support/server.h"

namespace
{
// A server inside the test process and an agent as a separate process, each with the other's name,
// address and password. Directories and settings read in the tests are therefore the server's own,
// and changes made through the agent show up there.
class AgentAdministration : public testing::Test
{
protected:
    AgentAdministration()
    {
        // Port 1 is not where the agent listens; a test in which the server calls the agent
        // defines it again with agent.port.
        server.add(
            ServerDefinition{.name = "AGENT1", .highAddress = "127.0.0.1", .lowAddress = "1", .password = "MINE"});
        definePathFrom("AGENT1");
        set(&ServerSettings::serverPassword, std::string("THEIRS"));
        // JOE alone gets system rights below, so BOB can sign on but not change settings.
        for (const char* name : {"JOE", "BOB"}) server.add(AdminRegistration{.name = name, .password = "secret"});
        EXPECT_EQ(commit([](TmTxnDesc* txn) {
                      return admAnswerOfTable(systemAdmins.insert(txn, {adminDirectory.find("JOE")->id}));
                  }),
                  admOk);
        server.add(NodeRegistration{.name = "ANN", .password = "anns"});
        // The command has names and passwords in lower case while the server holds them in upper
        // case, and they still have to match.
        agent.prepare("SETSTORAGESERVER myname=agent1 mypassword=mine myhladdress=127.0.0.1 servername=server1 "
                      "serverpassword=theirs hladdress=127.0.0.1 lladdress=" +
                      std::to_string(server.port));
        agent.start();
    }
    // Each call opens a session of its own and signs on again.
    AdminReply run(const std::string& admin, const std::string& command) const
    {
        return AdminClient(agent.connect(), asAdmin(admin), "secret").run(command);
    }

    TestServer server;
    // Declared after the server, because its port is derived from the server's, and so destroyed
    // before it.
    TestProgram agent{"korbagent", server.port + 2};
};
} // namespace

TEST_F(AgentAdministration, ShowsAndChangesWhatTheServerHas)
{
    AdminReply reply = run("JOE", "query node a*");
    EXPECT_EQ(reply.rc, RC_OK) << reply.text;
    ASSERT_EQ(reply.rows.size(), 1u) << reply.text;
    EXPECT_EQ(reply.rows[0][0], "ANN");
    agent.type("query node");
    EXPECT_TRUE(agent.says(ADM_SERVER_ROUTE_NOT_ALLOWED)); // the agent's console cannot use the server

    EXPECT_EQ(run("BOB", "set accounting on").rc, RC_NOAUTH);
    for (const char* command : {"set accounting on", "set minpwlength 3", "set registration open"})
        EXPECT_EQ(run("JOE", command).rc, RC_OK) << command;
    // Read in the server itself; its name and password must not have been replaced by the agent's.
    const ServerSettings settings = admGetSettings();
    EXPECT_TRUE(settings.accounting && settings.openRegistration);
    EXPECT_EQ(settings.minPasswordLength, 3);
    EXPECT_EQ(settings.serverName + settings.serverPassword, "SERVER1THEIRS");
    reply = run("JOE", "query status");
    ASSERT_EQ(reply.rows.size(), 1u) << reply.text;
    // The agent answers for itself here, not for the server.
    EXPECT_EQ(reply.rows[0][0], "AGENT1");
    EXPECT_EQ(run("JOE", "show alltxninfo").rc, RC_OK);
    EXPECT_TRUE(run("JOE", "show dbscan objects").says(DBCLIENT_CMD_NOTSUPP));
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admAnswerOfTable(libraries.insert(txn, {.name = "ROBOT"})); }), admOk);
    EXPECT_EQ(run("JOE", "query library").rows.size(), 1u);

    EXPECT_EQ(run("JOE", "query eventrules nodename=ann").rc, RC_NOTFOUND);
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  return admElAddRule(txn, EventSource::node, {{}, 0, "FILE", "ALL", 255, "ANN"});
              }),
              admOk);
    EXPECT_EQ(run("JOE", "query eventrules nodename=ann").rows.size(), 1u);
}

TEST_F(AgentAdministration, IsOpenToWhomTheServerKnows)
{
    TestClient ann(agent.connect()), stranger(agent.connect()), bob(agent.connect());
    EXPECT_TRUE(ann.enter({.name = "ANN"}, "anns"));
    EXPECT_FALSE(stranger.enter({.name = "EVE"}, "eves"));
    EXPECT_FALSE(bob.enter(asAdmin("BOB"), "wrong"));
    // The failed sign-on may be counted at the server a little after the client has its refusal.
    EXPECT_TRUE(untilTrue([] { return adminDirectory.find("BOB")->badPasswords == 1; }));
    EXPECT_EQ(nodeDirectory.find("ANN")->clientVersion, protocolGeneration.version);
    {
        AdminClient joe(agent.connect(), asAdmin("JOE"), "secret");
        EXPECT_EQ(adminDirectory.usesOf("JOE"), 2); // by the sessions at the agent and at the server
        server.halt();
        // The session at the agent outlives the server, so the command gets a message instead of a
        // broken connection, while a new sign-on fails because the server is needed to check it.
        EXPECT_TRUE(joe.run("set accounting on").says(DBCLIENT_CMD_NO_SERVER));
        EXPECT_FALSE(TestClient(agent.connect()).enter(asAdmin("JOE"), "secret"));
        server.start();
    }
    EXPECT_EQ(run("JOE", "set accounting on").rc, RC_OK);
    EXPECT_TRUE(untilTrue([] { return adminDirectory.usesOf("JOE") == 0; }));
}

TEST_F(AgentAdministration, WaitsForAPath)
{
    const auto annGetsIn = [this] { return TestClient(agent.connect()).enter({.name = "ANN"}, "anns"); };
    EXPECT_TRUE(annGetsIn());
    EXPECT_EQ(commit([](TmTxnDesc* txn) { return admAnswerOfTable(naPaths.removeAll(txn)); }), admOk);
    EXPECT_FALSE(annGetsIn()); // a server without paths is no storage agent

    agent.stop();
    // Without a path the agent still starts and answers an administrator with the right password,
    // but nodes cannot enter.
    agent.start(AGENT_AWAITS_PATH);
    EXPECT_TRUE(run("JOE", "query status").says(AGENT_AWAITS_PATH));
    EXPECT_FALSE(TestClient(agent.connect()).enter(asAdmin("JOE"), "wrong"));
    EXPECT_FALSE(annGetsIn());
    server.add(ServerDefinition{.name = "AGENT1", // agent and server must agree on a key again
                                .highAddress = "127.0.0.1",
                                .lowAddress = std::to_string(agent.port),
                                .password = "MINE"});
    definePathFrom("AGENT1");
    // Turns the direction round: the server signs on at the agent, which needs the agent's real
    // port.
    const auto getsIn = [] {
        ServerSession session;
        return smServOpenSession({.server = "AGENT1", .mode = OpenMode::librarySharing}, session) == servOk;
    };
    EXPECT_TRUE(getsIn() && annGetsIn());

    // The manager of the server's library, which takes idle tapes back, signs on at the agent, too.
    server.add(ServerDefinition{
        .name = "ALPHA", .highAddress = "127.0.0.1", .lowAddress = std::to_string(server.port), .password = "THEIRS"});
    // Makes ALPHA the manager of a shared library before the server takes that name, under which
    // it then calls the agent.
    mmsPutLibrary({.name = "TAPES", .type = LibraryType::shared, .primaryManager = "ALPHA"});
    set(&ServerSettings::serverName, std::string("ALPHA"));
    // Under its new name the agent does not reach the server again, and Ann's end may still use the open session.
    EXPECT_TRUE(untilTrue(getsIn));
}
