// Adds, deletes and moves copies of bitfiles, and keeps the pools' usage.
#include "bitfile/bfcopy.h"

#include <atomic>
#include <cstring>
#include <deque>

#include "bitfile/bf_private.h"
#include "bitfile/bfinventory.h"
#include "bitfile/bfreadable.h"
#include "bitfile/bfreclaim.h"
#include "bitfile/bfremote.h"
#include "device/pvrclass.h"
#include "messages/bitfile.h"
#include "output/oncepersession.h"
#include "process/process.h"
#include "session/assignid.h"
#include "storage/ssformat.h"

// ---- Usage by copies -----------------------------------------------------------------------------------------------

BfUsage bfUsageOf(std::uint64_t bytes, const Aggregate* aggregate)
{
    // A bitfile without an aggregate row is one file, and its logical size is its stored size.
    if (!aggregate) return {1, bytes, bytes};
    const std::uint64_t whole = std::max(bytes, aggregate->size); // a damaged copy may have lost segments
    // The space of deleted files is not logical data. For an aggregate of 100 bytes with 70 in
    // use, a copy that stores 100 counts 100 - 30 = 70. A damaged copy that stores only 20 also
    // counts 70; without the maximum the unsigned subtraction would wrap around.
    return {aggregate->files, bytes, whole - (aggregate->size - aggregate->logicalSize)};
}

void bfAdd(BfUsage& sum, const BfUsage& more)
{
    sum.files += more.files;
    sum.bytes += more.bytes;
    sum.logicalBytes += more.logicalBytes;
}

// Writes the copy's rows through the layer of its strategy, then notes the added usage per cluster
// in the transaction's part. The dead part of a new copy starts at 0 and is raised to that of the
// aggregate.
BfRc bfAddCopy(BfTxn& part, const BfCopy& copy, const Aggregate* aggregate)
{
    const BfLayer* const layer = bfLayerOf(copy.cluster.strategy);
    // An unknown strategy ends here with bfInternal, so `layer` is not null below.
    if (const BfRc rc = layer ? layer->add(part.txn, copy) : bfInternal) return rc;
    bfAdd(part.clusters[copy.cluster].more, bfUsageOf(copy.takes(), aggregate));
    return aggregate ? layer->changeDeadPart(part.txn, copy, 0, bfDeadPart(*aggregate)) : bfOk;
}

// Undoes the steps of bfAddCopy(): the dead part returns to 0 before the rows are erased. With
// `keepsData` the caller passes the stored data on to another copy, as separateUnreadFiles() does.
BfRc bfEraseCopy(BfTxn& part, const BfCopy& copy, const Aggregate* aggregate, bool keepsData)
{
    const BfLayer& layer = *bfLayerOf(copy.cluster.strategy);
    if (aggregate)
        if (const BfRc rc = layer.changeDeadPart(part.txn, copy, bfDeadPart(*aggregate), 0)) return rc;
    // bfNotFound tells finish() that nothing was changed, which would be false here, since the
    // dead part may already be altered.
    if (const BfRc rc = layer.erase(part.txn, copy, keepsData)) return rc == bfNotFound ? bfInternal : rc;
    // The usage of a cached copy was already subtracted when change() turned it into one;
    // subtracting it again would count it twice.
    if (!copy.isCached) bfAdd(part.clusters[copy.cluster].less, bfUsageOf(copy.takes(), aggregate));
    return bfOk;
}

// ---- Copies in other pools -----------------------------------------------------------------------------------------

static bool hasGoodCopy(const std::vector<BfCopy>& copies, const BfIsAsked& isAsked)
{
    return std::any_of(copies.begin(), copies.end(),
                       [&](const BfCopy& copy) { return isAsked(copy) && !copy.isDamaged; });
}

// Whether an undamaged copy that `isAsked` accepts has the file.
static BfRc hasFile(TmTxnDesc* txn, std::uint64_t file, const BfIsAsked& isAsked, bool& has)
{
    TbRc rc;
    std::vector<BfCopy> copies;
    has = false;
    for (const AggregatedFile& place : aggregatedFiles.scan(txn, rc, file)) {
        // A place of length 0 has lost its data, so no copy of that aggregate can supply the file.
        if (place.length == 0) continue;
        if (const BfRc failed = bfFindCopies(txn, place.aggregate, copies)) return failed;
        has = hasGoodCopy(copies, isAsked);
        if (has) return bfOk;
    }
    return bfTableRc(HERE, rc);
}

// Asks first for one accepted copy of the whole bitfile. Failing that, each wanted file of the
// aggregate needs an accepted copy in some aggregate, so several bitfiles together can cover this
// one. `onlyActive` leaves out inactive versions, and `skipsLost` leaves out files whose data is
// lost in this aggregate.
static BfRc hasCopy(TmTxnDesc* txn, std::uint64_t id, const BfIsAsked& isAsked, bool onlyActive, bool& has,
                    bool skipsLost = false)
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    has = hasGoodCopy(copies, isAsked);
    if (has) return bfOk;
    TbRc rc;
    bool isAlone = true;
    const auto isWanted = [=](std::uint64_t object) {
        AggregatedFile place{object, id};
        if (skipsLost && aggregatedFiles.fetch(txn, place) == tbOk && !place.length) return false;
        return !onlyActive || afIsActive(txn, object);
    };
    for (const AggregateMember& member : aggregateMembers.scan(txn, rc, id)) {
        isAlone = false;
        if (!isWanted(member.file)) continue;
        if (const BfRc failed = hasFile(txn, member.file, isAsked, has)) return failed;
        // One wanted file without a copy settles the answer, and `has` is already false.
        if (!has) return bfOk;
    }
    // An aggregate that gets here has no uncovered wanted file, even if its files were all
    // skipped. A bitfile without members has no accepted copy, so it passes only if it is not
    // wanted itself, such as an inactive version while only active ones count.
    has = !isAlone || !isWanted(id);
    return bfTableRc(HERE, rc);
}

