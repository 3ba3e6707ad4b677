/*
 * Runs shredding passes in two ways: on a background thread while the option for automatic
 * shredding is on, and as a process for a command while it is off. Both go through runPass(),
 * which counts running passes and writes the summary. The thread is driven by a flag under the
 * mutex, set by look() when something can be shredded, at the start, and after a pass that left
 * work behind. A pass asks a callback whether to end, which is how a halt, a changed option, a
 * cancellation or a time limit reaches it.
 */
#include "movement/shredding.h"

#include "bitfile/bfshred.h"
#include "kernel/options.h"
#include "kernel/pkworker.h"
#include "messages/bitfile.h"
#include "movement/moveprocess.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "process/process.h"

// Also the key by which isProcessRunning() finds the process, so both must use this constant.
static constexpr const char* processName = "SHRED DATA";
// A count, not a flag, because passes can overlap: after the option is turned off, SHRED DATA can
// begin before the automatic pass has noticed the change.
static std::atomic<int> passes = 0;

bool bfIsShredding() { return passes > 0; }

// A pass that neither shredded nor skipped a file leaves no summary, whatever its result.
static BfRc runPass(BfSession& session, BfShredding& pass)
{
    const Date started = localDate();
    passes++;
    const BfRc rc = bfShred(session, pass);
    passes--;
    if (pass.files + pass.skippedFiles)
        bfSummarizeMove("SHREDDING", {}, started, pkGetThreadContext().process,
                        {pass.files, pass.bytes, pass.skippedFiles, pass.skippedBytes}, rc);
    return rc;
}

// ---- Automatic shredding -------------------------------------------------------------------------------------------

static PkMutex mutex("&BFV->shredMutex");
static PkCondition wanted;
// Remembers a request that comes while the thread is busy with a pass and not waiting, when the
// signal alone would be lost.
static bool mustLook GUARDED_BY(mutex);
static PkWorker shredder(mutex, wanted);

// Takes the mutex, so the caller must not hold it.
static void look()
{
    const Locked lock(mutex);
    mustLook = true;
    wanted.signal();
}

// Turning the option off thus ends a running automatic pass too, not only the thread's halt.
static bool mustEnd() { return shredder.mustEnd() || !options.automaticShredding; }

static void shredAll()
{
    {
        // An empty list ends here without messages or a session. The block ends this transaction
        // before the long pass begins.
        ShredEntry first;
        TmTxn txn(HERE);
        if (shredList.first(txn, first) != tbOk) return;
    }
    outMsgf(BF_SHRED_AUTO_STARTING);
    BfSession session;
    BfShredding pass;
    pass.mustEnd = mustEnd;
    const bool isCancelled = runPass(session, pass) == bfCancelled;
    outMsgf(isCancelled ? BF_SHRED_CANCELLED : BF_SHRED_AUTO_ENDING, outFmtNumber64(pass.bytes),
            outFmtNumber64(pass.skippedBytes));
    // Work is left, so the flag is set again. After conflicts the next pass follows the two
    // seconds of rest; after the option was turned off, the flag waits until it is on again.
    if (isCancelled || pass.hadConflicts) look();
}

static int bfShredThread()
{
    static constexpr std::uint32_t oftenMs = 1000; // how often to check whether SETOPT has changed the mode
    static constexpr std::uint64_t restNs = 2 * nsPerSecond, hourNs = 3600 * nsPerSecond;
    for (;;) {
        {
            const std::uint64_t before = clockMonotonicNs();
            const Locked lock(mutex);
            // The end of the wait is fixed, so further signals do not extend it: deletions after
            // 0.1 and 1.9 seconds are both left to the pass that follows at 2 seconds.
            while (!shredder.mustEnd() &&
                   wanted.waitUntil(mutex, before + restNs)) { // collects deletions for two seconds
            }
            // In automatic mode a pass also begins without a request once more than an hour has
            // gone by since `before`. In manual mode the flag stays set, and no pass begins.
            while (!shredder.mustEnd() &&
                   !(options.automaticShredding && (mustLook || clockMonotonicNs() - before > hourNs)))
                (void)wanted.waitFor(mutex, oftenMs);
            if (shredder.mustEnd()) return 0;
            // Cleared before the pass, not after it, so that a deletion during the pass causes
            // another one.
            mustLook = false;
        }
        shredAll();
    }
}

