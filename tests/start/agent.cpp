// A storage agent and its server as two programs.
#include <sys/stat.h>

#include "buildfolder.h"
#include "platform/file.h"
#include "support/testfolder.h"

#include <gtest/gtest.h>

namespace
{
// Installs a server and an agent in a folder of its own and drives both through shell scripts. The
// constructor leaves a formatted database that knows agent1 but starts no SERVICE, so a script
// that needs the server starts and stops it itself. Each run replaces output, so says must be
// asked before the next run.
class AgentProcess : public testing::Test
{
protected:
    AgentProcess()
    {
        run("korbserver INSTALL PATH=server");
        run("korbagent INSTALL PATH=agent");
        EXPECT_EQ(fileReplace(folder / "server/zoruzev.opt", "TCPPORT " + port + "\nSHMPORT 77\n"), 0);
        EXPECT_EQ(run("korbserver FORMAT 1 log=9 1 db=17"), 0) << output;
        // Here theirs is the server's password and mine the agent's, so setUpAgent fits this
        // definition only with mine first and theirs second.
        EXPECT_EQ(fileReplace(folder / "setup", "set serverpassword theirs\ndefine server agent1 serverpassword=mine "
                                                "hladdress=127.0.0.1 lladdress=1\n"
                                                "define devclass common devtype=file directory=/tmp shared=yes\n"
                                                "define path agent1 common1 srctype=server desttype=drive "
                                                "library=common device=file directory=/tmp\n"),
                  0);
        EXPECT_EQ(run("korbserver RUNFILE setup"), 0) << output;
    }

    int setUpAgent(const std::string& passwords) // the start mode reads both passwords from its input
    {
        // printf turns a backslash and n in passwords into a line break, so two passwords arrive
        // as two lines. A quote or percent sign would not get through unchanged.
        return run("printf '" + passwords +
                   "' | korbagent SETSTORAGESERVER myname=agent1 myhladdress=127.0.0.1 servername=server1 "
                   "hladdress=127.0.0.1 lladdress=" +
                   port);
    }
    // Runs a shell script, which names the programs without folder and registry.
    int run(std::string script)
    {
        for (const std::string program : {"korbserver", "korbagent"})
            for (std::size_t at = 0; (at = script.find(program + " ", at)) != script.npos; at += program.size()) {
                // The text behind the name goes in first, while at still points to the name's
                // start.
                script.insert(at + program.size(), " -r " + folder.path() + "/registry");
                script.insert(at, KORB_BUILD_FOLDER "/");
                // With the loop's own step this moves at past the name just handled. Otherwise
                // find would meet the same name again without end.
                at += std::string(KORB_BUILD_FOLDER "/").size();
            }
        // The braces let 2>&1 cover each command of the script. They add a semicolon, so a script
        // must not end with one.
        FILE* const pipe = popen(("cd " + folder.path() + "; { " + script + "; } 2>&1").c_str(), "r");
        output.clear();
        // Reading ends only when no process holds the pipe any more. A background program still
        // has its stderr there, so scripts must kill and await what they start.
        for (char bytes[4096]; const std::size_t count = std::fread(bytes, 1, sizeof bytes, pipe);)
            output.append(bytes, count);
        return WEXITSTATUS(pclose(pipe));
    }
    bool says(const std::string& part) const { return output.find(part) != output.npos; }

    const TestFolder folder;
    // Test processes that run side by side mostly get different ports: process 123456 takes 23456.
    const std::string port = std::to_string(20'000 + getpid() % 10'000);
    std::string output;
};
} // namespace

TEST_F(AgentProcess, StartsWithItsServerAndOutlivesIt)
{
    EXPECT_EQ(run("korbagent SERVICE"), 1);
    EXPECT_TRUE(says("KVQ3613E")) << output; // no server is set yet
    // The file exists beforehand with mode 0644, so the check for 0600 at the end shows that the
    // mode of an existing file is narrowed too.
    ASSERT_EQ(run("touch agent/devconfig.txt; chmod 644 agent/devconfig.txt"), 0);
    EXPECT_EQ(setUpAgent("mine"), 1);
    EXPECT_TRUE(says("SERVERPASSWORD needs a value")) << output;
    ASSERT_EQ(setUpAgent("wrong\\ntheirs"), 0) << output;
    EXPECT_EQ(run("korbagent SERVICE"), 1);
    EXPECT_TRUE(says("KVQ3614E") && says("refused the connection")) << output;

    // Waits for 8010 in the log or for the end of the program started last; kill -0 only asks
    // whether it lives. Without that second condition a failed start would hang the test.
    const std::string await = "; until grep -q 8010 $log || ! kill -0 $!; do sleep 0.05; done; ";
    const std::string server = "log=server.log; korbserver SERVICE > $log & server=$!" + await;
    // The agent's exit code is kept at once, because kill and wait replace $?.
    EXPECT_EQ(run(server + "korbagent SERVICE; code=$?; kill $server; wait $server; exit $code"), 1);
    EXPECT_TRUE(says("KVQ3614E")) << output; // wrong password
    ASSERT_EQ(setUpAgent("mine\\ntheirs\\n"), 0) << output;
    // The agent lives through a hard kill of the server, then is itself killed and started again
    // beside the second server; the plain kill at the end must give 0. Each old log is removed
    // before a restart, or await could find the 8010 of the previous run.
    EXPECT_EQ(
        run(server + "log=agent.log; korbagent SERVICE > $log & agent=$!" + await +
            "kill -9 $server; wait $server; rm server.log; " + server +
            "log=agent.log; kill -9 $agent; wait $agent; rm $log; korbagent SERVICE > $log & agent=$!" + await +
            "kill $agent; wait $agent; code=$?; kill $server; wait $server; cat server.log agent.log; exit $code"),
        0)
        << output;
    EXPECT_TRUE(says("KVQ8012I")) << output;

    struct stat file {
    };
    ASSERT_EQ(stat((folder / "agent/devconfig.txt").c_str(), &file), 0);
    EXPECT_EQ(file.st_mode & 0777, 0600u);
    std::string lines;
    ASSERT_EQ(fileReadAll(folder / "agent/devconfig.txt", lines), 0);
    for (const char* secret : {"WRONG", "MINE", "THEIRS"}) EXPECT_EQ(lines.find(secret), lines.npos) << lines;
}
