// Locks: which transaction gets one, and which one gives way in a deadlock.
#include <atomic>
#include <random>
#include <thread>

#include "db/tm_private.h"
#include "db/tmwaits.h"
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "output/stream.h"
#include "support/store.h"

static constexpr auto is = LockMode::intentShared, ix = LockMode::intentExclusive, s = LockMode::shared,
                      x = LockMode::exclusive;
static constexpr int modeCount = 7;

struct TmLock : testing::Test {
    static void SetUpTestSuite() { engine = std::make_unique<TestEngine>(); }
    static void TearDownTestSuite() { engine.reset(); }
    ~TmLock() override
    {
        const Locked lock(tmMutex);
        EXPECT_TRUE(TMV->locks.empty());
        EXPECT_TRUE(TMV->txns.empty());
    }
    static inline std::unique_ptr<TestEngine> engine;
};

struct Locks : StoreTest {
    ~Locks() override { expectSound(); }
};
INSTANTIATE_TEST_SUITE_P(Stores, Locks, testing::Values(Store::local, Store::agent), storeName);

static LockRc lockNow(TmTxnDesc* txn, const std::string& key, LockMode mode)
{
    return tmLock(HERE, txn, LockType{1}, 0, key, mode, false);
}

static bool isWaiting(const TmTxnDesc* txn)
{
    const Locked lock(tmMutex);
    return !txn->waits.empty();
}

// A transaction with a thread that waits for its locks.
class Asker
{
public:
    ~Asker() { answer(); }

    void ask(const std::string& key, LockMode mode)
    {
        result = -1;
        const auto work = [this, key, mode] { return result = tmLock(HERE, txn, LockType{1}, 0, key, mode); };
        EXPECT_EQ(pkCreateThread("asker", work, &thread), 0);
        while (result < 0 && !isWaiting()) std::this_thread::yield();
    }
    bool isWaiting() const { return ::isWaiting(txn); }
    int answer()
    {
        if (thread >= 0) pkJoinThread(std::exchange(thread, -1));
        return result;
    }

    TmTxn txn{HERE};

private:
    std::atomic<int> result = -1;
    ThreadIndex thread = -1;
};

// ---- Modes ---------------------------------------------------------------------------------------------------------

static bool fits(int asked, int held)
{
    static constexpr const char* table[modeCount] = {"1111111", "1111110", "1110100", "1101000",
                                                     "1110000", "1100000", "1000000"};
    return table[asked][held] == '1';
}

TEST_P(Locks, ModesOfTwoTransactionsAndOfOneThatHasLockedTwice)
{
    for (int first = 1; first < modeCount; first++) {
        for (int second = 1; second < modeCount; second++) {
            TmTxn holder(HERE);
            EXPECT_EQ(lockNow(holder, "key", LockMode(first)), lockGranted);
            EXPECT_EQ(lockNow(holder, "key", LockMode(second)), lockGranted);
            for (int asked = 1; asked < modeCount; asked++) {
                TmTxn other(HERE);
                const bool isGranted = fits(asked, first) && fits(asked, second);
                EXPECT_EQ(lockNow(other, "key", LockMode(asked)), isGranted ? lockGranted : lockConflict)
                    << asked << " beside " << first << " and " << second;
            }
        }
    }
}

TEST_P(Locks, AreHeldAsOftenAsTheyWereTakenAndByTheirWholeNames)
{
    TmTxn holder(HERE), other(HERE);
    const std::string longKey(100, 'k');
    EXPECT_EQ(lockNow(holder, longKey, x), lockGranted);
    EXPECT_EQ(lockNow(holder, longKey, s), lockGranted);
    EXPECT_EQ(lockNow(other, longKey + "k", x), lockGranted);
    EXPECT_EQ(tmLock(HERE, other, LockType{2}, 0, longKey, x, false), lockGranted);
    EXPECT_EQ(tmLock(HERE, other, LockType{1}, 1, longKey, x, false), lockGranted);
    tmUnlock(holder, LockType{1}, 0, longKey);
    EXPECT_EQ(lockNow(other, longKey, is), lockConflict);
    tmUnlock(holder, LockType{1}, 0, longKey);
    EXPECT_EQ(lockNow(other, longKey, x), lockGranted);
    tmUnlock(holder, LockType{1}, 0, longKey); // no longer held: only a message
    EXPECT_EQ(lockNow(holder, longKey, is), lockConflict);
}

// ---- The queue -----------------------------------------------------------------------------------------------------

