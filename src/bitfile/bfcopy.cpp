// Copies of bitfiles come into pools and leave them, here with all that they count for. One that moves is locked only
// when its data is in the new place, so that nobody waits for a transfer.
#include "bitfile/bfcopy.h"

#include <atomic>
#include <cstring>
#include <deque>

#include "bitfile/bf_private.h"
#include "bitfile/bfreclaim.h"
#include "bitfile/bfremote.h"
#include "inventory/imdelete.h"
#include "session/assignid.h"
#include "storage/ssformat.h"

// ---- What copies count for -----------------------------------------------------------------------------------------

BfUsage bfUsageOf(const BfCopy& copy, const Aggregate* aggregate)
{
    const std::uint64_t bytes = copy.takes();
    if (!aggregate) return {1, bytes, bytes};
    return {aggregate->files, bytes, bytes - (aggregate->size - aggregate->logicalSize)};
}

void bfAdd(BfUsage& sum, const BfUsage& more)
{
    sum.files += more.files;
    sum.bytes += more.bytes;
    sum.logicalBytes += more.logicalBytes;
}

BfRc BfAddCopy(BfTxn& part, const BfCopy& copy, const Aggregate* aggregate)
{
    const BfLayer* const layer = bfLayerOf(copy.cluster.strategy);
    if (const BfRc rc = layer ? layer->add(part.txn, copy) : bfInternal) return rc;
    bfAdd(part.clusters[copy.cluster].more, bfUsageOf(copy, aggregate));
    return aggregate ? layer->changeDeadPart(part.txn, copy, 0, bfDeadPart(*aggregate)) : bfOk;
}

BfRc BfEraseCopy(BfTxn& part, const BfCopy& copy, const Aggregate* aggregate)
{
    const BfLayer& layer = *bfLayerOf(copy.cluster.strategy);
    if (aggregate)
        if (const BfRc rc = layer.changeDeadPart(part.txn, copy, bfDeadPart(*aggregate), 0)) return rc;
    if (const BfRc rc = layer.erase(part.txn, copy)) return rc;
    if (!copy.isCached) bfAdd(part.clusters[copy.cluster].less, bfUsageOf(copy, aggregate));
    return bfOk;
}

// ---- Where they go -------------------------------------------------------------------------------------------------

static bool isRefusal(SsRc rc) { return rc == ssTooLarge || rc == ssNoSpace || rc == ssPoolNotWritable; }

BfRc BfOpenStore(tmTxnDesc* txn, const BfPlaceWanted& wanted, BfCluster& cluster, std::unique_ptr<SsStore>& store)
{
    StoragePool pool{std::string(wanted.pool)};
    BfRc refusal = bfTooLarge;
    for (;;) {
        if (const SsRc rc = ssFindPool(txn, pool)) return bfStorageRc(rc);
        cluster.strategy = pool.strategy;
        cluster.pool = pool.id;
        if (pool.reclamationType && wanted.copied)
            if (const BfRc rc = BfKeepCopied(txn, wanted.copied)) return rc;
        store = std::make_unique<SsStore>();
        bfCollocate(txn, pool, cluster);
        const SsRc rc = store->open(txn, pool.id, {0, wanted.id}, wanted.size);
        if (!isRefusal(rc)) return bfStorageRc(rc);
        if (rc != ssTooLarge) refusal = bfNoSpace;
        if (rc == ssNoSpace && pool.strategy == Strategy::disk) dfTellWatch(pool.id, bfNoRoom);
        const bool isLast =
            pool.next == 0 || (wanted.source && (pool.id == wanted.source || pool.next == wanted.source));
        if (isLast) return refusal;
        pool = {ssPoolName(txn, pool.next)};
    }
}

// ---- Moving --------------------------------------------------------------------------------------------------------

