// Sessions on this machine, over named pipes and shared memory.
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "kernel/bytes.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "platform/account.h"
#include "platform/file.h"
#include "platform/mutex.h"
#include "platform/sharedmemory.h"
#include "session/methods/np.h"
#include "session/methods/shm.h"
#include "session/methods/shm_private.h"
#include "support/testfolder.h"

using Bytes = std::vector<std::byte>;

// The i / 251 term keeps the pattern from repeating every 256 bytes: byte 0 is 0, but byte 256 is
// 1792 + 1, cut to 1. A block that arrives 256 bytes out of place therefore differs.
static Bytes dataOf(std::size_t size)
{
    Bytes data(size);
    for (std::size_t i = 0; i < size; i++) data[i] = static_cast<std::byte>(i * 7 + i / 251);
    return data;
}

// A piece travels as its length in four big-endian bytes and then its data; receivePiece reads the
// same form. The first call that fails skips the rest.
static bool sendPiece(SmConnection& connection, std::span<const std::byte> data)
{
    std::byte size[4];
    putBe32(size, static_cast<std::uint32_t>(data.size()));
    return connection.send(size) && connection.send(data) && connection.flush();
}

static bool receivePiece(SmConnection& connection, Bytes& data)
{
    std::byte size[4];
    if (!connection.receive(size)) return false;
    // The length comes from the peer and decides how much is read next. When the connection ends
    // within the data, the result is false and `data` has the new size already.
    data.resize(be32(size));
    return connection.receive(data);
}

// The server's sessions.
static PkMutex mutex{"&testSessions"};
// Signals every change of `running` and `lastPiece`. Waiters look for different states, so all are
// woken and each checks its own condition again.
static PkCondition changed;
static std::vector<Connection> running GUARDED_BY(mutex);
static Bytes lastPiece GUARDED_BY(mutex);

// Lists its connection in `running`, sends back each piece until receiving or sending fails, and
// then takes itself off the list. The first lock has a block of its own because the loop must run
// without it, or no other session and no waiting test could go on.
static int runEcho(const Connection& connection)
{
    {
        const Locked locked(mutex);
        running.push_back(connection);
        changed.broadcast();
    }
    Bytes data;
    bool works = true;
    while (works && receivePiece(*connection, data)) {
        // A failed echo ends the loop after this turn, but the piece is still noted in
        // `lastPiece`: it did arrive, even if the client has left without reading the answer.
        works = sendPiece(*connection, data);
        const Locked locked(mutex);
        lastPiece = data;
        changed.broadcast();
    }
    const Locked locked(mutex);
    std::erase(running, connection);
    changed.broadcast();
    return 0;
}

// Waits without a time limit until exactly this many sessions run, so a wrong count shows as a
// test that hangs. With a count of 0 the result is nullptr.
static Connection untilSessions(std::size_t count) // returns the newest session
{
    const Locked locked(mutex);
    while (running.size() != count) changed.wait(mutex);
    return running.empty() ? nullptr : running.back();
}

class LocalSessions : public testing::Test
{
protected:
    LocalSessions()
    {
        // Writing to a pipe whose reader has gone would otherwise end the whole test process; now
        // the write fails with an error that the code can handle. A forked child inherits this.
        signal(SIGPIPE, SIG_IGN);
        // The registry file must exist before it is opened, and it gives instance x the test's own
        // folder as its path. That is why a test can later list the folder and see what is left in
        // it.
        EXPECT_EQ(fileReplace(folder / "registry", "[Server/x]\nPath=" + folder.path()), 0);
        EXPECT_EQ(psOpenRegistry(folder / "registry"), 0);
        psSetInstance(InstanceKind::server, "x");
        platformOptions.pipeName.set("\\\\.\\PIPE\\TEST");
        platformOptions.sharedMemoryPort = 32768 + getpid(); // no server uses this number
        platformOptions.pipeGroupName.set("root");
    }
    ~LocalSessions() override
    {
        // First no new sessions may begin, then the running ones must end, and only then do the
        // options change back. The test's own connections are gone by now, which lets their
        // sessions finish. Both methods are halted whichever was started, so a halt must also work
        // when there is nothing to stop.
        npHalt();
        shmHalt();
        untilSessions(0);
        platformOptions.securePipes = false;
        psSetInstance(InstanceKind::server, "");
    }
    const TestFolder folder;
};

