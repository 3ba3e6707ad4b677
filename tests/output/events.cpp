/*
 * Tests which receivers an event goes to, and how a running receiver queues, writes and ends. The
 * first two tests look at rules, names and refusals alone. The later ones start a receiver, hand
 * it events with outPutEvent and call outElHalt before they check what was written, so that the
 * receiver's thread has finished by then. Rules and active flags belong to the whole process and
 * are reset by the fixture, while logOneEvent clears the target it has set. The final test needs
 * no receiver: it fixes the byte offsets of the two record forms.
 */
#include "output/events.h"

#include "kernel/bytes.h"
#include "messages/admin.h"
#include "messages/kernel.h"
#include "messages/output.h"
#include "output/format.h"
#include "output/receivers/receiver.h"
#include "output/receivers/record.h"
#include "platform/file.h"
#include "platform/mutex.h"
#include "support/testfolder.h"

// A set has one bit for each receiver number. These three bits are what an error gets while no
// optional receiver is active.
static constexpr ReceiverSet withoutRules = 1 << receiverConsole | 1 << receiverAdmin | 1 << receiverActlog;

class EventRulesTest : public testing::Test
{
protected:
    EventRulesTest() { outElInit(); }
    // Rules and flags outlive the fixture, so they are put back for the next test. The loop needs
    // the optional receivers to be numbered from receiverFile up to just before receiverAny.
    // Console and activity log are switched on afterwards, because a test or the loop may have
    // switched them off.
    ~EventRulesTest() override
    {
        outElInit();
        for (int receiver = receiverFile; receiver < receiverAny; receiver++) outElSetActive(receiver, false);
        for (const int receiver : {receiverConsole, receiverActlog}) outElSetActive(receiver, true);
    }
};

// The shift binds tighter than &, so this picks out one bit: with the set 0b101, receiver 2 gives
// 1 and receiver 1 gives 0.
static bool gets(int receiver, int number) { return outGetEventReceivers(number) >> receiver & 1; }

