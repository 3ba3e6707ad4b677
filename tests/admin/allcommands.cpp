// What holds for every command of the catalogue.
#include <fstream>
#include <set>

#include "command/admserver.h"
#include "command/admsettings.h"
#include "command/command.h"
#include "command/commandtable.h"
#include "kernel/strings.h"
#include "output/stream.h"
#include "server/smadmin.h"
#include "support/adminclient.h"
#include "support/server.h"

namespace
{
class AllCommands : public testing::Test
{
protected:
    AllCommands() { server.add(AdminRegistration{.name = "JOE", .password = "joes"}); }

    AdmRc run(const std::string& text, const char* administrator)
    {
        const OutStream out = outOpenStream("AMENG", catchNothing, StreamType::command);
        admCmdDesc cmd;
        cmd.out = out.get();
        cmd.administrator = administrator;
        cmd.text = text;
        const AdmRc rc = admCommand(cmd);
        name = cmd.name;
        outCancelStream(*out);
        outCloseStream(out);
        return rc;
    }

    TestServer server;
    std::string name; // that the command had
};
} // namespace

TEST_F(AllCommands, AreRefusedWithoutTheRight)
{
    for (const AdmCommandInfo& info : commandTable) {
        if (info.rights == needsNothing || info.agentUse == wordOnly) continue;
        const std::string command = info.object ? JoinStrings(info.verb, info.object, " ") : info.verb;
        EXPECT_EQ(run(command, "JOE"), RC_NOAUTH) << command;
        EXPECT_EQ(name, command);
    }
}

TEST_F(AllCommands, AreReachedByTheShortestFormThatHelpTells)
{
    std::set<std::string> names;
    for (const AdmCommandInfo& info : commandTable)
        if (info.agentUse != wordOnly) names.insert(info.object ? JoinStrings(info.verb, info.object, " ") : info.verb);
    std::ifstream help(KORB_BUILD_FOLDER "/generated/qvtameng.hlp");
    const std::string begin = "Shortest form: ";
    std::string title;
    for (std::string line; std::getline(help, line);) {
        if (line.starts_with("2.")) title = line.substr(line.find(' ') + 1);
        if (!line.starts_with(begin) || !names.erase(title)) continue;
        const std::string shortest = line.substr(begin.size(), line.find('.') - begin.size());
        EXPECT_EQ(admNameOfLine(title), title);
        EXPECT_EQ(admNameOfLine(shortest), title) << shortest;
        EXPECT_NE(admNameOfLine(shortest.substr(0, shortest.size() - 1)), title) << "less would do than " << shortest;
    }
    EXPECT_TRUE(names.empty()) << "there is no help for " << *names.begin();
}

TEST_F(AllCommands, TakePasswordsThatWereSavedEnciphered)
{
    const std::string saved = admFilePassword("SECRET", admGetServerName());
    EXPECT_EQ(run("REGISTER ADMINX SUE " + saved, "SERVER_CONSOLE"), RC_OK);
    smStartAdminSessions();
    AdminClient sue(server.connect(), asAdmin("SUE"), "secret");
    EXPECT_EQ(sue.run("QUERY PROCESS").rc, RC_NOTFOUND);
    EXPECT_NE(run("REGISTER ADMINX TIM " + saved.substr(0, saved.size() - 2), "SERVER_CONSOLE"), RC_OK);
}
