// Commands: how logs show them, and what keeps them from being run.
#include "command/command.h"

#include "accounts/accountsfixture.h"
#include "accounts/admin.h"
#include "accounts/serverdate.h"
#include "command/txn.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "platform/clock.h"
#include "process/scheduled.h"

// In doubt more is hidden than necessary. A password with a space but no quotes falls into two
// words, so surplus words are masked too, even the "boss" of an unquoted contact. If a line cannot
// be taken apart or its verb is unknown, only the first word is shown.
TEST(CommandLines, PasswordsAreMasked)
{
    const std::pair<const char*, const char*> cases[] = {
        {"reg n ann secret contact='the boss'", "reg n ann ?***? contact=\"the boss\""},
        {"UPDATE ADMIN joe 'se cret' passexp=9", "UPDATE ADMIN joe ?***? passexp=9"},
        {"set serverpassword secret", "set serverpassword ?***?"},
        {"register userid joe se cret contact=the boss", "register userid joe ?***? ?***? contact=the ?***?"},
        {"upd n ann passexp=9 secret", "upd n ann passexp=9 ?***?"},
        {"define server x pa=secret SERVERPA=secret hla=1", "define server x pa=?***? SERVERPA=?***? hla=1"},
        {"def ser x serverpa=se cret hla=1", "def ser x serverpa=?***? ?***? hla=1"},
        {"def dom x desc='the \"big\" one'", "def dom x desc=\"the \"\"big\"\" one\""},
        {"query node ann f=d", "query node ann f=d"},
        {"select node_name from nodes", "select node_name from nodes"},
        {"register adminx joe 0a1b", "register adminx joe ?***?"},
        {"def keyr keys.kdb pw=secret", "def keyr keys.kdb pw=?***?"},
        {"def sched x type=admin cmd='update node ann secret'", "def sched x type=admin cmd=\"update node ann ?***?\""},
        {"reg n ann 'secret", "reg ..."},
        {"regster node ann secret", "regster ..."},
        {"'register node ann secret'", "register ..."},
        {"def scr all 'register node ann secret' line=3", "def scr all ?***? line=3"},
        {"run all secret verbose=yes", "run all ?***? verbose=yes"},
        {"setopt exportkey 'secret'", "setopt exportkey ?***?"},
        {"setopt exportkye secret", "setopt ?***? ?***?"},
        {"setopt expinterval 25", "setopt expinterval 25"},
        {"south:reg n ann secret", "south: reg n ann ?***?"},
    };
    for (const auto& [text, shown] : cases) EXPECT_EQ(admMaskPasswords(text), shown);
}

namespace
{
class AnyCommand : public Administration
{
protected:
    // The console registers JOE, who has no authority at first. All runs of a test share `cmd`, so
    // an administrator or a session flag set once holds until it is changed.
    AnyCommand()
    {
        cmd.administrator = serverConsole;
        EXPECT_EQ(run("register admin joe joejoe"), RC_OK);
    }
    AdmRc run(const std::string& text)
    {
        cmd.text = text;
        return admCommand(cmd);
    }
    AdmCmdDesc cmd;
};
} // namespace

TEST_F(AnyCommand, NeedsARightEvenToLook)
{
    cmd.administrator = "JOE";
    EXPECT_EQ(run("query admin"), RC_OK);
    // Without this option JOE may query with no authority at all; with it he needs the operator
    // class, which he gets below. Help stays open to him.
    options.queryAuthority = queryByOperator;
    EXPECT_EQ(run("q admin"), RC_NOAUTH);
    EXPECT_EQ(run("help"), RC_OK);
    cmd.administrator = "NOBODY";
    EXPECT_EQ(run("query admin"), RC_INVADMIN);
    cmd.administrator = serverConsole;
    EXPECT_EQ(run("grant authority joe classes=operator"), RC_OK);
    cmd.administrator = "JOE";
    EXPECT_EQ(run("query admin"), RC_OK);
}