TEST_F(TmLock, IsServedInTheOrderOfTheRequests)
{
    TmTxn holder(HERE), late(HERE);
    Asker writer, reader;
    EXPECT_EQ(lockNow(holder, "key", is), lockGranted);
    writer.ask("key", x);
    reader.ask("key", is);
    EXPECT_EQ(lockNow(late, "key", is), lockConflict); // compatible with the holder, but the writer waits in front
    holder.abort();
    EXPECT_EQ(writer.answer(), lockGranted);
    EXPECT_TRUE(reader.isWaiting());
    EXPECT_EQ(writer.txn.end(), tmOk);
    EXPECT_EQ(reader.answer(), lockGranted);
}

TEST_F(TmLock, WhoHoldsItGoesBeforeWhoDoesNot)
{
    TmTxn holder(HERE);
    Asker newcomer, upgrader;
    EXPECT_EQ(lockNow(holder, "key", s), lockGranted);
    EXPECT_EQ(lockNow(upgrader.txn, "key", s), lockGranted);
    newcomer.ask("key", x);
    EXPECT_EQ(lockNow(holder, "key", is), lockGranted); // already holds a stronger mode
    upgrader.ask("key", x);
    EXPECT_TRUE(upgrader.isWaiting());
    holder.abort();
    EXPECT_EQ(upgrader.answer(), lockGranted);
    EXPECT_TRUE(newcomer.isWaiting());
    upgrader.txn.abort();
    EXPECT_EQ(newcomer.answer(), lockGranted);
}

TEST_F(TmLock, WaitsEndFromOutside)
{
    TmTxn holder(HERE);
    Asker aborted, behind, halted;
    EXPECT_EQ(lockNow(holder, "key", s), lockGranted);
    aborted.ask("key", x);
    behind.ask("key", s);
    halted.ask("key", x);
    tmLockAbort(tmGetTsn(aborted.txn));
    EXPECT_EQ(aborted.answer(), lockAborted);
    EXPECT_EQ(behind.answer(), lockGranted);
    EXPECT_TRUE(halted.isWaiting());
    EXPECT_TRUE(pkBeginHalt());
    EXPECT_EQ(halted.answer(), lockAborted);
    pkEndHalt();
}

TEST_F(TmLock, WhoWaitsLongHearsWhoHoldsIt)
{
    static std::atomic<std::uint32_t> told;
    tmOnLongWait(LockType{1}, [](const ThreadContext& owner) { told = owner.session; });
    pkSetThreadSession(7);
    TmTxn holder(HERE);
    pkSetThreadSession(0);
    Asker waiter;
    EXPECT_EQ(lockNow(holder, "key", x), lockGranted);
    waiter.ask("key", s);
    while (told == 0) pkDelayThread(1);
    EXPECT_EQ(told, 7u);
    holder.abort();
    EXPECT_EQ(waiter.answer(), lockGranted);
}

// ---- Displays ------------------------------------------------------------------------------------------------------

static std::string shown(void (*show)(OutStreamDesc*))
{
    const OutStream out = outOpenStream("", catchNothing, StreamType::command);
    show(out.get());
    outCmdComplete(*out, 0);
    std::string text;
    for (StreamRecord record; outReadRecord(*out, record) == 0 && record.kind != RecordKind::end;) text += record.text;
    outCloseStream(out);
    return text;
}

static std::string shownDeadlocks()
{
    return shown([](OutStreamDesc* out) { tmShowDeadlocks(out, false); });
}

TEST_F(TmLock, DisplaysTellWhoHoldsAndWhoWaits)
{
    TmTxn holder(HERE);
    Asker waiter;
    const std::string binary("\0\x01z", 3), held = tmFormatTsn(tmGetTsn(holder)),
                                            waits = tmFormatTsn(tmGetTsn(waiter.txn));
    EXPECT_EQ(lockNow(holder, binary, s), lockGranted);
    waiter.ask(binary, x);
    const std::string locks = shown(tmShowLocks);
    EXPECT_NE(locks.find("LockDesc: Type=1(unknown), NameSpace=0, SummMode=sLock, Key='0x00017a'"), locks.npos);
    EXPECT_LT(locks.find("Tsn=" + held + ", Mode=sLock, held for"),
              locks.find("Tsn=" + waits + ", Mode=xLock, waiting for"));
    std::string txns;
    {
        const Locked lock(tmMutex); // a display must work on a thread that holds the mutex
        txns = shown(tmShowTxnTable);
    }
    EXPECT_NE(txns.find("Tsn=" + waits + ", Resurrected=False, InFlight=True"), txns.npos);
    EXPECT_NE(txns.find("SummMode=sLock, Mode=sLock, Key='0x00017a'"), txns.npos);
    holder.abort();
}