TEST_F(EventRulesTest, ReceiversGetWhatTheirVectorsSayWhileTheyAreActive)
{
    const int info = PROC_USING_INPUT_VOL.number, error = DIAG_TB_OPEN.number;
    // The bit of receiverAny is masked out, so that the comparisons below hold whether or not it
    // is set.
    const auto receivers = [](int number) { return outGetEventReceivers(number) & ~(1u << receiverAny); };
    EXPECT_EQ(receivers(error), withoutRules) << "the others are not active";

    // Being active is not enough, as the vector must also let the event through. Syslog therefore
    // gets the error but not the information message, and the file gets neither until its vector
    // is changed.
    outElSetActive(receiverSyslog, true);
    outElSetActive(receiverFile, true);
    EXPECT_EQ(receivers(error), withoutRules | 1 << receiverSyslog);
    EXPECT_EQ(receivers(info), withoutRules);

    outElEnableVector(receiverFile, outElSeverityVector("I"));
    outElDisableVector(receiverConsole, outElSeverityVector("I"));
    EXPECT_TRUE(gets(receiverFile, info));
    EXPECT_FALSE(gets(receiverFile, error));
    EXPECT_FALSE(gets(receiverConsole, info));

    outElSetActive(receiverActlog, false);
    EXPECT_TRUE(receivers(info) & 1 << receiverActlog) << "the activity log gets its messages all the same";
    EXPECT_FALSE(gets(receiverConsole, 10'000));
    // SNMP has not been made active here, so this bit cannot come from the active flag.
    EXPECT_TRUE(gets(receiverSnmp, EVENTLOG_ENDED.number)) << "everybody hears of an end";
}

TEST_F(EventRulesTest, CommandsFindReceiversByName)
{
    EXPECT_EQ(outElLookupReceiver("FILETEXT"), receiverFileText);
    // There is a receiverAdmin, but commands cannot name it. The lookup answers with nullopt, not
    // with a number that could be taken for a receiver.
    EXPECT_EQ(outElLookupReceiver("ADMIN"), std::nullopt);
    EXPECT_EQ(outElLookupReceiver(""), std::nullopt);
    EXPECT_EQ(outEndReceiver(receiverAny), -1);
    EXPECT_EQ(outStartEventReceiver(receiverActlog, false), 1);
    EXPECT_EQ(outStartEventReceiver(receiverSnmp, true), -1);
}

// Addresses the file receiver directly, so neither the vectors nor the active flags decide whether
// the event arrives.
static void put(const std::string& text)
{
    Event event;
    event.number = 1;
    event.text = text;
    outPutEvent(1 << receiverFile, event);
}

// A writer that blocks in its first write until the test clears isStuck, so that the queue behind
// it can be filled at will. The receiver owns the writer, but the texts are read after the
// receiver has ended. They are therefore kept in a Log that belongs to the test and must outlive
// outElHalt.
class SlowWriter : public EventWriter
{
public:
    struct Log {
        PkMutex mutex{"&log.mutex"};
        PkCondition changed;
        std::vector<std::string> texts GUARDED_BY(mutex);
        bool isStuck GUARDED_BY(mutex) = true;
    };
    explicit SlowWriter(Log& log) : log(log) {}
    std::string write(const Event& event) override
    {
        // The text is noted before the wait, which tells the test that the event has left the
        // queue. Waiting releases the mutex, so the test can look at the log and clear isStuck
        // meanwhile.
        const Locked lock(log.mutex);
        log.texts.push_back(event.text);
        // Test and writer wait on one condition for different things, so both are woken and check
        // their own condition again in a loop.
        log.changed.broadcast();
        while (log.isStuck) log.changed.wait(log.mutex);
        return {};
    }

private:
    Log& log;
};

TEST_F(EventRulesTest, ASlowReceiverHoldsUpNobodyAndTellsWhatItMissed)
{
    // The queue holds 10,000 events behind the one being written. The loop puts 0 to 10098, so 0
    // to 9999 are kept and the last 99 are dropped.
    static constexpr int kept = 10'000, missed = 99;
    SlowWriter::Log log;
    ASSERT_TRUE(beginReceiver(receiverFile, std::make_unique<SlowWriter>(log)));
    EXPECT_FALSE(beginReceiver(receiverFile, std::make_unique<SlowWriter>(log)));
    put("first");
    {
        // The writer must have taken "first" before the queue is filled. Otherwise it could still
        // use one of the 10,000 places, and 100 events would be missed instead of 99.
        const Locked lock(log.mutex);
        while (log.texts.empty()) log.changed.wait(log.mutex);
    }
    for (int i = 0; i < kept + missed; i++) put(std::to_string(i));

    // Capturing starts before the writer is released, since the notice of the missed events may be
    // written at any time after that.
    testing::internal::CaptureStderr();
    {
        const Locked lock(log.mutex);
        log.isStuck = false;
        log.changed.broadcast();
        while (log.texts.size() <= kept) log.changed.wait(log.mutex);
    }
    outElHalt();
    EXPECT_FALSE(outElIsRunning(receiverFile));
    EXPECT_NE(testing::internal::GetCapturedStderr().find("FILE has missed 99 events"), std::string::npos);
    const Locked lock(log.mutex);
    // "first" comes on top of the 10,000 from the queue. The last text is 9999, which shows that a
    // full queue drops the newest events and not the oldest.
    ASSERT_EQ(log.texts.size(), kept + 1u);
    EXPECT_EQ(log.texts.back(), std::to_string(kept - 1));
}

TEST_F(EventRulesTest, AnEndedReceiverWritesWhatItHas)
{
    SlowWriter::Log log;
    ASSERT_TRUE(beginReceiver(receiverFile, std::make_unique<SlowWriter>(log)));
    put("first");
    put("last");
    // The writer is still stuck in "first" here, so ending must return without waiting for it.
    // What was put before the end is still written, what comes later is not.
    outEndEventReceiver(receiverFile);
    put("too late");
    {
        // The lock is given up again before outElHalt, because the writer needs the mutex to get
        // out of its wait and finish.
        const Locked lock(log.mutex);
        log.isStuck = false;
        log.changed.broadcast();
    }
    outElHalt();
    const Locked lock(log.mutex);
    EXPECT_EQ(log.texts, (std::vector<std::string>{"first", "last"}));
}

// Takes a receiver through its whole life for one event. Halting before the return lets callers
// read the target at once, and clearing the target keeps it from later tests.
static void logOneEvent(int receiver, const std::string& target, const std::string& text)
{
    outSetEventReceiver(receiver, target);
    EXPECT_EQ(outStartEventReceiver(receiver, false), 0);
    EXPECT_EQ(outStartEventReceiver(receiver, false), -1) << "it runs";
    Event event;
    // Years count from 1900 and months from 1, so this is March 25, 2024, 23:05:09.
    event.date = {124, 3, 25, 23, 5, 9};
    event.text = text;
    outPutEvent(1u << receiver, event);
    outElHalt();
    outSetEventReceiver(receiver, {});
}

static std::string contentOf(const std::string& path)
{
    std::string content;
    EXPECT_EQ(fileReadAll(path, content), 0);
    return content;
}

TEST_F(EventRulesTest, FilesKeepWhatTheyHoldAndGetWholeEvents)
{
    const TestFolder folder;
    const std::string lines = folder / "lines", records = folder / "records";
    ASSERT_EQ(fileReplace(lines, "old\n"), 0);
    // The file is appended to, and the line break inside the event becomes a blank so that one
    // event stays one line.
    logOneEvent(receiverFileText, lines, "KVQ0001I two\nlines");
    EXPECT_EQ(contentOf(lines), "old\n" + dateTimeStr({124, 3, 25, 23, 5, 9}) + " KVQ0001I two lines\n");

    // The 13 bytes are less than a record. The receiver fills them up to a full record first, so
    // the new one starts at sizeof(EventRecord) and the file is two records long.
    ASSERT_EQ(fileReplace(records, "half a record"), 0);
    logOneEvent(receiverFile, records, "KVQ0001I text");
    const std::string content = contentOf(records);
    ASSERT_EQ(content.size(), 2 * sizeof(EventRecord));
    EXPECT_TRUE(content.starts_with("half a record"));
    EXPECT_STREQ(&content[sizeof(EventRecord) + 398], "KVQ0001I text");
}

TEST_F(EventRulesTest, AUserExitIsCalledWithTheRecord)
{
    const TestFolder folder;
    const std::string library = folder / "exit.so", seen = folder / "seen";
    // The exit is built while the test runs, which needs a C compiler called cc. It writes what
    // stands at offset 398, the event's text, and fputs stops at the terminating zero.
    const std::string source = "#include <stdio.h>\n"
                               "void korbUserExit(const char* record)\n"
                               "{ FILE* file = fopen(\"" +
                               seen + "\", \"w\"); fputs(record + 398, file); fclose(file); }\n";
    ASSERT_EQ(fileReplace(folder / "exit.c", source), 0);
    ASSERT_EQ(std::system(("cc -shared -fPIC -o " + library + ' ' + (folder / "exit.c")).c_str()), 0);
    logOneEvent(receiverUserExit, library, "KVQ0001I text");
    EXPECT_EQ(contentOf(seen), "KVQ0001I text");

    testing::internal::CaptureStderr();
    outSetEventReceiver(receiverUserExit, folder / "missing.so");
    EXPECT_EQ(outStartEventReceiver(receiverUserExit, true), -1);
    outSetEventReceiver(receiverUserExit, {});
    EXPECT_EQ(outStartEventReceiver(receiverUserExit, false), -1);
    const std::string said = testing::internal::GetCapturedStderr();
    EXPECT_NE(said.find("missing.so"), std::string::npos) << said;
    EXPECT_NE(said.find("USEREXIT is not set up"), std::string::npos) << said;
}

// Reads up to the first zero byte, so even a field that is filled completely must end in one.
static std::string textAt(std::span<const std::byte> record, std::size_t offset)
{
    return reinterpret_cast<const char*>(&record[offset]);
}

// Other programs read these records.
TEST(EventRecords, HaveTheirFixedLayouts)
{
    Event event;
    event.number = 4123;
    event.severity = 'W';
    event.origin = EventOrigin::client;
    event.date = {124, 3, 25, 23, 5, 9};
    event.session = 77;
    event.text = "KVJ4123W text";
    // The node is longer than its field and is cut to 64 characters: it stands at 91 to 154, its
    // zero at 155, and the next field starts at 156.
    event.server = "SERVER", event.node = std::string(100, 'N'), event.owner = "OWNER", event.method = "TCP/IP";
    event.address = "10.1.2.3", event.port = "1500", event.schedule = "DAILY", event.domain = "DOMAIN";
    event.inserts = "abc", event.insertCount = 2;

    const EventRecord record = eventRecord(event);
    EXPECT_EQ(bytes::load<std::uint32_t>(&record[0]), 4123u);
    EXPECT_EQ(bytes::load<std::uint32_t>(&record[8]), 77u);
    EXPECT_EQ(bytes::load<Date>(&record[20]), event.date);
    const std::pair<std::size_t, std::string> texts[] = {{26, "SERVER"},    {91, std::string(64, 'N')},
                                                         {156, "TCP/IP"},   {173, "OWNER"},
                                                         {238, "10.1.2.3"}, {303, "1500"},
                                                         {336, "DAILY"},    {367, "DOMAIN"},
                                                         {398, event.text}, {2002, "abc"}};
    for (const auto& [offset, text] : texts) EXPECT_EQ(textAt(record, offset), text) << offset;
    // The number of inserts is followed by their length in bytes, here 3 for "abc".
    EXPECT_EQ(bytes::load<std::uint16_t>(&record[1998]), 2);
    EXPECT_EQ(bytes::load<std::uint16_t>(&record[2000]), 3);

    const std::vector<std::byte> streamed = eventStreamRecord(event);
    EXPECT_EQ(be16(&streamed[1]), 4123);
    // This form holds the full year, 1900 + 124, where the fixed record holds the Date as it is.
    EXPECT_EQ(be16(&streamed[11]), 2024);
    EXPECT_EQ(std::to_integer<int>(streamed[17]), 9);
    // Texts are found through entries of four bytes from 18 on, an offset and a size of two bytes
    // each. The entry of the event's text is at 50, and offsets count from 74.
    const std::size_t offset = be16(&streamed[18 + 8 * 4]), size = be16(&streamed[18 + 8 * 4 + 2]);
    EXPECT_EQ(std::string(reinterpret_cast<const char*>(&streamed[74 + offset]), size), event.text);
    // The three bytes behind the text are the inserts, which end the record.
    EXPECT_EQ(streamed.size(), 74 + offset + size + 3);
}