struct Method {
    const char* name;
    void (*start)();
    void (*halt)();
    Connection (*open)();
};
static const Method methods[] = {
    {"Named Pipe", [] { npInit(runEcho); }, npHalt, [] { return npOpen(psGetInstancePath() + "TEST"); }},
    {"Shared Memory", [] { shmInit(runEcho); }, shmHalt, [] { return shmOpen(platformOptions.sharedMemoryPort); }},
};

class Local : public LocalSessions, public testing::WithParamInterface<Method>
{
protected:
    // The base class is constructed first, so the paths and options are set before the method
    // starts. Its destructor does the halting.
    Local() { GetParam().start(); }
    Connection open() const { return GetParam().open(); }
};
// Test names may not contain spaces, so five letters are taken: "Named Pipe" becomes "Named" and
// "Shared Memory" becomes "Share".
INSTANTIATE_TEST_SUITE_P(PipesAndMemory, Local, testing::ValuesIn(methods),
                         [](const auto& each) { return std::string(each.param.name).substr(0, 5); });

TEST_P(Local, piecesOfAllSizesArriveUnchanged)
{
    const Connection client = open();
    ASSERT_TRUE(client);
    EXPECT_STREQ(client->methodName(), GetParam().name);
    EXPECT_FALSE(client->isRemote());
    // Sizes just below, at and above 16380 and 262144 are mixed with tiny ones on one connection.
    // A byte lost or left over from a large piece would spoil the length of the next.
    const std::size_t sizes[] = {0, 1, 16379, 16380, 16381, 3, 65536, 262140, 262144, 262145, 10, 3'000'000, 5};
    Bytes data;
    for (const std::size_t size : sizes)
        EXPECT_TRUE(sendPiece(*client, dataOf(size)) && receivePiece(*client, data) && data == dataOf(size)) << size;
}

TEST_P(Local, anAbortWakesWhoeverWaits)
{
    const Connection reader = open(), writer = open();
    ASSERT_TRUE(reader && writer);
    // Both sessions must be running on the server's side before the connections are aborted.
    untilSessions(2);
    std::thread reading([&] {
        std::byte byte;
        EXPECT_FALSE(reader->receive({&byte, 1}));
    });
    std::thread writing([&] { // nobody reads the answers
        // The server answers every piece, but the answers stay unread. Once there is no room for
        // them the server stops reading, and this send has to wait until the abort makes it fail.
        while (sendPiece(*writer, dataOf(1'000'000))) {
        }
    });
    reader->abort();
    writer->abort();
    reading.join();
    writing.join();
    std::byte byte;
    // Each call is reached only if the one before it returned false, so this checks that all three
    // fail after an abort.
    EXPECT_FALSE(reader->send(dataOf(1)) || reader->flush() || reader->receiveSome({&byte, 1}));
    untilSessions(0);
}

