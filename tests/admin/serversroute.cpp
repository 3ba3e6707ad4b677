// Two servers that know each other: one in this process, the other as a program of its own.
#include "command/command.h"
#include "messages/admin.h"
#include "messages/server.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "server/smadmin.h"
#include "session/methods/tcp.h"
#include "session/smcancel.h"
#include "support/adminclient.h"
#include "support/server.h"

namespace
{
class OtherServer // at whose console a test types
{
public:
    explicit OtherServer(int port) : port(port)
    {
        const std::string home = folder / "home", log = folder / "log",
                          program = KORB_BUILD_FOLDER "/korbserver -r " + (folder / "registry") + " ";
        const std::string lines = "TCPPORT " + std::to_string(port) + "\nSHMPORT " + std::to_string(port) + "\n";
        EXPECT_EQ(std::system((program + "INSTALL PATH=" + home + " >" + log).c_str()), 0);
        EXPECT_EQ(fileReplace(home + "/zoruzev.opt", lines), 0);
        EXPECT_EQ(std::system((program + "FORMAT 1 log=13 1 db=13 >" + log).c_str()), 0);
        console = popen((program + ">" + log).c_str(), "w");
    }
    ~OtherServer()
    {
        type("halt");
        EXPECT_EQ(pclose(console), 0) << told();
    }
    void type(const std::string& command)
    {
        std::fputs((command + "\n").c_str(), console);
        std::fflush(console);
    }
    template <typename... I> bool says(Message<I...> message)
    {
        const std::string number = "KVQ" + std::to_string(10'000 + message.number).substr(1);
        return untilTrue([&] { return told().find(number) != std::string::npos; });
    }
    Connection connect() const { return tcpOpen("127.0.0.1", std::to_string(port)); }

    const int port;

private:
    std::string told() const
    {
        std::string text;
        EXPECT_EQ(fileReadAll(folder / "log", text), 0);
        return text;
    }

    const TestFolder folder;
    FILE* console = nullptr;
};

AdmRc writeForEver(admCmdDesc& cmd)
{
    while (!outStreamIsCancelled(*cmd.out)) outPrintf(cmd.out, "more~");
    return RC_OK;
}
} // namespace

TEST(RoutedCommands, RunOnServersThatKnowEachOther)
{
    smStartAdminSessions();
    TestServer alpha;
    OtherServer beta(alpha.port + 2);
    for (const char* command :
         {"set crossdefine on", "set serverpassword betas", "register admin joe joes", "set servername beta"})
        beta.type(command);
    beta.type("grant authority joe classes=system");
    ASSERT_TRUE(beta.says(ADM_AUTH_GRANTED));
    for (const char* command : {"register admin joe joes", "grant authority joe classes=system", "set servername alpha",
                                "set serverpassword alphas", "set serverhladdress 127.0.0.1"}) {
        admCmdDesc cmd;
        cmd.administrator = serverConsole;
        cmd.text = command;
        EXPECT_EQ(admCommand(cmd), RC_OK) << command;
    }

    AdminClient joe(alpha.connect(), asAdmin("JOE"), "joes");
    const std::string there = " hladdress=127.0.0.1 lladdress=" + std::to_string(beta.port);
    EXPECT_TRUE(joe.run("define server beta serverpassword=wrong crossdefine=yes" + there).says(ADM_SERVER_CROSS_FAIL));
    AdminReply reply = joe.run("define server beta serverpassword=betas crossdefine=yes" + there);
    EXPECT_TRUE(reply.says(ADM_VVOLS_SERVER_DEFINED)) << reply.text;
    EXPECT_TRUE(joe.run("ping server beta").says(ADM_STOS_PING_CONTACT));

    const std::string macro = joe.run("query server beta format=macro").text;
    EXPECT_NE(macro.find("SERVERPASSWORD=?***?"), macro.npos) << macro;
    EXPECT_EQ(joe.run("query server beta format=gui").headings.size(), 43u);

    // There its definition of this server is shown, and used.
    reply = joe.run("beta: query server");
    EXPECT_EQ(reply.rc, RC_OK) << reply.text;
    ASSERT_EQ(reply.rows.size(), 1u) << reply.text;
    EXPECT_EQ(reply.rows[0][0], "ALPHA");
    EXPECT_TRUE(reply.says(SM_STOS_OUTPUT_BEGIN) && reply.says(SM_STOS_OUTPUT_COMPLETED));
    EXPECT_TRUE(joe.run("beta:ping server alpha").says(ADM_STOS_PING_CONTACT));

    // One of a group fails.
    for (const char* command : {"define server gone serverpassword=x hladdress=127.0.0.1 lladdress=1",
                                "define servergroup both", "define grpmember both beta,gone"})
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
    EXPECT_EQ(joe.run("ping server both").rc, RC_NOTFOUND);
    reply = joe.run("(both,beta)query server password=secret");
    EXPECT_TRUE(reply.says(ADM_STOS_IND_RESULT_ERROR)) << reply.text;
    EXPECT_EQ(reply.text.find("secret"), std::string::npos) << reply.text;

    EXPECT_EQ(joe.run("beta:halt").rc, RC_OK);
}

TEST(RoutedCommands, EndWithTheSessionThatGaveThem)
{
    static constexpr AdmCommandRow commands[] = {{"TEST MORE", writeForEver}};
    admRegisterCommands(commands);
    smStartAdminSessions();
    TestServer server; // sends them to itself
    server.add(AdminRegistration{.name = "JOE", .password = "joes"});
    server.add(ServerDefinition{
        .name = "SAME", .highAddress = "127.0.0.1", .lowAddress = std::to_string(server.port), .password = "any"});
    for (const bool isCancelled : {true, false}) {
        AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
        const std::uint32_t number = smSessions().front()->sessNum;
        EXPECT_TRUE(joe.give("same:test more"));
        EXPECT_EQ(joe.receive().code(), VB_AdmCmdResp);
        EXPECT_EQ(smSessions().size(), 3u); // with both ends of the other one
        if (isCancelled)
            EXPECT_EQ(smCancelSessionByNum(number), cancelDone);
        else
            joe.leave();
        EXPECT_TRUE(untilTrue([] { return smSessions().empty(); }));
    }
}
