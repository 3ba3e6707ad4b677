// Compares the size of every copy with that of its aggregate. A faulty reclamation may have cut off the ends of
// aggregates.
#include "bitfile/bfreclaim.h"

#include "bitfile/bf_private.h"
#include "bitfile/bfaudit.h"
#include "bitfile/bfinventory.h"
#include "output/format.h"
#include "output/stream.h"
#include "process/process.h"
#include "session/assignid.h"

// ---- Progress of the audit -----------------------------------------------------------------------------------------

const Table<ReclaimAuditState> reclaimAuditStates{
    "BF.Attributes",
    1,
    {&ReclaimAuditState::key, &ReclaimAuditState::isSafe, &ReclaimAuditState::lastSuspicious,
     &ReclaimAuditState::completeUntil, &ReclaimAuditState::finished, &ReclaimAuditState::isNeeded,
     &ReclaimAuditState::isShortNeeded, &ReclaimAuditState::shortUntil, nullptr}};

// A missing row counts as success and leaves `state` as the caller passed it. Its empty fields
// then get their meaning from value_or at each use: safe, and no audit needed.
BfRc bfReadReclaimAudit(TmTxnDesc* txn, ReclaimAuditState& state)
{
    const BfRc rc = bfFetch(txn, reclaimAuditStates, state);
    return rc == bfNotFound ? bfOk : rc;
}

// A state that cannot be read forbids rebuilding, while a missing row allows it.
bool bfMayRebuild(TmTxnDesc* txn)
{
    ReclaimAuditState state;
    return bfReadReclaimAudit(txn, state) == bfOk && state.isSafe.value_or(1);
}

static void tellFlag(const char* name, bool before, bool now, const char* yes, const char* no)
{
    if (before != now) outPrintf(nullptr, "%s flag set to %s.~", name, now ? yes : no);
}

// Reads the row, applies `change` and writes it back in a transaction of its own, so progress is
// kept independently of the caller's transaction. A missing row is inserted instead of replaced.
// The flag messages come after the commit, because before it the change could still be lost.
template <typename Change> static BfRc changeState(Change change)
{
    TmTxn txn(HERE);
    ReclaimAuditState state;
    const BfRc missing = bfFetch(txn, reclaimAuditStates, state);
    if (missing && missing != bfNotFound) return missing;
    const ReclaimAuditState before = state;
    change(state);
    const TbRc rc = missing ? reclaimAuditStates.insert(txn, state) : reclaimAuditStates.replace(txn, state);
    if (rc) return bfTableRc(HERE, rc);
    if (const TmRc failed = txn.end()) return failed == tmAborted ? bfAborted : bfInternal;
    tellFlag("Reconstruct safe", before.isSafe.value_or(1), state.isSafe.value_or(1), "SAFE", "UNSAFE");
    tellFlag("Audit needed", before.isNeeded.value_or(0), state.isNeeded.value_or(0), "YES", "NO");
    tellFlag("Extended audit needed", before.isShortNeeded.value_or(0), state.isShortNeeded.value_or(0), "YES", "NO");
    return bfOk;
}

// Clears both requests but leaves the kept positions alone. Afterwards check answers notNeeded for
// both kinds of audit until a reset requests one again.
BfRc bfSetReclaimSafe()
{
    return changeState([](ReclaimAuditState& state) {
        state.isSafe = 1;
        state.isNeeded = state.isShortNeeded = 0;
    });
}

static BfRc reset(bool isShort)
{
    return changeState([=](ReclaimAuditState& state) {
        state.isShortNeeded = 1;
        state.shortUntil = 0;
        // An abbreviated reset stops here and keeps the state of the complete audit. A complete
        // reset requests both kinds and withdraws the permission that bfMayRebuild reads.
        if (isShort) return;
        state.isNeeded = 1;
        state.isSafe = 0;
        state.completeUntil = 0;
    });
}

// ---- Copies --------------------------------------------------------------------------------------------------------

static bool isPrimary(const BfCopy& copy) { return poolTypeOf(copy.cluster.pool) == PoolType::primary; }

