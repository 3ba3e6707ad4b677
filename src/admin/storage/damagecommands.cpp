// Commands for the marks of damaged files. VALIDATE AGGREGATES marks aggregates that are too small for their files.
#include "admin/storage/storagecommands.h"
#include "bitfile/bfaudit.h"
#include "kernel/bytes.h"
#include "messages/command.h"
#include "output/stream.h"
#include "process/process.h"

// ---- Marks ---------------------------------------------------------------------------------------------------------

namespace
{
// Names one file in one pool. readTarget fills it, and the commands for single marks use it from
// there on.
struct DamageTarget {
    StoragePool pool{};
    std::uint64_t id = 0;
};
} // namespace

// Reads the three operands and looks up the pool, so that callers get a pool with its id as well
// as its name. The transaction serves only this lookup; callers open their own.
static AdmRc readTarget(AdmCmdDesc& cmd, DamageTarget& target)
{
    std::uint32_t idHigh = 0, idLow = 0;
    if (const AdmRc rc = admOperands(
            cmd, 3,
            {aName(target.pool.name, ssLongestName), aNumber(idHigh, 0, UINT32_MAX), aNumber(idLow, 0, UINT32_MAX)}))
        return rc;
    // The high half is widened before the shift, because shifting a 32-bit value by 32 is
    // undefined. The operands 1 and 5 give 4294967301.
    target.id = std::uint64_t{idHigh} << 32 | idLow;
    TmTxn txn(HERE);
    return ssFindPool(cmd, txn, target.pool);
}

// Common end of the commands for single files. A missing file is an answer here and not an error:
// it gets the same line with "not found" and RC_NOTFOUND, while other failures go to
// admBitfileReply.
static AdmRc answer(const AdmCmdDesc& cmd, const DamageTarget& target, BfRc rc, const char* state)
{
    if (rc && rc != bfNotFound) return admBitfileReply(cmd, rc);
    // The id is split into its halves again, so that the output has the form in which the operands
    // were typed.
    outPrintf(cmd.out, "Bitfile %s: ServerId: 0, Bitfile: %u.%u, PoolId %d~", rc ? "not found" : state,
              highOf(target.id), lowOf(target.id), target.pool.id);
    return rc ? RC_NOTFOUND : RC_OK;
}

static AdmRc isDamaged(AdmCmdDesc& cmd)
{
    DamageTarget target;
    if (const AdmRc rc = readTarget(cmd, target)) return rc;
    bool isMarked = false;
    TmTxn txn(HERE);
    const BfRc rc = bfIsBitfileDamaged(txn, target.pool.id, target.id, isMarked);
    return answer(cmd, target, rc, isMarked ? "is DAMAGED" : "is NOT damaged");
}

// Sets or clears the mark. The demand on the pool comes after readTarget, which has confirmed by
// then that the pool exists.
static AdmRc mark(AdmCmdDesc& cmd, bool isDamaged)
{
    DamageTarget target;
    if (const AdmRc rc = readTarget(cmd, target)) return rc;
    if (const AdmRc rc = admDemandStorage(cmd, target.pool.name)) return rc;
    bool hasChanged = false;
    TmTxn txn(HERE);
    const BfRc rc = bfSetDamaged(txn, target.pool.id, target.id, isDamaged, hasChanged);
    // The change must be committed before success is reported. After a failure of bfSetDamaged,
    // end() is not called and the failure goes to answer().
    if (!rc && txn.end() != tmOk) return admRefuse(cmd, RC_NOTXN, ADM_CMD_ABORTED);
    // Only clearing tells a change from a repetition; setting a mark that is already there gives
    // the same text as setting a new one.
    return answer(cmd, target, rc,
                  isDamaged    ? "is set as DAMAGED"
                  : hasChanged ? "is set UNdamaged"
                               : "is already UNdamaged");
}

static AdmRc makeDamaged(AdmCmdDesc& cmd) { return mark(cmd, true); }
static AdmRc makeUndamaged(AdmCmdDesc& cmd) { return mark(cmd, false); }

// ---- VALIDATE AGGREGATES -------------------------------------------------------------------------------------------

