// SHOW commands that test the server, or create threads for SHOW THREADS to display.
#include "command/operands.h"
#include "kernel/crypt.h"
#include "kernel/numbers.h"
#include "kernel/pkthread.h"
#include "output/stream.h"
#include "platform/mutex.h"

// ---- Arithmetic and ciphers ----------------------------------------------------------------------------------------

static AdmRc testMegabytes(AdmCmdDesc& cmd)
{
    static constexpr int firstPower = 20, lastPower = 60, step = 4;
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    for (int power = firstPower; power < lastPower; power += step) {
        const double ratio = int64ToMB(std::uint64_t{1} << (power + step)) / int64ToMB(std::uint64_t{1} << power);
        outPrintf(cmd.out, "2^%d bytes: %s, the next value is %f times as many megabytes~", power,
                  ratio == 1 << step ? "right" : "WRONG", ratio);
    }
    return RC_OK;
}

static AdmRc testAes(AdmCmdDesc& cmd)
{
    KeySize size = aes128;
    const AdmValue word = aWord<KeySize>(size, {{"128AES", 3, aes128}, {"192AES", 3, aes192}, {"256AES", 3, aes256}});
    if (const AdmRc rc = admOperands(cmd, 0, {word})) return rc;
    outWriteText(cmd.out, showAesTest(size));
    return RC_OK;
}

// ---- Mutexes and conditions ----------------------------------------------------------------------------------------

static int takeInTurn(PkMutex& mutex, OutStreamDesc* out)
{
    static constexpr std::uint32_t pauseMs = 100, workMs = 500;
    const ThreadIndex thread = pkGetThreadIndex();
    while (!mutex.tryAcquire()) {
        outPrintf(out, "Thread %d: the mutex is taken.~", thread);
        pkDelayThread(pauseMs);
    }
    outPrintf(out, "Thread %d: got the mutex.~", thread);
    pkDelayThread(workMs);
    mutex.release();
    return 0;
}

static AdmRc testTryMutex(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    PkMutex mutex("&mymutex");
    std::vector<ThreadIndex> threads(2, -1);
    for (ThreadIndex& thread : threads)
        (void)pkCreateThread(
            "TestTryMutex", [&] { return takeInTurn(mutex, cmd.out); }, &thread);
    for (const ThreadIndex thread : threads) pkJoinThread(thread);
    return RC_OK;
}

static AdmRc testConditions(AdmCmdDesc& cmd)
{
    static constexpr int sleepers = 8;
    if (const AdmRc rc = admOperands(cmd, 0, {[](std::string_view) { return true; }})) return rc;
    PkMutex mutex("&diagMutex");
    PkCondition changed;
    int asleep = 0;
    bool isAwake = false;
    std::vector<ThreadIndex> threads(sleepers, -1);
    const auto sleep = [&] {
        const Locked lock(mutex);
        asleep++;
        changed.broadcast();
        while (!isAwake) changed.wait(mutex);
        return 0;
    };
    int started = 0;
    for (ThreadIndex& thread : threads) started += pkCreateThread("pkDiag", sleep, &thread) == 0;
    {
        const Locked lock(mutex);
        while (asleep < started) changed.wait(mutex);
        isAwake = true;
        changed.broadcast();
    }
    for (const ThreadIndex thread : threads) pkJoinThread(thread);
    outPrintf(cmd.out, "%d threads have slept, and all woke up.~", started);
    return RC_OK;
}

// ---- Threads with children -----------------------------------------------------------------------------------------

namespace
{
struct Family {
    unsigned depth, width; // generations below a thread; children of each thread
    std::uint32_t restMs;
    bool joins, joinsYoungest; // whether threads wait for their children; joinsYoungest: for the last generation
};
} // namespace

static int live(const Family& family)
{
    const Family below{family.depth - 1, family.width, family.restMs, family.joins, family.joinsYoungest};
    const bool waits = family.depth == 1 ? family.joinsYoungest : family.joins;
    std::vector<ThreadIndex> children(family.depth ? family.width : 0, -1);
    for (ThreadIndex& child : children)
        if (pkCreateThread(
                "TestFamily", [below] { return live(below); }, &child))
            child = -1;
    if (!waits) std::for_each(children.begin(), children.end(), pkDetachThread);
    pkDelayThread(family.restMs);
    if (waits) std::for_each(children.begin(), children.end(), pkJoinThread);
    return 0;
}

static AdmRc found(const AdmCmdDesc& cmd, const Family& family)
{
    if (pkCreateThread("TestFamily", [family] { return live(family); })) return RC_NOTHREAD;
    outPrintf(cmd.out, "Threads called TestFamily live for a while. SHOW THREADS lists them.~");
    return RC_OK;
}

template <bool joins, bool joinsYoungest> static AdmRc testFamily(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    return found(cmd, {3, 1, 5'000, joins, joinsYoungest});
}

static AdmRc launchThreads(AdmCmdDesc& cmd)
{
    static constexpr unsigned most = 4;
    Family family{3, 2, 300'000, false, false};
    if (const AdmRc rc = admOperands(cmd, 0, {aNumber(family.depth, 0, most), aNumber(family.width, 1, most)}))
        return rc;
    return found(cmd, family);
}

static const AdmCommands commands{
    {"SHOW I64TOMB", testMegabytes},
    {"SHOW AESTESTCRYPTO", testAes},
    {"SHOW TRYMUTEX", testTryMutex},
    {"SHOW DIAG", testConditions},
    {"SHOW THREADLAUNCH", launchThreads},
    {"SHOW OUTJOIN", testFamily<true, true>},
    {"SHOW OUTDETACH", testFamily<false, false>},
    {"SHOW OUTCHILD", testFamily<false, true>},
    {"SHOW OUTPARENT", testFamily<true, false>},
};