BfRc bfHasCopy(TmTxnDesc* txn, std::uint64_t id, std::int32_t pool, bool& has)
{
    SequentialBitfile own{id, pool}; // usually the copy has the same id
    DamagedCopy damaged{id, pool};
    // The short way needs a clear tbNotFound for the damage. A damaged copy, or an error in either
    // lookup, leads to the full search below.
    if (sequentialBitfiles.fetch(txn, own) == tbOk && damagedSequentialCopies.fetch(txn, damaged) == tbNotFound) {
        has = true;
        return bfOk;
    }
    const bool onlyActive = poolTypeOf(pool) == PoolType::activeData;
    // Files whose data is lost cannot be copied, so their absence from the pool must not make the
    // bitfile look uncopied.
    return hasCopy(
        txn, id, [pool](const BfCopy& copy) { return copy.cluster.pool == pool; }, onlyActive, has, true);
}

// Accepts a readable copy in a pool that does not delete copies by itself.
static BfIsAsked isLastingCopy(TmTxnDesc* txn)
{
    return [txn](const BfCopy& copy) {
        return !copy.isCached && poolTypeOf(copy.cluster.pool) != PoolType::activeData && bfCanReadCopy(txn, copy);
    };
}

BfRc bfHasLastingCopies(TmTxnDesc* txn, std::uint64_t id, bool& is)
{
    return hasCopy(txn, id, isLastingCopy(txn), false, is);
}

static bool isInCopyPool(const BfCopy& copy) { return poolTypeOf(copy.cluster.pool) == PoolType::copy; }

BfRc bfIsCopied(TmTxnDesc* txn, std::uint64_t id, bool& is) { return hasCopy(txn, id, isInCopyPool, false, is); }

BfRc bfIsFileCopied(TmTxnDesc* txn, std::uint64_t file, bool& is) { return hasFile(txn, file, isInCopyPool, is); }

// ---- Moving --------------------------------------------------------------------------------------------------------

namespace
{
struct BfPart { // a copy from which data is read
    BfCopy copy{};
    std::vector<BfRange> ranges{}; // none: the whole copy
};
// One bitfile on its way from copy() to finish(). The find functions fill in the source and the
// wanted files, prepare() the target's identity, and the transfer the place of the new data.
// takeOver() then compares this with the tables, which may have changed in between.
struct Made {
    BfCopy from{}, to{};
    std::vector<BfPart> parts{};          // the sources
    std::vector<AggregatedFile> files{};  // the files of a rebuilt aggregate, with their places in the old one
    bool isUnwanted = false;              // no file remains to be written
    std::vector<AggregatedFile> unread{}; // files of the old aggregate that cannot be read from any copy
    std::set<std::uint64_t> staying{};    // files that stay in the old aggregate: unread, or already in the target pool
    std::size_t copies = 0;               // number of copies of the old bitfile
    bool hasCached = false;
    // An unwanted aggregate counts as rebuilt, with nothing as its result. Otherwise an empty list
    // means that the bitfile is copied unchanged and keeps its id.
    bool isRebuilt() const { return isUnwanted || !files.empty(); }
    std::uint64_t size() const // of the new bitfile
    {
        std::uint64_t sum = 0;
        for (const AggregatedFile& file : files) sum += file.length;
        return files.empty() ? from.stored.bytes : sum;
    }
};
} // namespace

// What a mover keeps between its calls. copy() runs make(), which finds a source and writes the
// data; if the source is damaged, makeOfReadable() gathers the files one by one from other copies.
// Up to then the rows of the old bitfile are untouched. finish() calls takeOver() for each element
// of `made`, and there the tables change.
struct BfMover::State {
    BfSession& session;
    TmTxnDesc* const txn;
    // Can be null; BfMover::copy() then refuses with bfNoMemory.
    BfTxn* const part;
    const BfMoveOrder order;
    const std::string pool;        // the name of the target pool
    std::deque<Made> made{};       // a deque, since closeLater() writes to its elements until the end
    BfUnreadable unreadable{};     // copies that could not be read during a restore
    std::set<std::int32_t> full{}; // pools that ran out of space
    std::int32_t apart = 0;        // the source pool whose volume got no drive beside the target's; 0: none
    // Set when the output cannot be continued after a failure; canGoOn() passes it to the caller.
    bool isBroken = false;
    const bool isRemote; // the data is on tapes of file servers
    std::vector<BfUnread> unread{};

