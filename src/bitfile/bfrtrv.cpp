// Reading objects. When a copy fails, the next one continues at the first byte that was not delivered.
#include "bitfile/bf_private.h"
#include "bitfile/bfinventory.h"
#include "messages/bitfile.h"
#include "messages/storage.h"
#include "output/oncepersession.h"

namespace
{
struct OpenCopy {
    OpenCopy(TmTxnDesc* txn, BfCopy from) : copy(std::move(from)), reader(txn, {0, copy.id}, copy.stored) {}
    const BfCopy copy;
    SsReader reader;
    bool isNoted = false; // dfQueueLastRtrv was called
};
} // namespace
struct BfReads {
    TmTxn txn{HERE};
    std::unique_ptr<OpenCopy> open{};
};

BfSession::BfSession() : state(std::make_unique<State>()) {}
BfSession::~BfSession() = default;
void BfSession::cancel() { state->isCancelled = true; }
void bfEndRtrv(BfSession& session) { session.state->reads.reset(); }

// ---- Delivery to the caller ----------------------------------------------------------------------------------------

namespace
{
struct Delivery {
    const BfRange& range;
    const BfSink& sink;
    const std::atomic<bool>& isCancelled;
    bool hasBegun = false;
    std::uint64_t done = 0; // bytes delivered

    // Delivers the rest of the range. The object has `size` bytes in this copy, from `start` on.
    BfRc take(TmTxnDesc* txn, OpenCopy& open, std::uint64_t start, std::uint64_t size)
    {
        if (range.offset >= size) return size ? bfBeyondEnd : bfDamaged;
        if (range.length > size - range.offset) return bfPastEnd;
        const std::uint64_t wanted = range.length ? range.length : size - range.offset;
        if (done == wanted) return bfOk;
        if (!std::exchange(hasBegun, true) && sink.begin && sink.begin(wanted)) return bfSinkFailed;
        start += range.offset;
        if (sink.fetch) {
            const BfPlace place{txn, open.copy.id, open.copy.stored, start + done, wanted - done};
            if (const std::optional<BfRc> rc = sink.fetch(place, done)) return *rc;
        }
        return read(open.reader, start, wanted);
    }
    BfRc read(SsReader& reader, std::uint64_t start, std::uint64_t end)
    {
        const SsRc rc = reader.read(start + done, end - done, [this](std::span<const std::byte> piece) {
            if (isCancelled) return -1;
            done += piece.size();
            return sink.take(piece);
        });
        return rc == ssSinkFailed && isCancelled ? bfCancelled : bfStorageRc(rc);
    }
};
} // namespace

// ---- Damage --------------------------------------------------------------------------------------------------------

static bool isThere(TmTxnDesc* txn, const BfCopy& copy, bool& isMarked)
{
    std::vector<BfCopy> copies;
    if (bfFindCommitted(txn, copy.id, copies) != bfOk) return false;
    for (const BfCopy& other : copies)
        if (other.cluster.pool == copy.cluster.pool && other.stored.segments == copy.stored.segments) {
            isMarked = other.isDamaged;
            return true;
        }
    return false;
}

static bool isThere(const BfCopy& copy)
{
    TmTxn txn(HERE);
    bool isMarked = false;
    return isThere(txn, copy, isMarked);
}

bool bfMeansDamage(BfRc rc) { return rc == bfDamaged || rc == bfReadFailed || rc == bfMoved; }

bool bfMarkDamaged(const BfCopy& copy)
{
    TmTxn txn(HERE);
    bool isMarked = false;
    if (!isThere(txn, copy, isMarked)) return false;
    if (isMarked) return true;
    const BfRc rc = bfLayerOf(copy.cluster.strategy)->setDamaged(txn, copy, true);
    if (rc || txn.end() != tmOk) outDiagf(HERE, "Error %d marking damaged file.", rc);
    return true;
}

