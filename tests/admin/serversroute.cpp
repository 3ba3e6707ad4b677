// Commands that a server passes on to another one, or to itself.
#include "accounts/accounts.h"
#include "command/command.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/server.h"
#include "messages/session.h"
#include "session/smcancel.h"
#include "session/smruncommand.h"
#include "support/adminclient.h"
#include "support/program.h"
#include "support/server.h"

namespace
{
// Serves as the TEST MORE command below. It returns only once its stream is cancelled, so if a
// cancel does not get through to the stream, the routed session stays open and the wait at the end
// of the last test fails.
AdmRc writeForEver(AdmCmdDesc& cmd)
{
    while (!outStreamIsCancelled(*cmd.out)) outPrintf(cmd.out, "more~");
    return RC_OK;
}
} // namespace

TEST(RoutedCommands, RunOnServersThatKnowEachOther)
{
    TestServer alpha;
    // admCommand acts on the server in this process, which is alpha. beta is a program of its own,
    // so its commands are typed at its console or routed to it.
    TestProgram beta("korbserver", alpha.port + 2);
    beta.prepare("FORMAT 1 log=13 1 db=13");
    beta.start();
    for (const char* command : {"set serverpassword betas", "register admin joe joes", "set servername beta"})
        beta.type(command);
    ASSERT_TRUE(beta.says(ADM_SETTING_CHANGED));
    // alpha needs a name, a password and an address of its own before the cross definition, which
    // makes beta define alpha in return.
    for (const char* command : {"register admin joe joes", "grant authority joe classes=system", "set servername alpha",
                                "set serverpassword alphas", "set serverhladdress 127.0.0.1"}) {
        AdmCmdDesc cmd;
        cmd.administrator = serverConsole;
        cmd.text = command;
        EXPECT_EQ(admCommand(cmd), RC_OK) << command;
    }

    AdminClient joe(alpha.connect(), asAdmin("JOE"), "joes");
    const std::string there = " hladdress=127.0.0.1 lladdress=" + std::to_string(beta.port);
    // beta refuses until its own crossdefine setting is on; the right password is not enough.
    AdminReply reply = joe.run("define server beta serverpassword=betas crossdefine=yes" + there);
    EXPECT_NE(reply.text.find("accepts no servers now"), reply.text.npos) << reply.text;
    beta.type("set crossdefine on");
    beta.type("grant authority joe classes=system");
    // Typed commands run in beta's own time, so the test waits for the message of the last one
    // before it tries again.
    ASSERT_TRUE(beta.says(ADM_AUTH_GRANTED));
    reply = joe.run("define server beta serverpassword=wrong crossdefine=yes" + there);
    EXPECT_TRUE(reply.says(ADM_SERVER_CROSS_FAIL)) << reply.text;
    EXPECT_NE(reply.text.find("passwords"), reply.text.npos) << reply.text;
    reply = joe.run("define server beta serverpassword=betas crossdefine=yes" + there);
    EXPECT_TRUE(reply.says(ADM_VVOLS_SERVER_DEFINED)) << reply.text;
    EXPECT_TRUE(joe.run("ping server beta").says(ADM_STOS_PING_CONTACT));
    EXPECT_TRUE(alpha.says(SESS_STARTED_SERVER));

    const std::string macro = joe.run("query server beta format=macro").text;
    // The macro shows a placeholder where the password would stand.
    EXPECT_NE(macro.find("SERVERPASSWORD=?***?"), macro.npos) << macro;
    EXPECT_EQ(joe.run("query server beta format=gui").headings.size(), 43u);

    reply = joe.run("beta: query server");
    EXPECT_EQ(reply.rc, RC_OK) << reply.text;
    // Nobody typed a DEFINE SERVER at beta, so its single row comes from the cross definition.
    ASSERT_EQ(reply.rows.size(), 1u) << reply.text;
    EXPECT_EQ(reply.rows[0][0], "ALPHA");
    EXPECT_TRUE(reply.says(SM_STOS_OUTPUT_BEGIN) && reply.says(SM_STOS_OUTPUT_COMPLETED));
    EXPECT_TRUE(joe.run("beta:ping server alpha").says(ADM_STOS_PING_CONTACT));

    // Whoever gives a command learns why the other server did not get it.
    for (const char* command : {"register admin sue hers", "register admin pat his",
                                "define server gone "
                                "serverpassword=x hladdress=127.0.0.1 lladdress=1"})
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
    // SUE now has the password hers here and another one at beta, PAT is registered here alone,
    // and gone points to port 1. The rows below go through these three causes.
    EXPECT_EQ(joe.run("beta:register admin sue another").rc, RC_OK);
    const struct {
        const char *name, *password, *command, *reason;
    } refused[] = {
        {"SUE", "hers", "beta:query node", "your password there is another one"},
        {"PAT", "his", "beta:query node", "you are not registered there"},
        {"JOE", "joes", "gone:query node", "cannot be reached at 127.0.0.1 port 1"},
        {"JOE", "joes", "ping server gone", "cannot be reached at 127.0.0.1 port 1"},
    };
    // Only the echoes of the commands below are to be counted: four rows, four echoes.
    alpha.forget();
    for (const auto& [name, password, command, reason] : refused) {
        reply = AdminClient(alpha.connect(), asAdmin(name), password).run(command);
        EXPECT_EQ(reply.rc, RC_ERROR);
        EXPECT_NE(reply.text.find(reason), reply.text.npos) << reply.text;
    }
    EXPECT_EQ(alpha.count(ADM_CMD_ECHO), std::size(refused));

    // For a schedule, the result of the routed command counts as if it had run here.
    const std::pair<const char*, bool> scheduled[] = {{"beta:backup db devclass=gone type=full", true},
                                                      {"beta:delete script gone", false},
                                                      {"beta,bteta:query node", true},
                                                      {"beta:query node", false}};
    for (const auto& [command, isFailure] : scheduled) {
        // Starting from the opposite value makes the check fail if smRunSchedCommand leaves the
        // flag alone.
        bool hasFailed = !isFailure;
        (void)smRunSchedCommand({"NIGHT", "JOE", command}, hasFailed);
        EXPECT_EQ(hasFailed, isFailure) << command;
    }

    EXPECT_EQ(joe.run("beta,bteta:query node").rc, RC_NOTFOUND);

    // One server of the group does not answer.
    for (const char* command : {"define servergroup both", "define grpmember both beta,gone"})
        EXPECT_EQ(joe.run(command).rc, RC_OK) << command;
    // PING SERVER does not accept a group here: the name is not found even though the group
    // exists.
    EXPECT_EQ(joe.run("ping server both").rc, RC_NOTFOUND);
    // beta is named directly and also through the group, and gone adds the failure. The reply must
    // not repeat the password typed in the command.
    reply = joe.run("(both,beta)query server password=secret");
    EXPECT_TRUE(reply.says(ADM_STOS_IND_RESULT_ERROR)) << reply.text;
    EXPECT_EQ(reply.text.find("secret"), std::string::npos) << reply.text;

    // beta ends here, so nothing after this may need it.
    EXPECT_EQ(joe.run("beta:halt").rc, RC_OK);
}