    BfRc find(std::uint64_t id, Made& one) const;
    BfRc findGood(std::uint64_t id, Made& one) const;
    BfRc findLocked(std::uint64_t id, Made& one) const;
    BfRc findLost(std::uint64_t id, Made& one) const;
    BfRc dropInactive(std::vector<AggregatedFile>& files) const;
    BfRc chooseFiles(Made& one) const;
    // Also true if the source is not a primary pool. Then files may be left behind in the old
    // aggregate, and takeOver() does not split it.
    bool mayStay() const { return order.oldCopy == BfOldCopy::stays || poolTypeOf(order.from) != PoolType::primary; }
    BfRc listFiles(Made& one, std::vector<AggregatedFile>& files) const;
    BfRc findReadable(Made& one) const;
    BfRc isReplaced(std::uint64_t id, bool& is) const;
    bool maySplit(const Made& one, BfRc why) const;
    BfRc prepare(Made& one) const;
    BfRc findMissingFiles(const Made& one, std::vector<AggregatedFile>& behind) const;
    BfRc copy(std::uint64_t id);
    BfRc make(std::uint64_t id, Made& one);
    BfRc makeOfReadable(Made& one);
    BfRc write(Made& one);
    BfRc transfer(Made& one, SsStore& store);
    BfRc transferRemote(Made& one);
    BfRc takeOver(const Made& one, BfMoved& moved) const;
    BfRc change(const Made& one, const std::vector<BfCopy>& copies, const Aggregate* aggregate,
                const std::vector<AggregatedFile>& behind) const;
    BfRc replaceAggregate(const Made& one, const Aggregate& old, const std::vector<AggregatedFile>& behind,
                          bool isLast) const;
    BfRc removeMissingFiles(const std::vector<AggregatedFile>& behind, std::vector<AggregatedFile>& leaving) const;
    BfRc separateUnreadFiles(const Made& one, const BfCopy& old, const Aggregate& aggregate, bool isElsewhere,
                             std::uint64_t& bitfile) const;
    BfRc giveBack(const BfCopy& copy) const;
};

// Null until bfSetCopyRemote() is called; transferRemote() answers bfUnavailable until then.
static std::atomic<BfCopyRemote> copyRemote{nullptr};

void bfSetCopyRemote(BfCopyRemote copy) { copyRemote = copy; }

static bool isOfFilers(TmTxnDesc* txn, const std::string& pool)
{
    StoragePool row{pool};
    return ssFindPool(txn, row) == ssOk && !ssIsNative(row);
}

// Decides whether aggregates are rebuilt: always if they are in a shredding pool.
static BfMoveOrder allowed(TmTxnDesc* txn, BfMoveOrder order)
{
    std::uint32_t times = 0;
    // If the shred count cannot be read, the pool is treated as a shredding pool. For such a pool
    // bfMayRebuild() has no say, so that the space of deleted files is not carried along.
    order.rebuilds = (order.rebuilds && bfMayRebuild(txn)) || dfGetShredCount(txn, order.from, times) != bfOk || times;
    return order;
}

BfMover::BfMover(BfSession& session, TmTxnDesc* txn, const BfMoveOrder& order)
    : state(new State{.session = session,
                      .txn = txn,
                      .part = bfParticipate(txn),
                      .order = allowed(txn, order),
                      .pool = ssPoolName(txn, order.to),
                      .isRemote = isOfFilers(txn, ssPoolName(txn, order.to))})
{
}
// Defined here, where State is a complete type.
BfMover::~BfMover() = default;

bool BfMover::canGoOn() const { return !state->isBroken; }

// Looks for a place of the file in another aggregate, where its data is not lost. It reads only
// the table of places and does not check whether the copies there are damaged.
static BfRc liesElsewhere(TmTxnDesc* txn, const AggregatedFile& file, bool& does)
{
    TbRc rc;
    does = false;
    for (const AggregatedFile& place : aggregatedFiles.scan(txn, rc, file.file))
        does = does || (place.length && place.aggregate != file.aggregate);
    return bfTableRc(HERE, rc);
}

// Removes inactive versions from the list. An active-data pool keeps inactive versions that no other pool has.
BfRc BfMover::State::dropInactive(std::vector<AggregatedFile>& files) const
{
    std::vector<AggregatedFile> wanted;
    for (const AggregatedFile& file : files) {
        bool isSpare = !afIsActive(txn, file.file);
        // hasFile() overwrites `isSpare`, so an inactive version leaves the list only if a
        // lasting, readable copy has it.
        if (isSpare)
            if (const BfRc rc = hasFile(txn, file.file, isLastingCopy(txn), isSpare)) return rc;
        if (!isSpare) wanted.push_back(file);
    }
    files = std::move(wanted);
    return bfOk;
}

// Lists the files that a rebuilt aggregate gets. The list is empty if the aggregate is copied unchanged.
BfRc BfMover::State::chooseFiles(Made& one) const
{
    const bool isForActive = poolTypeOf(order.to) == PoolType::activeData;
    Aggregate row{one.from.id};
    if (!order.rebuilds && !isForActive) return bfOk;
    if (const BfRc missing = bfFetch(txn, aggregates, row)) return missing == bfNotFound ? bfOk : missing;
    const bool hasDeletedFiles = row.size > row.logicalSize;
    if (!isForActive && !hasDeletedFiles) return bfOk;
    if (const BfRc failed = bfReadAggregate(txn, row.id, one.files)) return failed;
    const std::size_t all = one.files.size();
    if (isForActive)
        if (const BfRc failed = dropInactive(one.files)) return failed;
    // This must be noted before the next line, which can empty the list for the opposite reason:
    // nothing was dropped and there are no gaps, so the aggregate is copied whole.
    one.isUnwanted = one.files.empty();
    if (one.files.size() == all && !hasDeletedFiles) one.files.clear();
    // The callers have put the source into parts[0] before. The ranges follow the order of the
    // files, on which replaceAggregate() relies for the new offsets.
    for (const AggregatedFile& file : one.files) one.parts[0].ranges.push_back({file.offset, file.length});
    return bfOk;
}

