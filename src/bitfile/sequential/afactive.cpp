// Active-data pools have copies of active backup versions.
#include "bitfile/bf_private.h"
#include "bitfile/bfinventory.h"
#include "storage/sequential/as.h"

// Keeps the figure of needed bytes on volumes of active-data pools in line with which backup
// versions are active. When a whole copy comes or goes, afNoteInactive corrects the figure by the
// inactive part of its aggregate. When one version changes its state, bfNoteActive corrects it by
// that version's share of each copy. Both end in changeWanted, which spreads a signed fraction
// over the copy's segments. A version outside aggregates has no such share; its copies in these
// pools are erased once it is inactive and they are spare.
static bool isInActivePool(const BfCopy& copy) { return poolTypeOf(copy.cluster.pool) == PoolType::activeData; }

static BfRc changeWanted(TmTxnDesc* txn, const BfCopy& copy, double part) // `part`: -1 to 1 of the copy's size
{
    for (const SsSegment& at : copy.stored.segments) {
        // The cast rounds towards zero, so equal parts of opposite sign cancel out exactly: 1001
        // bytes and 0.5 give 500, with -0.5 they give -500.
        const auto bytes = static_cast<std::int64_t>(static_cast<double>(at.size) * part);
        if (const SsRc rc = asChangeVolLogOcc(txn, at.volume, bytes)) return bfStorageRc(rc);
    }
    return bfOk;
}

// ---- Whole copies --------------------------------------------------------------------------------------------------

bool afIsActive(TmTxnDesc* txn, std::uint64_t id) { return bfInventory().isActive(txn, id); }

static BfRc findInactivePart(TmTxnDesc* txn, std::uint64_t id, double& part)
{
    Aggregate row{id};
    const BfRc missing = bfFetch(txn, aggregates, row);
    part = 0;
    // A bitfile that is no aggregate has no inactive part. An empty aggregate stops here too,
    // since its size is a divisor below.
    if (missing || row.size == 0) return missing == bfNotFound ? bfOk : missing;
    std::uint64_t active = 0;
    TbRc rc;
    for (const AggregateMember& member : aggregateMembers.scan(txn, rc, id)) {
        AggregatedFile file{member.file, id};
        if (const BfRc failed = bfFetch(txn, aggregatedFiles, file)) return failed;
        if (afIsActive(txn, file.file)) active += file.length;
    }
    // Space that no member covers counts as inactive as well. With a size of 1000 and active
    // members of 250 and 500 bytes, the part is 0.25.
    part = 1 - static_cast<double>(active) / static_cast<double>(row.size);
    return bfTableRc(HERE, rc);
}

BfRc afNoteInactive(TmTxnDesc* txn, const BfCopy& copy, bool comes)
{
    if (!isInActivePool(copy)) return bfOk;
    double part;
    const BfRc rc = findInactivePart(txn, copy.id, part);
    // Leaving gives back what arriving took off, as long as the same files are active: -250 and
    // later +250 bytes for a copy of 1000 bytes with a part of 0.25.
    return rc ? rc : changeWanted(txn, copy, comes ? -part : part);
}

// ---- One version ---------------------------------------------------------------------------------------------------

static BfRc eraseCopies(TmTxnDesc* txn, std::uint64_t id)
{
    BfTxn* const part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    bool isSpare = false;
    std::vector<BfCopy> copies;
    // Locked before the copies are examined, so that the answer still holds when they are erased.
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, id, LockMode::exclusive)) return rc;
    // If the copies are not spare, they stay and the result is still bfOk.
    if (const BfRc rc = bfHasLastingCopies(txn, id, isSpare); rc || !isSpare) return rc;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    for (const BfCopy& copy : copies)
        if (const BfRc rc = isInActivePool(copy) ? bfEraseCopy(*part, copy, nullptr) : bfOk) return rc;
    return bfOk;
}

static BfRc changeWantedOf(TmTxnDesc* txn, const AggregatedFile& file, int sign)
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(txn, file.aggregate, copies)) return rc;
    for (const BfCopy& copy : copies) {
        // The stored size is the divisor below, so empty copies are skipped.
        if (!isInActivePool(copy) || copy.stored.bytes == 0) continue;
        // A file of 250 bytes in a copy of 1000 has the part 0.25; segments of 600 and 400 bytes
        // then change by 150 and 100.
        const double part = static_cast<double>(file.length) / static_cast<double>(copy.stored.bytes);
        if (const BfRc rc = changeWanted(txn, copy, sign * part)) return rc;
    }
    return bfOk;
}

static BfRc changeLogOcc(TmTxnDesc* txn, std::uint64_t id, int sign)
{
    if (!ssAreActivePoolsDefined(txn)) return bfOk;
    std::vector<AggregatedFile> places;
    const BfRc missing = bfGetSubBitfileInfo(txn, id, LockMode::shared, places);
    // The version is not in an aggregate. There is nothing to adjust when it becomes active.
    if (missing == bfNotFound) return sign < 0 ? eraseCopies(txn, id) : bfOk;
    if (missing) return missing;
    for (const AggregatedFile& place : places)
        if (const BfRc rc = changeWantedOf(txn, place, sign)) return rc;
    return bfOk;
}

BfRc bfNoteActive(TmTxnDesc* txn, std::uint64_t id, bool isActive)
{
    if (!isActive) return changeLogOcc(txn, id, -1);
    BfTxn* const part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    if (ssAreActivePoolsDefined(txn)) part->lessCopiedTo.insert(bfAnyActivePool); // the version may lack a copy
    return changeLogOcc(txn, id, 1);
}