namespace
{
// State of the background process. run() raises the counters and text() reads them for progress
// reports.
class Validation final : public ProcStatus
{
public:
    Validation() { countsItems = true; }
    std::string text() override
    {
        return "Aggregates analyzed: " + std::to_string(items) + ", damaged: " + std::to_string(damaged) + ".";
    }
    bool run();

private:
    BfRc check(TmTxnDesc* txn, const Aggregate& aggregate);
    // Atomic, so that text() can read it from another thread while run() is counting.
    std::atomic<std::uint32_t> damaged{0};
};
} // namespace

// Adds the volumes to a report that has already been made. The mark is committed by then, so a
// failed lookup only shortens the output and does not fail the validation.
static void tellVolumes(TmTxnDesc* txn, const Aggregate& aggregate)
{
    std::vector<std::uint64_t> objects;
    BfVolumes volumes;
    // Only the first file of the aggregate is asked for its volumes.
    if (bfResolveSuperBitfile(txn, aggregate.id, objects) != bfOk ||
        bfQueryObjectVolumes(txn, objects.front(), volumes) != bfOk)
        return;
    for (const std::uint32_t id : volumes) {
        VolumeName volume{id};
        if (volumeNames.fetch(txn, volume) == tbOk)
            outPrintf(nullptr, "Validate Aggregates: damaged aggregate %u.%u resides on volume %s.~",
                      highOf(aggregate.id), lowOf(aggregate.id), volume.name.c_str());
    }
}

// Examines one aggregate and marks all its files if it is too small. An aggregate that is large
// enough returns bfOk at the first test, since rc is zero there.
BfRc Validation::check(TmTxnDesc* txn, const Aggregate& aggregate)
{
    bool isLargeEnough = true;
    if (const BfRc rc = bfFitsAggregate(txn, aggregate, isLargeEnough); rc || isLargeEnough) return rc;
    outPrintf(nullptr, "Validate Aggregates: aggregate %u.%u with %llu bytes is too small for its files.~",
              highOf(aggregate.id), lowOf(aggregate.id), static_cast<unsigned long long>(aggregate.size));
    // Counted before the marks are stored, so the number includes an aggregate whose marking then
    // fails.
    damaged++;
    // The marks get a transaction of their own, apart from the one that reads the aggregates. Each
    // aggregate is thus committed by itself, and its marks remain if a later one fails or the
    // process is cancelled.
    TmTxn changes(HERE);
    if (!changes) return bfNoMemory;
    if (const BfRc rc = bfSetAllDamaged(changes, aggregate.id)) return rc;
    if (changes.end() != tmOk) return bfAborted;
    tellVolumes(txn, aggregate);
    return bfOk;
}

bool Validation::run()
{
    TbRc rc;
    TmTxn txn(HERE);
    for (const Aggregate& aggregate : aggregates.scan(txn, rc)) {
        // Cancellation takes effect between two aggregates, never in the middle of marking one.
        // The process then ends as failed and without the summary.
        if (isCancelled()) return false;
        if (const BfRc failed = check(txn, aggregate)) {
            outPrintf(nullptr, "Validate Aggregates: error %d with aggregate %u.%u.~", failed, highOf(aggregate.id),
                      lowOf(aggregate.id));
            return false;
        }
        // Reached only after a check without error. With 10 aggregates of which 2 are too small,
        // the summary reads "Aggregates analyzed: 10, damaged: 2."
        items++;
    }
    outPrintf(nullptr, "Validate Aggregates: %s~", text().c_str());
    // An error of the scan also ends the loop, so the summary may cover only a part; the result
    // then tells the process that it failed.
    return rc == tbOk;
}

static AdmRc validateAggregates(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    // The process and the function it runs both hold this pointer, so the object outlives the
    // command, which returns as soon as the process has been started.
    const auto validation = std::make_shared<Validation>();
    const auto work = [validation](ProcStatus&) { return validation->run(); };
    ProcessNumber process = 0;
    const ProcRc rc = procBeginProcess("VALIDATE AGGREGATES", validation, work, &process);
    return admReplyProcess(cmd, rc, process);
}

static const AdmCommands commands{{"ISDAMAGED", isDamaged},
                                  {"MAKEDAMAGED", makeDamaged},
                                  {"MAKEUNDAMAGED", makeUndamaged},
                                  {"VALIDATE AGGREGATES", validateAggregates}};