static void tellVolume(TmTxnDesc* txn, const OpenCopy& open)
{
    const std::vector<SsSegment>& segments = open.copy.stored.segments;
    VolumeName volume{open.reader.lastVolume()};
    const bool isAlone = std::all_of(segments.begin(), segments.end(), [&segments](const SsSegment& one) {
        return one.volume == segments.front().volume;
    });
    if (!volume.id && isAlone && !segments.empty()) volume.id = segments.front().volume;
    if (volumeNames.fetch(txn, volume) == tbOk) outMsgf(BF_VOLUME_DAMAGED_BITFILE, volume.name);
}

void bfTellDamaged(TmTxnDesc* txn, std::int32_t pool, const BfObjectNames& names)
{
    outMsgf(BF_BITFILE_DATA_INTEGRITY_ERROR, ssPoolName(txn, pool), names.node, names.filespace, names.object,
            names.kind);
}

static void reportDamaged(const OpenCopy& open, std::uint64_t id)
{
    TmTxn txn(HERE);
    BfObjectNames names;
    if (bfInventory().describe(txn, id, names) != bfOk || !bfMarkDamaged(open.copy)) return;
    bfTellDamaged(txn, open.copy.cluster.pool, names);
    tellVolume(txn, open);
}

static bool canAnotherHelp(BfRc rc)
{
    return rc == bfNotFound || rc == bfMoved || rc == bfUnavailable || rc == bfDamaged || rc == bfReadFailed;
}

// ---- One object ----------------------------------------------------------------------------------------------------

// Reads an object from the open copy. bfMoved: the copy was moved or deleted meanwhile.
static BfRc readFrom(BfReads& reads, std::uint64_t id, const AggregatedFile& place, Delivery& delivery)
{
    const BfCopy& copy = reads.open->copy;
    const bool isAlone = place.length == 0;
    const std::uint64_t size = isAlone ? ssStoredToDataSize(copy.stored) : place.length;
    const auto take = [&] { return delivery.take(reads.txn, *reads.open, place.offset, size); };
    BfRc rc = take();
    if (rc == bfMoved && isThere(copy)) rc = take(); // the move was undone
    if (bfMeansDamage(rc)) {
        const bool isHere = isThere(copy);
        if (!isHere) rc = bfMoved;
        if (isHere && rc == bfMoved) rc = bfDamaged;
        if (isHere && !copy.isDamaged) reportDamaged(*reads.open, id);
    }
    if (rc) reads.open.reset();
    return rc;
}

// Whether clients, exports and backup sets may read from the pool. What moves, copies or checks its data always may.
static bool isOpenToClients(TmTxnDesc* txn, std::int32_t id)
{
    StoragePool pool;
    if (ssFindPool(txn, id, pool) != ssOk || pool.access != VolumeAccess::unavailable) return true;
    if (outIsFirstReport("pool " + pool.name)) outMsgf(SS_RTRV_DENIED_UNAV, pool.name);
    return false;
}

// Reads an object from the copy that is open, and then from all others until one has delivered the rest.
static BfRc readAt(BfReads& reads, std::uint64_t id, const std::vector<AggregatedFile>& places, Delivery& delivery)
{
    for (const AggregatedFile& place : places) {
        if (!reads.open || reads.open->copy.id != place.aggregate) continue;
        const BfRc rc = readFrom(reads, id, place, delivery);
        if (!canAnotherHelp(rc)) return rc;
    }
    BfRc result = bfNotFound;
    std::vector<BfCandidate> candidates;
    if (const BfRc rc = bfFindCandidates(reads.txn, places, candidates)) return rc;
    for (BfCandidate& one : candidates) {
        BfRc rc = bfUnavailable;
        if (isOpenToClients(reads.txn, one.copy.cluster.pool)) {
            reads.open = std::make_unique<OpenCopy>(reads.txn, std::move(one.copy));
            rc = readFrom(reads, id, one.place, delivery);
        }
        if (!canAnotherHelp(rc)) return rc;
        if (rc != bfNotFound && result != bfMoved) result = rc;
    }
    return result;
}

// Finds the aggregates that have the object. bfNotFound: there are none; `places` has the object's own bitfile.
static BfRc findPlaces(BfReads& reads, std::uint64_t id, std::vector<AggregatedFile>& places)
{
    const BfRc rc = bfGetSubBitfileInfo(reads.txn, id, LockMode::shared, places);
    if (!rc) // leaves out aggregates in which the object's data is lost
        std::erase_if(places, [](const AggregatedFile& place) { return place.length == 0; });
    return rc;
}