// Turns a missing row into bfOk with an empty `aggregate`, so callers can tell a bitfile that is
// no aggregate from a failed fetch.
static BfRc findAggregate(TmTxnDesc* txn, std::uint64_t id, std::optional<Aggregate>& aggregate)
{
    Aggregate row{id};
    const BfRc rc = bfFetch(txn, aggregates, row);
    aggregate = rc ? std::nullopt : std::optional(row);
    return rc == bfNotFound ? bfOk : rc;
}

// The recorded size must be nonzero, agree with the size computed from what is stored and, if
// there is an aggregate row, with that row too. A copy without segments fails even if its numbers
// agree.
static bool hasRightSize(const BfCopy& copy, const std::optional<Aggregate>& aggregate)
{
    const std::uint64_t size = copy.stored.bytes;
    return size && !copy.stored.segments.empty() && ssStoredToDataSize(copy.stored) == size &&
           (!aggregate || aggregate->size == size);
}

// An object is damaged only if it has at least one primary copy outside a cache and each such copy
// is marked damaged. One undamaged copy in one of several aggregates is enough to clear it.
// Without such a primary copy the answer is false with bfNotFound.
BfRc bfIsLogicalFileDamaged(TmTxnDesc* txn, std::uint64_t id, bool& isDamaged)
{
    std::vector<AggregatedFile> places;
    const BfRc missing = bfGetSubBitfileInfo(txn, id, LockMode::shared, places);
    if (missing && missing != bfNotFound) return missing;
    bool hasPrimary = false;
    isDamaged = true;
    for (const AggregatedFile& place : places) {
        std::vector<BfCopy> copies;
        // Zero length is skipped only for places in aggregates; for an object outside an
        // aggregate, bfNotFound above, the place still counts.
        if (!missing && !place.length) continue;
        if (const BfRc rc = bfFindCopies(txn, place.aggregate, copies)) return rc;
        for (const BfCopy& copy : copies) {
            if (!isPrimary(copy) || copy.isCached) continue;
            hasPrimary = true;
            isDamaged = isDamaged && copy.isDamaged;
        }
    }
    isDamaged = isDamaged && hasPrimary;
    return hasPrimary ? bfOk : bfNotFound;
}

// ---- Losses of a cut aggregate -------------------------------------------------------------------------------------

namespace
{
struct Tail { // of a cut aggregate: files that reach offset `lost` are lost, others that reach `doubtful` may be lost
    std::uint64_t lost = 0, doubtful = 0;
    bool isLost = false;
};
} // namespace

// Works from the size alone. If a 4096-byte frame carried 4000 data bytes, a size of 204800 would
// give 50 whole frames, `lost` = 4000 * 51 + 1 = 204001 and `doubtful` = 204800 - 4096 - 31 =
// 200673. The size reaches `lost`, so the loss is definite. A size of 10000 gives `lost` = 12001,
// which no file inside can reach. With onlyDefinite both limits are equal, which leaves no range
// for possible losses.
static Tail tailOf(std::uint64_t size, SsFormat format, bool onlyDefinite)
{
    const std::uint64_t given = ssGetFrameSize(format), frame = given ? given : 4096, whole = size / frame;
    Tail tail;
    tail.lost = whole ? ssDataOfFrame(static_cast<std::uint32_t>(frame)) * (whole + 1) + 1 : size + 1;
    tail.doubtful = onlyDefinite ? tail.lost : whole && size > frame + 31 ? size - frame - 31 : 0;
    tail.isLost = size >= tail.lost;
    return tail;
}

// Whether the aggregate may have been rebuilt, which gives it a new id.
static bool isRebuilt(const Aggregate& aggregate, const std::vector<AggregatedFile>& files)
{
    // Aggregate 500 with a file 320 counts as rebuilt; with files from 501 on it does not.
    return std::any_of(files.begin(), files.end(), [&](const auto& file) { return file.file < aggregate.id; });
}

// ---- The audit -----------------------------------------------------------------------------------------------------

static std::atomic<bool> isRunning{false};
bool bfIsAuditReclaimRunning() { return isRunning; }

