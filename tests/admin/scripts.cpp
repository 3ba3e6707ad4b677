// Scripts whose commands take their time, and scripts that come from a configuration manager.
#include "command/scripts.h"

#include "accounts/accounts.h"
#include "accounts/lock.h"
#include "command/command.h"
#include "messages/command.h"
#include "platform/pointcontrol.h"
#include "profiles/cc.h"
#include "session/smcancel.h"
#include "support/adminclient.h"
#include "support/server.h"

static constexpr unsigned mostAtOnce = 16;
static std::atomic<unsigned> arrived;

// Waits until `mostAtOnce` commands have begun.
static AdmRc meetOthers(AdmCmdDesc& cmd)
{
    const unsigned number = ++arrived;
    outPrintf(cmd.out, "begin %u, ", number);
    EXPECT_TRUE(untilTrue([] { return arrived >= mostAtOnce; }));
    outPrintf(cmd.out, "and go on~end %u~", number);
    return number == 3 ? RC_SYNTAX : number == 4 ? RC_NOTFOUND : RC_OK;
}

static AdmRc writeForEver(AdmCmdDesc& cmd)
{
    for (arrived = 1; !outStreamIsCancelled(*cmd.out); pkDelayThread(1)) outPrintf(cmd.out, "more~");
    return RC_OK;
}

static const AdmCommands commands{{"TEST MEETING", meetOthers}, {"TEST WRITING", writeForEver}};

namespace
{
class CommandScripts : public testing::Test
{
protected:
    CommandScripts()
    {
        server.add(AdminRegistration{.name = "ADMIN", .password = "admin"});
        AdmCmdDesc grant;
        grant.administrator = serverConsole;
        grant.text = "grant authority admin classes=system";
        EXPECT_EQ(admCommand(grant), RC_OK);
    }
    static void write(const std::string& script, const std::vector<std::string>& lines)
    {
        EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                      std::uint32_t line = 0;
                      for (const std::string& text : lines)
                          if (const AdmAnswer answer = admAddScriptLine(txn, script, ++line, text)) return answer;
                      return admOk;
                  }),
                  admOk);
    }

    TestServer server;
};
} // namespace

TEST_F(CommandScripts, RunSixteenCommandsAtOnce)
{
    std::vector<std::string> lines(21, "test meeting");
    lines[0] = "parallel";
    write("MEETING", lines);
    arrived = 0;
    AdminClient admin(server.connect(), asAdmin("ADMIN"), "admin");
    const AdminReply reply = admin.run("run meeting");
    EXPECT_EQ(reply.rc, RC_SYNTAX); // the worst result of all commands
    EXPECT_TRUE(reply.says(ADM_SCRIPT_THREADS_FULL)) << reply.text;
    EXPECT_EQ(arrived, 20u);
    for (unsigned i = 1; i <= arrived; i++) {
        const std::string number = std::to_string(i);
        EXPECT_NE(reply.text.find("begin " + number + ", and go on\nend " + number + "\n"), std::string::npos)
            << "nobody writes in between: " << reply.text;
    }
}

TEST_F(CommandScripts, ReachNoEndOfTheStack)
{
    for (int i = 0; i < 200; i++) write("S" + std::to_string(i), {"run s" + std::to_string(i + 1)});
    AdminClient admin(server.connect(), asAdmin("ADMIN"), "admin");
    EXPECT_TRUE(admin.run("run s0").says(ADMC_SCRIPT_TOO_DEEP));
}

TEST_F(CommandScripts, EndWithTheirSession)
{
    write("LONG", {"parallel", "register node one", "serial", "register node two"});
    AdminClient admin(server.connect(), asAdmin("ADMIN"), "admin");
    AdminClient other(server.connect(), asAdmin("ADMIN"), "admin");
    pointHold("script.line");
    EXPECT_TRUE(admin.give("run long"));
    EXPECT_TRUE(pointAwait("script.line"));
    const AdminReply refused = other.run("delete script long");
    EXPECT_TRUE(refused.says(ADMC_SCRIPT_RUNNING)) << refused.text;
    EXPECT_EQ(smCancelSessionByNum(smSessions().front()->sessNum), cancelDone);
    pointsForget();
    EXPECT_TRUE(untilTrue([] { return !admScriptIsRunning("LONG"); }));
    EXPECT_FALSE(nodeDirectory.find("ONE"));
    EXPECT_FALSE(nodeDirectory.find("TWO"));

    write("ENDLESS", {"parallel", "test writing"});
    arrived = 0;
    EXPECT_TRUE(other.give("run endless"));
    EXPECT_TRUE(untilTrue([] { return arrived > 0; }));
    EXPECT_EQ(smCancelSessionByNum(smSessions().back()->sessNum), cancelDone);
    EXPECT_TRUE(untilTrue([] { return !admScriptIsRunning("ENDLESS"); }));
}

TEST_F(CommandScripts, ComeFromAConfigurationManager)
{
    write("DAILY", {"query node", "query admin"});
    write("DAYS", {"query node"});
    write("WEEKLY", {"query node"});
    std::vector<std::string> names;
    TmTxn changing(HERE);
    EXPECT_EQ(ccListExisting(changing, CcType::script, names), tbOk);
    EXPECT_EQ(names, (std::vector<std::string>{"DAILY", "DAYS", "WEEKLY"}));

    EXPECT_EQ(admLock(changing, LockType::command, "DAILY"), admOk);
    CcFate fate = ccGone;
    const auto remove = [&fate](const char* name) {
        return commit([&](TmTxnDesc* txn) { return admDeleteScriptObj(txn, name, CcDeletion::leftProfile, fate); });
    };
    EXPECT_EQ(remove("DAILY"), admLockConflict);
    changing.abort();
    EXPECT_EQ(remove("DAILY"), admOk);
    EXPECT_EQ(fate, ccGone);
    EXPECT_EQ(remove("DAILY"), admOk);
    EXPECT_EQ(fate, ccAbsent);
}