namespace
{
struct Made {
    BfCopy from{}, to{};
    std::vector<BfPart> parts{};         // what is read
    std::vector<AggregatedFile> files{}; // of an aggregate that is rebuilt, as they lay in the old one
    bool isUnwanted = false;             // none of them is left to go there
    bool isRebuilt() const { return isUnwanted || !files.empty(); }
    std::uint64_t size() const // of the new one
    {
        std::uint64_t sum = 0;
        for (const AggregatedFile& file : files) sum += file.length;
        return files.empty() ? from.stored.bytes : sum;
    }
};
} // namespace

struct BfMover::State {
    BfSession& session;
    tmTxnDesc* const txn;
    BfTxn* const part;
    const BfMoveOrder order;
    const std::string pool;    // its name
    std::deque<Made> made{};   // each stays where it is while its last data is being written
    BfUnreadable unreadable{}; // copies from which something was to be restored
    bool isBroken = false;
    const bool isRemote; // this server can read neither pool

    BfRc find(std::uint64_t id, Made& one) const;
    BfRc findGood(std::uint64_t id, Made& one) const;
    BfRc findLocked(std::uint64_t id, Made& one) const;
    BfRc findLost(std::uint64_t id, Made& one) const;
    BfRc chooseFiles(std::size_t copies, Made& one) const;
    BfRc findBehind(const Made& one, std::vector<AggregatedFile>& behind) const;
    BfRc copy(std::uint64_t id);
    BfRc make(std::uint64_t id, Made& one);
    BfRc transfer(Made& one, SsStore& store);
    BfRc transferRemote(Made& one);
    BfRc noteUnreadable(const BfCopy& copy, BfRc why);
    BfRc takeOver(const Made& one, BfMoved& moved) const;
    BfRc change(const Made& one, const std::vector<BfCopy>& copies, const Aggregate* aggregate,
                const std::vector<AggregatedFile>& behind) const;
    BfRc replaceAggregate(const Made& one, const Aggregate& old, const std::vector<AggregatedFile>& behind,
                          bool isLast) const;
    BfRc leaveBehind(const std::vector<AggregatedFile>& behind, std::vector<AggregatedFile>& leaving) const;
    BfRc giveBack(const BfCopy& copy) const;
};

static std::atomic<BfCopyRemote> copyRemote{nullptr};

void bfSetCopyRemote(BfCopyRemote copy) { copyRemote = copy; }

static bool isOfFilers(tmTxnDesc* txn, const std::string& pool)
{
    StoragePool row{pool};
    return !ssFindPool(txn, row) && !ssIsNative(row);
}

static BfMoveOrder allowed(tmTxnDesc* txn, BfMoveOrder order)
{
    order.rebuilds = order.rebuilds && bfMayRebuild(txn);
    return order;
}

BfMover::BfMover(BfSession& session, tmTxnDesc* txn, const BfMoveOrder& order)
    : state(new State{.session = session,
                      .txn = txn,
                      .part = BfParticipate(txn),
                      .order = allowed(txn, order),
                      .pool = ssPoolName(txn, order.to),
                      .isRemote = isOfFilers(txn, ssPoolName(txn, order.to))})
{
}
BfMover::~BfMover() = default;

bool BfMover::canGoOn() const { return !state->isBroken; }

static BfRc liesElsewhere(tmTxnDesc* txn, const AggregatedFile& file, bool& does)
{
    int rc;
    does = false;
    for (const AggregatedFile& place : aggregatedFiles.scan(txn, rc, std::uint32_t{0}, file.file))
        does = does || (place.length && place.aggregate != file.aggregate);
    return bfTableRc(HERE, rc, DIAG_TB_FETCH, aggregatedFiles);
}