TEST_F(AnyCommand, WaitsUntilTheDateIsAccepted)
{
    constexpr std::int64_t year = 365 * 86400;
    const char* const deletion = "delete schedule night type=administrative";
    // Sets the date from which the jumps below are measured.
    ASSERT_EQ(admAcceptServerDate(), admOk);
    clockJump(year);
    cmd.session->mustAcceptDate = true;
    EXPECT_EQ(run("grant authority joe classes=system"), RC_OK);
    // There is no such schedule. RC_NOTFOUND therefore shows that the command got past the check
    // of the date, and RC_NOAUTH below that it did not.
    EXPECT_EQ(run(deletion), RC_NOTFOUND); // the console may do this before the date is accepted
    // JOE has the system class by now, so it is the date and not a lack of authority that stops
    // him.
    cmd.administrator = "JOE";
    EXPECT_EQ(run(deletion), RC_NOAUTH);
    EXPECT_EQ(run("query admin"), RC_OK);
    // One year ahead becomes one year behind the accepted date. Now even a query is refused, and
    // so are a rollback and a command for another server.
    clockJump(-2 * year);
    for (const char* command : {"query admin", "rollback", "south:query admin"}) EXPECT_EQ(run(command), RC_NOAUTH);
    for (const char* const administrator : {"JOE", serverConsole}) {
        const Scheduled scheduled({"NIGHT"}); // as if the schedule had begun before the clock went back
        // The session has no date to accept here, so the refusal comes from the scheduled run
        // itself, for the console as well.
        cmd.session->mustAcceptDate = false;
        cmd.administrator = administrator;
        EXPECT_EQ(run("query admin"), RC_NOAUTH);
    }
    cmd.administrator = "JOE";
    cmd.session->mustAcceptDate = true;
    EXPECT_EQ(run("accept date"), RC_OK);
    EXPECT_EQ(run(deletion), RC_NOTFOUND);
    // +1, -2 and +1 years add up to zero, so later tests find the clock where it was.
    clockJump(year);
}

TEST_F(AnyCommand, IsCheckedWithoutBeingRun)
{
    const struct {
        const char* text;
        AdmRc rc;
        bool maySchedule;
    } cases[] = {
        {"remove admin joe", RC_OK, true}, {"south:query admin", RC_OK, true}, {"define cursor", RC_OK, false},
        {"register", RC_SYNTAX, false},    {"nonsense", RC_UNKNOWN, false},    {"quit", RC_UNKNOWN, false},
    };
    for (const auto& [text, rc, expected] : cases) {
        // Starts as the opposite of what is expected, so a check that leaves it unset fails the
        // test.
        bool maySchedule = !expected;
        cmd.text = text;
        EXPECT_EQ(admCheckCommand(cmd, maySchedule), rc) << text;
        EXPECT_EQ(maySchedule, expected) << text;
    }
    // JOE is still there, so "remove admin joe" was checked but not carried out.
    EXPECT_EQ(run("query admin joe"), RC_OK);
}

TEST_F(AnyCommand, LeavesTheDeviceConfigurationToItsCommit)
{
    // Static, so that the lambda can count without capturing anything. It outlives the test, hence
    // the reset below.
    static int written;
    const std::string define = "define server south serverpassword=secret hladdress=1.2.3.4 lladdress=1500";
    written = 0;
    admOnDeviceChange([] { written++; });
    // The definitions now stay in an open transaction. The rollback must really undo the first, or
    // the same command could not succeed again.
    cmd.impliedCommit = false;
    EXPECT_EQ(run(define), RC_OK);
    EXPECT_EQ(run("rollback"), RC_OK);
    EXPECT_EQ(run(define), RC_OK);
    EXPECT_EQ(written, 0);
    EXPECT_EQ(run("commit"), RC_OK);
    EXPECT_EQ(written, 1);
    // From here a command commits by itself, so the deletion alone raises the count from 1 to 2.
    cmd.impliedCommit = true;
    EXPECT_EQ(run("delete server south"), RC_OK);
    EXPECT_EQ(written, 2);
    // The callback is not part of the fixture and would go on counting in later tests.
    admOnDeviceChange(nullptr);
}

TEST_F(AnyCommand, CanBeTheHaltByAnotherWord)
{
    EXPECT_EQ(run("enough"), RC_UNKNOWN);
    // Set with a capital and typed without one: the case does not matter.
    options.haltAlias.set("Enough");
    EXPECT_EQ(run("enough"), RC_OK);
    EXPECT_TRUE(pkIsHalting());
    // The halt is only a state of the process here; if it stayed, later tests would run in a
    // server that is halting.
    pkEndHalt();
}