TEST(RoutedCommands, AskForANewPasswordAndLeaveTheOldOneAlone)
{
    TestServer server; // routes the commands to itself
    server.add(AdminRegistration{.name = "JOE", .password = "joes"});
    server.add(NodeRegistration{.name = "JOE", .password = "joes", .type = NodeType::server});
    server.add(ServerDefinition{
        .name = "SAME", .highAddress = "127.0.0.1", .lowAddress = std::to_string(server.port), .password = "any"});
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // The password is made 400 days old only after joe has signed on. His session goes on, while
    // the routed command signs on anew and meets the expired password.
    EXPECT_EQ(commit([](TmTxnDesc* txn) {
                  Administrator row;
                  if (const AdmAnswer answer = admLockAdmin(txn, "JOE", row)) return answer;
                  row.passwordDate = addDays(localDate(), -400);
                  return admUpdateAdmin(txn, row, &Administrator::passwordDate);
              }),
              admOk);
    const AdminReply reply = joe.run("same:query node");
    EXPECT_NE(reply.text.find("your password there has expired"), reply.text.npos) << reply.text;
    ServerDefinition same;
    ASSERT_EQ(admLookupServer("SAME", same), admOk);
    admReleaseServer("SAME");
    // No new node password may be left in the definition, and the sign-on below shows that the old
    // one still holds.
    EXPECT_EQ(same.nodePassword, "");
    TestClient node(server.connect());
    EXPECT_EQ(node.signOn({.kind = SessionKind::nodePassword, .type = ClientType::serverNode, .name = "JOE"}),
              signOnAccepted);
    EXPECT_EQ(node.prove("JOES"), AuthVerdict::accepted);
}

// Nothing else refers to this object; constructing it makes TEST MORE known as a command.
static const AdmCommands commands{{"TEST MORE", writeForEver}};

TEST(RoutedCommands, EndWithTheSessionThatGaveThem)
{
    TestServer server; // routes the commands to itself
    server.add(AdminRegistration{.name = "JOE", .password = "joes"});
    server.add(ServerDefinition{
        .name = "SAME", .highAddress = "127.0.0.1", .lowAddress = std::to_string(server.port), .password = "any"});
    for (const bool isCancelled : {true, false}) {
        AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
        // At this point joe's session is the only one, so the first in the list is his. The second
        // round relies on the wait at the end of the first.
        const std::uint32_t number = smSessions().front()->sessNum;
        EXPECT_TRUE(joe.give("same:test more"));
        // A first answer shows that the command is already writing, so the end of the session
        // meets it at work.
        EXPECT_EQ(joe.receive().code(), VB_AdmCmdResp);
        EXPECT_EQ(smSessions().size(), 3u); // the client's session, and both ends of the routed one
        if (isCancelled)
            EXPECT_EQ(smCancelSessionByNum(number), cancelDone);
        else
            joe.leave();
        EXPECT_TRUE(untilTrue([] { return smSessions().empty(); }));
    }
}