int bfStartShredding()
{
    // Lets the first pass find what was already on the list before the start.
    look();
    bfOnShreddable(look);
    return shredder.start("BfShredThread", bfShredThread);
}

void bfHaltShredding()
{
    // Unregisters look() first, so that deletions no longer wake a thread that is being halted.
    bfOnShreddable(nullptr);
    shredder.halt();
}

// ---- SHRED DATA ----------------------------------------------------------------------------------------------------

namespace
{
class ShredProcess final : public ProcStatus
{
public:
    explicit ShredProcess(const ShredRequest& request) : request(request)
    {
        pass.ignoresErrors = request.ignoresErrors;
        // The callback holds `this`, so the object must stay where it is while the pass runs.
        pass.mustEnd = [this] { return isCancelled() || isTimeOver(); };
    }
    std::string text() override
    {
        return outGetMsgText(BF_SHRED_STATUS, outFmtNumber64(pass.bytes), outFmtNumber64(pass.skippedBytes));
    }
    bool run();

private:
    // The time counts from the construction of the object, not from the beginning of run(). With 0
    // minutes it is never over.
    bool isTimeOver() const
    {
        return request.minutes && clockMonotonicNs() - startedNs >= request.minutes * nsPerMinute;
    }

    const ShredRequest request;
    const std::uint64_t startedNs = clockMonotonicNs();
    BfSession session;
    BfShredding pass;
};
} // namespace

// Returns whether the process succeeded. Reaching the time limit counts as success, although the
// message is then the one for a cancelled pass; a cancellation or a skipped file does not.
bool ShredProcess::run()
{
    const BfRc rc = runPass(session, pass);
    outTextLogf(procListener(), rc == bfCancelled ? BF_SHRED_CANCELLED : BF_SHRED_PROCESS_STATS,
                outFmtNumber64(pass.bytes), outFmtNumber64(pass.skippedBytes));
    return !isCancelled() && (rc == bfOk || rc == bfCancelled) && !pass.skippedFiles; // bfCancelled: the time is over
}

static bool isProcessRunning(OutStreamDesc* out)
{
    // Asks each time for the process after the last number seen, until there is none.
    for (ProcInfo info; procNextInfo(info.number + 1, info);)
        if (info.name == processName) {
            outTextf(out, BF_SHREDDING_PROCESS_ACTIVE, info.number);
            return true;
        }
    return false;
}

BfRc bfCheckShredMode(OutStreamDesc* out, bool isAutomatic)
{
    if (isAutomatic == options.automaticShredding) {
        outTextf(out, BF_SHREDDING_MODE_ALREADY_SET,
                 outGetMsgText(isAutomatic ? RESP_SHREDAUTO_ON : RESP_SHREDAUTO_OFF));
        return bfNotRequired;
    }
    // Only turning automatic shredding on has to wait for SHRED DATA; turning it off is possible
    // at any time.
    return isAutomatic && isProcessRunning(out) ? bfInUse : bfOk;
}

ProcRc bfShredData(const ShredRequest& request, ProcessNumber& number)
{
    if (options.automaticShredding) {
        outTextf(request.out, BF_MANUAL_SHRED_IN_AUTO_MODE);
        return procOk;
    }
    if (isProcessRunning(request.out)) return procOk;
    const auto process = std::make_shared<ShredProcess>(request);
    // The work shares ownership of the process object, which therefore lives at least as long as
    // the work.
    const auto work = [process](ProcStatus&) { return process->run(); };
    return procBeginProcess(processName, process, work, &number, request.waits ? request.out : nullptr);
}
