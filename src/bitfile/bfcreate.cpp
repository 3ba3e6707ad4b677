// Storing objects. An aggregate is a bitfile that takes further objects until it is large enough.
#include "bitfile/bf_private.h"
#include "bitfile/bfagent.h"
#include "device/pvrlanfree.h"
#include "storage/sequential/aslfstore.h"

static constexpr std::uint64_t largestAggregate = 50 << 20;

// ---- The open bitfile ----------------------------------------------------------------------------------------------

static BfRc closeData(TmTxnDesc* txn, BfTxn::Open& open, SsStored& stored)
{
    // An agent's bitfile ends here, without removeFailedCopyPools: openAtAgent opens one only in a
    // pool without copy pools.
    if (open.byAgent) return open.agent->close(*open.byAgent, open.size, stored);
    if (const SsRc rc = open.store->close(stored)) return bfStorageRc(rc);
    return removeFailedCopyPools(txn, open);
}

// Closes the open bitfile and records it: first its primary copy, then each copy made alongside in
// a copy pool, then the aggregate's files. The bitfile is moved out of `part` at the start, so
// `part.open` is empty after a failure too, and a second call returns bfOk at once.
BfRc bfCloseOpenAggr(BfTxn& part)
{
    if (!part.open) return bfOk;
    BfTxn::Open open = std::exchange(part.open, {});
    // Set before the first step that can fail and cleared only after the last, so that any early
    // return leaves it set. join then refuses further objects in this transaction.
    part.isIncomplete = true;
    BfCopy copy{open.id, open.cluster};
    if (const BfRc rc = closeData(part.txn, open, copy.stored)) return rc;
    const Aggregate aggregate{open.id, open.size, open.size, static_cast<std::uint32_t>(open.files.size())};
    // A bitfile with one file is no aggregate: it gets neither a row nor a list of files.
    const Aggregate* const row = aggregate.files > 1 ? &aggregate : nullptr;
    if (const BfRc rc = bfAddCopy(part, copy, row)) return rc;
    const std::span<const SsCopied> copies = open.store ? open.store->copies() : std::span<const SsCopied>();
    for (const SsCopied& copied : copies) {
        // A copy that failed is passed over and does not fail the closing.
        if (copied.rc) continue;
        // `copy` still describes the primary copy. Pool, strategy and segments are replaced for
        // each copy pool; the other values are shared by all copies.
        copy.cluster.strategy = Strategy::sequential;
        copy.cluster.pool = copied.pool;
        copy.stored.segments = copied.segments;
        if (const BfRc rc = bfAddCopy(part, copy, row)) return rc;
    }
    if (row)
        if (const BfRc rc = bfRecordAggregate(part.txn, aggregate, open.files)) return rc;
    part.isIncomplete = false;
    return bfOk;
}

// Closes the bitfile that is still open before it prepares the next one. The new bitfile takes the
// id of its first object, and that id is locked before anything is written under it.
static BfRc beginBitfile(BfTxn& part, const BfNewObject& object, BfTxn::Open& open)
{
    if (const BfRc rc = bfCloseOpenAggr(part)) return rc;
    open.id = object.id;
    open.pool = object.pool;
    // An object of exactly 52,428,800 bytes is not smaller than the limit, so its bitfile takes no
    // others.
    open.takesMore = object.joinsOthers && object.size < largestAggregate;
    open.cluster.node = object.node;
    open.cluster.group = object.group;
    open.isActive = !object.activePools.empty();
    return bfLockId(part.txn, LockType::bitfile, object.id, LockMode::exclusive);
}

// Builds the bitfile in a local variable and moves it into `part` only when the store and the copy
// pools are open. After a failure `part.open` is therefore empty, and fits cannot choose a
// half-opened bitfile.
static BfRc openBitfile(BfSession& session, BfTxn& part, const BfNewObject& object)
{
    BfTxn::Open open;
    bfEndRtrv(session); // frees the drive
    if (const BfRc rc = beginBitfile(part, object, open)) return rc;
    const std::uint64_t together = session.state->together;
    const BfPlaceWanted wanted{.pool = object.pool, .id = object.id, .size = object.size, .together = together};
    if (const BfRc rc = bfOpenStore(part.txn, wanted, open.cluster, open.store)) return rc;
    open.copyPools = session.state->copyPools;
    if (const BfRc rc = bfOpenCopyPools(part.txn, object, together, open)) return rc;
    part.open = std::move(open);
    return bfOk;
}