static void noteCopies(const std::vector<BfCopy>& copies, const BfCopy& from, Made& one)
{
    one.from = from;
    one.copies = copies.size();
    one.hasCached = std::any_of(copies.begin(), copies.end(), [](const BfCopy& copy) { return copy.isCached; });
}

BfRc BfMover::State::findLocked(std::uint64_t id, Made& one) const
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    const BfCopy* const found = bfPrimaryIn(copies, order.from);
    if (!found) return bfNotFound;
    noteCopies(copies, *found, one);
    // The source is noted before this return, because after bfDamaged copy() goes on to
    // makeOfReadable(), which needs `from`, `copies` and `hasCached`.
    if (found->isDamaged) return bfDamaged;
    one.parts = {{*found}};
    return chooseFiles(one);
}

// Holds the lock only while it looks up the bitfile, not during the long transfer. takeOver()
// therefore compares the segments again under an exclusive lock.
BfRc BfMover::State::findGood(std::uint64_t id, Made& one) const
{
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, id, LockMode::shared, false)) return rc;
    const BfRc rc = findLocked(id, one);
    bfUnlockId(txn, LockType::bitfile, id);
    return rc;
}

// Used for a restore: the copy in the source pool must be lost, and the data comes from another
// whole copy. Sources in `unreadable` are passed to the search, so that a repeated attempt can use
// another one.
BfRc BfMover::State::findLost(std::uint64_t id, Made& one) const
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCommitted(txn, id, copies, false)) return rc;
    const BfCopy* const found = bfPrimaryIn(copies, order.from);
    if (!found || !bfIsLost(*found, *order.lost)) return bfNotFound;
    noteCopies(copies, *found, one);
    BfCopy& good = one.parts.emplace_back().copy;
    const BfRc rc = bfFindWhole(txn, id, *order.lost, unreadable, good);
    // No whole copy exists, but single files may still be readable. bfDamaged makes copy() try
    // them, whereas bfNotFound would mean that there is nothing to restore.
    return rc == bfNotFound ? bfDamaged : rc ? rc : chooseFiles(one);
}

BfRc BfMover::State::find(std::uint64_t id, Made& one) const
{
    const BfRc rc = order.lost ? findLost(id, one) : findGood(id, one);
    return rc ? rc : prepare(one);
}

BfRc BfMover::State::prepare(Made& one) const
{
    one.to = one.from;
    one.to.stored = {};
    one.to.isDamaged = false;
    // Only a rebuilt aggregate needs a new id, since its files get new places while other copies
    // may keep the old layout. An unchanged copy keeps the id.
    return !one.files.empty() && smAssignId(IdKind::object, one.to.id) ? bfInternal : bfOk;
}

// ---- File by file --------------------------------------------------------------------------------------------------

// The files that should be moved.
BfRc BfMover::State::listFiles(Made& one, std::vector<AggregatedFile>& files) const
{
    const std::uint64_t id = one.from.id;
    if (const BfRc rc = bfReadAggregate(txn, id, files)) return rc;
    // A bitfile without an aggregate is listed as its own single file, with length 0.
    if (files.empty()) files = {{id, id}};
    if (poolTypeOf(order.to) == PoolType::activeData)
        if (const BfRc rc = dropInactive(files)) return rc;
    const auto isThere = [&](const BfCopy& copy) { return copy.cluster.pool == order.to && copy.id != id; };
    // Files that the target pool already has in another bitfile are not written a second time.
    // They are noted as staying, so that findMissingFiles() does not take them for forgotten ones.
    for (auto file = files.begin(); mayStay() && !order.lost && file != files.end();) {
        bool has = false;
        if (const BfRc rc = hasFile(txn, file->file, isThere, has)) return rc;
        if (has) one.staying.insert(file->file);
        file = has ? files.erase(file) : std::next(file);
    }
    return bfOk;
}

// Whether a damaged copy can be deleted: all its files have other readable copies in primary or copy pools.
BfRc BfMover::State::isReplaced(std::uint64_t id, bool& is) const
{
    const auto isOther = [this, id, stays = isLastingCopy(txn)](const BfCopy& copy) {
        return (copy.id != id || copy.cluster.pool != order.from) && stays(copy);
    };
    return hasCopy(txn, id, isOther, false, is);
}