// An active-data pool does without versions that are active no longer, which other pools have.
static BfRc dropInactive(tmTxnDesc* txn, bool isOnlyCopy, std::vector<AggregatedFile>& files)
{
    std::vector<AggregatedFile> wanted;
    for (const AggregatedFile& file : files) {
        bool isElsewhere = !isOnlyCopy;
        const bool isActive = AfIsActive(txn, file.file);
        if (const BfRc rc = isActive || isElsewhere ? bfOk : liesElsewhere(txn, file, isElsewhere)) return rc;
        if (isActive || !isElsewhere) wanted.push_back(file);
    }
    files = std::move(wanted);
    return bfOk;
}

// Those of an aggregate that go on, unless it goes on as it is.
BfRc BfMover::State::chooseFiles(std::size_t copies, Made& one) const
{
    const bool isForActive = poolTypeOf(order.to) == PoolType::activeData;
    Aggregate row{0, one.from.id};
    const BfRc rc = order.rebuilds || isForActive ? bfFetch(txn, aggregates, row) : bfNotFound;
    if (rc || (!isForActive && row.size <= row.logicalSize)) return rc == bfNotFound ? bfOk : rc;
    if (const BfRc failed = bfReadAggregate(txn, row.id, one.files)) return failed;
    const std::size_t all = one.files.size();
    if (isForActive)
        if (const BfRc failed = dropInactive(txn, copies == 1 && order.oldCopy != BfOldCopy::stays, one.files))
            return failed;
    one.isUnwanted = one.files.empty();
    if (one.files.size() == all && row.size <= row.logicalSize) one.files.clear();
    for (const AggregatedFile& file : one.files) one.parts[0].ranges.push_back({file.offset, file.length});
    return bfOk;
}

BfRc BfMover::State::findLocked(std::uint64_t id, Made& one) const
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    const BfCopy* const found = BfPrimaryIn(copies, order.from);
    if (!found) return bfNotFound;
    one.from = *found;
    if (found->isDamaged) return bfDamaged;
    one.parts = {{*found}};
    return chooseFiles(copies.size(), one);
}

BfRc BfMover::State::findGood(std::uint64_t id, Made& one) const
{
    if (const BfRc rc = bfLockId(txn, BfLock::bitfile, id, LockMode::shared, false)) return rc;
    const BfRc rc = findLocked(id, one);
    bfUnlockId(txn, BfLock::bitfile, id);
    return rc;
}

BfRc BfMover::State::findLost(std::uint64_t id, Made& one) const
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCommitted(txn, id, copies, false)) return rc;
    const BfCopy* const found = BfPrimaryIn(copies, order.from);
    if (!found || !BfIsLost(*found, *order.lost)) return bfNotFound;
    one.from = *found;
    const BfRc rc = BfFindParts(txn, one.from, *order.lost, unreadable, one.parts, one.files);
    return rc || !one.files.empty() ? rc : chooseFiles(copies.size(), one);
}

BfRc BfMover::State::find(std::uint64_t id, Made& one) const
{
    const BfRc rc = order.lost ? findLost(id, one) : findGood(id, one);
    one.to = one.from;
    one.to.stored = {};
    one.to.isDamaged = false;
    if (rc || one.files.empty()) return rc;
    return smAssignId(IdKind::object, one.to.id) ? bfInternal : bfOk;
}

BfRc BfMover::State::transfer(Made& one, SsStore& store)
{
    SsRc read = ssOk, written = ssOk;
    const BfCopy* source = nullptr;
    const auto take = [&](std::span<const std::byte> data) {
        while (!data.empty() && !written) {
            if (session.state->isCancelled) return -1;
            const std::span<std::byte> room = store.room();
            const std::size_t count = std::min(room.size(), data.size());
            std::memcpy(room.data(), data.data(), count);
            written = store.take(count);
            data = data.subspan(count);
        }
        return written ? -1 : 0;
    };
    for (auto part = one.parts.begin(); !read && part != one.parts.end(); ++part) {
        source = &part->copy;
        SsReader reader(txn, {0, source->id}, source->stored);
        if (part->ranges.empty()) read = reader.read(0, 0, take);
        for (const BfRange& range : part->ranges)
            if (!read) read = reader.read(range.offset, range.length, take);
    }
    if (!read) written = store.closeLater(one.to.stored);
    isBroken = written || read == ssSinkFailed;
    if (isBroken) return written ? bfStorageRc(written) : bfCancelled;
    if (!read) return bfOk;
    if (const SsRc rc = store.drop(txn)) {
        isBroken = true;
        return bfStorageRc(rc);
    }
    return noteUnreadable(*source, bfStorageRc(read));
}

