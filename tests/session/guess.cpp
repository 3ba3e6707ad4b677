#include "session/signon/smguess.h"

#include <atomic>
#include <deque>
#include <thread>

#include "command/admfixture.h"
#include "command/admtables.h"
#include "platform/socket.h"
#include "support/memoryconnection.h"

namespace
{
class Guest : public MemoryConnection // from some address, who leaves when he has to wait for long
{
public:
    Guest(std::string address, int patience)
        : MemoryConnection(*pair().first), address(std::move(address)), patience(patience)
    {
    }
    std::string peerDigits() const override { return address; }
    bool isRemote() const override { return !address.empty(); }
    bool hasPeer() const override { return looks++ < patience; }
    void leave() { patience = 0; }
    bool hasWaited() const { return looks != 0; }
    void untilHeWaits() const
    {
        while (!hasWaited()) std::this_thread::yield();
    }

private:
    const std::string address;
    std::atomic<int> patience;
    mutable std::atomic<int> looks = 0;
};

struct Try {
    explicit Try(const char* address, int patience = 1, AdmParty party = AdmParty::node)
        : party(party), guest(std::make_shared<Guest>(address, patience))
    {
        sess.connection = guest;
    }
    bool begins(const char* name) { return (turn = smAwaitTurn(sess, party, name)).has_value(); }
    void isRight(const char* name) { smNoteRight(sess, party, name, turn); }

    const AdmParty party;
    SESSDESC sess{1};
    const std::shared_ptr<Guest> guest;
    std::optional<SmTurn> turn;
};
} // namespace

TEST(Guessing, WhoGuessesWaitsAndNobodyElseDoes)
{
    Try owner("10.0.0.1"), newcomer("10.0.2.1");
    ASSERT_TRUE(owner.begins("OWNED"));
    owner.isRight("OWNED");
    for (const char* address : {"10.0.1.1", "10.0.1.2", "10.0.1.3", "10.0.1.4"})
        EXPECT_TRUE(Try(address).begins("OWNED")) << address;
    ASSERT_TRUE(newcomer.begins("OWNED"));
    EXPECT_FALSE(Try("10.0.1.5").begins("OWNED"));
    EXPECT_TRUE(Try("10.0.1.5").begins("OTHER"));
    EXPECT_TRUE(Try("10.0.0.1").begins("OWNED"));
    EXPECT_TRUE(Try("10.0.1.5", 1, AdmParty::admin).begins("OWNED"));
    EXPECT_TRUE(Try("").begins("OWNED")); // at this machine, where nobody has signed on yet

    constexpr int patient = 1000;
    Try another("10.0.3.1", patient), guesser("10.0.1.1", 3);
    bool isAnothersTurn = false, isGuessersTurn = false;
    std::thread first([&] { isAnothersTurn = another.begins("OWNED"); });
    another.guest->untilHeWaits();
    std::thread second([&] { isGuessersTurn = guesser.begins("OWNED"); });
    guesser.guest->untilHeWaits();
    newcomer.isRight("OWNED"); // which gives one turn back
    first.join();
    second.join();
    EXPECT_TRUE(isAnothersTurn);
    EXPECT_FALSE(isGuessersTurn);

    for (const char* address : {"fd00:1::2", "fd00:1::4", "fd00:1::5"}) { // the first right one makes it known
        std::vector<std::unique_ptr<Try>> all;
        while (all.emplace_back(std::make_unique<Try>(address))->begins("HOMED")) {
        }
        EXPECT_GE(all.size(), 5u) << address;
        for (const std::unique_ptr<Try>& one : all) one->isRight("HOMED");
    }
    while (Try("fd00:1::3").begins("HOMED")) {
    }
    EXPECT_TRUE(Try("fd00:1::2").begins("HOMED"));

    EXPECT_EQ(socketNetworkOf("fd00:1::2:3:4:5"), socketNetworkOf("fd00:1::9")); // all of somebody's own
    EXPECT_NE(socketNetworkOf("fd00:1::2"), socketNetworkOf("fd00:2::2"));
    EXPECT_EQ(socketNetworkOf("10.0.0.1"), "10.0.0.1");
}