// ---- Deadlocks -----------------------------------------------------------------------------------------------------

TEST_F(TmLock, TheOldestGivesWayWhenACycleCloses)
{
    for (const int count : {2, 3}) {
        std::vector<std::unique_ptr<Asker>> askers; // the oldest first
        for (int i = 0; i < count; i++) {
            askers.push_back(std::make_unique<Asker>());
            EXPECT_EQ(lockNow(askers[i]->txn, std::to_string(i), x), lockGranted);
        }
        Asker bystander; // waits for a lock of the cycle
        bystander.ask("1", s);
        for (int i = 0; i < count; i++) askers[i]->ask(std::to_string((i + 1) % count), x);
        EXPECT_EQ(askers[0]->answer(), lockDeadlock);
        for (int i = 1; i < count; i++) EXPECT_TRUE(askers[i]->isWaiting());
        askers[0]->txn.abort();
        for (int i = count - 1; i > 0; i--) {
            EXPECT_EQ(askers[i]->answer(), lockGranted);
            EXPECT_EQ(askers[i]->txn.end(), tmOk);
        }
        EXPECT_EQ(bystander.answer(), lockGranted);
    }
}

TEST_F(TmLock, TwoWhoWantMoreOfTheSameLock)
{
    Asker older, younger;
    EXPECT_EQ(lockNow(older.txn, "key", s), lockGranted);
    EXPECT_EQ(lockNow(younger.txn, "key", s), lockGranted);
    younger.ask("key", x);
    older.ask("key", ix);
    EXPECT_EQ(older.answer(), lockDeadlock);
    older.txn.abort();
    EXPECT_EQ(younger.answer(), lockGranted);
}

// A cycle can close through a transaction that waits further ahead in the queue.
TEST_F(TmLock, CycleThroughTheQueue)
{
    TmTxn holder(HERE);
    Asker older, younger;
    EXPECT_EQ(lockNow(holder, "first", s), lockGranted);
    EXPECT_EQ(lockNow(younger.txn, "second", x), lockGranted);
    older.ask("first", x);
    younger.ask("first", s);
    EXPECT_TRUE(younger.isWaiting());
    const auto askToo = [&] { return tmLock(HERE, older.txn, LockType{1}, 0, "second", s); }; // while `older` waits
    EXPECT_EQ(askToo(), lockDeadlock);
    older.txn.abort();
    EXPECT_EQ(older.answer(), lockAborted);
    EXPECT_EQ(younger.answer(), lockGranted);
}

// An outer transaction waits for the work of its inner one.
TEST_F(TmLock, WhoWorksWithinATransactionDoesNotWaitForIt)
{
    TmTxn outer(HERE);
    EXPECT_EQ(lockNow(outer, "first", x), lockGranted);
    const auto beginWithin = [number = tmGetTsn(outer)] {
        const TmWithin within(number), deeper(Tsn{});
        return std::make_unique<TmTxn>(HERE);
    };
    const auto inner = beginWithin();
    EXPECT_EQ(tmLock(HERE, *inner, LockType{1}, 0, "first", s), lockDeadlock);

    Asker bystander;
    EXPECT_EQ(lockNow(bystander.txn, "second", x), lockGranted);
    bystander.ask("first", x);
    EXPECT_EQ(tmLock(HERE, *inner, LockType{1}, 0, "second", s), lockDeadlock) << "who waits for it is in the way, too";
    outer.abort();
    EXPECT_EQ(bystander.answer(), lockGranted);
    EXPECT_EQ(tmLock(HERE, *inner, LockType{1}, 0, "third", s), lockGranted);
    EXPECT_TRUE(*beginWithin()) << "the outer one has ended";
}

// ---- The detector --------------------------------------------------------------------------------------------------

struct TmDetector : TmLock {
    static void restart(const DetectorTimes& times)
    {
        TMV->detector.halt();
        TMV->times = times;
        tmStartDetector();
    }
    ~TmDetector() override { restart({}); }
};

