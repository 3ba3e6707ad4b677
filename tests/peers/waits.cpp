// Transactions and sessions that wait for each other, are held, or block others.
#include "command/command.h"
#include "db/dbshow.h"
#include "db/table.h"
#include "db/tm_private.h"
#include "kernel/check.h"
#include "kernel/options.h"
#include "messages/command.h"
#include "messages/session.h"
#include "session/resourcewait.h"
#include "support/adminclient.h"
#include "support/server.h"

namespace
{
// The sessions in these tests all belong to the same administrator and are told apart by number.
// Most tests fight over the node ANN, which is registered here.
class Administrators : public testing::Test
{
protected:
    Administrators()
    {
        server.add(AdminRegistration{.name = "ADMIN", .password = "admin"});
        server.add(NodeRegistration{.name = "ANN"});
        EXPECT_EQ(console("grant authority admin classes=system"), RC_OK);
    }
    static AdmRc console(const std::string& text)
    {
        AdmCmdDesc cmd;
        cmd.administrator = serverConsole;
        cmd.text = text;
        return admCommand(cmd);
    }

    struct Admin : AdminClient {
        // The base class connects first, and the newest session is then the last in the server's
        // list. This holds only while sessions are opened one after the other.
        explicit Admin(const TestServer& server)
            : AdminClient(server.connect(), asAdmin("ADMIN"), "admin"), number(smSessions().back()->sessNum)
        {
        }
        // Without the implied commit the transaction stays open after the command, and with it its
        // locks, until a later commit or the end of the session.
        AdminReply change(const std::string& command) { return run(command, {.impliedCommit = false}); }
        const std::uint32_t number;
    };
    static bool isThere(const Admin& admin) { return smFindSession(admin.number) != nullptr; }

    TestServer server;
};
} // namespace

namespace
{
struct Item {
    std::uint32_t id = 0;
    std::string text{};
};
const Table<Item> items{"Test.Waits", 1, {&Item::id, &Item::text}};
} // namespace

static constexpr std::uint64_t minute = 60'000'000'000;

// A moment at which any wait that has already begun is past its limit. Handing it to the check
// spares the test the real wait: a limit of 60 minutes adds 3.6 trillion nanoseconds to the clock.
static std::uint64_t afterResourceTimeout()
{
    return clockMonotonicNs() + static_cast<std::uint64_t>(options.resourceTimeoutMinutes) * minute;
}

// ---- Waiting for a lock --------------------------------------------------------------------------------------------

TEST_F(Administrators, WaitForALockAsLongAsTheyMay)
{
    Admin holder(server), waiter(server), watcher(server);
    const auto isShown = [&] {
        return watcher.run("show resqueue").text.find("waits for a lock (admin node name)") != std::string::npos;
    };
    // Not committed, so the holder keeps the lock on ANN through both waits below.
    EXPECT_EQ(holder.change("update node ann contact=me").rc, RC_OK);
    EXPECT_FALSE(isShown());
    // Only sends the command. Waiting for the answer here would block the test, since the holder
    // doesn't let go.
    EXPECT_TRUE(waiter.give("update node ann contact=you"));
    EXPECT_TRUE(untilTrue(isShown));
    // Checked with the present time, the wait is still within its limit and must survive.
    smResCheckStatus();
    EXPECT_TRUE(isShown());
    smResCheckStatus(afterResourceTimeout());
    EXPECT_TRUE(waiter.answer().says(ADM_CMD_LOCK_CONFLICT));
    EXPECT_TRUE(server.says(ADM_RES_TIMEOUT));
    EXPECT_FALSE(isShown());

    // Left uncommitted on purpose: cancelling the session has to undo it, or registering the same
    // name again further down would fail.
    EXPECT_EQ(waiter.change("register node bob secret userid=none").rc, RC_OK);
    EXPECT_TRUE(waiter.give("update node ann contact=you"));
    EXPECT_TRUE(untilTrue(isShown));
    EXPECT_EQ(watcher.run("cancel session " + std::to_string(waiter.number)).rc, RC_OK);
    EXPECT_TRUE(untilTrue([&] { return !isThere(waiter); }));
    EXPECT_EQ(watcher.run("register node bob secret userid=none").rc, RC_OK); // the cancelled session has left nothing
    EXPECT_EQ(holder.run("commit").rc, RC_OK);

    EXPECT_EQ(holder.change("update node ann contact=me").rc, RC_OK);
    EXPECT_TRUE(watcher.give("update node ann contact=you"));
    // The watcher is waiting for the holder's lock at this point, and the halt has to finish all
    // the same.
    server.halt();
}

// ---- Being held back -----------------------------------------------------------------------------------------------

