// Administrators sign on over TCP and give commands.

#include <thread>

#include "command/command.h"
#include "kernel/paths.h"
#include "messages/command.h"
#include "messages/session.h"
#include "output/table.h"
#include "platform/file.h"
#include "session/smcancel.h"
#include "support/adminclient.h"
#include "support/server.h"

namespace
{
// Each test starts its own server, which knows the administrator JOE and four extra TEST commands
// besides its usual ones. An AdminClient signs on and sends a command; the server finds the
// handler, which writes to the stream in the descriptor, and the client gathers text, rows and
// return code into an AdminReply. The handlers share no state and learn everything from the
// descriptor. Where a test needs a right or a script first, console() gives the command directly
// as the server console, without a session.
class AdminSessions : public testing::Test
{
protected:
    AdminSessions()
    {
        // Static, so the four commands are registered once, by the first test that runs, and stay
        // for all later ones.
        static const AdmCommands commands{{"TEST FLAGS", tellFlags},
                                          {"TEST LINES", writeLines},
                                          {"TEST TABLE", writeTable},
                                          {"TEST TEXT", writeText}};
        server.add(AdminRegistration{.name = "JOE", .password = "joes"});
    }

    // Runs in the calling thread with no output stream set, so the return code is all a test
    // learns.
    static AdmRc console(const char* command)
    {
        AdmCmdDesc cmd;
        cmd.administrator = serverConsole;
        cmd.text = command;
        return admCommand(cmd);
    }
    // Writes the name and then each flag as a digit: JOE10 means JOE with implied commit and
    // without confirmation. The tilde reaches the client as a line end.
    static AdmRc tellFlags(AdmCmdDesc& cmd)
    {
        outPrintf(cmd.out, "%s%d%d~", cmd.administrator.c_str(), cmd.impliedCommit, cmd.confirms);
        return RC_OK;
    }
    // The third word is the number of lines. Without it the command practically never ends by
    // itself, which the test of ended sessions needs. The code it returns is not RC_OK, so a test
    // can tell that the code really came from the command.
    static AdmRc writeLines(AdmCmdDesc& cmd)
    {
        const int count = cmd.tokens.size() > 2 ? std::stoi(cmd.tokens[2].text) : INT_MAX;
        // Asking the stream before each line is what stops the endless form once its session is
        // gone.
        for (int i = 0; i < count && !outStreamIsCancelled(*cmd.out); i++) outPrintf(cmd.out, "Line %d~", i);
        return RC_NOTFOUND;
    }
    // Without a third word it succeeds and writes nothing, which gives the tests an empty answer.
    static AdmRc writeText(AdmCmdDesc& cmd)
    {
        if (cmd.tokens.size() > 2) outPrintf(cmd.out, "%s~", cmd.tokens[2].text.c_str());
        return RC_OK;
    }
    static AdmRc writeTable(AdmCmdDesc& cmd)
    {
        static constexpr Column columns[] = {{"Name", 10}, {"Values", 10}};
        {
            // The inner block destroys the table before the next outPrintf to the same stream, so
            // that line follows the rows.
            OutputTable table(cmd.out, columns);
            for (unsigned i = 0; i < 1000; i++) table.row("row", Cell::list({i, "and", std::string(100, 'x')}));
        }
        outPrintf(cmd.out, "after it~");
        return RC_OK;
    }

    TestServer server;
};
} // namespace

// With implied commit off, the new server name is still uncommitted when the second command runs.
// Only if the commands given by that command work in the same transaction do they show OTHER; a
// transaction of their own would show SERVER1.
TEST_F(AdminSessions, ACommandThatGivesOthersTakesThemIntoTheOpenTransaction)
{
    EXPECT_EQ(console("grant authority joe classes=system"), RC_OK);
    AdminClient admin(server.connect(), asAdmin("JOE"), "joes");
    const auto run = [&admin](const char* command) { return admin.run(command, {.impliedCommit = false}); };
    for (const bool isOpen : {true, false})
        for (const char* command : {"query system", "show configuration"}) {
            if (isOpen) {
                EXPECT_EQ(run("set servername other").rc, RC_OK);
            }
            const AdminReply reply = run(command);
            EXPECT_EQ(reply.rc, RC_OK);
            EXPECT_FALSE(reply.says(ADM_TXN_FAILED)) << command;
            const auto isStatus = [&](const auto& row) { return row[0] == (isOpen ? "OTHER" : "SERVER1"); };
            EXPECT_TRUE(std::any_of(reply.rows.begin(), reply.rows.end(), isStatus)) << command;
            // Ends the transaction in each turn, so the next one starts from SERVER1 again. The
            // turns with isOpen false also show that the rollback undid the name.
            EXPECT_EQ(run("rollback").rc, RC_OK);
        }
}

