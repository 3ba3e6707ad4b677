#include "session/signon/smguess.h"

#include <atomic>
#include <thread>

#include "accounts/accountsfixture.h"
#include "accounts/tables.h"
#include "platform/socket.h"
#include "support/memoryconnection.h"

namespace
{
class Guest : public MemoryConnection // gone after the server has looked `patience` times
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
    bool begins(const char* name, bool isToken = false)
    {
        return (turn = smAwaitTurn(sess, party, name, isToken)).has_value();
    }
    void isRight(const char* name) { smNoteRight(sess, party, name, turn); }

    const AdmParty party;
    SmSession sess{1};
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
    while (Try("10.0.1.1").begins("OWNED", true)) {
    }
    EXPECT_TRUE(owner.begins("OWNED", true)); // a right password makes the address known for tokens
    EXPECT_TRUE(Try("10.0.1.5").begins("OTHER"));
    EXPECT_TRUE(Try("10.0.0.1").begins("OWNED"));
    EXPECT_TRUE(Try("10.0.1.5", 1, AdmParty::admin).begins("OWNED"));
    EXPECT_TRUE(Try("").begins("OWNED")); // this machine

    constexpr int patient = 1000;
    Try waiting("10.0.3.1", patient);
    bool isItsTurn = false;
    std::thread thread([&] { isItsTurn = waiting.begins("OWNED"); });
    waiting.guest->untilHeWaits();
    newcomer.isRight("OWNED"); // gives back its turn
    thread.join();
    EXPECT_TRUE(isItsTurn);

    EXPECT_EQ(socketNetworkOf("fd00:1::2:3:4:5"), socketNetworkOf("fd00:1::9"));
    EXPECT_NE(socketNetworkOf("fd00:1::2"), socketNetworkOf("fd00:2::2"));
    EXPECT_EQ(socketNetworkOf("10.0.0.1"), "10.0.0.1");
}

TEST_F(Administration, ANodesLastAddressIsKnownAgainAfterARestart)
{
    EXPECT_EQ(commit([&](TmTxnDesc* txn) {
                  return admAnswerOfTable(nodeAddresses.insert(txn, {.node = "BACK", .hostAddress = "10.0.0.6"}));
              }),
              admOk);
    for (int i = 0; i < 5; i++) EXPECT_TRUE(Try("10.0.1.1").begins("BACK"));
    EXPECT_FALSE(Try("10.0.0.8").begins("BACK"));
    EXPECT_TRUE(Try("10.0.0.6").begins("BACK"));
}