BfRc BfMover::State::noteUnreadable(const BfCopy& copy, BfRc why)
{
    if (BfMeansDamage(why)) {
        if (why == bfMoved || !BfMarkDamaged(copy)) return order.lost ? bfLockConflict : bfNotFound; // it has moved
        why = bfDamaged;
    }
    if (order.lost) unreadable.insert({copy.cluster.pool, copy.id});
    return why;
}

BfRc BfMover::State::copy(std::uint64_t id)
{
    Made& one = made.emplace_back();
    const BfRc rc = make(id, one);
    if (rc) made.pop_back();
    return rc;
}

BfRc BfMover::State::transferRemote(Made& one)
{
    const BfCopyRemote copy = copyRemote;
    one.to.cluster.pool = order.to;
    one.to.cluster.strategy = Strategy::sequential;
    const BfRc rc = copy ? copy(txn, one.to.id, one.parts.front().copy.stored, order.to, one.to.stored) : bfUnavailable;
    isBroken = rc != bfOk;
    return rc;
}

BfRc BfMover::State::make(std::uint64_t id, Made& one)
{
    if (const BfRc rc = find(id, one)) return rc;
    if (one.isUnwanted) return bfOk;
    if (isRemote) return transferRemote(one);
    std::unique_ptr<SsStore> store;
    const BfPlaceWanted wanted{pool, order.from, one.to.id, one.size(), id};
    if (const BfRc rc = BfOpenStore(txn, wanted, one.to.cluster, store)) return rc;
    return transfer(one, *store);
}

// What is lost is read from the next copy when one fails.
BfRc BfMover::copy(std::uint64_t id)
{
    if (!state->part) {
        state->isBroken = true;
        return bfNoMemory;
    }
    for (BfRc failure = bfOk;;) {
        const std::size_t known = state->unreadable.size();
        const BfRc rc = state->copy(id);
        if (state->isBroken || state->unreadable.size() == known) return rc == bfDamaged && failure ? failure : rc;
        failure = rc;
    }
}

// ---- Taking over ---------------------------------------------------------------------------------------------------

BfRc BfMover::State::giveBack(const BfCopy& copy) const { return bfStorageRc(ssGiveBack(txn, copy.stored.segments)); }

// What an aggregate has that is not in the new one: nothing, but where only active versions are wanted, or to be had.
// bfNotFound: it has changed since it was copied.
BfRc BfMover::State::findBehind(const Made& one, std::vector<AggregatedFile>& behind) const
{
    std::vector<AggregatedFile> now;
    if (const BfRc rc = bfReadAggregate(txn, one.from.id, now)) return rc;
    std::set<std::uint64_t> taken;
    for (const AggregatedFile& file : one.files) taken.insert(file.file);
    for (const AggregatedFile& file : now)
        if (!taken.erase(file.file)) behind.push_back(file);
    const bool canStay = poolTypeOf(order.to) == PoolType::activeData || (order.lost && order.lost->isInActivePools);
    const auto isMissed = [&](const AggregatedFile& file) { return !canStay || AfIsActive(txn, file.file); };
    return taken.empty() && std::none_of(behind.begin(), behind.end(), isMissed) ? bfOk : bfNotFound;
}

