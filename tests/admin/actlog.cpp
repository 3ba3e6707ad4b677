// The activity log as a whole.
#include "admin/events/actlog.h"

#include <random>

#include "accounts/accountsfixture.h"
#include "accounts/actsummary.h"
#include "accounts/serverdate.h"
#include "command/command.h"
#include "kernel/pkthread.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/schedule.h"
#include "output/events.h"
#include "output/outmsg.h"
#include "output/output.h"
#include "output/tableformat.h"
#include "platform/clock.h"
#include "platform/filefaults.h"
#include "support/server.h"

// The tests say this one message, number 2751, so that rows() can tell their rows from those the
// log writes about itself.
static constexpr auto message = CS_SCHCMD_COMPLETE_SUCCESS;

// Runs each test with message output and the activity log started, and listens to the console on a
// stream of its own. Tests say messages, make the log store them, and then compare its table and
// its counted size with what they said.
class ActivityLog : public Administration
{
protected:
    ActivityLog()
    {
        EXPECT_EQ(outStart(""), 0);
        outElDisableVector(receiverConsole, EventVector().set());
        EXPECT_EQ(admStartActivityLog(), 0);
    }
    // The order mirrors the start: the log halts while output is still running, and the stream is
    // closed before output stops.
    ~ActivityLog() override
    {
        admHaltActivityLog();
        outCloseStream(heard);
        outStop();
        outElInit();
    }
    // Halts the log, the settings and the engine, in that order, because the log stores its rows
    // through the engine. start() goes the other way. Message output keeps running in between.
    void halt()
    {
        admHaltActivityLog();
        admHaltSettings();
        engine.halt();
    }
    void start()
    {
        engine.start();
        ASSERT_EQ(admInit(), 0);
        ASSERT_EQ(admStartActivityLog(), 0);
    }
    void restartLog() // afterwards the log has all earlier messages
    {
        // Messages are stored some time after they were said. Halting makes the log write what it
        // still holds, so a test can look at the rows at once instead of polling with untilTrue.
        admHaltActivityLog();
        EXPECT_EQ(admStartActivityLog(), 0);
    }

    // Returns the stored rows with the given message number in the order of the scan, or those of
    // all numbers for 0. It reads in a transaction of its own.
    std::vector<LogEntry> rows(std::uint32_t number = message.number)
    {
        std::vector<LogEntry> all;
        TbRc rc;
        TmTxn txn(HERE);
        for (const LogEntry& row : activityLog.scan(txn, rc))
            if (number == 0 || row.number == number) all.push_back(row);
        // The scan reports an error through rc, which is known only when the loop has ended.
        // Without this check a scan that broke off would look like a short log.
        EXPECT_EQ(rc, tbOk);
        return all;
    }
    // Compares the size that the log keeps count of with one added up from the table, where a row
    // counts 29 bytes plus its text: a text of 10 bytes makes 39. The log is halted meanwhile, so
    // that no row comes or goes between the two, and it runs again afterwards.
    void expectRightSize()
    {
        admHaltActivityLog();
        std::uint64_t bytes = 0;
        const std::vector<LogEntry> all = rows(0);
        for (const LogEntry& row : all) bytes += 29 + row.text.size();
        EXPECT_EQ(admGetActivityLogSize().entries, all.size());
        EXPECT_EQ(admGetActivityLogSize().bytes, bytes);
        EXPECT_EQ(admStartActivityLog(), 0);
    }
    int timesHeard(std::uint16_t number) // since the last call
    {
        int times = 0;
        // This message is a marker. Reading stops at it, so the call need not wait for a record
        // that may not come, and the next call begins behind it. The marker's own number can
        // therefore not be counted.
        outMsgf(ADM_EVENT_SERVER_DELETED);
        for (StreamRecord record;
             outReadRecord(*heard, record) == 0 && record.number != ADM_EVENT_SERVER_DELETED.number;)
            times += record.number == number;
        return times;
    }

    // As a member initializer this runs before the constructor's body, so the stream is already
    // open when outStart and the start of the log are called.
    OutStream heard = outOpenStream("AMENG", catchConsole, StreamType::activityLog);
};