// Finds for each file of a damaged bitfile a copy from which it can be read.
BfRc BfMover::State::findReadable(Made& one) const
{
    std::vector<AggregatedFile> files;
    if (const BfRc rc = listFiles(one, files)) return rc;
    // Nothing is left to move, but the old copy is to go. That is allowed only if other lasting
    // copies have its files.
    if (files.empty() && order.oldCopy != BfOldCopy::stays) {
        const BfRc rc = isReplaced(one.from.id, one.isUnwanted);
        return rc || one.isUnwanted ? rc : bfDamaged;
    }
    // Normally the files come from the source pool or from cached copies. A restore also accepts
    // the sources named by the order, but no copy that lies on a lost volume.
    BfReadTest trial(session, txn, [this](const BfCopy& copy) {
        const bool isOwn = copy.cluster.pool == order.from || copy.isCached;
        return order.lost ? bfIsSource(copy, *order.lost) || (isOwn && !bfLiesOnLost(copy, *order.lost)) : isOwn;
    });
    BfRc answer = bfDamaged;
    const BfRc notAlone = bfCheckAlone(txn, one.from.id);
    const bool isAggregate = notAlone == bfNotFound;
    if (notAlone && !isAggregate) return notAlone;
    for (const AggregatedFile& file : files) {
        // Such a file keeps its entry in the new aggregate with length 0, and transfer() writes
        // nothing for it.
        if (!file.length && isAggregate) { // its data is lost
            one.files.push_back(file);
            continue;
        }
        BfCandidate good;
        const BfRc missing = trial.find(file.file, good);
        const BfRc rc = bfMeansDamage(missing) ? bfDamaged : missing;
        if (rc == bfCancelled || rc == bfLockConflict) return rc;
        if (rc == bfNotFound && !order.lost) return bfLockConflict;
        // An error other than damage is kept as the answer in case the readable files cannot go
        // alone, so the caller learns the real cause.
        if (rc && rc != bfDamaged && rc != bfNotFound) answer = rc;
        if (rc) {
            one.unread.push_back(file);
            one.staying.insert(file.file);
            continue;
        }
        // Neighbouring files from the same copy share a part and so one reader. Only the last part
        // is compared, because the data must be written in the order of the files: sources A, A,
        // B, A give the parts A, B, A.
        const bool isSame = !one.parts.empty() && one.parts.back().copy.id == good.copy.id &&
                            one.parts.back().copy.cluster.pool == good.copy.cluster.pool;
        if (!isSame) one.parts.push_back({std::move(good.copy)});
        if (file.length == 0) return bfOk; // no aggregate: the whole bitfile
        one.files.push_back(file);
        one.parts.back().ranges.push_back({good.place.offset, good.place.length});
    }
    const bool canGo = one.staying.empty() || maySplit(one, answer);
    return canGo && !one.files.empty() ? bfOk : answer;
}

// Whether the readable files can be moved without the unreadable ones.
bool BfMover::State::maySplit(const Made& one, BfRc why) const
{
    // If the old copy stays, it still holds the files left behind. A restore does not accept such
    // a partial result here.
    if (mayStay()) return !order.lost;
    const bool isGone = order.lost && bfLiesOnLost(one.from, *order.lost);
    // Here the old aggregate would have to be split, which a cached copy rules out. If the files
    // were unreadable for a reason other than damage, the split also needs the source to be the
    // sole copy or to lie on a lost volume.
    return !one.hasCached && (why == bfDamaged || one.copies == 1 || isGone);
}

// ---- Writing -------------------------------------------------------------------------------------------------------

BfRc BfMover::State::transfer(Made& one, SsStore& store)
{
    // Errors of reading and of writing are kept apart: after a failed read the store can still be
    // used, after a failed write it cannot.
    SsRc failed = ssOk, unwritten = ssOk;
    const BfCopy* source = nullptr;
    // Receives the data from the reader and returns -1 to stop it. Data that exceeds the free room
    // is divided: 300 bytes with room for 256 go in as 256 and 44. Cancellation is checked before
    // each piece.
    const auto take = [&](std::span<const std::byte> data) {
        while (!data.empty() && !unwritten) {
            if (session.state->isCancelled) return -1;
            const std::span<std::byte> room = store.room();
            const std::size_t count = std::min(room.size(), data.size());
            std::memcpy(room.data(), data.data(), count);
            unwritten = store.take(count);
            data = data.subspan(count);
        }
        return unwritten ? -1 : 0;
    };
    for (auto part = one.parts.begin(); !failed && part != one.parts.end(); ++part) {
        source = &part->copy;
        SsReader reader(txn, {0, source->id}, source->stored);
        if (part->ranges.empty()) failed = reader.read(0, 0, take);
        for (const BfRange& range : part->ranges) // length 0: the file's data is lost
            if (!failed && range.length) failed = reader.read(range.offset, range.length, take);
    }
    // closeLater() can still write to `stored` after this call, so the place must not be used
    // before finish() has ended the stores.
    if (!failed) unwritten = order.endsEach ? store.close(one.to.stored) : store.closeLater(one.to.stored);
    isBroken = unwritten || failed == ssSinkFailed;
    if (isBroken) return unwritten ? bfStorageRc(unwritten) : bfCancelled;
    if (!failed) return bfOk;
    // Reading failed, so the part already written is dropped and the store can take the next
    // bitfile.
    if (const SsRc rc = store.drop(txn)) {
        isBroken = true;
        return bfStorageRc(rc);
    }
    if (failed == ssSegmentMoved) return bfLockConflict; // the caller finds it in its new place
    // The new entry makes copy() repeat the search without this source.
    if (order.lost) unreadable.insert({source->cluster.pool, source->id});
    return bfMeansDamage(bfStorageRc(failed)) ? bfDamaged : bfStorageRc(failed);
}