static bool hasRoom(const BfTxn::Open& open, std::uint64_t size)
{
    return (open.byAgent ? open.byAgent->expect(size) : open.store->expect(size)) == ssOk;
}

// Whether the object can be added to the open bitfile. `agent` is null when the server writes, so
// an object never joins a bitfile that another writer has open. With 40 MiB in the aggregate, an
// object of 10 MiB still fits, but one of 11 MiB starts a new bitfile. The test for an open
// bitfile must stay first and hasRoom behind it, because hasRoom uses the store.
static bool fits(const BfTxn::Open& open, const BfNewObject& object, const BfAgent* agent)
{
    return open && open.agent == agent && open.takesMore && object.joinsOthers && open.pool == object.pool &&
           open.cluster.node == object.node && open.cluster.group == object.group &&
           open.isActive == !object.activePools.empty() && open.size + object.size <= largestAggregate &&
           hasRoom(open, object.size);
}

// ---- The data ------------------------------------------------------------------------------------------------------

static BfRc receive(BfSession& session, BfTxn& part, const BfSource& source, std::uint64_t& length)
{
    SsStore& store = *part.open.store;
    for (;;) {
        if (session.state->isCancelled) return bfCancelled;
        const std::span<std::byte> room = store.room();
        std::size_t received = 0;
        // The source can also fail because the session was cancelled while it waited, so the flag
        // is read again to tell the two apart.
        if (source(room, received)) return session.state->isCancelled ? bfCancelled : bfSourceFailed;
        if (received > 0)
            if (const SsRc rc = store.take(received)) return bfStorageRc(rc);
        if (part.open.needsCopies && store.hasLostCopy()) return removeFailedCopyPools(part.txn, part.open);
        length += received;
        // A piece smaller than the room ends the object, so the source must fill the room until
        // its data ends. If the data ends exactly with a full room, one more call that delivers 0
        // bytes is needed. bfNoData means that the whole object was empty.
        if (received < room.size()) return length ? bfOk : bfNoData;
    }
}

static BfRc join(TmTxnDesc* txn, BfTxn*& part)
{
    part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    if (!part->isIncomplete) return bfOk;
    outDiagf(HERE, "Bitfile creation prohibited - transaction failed.");
    return bfInternal;
}

// Adds the stored object to the list of files, or deals with its failure. The size before the
// addition is where the object begins: after 1,000 bytes, an object of 300 gets offset 1,000 and
// the bitfile grows to 1,300. An error is returned even if the aggregate remains usable.
static BfRc addFile(BfTxn& part, const BfNewObject& object, BfRc rc, std::uint64_t length)
{
    BfTxn::Open& open = part.open;
    if (rc && (rc != bfNoData || open.files.empty())) { // an aggregate remains usable after an empty object
        part.isIncomplete = true;
        open = {};
    }
    if (rc) return rc;
    open.files.push_back({object.id, open.id, open.size, length});
    open.size += length;
    return bfOk;
}

BfRc bfCreate(BfSession& session, TmTxnDesc* txn, const BfNewObject& object, const BfSource& source)
{
    BfTxn* part;
    if (const BfRc rc = join(txn, part)) return rc;
    if (!fits(part->open, object, nullptr))
        if (const BfRc rc = openBitfile(session, *part, object)) {
            // The expected size of the group is dropped, so the next opening asks for no
            // additional room unless bfExpect sets it again.
            bfExpect(session, 0);
            return rc;
        }
    std::uint64_t length = 0;
    const BfRc rc = receive(session, *part, source, length);
    return addFile(*part, object, rc, length);
}

// ---- Storage agents ------------------------------------------------------------------------------------------------

BfObstacle bfFindObstacle(TmTxnDesc* txn, const std::string& agent, StoragePool& pool)
{
    // The caller gives only the pool's name. The lookup fills in the rest, and openAtAgent relies
    // on that for `id` and `next`.
    if (ssFindPool(txn, pool) != ssOk || poolTypeOf(pool.id) != PoolType::primary) return BfObstacle::noPool;
    if (pool.strategy != Strategy::sequential) return BfObstacle::disk;
    if (pool.reclamationType) return BfObstacle::retention;
    if (!pool.copyPools.empty()) return BfObstacle::copies;
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    return devClass && pvrReachesNewVolumes(agent, *devClass) ? BfObstacle::none : BfObstacle::noPath;
}

