// Local sockets and shared memory.
#include <grp.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cerrno>
#include <functional>

#include "platform/account.h"
#include "platform/file.h"
#include "platform/sharedmemory.h"
#include "support/testfolder.h"

// Returns the result of `work` in another process, which then ends without clean-up.
static int inOtherProcess(const std::function<int()>& work)
{
    // The child works on copies of the parent's objects. Leaving with _exit skips their
    // destructors, so it neither deletes the test folder nor removes a socket file.
    const pid_t child = fork();
    if (child == 0) _exit(work());
    int status = 0;
    waitpid(child, &status, 0);
    // An exit status keeps 8 bits: error numbers up to 255 pass unchanged, and -1 arrives as 255.
    return WEXITSTATUS(status);
}

class LocalSocket : public testing::Test
{
protected:
    int connect()
    {
        Socket client;
        return socketConnectLocal(file, 1000, client);
    }
    const TestFolder folder;
    const std::string file = folder / "socket";
    Socket listening;
};

TEST_F(LocalSocket, onlyTheFileOfAKilledProcessIsTakenOver)
{
    // The child listens on its own copy, so the parent's `listening` is still unused and only the
    // file stays behind.
    ASSERT_EQ(inOtherProcess([&] { return listening.listenLocal(file); }), 0);
    EXPECT_TRUE(fileExists(file));
    EXPECT_EQ(connect(), ECONNREFUSED);
    ASSERT_EQ(listening.listenLocal(file), 0);
    EXPECT_EQ(connect(), 0);
    // A listener that is alive must be left alone, and the next connect checks that the attempt
    // did not disturb it.
    EXPECT_EQ(inOtherProcess([&] { return Socket().listenLocal(file); }), EADDRINUSE);
    EXPECT_EQ(connect(), 0);

    const std::string text = folder / "text";
    ASSERT_EQ(fileReplace(text, "precious"), 0);
    // Something that is not a socket must not be deleted to make room.
    EXPECT_EQ(Socket().listenLocal(text), EADDRINUSE);
    EXPECT_TRUE(fileExists(text));
    EXPECT_EQ(Socket().listenLocal(folder / std::string(200, 'x')), ENAMETOOLONG);
}

TEST_F(LocalSocket, onlyTheGroupMayConnect)
{
    if (geteuid() != 0) GTEST_SKIP() << "only the system's administrator can take another account";
    static constexpr unsigned stranger = 65534, group = 12345;
    // Lets the stranger into the folder. Otherwise EACCES could come from the folder and prove
    // nothing about the socket's own mode.
    ASSERT_EQ(chmod(folder.path().c_str(), 0755), 0);
    ASSERT_EQ(listening.listenLocal(file, {0660, group}), 0);
    const auto connectAs = [&](gid_t own) {
        // The groups must change before the user, since the right to change them goes with setuid.
        // A failed step gives 255, which matches neither expectation.
        return inOtherProcess(
            [&] { return setgid(own) || setgroups(0, nullptr) || setuid(stranger) ? -1 : connect(); });
    };
    EXPECT_EQ(connectAs(stranger), EACCES);
    EXPECT_EQ(connectAs(group), 0);

    Socket peer;
    std::uint32_t account = 0;
    // The connection that was let in still waits here, although its process has ended.
    ASSERT_EQ(listening.accept(peer), 0);
    ASSERT_EQ(socketPeerAccount(peer, account), 0);
    EXPECT_EQ(account, stranger);
}

TEST(Accounts, areFoundByNumberAndName)
{
    EXPECT_EQ(accountName(0), "root");
    EXPECT_EQ(accountName(4'000'000'000), "");
    EXPECT_EQ(groupNumber("root"), 0U);
    EXPECT_FALSE(groupNumber("no such group"));
}

class Sharing : public LocalSocket
{
protected:
    Sharing()
    {
        // The order matters in a single thread: the system completes the connect while it is
        // queued, and accept then picks it up.
        EXPECT_EQ(listening.listenLocal(file), 0);
        EXPECT_EQ(socketConnectLocal(file, 1000, client), 0);
        EXPECT_EQ(listening.accept(server), 0);
    }
    static constexpr std::size_t size = 100'000;
    static constexpr std::byte mark{7};
    Socket server, client;
};

TEST_F(Sharing, bothSeeTheSameMemoryAndOnlyTheExpectedOne)
{
    SharedMemory mine, yours, other;
    ASSERT_EQ(mine.share(server, size, mark), 0);
    ASSERT_EQ(yours.accept(client, size, mark), 0);
    // The last byte shows that the whole size is shared.
    mine.data()[size - 1] = std::byte{1};
    EXPECT_EQ(yours.data()[size - 1], std::byte{1});

    // Four wrong offers follow: another mark, a size one byte short, the right mark without
    // memory, and a closed connection. Each accept must use up its message, or the next one would
    // judge the wrong offer.
    ASSERT_EQ(SharedMemory().share(server, size, std::byte{8}), 0);
    EXPECT_EQ(other.accept(client, size, mark), EPROTO);
    ASSERT_EQ(SharedMemory().share(server, size - 1, mark), 0);
    EXPECT_EQ(other.accept(client, size, mark), EPROTO);
    ASSERT_EQ(server.send({&mark, 1}), 0);
    EXPECT_EQ(other.accept(client, size, mark), EPROTO);
    server = Socket();
    EXPECT_EQ(other.accept(client, size, mark), EPROTO);
}
