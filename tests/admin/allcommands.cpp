// What holds for all commands of the catalogue, and how commands treat passwords.
#include <filesystem>
#include <fstream>
#include <set>

#include "accounts/server.h"
#include "accounts/settings.h"
#include "buildfolder.h"
#include "command/command.h"
#include "command/commandtable.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "output/stream.h"
#include "platform/file.h"
#include "support/adminclient.h"
#include "support/server.h"

namespace
{
// The tests go through commandTable and compare each entry with what the server does: whether it
// refuses, whether help lists the command, and which abbreviation reaches it. For this run() gives
// a command in the test's own thread under any administrator's name and keeps the name the server
// found in the text. Where the answer itself matters, an AdminClient signs on as a real client
// would. The last two tests follow passwords, first an enciphered one into a registration, then a
// plain one through many commands, answers, messages and files.
class AllCommands : public testing::Test
{
protected:
    AllCommands() { server.add(AdminRegistration{.name = "JOE", .password = "joes"}); }

    // Needs no sign-on or password: the name alone decides the rights. The output is thrown away,
    // so tests look at the return code and at `name`.
    AdmRc run(const std::string& text, const char* administrator = serverConsole)
    {
        const OutStream out = outOpenStream("AMENG", catchNothing, StreamType::command);
        AdmCmdDesc cmd;
        // The descriptor has only a plain pointer, so the stream must stay open until admCommand
        // has returned.
        cmd.out = out.get();
        cmd.administrator = administrator;
        cmd.text = text;
        const AdmRc rc = admCommand(cmd);
        // Kept for refused commands as well, so a test can check which command was recognised.
        name = cmd.name;
        outCancelStream(*out);
        outCloseStream(out);
        return rc;
    }

    // Commands of one word have a null object and are named by the verb alone.
    static std::string fullName(const AdmCommandInfo& info)
    {
        return info.object ? std::string(info.verb) + ' ' + info.object : info.verb;
    }

    TestServer server;
    std::string name; // of the last command
};
} // namespace

// Each administrator gives every command for which he has no right. The commands come without
// parameters, so RC_NOAUTH also shows that the right is checked before the syntax.
TEST_F(AllCommands, AreRefusedWithoutTheRight)
{
    const struct {
        const char* administrator;
        // The rights as bits. A class limited to some domains or pools has only the general bit,
        // so PIA must be refused where needsAllPolicy alone is asked, while PAUL is not.
        std::uint8_t rights;
        const char* classes;
    } cases[] = {{"JOE", needsNothing, nullptr},
                 {"PAUL", needsPolicy | needsAllPolicy, "POLICY"},
                 {"PIA", needsPolicy, "POLICY DOMAINS=STANDARD"},
                 {"SAM", needsStorage | needsAllStorage, "STORAGE"},
                 {"SUE", needsStorage, "STORAGE STGPOOLS=BACKUPPOOL"},
                 {"OTTO", needsOperator, "OPERATOR"},
                 {"ANA", needsAnalyst, "ANALYST"}};
    for (const auto& [administrator, rights, classes] : cases) {
        // JOE has no classes and is already registered by the fixture; the others are made here.
        if (classes) {
            server.add(AdminRegistration{.name = administrator, .password = "x"});
            EXPECT_EQ(run(std::string("GRANT AUTHORITY ") + administrator + " CLASSES=" + classes), RC_OK);
        }
        for (const AdmCommandInfo& info : commandTable) {
            // One common bit is enough to be allowed, so a command for needsPolicy | needsOperator
            // would be left out for PAUL and for OTTO. Entries that are only words are no commands
            // of their own.
            if (info.rights == needsNothing || info.rights & rights || info.agentUse == wordOnly) continue;
            const std::string command = fullName(info);
            EXPECT_EQ(run(command, administrator), RC_NOAUTH) << administrator << " gave " << command;
            EXPECT_EQ(name, command);
            // Quoting changes nothing for a single word, so the next check needs a command of two.
            if (!info.object) continue;
            EXPECT_EQ(run(pkQuote(command), administrator), RC_UNKNOWN) << "two words are no name";
        }
    }
    EXPECT_TRUE(server.says(ADM_NOT_AUTHORIZED));
}

// A command is either available and listed in help, or not listed and answered with
// RC_NOTAVAILABLE. An entry that has only one half of either pair fails.
TEST_F(AllCommands, StandInHelpOrSayThatTheyAreStillToCome)
{
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    const std::string help = joe.run("HELP COMMANDS").text + joe.run("HELP SHOW").text;
    for (const AdmCommandInfo& info : commandTable) {
        if (info.agentUse == wordOnly) continue;
        const bool isAvailable = !admResolveCmdName(info.verb, info.object ? info.object : "").empty();
        // The blank before and the colon after the name keep it from being found inside a longer
        // name.
        EXPECT_EQ(help.find(" " + fullName(info) + ": ") != std::string::npos, isAvailable) << fullName(info);
        if (isAvailable) continue;
        EXPECT_EQ(run(fullName(info)), RC_NOTAVAILABLE) << name;
    }
}