// The files can still lie in the old one as well, of which other pools have copies.
BfRc BfMover::State::replaceAggregate(const Made& one, const Aggregate& old, const std::vector<AggregatedFile>& behind,
                                      bool isLast) const
{
    Aggregate row{0, one.to.id, 0, 0, static_cast<std::uint32_t>(one.files.size())};
    std::vector<AggregatedFile> files = one.files;
    for (AggregatedFile& file : files) {
        file.aggregate = row.id;
        file.offset = row.size;
        row.size += file.length;
    }
    row.logicalSize = row.size;
    if (!one.isUnwanted) {
        if (const BfRc rc = bfRecordAggregate(txn, row, files)) return rc;
        if (const BfRc rc = BfAddCopy(*part, one.to, &row)) return rc;
    }
    if (!isLast) return bfOk;
    files = one.files;
    if (const BfRc rc = leaveBehind(behind, files)) return rc;
    part->deletedFrom.erase(old.id);
    return bfForgetAggregate(txn, old, files);
}

// Versions of which nothing is left anywhere are deleted; the others only leave the aggregate.
BfRc BfMover::State::leaveBehind(const std::vector<AggregatedFile>& behind, std::vector<AggregatedFile>& leaving) const
{
    const bool isRestore = order.lost && order.lost->isInActivePools;
    for (const AggregatedFile& file : behind) {
        bool isElsewhere = false;
        std::uint32_t deleted = 0;
        if (const BfRc rc = liesElsewhere(txn, file, isElsewhere)) return rc;
        if (!isElsewhere && !isRestore) return bfAborted; // its other copy has gone meanwhile
        const ImRc gone = isElsewhere ? imNotFound : imDeleteObject(txn, {.id = file.file}, deleted);
        if (gone == imNotFound)
            leaving.push_back(file);
        else if (gone)
            return gone == imLockConflict ? bfAborted : imBfRcOf(gone); // all of it can be tried again
    }
    return bfOk;
}

BfRc BfMover::State::change(const Made& one, const std::vector<BfCopy>& copies, const Aggregate* aggregate,
                            const std::vector<AggregatedFile>& behind) const
{
    std::size_t left = copies.size();
    for (const BfCopy& copy : copies) {
        const bool isOld = copy.cluster.pool == order.from && !copy.isCached;
        // Where it goes can be a copy that was left there when it migrated, or a damaged one that it replaces.
        const bool isInTheWay =
            !isOld && (copy.cluster.pool == one.to.cluster.pool || (copy.isCached && one.isRebuilt()));
        if (isOld && order.oldCopy == BfOldCopy::isCached) {
            if (const BfRc rc = dfKeepCached(txn, copy)) return rc;
            bfAdd(part->clusters[copy.cluster].less, bfUsageOf(copy, aggregate));
        } else if (isInTheWay || (isOld && order.oldCopy == BfOldCopy::goes)) {
            if (const BfRc rc = BfEraseCopy(*part, copy, aggregate)) return rc;
            left--;
        }
    }
    return one.isRebuilt() ? replaceAggregate(one, *aggregate, behind, left == 0) : BfAddCopy(*part, one.to, aggregate);
}

// bfNotFound, bfLockConflict: nothing has changed yet.
BfRc BfMover::State::takeOver(const Made& one, BfMoved& moved) const
{
    const std::uint64_t id = one.from.id;
    if (const BfRc rc = bfLockId(txn, BfLock::bitfile, id, LockMode::exclusive, false)) return rc;
    if (one.to.id != id)
        if (const BfRc rc = bfLockId(txn, BfLock::bitfile, one.to.id, LockMode::exclusive, false)) return rc;
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    const BfCopy* const old = BfPrimaryIn(copies, order.from);
    if (!old || old->stored.segments != one.from.stored.segments) return bfNotFound;
    Aggregate row{0, id};
    const BfRc found = bfFetch(txn, aggregates, row);
    if (found && found != bfNotFound) return found;
    std::vector<AggregatedFile> behind;
    const bool takesAll = !order.lost && poolTypeOf(order.to) != PoolType::activeData;
    const bool hasAll = takesAll && row.files == one.files.size(); // files only ever leave an aggregate
    if (one.isRebuilt() && (found || !hasAll))
        if (const BfRc rc = found ? found : findBehind(one, behind)) return rc;

    const BfRc rc = change(one, copies, found ? nullptr : &row, behind);
    if (rc) return rc == bfNotFound || rc == bfLockConflict ? bfInternal : rc; // half of it is done
    moved.bitfiles++;
    moved.files += one.isRebuilt() ? one.files.size() : found ? 1 : row.files;
    moved.bytes += one.from.takes();
    if (!one.isRebuilt()) return bfOk;
    moved.rebuilt++;
    moved.rebuiltFiles += one.files.size();
    moved.bytesBefore += one.from.takes();
    moved.bytesAfter += one.to.takes();
    return bfOk;
}

