#include "session/signon/smguess.h"

#include <atomic>
#include <thread>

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
    bool hasPeer() const override { return looks++ < patience; }
    void untilHeWaits() const
    {
        while (looks == 0) std::this_thread::yield();
    }

private:
    const std::string address;
    const int patience;
    mutable std::atomic<int> looks = 0;
};

struct Try {
    explicit Try(const char* address, int patience = 1) : guest(std::make_shared<Guest>(address, patience))
    {
        sess.connection = guest;
    }
    bool begins(const char* name) { return smAwaitTurn(sess, name); }
    void isRight(const char* name) { smNoteRight(sess, name); }

    SESSDESC sess{1};
    const std::shared_ptr<Guest> guest;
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

    EXPECT_EQ(socketNetworkOf("fd00:1::2:3:4:5"), socketNetworkOf("fd00:1::9")); // all of somebody's own
    EXPECT_NE(socketNetworkOf("fd00:1::2"), socketNetworkOf("fd00:2::2"));
    EXPECT_EQ(socketNetworkOf("10.0.0.1"), "10.0.0.1");
}
