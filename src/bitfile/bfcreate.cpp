// Storing. The data goes straight from its source into the storage's frames. An aggregate is a bitfile to which the
// next objects are added as long as they belong to the same cluster and it has not grown too large.
#include "bitfile/bf_private.h"

static constexpr std::uint64_t largestAggregate = 50 << 20;

// ---- The open bitfile ----------------------------------------------------------------------------------------------

BfRc BfCloseOpenAggr(BfTxn& part)
{
    if (!part.open.store) return bfOk;
    BfTxn::Open open = std::exchange(part.open, {});
    part.hasFailed = true; // until all is done
    BfCopy copy{open.id, open.cluster};
    if (const SsRc rc = open.store->close(copy.stored)) return bfStorageRc(rc);
    if (const BfRc rc = RemoveFailedCopyPools(part.txn, open)) return rc;
    const Aggregate aggregate{0, open.id, open.size, open.size, static_cast<std::uint32_t>(open.files.size())};
    const Aggregate* const row = aggregate.files > 1 ? &aggregate : nullptr; // an object alone is none
    if (const BfRc rc = BfAddCopy(part, copy, row)) return rc;
    for (const SsCopied& copied : open.store->copies()) {
        if (copied.rc) continue;
        copy.cluster.strategy = Strategy::sequential;
        copy.cluster.pool = copied.pool;
        copy.stored.segments = copied.segments;
        if (const BfRc rc = BfAddCopy(part, copy, row)) return rc;
    }
    if (row)
        if (const BfRc rc = bfRecordAggregate(part.txn, aggregate, open.files)) return rc;
    part.hasFailed = false;
    return bfOk;
}

static BfRc openBitfile(BfSession& session, BfTxn& part, const BfNewObject& object)
{
    if (const BfRc rc = BfCloseOpenAggr(part)) return rc;
    if (const BfRc rc = bfLockId(part.txn, BfLock::bitfile, object.id, LockMode::exclusive)) return rc;
    BfTxn::Open open;
    open.id = object.id;
    open.takesMore = object.joinsOthers && object.size < largestAggregate;
    open.cluster.node = object.node;
    open.cluster.group = object.group;
    const BfPlaceWanted wanted{object.pool, 0, object.id, std::max(object.size, object.expectedSize)};
    if (const BfRc rc = BfOpenStore(part.txn, wanted, open.cluster, open.store)) return rc;
    open.copyPools = session.state->copyPools;
    if (const BfRc rc = OpenCopyPools(part.txn, object, open)) return rc;
    part.open = std::move(open);
    return bfOk;
}

static bool fits(const BfTxn::Open& open, const BfNewObject& object)
{
    return open.store && open.takesMore && object.joinsOthers && open.cluster.node == object.node &&
           open.cluster.group == object.group && open.isActive == !object.activePools.empty() &&
           open.size + object.size <= largestAggregate && open.store->expect(object.size) == ssOk;
}

// ---- The data ------------------------------------------------------------------------------------------------------

static BfRc receive(BfSession& session, BfTxn& part, const BfSource& source, std::uint64_t& length)
{
    SsStore& store = *part.open.store;
    for (;;) {
        if (session.state->isCancelled) return bfCancelled;
        const std::span<std::byte> room = store.room();
        std::size_t received = 0;
        if (source(room, received)) return session.state->isCancelled ? bfCancelled : bfSourceFailed;
        if (received > 0)
            if (const SsRc rc = store.take(received)) return bfStorageRc(rc);
        if (part.open.needsCopies && store.hasLostCopy()) return RemoveFailedCopyPools(part.txn, part.open);
        length += received;
        if (received < room.size()) return length ? bfOk : bfNoData;
    }
}

BfRc bfCreate(BfSession& session, tmTxnDesc* txn, const BfNewObject& object, const BfSource& source)
{
    BfTxn* const part = BfParticipate(txn);
    if (!part) return bfNoMemory;
    if (part->hasFailed) {
        outDiagf(HERE, "Bitfile creation prohibited - transaction failed.");
        return bfInternal;
    }
    if (!fits(part->open, object))
        if (const BfRc rc = openBitfile(session, *part, object)) return rc;
    BfTxn::Open& open = part->open;
    std::uint64_t length = 0;
    const BfRc rc = receive(session, *part, source, length);
    if (rc && (rc != bfNoData || open.files.empty())) { // an aggregate that got nothing is as it was
        part->hasFailed = true;
        part->open = {};
    }
    if (rc) return rc;
    open.files.push_back({0, object.id, open.id, open.size, length});
    open.size += length;
    return bfOk;
}

// ---- The end of what belongs together ------------------------------------------------------------------------------

// What a client sent together once, it will send again: large groups are expected to be of a middle size.
BfRc BfEndObject(BfSession&, tmTxnDesc* txn, std::uint64_t& expectedSize)
{
    static constexpr std::uint64_t large = 25 << 20, middle = 2 << 20;
    BfTxn* const part = BfParticipate(txn);
    if (!part) return bfNoMemory;
    const std::uint64_t size = part->open.size;
    if (part->open.files.size() < 2)
        expectedSize = 0;
    else if (size > expectedSize)
        expectedSize = size > large ? middle : size;
    return BfCloseOpenAggr(*part);
}