BfRc BfMover::finish(BfMoved& moved)
{
    if (const SsRc rc = ssFinishStores(state->txn)) return bfStorageRc(rc);
    ssBeginForce(state->txn);
    for (const Made& one : state->made) {
        BfRc rc = state->takeOver(one, moved);
        if (rc == bfNotFound || rc == bfLockConflict) {
            moved.left.push_back(one.from.id);
            rc = one.isUnwanted ? bfOk : state->giveBack(one.to);
        }
        if (rc) return rc;
    }
    return bfOk;
}

// ---- Copies in other pools -----------------------------------------------------------------------------------------

using IsPool = std::function<bool(std::int32_t pool)>;

static bool hasGoodCopy(const std::vector<BfCopy>& copies, const IsPool& isPool)
{
    return std::any_of(copies.begin(), copies.end(),
                       [&](const BfCopy& copy) { return isPool(copy.cluster.pool) && !copy.isDamaged; });
}

// Also when it was copied before it went into the aggregate in which it lies now.
static BfRc hasFile(tmTxnDesc* txn, std::uint64_t file, const IsPool& isPool, bool& has)
{
    int rc;
    std::vector<BfCopy> copies;
    has = false;
    for (const AggregatedFile& place : aggregatedFiles.scan(txn, rc, std::uint32_t{0}, file)) {
        if (place.length == 0) continue;
        if (const BfRc failed = bfFindCopies(txn, place.aggregate, copies)) return failed;
        has = hasGoodCopy(copies, isPool);
        if (has) return bfOk;
    }
    return bfTableRc(HERE, rc, DIAG_TB_FETCH, aggregatedFiles);
}

static BfRc hasCopy(tmTxnDesc* txn, std::uint64_t id, const IsPool& isPool, bool onlyActive, bool& has)
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    has = hasGoodCopy(copies, isPool);
    if (has) return bfOk;
    int rc;
    bool isAlone = true;
    const auto isWanted = [=](std::uint64_t object) { return !onlyActive || AfIsActive(txn, object); };
    for (const AggregateMember& member : aggregateMembers.scan(txn, rc, std::uint32_t{0}, id)) {
        isAlone = false;
        has = !isWanted(member.file);
        if (const BfRc failed = has ? bfOk : hasFile(txn, member.file, isPool, has)) return failed;
        if (!has) return bfOk;
    }
    if (isAlone) has = !isWanted(id);
    return bfTableRc(HERE, rc, DIAG_TB_FETCH, aggregateMembers);
}

BfRc bfHasCopy(tmTxnDesc* txn, std::uint64_t id, std::int32_t pool, bool& has)
{
    const bool onlyActive = poolTypeOf(pool) == PoolType::activeData;
    return hasCopy(
        txn, id, [pool](std::int32_t one) { return one == pool; }, onlyActive, has);
}

BfRc bfIsCopied(tmTxnDesc* txn, std::uint64_t id, bool& is)
{
    return hasCopy(
        txn, id, [](std::int32_t pool) { return poolTypeOf(pool) == PoolType::copy; }, false, is);
}
