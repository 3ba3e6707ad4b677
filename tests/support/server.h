// A whole server in the test's process, with its own folder and ports. All its messages are kept:
//
//     TestServer server;
//     server.add(NodeRegistration{.name = "ANN", .password = "secret"});
//     TestClient client(server.connect());
//     ...
//     EXPECT_TRUE(server.says(SESS_ENDED_NODE));
#pragma once

#include <thread>

#include "accounts/admin.h"
#include "accounts/node.h"
#include "accounts/server.h"
#include "kernel/message.h"
#include "output/stream.h"
#include "platform/mutex.h"
#include "session/methods/comm.h"
#include "start/steps.h"
#include "support/commit.h"
#include "support/testfolder.h"

struct ToldMessage {
    unsigned number = 0;
    char severity = ' ';
    unsigned session = 0; // number of the session that caused it
    std::string text;
};

enum class Way { tcp, tls, pipe, sharedMemory };
inline constexpr Way allWays[] = {Way::tcp, Way::tls, Way::pipe, Way::sharedMemory};

class TestServer
{
public:
    explicit TestServer(const std::string& optionLines = {}); // more lines for the options file
    ~TestServer();
    TestServer(const TestServer&) = delete;
    TestServer& operator=(const TestServer&) = delete;
    void start(); // again, with its database
    void halt();  // returns after its last message
    // Runs `work` in the database of the halted server.
    int workInDatabase(const std::function<int()>& work) const;
    static void run(const std::string& command); // on the server's console

    void add(const NodeRegistration& node);
    void add(const AdminRegistration& admin);
    void add(const ServerDefinition& server);
    void addSystemAdmin(const std::string& name, const std::string& password);

    Connection connect(Way way = Way::tcp) const;

    // Waits until the message has appeared `times` times since the start or the last forget().
    template <typename... I> bool says(Message<I...> message, unsigned times = 1)
    {
        return awaits(message.number, times);
    }
    template <typename... I> unsigned count(Message<I...> message) { return countOf(message.number); }
    std::string troubles(); // numbers of all warnings and errors: "0424 0418 "
    std::vector<ToldMessage> messages();
    void forget();

    const TestFolder folder;
    const int port, tlsPort;

private:
    void addNeighbours();
    void listen(const OutStream& from);
    void catchUp();
    bool awaits(unsigned number, unsigned times); // false: not within a minute
    unsigned countOf(unsigned number);
    unsigned countHeld(unsigned number) const REQUIRES(mutex);

    StartRequest request;
    bool isRunning = false;
    OutStream stream;
    std::thread listener;
    PkMutex mutex{"&testServer->mutex"};
    PkCondition changed;
    std::vector<ToldMessage> told GUARDED_BY(mutex);
    unsigned marksWritten GUARDED_BY(mutex) = 0, marksHeard GUARDED_BY(mutex) = 0;
};

int freePort(); // a port that no other test takes until this process ends
bool untilTrue(const std::function<bool()>& isTrue, std::uint32_t milliseconds = 10'000);
