// The end of transactions, and that their numbers never repeat.
#include <atomic>
#include <set>
#include <stdexcept>

#include "db/tm_private.h"
#include "kernel/bytes.h"
#include "kernel/pkthread.h"
#include "log/lvm.h"
#include "support/store.h"

namespace
{
// Each entry ends with a space. "?" marks a call of prepare, "+" an end that commits and "-" an
// end that aborts, so "?DB +DB " is one participant that was asked and then committed. The entries
// stand in call order, which is what the tests compare.
std::string calls; // calls to participants and to the server

// Writes its calls into `calls` and votes as its letter says: C commits, A aborts, "!" throws, and
// another letter such as R is read-only. `living` counts the objects, so a test can see that a
// transaction has destroyed the participants it was given.
class Participant : public TmParticipant
{
public:
    Participant(std::string name, char vote) : name(std::move(name)), vote(vote) { living++; }
    ~Participant() override { living--; }
    TmVote prepare(TmTxnDesc*) override
    {
        calls += "?" + name + " ";
        // An exception here has to count as a vote to abort. The case ".!C" relies on it: IM
        // throws, SS is not asked any more, and both are told to abort.
        if (vote == '!') throw std::runtime_error("cannot prepare");
        return vote == 'C' ? TmVote::commit : vote == 'A' ? TmVote::abort : TmVote::readOnly;
    }
    void end(TmTxnDesc* txn, bool aborts) override
    {
        calls += (aborts ? "-" : "+") + name + " ";
        if (!holdsLocks) return;
        // The lock must still be granted while participants are being ended, so the transaction
        // may release its locks only after the last of them. Several participants ask for the same
        // exclusive lock; as they do so for one transaction, they do not block each other.
        EXPECT_EQ(tmLock(HERE, txn, LockType{1}, 0, "held to the end", LockMode::exclusive), lockGranted);
    }
    static inline int living = 0;
    static inline bool holdsLocks = true; // false: a storage agent's server has released the locks already

private:
    const std::string name;
    const char vote;
};
} // namespace

static TmTxnDesc* begin()
{
    TmTxnDesc* txn = nullptr;
    EXPECT_EQ(tmBegin(HERE, txn), tmOk);
    return txn;
}

// Begins a transaction with participants for database, inventory and storage. Each letter is a vote; "." adds no
// participant.
static TmTxnDesc* beginWith(const std::string& votes)
{
    // The position of a letter in `votes` selects the entry here, so "RCR" gives DB an R, IM a C
    // and SS an R. A string of more than three letters would read past the end.
    static constexpr struct {
        TmPart part;
        const char* name;
    } parts[] = {{tmPartDb, "DB"}, {tmPartIm, "IM"}, {tmPartSs, "SS"}};
    calls.clear();
    TmTxnDesc* const txn = begin();
    for (std::size_t i = 0; i < votes.size(); i++) {
        if (votes[i] == '.') continue;
        auto participant = std::make_unique<Participant>(parts[i].name, votes[i]);
        // Taken before the move, which leaves `participant` empty. The pointer stays good for the
        // comparison because the object itself does not move.
        const TmParticipant* const anchor = participant.get();
        EXPECT_EQ(tmAddParticipant(parts[i].part, txn, std::move(participant)), tmOk);
        EXPECT_EQ(tmGetAnchor(parts[i].part, txn), anchor);
    }
    return txn;
}

// ---- Transactions, locally and at a storage agent ------------------------------------------------------------------

struct Txns : StoreTest {
    Txns() { Participant::holdsLocks = engine != nullptr; }
    ~Txns() override
    {
        expectSound();
        // The flag is static and outlives the test. The tests of TmAgent expect a "lock " after
        // the end of a participant, which is missing if the flag stays false.
        Participant::holdsLocks = true;
    }
};
INSTANTIATE_TEST_SUITE_P(Stores, Txns, testing::Values(Store::local, Store::agent), storeName);