TEST_P(Local, aKilledClientEndsItsSessionAlone)
{
    const Connection other = open();
    ASSERT_TRUE(other);
    Bytes data;
    for (int run = 0; run < 30; run++) {
        const pid_t child = fork();
        if (child == 0) {
            const Connection client = open();
            while (client && sendPiece(*client, dataOf(100'000)) && receivePiece(*client, data)) {
            }
            // Ends the child without destructors or exit handlers. If it returned instead, it
            // would go on with the parent's test and tear down the parent's fixture.
            _exit(0);
        }
        untilSessions(2);
        // The delay grows from 0 to 2900 microseconds over the 30 runs, so the kill hits the
        // exchange at different moments.
        usleep(static_cast<useconds_t>(run * 100));
        kill(child, SIGKILL);
        waitpid(child, nullptr, 0);
        untilSessions(1);
        ASSERT_TRUE(sendPiece(*other, dataOf(10)) && receivePiece(*other, data));
    }
}

TEST_P(Local, whatWasSentBeforeTheEndArrives)
{
    const Connection client = open();
    ASSERT_TRUE(client);
    ASSERT_TRUE(sendPiece(*client, dataOf(1000)));
    client->abort();
    const Locked locked(mutex);
    while (lastPiece != dataOf(1000)) changed.wait(mutex);
}

TEST_P(Local, aHaltLeavesSessionsButNothingElse)
{
    const Connection client = open();
    ASSERT_TRUE(client);
    untilSessions(1);
    GetParam().halt();
    // After the halt nobody new gets in, but the session that is already open still echoes. The
    // folder holds nothing but the registry even while that session runs.
    EXPECT_FALSE(open());
    Bytes data;
    EXPECT_TRUE(sendPiece(*client, dataOf(10)) && receivePiece(*client, data));
    std::vector<std::string> files;
    EXPECT_EQ(folderList(folder.path(), files), 0);
    EXPECT_EQ(files, std::vector<std::string>{"registry"});

    GetParam().start();
    const Connection next = open();
    EXPECT_TRUE(next);
    // Counts the session from before the halt and the one opened after the restart.
    untilSessions(2);
}

// ---- Identity of the peer ------------------------------------------------------------------------------------------

TEST_F(LocalSessions, aSecurePipeKnowsItsUser)
{
    for (const bool isSecure : {false, true}) {
        platformOptions.securePipes = isSecure;
        npInit(runEcho);
        const Connection client = npOpen(npOpenedFile());
        ASSERT_TRUE(client);
        const Connection server = untilSessions(1);
        std::string own = accountName(geteuid());
        for (char& letter : own) letter = static_cast<char>(std::toupper(letter));
        using Answer = std::optional<bool>;
        // The answer has three states: true and false from a secure pipe, and no value when the
        // pipe does not know its user.
        EXPECT_EQ(server->authorize(own, ""), isSecure ? Answer(true) : Answer());
        EXPECT_EQ(server->authorize(own + "2", ""), isSecure ? Answer(false) : Answer());
        client->abort();
        npHalt();
        // The old session must be off the list before the next round, or untilSessions(1) could
        // return it instead of the new one.
        untilSessions(0);
    }
    platformOptions.pipeGroupName.set("no such group");
    npInit(runEcho);
    EXPECT_EQ(npOpenedFile(), "");
}

// ---- A client that writes wrong values into the memory -------------------------------------------------------------

TEST_F(LocalSessions, positionsThatCannotBeEndTheConnection)
{
    const auto memory = std::make_unique<ShmMemory>();
    Bytes data(ShmRing::size);
    // The ring holds `size` bytes, so size + 1 claims one byte more than fits. The other two are
    // the largest value and the top bit alone, where careless sums would wrap around.
    for (const std::uint64_t position : {ShmRing::size + 1, ~std::size_t{0}, std::size_t{1} << 63}) {
        ShmReader reader(memory->toServer);
        memory->toServer.filled = position;
        EXPECT_EQ(reader.take(data), 0U);
        EXPECT_TRUE(reader.isBroken);
        memory->toServer.filled = 1; // a valid value comes too late
        EXPECT_EQ(reader.waiting(), 0U);

        ShmWriter writer(memory->toClient);
        EXPECT_EQ(writer.put(data), data.size());
        // The writer has filled the ring with `size` bytes, so a position of size + 1 says that
        // more was read than was ever written.
        memory->toClient.emptied = position;
        EXPECT_EQ(writer.put(data), 0U);
        EXPECT_TRUE(writer.isBroken);
    }
}

TEST_F(LocalSessions, aServerSurvivesNonsense)
{
    shmInit(runEcho);
    Socket client;
    SharedMemory memory;
    // Plays the client by hand, up to the point where it shares the memory with the server, so
    // that it can write a position which a real client would not.
    ASSERT_EQ(socketConnectLocal(shmAddress(platformOptions.sharedMemoryPort), 1000, client), 0);
    ASSERT_EQ(memory.accept(client, sizeof(ShmMemory), shmProtocol), 0);
    untilSessions(1);
    reinterpret_cast<ShmMemory*>(memory.data())->toServer.filled = ~std::uint64_t{0};
    (void)client.sendIfRoom(std::byte{}); // wakes the server
    untilSessions(0);
    EXPECT_TRUE(shmOpen(platformOptions.sharedMemoryPort));
}