TEST_F(ActivityLog, HasTheMessagesOfAllThreadsInTheirOrder)
{
    constexpr int threads = 8, messages = 700;
    const auto transactions = [] { return tmGetTsn(TmTxn(HERE)).number; };
    const std::uint64_t before = transactions();
    std::vector<ThreadIndex> speakers(threads);
    for (int i = 0; i < threads; i++)
        ASSERT_EQ(pkCreateThread(
                      "speaker",
                      [i] {
                          // `i` is captured by value because the loop goes on while the thread
                          // runs. The session number, 1 to 8, later tells whose row it is.
                          pkSetThreadSession(static_cast<std::uint32_t>(i + 1));
                          for (int j = 0; j < messages; j++) outMsgf(message, std::to_string(j));
                          return 0;
                      },
                      &speakers[static_cast<std::size_t>(i)]),
                  0);
    for (const ThreadIndex speaker : speakers) pkJoinThread(speaker);
    restartLog();
    // 8 threads with 700 messages make 5600, so fewer than 1400 transactions may be used: on
    // average more than four messages share one.
    EXPECT_LT(transactions() - before, threads * messages / 4) << "what comes together is stored together";

    // next[s - 1] is the number expected next from session s. Rows of different threads may be
    // mixed, but those of one thread must count up from 0. The comparison with 700 at the end
    // shows that none is missing.
    std::vector<int> next(threads);
    for (const LogEntry& row : rows()) {
        ASSERT_TRUE(row.session && *row.session <= threads);
        EXPECT_EQ(row.text, "KVQ2751I " + outGetMsgText(message, std::to_string(next[*row.session - 1]++)));
    }
    EXPECT_EQ(next, std::vector<int>(threads, messages));
    expectRightSize();
}

// Puts an event as if a client node or another server had sent it. The mask has just the bit of
// the activity log, so the event is addressed to no other receiver.
static void putEvent(EventOrigin origin, const std::string& from, const std::string& text)
{
    Event event;
    event.number = 4007;
    event.origin = origin;
    event.date = localDate();
    event.session = 12;
    (origin == EventOrigin::client ? event.node : event.server) = from;
    event.text = text;
    outPutEvent(1 << receiverActlog, event);
}

TEST_F(ActivityLog, KeepsLongTextsAndSingleLines)
{
    constexpr std::size_t length = 4000;
    outMsgf(message, std::string(length, 'x'));
    outWriteText(nullptr, "first line\nsecond line");
    restartLog();
    std::string whole;
    // A long text may be spread over several rows, which carry the same message number. Joined in
    // the order of the scan they must give the whole text, with the message prefix once at its
    // start.
    for (const LogEntry& row : rows()) whole += row.text;
    EXPECT_EQ(whole, "KVQ2751I " + outGetMsgText(message, std::string(length, 'x')));
    const std::vector<LogEntry> all = rows(0);
    const auto isFirst = [](const LogEntry& row) { return row.text == "first line"; };
    const auto first = std::find_if(all.begin(), all.end(), isFirst);
    // If "first line" is not found, the difference is 0 and the test ends here, before first[1]
    // would be read beyond the end.
    ASSERT_TRUE(all.end() - first >= 2);
    EXPECT_EQ(first[1].text, "second line");
}

// The messages that a query shows, without their dates.
static std::vector<std::string> ask(const std::string& operands)
{
    const OutStream out = outOpenStream("AMENG", catchNothing, StreamType::command);
    AdmCmdDesc cmd;
    cmd.out = out.get();
    cmd.administrator = serverConsole;
    cmd.text = "query actlog " + operands;
    // The command runs to its end before anything is read, so the stream has to hold the whole
    // answer.
    const AdmRc rc = admCommand(cmd);
    outCmdComplete(*out, rc);
    std::vector<std::string> shown;
    StreamRecord record;
    while (outReadRecord(*out, record) == 0 && record.kind != RecordKind::end)
        if (record.kind == RecordKind::table)
            showTable(*out, 200, [&shown](std::string_view lines) {
                // Both prefixes in use, KVQ and KVJ, begin with "KV". Cutting there drops the
                // columns before the text, and lines without it, such as headings, are skipped.
                if (const std::size_t text = lines.find("KV"); text != std::string_view::npos)
                    shown.emplace_back(strTrim(lines.substr(text)));
            });
    // This is checked before the query's own message is removed. A query that finds nothing but
    // itself thus ends with RC_OK, although ask() returns an empty list.
    EXPECT_EQ(rc, shown.empty() ? RC_NOTFOUND : RC_OK) << operands;
    outCloseStream(out);
    std::erase_if(shown,
                  [](const std::string& line) { return line.find(" issued: ") != line.npos; }); // the query itself
    return shown;
}

