/*
 * Runs a storage agent in the test process against a real server in a child process. The
 * constructor forks and starts the same executable again with serveWord and two pipe descriptors,
 * which isServer() recognises and serve() uses. The server first tells its port, then answers each
 * command line with exactly one line, so command() must read one answer per word sent. connect()
 * uses the port to start the agent's side, and the destructor stops that side before it lets the
 * server end.
 */
#include "support/agent.h"

#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include "accounts/settings.h"
#include "db/tbtree.h"
#include "kernel/options.h"
#include "kernel/optiontable.h"
#include "kernel/serverstate.h"
#include "lanfree/dbsession.h"
#include "peers/agentdatabase_private.h"
#include "platform/file.h"
#include "policy/pmtables.h"
#include "session/methods/tcp.h"
#include "session/session.h"
#include "session/smcancel.h"
#include "start/agentstart.h"
#include "start/hooks.h"
#include "support/agentpath.h"
#include "support/server.h"

// ---- The server ----------------------------------------------------------------------------------------------------

static bool tell(int to, const std::string& line)
{
    return write(to, (line + "\n").data(), line.size() + 1) == static_cast<ssize_t>(line.size() + 1);
}

static std::string readLine(int from) // empty: the other process has ended
{
    std::string line;
    // Reads single bytes so that nothing after the newline is taken from the pipe and lost to the
    // next call. An empty line would look like the end of the other process.
    for (char next; read(from, &next, 1) == 1 && next != '\n';) line += next;
    return line;
}

static std::string examine()
{
    const auto isAgents = [](const Session& sess) { return sess->kind == SessionKind::agentDatabase; };
    const bool isIdle = untilTrue([] { return tmGetOldestTsn() == Tsn{}; });
    int faults = 0; // open work can look like a fault for a moment
    (void)untilTrue([&faults] { return (faults = dbVerify(nullptr)) == 0; });
    const std::vector<Session> sessions = smSessions();
    // Three fields: faults, open transactions and agent sessions. "0 0 1" means no faults, nothing
    // open and one agent connected.
    return std::to_string(faults) + " " + (isIdle ? "0" : "some") + " " +
           std::to_string(std::count_if(sessions.begin(), sessions.end(), isAgents));
}

static constexpr const char* serveWord = "--serve"; // followed by the descriptors for commands and answers

bool TestAgent::isServer(int count, char** words) { return count == 4 && words[1] == std::string(serveWord); }

void TestAgent::define(TestServer& server)
{
    server.add(ServerDefinition{.name = "AGENT", .highAddress = "here", .lowAddress = "1", .password = "AGENTS"});
    definePathFrom("AGENT");
    for (const char* const table : {"Test.Bits", "Test.Filespaces", "Test.Kinds", "Test.Others", "Test.Parts",
                                    "Test.Rows", "Test.Shared", "Test.Waits", policyDomains.name})
        peerOpenToAgents(table);
    set(&ServerSettings::serverPassword, std::string("SERVERS"));
}

int TestAgent::serve(char** words)
{
    const int in = std::atoi(words[2]), out = std::atoi(words[3]);
    TestServer server;
    define(server);
    server.add(NodeRegistration{.name = "ANN"});
    // Told only after the definitions are made, because the agent connects as soon as it has read
    // the port.
    tell(out, std::to_string(server.port));
    for (std::string line; !(line = readLine(in)).empty();) {
        if (line == "halt") {
            server.halt();
            tell(out, "halted");
        } else if (line == "start") {
            server.start();
            tell(out, "started");
        } else if (line == "cancel") {
            for (const Session& sess : smSessions()) EXPECT_EQ(smCancelSessionPtr(*sess), cancelDone);
            tell(out, untilTrue([] { return smSessions().empty(); }) ? "cancelled" : "still there");
        } else {
            tell(out, examine());
        }
    }
    return testing::Test::HasFailure();
}

// ---- The agent -----------------------------------------------------------------------------------------------------

std::string TestAgent::answer() { return readLine(fromServer); }

std::string TestAgent::command(const std::string& word)
{
    EXPECT_TRUE(tell(toServer, word));
    return answer();
}

// A void function of its own because the ASSERT macros return without a value, which a constructor
// does not allow. Defaults come first so that they do not undo the options set here. The names and
// passwords in the file must match those in define().
void TestAgent::connect(const std::string& port, const TestFolder& folder)
{
    optSetDefaults();
    options.agentServerName.set("SERVER1");
    options.deviceConfigFiles.set({folder / "devices"});
    const std::string lines = "SET STANAME AGENT\nSET STAPASSWORD AGENTS\nDEFINE SERVER SERVER1 HLADDRESS=127.0.0.1 "
                              "LLADDRESS=" +
                              port + " SERVERPASSWORD=SERVERS\n";
    ASSERT_EQ(fileReplace(folder / "devices", lines), 0);
    pkSetStorageAgent(true);
    pkSetStartDate(localDate());
    ASSERT_EQ(startIdentity(), 0);
    joinServer();
    ASSERT_EQ(lfStartTbSessPool(), 0);
    ASSERT_EQ(smInit(), 0);
    ASSERT_EQ(smRegisterCommMethod(commTcp, tcpOpen), 0);
    ASSERT_EQ(connectToServer(), 0);
}

TestAgent::TestAgent(bool queuesChanges)
{
    int down[2], up[2];
    // Each call gives 0 or -1, so the sum is 0 only if both pipes were made.
    EXPECT_EQ(pipe(down) + pipe(up), 0);
    process = fork();
    if (process == 0) {
        // If the child kept its copy of this writing end, its reads would never see the end of the
        // pipe after the agent closes toServer.
        close(down[1]);
        close(up[0]);
        const std::string in = std::to_string(down[0]), out = std::to_string(up[1]);
        execl("/proc/self/exe", "korbtests", serveWord, in.c_str(), out.c_str(), nullptr);
        // Reached only if execl fails. _exit skips the exit handlers and buffered output copied
        // from the test process.
        _exit(1);
    }
    close(down[0]);
    close(up[1]);
    toServer = down[1];
    fromServer = up[0];
    // Writing to a server that has died then makes tell() return false instead of killing the
    // tests. Set after the fork, as an ignored signal stays ignored through execl.
    signal(SIGPIPE, SIG_IGN);
    connect(answer(), folder);
    // Must follow connect(), which sets the options to their defaults.
    options.queueTableOperations = queuesChanges;
}

TestAgent::~TestAgent()
{
    smHalt();
    lfHaltTbSessPool();
    leaveServer();
    admHaltSettings();
    pkSetStorageAgent(false);
    // Closing the pipe gives serve() an empty line, which ends its loop. Waiting before this would
    // block both processes for good. The status is 0 only for a normal exit with code 0, so
    // expectations that failed in serve() can show up here.
    close(toServer);
    int status = 0;
    EXPECT_EQ(waitpid(process, &status, 0), process);
    EXPECT_EQ(status, 0);
    close(fromServer);
}
