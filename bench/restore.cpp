// A no-query restore of a million files: the time until it begins, and its speed. The server is killed during
// the restore, and then three sessions share the rest. At the end no file may be missing, and interrupted restores must
// have left nothing.
//
//     build/bench/bench-restore [FILES]
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <thread>

#include "bench.h"
#include "buildfolder.h"
#include "command/rc.h"
#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "kernel/pattern.h"
#include "messages/session.h"
#include "output/repository.h"
#include "policy/policy.h"
#include "process/process.h"
#include "session/smruncommand.h"
#include "support/client.h"
#include "support/server.h"

// Main sets this before it makes a server or a receiver, since both take their sizes from it.
static std::uint32_t files = 1'000'000;

// std::_Exit() runs no destructors, so a failed check in any thread ends the program at once.
static void must(bool holds, const char* what)
{
    if (holds) return;
    std::fprintf(stderr, "%s\n", what);
    std::_Exit(1);
}

// ---- The server ----------------------------------------------------------------------------------------------------

static void command(const std::string& text) // also waits for its process
{
    std::string answer;
    // The answer is collected so that a failing command can be reported in the server's own words.
    const int rc = smExecuteCommand({serverConsole, text, 200, [&](std::string_view line) { answer += line; }});
    must(rc == RC_OK, answer.c_str());
    // A command can return while its process is still running. The next one may need the result,
    // as "extend db" needs the formatted volume.
    const auto isIdle = [] {
        ProcInfo info;
        return !procNextInfo(1, info);
    };
    must(untilTrue(isIdle, 600'000), "a command does not end");
}

// Writes the rows directly instead of storing files through a session. The file's number is in its
// low-level name, from which receiveFiles() reads it back.
static void fill(std::uint32_t node, std::uint32_t fs)
{
    for (std::uint32_t number = 0; number < files;) {
        TmTxn txn(HERE);
        for (int i = 0; i < 1000 && number < files; i++, number++) {
            BackupObject row{node, fs, ImState::active, ImObject::file, "/dir/" + std::to_string(number / 100)};
            row.low = "/" + std::to_string(number);
            row.copyGroup = 1;
            row.id = 1'000'000'000u + number;
            row.inserted = localDate();
            row.managementClass = pmDefaultClass;
            TbRc rc = backupObjects.insert(txn, row);
            // Both rows belong to one object, so the second is written only if the first was
            // accepted.
            if (!rc) rc = storedObjects.insert(txn, {row.id, ImCopy::backup, node, fs, row.type, row.high, row.low, 1});
            must(!rc, ("file " + std::to_string(number) + " has no room: " + std::to_string(rc)).c_str());
        }
        must(txn.end() == tmOk, "no commit");
    }
}

// The constructor fills the database in this process and halts the server; start() runs it in a
// child, which kill() ends. Only one process at a time may have the database open, so
// countRestores() needs a kill() before it.
class KilledServer // runs in another process, and is always killed
{
public:
    KilledServer()
    {
        // A million files give 4 * (4 + 125) = 516 MB, and the volume gets one megabyte more.
        const int megabytes = 4 * (4 + static_cast<int>(files / 8000)); // a database grows in steps of 4 MB
        server.add(NodeRegistration{.name = "ANN", .password = "secret"});
        command("define dbvolume db2 formatsize=" + std::to_string(megabytes + 1));
        command("extend db " + std::to_string(megabytes));
        command("define logvolume log2 formatsize=257");
        command("extend log 256");
        Filespace home{*admGetNodeId("ANN")};
        home.name = "/home";
        must(commit([&](TmTxnDesc* txn) { return imAddFs(txn, home) ? admInternal : admOk; }) == admOk, "no filespace");
        fs = home.id;
        fill(home.node, fs);
        // The server must be down before start() forks: a child gets only the thread that called
        // fork(), and it has to open the database itself.
        server.halt();
    }
    void start()
    {
        process = fork();
        if (process == 0) {
            server.start();
            // The child stays here until it is killed. If it returned, it would run the benchmark
            // a second time.
            for (;;) pause();
        }
        // Accepting a connection is not enough: the server counts as ready when it accepts a
        // sign-on.
        const auto isReady = [this] {
            Connection connection = server.connect();
            return connection && TestClient(std::move(connection)).signOn({.name = "ANN"}) == signOnAccepted;
        };
        must(untilTrue(isReady, 60'000), "the server does not start");
    }
    void kill()
    {
        ::kill(process, SIGKILL);
        // Waits until the process is really gone, so that the next server does not meet it at the
        // same database.
        waitpid(process, nullptr, 0);
    }
    Connection connect() const { return server.connect(); }
    // The result is the sum of the rows in three tables, so it is zero only if all three are
    // empty.
    std::size_t countRestores() // number of unfinished restores
    {
        server.start();
        std::size_t rows = 0;
        {
            // The transaction ends with this block, before the server is halted.
            TmTxn txn(HERE);
            TbRc rc;
            for ([[maybe_unused]] const RestoreSession& row : restoreSessions.scan(txn, rc)) rows++;
            for ([[maybe_unused]] const RestoreObject& row : restoreObjects.scan(txn, rc)) rows++;
            for ([[maybe_unused]] const LongText& row : longTexts.scan(txn, rc)) rows++;
        }
        server.halt();
        return rows;
    }

    std::uint32_t fs = 0;

private:
    TestServer server{"BUFPOOLSIZE 262144\n"};
    pid_t process = -1;
};

// ---- The client ----------------------------------------------------------------------------------------------------

class Receiver : public TestClient
{
public:
    // The constructor signs on, then begin() asks for a restore and receiveFiles() reads the
    // answers. `received` has a place for each file of the benchmark.
    explicit Receiver(const KilledServer& server) : TestClient(server.connect()), fs(server.fs), received(files)
    {
        constexpr int onlyNode = 102;
        FunctionMap functions = newClient;
        for (const int bit : {int(canUserId), 15}) functions.set(static_cast<Capability>(bit));
        must(signOn({.name = "ANN", .functions = functions}) == signOnAccepted && proveBoth("secret", "") == onlyNode,
             "no sign-on");
    }
    // Without a stamp a new restore begins. With the stamp of an earlier one the session continues
    // or joins it, or ends it if `ends` is true. The call only sends the request; its outcome
    // comes through receiveFiles().
    bool begin(Date restore = {}, bool ends = false)
    {
        using namespace vb::NoQueryRestore;
        const std::string any = encodePattern("*");
        // Built from single characters, because a string literal would end at the first zero byte.
        const std::string path{'\0', '\1', any[0], '\0', '\1', any[0]};
        VerbBuilder verb(VB_NoQueryRestore);
        verb.set(vb::NoQueryRestore::options, std::as_bytes(std::span(path))).set(pathOffset, 0);
        verb.set(node, "ANN").set(fsId, fs).set(objType, 5).set(owner, any).set(restartTime, restore);
        verb.set(restartMode, ends ? 2 : 1).set(txnByteLimit, 1 << 30).set(confirmSize, 1 << 30);
        return send(std::move(verb));
    }
    // Receives at most `most` files. Returns the server's result; -1: the restore has not ended.
    int receiveFiles(std::uint32_t most = UINT32_MAX)
    {
        // A lost connection gives an empty verb and also ends in -1, just like reaching `most`.
        for (Verb verb = receive(); verb; verb = receive()) {
            // The stamp identifies the restore for other sessions and after a restart, so it is
            // kept for later calls of begin().
            if (verb.code() == VB_RestoreObjectInfo) stamp = verb[vb::RestoreObjectInfo::restartTime];
            if (verb.code() == VB_EndNoQueryRestore) return verb[vb::EndNoQueryRestore::result];
            if (verb.code() == VB_BackInsNormEnhanced) {
                const std::string_view low = verb[vb::BackInsNormEnhanced::ll];
                // The name "/123" sets place 123. The copy into a string is needed because atoi()
                // wants a terminating zero.
                received[static_cast<std::size_t>(std::atoi(std::string(low.substr(1)).c_str()))] = 1;
                // `count` goes on over several calls, so `most` is a total: receiveFiles(1) and
                // then receiveFiles(5) read five files, not six. It must be above the present
                // count, or it is never met.
                if (++count == most) return -1;
            }
            // Each complete transaction is confirmed. A return at `most` can leave one open and
            // unconfirmed, and the next call reads on in it.
            if (verb.code() == VB_EndTxn && !send(VerbBuilder(VB_EndTxnResp).set(vb::EndTxnResp::vote, 1))) return -1;
        }
        return -1;
    }

    const std::uint32_t fs;
    std::vector<char> received; // by the number of the file
    std::uint32_t count = 0;
    Date stamp{};
};

static double secondsOf(const std::function<void()>& work) { return medianSeconds(1, work); }

// ---- Measurements --------------------------------------------------------------------------------------------------

static void interrupt(KilledServer& server)
{
    Receiver first(server);
    // This time covers the request and all that the server does before it sends the first file.
    const double begun = secondsOf([&] { must(first.begin() && first.receiveFiles(1) == -1, "nothing comes"); });
    const double sent = secondsOf([&] { first.receiveFiles(files / 3); });
    std::printf("the first of %u files comes after %.3f s, then %.0f a second\n", files, begun, first.count / sent);
    // The client is stopped in the middle of the restore, and what it has received stays noted in
    // `first`.
    server.kill();
    server.start();

    std::vector<std::unique_ptr<Receiver>> all;
    for (int i = 0; i < 3; i++) all.push_back(std::make_unique<Receiver>(server));
    // One session resumes the restore alone, so that it is running again when the others join.
    const double again = secondsOf(
        [&] { must(all[0]->begin(first.stamp) && all[0]->receiveFiles(1) == -1, "it does not go on after the kill"); });
    std::uint32_t count = first.count;
    const double shared = secondsOf([&] {
        std::vector<std::thread> threads;
        for (const auto& each : all)
            threads.emplace_back([&] {
                // The first session already has a file and must not begin again; the other two
                // join with the same stamp.
                if (!each->count) must(each->begin(first.stamp), "nobody can join");
                must(each->receiveFiles() == 0, "a session does not end well");
            });
        for (std::thread& thread : threads) thread.join();
    });
    for (const auto& each : all) {
        count += each->count;
        // The results are merged after all threads have ended. Each thread wrote only to its own
        // receiver, so no lock is needed.
        for (std::size_t i = 0; i < files; i++) first.received[i] |= each->received[i];
    }
    const auto missing = std::count(first.received.begin(), first.received.end(), 0);
    std::printf("after a kill it goes on within %.3f s; three sessions get %.0f a second (%u, %u, %u)\n", again,
                (count - first.count) / shared, all[0]->count, all[1]->count, all[2]->count);
    // The difference is the number of repeated files if none is missing: 1,000,250 received of a
    // million are 250 repeats. Repeats are allowed, gaps are not.
    std::printf("%td files are missing, %u came twice\n", missing, count - files);
    must(!missing, "a restore is not whole");
    // Ends the restore explicitly, since countRestores() later expects that no rows of it are
    // left.
    must(all[0]->begin(first.stamp, true) && all[0]->receiveFiles() == 0, "it cannot be ended");
}

// One session starts a restore and another one ends it, at changing points and with the first
// session present or gone.
static void giveUp(KilledServer& server)
{
    constexpr int times = 30;
    double longest = 0;
    for (int i = 0; i < times; i++) {
        Receiver running(server), other(server);
        must(running.begin(), "nothing comes");
        // Stops after a different number of files each time, from 1 to 2000: round 11 gives 1 +
        // 2057 % 2000 = 58.
        running.receiveFiles(1 + static_cast<std::uint32_t>(i) * i * 17 % 2000);
        // In every third round the first session has left before the restore is ended. In the
        // others it is still connected and reads on below until it hears of the end or loses its
        // connection.
        if (i % 3 == 0) running.leave();
        longest =
            std::max(longest, secondsOf([&] {
                         must(other.begin(running.stamp, true) && other.receiveFiles() == 0, "it cannot be ended");
                         if (i % 3) running.receiveFiles();
                     }));
    }
    // Gives the server time to finish with the last sessions before it is killed.
    std::this_thread::sleep_for(std::chrono::seconds(1));
    // The database must be free before countRestores() opens it in this process.
    server.kill();
    const std::size_t left = server.countRestores();
    std::printf("%d restores are given up, each within %.3f s; %zu rows are left of them\n", times, longest, left);
    must(!left, "something is left");
}

int main(int count, char** words)
{
    must(outLoadMessages(KORB_BUILD_FOLDER "/generated/qvtameng.txt").empty(), "no messages");
    // Must come before the server is made, whose constructor computes the database's size from it
    // and fills the tables.
    if (count > 1) files = static_cast<std::uint32_t>(std::atoi(words[1]));
    pkInitThreads();
    KilledServer server;
    server.start();
    // Leaves the restarted server running for giveUp(), which kills it at its end.
    interrupt(server);
    giveUp(server);
}