TEST_F(ActivityLog, AnswersQueries)
{
    using Lines = std::vector<std::string>;
    pkSetThreadSession(5);
    outMsgf(message, "NIGHTLY");
    pkSetThreadSession(0);
    putEvent(EventOrigin::client, "ANN", "KVJ4007E Access\ndenied");
    putEvent(EventOrigin::server, "OTHER", "KVQ0101E Trouble");
    restartLog();
    const std::string nightly = "KVQ2751I Schedule NIGHTLY has completed.",
                      ann = "KVJ4007E (Session: 12, Node: ANN) Access denied",
                      other = "KVQ0101E (Session: 12, Server: OTHER) Trouble";
    // The filters look at the fields of an event: msgno=4007 also finds OTHER's row, whose text
    // starts with KVQ0101E, because putEvent sets the number 4007. Searches ignore case, and
    // "search=ann" matches the node name inserted into the text. The line break in ANN's text is
    // shown as a blank.
    const std::pair<const char*, Lines> cases[] = {
        {"search=night*completed", {nightly}},
        {"msgno=4007", {ann, other}},
        {"search=ann", {ann}},
        {"nodename=a*", {ann}},
        {"nodename=a* ownername=joe", {}},
        {"originator=client", {ann}},
        {"originator=server servername=oth*", {other}},
        {"sessnum=12", {ann, other}},
        {"sessnum=5", {nightly}},
        {"msgno=2751 begindate=today begintime=now-1 enddate=today endtime=now", {nightly}},
        {"msgno=2751 begindate=today-2 enddate=today-1", {}},
    };
    for (const auto& [operands, expected] : cases) EXPECT_EQ(ask(operands), expected) << operands;
}

// ---- Deletion ------------------------------------------------------------------------------------------------------

static constexpr std::int64_t day = 24 * 3600;

TEST_F(ActivityLog, DeletesWhatIsTooOld)
{
    set(&ServerSettings::activityLogRetention, 2);
    set(&ServerSettings::summaryRetentionDays, 2);
    for (int i = 0; i < 450; i++) outMsgf(message, "old");
    admInsertActivitySummary({.start = localDate(), .end = localDate(), .activity = "BACKUP"});
    restartLog();
    clockJump(2 * day);
    admInsertActivitySummary({.start = localDate(), .end = localDate(), .activity = "ARCHIVE"});
    outMsgf(message, "new");
    restartLog();
    EXPECT_EQ(rows().size(), 451u) << "two days are not over";
    // Now "old" and BACKUP are three days old, beyond the retention of two, while "new" and
    // ARCHIVE are one day old. With "newest" that leaves two rows of the 452.
    clockJump(day);
    outMsgf(message, "newest");
    EXPECT_TRUE(untilTrue([this] { return rows(ACT_LOG_DELETE_COMPLETED.number).size() == 1; }));
    EXPECT_EQ(rows().size(), 2u);
    std::vector<std::string> activities;
    {
        TmTxn txn(HERE);
        TbRc rc;
        for (const ActivitySummary& row : activitySummaries.scan(txn, rc)) activities.push_back(row.activity);
        EXPECT_EQ(rc, tbOk);
    }
    EXPECT_EQ(activities, std::vector<std::string>{"ARCHIVE"});
    expectRightSize();
    // Takes back the jumps of 2 and 1 days, since the clock is shared with the tests that follow.
    clockJump(-3 * day);
}

TEST_F(ActivityLog, DeletesNothingByADateThatLooksWrong)
{
    constexpr std::int64_t jump = 40 * day;
    outMsgf(message, "old");
    restartLog();
    clockJump(jump);
    outMsgf(message, "new");
    EXPECT_TRUE(untilTrue([this] { return !rows(ADM_BAD_DATE.number).empty(); }));
    // Both counts in this test are 2 but mean different rows: here "old" and "new", because the
    // doubtful date stops deletion, and after the date is accepted "new" and "newest".
    EXPECT_EQ(rows().size(), 2u);
    EXPECT_EQ(admAcceptServerDate(), admOk);
    restartLog();
    outMsgf(message, "newest");
    EXPECT_TRUE(untilTrue([this] { return !rows(ACT_LOG_DELETE_COMPLETED.number).empty(); }));
    EXPECT_EQ(rows().size(), 2u);
    clockJump(-jump);
}

TEST_F(ActivityLog, DeletesWhatIsTooMuch)
{
    constexpr std::uint64_t megabyte = 1024 * 1024;
    set(&ServerSettings::activityLogBySize, true);
    // The texts alone have 2500 * 1200 = 3,000,000 bytes, more than the 2 * 1,048,576 = 2,097,152
    // that the log must fall below.
    for (int i = 0; i < 2500; i++) outMsgf(message, std::to_string(i) + std::string(1200, 'x'));
    EXPECT_TRUE(untilTrue([] { return admGetActivityLogSize().bytes > 0; }));
    restartLog();
    EXPECT_TRUE(untilTrue([this] {
        outMsgf(message, "last");
        return admGetActivityLogSize().bytes < 2 * megabyte && !rows(ACT_LOG_DELETE_COMPLETED.number).empty();
    }));
    // The lower bound shows that deletion stops in time and does not empty the log.
    EXPECT_GT(admGetActivityLogSize().bytes, megabyte / 2);
    expectRightSize();
    EXPECT_NE(rows().front().text.find("xxx"), std::string::npos) << "the oldest go first";
    EXPECT_NE(rows().back().text.find("last"), std::string::npos);
}