namespace
{
struct Claim { // allows only one audit at a time
    // exchange returns the old value, so only the claim that found false owns the flag. A claim
    // that came too late must not clear it, which is why the destructor asks `has`.
    const bool has = !isRunning.exchange(true);
    Claim() = default;
    ~Claim()
    {
        if (has) isRunning = false;
    }
    Claim(const Claim&) = delete;
    Claim& operator=(const Claim&) = delete;
};

// What is known about one bitfile on its way through the audit: look fills it, examineCopies may
// set isMarked, and record turns it into suspects.
struct Finding {
    std::vector<BfCopy> copies{};
    std::optional<Aggregate> aggregate{};
    std::vector<AggregatedFile> files{}; // by place; for a bitfile that is no aggregate, the object itself
    bool hasBadCopy = false;
    std::optional<Tail> tail{}; // set if the aggregate may have been cut off
    bool isMarked = false;

    // A tail concerns the aggregate itself, so it makes each copy bad, even one whose sizes agree.
    bool isBad(const BfCopy& copy) const { return tail || !hasRightSize(copy, aggregate); }
};

// The background audit. It reads its state once in begin, then walks the bitfiles by ascending id
// from `position`. Progress and damage marks are written in separate transactions, not in the
// member `txn`. text reports on the run through atomic counters and flags.
class ReclaimAudit final : public ProcStatus
{
public:
    ReclaimAudit(const BfReclaimAudit& wanted, std::unique_ptr<Claim> claim) : wanted(wanted), claim(std::move(claim))
    {
    }
    std::string text() override;
    bool run();

private:
    BfRc begin();
    BfRc auditAll();
    BfRc findNext(std::uint64_t& id) const;
    BfRc audit(std::uint64_t id);
    BfRc look(std::uint64_t id, Finding& finding) const;
    BfRc hasSoundCopy(const Finding& finding, const AggregatedFile& file, bool& has) const;
    BfRc examineCopies(Finding& finding, bool& isSuspect) const;
    BfRc record(const Finding& finding);
    BfRc record(std::uint64_t file, bool isPossible, bool isMarked);
    BfRc keepPlace(bool isFinished) const;
    std::string counts() const;

    const BfReclaimAudit wanted;
    std::unique_ptr<Claim> claim;
    const TmTxn txn{HERE};
    ReclaimAuditState state{};
    const Date started = localDate();
    std::uint64_t position = 0; // the last bitfile examined
    std::atomic<bool> clears{false};
    std::atomic<unsigned> lost{0}, doubtful{0};
};
} // namespace

// ---- One bitfile ---------------------------------------------------------------------------------------------------

BfRc ReclaimAudit::look(std::uint64_t id, Finding& finding) const
{
    if (const BfRc rc = bfFindCommitted(txn, id, finding.copies)) return rc;
    if (const BfRc rc = findAggregate(txn, id, finding.aggregate)) return rc;
    finding.hasBadCopy = std::any_of(finding.copies.begin(), finding.copies.end(),
                                     [&](const BfCopy& copy) { return !hasRightSize(copy, finding.aggregate); });
    // A cut can leave all sizes consistent, so hasRightSize does not reveal it. Only a complete
    // audit looks for it, and only while the state is unsafe and the id is not above
    // lastSuspicious; an unset lastSuspicious excludes all ids but 0.
    const bool mayBeCut = !wanted.isShort && finding.aggregate && !state.isSafe.value_or(1) &&
                          id <= state.lastSuspicious.value_or(0) && !finding.copies.empty();
    if (!finding.hasBadCopy && !mayBeCut) return bfOk;
    if (finding.aggregate)
        if (const BfRc rc = bfReadAggregate(txn, id, finding.files)) return rc;
    // Without this entry examineCopies would have no file to check and would mark copies without
    // having found a good one, and record would report nothing.
    if (finding.files.empty()) finding.files = {{id, id}};
    if (!mayBeCut || !isRebuilt(*finding.aggregate, finding.files)) return bfOk;
    const Tail tail = tailOf(finding.aggregate->size, finding.copies.front().stored.format, wanted.onlyDefinite);
    // With onlyDefinite a tail that is merely doubtful is dropped, so the aggregate is not suspect
    // on its account.
    if (tail.isLost || !wanted.onlyDefinite) finding.tail = tail;
    return bfOk;
}

