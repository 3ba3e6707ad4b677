// Definitions of servers, from files and by the servers themselves.
#include "admin/deviceconfig/serversconfig.h"

#include "accounts/accounts.h"
#include "command/operands.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "platform/file.h"
#include "session/verbs/smcipher.h"
#include "support/client.h"
#include "support/server.h"

// Tests how definitions of other servers come into the directory: from lines in a file, through
// SETSTORAGESERVER, and over a session that the other server opens itself. The first test turns
// the directory into text, clears it, runs a line of the text through defineFrom and looks the
// server up again. The second signs on anew for each row of a table and sends one encrypted
// command. Its rows share the directory, so their order matters: later results depend on what
// earlier rows defined.
static bool contains(const std::string& text, const std::string& part) { return text.find(part) != text.npos; }

static AdmRc defineFrom(const std::string& lines) // runs the last DEFINE SERVER line
{
    // Without a line end after the command, end is npos and substr cuts at the end of the text, so
    // a single typed line works too. The text must contain DEFINE SERVER, or substr throws.
    const std::size_t begin = lines.rfind("DEFINE SERVER"), end = lines.find('\n', begin);
    AdmCmdDesc cmd;
    cmd.name = "DEFINE SERVER";
    cmd.text = lines.substr(begin, end - begin);
    EXPECT_EQ(pkTokenizeCommand(cmd.text, cmd.tokens), TokenRc::ok);
    return admDefineServerFromConfig(cmd);
}

TEST(ServerFiles, KeepDefinitionsWithoutTheDatabase)
{
    TestServer server;
    server.add(ServerDefinition{.name = "VAULT",
                                .highAddress = "vault.example",
                                .lowAddress = "1500",
                                .password = "SECRET1",
                                .nodeName = "US",
                                .nodePassword = "SECRET2"});
    const std::string lines = admServerConfigLines();
    // Both passwords contain SECRET, so one search shows that neither is written readably.
    EXPECT_FALSE(contains(lines, "SECRET")) << lines;
    // With the old definition still in the directory, the lookup would succeed without the line
    // having been read.
    serverDirectory.clear();
    EXPECT_EQ(defineFrom(lines), RC_OK);
    ServerDefinition read;
    ASSERT_EQ(admLookupServer("VAULT", read), admOk);
    EXPECT_EQ(read.highAddress + " " + read.lowAddress + " " + read.nodeName, "vault.example 1500 US");
    EXPECT_EQ(read.password + " " + read.nodePassword, "SECRET1 SECRET2");
    // A password may also stand in the line as clear text; it is read in capitals, so plain
    // becomes PLAIN.
    EXPECT_EQ(defineFrom("DEFINE SERVER TYPED HLA=here LLA=1 SERVERPA=plain"), RC_OK);
    ASSERT_EQ(admLookupServer("TYPED", read), admOk);
    EXPECT_EQ(read.password, "PLAIN");

    const std::string file = server.folder / "devices";
    options.deviceConfigFiles.set({file});
    const auto setStorageServer = [](const std::string& passwords) {
        AdmCmdDesc cmd;
        cmd.name = "SETSTORAGESERVER";
        cmd.text =
            cmd.name + " myname=agent myhladdress=here servername=store hladdress=there lladdress=1500 " + passwords;
        EXPECT_EQ(admSplitCommand(cmd), RC_OK);
        return admSetStorageServerCmd(cmd);
    };
    EXPECT_EQ(setStorageServer("mypassword=mine serverpassword='not/this'"), 1);
    EXPECT_EQ(setStorageServer("mypassword=mine serverpassword=theirs"), 0);
    // The refused password must not be quoted in a message.
    for (const ToldMessage& message : server.messages()) EXPECT_FALSE(contains(message.text, "not/this"));
    std::string written;
    ASSERT_EQ(fileReadAll(file, written), 0);
    EXPECT_EQ(defineFrom(written), RC_OK);
    ASSERT_EQ(admLookupServer("STORE", read), admOk);
    EXPECT_EQ(read.password, "THEIRS");
    // The same command also writes the options file. The text is compared in capitals, so the
    // spelling of the option there does not matter.
    ASSERT_EQ(fileReadAll(server.folder / "home/zoruzev.opt", written), 0);
    EXPECT_TRUE(contains(strUpper(written), "SERVERNAME STORE")) << written;
}

