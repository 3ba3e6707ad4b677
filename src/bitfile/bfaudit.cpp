// Audits copies of bitfiles.
#include "bitfile/bfaudit.h"

#include "bitfile/bf_private.h"
#include "bitfile/bfinventory.h"
#include "session/data/smobjaudit.h"
#include "storage/ssaudit.h"

// The objects of a bitfile that have data, in the order of their places.
static BfRc findPlaces(TmTxnDesc* txn, std::uint64_t id, std::vector<AggregatedFile>& places)
{
    std::vector<std::uint64_t> files;
    const BfRc missing = bfResolveSuperBitfile(txn, id, files);
    // An id that is no aggregate stands for a lone object. Length 0 in its place means the whole
    // bitfile here, unlike length 0 in a row below.
    if (missing == bfNotFound) places = {{id, id}};
    if (missing) return missing == bfNotFound ? bfOk : missing;
    for (const std::uint64_t file : files) {
        AggregatedFile place{file, id};
        const BfRc rc = bfFetch(txn, aggregatedFiles, place);
        if (rc && rc != bfNotFound) return rc;
        if (!rc && place.length) places.push_back(place); // length 0: the object's data is lost
    }
    std::sort(places.begin(), places.end(), [](const auto& one, const auto& next) { return one.offset < next.offset; });
    return bfOk;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

namespace
{
// One audit of one copy, with its own transaction. The callback in `header` holds `this`, and
// `session` and `depth` are references, so the object must stay where it was built and must not
// outlive them.
class CopyAudit
{
public:
    CopyAudit(BfSession& session, const BfAuditDepth& depth) : session(session), depth(depth), txn(HERE)
    {
        header.reports = depth.reports;
        header.recordedSize = [this](std::uint64_t id, int& size) -> int {
            std::uint16_t noted = 0;
            const BfRc rc = bfInventory().find(txn, id, &noted);
            // The inventory gives an unsigned 16-bit number, which the cast makes signed: 65535
            // arrives as -1.
            size = static_cast<std::int16_t>(noted);
            return rc;
        };
    }
    BfRc run(const BfContent& content, std::vector<BfAudited>& objects);

private:
    BfRc findCopy(const BfContent& content, BfCopy& copy) const;
    BfRc audit(SsReader& reader, const AggregatedFile& place, BfAudited& object);
    BfRc read(SsReader& reader, const AggregatedFile& place, BfAudited& object);
    BfRc readGaps(const BfCopy& copy) const;

    BfSession& session;
    const BfAuditDepth& depth;
    const TmTxn txn;
    SmAudit header;
};
} // namespace

BfRc CopyAudit::findCopy(const BfContent& content, BfCopy& copy) const
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCommitted(txn, content.id, copies)) return rc;
    for (BfCopy& one : copies) {
        if (one.cluster.pool != content.pool) continue;
        copy = std::move(one);
        return bfOk;
    }
    return bfNotFound;
}

BfRc CopyAudit::read(SsReader& reader, const AggregatedFile& place, BfAudited& object)
{
    bool hasBadHeader = false;
    const SsRc rc = reader.read(place.offset, place.length, [&](std::span<const std::byte> piece) {
        AuditStatus status;
        std::optional<int> size;
        // A cancelled session and a bad header both stop the reader with -1, and both come back as
        // ssSinkFailed. `hasBadHeader` tells them apart afterwards.
        if (session.state->isCancelled) return -1;
        hasBadHeader = smAuditObjectData(header, object.id, piece, status, size) == auditBadHeader;
        // A wrong size does not stop the reading. Damage that is found later replaces this health,
        // while the size stays noted.
        if (size) object = {object.id, BfHealth::wrongHeaderSize, static_cast<std::uint16_t>(*size)};
        return hasBadHeader ? -1 : 0;
    });
    switch (rc) {
    case ssOk:
        return bfOk;
    case ssSinkFailed:
        if (!hasBadHeader) return bfCancelled;
        [[fallthrough]];
    case ssDamaged:
    case ssSegmentMoved: // or the segment's row is missing
    case ssBeyondEnd:
    case ssPastEnd:
        // Findings about the data go into `object` and the result is bfOk, so that the audit goes
        // on with the next object. A segment that moved during the read ends here too, which `run`
        // sorts out.
        object.health = BfHealth::damaged;
        return bfOk;
    case ssReadFailed:
        object.health = BfHealth::unreadable;
        return bfOk;
    default:
        return bfStorageRc(rc);
    }
}

BfRc CopyAudit::audit(SsReader& reader, const AggregatedFile& place, BfAudited& object)
{
    const BfRc rc = depth.asksInventory ? bfInventory().find(txn, object.id) : bfOk;
    if (rc && rc != bfNotFound) return rc;
    if (rc) object.health = BfHealth::unknown;
    // An unknown object's data is not read, as a finding there would overwrite that health.
    return rc || !depth.readsData ? bfOk : read(reader, place, object);
}

BfRc CopyAudit::readGaps(const BfCopy& copy) const
{
    SsReader reader(txn, {0, copy.id}, copy.stored);
    const auto ignore = [this](std::span<const std::byte>) { return session.state->isCancelled ? -1 : 0; };
    // Offset 0 and length 0 cover the copy from end to end, objects included. `run` comes here
    // when no object was found bad, so a failure is put down to the space between them.
    const SsRc rc = reader.read(0, 0, ignore);
    if (rc == ssSinkFailed) return bfCancelled;
    if (rc)
        outDiagf(HERE, "Aggregate %llu is damaged where it has no files any more. It is not marked for that.",
                 static_cast<unsigned long long>(copy.id));
    return bfOk;
}

