#include "session/signon/smguess.h"

#include "platform/clock.h"
#include "platform/socket.h"
#include "support/memoryconnection.h"

namespace
{
class Guest : public MemoryConnection // from some address
{
public:
    explicit Guest(std::string address) : MemoryConnection(*pair().first), address(std::move(address)) {}
    std::string peerDigits() const override { return address; }

private:
    const std::string address;
};
} // namespace

TEST(Guessing, StrangersToANameWaitForEachOtherAndItsOwnerDoesNot)
{
    const auto from = [](const char* address) {
        auto sess = std::make_unique<SESSDESC>(1);
        sess->connection = std::make_shared<Guest>(address);
        return sess;
    };
    const auto waits = [&](const char* address, const char* name) {
        const std::uint64_t begunNs = clockMonotonicNs();
        EXPECT_TRUE(smAwaitTurn(*from(address), name));
        return clockMonotonicNs() - begunNs > 500'000'000;
    };
    smNoteTry(*from("10.0.0.1"), "OWNED", true);
    for (const char* address : {"10.0.1.1", "10.0.1.2", "10.0.1.3", "10.0.1.4", "10.0.1.5"})
        smNoteTry(*from(address), "OWNED", false);
    EXPECT_FALSE(waits("10.0.1.6", "OWNED"));
    EXPECT_FALSE(waits("10.0.0.1", "OWNED"));
    EXPECT_FALSE(waits("10.0.1.7", "OTHER"));
    EXPECT_TRUE(waits("10.0.1.7", "OWNED"));

    EXPECT_EQ(socketNetworkOf("fd00:1::2:3:4:5"), socketNetworkOf("fd00:1::9")); // all of somebody's own
    EXPECT_NE(socketNetworkOf("fd00:1::2"), socketNetworkOf("fd00:2::2"));
    EXPECT_EQ(socketNetworkOf("10.0.0.1"), "10.0.0.1");
}