// A server that knows this server's password can define itself here, and change nothing else.
TEST(ServerRegistration, IsForTheServerItself)
{
    TestServer server;
    for (const char* command : {"set serverpassword own", "set serverhladdress 127.0.0.1", "set crossdefine on"}) {
        AdmCmdDesc cmd;
        cmd.administrator = serverConsole;
        cmd.text = command;
        EXPECT_EQ(admCommand(cmd), RC_OK);
    }
    server.add(ServerDefinition{.name = "VAULT", .highAddress = "vault", .lowAddress = "1", .password = "x"});
    // The port of AGENT traces the rows: 1 after the first, still 1 after the refused second, 3
    // after the third, which has the prefix X:AGENT: and the known password x, and still 3 after
    // the attempt with y.
    const struct {
        std::string name, command;
        int rc;
    } cases[] = {
        {"AGENT", "DEFINE SER AGENT HLA=here LLA=1 SERVERPA=x COMM=TCPIP", RC_OK},
        {"AGENT", "DEFINE SER AGENT HLA=here LLA=2 SERVERPA=x COMM=TCPIP", RC_EXISTS},
        {"AGENT", "X:AGENT:DEFINE SER AGENT HLA=here LLA=3 SERVERPA=x COMM=TCPIP", RC_OK},
        {"AGENT", "X:VAULT:DEFINE SER VAULT HLA=evil LLA=1 SERVERPA=x COMM=TCPIP", RC_NOAUTH},
        {"AGENT", "DEFINE SER OTHER HLA=here LLA=1 SERVERPA=x COMM=TCPIP", RC_NOAUTH},
        {"AGENT", "X:AGENT:DEFINE SER AGENT HLA=evil LLA=4 SERVERPA=y COMM=TCPIP", RC_EXISTS}, // with a wrong password
        {"*", "X:VAULT:DEFINE SER * HLA=evil LLA=1 SERVERPA=x COMM=TCPIP", RC_SYNTAX},
        {"AGENT", "REGISTER ADMIN EVIL EVIL", RC_NOAUTH},
        {"SERVER", "DEFINE SER SERVER HLA=here LLA=1 SERVERPA=x COMM=TCPIP", RC_OK},
        {"VAULT", "X:SERVER:'DEFINE'SERVER SERVER VAULT HLA=evil SERVERPA=x", RC_UNKNOWN},
    };
    for (const auto& test : cases) {
        TestClient peer(server.connect());
        // Sign-on is accepted for each of these names, defined or not; refusals come with the
        // answer to the command.
        ASSERT_EQ(peer.signOn(asServer(SessionKind::serverRegistration, test.name)), signOnAccepted);
        ASSERT_EQ(peer.prove("own"), AuthVerdict::accepted);
        std::vector<std::byte> text;
        ASSERT_TRUE(smEncrypt(peer.sess.key, std::as_bytes(std::span(test.command)), text));
        VerbBuilder verb(VB_AdmCmd);
        // The encrypted bytes may include zeros, so the field gets their length too.
        verb.set(vb::AdmCmd::command, {reinterpret_cast<const char*>(text.data()), text.size()});
        EXPECT_TRUE(peer.send(std::move(verb)));
        const Verb answer = peer.receive();
        ASSERT_EQ(answer.code(), VB_AdmCmdResp) << test.command;
        EXPECT_EQ(be16(answer[vb::AdmCmdResp::output].data()), test.rc) << test.command;
    }
    const auto agent = serverDirectory.find("AGENT"), vault = serverDirectory.find("VAULT");
    ASSERT_TRUE(agent && vault);
    EXPECT_EQ(agent->lowAddress + vault->highAddress, "3vault");
}