BfRc CopyAudit::run(const BfContent& content, std::vector<BfAudited>& objects)
{
    BfCopy copy;
    std::vector<AggregatedFile> places;
    if (const BfRc rc = findCopy(content, copy)) return rc;
    if (const BfRc rc = findPlaces(txn, content.id, places)) return rc;
    SsReader reader(txn, {0, copy.id}, copy.stored);
    for (const AggregatedFile& place : places)
        if (const BfRc rc = audit(reader, place, objects.emplace_back(BfAudited{place.file}))) return rc;
    if (std::any_of(objects.begin(), objects.end(), [](const BfAudited& object) { return object.isBad(); })) {
        // The copy may be moved while it is read. Its segments then differ from those read at the
        // start, the bad results may come from its old place, and bfNotFound tells the caller so.
        BfCopy now;
        const BfRc rc = findCopy(content, now);
        return rc || now.stored.segments == copy.stored.segments ? rc : bfNotFound;
    }
    return depth.readsGaps ? readGaps(copy) : bfOk;
}

BfRc bfAuditCopy(BfSession& session, const BfContent& copy, const BfAuditDepth& depth, std::vector<BfAudited>& objects)
{
    objects.clear();
    return CopyAudit(session, depth).run(copy, objects);
}

// ---- Marks ---------------------------------------------------------------------------------------------------------

BfRc bfIsBitfileDamaged(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool& isDamaged)
{
    // Takes no lock of its own, and leaves `isDamaged` untouched unless the pool has a copy.
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    for (const BfCopy& copy : copies) {
        if (copy.cluster.pool != pool) continue;
        isDamaged = copy.isDamaged;
        return bfOk;
    }
    return bfNotFound;
}

// Locks before it searches, so that the copy found is still the current one when it is marked.
// `hasChanged` is set before the mark is written and therefore counts only together with bfOk.
BfRc bfSetDamaged(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id, bool isDamaged, bool& hasChanged)
{
    std::vector<BfCopy> copies;
    hasChanged = false;
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, id, LockMode::exclusive)) return rc;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    for (const BfCopy& copy : copies) {
        if (copy.cluster.pool != pool) continue;
        hasChanged = copy.isDamaged != isDamaged;
        return hasChanged ? bfLayerOf(copy.cluster.strategy)->setDamaged(txn, copy, isDamaged) : bfOk;
    }
    return bfNotFound;
}

BfRc bfSetAllDamaged(TmTxnDesc* txn, std::uint64_t id)
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, id, LockMode::exclusive)) return rc;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    // Copies in all pools are marked, including those that already have the mark. The first
    // failure ends the loop, with earlier marks already made in the transaction.
    for (const BfCopy& copy : copies)
        if (const BfRc rc = bfLayerOf(copy.cluster.strategy)->setDamaged(txn, copy, true)) return rc;
    return bfOk;
}

// Tests both the furthest end and the sum of the lengths, as overlaps show only in the sum. Two
// objects of 600 bytes at offsets 0 and 400 end at 1000 but add up to 1200, so they do not fit an
// aggregate of 1000 bytes.
BfRc bfFitsAggregate(TmTxnDesc* txn, const Aggregate& aggregate, bool& fits)
{
    std::vector<AggregatedFile> places;
    if (const BfRc rc = findPlaces(txn, aggregate.id, places)) return rc;
    std::uint64_t needed = 0, sum = 0;
    for (const AggregatedFile& place : places) {
        needed = std::max(needed, place.offset + place.length);
        sum += place.length;
    }
    fits = std::max(needed, sum) <= aggregate.size;
    return bfOk;
}

// Locks the object and its bitfiles before it asks the inventory; `places` serves no other
// purpose. bfNotFound from the first call just means that the object is in no aggregate.
BfRc bfDestroyUnknown(TmTxnDesc* txn, std::uint64_t id)
{
    std::vector<AggregatedFile> places;
    const BfRc missing = bfGetSubBitfileInfo(txn, id, LockMode::exclusive, places);
    if (missing && missing != bfNotFound) return missing;
    const BfRc failed = bfInventory().find(txn, id);
    // Deletion needs bfNotFound from the inventory. If the object is known, this returns bfOk and
    // leaves it alone; if the lookup failed, the failure is returned.
    if (failed != bfNotFound) return failed;
    const BfRc rc = bfDestroy(txn, id, false);
    return rc == bfNotFound ? bfOk : rc;
}

// ---- Space without files -------------------------------------------------------------------------------------------

BfRc bfRepairVolume(const PoolVolume& volume, std::uint32_t& removed)
{
    TmTxn txn(HERE);
    BfRc failed = bfOk;
    const Table<VolumeContent>& contents = volume.strategy == Strategy::disk ? diskContents : sequentialContents;
    // Tells whether a bitfile's row claims the space. After a failed lookup it answers true, then
    // and for all later questions, so that no space counts as unowned for lack of an answer.
    const SsIsOwned isOwned = [&](std::uint32_t id, std::uint32_t start, std::uint32_t offset) {
        VolumeContent row{id, start, offset};
        const BfRc rc = failed ? failed : bfFetch(txn, contents, row);
        if (rc && rc != bfNotFound) failed = rc;
        return rc != bfNotFound;
    };
    const SsRc rc = failed ? ssOk : ssRepairVolume(volume, isOwned, removed);
    // The repair may end well although a lookup failed, so that failure takes precedence.
    return failed ? failed : bfStorageRc(rc);
}