// Looks through each aggregate that holds the file for a copy outside the primary pools that is
// readable according to the database and has the right size. The data itself is not read. If this
// aggregate has a tail, its own copies do not count, since they would share the loss.
BfRc ReclaimAudit::hasSoundCopy(const Finding& finding, const AggregatedFile& file, bool& has) const
{
    std::vector<AggregatedFile> places;
    const BfRc missing = bfGetSubBitfileInfo(txn, file.file, LockMode::shared, places);
    if (missing && missing != bfNotFound) return missing;
    has = false;
    for (const AggregatedFile& place : places) {
        const bool isSame = place.aggregate == file.aggregate;
        std::vector<BfCopy> copies;
        std::optional<Aggregate> aggregate;
        if ((!missing && !place.length) || (isSame && finding.tail)) continue;
        if (const BfRc rc = bfFindCopies(txn, place.aggregate, copies)) return rc;
        if (const BfRc rc = findAggregate(txn, place.aggregate, aggregate)) return rc;
        has = has || std::any_of(copies.begin(), copies.end(), [&](const BfCopy& copy) {
                  return !isPrimary(copy) && bfCanReadCopy(txn, copy) && hasRightSize(copy, aggregate);
              });
    }
    return bfOk;
}

// Marks bad copies as damaged if all files have good copies elsewhere.
BfRc ReclaimAudit::examineCopies(Finding& finding, bool& isSuspect) const
{
    for (const AggregatedFile& file : finding.files) {
        bool has = false;
        if (const BfRc rc = hasSoundCopy(finding, file, has)) return rc;
        // One file without a good copy is enough to leave the copies unmarked. `isSuspect` stays
        // true, so the files are still recorded.
        if (!has) return bfOk;
    }
    TmTxn changes(HERE);
    for (const BfCopy& copy : finding.copies) {
        bool hasChanged = false;
        if (!finding.isBad(copy)) continue;
        const BfRc rc = bfSetDamaged(changes, copy.cluster.pool, copy.id, true, hasChanged);
        // A copy that has disappeared in the meantime is no failure, but it does not count as
        // marked either.
        if (rc && rc != bfNotFound) return rc;
        finding.isMarked = finding.isMarked || (isPrimary(copy) && !copy.isCached && !rc);
    }
    // If only cached copies or copies outside primary pools were bad, they are marked, but the
    // files are no longer suspect and nothing is recorded.
    isSuspect = finding.isMarked;
    return changes.end() == tmOk ? bfOk : bfAborted;
}

BfRc ReclaimAudit::record(std::uint64_t file, bool isPossible, bool isMarked)
{
    const BfRc rc = bfInventory().addSuspect(file, isPossible, isMarked);
    // Counts only files that were really added; bfNotFound passes as success without being
    // counted.
    if (!rc) (isPossible ? doubtful : lost)++;
    return rc == bfNotFound ? bfOk : rc;
}

// Goes from the end of the aggregate to its beginning, as a cut hits the last files first. A bad
// copy makes every file a definite loss, whatever the tail says. Otherwise the limits decide: with
// `lost` 204001 and `doubtful` 200673, a file that ends at 204500 is lost, one from 202000 to
// 203500 is possibly lost, and one that ends at 200000 stops the walk.
BfRc ReclaimAudit::record(const Finding& finding)
{
    for (auto file = finding.files.rbegin(); file != finding.files.rend(); ++file) {
        const std::uint64_t end = file->offset + file->length;
        const bool hasTail = finding.tail && !finding.hasBadCopy;
        if (hasTail && end < finding.tail->doubtful) return bfOk;
        if (const BfRc rc = record(file->file, hasTail && end < finding.tail->lost, finding.isMarked)) return rc;
        // This file covers the doubtful limit, so the files before it end too early to be
        // affected.
        if (hasTail && file->offset <= finding.tail->doubtful) return bfOk;
    }
    return bfOk;
}

// Marking has to come before recording, because it can clear the suspicion and because isMarked is
// passed on with each suspect.
BfRc ReclaimAudit::audit(std::uint64_t id)
{
    Finding finding;
    if (const BfRc rc = look(id, finding)) return rc;
    bool isSuspect = finding.hasBadCopy || finding.tail;
    if (isSuspect && wanted.examinesCopies)
        if (const BfRc rc = examineCopies(finding, isSuspect)) return rc;
    return isSuspect ? record(finding) : bfOk;
}

// ---- All bitfiles --------------------------------------------------------------------------------------------------

