// The server and an SNMP subagent, which the test plays.
#include <thread>

#include "command/command.h"
#include "kernel/bytes.h"
#include "messages/server.h"
#include "platform/pointcontrol.h"
#include "platform/socket.h"
#include "platform/thread.h"
#include "support/server.h"

namespace
{
// The bytes hold the whole message with its header, so offsets count from the start of the
// message. type and index are copies of header fields.
struct Received {
    std::uint32_t type = 0, index = 0;
    std::vector<std::byte> bytes;
    // Reads up to the first zero byte, so the offset must lie inside the message and a zero must
    // follow.
    std::string text(std::size_t offset) const { return reinterpret_cast<const char*>(&bytes[offset]); }
};

// One thread accepts a connection, reads messages from it, records them and answers those that
// need it. The test's thread meanwhile asks what has come. Both use received and connection, hence
// the mutex.
class Subagent
{
public:
    Subagent()
    {
        // Tries random ports from 20000 to 29999 until one can be listened on, with a new socket
        // after each failure.
        constexpr int least = 20'000;
        while (listening.listen(static_cast<std::uint16_t>(port = least + std::rand() % 10'000)) != 0) listening = {};
        // Started last, when the socket listens and every member the thread uses has been
        // initialised.
        thread = std::thread([this] { run(); });
    }
    ~Subagent()
    {
        // The flag comes first, so that the thread finds it set when the two shutdowns wake it
        // from accept or receive. Only then can join return.
        isEnding = true;
        listening.shutdown();
        hangUp();
        thread.join();
    }
    // Ends the connection but not the subagent: the thread's receive fails and it goes back to
    // accepting, so the server can connect again.
    void hangUp()
    {
        const Locked lock(mutex);
        connection.shutdown();
    }
    unsigned count(std::uint32_t type)
    {
        const Locked lock(mutex);
        return static_cast<unsigned>(
            std::count_if(received.begin(), received.end(), [=](const Received& one) { return one.type == type; }));
    }
    bool gets(std::uint32_t type, unsigned times = 1)
    {
        return untilTrue([&] { return count(type) >= times; });
    }
    Received last(std::uint32_t type)
    {
        const Locked lock(mutex);
        const auto found =
            std::find_if(received.rbegin(), received.rend(), [=](const Received& one) { return one.type == type; });
        // If there is none, 5000 zero bytes stand in. The tests can then read at their offsets,
        // the highest being 426, and fail on a comparison instead of reading past the end.
        return found == received.rend() ? Received{.bytes = std::vector<std::byte>(5000)} : *found;
    }

    // Handed to the server in every answer. The tests check that it comes back in later messages.
    static constexpr std::uint32_t index = 42;
    int port = 0;
    std::atomic<bool> hangs{false};

private:
    bool take(std::span<std::byte> to)
    {
        // A receive may bring only part of what is wanted: 28 bytes that come as 10 and 18 take
        // two rounds. An error or an end of the connection gives false.
        for (std::size_t got = 0; !to.empty(); to = to.subspan(got))
            if (connection.receive(to, {}, got) != 0 || got == 0) return false;
        return true;
    }
    bool serve()
    {
        while (hangs && !isEnding) threadSleep(10);
        Received one{.bytes = std::vector<std::byte>(28)};
        if (!take(one.bytes)) return false;
        one.type = be32(&one.bytes[8]);
        one.index = be32(&one.bytes[16]);
        // The length at offset 12 includes the header, so of a message of 1180 bytes another 1152
        // are still to be read.
        one.bytes.resize(be32(&one.bytes[12]));
        if (!take(std::span(one.bytes).subspan(28))) return false;
        // Indexed by the type received, which must be below 10. Types 1, 4 and 9 are answered with
        // 6, 7 and 10, and a zero means that no answer is sent.
        const std::uint32_t answers[] = {0, 6, 0, 0, 7, 0, 0, 0, 0, 10};
        std::vector<std::byte> answer(1180);
        putBe32(&answer[8], answers[one.type]);
        putBe32(&answer[16], index);
        const bool isAsked = answers[one.type] != 0;
        {
            // Recorded before the answer goes out, so a message is already counted when the server
            // acts on its answer. The lock ends before the send, which could block.
            const Locked lock(mutex);
            received.push_back(one);
        }
        return !isAsked || connection.send(answer) == 0;
    }
    void run()
    {
        for (Socket next; !isEnding && listening.accept(next) == 0;) {
            {
                const Locked lock(mutex);
                // hangUp may use the connection from another thread at this moment, so it is
                // replaced under the mutex.
                connection = std::move(next);
            }
            while (serve()) {
            }
        }
    }

    Socket listening, connection;
    PkMutex mutex{"&subagent->mutex"};
    std::vector<Received> received GUARDED_BY(mutex);
    std::atomic<bool> isEnding{false};
    std::thread thread;
};

// Returns the code instead of checking it, because one test repeats a command until it fails.
int run(const std::string& command)
{
    AdmCmdDesc cmd;
    cmd.administrator = serverConsole;
    cmd.text = command;
    return admCommand(cmd);
}
} // namespace

TEST(Snmp, TheSubagentKnowsTheServerAndGetsItsEvents)
{
    enum : std::uint32_t {
        registration = 1,
        trapHeader = 2,
        trapEvent = 3,
        heartbeat = 4,
        deregistration = 5,
        port = 9
    };
    Subagent subagent;
    // Declared after the subagent and so destroyed before it, which leaves the server someone to
    // talk to while it ends.
    TestServer server("COMMMETHOD SNMP\nCOMMMETHOD DEFAULT\nSNMPSUBAGENTPORT " + std::to_string(subagent.port) + "\n");
    ASSERT_TRUE(subagent.gets(port));
    const Received greeting = subagent.last(registration);
    EXPECT_EQ(greeting.bytes.size(), 1180u);
    EXPECT_EQ(greeting.text(20) + greeting.text(32) + greeting.text(100), "SNMP1SERVER15.5 7.0");
    EXPECT_EQ(be32(&greeting.bytes[28]), 8u);
    EXPECT_EQ(subagent.last(port).index, Subagent::index);
    EXPECT_EQ(be32(&subagent.last(port).bytes[28]), static_cast<std::uint32_t>(server.port));

    EXPECT_EQ(run("show snmptrap"), RC_OK);
    EXPECT_TRUE(subagent.gets(trapEvent));
    EXPECT_EQ(run("enable events snmp kvq1498"), RC_OK);
    EXPECT_EQ(run("issue message e hello"), RC_OK);
    EXPECT_TRUE(subagent.gets(trapEvent, 2));
    const Received trap = subagent.last(trapEvent);
    // Checked without waiting, so the header of each trap has to come before its event.
    EXPECT_EQ(subagent.count(trapHeader), 2u);
    EXPECT_EQ(trap.bytes.size(), 3440u);
    EXPECT_EQ(trap.index, Subagent::index);
    // The offsets after the 28 bytes of header are those within the body: the severity is at 32,
    // the text at 426.
    EXPECT_EQ(be16(&trap.bytes[28 + 4]), 'E');
    EXPECT_EQ(be32(&trap.bytes[28 + 12]), 2u);
    EXPECT_NE(trap.text(28 + 398).find("hello"), std::string::npos);

    server.halt();
    EXPECT_TRUE(subagent.gets(deregistration));
}

TEST(Snmp, ASubagentThatHangsIsGivenUp)
{
    constexpr int many = 100'000;
    Subagent subagent;
    TestServer server("COMMMETHOD SNMP\nCOMMMETHOD DEFAULT\nCOMMTIMEOUT 1\nSNMPSUBAGENTPORT " +
                      std::to_string(subagent.port) + "\n");
    ASSERT_TRUE(server.says(SNMP_CONNECTED_TO_SUBAGENT));
    // Set only once the connection stands, as registering needs an answer. From now on the
    // subagent stops reading between messages.
    subagent.hangs = true;
    // Traps pile up unread until sending one fails within the short timeout. The limit ends the
    // loop if that never happens, and the comparison then fails.
    int traps = 0;
    while (traps < many && run("show snmptrap") == RC_OK) traps++;
    EXPECT_LT(traps, many);
    EXPECT_TRUE(server.says(SNMP_SEND_FAILURE));
}

TEST(Snmp, ALostSubagentIsFoundAgain)
{
    enum : std::uint32_t { registration = 1, trapEvent = 3 };
    pointFail("snmp.rest", 1, 1); // the first heartbeat comes soon
    // Set up before the server starts, so that it is caught at its first rest.
    pointHold("snmp.rest");
    Subagent subagent;
    TestServer server("COMMMETHOD SNMP\nCOMMMETHOD DEFAULT\nSNMPSUBAGENTPORT " + std::to_string(subagent.port) + "\n");
    ASSERT_TRUE(pointAwait("snmp.rest"));
    // The server is held at its rest, so it can notice the loss only with the heartbeat after the
    // release.
    subagent.hangUp();
    pointFail("snmp.rest", 1, 1); // the next registration comes soon
    pointRelease("snmp.rest");
    EXPECT_TRUE(server.says(SNMP_HEARTBEAT_FAILURE));
    EXPECT_TRUE(server.says(SNMP_HEARTBEAT_RESTARTED));
    // One registration from the start and one after the loss: the server neither kept the dead
    // connection nor registered repeatedly.
    EXPECT_EQ(subagent.count(registration), 2u);
    EXPECT_EQ(run("show snmptrap"), RC_OK);
    EXPECT_TRUE(subagent.gets(trapEvent));
    pointsForget();
}