TEST(Guessing, InACrowdTheFirstAndTheLastToComeAreServedSoon)
{
    static constexpr const char* home = "10.0.4.1";
    constexpr int size = 60, turns = 36;
    struct Member {
        Try one{home, 1000};
        std::atomic<bool> isServed = false;
        std::thread thread{[this] { isServed = one.begins("CROWDED"); }};
    };
    Try owner(home);
    owner.isRight("CROWDED");
    ASSERT_TRUE(owner.begins("CROWDED"));
    while (Try(home).begins("CROWDED")) {
    }
    std::deque<Member> crowd;
    while (crowd.size() < size) {
        const Member& newest = crowd.emplace_back();
        while (!newest.one.guest->hasWaited() && !newest.isServed) std::this_thread::yield();
    }
    for (int i = 0; i < turns; i++) owner.isRight("CROWDED"); // each gives one back
    for (const Member& member : crowd) member.one.guest->leave();
    for (Member& member : crowd) member.thread.join();
    EXPECT_TRUE(crowd.front().isServed);
    EXPECT_TRUE(crowd.back().isServed);
}

// The table tells after a restart what memory has forgotten.
TEST_F(Administration, NetworksOfRightPasswordsAreKnownAgainAfterARestart)
{
    const std::string before = " 31302E302E302E37 "; // 10.0.0.7
    const auto stored = [](const char* name) {
        KnownNetworks now(AdmParty::node, name);
        const tmTxn txn(HERE);
        return knownNetworks.fetch(txn, now) ? "none" : now.networks;
    };
    EXPECT_EQ(commit([&](tmTxnDesc* txn) {
                  KnownNetworks row(AdmParty::node, "BACK");
                  row.networks = before;
                  const int rc = nodeAddresses.insert(txn, {.node = "BACK", .hostAddress = "10.0.0.6"});
                  return admAnswerOfTable(rc ? rc : knownNetworks.insert(txn, row));
              }),
              admOk);
    for (int i = 0; i < 5; i++) {
        EXPECT_TRUE(Try("10.0.1.1").begins("BACK"));
        EXPECT_TRUE(Try("10.0.1.1", 1, AdmParty::admin).begins("BACK"));
    }
    EXPECT_FALSE(Try("10.0.0.8").begins("BACK"));
    EXPECT_FALSE(Try("10.0.0.7", 1, AdmParty::admin).begins("BACK")); // who has another password
    EXPECT_TRUE(Try("10.0.0.6").begins("BACK"));
    Try owner("10.0.0.7");
    ASSERT_TRUE(owner.begins("BACK"));
    owner.isRight("BACK");
    Try("10.0.0.8").isRight("BACK");
    EXPECT_EQ(stored("BACK"), " 31302E302E302E38" + before);

    const auto comeFrom = [](int first, int last) {
        for (int i = first; i <= last; i++) Try(("100.100.100." + std::to_string(i)).c_str()).isRight("BACK");
    };
    comeFrom(100, 149);
    EXPECT_GT(stored("BACK").find(before), 1500u);
    owner.isRight("BACK"); // from where he came first, and still does
    EXPECT_EQ(stored("BACK").find(before), 0u);
    EXPECT_EQ(stored("BACK").rfind(before), 0u);
    comeFrom(150, 151);
    EXPECT_NE(stored("BACK").find(before), std::string::npos);
    EXPECT_EQ(stored("BACK").find("31302E302E302E38"), std::string::npos);

    const auto rename = [](const char* name, const char* newName) {
        return commit([&](tmTxnDesc* txn) { return admFollowSignOns(txn, AdmParty::node, name, newName); });
    };
    EXPECT_EQ(rename("BACK", "AGAIN"), admOk);
    EXPECT_EQ(stored("BACK"), "none");
    EXPECT_NE(stored("AGAIN").find(before), std::string::npos);
    EXPECT_EQ(rename("AGAIN", ""), admOk);
    EXPECT_EQ(stored("AGAIN"), "none");
}