TEST_F(TmDetector, FindsACycleThatNobodySawClosing)
{
    TmTxn older(HERE), younger(HERE);
    EXPECT_EQ(lockNow(older, "a", x), lockGranted);
    EXPECT_EQ(lockNow(younger, "b", s), lockGranted);
    EXPECT_EQ(shownDeadlocks(), "No deadlocks found.");
    const Locked lock(tmMutex);
    LockWait olderWaits(TMV->locks.at({LockType{1}, 0, "b"}), *older, x, HERE); // without the check for deadlocks
    LockWait youngerWaits(TMV->locks.at({LockType{1}, 0, "a"}), *younger, x, HERE);
    {
        const Unlocked unlocked(tmMutex);
        const std::string first = tmFormatTsn(tmGetTsn(older)), second = tmFormatTsn(tmGetTsn(younger));
        EXPECT_EQ(shownDeadlocks(), "A Deadlock was found:\n"
                                    "Transaction " +
                                        first +
                                        ".\n  Waiting for Lock mode xLock on: Type=1(unknown), NameSpace=0, Key='b'\n"
                                        "  Held by transaction " +
                                        second +
                                        " in mode sLock.\n"
                                        "Transaction " +
                                        second +
                                        ".\n  Waiting for Lock mode xLock on: Type=1(unknown), NameSpace=0, Key='a'\n"
                                        "  Held by transaction " +
                                        first + " in mode xLock.");
        restart({10, 10});
    }
    while (!olderWaits.result) olderWaits.ended.wait(tmMutex);
    EXPECT_EQ(olderWaits.result, lockDeadlock);
    EXPECT_FALSE(youngerWaits.result);
}

// ---- Many at once --------------------------------------------------------------------------------------------------

// Who holds which lock: entered after a lock is granted, removed before it is released.
class Model
{
public:
    static constexpr int threads = 8, keys = 4;

    void note(int thread, int key, int mode)
    {
        const Locked lock(mutex);
        for (int other = 0; other < threads; other++)
            for (int held = 1; held < modeCount; held++)
                if (other != thread && counts[other][key][held] > 0 && !fits(mode, held)) faults++;
        counts[thread][key][mode]++;
    }
    void forget(int thread, int key, int mode)
    {
        const Locked lock(mutex);
        counts[thread][key][mode]--;
    }
    void forget(int thread)
    {
        const Locked lock(mutex);
        for (auto& modes : counts[thread])
            for (int& count : modes) count = 0;
    }
    int faults = 0;

private:
    PkMutex mutex{"&model"};
    int counts[threads][keys][modeCount] = {};
};

TEST_P(Locks, ManyThreadsLockAtRandom)
{
    const unsigned seed = std::random_device()();
    SCOPED_TRACE("seed " + std::to_string(seed));
    const int rounds = agent ? 100 : 500;
    Model model;
    std::atomic<int> granted = 0, refused = 0, deadlocks = 0;
    std::atomic<bool> broken = false;
    const auto work = [&](int thread) {
        std::minstd_rand random(seed + thread);
        for (int i = 0; i < rounds; i++) {
            TmTxn txn(HERE);
            for (int locks = 0; locks < 5; locks++) {
                const int key = random() % Model::keys, mode = 1 + random() % (modeCount - 1);
                const LockRc rc =
                    tmLock(HERE, txn, LockType{1}, 0, std::to_string(key), LockMode(mode), random() % 4 != 0);
                if (rc == lockConflict) refused++;
                if (rc == lockDeadlock) deadlocks++;
                if (rc == lockDeadlock) break;
                if (rc != lockGranted) continue;
                granted++;
                model.note(thread, key, mode);
                if (random() % 4 == 0) std::this_thread::yield();
                if (random() % 4 != 0) continue;
                model.forget(thread, key, mode);
                tmUnlock(txn, LockType{1}, 0, std::to_string(key));
            }
            model.forget(thread);
            if (random() % 2) broken = broken || txn.end() != tmOk;
        }
        return 0;
    };
    testing::internal::CaptureStderr(); // the local engine reports each deadlock
    std::vector<ThreadIndex> started(Model::threads);
    for (int i = 0; i < Model::threads; i++)
        ASSERT_EQ(pkCreateThread(
                      "random", [&work, i] { return work(i); }, &started[i]),
                  0);
    for (const ThreadIndex thread : started) pkJoinThread(thread);
    const std::string told = testing::internal::GetCapturedStderr();
    EXPECT_NE(told.find("waited for each other") == std::string::npos, engine != nullptr);
    EXPECT_EQ(model.faults, 0);
    EXPECT_FALSE(broken);
    EXPECT_GT(granted, 0);
    EXPECT_GT(refused, 0);
    EXPECT_GT(deadlocks, 0);
}