TEST_F(ActivityLog, EndsWhenNothingIsToBeKept)
{
    outMsgf(message, "kept");
    // "kept" must be stored before the retention changes, or it would not be clear under which
    // setting the log handled it.
    EXPECT_TRUE(untilTrue([this] { return rows().size() == 1; }));
    set(&ServerSettings::activityLogRetention, 0);
    outMsgf(message, "noticed");
    EXPECT_TRUE(untilTrue([this] { return !rows(ACT_LOG_STOPPED.number).empty(); }));
    outMsgf(message, "not kept");
    restartLog();
    // These are "kept" and "noticed": the message that comes just after the change is still
    // stored, then the log writes that it has stopped. "not kept" is missing even after a restart,
    // as the retention is still 0.
    EXPECT_EQ(rows().size(), 2u);
    EXPECT_EQ(rows(0).back().number, ACT_LOG_STOPPED.number);
    set(&ServerSettings::activityLogRetention, 1);
    outMsgf(message, "kept again");
    restartLog();
    EXPECT_EQ(rows().size(), 3u);
}

// ---- Failures ------------------------------------------------------------------------------------------------------

TEST_F(ActivityLog, LosesOnlyTheLastMomentsBeforeAPowerFailure)
{
    const unsigned seed = std::random_device()();
    // A failure shows the seed, with which the same message counts can be produced again.
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    const std::string journal = engine.folder / "journal";
    int said = 0;
    const auto say = [&] {
        // Says up to 1999 messages. The numbers go on from one call to the next, so that row i of
        // the log must hold the number i.
        for (unsigned count = random() % 2000; count > 0; count--) outMsgf(message, std::to_string(said++));
    };
    for (int round = 0; round < 4; round++) {
        halt();
        filesKeepUnsynced(journal);
        start();
        say();
        restartLog();
        // What was said up to here has been stored by the restart and must survive. What follows
        // may be lost in part, so `stored` and `said` are the bounds for the rows found later.
        const int stored = said;
        say();
        // Rounds 0 and 2 wait for the output to be flushed. Rounds 1 and 3 cut the power while
        // messages may still be on their way.
        EXPECT_TRUE(round % 2 || outFlush(10'000));
        filesCutPower();
        halt();
        filesLoseUnsynced(journal);
        start();

        const std::vector<LogEntry> all = rows();
        const int found = static_cast<int>(all.size());
        EXPECT_TRUE(found >= stored && found <= said) << found << " of " << stored << " to " << said;
        // Losses may occur only at the end: with 900 stored and 1500 said, 1200 rows are fine if
        // they are 0 to 1199 without a gap.
        for (int i = 0; i < found; i++)
            ASSERT_EQ(all[static_cast<std::size_t>(i)].text, "KVQ2751I " + outGetMsgText(message, std::to_string(i)));
        expectRightSize();
        // The lost numbers are said again in the next round, which keeps row i and number i in
        // step.
        said = found;
    }
}

// Calls `work` for one row after another, until `work` or a commit fails. Returns why.
static int forManyRows(const std::function<int(TbHandle& table, std::uint32_t key)>& work)
{
    for (std::uint32_t key = 0;;) {
        TmTxn txn(HERE);
        TbHandle* table;
        int rc = tbOpen(txn, "Filler", table);
        for (int i = 0; i < 100 && !rc; i++) rc = work(*table, key++);
        // The transaction is ended before rc is looked at, so the rows of a batch that were done
        // before the failing one are committed too.
        if (txn.end() != tmOk) return tbNotAvailable;
        if (rc) return rc;
    }
}

static int fillDatabase()
{
    {
        TmTxn txn(HERE);
        EXPECT_EQ(tbCreate(txn, "Filler", {2, 1, 0}), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Inserts keys from 0 upwards until an insert fails. The expected end is tbNoDbSpace, with the
    // rows that did fit left in place.
    return forManyRows([text = std::string(1900, 'x')](TbHandle& table, std::uint32_t key) {
        const TbColValue row[] = {key, text};
        return tbInsert(table, row);
    });
}

static int emptyDatabase()
{
    // Deletes the same unbroken run of keys, so tbNotFound at the first missing key means that the
    // table is empty.
    return forManyRows([](TbHandle& table, std::uint32_t key) {
        const TbColValue column(key);
        return tbDelete(table, {&column, 1});
    });
}

TEST_F(ActivityLog, WaitsWhileTheDatabaseIsFull)
{
    ASSERT_EQ(fillDatabase(), tbNoDbSpace);
    for (int i = 0; i < 3000; i++) outMsgf(message, std::to_string(i));
    EXPECT_TRUE(untilTrue([this] { return timesHeard(ACT_LOG_NO_DB_SPACE.number) == 1; }));
    pkDelayThread(1200); // the log tries to write again meanwhile
    EXPECT_EQ(timesHeard(ACT_LOG_NO_DB_SPACE.number), 0) << "told once";
    EXPECT_EQ(emptyDatabase(), tbNotFound);
    // None of the 3000 messages said while the database was full may be lost: the log holds them
    // until there is room.
    EXPECT_TRUE(untilTrue([this] { return rows().size() == 3000; }));
    restartLog();
    EXPECT_GE(rows(ACT_LOG_RESTARTED.number).size(), 1u);
    // The complaint about missing space is heard on the console but is not stored in the log,
    // unlike the message about the restart.
    EXPECT_TRUE(rows(ACT_LOG_NO_DB_SPACE.number).empty());
    expectRightSize();
}

TEST_F(ActivityLog, LeavesOthersTheirRoomAndCanBeShortened)
{
    constexpr std::uint64_t megabyte = 1024 * 1024;
    // Here the log itself uses up the space, with about 600,000 bytes a pass, until it says that
    // there is none left for it.
    do {
        for (int i = 0; i < 500; i++) outMsgf(message, std::to_string(i) + std::string(1200, 'x'));
    } while (!timesHeard(ACT_LOG_NO_DB_SPACE.number));
    {
        TmTxn txn(HERE);
        // The log must give up before the database is really full, so another table can still be
        // created and take 100 rows.
        EXPECT_EQ(tbCreate(txn, "Other", {2, 1, 0}), tbOk);
        TbHandle* table;
        ASSERT_EQ(tbOpen(txn, "Other", table), tbOk);
        for (std::uint32_t key = 0; key < 100; key++)
            EXPECT_EQ(tbInsert(*table, std::array<TbColValue, 2>{key, std::string_view("x")}), tbOk);
        EXPECT_EQ(txn.end(), tmOk);
    }
    // Now the room that the log left is gone as well. The command below and the deletion that
    // follows it must work even so.
    ASSERT_EQ(fillDatabase(), tbNoDbSpace);

    AdmCmdDesc shorten;
    shorten.administrator = serverConsole;
    shorten.text = "set actlogretention 1 mgmtstyle=size";
    EXPECT_EQ(admCommand(shorten), RC_OK);
    int restarts = 0;
    const auto isShort = [&] {
        // timesHeard forgets what it has counted, so the polls have to add up their results for
        // the check that the log restarted once.
        restarts += timesHeard(ACT_LOG_RESTARTED.number);
        return admGetActivityLogSize().bytes < 2 * megabyte;
    };
    EXPECT_TRUE(untilTrue(isShort, 60'000));
    EXPECT_EQ(restarts, 1);
    EXPECT_EQ(timesHeard(ACT_LOG_DELETE_FAILED.number), 0);
    expectRightSize();
}

TEST_F(ActivityLog, CountsAnewWhatOthersHaveChanged)
{
    outMsgf(message, "own");
    admHaltActivityLog();
    const Date old = addDays(localDate(), -5);
    EXPECT_EQ(commit([old](TmTxnDesc* txn) {
                  // The rows share one date, and the sequence number tells them apart. They add
                  // 300 * (29 + 1000) = 308,700 bytes that the halted log has not counted.
                  for (std::uint16_t i = 0; i < 300; i++)
                      EXPECT_EQ(activityLog.insert(txn, {.date = old, .sequence = i, .text = std::string(1000, 'x')}),
                                tbOk);
                  return admOk;
              }),
              admOk);
    EXPECT_EQ(admStartActivityLog(), 0);
    outMsgf(message, "own");
    EXPECT_TRUE(untilTrue([this] { return !rows(ACT_LOG_DELETE_COMPLETED.number).empty(); }));
    // The size is right only if the log counted the table anew at its start. Had it gone on from
    // its earlier count, taking off the deleted rows would give a wrong result.
    expectRightSize();
}