TEST_F(Administrators, HoldTheDatabaseTogether)
{
    Admin first(server), second(server), reader(server), late(server), watcher(server);
    EXPECT_EQ(reader.change("select * from nodes").rc, RC_OK); // the reader's transaction has begun
    EXPECT_EQ(first.run("quiesce txns").rc, RC_OK);
    EXPECT_EQ(second.run("quiesce txns").rc, RC_OK);
    // Begun before the hold, this transaction has only read so far. Its first change has to wait
    // just like the new transaction of the late session.
    EXPECT_TRUE(reader.give("update node ann contact=reader", {.impliedCommit = false}));
    EXPECT_TRUE(late.give("register node bob secret userid=none"));
    const auto areHeld = [&] {
        // The pause gives a change that wrongly got through time to show. The watcher's queries
        // also prove that reading goes on during a hold.
        pkDelayThread(100);
        return watcher.run("query node bob").rows.empty() && watcher.run("query node ann f=d").text.empty();
    };
    EXPECT_TRUE(areHeld());
    // Two sessions hold the database. When one of them leaves, the other's hold must still stand.
    second.leave();
    EXPECT_TRUE(untilTrue([&] { return !isThere(second); }));
    EXPECT_TRUE(areHeld());
    // Cancelled while waiting, so that its registration isn't carried out when the hold ends.
    EXPECT_EQ(watcher.run("cancel session " + std::to_string(late.number)).rc, RC_OK);
    EXPECT_TRUE(untilTrue([&] { return !isThere(late); }));

    EXPECT_EQ(first.run("restart txns").rc, RC_OK);
    EXPECT_EQ(reader.answer().rc, RC_OK);
    EXPECT_NE(first.run("quiesce txns").rc, RC_OK); // the reader's transaction now has changes
    EXPECT_EQ(reader.run("commit").rc, RC_OK);

    EXPECT_EQ(first.run("quiesce txns").rc, RC_OK);
    Admin newcomer(server);
    EXPECT_EQ(newcomer.run("restart txns").rc, RC_OK); // releases all holds
    EXPECT_EQ(newcomer.run("register node joe secret userid=none").rc, RC_OK);
    // The newcomer has already released this session's hold, so there is nothing left to restart.
    EXPECT_NE(first.run("restart txns").rc, RC_OK) << "and who did must learn it";

    EXPECT_EQ(first.run("quiesce txns").rc, RC_OK);
    // Leaves a change waiting behind the hold, so that the halt has to cope with both.
    EXPECT_TRUE(reader.give("update node ann contact=nobody"));
    server.halt();
}

// ---- Blocking others -----------------------------------------------------------------------------------------------

TEST_F(Administrators, AreSentAwayWhenTheirIdleTransactionKeepsTheLogFromBeingEmptied)
{
    Admin idle(server), other(server);
    // This open change is what pins the log. The other session's transaction is open too but has
    // only read, and it must be spared.
    EXPECT_EQ(idle.change("update node ann contact=me").rc, RC_OK);
    EXPECT_EQ(other.change("select * from nodes").rc, RC_OK);
    TmTxn txn(HERE);
    // 3000 rows of 900 characters put some 2.7 million bytes of text into the log after the idle
    // session's change.
    for (std::uint32_t id = 0; id < 3000; id++) ASSERT_EQ(items.insert(txn, {id, std::string(900, 'x')}), tbOk);
    EXPECT_EQ(txn.end(), tmOk);
    EXPECT_TRUE(untilTrue([] { return dbCancelLogPinning(); })); // as the log does when it fills up
    EXPECT_TRUE(untilTrue([&] { return !isThere(idle); }));
    EXPECT_TRUE(server.says(SESS_TERM_FORCED));
    // Succeeds only if the lock on ANN went with the session that was sent away.
    EXPECT_EQ(other.run("update node ann contact=you").rc, RC_OK);
}

// ---- Failing -------------------------------------------------------------------------------------------------------

static AdmRc failWithMutex(AdmCmdDesc&)
{
    // Taken before the check, so that the failure strikes while the mutex is held.
    const Locked lock(tmMutex);
    KORB_CHECK(!TMV, "TEST002");
    return RC_OK;
}

// Makes the command known to the server, so an ordinary session can set off the failure.
static const AdmCommands commands{{"TEST FAILURE", failWithMutex}};

TEST_F(Administrators, LeaveAReportWhenTheirCommandFailsBadly)
{
    Admin admin(server);
    // The open change gives the report a transaction to describe, with a lock on a node name and
    // log records.
    EXPECT_EQ(admin.change("update node ann contact=me").rc, RC_OK);
    // The command fails but the session lives on, as the same one searches the log below.
    EXPECT_EQ(admin.run("test failure").rc, RC_ERROR);
    const std::string session = "Session " + std::to_string(admin.number) + ": ";
    // The query gives RC_OK once it finds something. It is repeated because the parts of the
    // report may reach the activity log later than the answer reaches the client.
    for (const std::string& part : {session, std::string("Type=17001(admin node name)"), std::string("TotLogRecs=")})
        EXPECT_TRUE(untilTrue([&] { return admin.run("query actlog search='" + part + "'").rc == RC_OK; })) << part;
}