template <typename Row> static BfRc findNextIn(TmTxnDesc* txn, const Table<Row>& table, std::uint64_t& id)
{
    const auto low = table.keyOf(id);
    TbRc rc;
    // Set before the scan, so that an empty range leaves the sign for the end. The scan reports
    // its failure through `rc`, which is therefore looked at only after the loop.
    id = UINT64_MAX;
    for (const Row& row : table.scanBetween(txn, rc, {low, {}, true})) {
        id = row.id;
        break;
    }
    return bfTableRc(HERE, rc);
}

// The next bitfile after `id`; UINT64_MAX: there is none.
BfRc ReclaimAudit::findNext(std::uint64_t& id) const
{
    if (wanted.isShort) return findNextIn(txn, aggregates, id);
    // Both searches must start from the old id. If 14 follows in the sequential table and 12 in
    // the disk table, 12 is taken and 14 is found again in the next round. An id in both tables is
    // visited once.
    std::uint64_t onDisk = id;
    if (const BfRc rc = findNextIn(txn, sequentialBitfiles, id)) return rc;
    const BfRc rc = findNextIn(txn, diskBitfiles, onDisk);
    id = std::min(id, onDisk);
    return rc;
}

// Changes only the position and perhaps the time in a freshly read row. Writing back the member
// `state` instead would undo flags that were set while the audit was running.
BfRc ReclaimAudit::keepPlace(bool isFinished) const
{
    return changeState([=, this](ReclaimAuditState& now) {
        (wanted.isShort ? now.shortUntil : now.completeUntil) = position;
        // The time stored is that of the run's start, not of its end.
        if (isFinished) now.finished = started;
    });
}

BfRc ReclaimAudit::begin()
{
    if (const BfRc rc = bfReadReclaimAudit(txn, state)) return rc;
    // Each kind of audit has its own position, so an abbreviated run does not move the place where
    // a complete one continues.
    position = wanted.restarts ? 0 : (wanted.isShort ? state.shortUntil : state.completeUntil).value_or(0);
    const char* const mode = wanted.isShort ? "abbreviated" : "complete";
    const auto number = static_cast<int>(pkGetThreadContext().process);
    if (position)
        outPrintf(nullptr, "Audit reclaim last started on %s is restarting as background process %d in %s mode.~",
                  dateTimeStr(state.finished.value_or(started)).c_str(), number, mode);
    else
        outPrintf(nullptr, "%s audit reclaim starting as background process %d.~",
                  wanted.isShort ? "Abbreviated" : "Complete", number);
    if (!wanted.restarts) return bfOk;
    // Lets text report the removal of old suspects instead of counts while it lasts.
    clears = true;
    const BfRc rc = bfInventory().clearSuspects([this] { return isCancelled(); });
    clears = false;
    return rc;
}

// `position` moves only after a bitfile has been audited, so an interrupted one is examined again
// by the next run. The place is saved every 1000 bitfiles: a run that fails after 2500 resumes
// behind the 2000th.
BfRc ReclaimAudit::auditAll()
{
    static constexpr std::uint64_t keptEvery = 1000;
    for (;;) {
        std::uint64_t id = position;
        if (isCancelled()) return bfCancelled;
        if (const BfRc rc = findNext(id)) return rc;
        if (id == UINT64_MAX) return bfOk;
        if (const BfRc rc = audit(id)) return rc;
        position = id;
        if (++items % keptEvery == 0)
            if (const BfRc rc = keepPlace(false)) return rc;
    }
}

std::string ReclaimAudit::counts() const
{
    const std::string always = std::to_string(items.load()) + " physical files checked, " +
                               std::to_string(lost.load()) + " DEFINITE logical files detected";
    // Possible losses are left out here because with onlyDefinite tailOf leaves no range for them.
    return wanted.onlyDefinite
               ? always + "."
               : always + ", " + std::to_string(doubtful.load()) + " POSSIBLE logical files identified.";
}

std::string ReclaimAudit::text()
{
    return isCancelled() ? "Cancel in progress"
           : clears      ? "Removing prior reclaim analysis entries from the database."
                         : "Audit reclaim in progress.  " + counts();
}