TEST_P(Txns, HaveOutcomesByTheParticipantsVotes)
{
    // Participants are asked in the order IM, SS, DB but ended in the order DB, IM, SS. A
    // read-only voter is not told the end: "RCR" ends with "+IM " alone. The first vote to abort
    // stops the asking: in "CAC" IM refuses, so SS and DB hear only the abort. A condemned
    // transaction asks nobody.
    static const struct {
        const char* votes;
        bool isCondemned;
        TmRc rc;
        const char* calls;
    } cases[] = {
        {"", false, tmOk, ""},
        {"", true, tmAborted, ""},
        {"CCC", false, tmOk, "?IM ?SS ?DB +DB +IM +SS "},
        {"RCR", false, tmOk, "?IM ?SS ?DB +IM "},
        {"RRR", false, tmOk, "?IM ?SS ?DB "},
        {"CAC", false, tmAborted, "?IM -DB -IM -SS "},
        {"ARC", false, tmAborted, "?IM ?SS ?DB -DB -SS "},
        {".!C", false, tmAborted, "?IM -IM -SS "},
        {"CCC", true, tmAborted, "-DB -IM -SS "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(std::string(c.votes) + (c.isCondemned ? " condemned" : ""));
        TmTxnDesc* const txn = beginWith(c.votes);
        // Read before tmEnd, after which `txn` must not be used. The number then serves to show
        // that the transaction can no longer be found.
        const Tsn tsn = tmGetTsn(txn);
        if (c.isCondemned) tmCondemn(txn);
        EXPECT_EQ(tmEnd(txn), c.rc);
        EXPECT_EQ(calls, c.calls);
        EXPECT_EQ(Participant::living, 0);
        const Locked lock(tmMutex);
        EXPECT_EQ(tmFindTxn(tsn), nullptr);
        EXPECT_TRUE(TMV->locks.empty());
    }
}

TEST_P(Txns, PrepareParticipantsThatJoinWhileOthersPrepare)
{
    // IM normally prepares before SS, but here it joins while SS is already preparing. The
    // transaction has to look again for participants that have not been asked, which gives "?SS
    // ?IM ?DB ". Ending follows the usual order again.
    struct Inviting : Participant {
        using Participant::Participant;
        TmVote prepare(TmTxnDesc* txn) override
        {
            EXPECT_EQ(tmAddParticipant(tmPartIm, txn, std::make_unique<Participant>("IM", 'C')), tmOk);
            return Participant::prepare(txn);
        }
    };
    TmTxnDesc* const txn = beginWith("C");
    EXPECT_EQ(tmAddParticipant(tmPartSs, txn, std::make_unique<Inviting>("SS", 'C')), tmOk);
    EXPECT_EQ(tmEnd(txn), tmOk);
    EXPECT_EQ(calls, "?SS ?IM ?DB +DB +IM +SS ");
}

TEST_P(Txns, AbortWhenTheirScopeIsLeft)
{
    // With `fails`, the exception leaves the scope before txn.end(), and the destructor of TmTxn
    // has to abort: "-IM " without a "?IM ". Otherwise end() commits, and the destructor must add
    // no second end.
    const auto work = [](bool fails) {
        TmTxn txn(HERE);
        calls.clear();
        EXPECT_EQ(tmAddParticipant(tmPartIm, txn, std::make_unique<Participant>("IM", 'C')), tmOk);
        if (fails) throw std::runtime_error("in between");
        return txn.end();
    };
    EXPECT_THROW(work(true), std::runtime_error);
    EXPECT_EQ(calls, "-IM ");
    EXPECT_EQ(work(false), tmOk);
    EXPECT_EQ(calls, "?IM +IM ");
    EXPECT_EQ(tmGetOldestTsn(), Tsn{});
}

// ---- Transactions of a server --------------------------------------------------------------------------------------

struct Transactions : testing::Test {
    static void SetUpTestSuite() { engine = std::make_unique<TestEngine>(); }
    static void TearDownTestSuite() { engine.reset(); }
    static inline std::unique_ptr<TestEngine> engine;
};

TEST_F(Transactions, RefusesWhatDoesNotFitItsState)
{
    TmTxnDesc* txn = beginWith("C");
    // A part has room for one participant. The refused one is destroyed without being called, so
    // the abort records "-DB " alone.
    EXPECT_EQ(tmAddParticipant(tmPartDb, txn, std::make_unique<Participant>("second", 'C')), tmProtocol);
    tmAbort(txn);
    EXPECT_EQ(calls, "-DB ");

    // A resurrected transaction brings its own number and takes no new participants. The next
    // transaction must get a higher number, here 1'000'000'000'001, or the two could be confused.
    ASSERT_EQ(tmResurrectTxn({0, 1'000'000'000'000}, txn), tmOk);
    EXPECT_EQ(tmAddParticipant(tmPartDb, txn, std::make_unique<Participant>("late", 'C')), tmProtocol);
    tmAbort(txn);
    EXPECT_EQ(Participant::living, 0);
    txn = begin();
    EXPECT_EQ(tmGetTsn(txn).number, 1'000'000'000'001);
    tmAbort(txn);
}

// Calls tmEnd and tmAbort from inside the tmEnd that is already running. The inner tmEnd must
// return tmProtocol and the abort must change nothing, so the outer call still returns tmOk. The
// result is static because the transaction owns this object and destroys it.
struct EndsAgain : TmParticipant {
    TmVote prepare(TmTxnDesc* txn) override
    {
        result = tmEnd(txn);
        tmAbort(txn);
        return TmVote::readOnly;
    }
    static inline TmRc result = tmOk;
};

TEST_F(Transactions, OnlyTheFirstEndCounts)
{
    TmTxnDesc* const txn = begin();
    ASSERT_EQ(tmAddParticipant(tmPartIm, txn, std::make_unique<EndsAgain>()), tmOk);
    EXPECT_EQ(tmEnd(txn), tmOk);
    EXPECT_EQ(EndsAgain::result, tmProtocol);
}

static std::uint64_t coveredNumber() // numbers after a restart are higher than this one
{
    std::array<std::byte, 48> record;
    lvmReadRestartRecord(restartTm, record);
    // The high half is stored first: 5 at byte 8 and 7 at byte 12 give 5 * 2^32 + 7. The widening
    // comes before the shift, as a 32-bit value cannot be shifted by 32.
    return std::uint64_t{le32(&record[8])} << 32 | le32(&record[12]);
}

TEST_F(Transactions, NumbersNeverRepeat)
{
    constexpr int threads = 8, each = 1000;
    std::set<Tsn> all;
    for (int round = 0; round < 2; round++) {
        std::vector<std::vector<Tsn>> got(threads);
        std::vector<ThreadIndex> started(threads);
        std::atomic<bool> isCovered = true;
        for (int t = 0; t < threads; t++) {
            // A thread writes to its own vector, so the vectors need no lock; `isCovered` is
            // shared and therefore atomic. Both outlive the threads, which are joined before the
            // round ends.
            const auto work = [&mine = got[t], &isCovered] {
                for (int i = 0; i < each; i++) {
                    const TmTxn txn(HERE);
                    mine.push_back(tmGetTsn(txn));
                    // The restart record must already cover a number when it is handed out. If it
                    // lagged behind, a crash at this moment would let the next start give the
                    // number again.
                    if (i % 100 == 0 && coveredNumber() < mine.back().number) isCovered = false;
                }
                return 0;
            };
            ASSERT_EQ(pkCreateThread("begin", work, &started[t]), 0);
        }
        for (const ThreadIndex thread : started) pkJoinThread(thread);
        const Tsn highest = all.empty() ? Tsn{} : *all.rbegin();
        for (const auto& some : got) {
            EXPECT_GT(some.front(), highest);
            all.insert(some.begin(), some.end());
        }
        // The set drops duplicates, so a repeated number makes it too small. Expected are 8 * 1000
        // = 8000 after the first round and 16000 after the second, which runs after a restart.
        EXPECT_EQ(all.size(), static_cast<std::size_t>((round + 1) * threads * each));
        EXPECT_TRUE(isCovered);
        engine->halt();
        engine->start();
    }
}

TEST(TmTsn, Texts)
{
    EXPECT_EQ(tmFormatTsn({0, 17}), "0:17");
    // The upper 32 bits appear before a dot when they are not zero: 5 * 2^32 + 7 becomes "5.7",
    // while 17 stays "17".
    EXPECT_EQ(tmFormatTsn({3, 5ull << 32 | 7}), "3:5.7");
}

// ---- Transactions of a storage agent -------------------------------------------------------------------------------

struct TmAgent : testing::Test, TmRemote {
    // The fixture itself plays the server: tmInit receives it as the remote side, and its
    // overrides record what the agent sends.
    TmAgent() { tmInit(this); }
    ~TmAgent() override { tmEndService(); }

    bool begin(std::uint64_t& index) override
    {
        index = 500;
        return answers;
    }
    bool flush(TmTxnDesc* txn) override
    {
        calls += "flush" + std::to_string(tmGetTmIndex(txn)) + " ";
        return flushes;
    }
    bool end(TmTxnDesc*, bool commits) override
    {
        calls += commits ? "commit " : "abort ";
        return answers;
    }
    LockRc lock(TmTxnDesc*, LockType, std::uint32_t, std::string_view, LockMode, bool) override
    {
        calls += "lock ";
        return lockGranted;
    }
    void unlock(TmTxnDesc*, LockType, std::uint32_t, std::string_view) override { calls += "unlock "; }

    bool answers = true, flushes = true;
};

TEST_F(TmAgent, EndsTheServersTransactionWithItsOwn)
{
    // The server is told the outcome before the participants are, hence "commit +DB ". A failed
    // flush turns the outcome into an abort. If the server does not answer the commit, the outcome
    // is unknown: the participant is aborted and the caller gets tmUnconfirmed. The "lock " comes
    // from Participant::end.
    static const struct {
        const char* votes;
        bool answers, flushes;
        TmRc rc;
        const char* calls;
    } cases[] = {
        {"C", true, true, tmOk, "?DB flush500 commit +DB lock "},
        {"R", true, true, tmOk, "?DB flush500 commit "},
        {"A", true, true, tmAborted, "?DB abort -DB lock "},
        {"C", true, false, tmAborted, "?DB flush500 abort -DB lock "},
        {"C", false, true, tmUnconfirmed, "?DB flush500 commit -DB lock "},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.calls);
        // The server has to answer while the transaction begins. The values of the case are set
        // afterwards and so affect only its end.
        answers = true;
        TmTxnDesc* const txn = beginWith(c.votes);
        EXPECT_EQ(tmGetTmIndex(txn), 500u);
        answers = c.answers;
        flushes = c.flushes;
        EXPECT_EQ(tmEnd(txn), c.rc);
        EXPECT_EQ(calls, c.calls);
    }
    // Relies on the last case, which leaves `answers` false.
    EXPECT_FALSE(TmTxn(HERE)); // while the server does not answer
}