// Transfers a bitfile. When a restore finds a copy unreadable, the transfer is repeated with the next copy.
BfRc BfMover::State::copy(std::uint64_t id)
{
    Made& one = made.emplace_back();
    std::size_t known;
    BfRc rc;
    do {
        // A repeat needs a new entry in `unreadable`, so the loop ends when no further source has
        // failed. Each round starts with an empty Made.
        known = unreadable.size();
        one = {};
        rc = make(id, one);
    } while (rc && !isBroken && unreadable.size() > known);
    if (rc == bfDamaged && !isBroken && !isRemote) rc = makeOfReadable(one);
    if (rc == bfDamaged) {
        // The chosen files have no data left, as their lengths add up to 0, so these are the ones
        // to report.
        if (one.unread.empty() && !one.size()) one.unread = one.files;
        // No single file is known to be the cause; the bitfile itself is reported, with its stored
        // size.
        if (one.unread.empty()) one.unread = {{id, id}};
        for (const AggregatedFile& file : one.unread)
            unread.push_back({file.file, id, file.length ? file.length : one.from.stored.bytes});
    }
    if (rc == bfNoDrive && apart) outTextLogf(procListener(), BF_ONE_MOUNT_POINT, ssPoolName(txn, apart), pool);
    // Only finished transfers remain for finish(). An unwanted aggregate also stays, since its old
    // copy has yet to be deleted.
    if (rc) made.pop_back();
    return rc;
}

BfRc BfMover::State::transferRemote(Made& one)
{
    const BfCopyRemote copy = copyRemote;
    // No store is opened for file server data, so the target's pool and strategy are set here.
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
    return isRemote ? transferRemote(one) : write(one);
}

BfRc BfMover::State::makeOfReadable(Made& one)
{
    // The first attempt may have left a source and a choice of files. `from`, `copies` and
    // `hasCached` must remain, because findReadable() and maySplit() use them.
    one.parts.clear();
    one.files.clear();
    if (const BfRc rc = findReadable(one)) return rc;
    if (const BfRc rc = prepare(one)) return rc;
    return one.isUnwanted ? bfOk : write(one);
}

static std::string libraryOf(TmTxnDesc* txn, std::int32_t id) // empty: the pool's volumes are files
{
    StoragePool pool;
    const DevClassPointer devClass = ssFindPool(txn, id, pool) == ssOk ? pvrFindDevClass(pool.classId) : nullptr;
    return devClass ? devClass->library : "";
}

BfRc BfMover::State::write(Made& one)
{
    // With no data to store, bfDamaged makes copy() report the files as unreadable.
    if (!one.size()) return bfDamaged;
    std::unique_ptr<SsStore> store;
    // Holds a pointer to `full`, so a pool that is added below is passed over by the next
    // bfOpenStore().
    const BfPlaceWanted wanted{pool, order.from, one.to.id, one.size(), one.from.id, 0, &full};
    for (;;) {
        BfRc rc = bfOpenStore(txn, wanted, one.to.cluster, store);
        isBroken = rc == bfWriteFailed;
        if (rc == bfNotWritable && full.empty() && outIsFirstReport("closed " + pool))
            outTextLogf(procListener(), BF_POOL_NOT_WRITABLE, pool);
        if (rc) return rc == bfNotWritable ? bfNoSpace : rc; // pools in `full` count as not writable
        rc = transfer(one, *store);
        const std::int32_t from = one.parts.back().copy.cluster.pool;
        // Source and target need drives of the same library. copy() names this pool in its
        // message.
        if (rc == bfNoDrive && libraryOf(txn, from) == libraryOf(txn, one.to.cluster.pool)) apart = from;
        // The next pool is tried only if the store can take back what it has written; otherwise
        // the mover stays broken.
        if (rc != bfNoSpace || !store->undo()) return rc;
        isBroken = false;
        full.insert(one.to.cluster.pool);
    }
}

BfRc BfMover::copy(std::uint64_t id)
{
    if (state->part) return state->copy(id);
    state->isBroken = true;
    return bfNoMemory;
}

// ---- Taking over ---------------------------------------------------------------------------------------------------

BfRc BfMover::State::giveBack(const BfCopy& copy) const { return bfStorageRc(ssGiveBack(txn, copy.stored.segments)); }

// Finds the old aggregate's files that the new one lacks. bfNotFound: the new one cannot replace the old one.
BfRc BfMover::State::findMissingFiles(const Made& one, std::vector<AggregatedFile>& behind) const
{
    std::vector<AggregatedFile> now;
    if (const BfRc rc = bfReadAggregate(txn, one.from.id, now)) return rc;
    // Nothing is written and some files stay. The old copy may go only if other lasting copies
    // have its files.
    if (one.isUnwanted && !one.staying.empty()) {
        bool isSpare = false;
        if (const BfRc rc = isReplaced(one.from.id, isSpare)) return rc;
        if (!isSpare) return bfNotFound;
    }
    // Compares the copied files with those the aggregate has now. If 1 and 2 were copied and it
    // now has 2 and 3, then 1 remains in `taken`, since it was removed meanwhile, and 3 is missed.
    // Either one makes the new aggregate unfit.
    std::set<std::uint64_t> taken;
    for (const AggregatedFile& file : one.files) taken.insert(file.file);
    std::vector<AggregatedFile> missed;
    for (const AggregatedFile& file : now) {
        if (taken.erase(file.file)) continue;
        behind.push_back(file);
        if (!one.staying.contains(file.file)) missed.push_back(file);
    }
    // Inactive versions that have a lasting copy elsewhere may be missing from an active-data
    // pool.
    if (poolTypeOf(order.to) == PoolType::activeData)
        if (const BfRc rc = dropInactive(missed)) return rc;
    return taken.empty() && missed.empty() ? bfOk : bfNotFound;
}