// Reads an object that is in no aggregate, from its `own` bitfile. bfMoved: it has got into one meanwhile.
static BfRc readAlone(BfReads& reads, std::uint64_t id, const std::vector<AggregatedFile>& own, Delivery& delivery)
{
    std::vector<AggregatedFile> later;
    const BfRc rc = bfCheckAlone(reads.txn, id);
    if (!rc) return readAt(reads, id, own, delivery);
    return rc == bfNotFound && findPlaces(reads, id, later) == bfOk ? bfMoved : rc;
}

// Reads an object from all its copies. bfMoved: it has got into other aggregates meanwhile.
static BfRc read(BfReads& reads, std::uint64_t id, Delivery& delivery)
{
    std::vector<AggregatedFile> places, later;
    const BfRc missing = findPlaces(reads, id, places);
    if (missing) return missing == bfNotFound ? readAlone(reads, id, places, delivery) : missing;
    const BfRc rc = readAt(reads, id, places, delivery);
    const bool hasMoved = canAnotherHelp(rc) && findPlaces(reads, id, later) == bfOk && !bfAreSamePlaces(places, later);
    return hasMoved ? bfMoved : rc;
}

BfRc bfRtrv(BfSession& session, std::uint64_t id, const BfRange& range, const BfSink& sink)
{
    std::shared_ptr<BfReads>& reads = session.state->reads;
    if (!reads) reads = std::make_shared<BfReads>();
    if (!reads->txn) {
        reads.reset();
        return bfInternal;
    }
    Delivery delivery{range, sink, session.state->isCancelled};
    BfRc rc;
    bool goesOn = true; // a failed copy may have the data behind its damaged part, so all copies are tried again
    while (goesOn) {
        const std::uint64_t before = delivery.done;
        rc = read(*reads, id, delivery);
        const bool hasHelped = canAnotherHelp(rc) && delivery.done > before;
        goesOn = (rc == bfMoved || hasHelped) && !session.state->isCancelled;
    }
    if (rc)
        bfEndRtrv(session);
    else if (reads->open->copy.cluster.strategy == Strategy::disk && !std::exchange(reads->open->isNoted, true))
        dfQueueLastRtrv(reads->open->copy);
    return rc;
}

// ---- Places of objects ---------------------------------------------------------------------------------------------

// The copy that would be read first, and the object's place in it.
static BfRc findPlace(TmTxnDesc* txn, std::uint64_t id, AggregatedFile& place, BfCopy& copy)
{
    std::vector<AggregatedFile> places;
    std::vector<BfCandidate> candidates;
    const BfRc missing = bfGetSubBitfileInfo(txn, id, LockMode::shared, places);
    if (missing && missing != bfNotFound) return missing;
    if (const BfRc rc = bfFindCandidates(txn, places, candidates)) return rc;
    if (candidates.empty()) return bfNotFound;
    place = candidates.front().place;
    copy = std::move(candidates.front().copy);
    return bfOk;
}

BfRc bfGetRtrvOrder(TmTxnDesc* txn, std::uint64_t id, BfOrder& order)
{
    order = {};
    AggregatedFile place;
    BfCopy copy;
    if (const BfRc rc = findPlace(txn, id, place, copy)) return rc;
    if (copy.cluster.strategy == Strategy::disk) {
        order = {0, copy.id, place.offset};
        return bfOk;
    }
    if (copy.stored.segments.empty()) return bfOk;
    const SsSegment& first = copy.stored.segments.front();
    order = {first.volume, (std::uint64_t{first.start} << 32) + first.offset, place.offset};
    return bfOk;
}

BfRc bfGetPhysicalBitfile(TmTxnDesc* txn, std::uint64_t id, std::uint64_t& physical)
{
    AggregatedFile place;
    BfCopy copy;
    const BfRc rc = findPlace(txn, id, place, copy);
    physical = rc ? id : copy.id;
    return rc == bfNotFound ? bfOk : rc;
}