TEST_F(AdminSessions, CommandsGetTheirOutputAndReturnCode)
{
    for (const FunctionMap& functions : {oldClient, newClient}) { // DES and AES
        TestSignOn joe = asAdmin("JOE");
        joe.functions = functions;
        AdminClient admin(server.connect(), joe, "joes");
        // The defaults of run() are implied commit on and confirmation off, hence 10. The next
        // call turns both round, hence 01.
        EXPECT_EQ(admin.run("test flags").text, "JOE10\n");
        EXPECT_EQ(admin.run("test flags", {.impliedCommit = false, .confirms = true}).text, "JOE01\n");

        const AdminReply lines = admin.run("TEST LINES 10000");
        EXPECT_EQ(lines.rc, RC_NOTFOUND);
        EXPECT_TRUE(lines.text.starts_with("Line 0\nLine 1\n"));
        EXPECT_TRUE(lines.text.ends_with("Line 9998\nLine 9999\n"));

        const AdminReply table = admin.run("TEST TABLE");
        EXPECT_EQ(table.headings, (std::vector<std::string>{"Name", "Values"}));
        ASSERT_EQ(table.rows.size(), 1000u);
        // The list cell arrives as one value joined by commas, and row 999 is the last because the
        // numbers start at 0.
        EXPECT_EQ(table.rows[999], (std::vector<std::string>{"row", "999,and," + std::string(100, 'x')}));
        EXPECT_EQ(table.text, "after it\n");

        for (const char* wrong : {"", " ", "=", "nonsense", "TEST", "'"}) {
            const AdminReply reply = admin.run(wrong);
            EXPECT_TRUE(reply.rc == RC_SYNTAX || reply.rc == RC_UNKNOWN) << wrong << ": " << reply.rc;
        }
        // None of the wrong commands may cost the client its session.
        EXPECT_TRUE(admin.isServed());
    }
}

TEST_F(AdminSessions, ClientsCanAskForDocuments)
{
    const std::string headBegin = "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n<qvtresults ", end = "</qvtresults>";
    TestSignOn joe = asAdmin("JOE");
    joe.functions.set(wantsXml);
    joe.language = {24, 3, 0, 0, 1, 3};
    // Fills the rest up to 24 bytes with zeros.
    joe.language.resize(24);
    AdminClient admin(server.connect(), joe, "joes");
    const AdminReply lines = admin.run("TEST LINES 2000");
    EXPECT_EQ(lines.rc, RC_NOTFOUND);
    EXPECT_TRUE(lines.text.starts_with(headBegin)) << lines.text.substr(0, 200);
    EXPECT_NE(lines.text.find(">\nLine 0\nLine 1\n"), std::string::npos);
    EXPECT_TRUE(lines.text.ends_with("Line 1999\n" + end));
    // Output that already begins as a document is passed on as it is, without a second head and
    // end.
    EXPECT_EQ(admin.run("test text '<?xml own?>'").text, "<?xml own?>\n");
    // No output gives no document either, not an empty one.
    EXPECT_EQ(admin.run("test text").text, "");
    // The single character is also the first one of a document's mark, but it must still be
    // wrapped, and it is not escaped.
    EXPECT_TRUE(admin.run("test text <").text.ends_with(">\n<\n" + end)) << "shorter than the mark of a document";
    EXPECT_NE(admin.run("test text \xC3\xA4").text.find(">\n\xC3\xA4\n"), std::string::npos);
    // The byte C3 needs a second byte from 80 to BF, and the parenthesis is 28.
    EXPECT_EQ(admin.run("test text \xC3(").rc, -1) << "no UTF-8";

    // With this byte at 0 the answer is plain text although wantsXml is still set. It takes a new
    // client, as these values are given at sign-on.
    joe.language[4] = 0;
    EXPECT_EQ(AdminClient(server.connect(), joe, "joes").run("test text plain").text, "plain\n");
}