// Records the new aggregate in place of the old one.
BfRc BfMover::State::replaceAggregate(const Made& one, const Aggregate& old, const std::vector<AggregatedFile>& behind,
                                      bool isLast) const
{
    Aggregate row{one.to.id, 0, 0, static_cast<std::uint32_t>(one.files.size())};
    std::vector<AggregatedFile> files = one.files;
    // Packs the files without gaps: files of 10 bytes at offset 0 and 20 bytes at offset 30 get
    // the offsets 0 and 10, and the size becomes 30.
    for (AggregatedFile& file : files) {
        file.aggregate = row.id;
        file.offset = row.size;
        row.size += file.length;
    }
    row.logicalSize = row.size;
    if (!one.isUnwanted) {
        if (const BfRc rc = bfRecordAggregate(txn, row, files)) return rc;
        if (const BfRc rc = bfAddCopy(*part, one.to, &row)) return rc;
    }
    // Other copies still have the old layout, so the old aggregate must stay on record.
    if (!isLast) return bfOk;
    // one.files still has the places in the old aggregate, which are the ones to forget; `files`
    // held the new places until now.
    files = one.files;
    if (const BfRc rc = removeMissingFiles(behind, files)) return rc;
    // Deletions noted in this transaction for the old aggregate have no row left to apply to.
    part->deletedFrom.erase(old.id);
    return bfForgetAggregate(txn, old, files);
}

// Adds to `leaving` the files in `behind`, which other copies must still have.
BfRc BfMover::State::removeMissingFiles(const std::vector<AggregatedFile>& behind,
                                        std::vector<AggregatedFile>& leaving) const
{
    for (const AggregatedFile& file : behind) {
        bool isElsewhere = false;
        if (const BfRc rc = liesElsewhere(txn, file, isElsewhere)) return rc;
        // Forgetting the old aggregate would remove the last place of this file that has data.
        if (!isElsewhere) return bfAborted; // the caller can repeat the transaction
        leaving.push_back(file);
    }
    return bfOk;
}

BfRc BfMover::State::change(const Made& one, const std::vector<BfCopy>& copies, const Aggregate* aggregate,
                            const std::vector<AggregatedFile>& behind) const
{
    // Counts the copies that still need the old aggregate; at 0 replaceAggregate() forgets it.
    std::size_t left = copies.size();
    for (const BfCopy& copy : copies) {
        if (!one.staying.empty() && !one.isUnwanted) break; // the copies still have the files that stay
        const bool isOld = copy.cluster.pool == order.from && !copy.isCached;
        // The new copy replaces any other copy of the bitfile in the pool it was written to. A
        // cached copy of a rebuilt aggregate has the old layout and goes too.
        const bool isInTheWay =
            !isOld && (copy.cluster.pool == one.to.cluster.pool || (copy.isCached && one.isRebuilt()));
        // The old copy remains on disk as a cached one, which no longer counts in the pool's
        // usage. A rebuilt aggregate has a new id, so its old copy could not serve as its cache.
        if (isOld && order.oldCopy == BfOldCopy::isCached && !one.isRebuilt()) {
            if (const BfRc rc = dfKeepCached(txn, copy)) return rc;
            bfAdd(part->clusters[copy.cluster].less, bfUsageOf(copy.takes(), aggregate));
        } else if (isInTheWay || (isOld && order.oldCopy != BfOldCopy::stays)) {
            if (const BfRc rc = bfEraseCopy(*part, copy, aggregate)) return rc;
            left--;
        }
    }
    // The new copy is recorded after the deletions, because an unchanged one has the same id as a
    // copy that it replaces in the target pool.
    return one.isRebuilt() ? replaceAggregate(one, *aggregate, behind, left == 0) : bfAddCopy(*part, one.to, aggregate);
}