bool ReclaimAudit::run()
{
    // Moved into a local variable so that the claim ends with this call, even if the status object
    // lives on.
    const std::unique_ptr<Claim> held = std::move(claim);
    BfRc rc = begin();
    if (!rc) rc = auditAll();
    // A cancelled run keeps its place only if it has examined something. After other failures the
    // last regular save stands. If saving fails, that becomes the result, so the run is not
    // reported as completed.
    const bool hasPlace = !rc || (rc == bfCancelled && items);
    if (const BfRc failed = hasPlace ? keepPlace(!rc) : bfOk) rc = failed;
    outPrintf(nullptr, "Audit reclaim process %d %s.  %s~", static_cast<int>(pkGetThreadContext().process),
              rc == bfCancelled ? "cancelled"
              : rc              ? "failed"
                                : "completed",
              counts().c_str());
    return !rc;
}

// ---- Beginning -----------------------------------------------------------------------------------------------------

static BfReclaimAuditRc check(const ReclaimAuditState& state, bool isShort)
{
    const bool complete = state.isNeeded.value_or(0), abbreviated = state.isShortNeeded.value_or(0);
    if (isShort && complete) return BfReclaimAuditRc::completeNeeded;
    if (isShort ? abbreviated : complete) return BfReclaimAuditRc::ok;
    return !isShort && abbreviated ? BfReclaimAuditRc::shortNeeded : BfReclaimAuditRc::notNeeded;
}

// The claim comes before the reset, so that a second request cannot reset flags and positions
// under a running audit. Each early return gives the claim up again; on success the audit takes it
// over. The state is read after the reset, since check must see the flags that the reset has just
// set.
BfReclaimAuditRc bfBeginReclaimAudit(const BfReclaimAudit& wanted, ProcessNumber& process)
{
    auto claim = std::make_unique<Claim>();
    if (!claim->has) return BfReclaimAuditRc::runs;
    if (wanted.resets && reset(wanted.isShort) != bfOk) return BfReclaimAuditRc::failed;
    const TmTxn txn(HERE);
    ReclaimAuditState state;
    if (bfReadReclaimAudit(txn, state) != bfOk) return BfReclaimAuditRc::failed;
    if (const BfReclaimAuditRc rc = check(state, wanted.isShort); rc != BfReclaimAuditRc::ok) return rc;
    const auto audit = std::make_shared<ReclaimAudit>(wanted, std::move(claim));
    const auto work = [](ProcStatus& status) { return static_cast<ReclaimAudit&>(status).run(); };
    return procBeginProcess("AUDIT RECLAIM", audit, work, &process) != procOk ? BfReclaimAuditRc::noThread
                                                                              : BfReclaimAuditRc::ok;
}

// Shows for each copy the values that the audit judges by, without marking or recording anything.
// Physical category 0 means that hasRightSize accepts the copy, 2 that it does not.
BfRc bfShowReclaimAudit(OutStreamDesc* out, std::uint64_t id)
{
    const TmTxn txn(HERE);
    std::vector<BfCopy> copies;
    std::optional<Aggregate> aggregate;
    if (const BfRc rc = bfFindCommitted(txn, id, copies)) return rc;
    if (const BfRc rc = findAggregate(txn, id, aggregate)) return rc;
    if (copies.empty()) return bfNotFound;
    outPrintf(out, " AUDIT RECLAIM stats  :  %s ~", smFormatId(id).c_str());
    for (const BfCopy& copy : copies) {
        const bool isOnDisk = copy.cluster.strategy == Strategy::disk;
        outPrintf(out, "%s  :  %s ~", isOnDisk ? "        Disk stgpool" : "  Sequential stgpool",
                  ssPoolName(txn, copy.cluster.pool).c_str());
        outPrintf(out, "   Physical category  :  %d ~", hasRightSize(copy, aggregate) ? 0 : 2);
        outPrintf(out, "              Format  :  %d ~", static_cast<int>(copy.stored.format));
        outPrintf(out, "Segment/bitfile size  :  %s  %s ~", smFormatId(copy.takes()).c_str(),
                  smFormatId(copy.stored.bytes).c_str());
        if (!aggregate) continue;
        // Depends only on the aggregate's size and the copy's format. Unlike look, it does not ask
        // whether the aggregate was rebuilt or is in the suspicious range, so category 2 here does
        // not mean that the audit would report it.
        const Tail tail = tailOf(aggregate->size, copy.stored.format, false);
        outPrintf(out, "      Recon category  :  %d~", tail.isLost ? 2 : 1);
        outPrintf(out, "      Aggregate size  :  %s~", smFormatId(aggregate->size).c_str());
    }
    return bfOk;
}