// Collects all names from the table and strikes out each one for which the help file tells a
// shortest form. What remains at the end has no help.
TEST_F(AllCommands, AreReachedByTheShortestFormThatHelpTells)
{
    std::set<std::string> names;
    for (const AdmCommandInfo& info : commandTable)
        if (info.agentUse != wordOnly) names.insert(fullName(info));
    std::ifstream help(KORB_BUILD_FOLDER "/generated/qvtameng.hlp");
    const std::string begin = "Shortest form: ";
    std::string title;
    for (std::string line; std::getline(help, line);) {
        // A heading holds a number, a blank and the name. The title stays valid for the lines
        // below it until the next heading.
        if (line.starts_with("2.")) title = line.substr(line.find(' ') + 1);
        // erase() gives 0 for titles that are not in the table and for those already done, so each
        // command is checked once.
        if (!line.starts_with(begin) || !names.erase(title)) continue;
        // The form ends at the first dot. In "Shortest form: XY Z." the beginning has 15
        // characters and the dot is at 19, which leaves the 4 characters "XY Z".
        const std::string shortest = line.substr(begin.size(), line.find('.') - begin.size());
        EXPECT_EQ(admNameOfLine(title), title);
        EXPECT_EQ(admNameOfLine(shortest), title) << shortest;
        // One character less must lead to another command or to none, or the help would not tell
        // the shortest form.
        EXPECT_NE(admNameOfLine(shortest.substr(0, shortest.size() - 1)), title) << "less would do than " << shortest;
    }
    // The message is built only if the check fails, and then the set has a first element.
    EXPECT_TRUE(names.empty()) << "there is no help for " << *names.begin();
}

TEST_F(AllCommands, TakePasswordsThatWereSavedEnciphered)
{
    const std::string saved = admFilePassword("SECRET", admGetServerName());
    // The command gets the enciphered form, yet SUE signs on below with the plain password, in
    // small letters.
    EXPECT_EQ(run("REGISTER ADMINX SUE " + saved, "SERVER_CONSOLE"), RC_OK);
    AdminClient sue(server.connect(), asAdmin("SUE"), "secret");
    // RC_NOTFOUND only says that no process is running; that the command was answered at all shows
    // that the sign-on worked.
    EXPECT_EQ(sue.run("QUERY PROCESS").rc, RC_NOTFOUND);
    // A damaged form must be refused, not taken as a password that happens to look like this.
    EXPECT_NE(run("REGISTER ADMINX TIM " + saved.substr(0, saved.size() - 2), "SERVER_CONSOLE"), RC_OK);
}

// Gives the bare names of the files below the folder. The search goes by length, so zero bytes in
// binary files do not end it.
static std::set<std::string> filesWith(const std::string& text, const std::string& folder)
{
    std::set<std::string> files;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(folder)) {
        std::string content;
        if (!entry.is_regular_file() || fileReadAll(entry.path(), content)) continue;
        if (memmem(content.data(), content.size(), text.data(), text.size())) files.insert(entry.path().filename());
    }
    return files;
}

// The password must appear in no answer, no message and no file of the server.
TEST_F(AllCommands, TellNobodyAPassword)
{
    // Digits look the same in capital and small letters, so the search also finds the password
    // where a command was converted.
    const std::string secret = "7316209458";
    EXPECT_EQ(run("GRANT AUTHORITY JOE CLASSES=SYSTEM"), RC_OK);
    AdminClient joe(server.connect(), asAdmin("JOE"), "joes");
    // Everything is traced into a file in the server's folder, so the search at the end covers the
    // trace as well.
    joe.run("trace enable *");
    EXPECT_EQ(joe.run("trace begin " + server.folder / "trace").rc, RC_OK);
    // Each @ stands for the password. Short forms, wrong words, open quotes and commands for
    // another server are included because errors like to repeat their input. The order matters:
    // the queries show what the commands before them defined, and the activity log comes last,
    // when it holds the messages of all the others.
    for (const char* const command : {"register node ann @",
                                      "update node ann @ contact=me",
                                      "upd n ann passexp=9 @",
                                      "reg n ann = @",
                                      "regster node ann @",
                                      "'register node' ann @",
                                      "register node ann x @",
                                      "reg n ann '@",
                                      "register node ann '@/'",
                                      "reg ad sue @",
                                      "upd ad sue @",
                                      "set serverpassword @",
                                      "define server south serverpassword=@ hla=1.2.3.4 lla=1",
                                      "update server south pa=@",
                                      "update server south serverpa=a @",
                                      "south:register node ann @",
                                      "define script add 'register node $1 $2'",
                                      "run add bob @ verbose=yes",
                                      "run add bob @ preview=yes",
                                      "query node ann f=d",
                                      "query admin sue f=d",
                                      "query server south f=d",
                                      "query server south f=macro",
                                      "query option",
                                      "query status",
                                      "select * from nodes",
                                      "select * from admins",
                                      "select * from servers",
                                      "select * from status",
                                      "select * from actlog",
                                      "query actlog"}) {
        std::string text = command;
        if (const std::size_t at = text.find('@'); at != text.npos) text.replace(at, 1, secret);
        const AdminReply reply = joe.run(text);
        // Rows come apart from the text in a reply, so both are joined before the search.
        std::string answer = reply.text;
        for (const auto& row : reply.rows)
            for (const std::string& value : row) answer += " " + value;
        // An empty answer would pass the next check without proving anything.
        EXPECT_FALSE(answer.empty()) << text;
        EXPECT_EQ(answer.find(secret), std::string::npos) << text << ":\n" << answer;
    }
    EXPECT_EQ(joe.run("trace end").rc, RC_OK);
    for (const ToldMessage& message : server.messages()) EXPECT_EQ(message.text.find(secret), std::string::npos);
    joe.leave();
    // Halted before the search, so that whatever the server writes while it ends is searched too.
    // Comparing with an empty set makes a failure name the files.
    server.halt();
    EXPECT_EQ(filesWith(secret, server.folder.path()), std::set<std::string>{});
}