// Separates the unreadable files of the old aggregate from the files that were moved. If only this pool has the
// aggregate, the moved files are removed from it. Otherwise the unreadable files become an aggregate of their own.
BfRc BfMover::State::separateUnreadFiles(const Made& one, const BfCopy& old, const Aggregate& aggregate,
                                         bool isElsewhere, std::uint64_t& bitfile) const
{
    if (!isElsewhere) {
        for (const AggregatedFile& file : one.files) {
            if (const BfRc rc = bfRemove(txn, aggregatedFiles, file)) return rc;
            if (const BfRc rc = bfRemove(txn, aggregateMembers, {file.aggregate, file.file})) return rc;
            // Noted as a deletion: one file and its logical bytes go, but 0 stored bytes, since
            // the data stays in the old copy as dead space.
            bfAdd(part->deletedFrom[aggregate.id], {1, 0, file.length});
        }
        return bfOk;
    }
    BfCopy rest = old;
    // The data on the volume still carries the id under which it was written, and this is kept
    // through repeated splits: if 7 becomes 20 and then 31, `writtenAs` remains 7.
    rest.stored.writtenAs = old.stored.writtenAs.value_or(old.id);
    if (smAssignId(IdKind::object, rest.id)) return bfInternal;
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, rest.id, LockMode::exclusive, false)) return rc;
    bitfile = rest.id;
    // The data is not rewritten, so offsets and size stay and only the logical size shrinks.
    // Unreadable files of 10 and 15 bytes in an aggregate of 100 give size 100 and logical size
    // 25.
    Aggregate row{rest.id, aggregate.size, 0, static_cast<std::uint32_t>(one.unread.size())};
    std::vector<AggregatedFile> files = one.unread;
    for (AggregatedFile& file : files) {
        file.aggregate = row.id;
        row.logicalSize += file.length;
    }
    // The segments now belong to `rest`, so the old copy is erased without giving up its data.
    if (const BfRc rc = bfEraseCopy(*part, old, &aggregate, true)) return rc;
    if (const BfRc rc = bfRecordAggregate(txn, row, files)) return rc;
    if (const BfRc rc = bfAddCopy(*part, rest, &row)) return rc;
    return bfLayerOf(rest.cluster.strategy)->setDamaged(txn, rest, true);
}

// Records the new copy, and deletes the old one unless it stays. bfNotFound, bfLockConflict: nothing was changed.
BfRc BfMover::State::takeOver(const Made& one, BfMoved& moved) const
{
    const std::uint64_t id = one.from.id;
    if (const BfRc rc = bfLockId(txn, LockType::bitfile, id, LockMode::exclusive, false)) return rc;
    if (one.to.id != id)
        if (const BfRc rc = bfLockId(txn, LockType::bitfile, one.to.id, LockMode::exclusive, false)) return rc;
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(txn, id, copies)) return rc;
    const BfCopy* const old = bfPrimaryIn(copies, order.from);
    // The bitfile was not locked during the transfer. Other segments mean that it was moved or
    // rewritten since, so the new data may not replace it.
    if (!old || old->stored.segments != one.from.stored.segments) return bfNotFound;
    Aggregate row{id};
    const BfRc missing = bfFetch(txn, aggregates, row);
    if (missing && missing != bfNotFound) return missing;
    if (missing && one.isUnwanted) {
        bool isSpare = false;
        if (const BfRc rc = isReplaced(id, isSpare)) return rc;
        // A single bitfile that need not be written: its old copy is deleted if other lasting
        // copies exist, and otherwise it is left for the caller.
        return isSpare ? bfEraseCopy(*part, *old, nullptr) : bfNotFound;
    }
    std::vector<AggregatedFile> behind;
    const bool takesAll = !order.lost && poolTypeOf(order.to) != PoolType::activeData;
    const bool hasAll = takesAll && row.files == one.files.size(); // comparing counts is enough: files are never added
    // The old aggregate disappeared during the transfer. Past this line change() can rely on its
    // row for a rebuilt one.
    if (one.isRebuilt() && missing) return missing;
    if (one.isRebuilt() && !hasAll)
        if (const BfRc rc = findMissingFiles(one, behind)) return rc;

    std::uint64_t unreadIn = id;
    BfRc rc = change(one, copies, missing ? nullptr : &row, behind);
    // The old copy was to go but still holds unreadable files. With further copies of the old
    // aggregate these files move to a new bitfile, whose id is then reported in `unreadIn`.
    if (!rc && !one.unread.empty() && !mayStay()) rc = separateUnreadFiles(one, *old, row, copies.size() > 1, unreadIn);
    if (rc) return rc == bfNotFound || rc == bfLockConflict ? bfInternal : rc; // some rows have been changed
    for (const AggregatedFile& file : one.unread) moved.unread.push_back({file.file, unreadIn, file.length});
    moved.bitfiles++;
    moved.files += one.isRebuilt() ? one.files.size() : missing ? 1 : row.files;
    moved.bytes += one.to.takes();
    if (!one.isRebuilt()) return bfOk;
    moved.rebuilt++;
    moved.rebuiltFiles += one.files.size();
    moved.bytesBefore += one.from.takes();
    moved.bytesAfter += one.to.takes();
    return bfOk;
}

BfRc BfMover::finish(BfMoved& moved)
{
    // The stores must be complete before a new place is recorded, because closeLater() may have
    // left places open.
    if (const SsRc rc = ssFinishStores(state->txn)) return bfStorageRc(rc);
    ssBeginForce(state->txn);
    // Replaces what the caller had in the list; takeOver() then appends the unreadable files of
    // bitfiles that were moved in part.
    moved.unread = state->unread;
    for (const Made& one : state->made) {
        BfRc rc = state->takeOver(one, moved);
        // The bitfile changed during the transfer and its rows are untouched. Its id goes to the
        // caller, and the space of the useless new copy is given back; an unwanted one has written
        // nothing.
        if (rc == bfNotFound || rc == bfLockConflict) {
            moved.left.push_back(one.from.id);
            rc = one.isUnwanted ? bfOk : state->giveBack(one.to);
        }
        if (rc) return rc;
    }
    return bfOk;
}
