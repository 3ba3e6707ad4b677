// Deletes objects. An object is removed from every aggregate that has it.
#include "bitfile/bf_private.h"

static BfRc eraseBitfile(BfTxn& part, std::uint64_t id, const Aggregate* aggregate)
{
    std::vector<BfCopy> copies;
    if (const BfRc rc = bfFindCopies(part.txn, id, copies)) return rc;
    for (const BfCopy& copy : copies)
        if (const BfRc rc = bfEraseCopy(part, copy, aggregate)) return rc;
    return copies.empty() ? bfNotFound : bfOk;
}

static BfRc eraseAggregate(BfTxn& part, std::uint64_t id)
{
    Aggregate row{id};
    if (const BfRc rc = bfFetch(part.txn, aggregates, row)) return rc;
    // Drops what this transaction has counted as deleted from the aggregate, because the aggregate
    // now goes as a whole.
    part.deletedFrom.erase(id);
    if (const BfRc rc = eraseBitfile(part, id, &row)) return rc;
    return bfRemove(part.txn, aggregates, row);
}

// Removes one file from both tables and then looks for any other member. If none is left, the
// aggregate is erased with all its copies. Otherwise the data stays, and only the usage is noted:
// a file of 200 bytes adds 1 file and 200 logical bytes.
static BfRc leaveAggregate(BfTxn& part, const AggregatedFile& place)
{
    if (const BfRc rc = bfRemove(part.txn, aggregatedFiles, place)) return rc;
    if (const BfRc rc = bfRemove(part.txn, aggregateMembers, {place.aggregate, place.file})) return rc;
    AggregateMember other;
    const TbRc rc = aggregateMembers.first(part.txn, other, place.aggregate);
    if (rc == tbNotFound) return eraseAggregate(part, place.aggregate);
    if (rc) return bfTableRc(HERE, rc);
    BfUsage& deleted = part.deletedFrom[place.aggregate];
    deleted.files++;
    deleted.logicalBytes += place.length;
    return bfOk;
}

static BfRc destroyAlone(BfTxn& part, std::uint64_t id)
{
    const BfRc rc = bfCheckAlone(part.txn, id);
    return rc ? rc : eraseBitfile(part, id, nullptr);
}

static BfRc destroy(BfTxn& part, std::uint64_t id)
{
    std::vector<AggregatedFile> places;
    const BfRc missing = bfGetSubBitfileInfo(part.txn, id, LockMode::exclusive, places);
    if (missing) return missing == bfNotFound ? destroyAlone(part, id) : missing;
    // The places were just read under an exclusive lock, so a missing row is an internal error. It
    // must not pass for an unknown object, and bfInternal is also what lets bfDestroy use force.
    for (const AggregatedFile& place : places)
        if (const BfRc rc = leaveAggregate(part, place)) return rc == bfNotFound ? bfInternal : rc;
    return bfOk;
}

// Asks every layer, since the tables cannot be relied on here. One layer that had the bitfile is
// enough for bfOk.
static BfRc eraseByForce(TmTxnDesc* txn, std::uint64_t id)
{
    BfRc result = bfNotFound;
    for (const BfLayer* const layer : bfLayers) {
        const BfRc rc = layer->eraseByForce(txn, id);
        if (rc && rc != bfNotFound) return rc;
        if (!rc) result = bfOk;
    }
    return result;
}

BfRc bfDestroy(TmTxnDesc* txn, std::uint64_t id, bool isForced)
{
    BfTxn* const part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    const BfRc rc = destroy(*part, id);
    if (rc == bfInternal && isForced) return eraseByForce(txn, id);
    // An unknown object does not spoil the transaction, but any other failure may have left the
    // deletion half done.
    if (rc != bfOk && rc != bfNotFound) part->isIncomplete = true;
    return rc;
}