// Creates a bitfile that the storage agent will write to `pool` or, if that does not take it, to one of the next pools.
// No value: none takes it, up to the first one to which the agent cannot write.
static std::optional<BfRc> openAtAgent(BfTxn& part, const BfNewObject& object, StoragePool pool, BfAgent& agent)
{
    BfTxn::Open open;
    if (const BfRc rc = beginBitfile(part, object, open)) return rc;
    std::unique_ptr<AsAgentStore> store;
    // On any failure the next pool is tried, but only after bfFindObstacle has approved it. If the
    // search ends without a pool, `part.open` stays empty, since beginBitfile has already closed
    // the former bitfile.
    while (AsAgentStore::open(part.txn, pool.id, object.id, object.size, store) != ssOk) {
        pool = StoragePool{ssPoolName(part.txn, pool.next)};
        if (bfFindObstacle(part.txn, agent.name(), pool) != BfObstacle::none) return {};
    }
    open.cluster.strategy = pool.strategy;
    open.cluster.pool = pool.id;
    bfCollocate(part.txn, pool, open.cluster);
    open.byAgent = std::move(store);
    open.agent = &agent;
    part.open = std::move(open);
    return bfOk;
}

std::optional<BfRc> bfCreateByAgent(BfSession& session, TmTxnDesc* txn, const BfNewObject& object,
                                    std::span<const std::byte> header, BfAgent& agent, bool& isTaken)
{
    isTaken = false;
    if (session.state->isCancelled) return bfCancelled;
    BfTxn* part;
    if (const BfRc rc = join(txn, part)) return rc;
    StoragePool pool{std::string(object.pool)};
    if (!agent.canWrite() || bfFindObstacle(txn, agent.name(), pool) != BfObstacle::none) {
        // The object will not go through this agent, so a bitfile that an agent has open is closed
        // first. Success becomes an empty result, which tells the caller that the object was not
        // stored.
        const BfRc rc = part->open.byAgent ? bfCloseOpenAggr(*part) : bfOk;
        return rc ? std::optional(rc) : std::nullopt;
    }
    if (!fits(part->open, object, &agent)) {
        bfEndRtrv(session); // frees the drive
        // An empty optional also differs from bfOk, so this returns both errors and the case that
        // no pool takes the object.
        if (const std::optional<BfRc> rc = openAtAgent(*part, object, pool, agent); rc != bfOk) return rc;
    }
    BfTxn::Open& open = part->open;
    const BfAgentObject next{open.id, open.files.empty(), !open.takesMore, object.node, object.group, header};
    std::uint64_t length = 0;
    // Set before the storing, so that an object whose storing fails counts as taken too.
    isTaken = true;
    const BfRc rc = agent.store(*open.byAgent, next, length);
    return addFile(*part, object, rc, length);
}

// ---- The end of a group of objects ---------------------------------------------------------------------------------

void bfExpect(BfSession& session, std::uint64_t bytes) { session.state->together = bytes; }

// Ends a group of objects, and expects the next one to be as large. An exceptionally large one is no measure: the next
// would pass over pools that have room enough for it.
BfRc bfEndObject(BfSession& session, TmTxnDesc* txn)
{
    static constexpr std::uint64_t mostExpected = 25 << 20, usual = 2 << 20;
    const std::uint64_t before = std::exchange(session.state->together, 0);
    BfTxn* const part = bfParticipate(txn);
    if (!part) return bfNoMemory;
    // Must be read before the closing, which empties `part->open`. A bitfile with a single file
    // counts as 0 and leaves no expectation for the next group.
    const std::uint64_t size = part->open.files.size() < 2 ? 0 : part->open.size;
    if (const BfRc rc = bfCloseOpenAggr(*part)) return rc;
    // If 20 MiB were expected, a group of 10 MiB leaves it at 20. If nothing was expected, 10 MiB
    // gives 10, but 30 MiB exceeds the limit of 25 and gives 2.
    if (size) session.state->together = size <= before ? before : size > mostExpected ? usual : size;
    ssBeginForce(txn);
    return bfOk;
}