TEST_F(AdminSessions, GetFilesAsTheyAre)
{
    const std::string folder = psGetDistPath() + "web/webimage/";
    std::string image(100'000, '\n');
    // Every seventh byte counts on by 7 modulo 256, so all byte values occur, among them zero and
    // the tilde, between many line ends.
    for (std::size_t i = 0; i < image.size(); i += 7) image[i] = static_cast<char>(i);
    // The last byte is no line end, so one that was added or dropped on the way would show.
    image.back() = 'x';
    ASSERT_EQ(folderMake(folder), 0);
    ASSERT_EQ(fileReplace(folder + "korbtest.gif", image), 0);
    TestSignOn joe = asAdmin("JOE");
    EXPECT_EQ(AdminClient(server.connect(), joe, "joes").run("getfile korbtest.gif").text, image);
    joe.functions.set(wantsXml);
    joe.language = {24, 3, 0, 0, 1, 3};
    joe.language.resize(24);
    EXPECT_EQ(AdminClient(server.connect(), joe, "joes").run("getfile korbtest.gif").text, image);
}

TEST_F(AdminSessions, AnswerOtherVerbsAndRefuseTheRest)
{
    AdminClient admin(server.connect(), asAdmin("JOE"), "joes");
    // Taken before the request, so the server's time must lie between these and the time when the
    // answer is checked.
    const Date before = localDate(), beforeGmt = gmtDate();
    EXPECT_TRUE(admin.send(VB_TimeQry));
    const Verb time = admin.receive();
    ASSERT_EQ(time.code(), VB_TimeQryResp);
    // The first two bytes are the full year: 2024 / 100 is 20, while years counted from 1900 would
    // give 124 / 100 = 1.
    EXPECT_EQ(be16(&time.bytes()[vb::TimeQryResp::localDate.offset]) / 100, 20) << "a year as in all other verbs";
    const Date told = time[vb::TimeQryResp::localDate], toldGmt = time[vb::TimeQryResp::gmtDate];
    EXPECT_TRUE(before <= told && told <= localDate());
    EXPECT_TRUE(beforeGmt <= toldGmt && toldGmt <= gmtDate());
    // Together with the ten characters of the command's own words this fills the limit exactly.
    const std::string longest(admCommandLimit - std::strlen("test text "), 'x');
    EXPECT_EQ(admin.run("test text " + longest).text, longest + "\n");
    EXPECT_TRUE(admin.send(VB_BeginTxn));
    EXPECT_FALSE(admin.receive());
    EXPECT_TRUE(server.says(SESS_PROTO_OUTOFSEQ));

    AdminClient clear(server.connect(), asAdmin("JOE"), "joes"); // a command without encryption
    EXPECT_TRUE(clear.send(std::move(VerbBuilder(VB_AdmCmd).set(vb::AdmCmd::command, "HALT"))));
    EXPECT_FALSE(clear.receive());

    AdminClient agent(server.connect(), asAdmin("JOE", SessionKind::snmpAdmin), "joes");
    // The script does not exist yet, but the missing right is what gets reported. The grant below
    // then works for this session, which has already signed on.
    EXPECT_EQ(agent.run("run script").rc, RC_NOAUTH);
    for (const char* command : {"grant authority joe classes=operator", "define script script 'test flags'"})
        ASSERT_EQ(console(command), RC_OK);
    EXPECT_TRUE(agent.run("run script").text.starts_with("JOE10\n"));
    // The script contains this same command, but such a session may not give it directly.
    EXPECT_EQ(agent.run("TEST FLAGS").rc, -1);
    EXPECT_TRUE(server.says(SESS_SNMP_COMMAND_BAD));
}

TEST_F(AdminSessions, WhoEndsOneEndsItsCommand)
{
    // Returns only after the first part of the answer has come, so the command is surely running.
    // The newest session is taken to be the last in the list.
    const auto begin = [](AdminClient& admin) {
        EXPECT_TRUE(admin.give("TEST LINES"));
        EXPECT_EQ(admin.receive().code(), VB_AdmCmdResp);
        return smSessions().back()->sessNum;
    };
    AdminClient cancelled(server.connect(), asAdmin("JOE"), "joes");
    EXPECT_EQ(smCancelSessionByNum(begin(cancelled)), cancelDone);
    // The session ends in its own time, so the test waits until the list is empty before it begins
    // the next one.
    EXPECT_TRUE(untilTrue([] { return smSessions().empty(); }));

    AdminClient gone(server.connect(), asAdmin("JOE"), "joes");
    begin(gone);
    gone.leave();
    EXPECT_TRUE(untilTrue([] { return smSessions().empty(); }));

    AdminClient waits(server.connect(), asAdmin("JOE"), "joes"); // for rows that will not come for hours
    // Since no row is found, the server writes nothing and cannot learn from a failed write that
    // the client has left.
    EXPECT_TRUE(waits.give("SELECT a.colname FROM columns a, columns b, columns c WHERE a.colno+b.colno+c.colno<0"));
    waits.leave();
    EXPECT_TRUE(untilTrue([] { return smSessions().empty(); }));
}
