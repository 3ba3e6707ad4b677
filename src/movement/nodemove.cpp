// Moves the data of some nodes to other volumes. When the run starts, it leases all volumes that have such data, so
// that no data moves to a volume that is emptied later.
#include "movement/nodemove.h"

#include "accounts/node.h"
#include "inventory/imresolve.h"
#include "messages/bitfile.h"
#include "movement/volumelist.h"
#include "output/format.h"
#include "output/outmsg.h"

// Runs for different nodes can work on a pool at the same time. What tells them apart is the first node, in place of
// the copy pool that other runs have: no pool has a number as low as these.
static std::int32_t placeOfCopyPool(const NodeMoveRequest& request)
{
    // Node 5 gives -2147483643. The map is sorted, so begin() is the lowest node number. The map
    // must not be empty here; findVolumes() sees to that, because without nodes it finds no volume
    // and no run is made.
    return INT32_MIN + static_cast<std::int32_t>(request.nodes.begin()->first);
}

namespace
{
class NodeMove final : public PoolRun
{
public:
    NodeMove(const NodeMoveRequest& request, const StoragePool& pool, const StoragePool& target,
             std::vector<VolumeJob> volumes)
        : PoolRun(request, pool.id, bfMovingNodes, placeOfCopyPool(request)), target(target), nodes(request.nodes),
          rebuilds(request.rebuilds && target.strategy == Strategy::sequential), volumes(std::move(volumes))
    {
    }
    bool isWanted(const BfContent& bitfile) const
    {
        // A node with an empty set of groups is wanted as a whole. With {7: {}, 9: {2}}, a bitfile
        // of node 7 passes whatever its group, one of node 9 only with group 2.
        const auto node = nodes.find(bitfile.node);
        return node != nodes.end() && (node->second.empty() || node->second.count(bitfile.group));
    }
    bool isFirst(std::uint64_t bitfile) // false: it was counted on another volume
    {
        // Several processes can count volumes at once, so the set belongs to the run and is
        // locked. insert() tells whether the number was new: the first caller gets true, later
        // ones false.
        const Locked lock(mutex);
        return counted.insert(bitfile).second;
    }
    bool excludes(const PoolRun& next) const override
    {
        // A run of another kind gives a null pointer and is not excluded here. Groups are not
        // compared: runs for nodes {3, 5} and {5, 8} exclude each other through node 5 even if
        // they move different groups of it.
        const auto* const other = dynamic_cast<const NodeMove*>(&next);
        return other && std::any_of(nodes.begin(), nodes.end(),
                                    [other](const auto& node) { return other->nodes.count(node.first) > 0; });
    }
    const StoragePool target;
    const std::map<std::uint32_t, std::set<std::uint32_t>> nodes;
    const bool rebuilds;
    VolumeList volumes;

private:
    PoolProcessPointer makeProcess(std::shared_ptr<PoolRun> self) override;
    Message<> processName() const override { return BF_MOVENODE_PROC_DESCR; }
    void ended(BfRc result) override;

    PkMutex mutex{"files that stay behind"};
    std::set<std::uint64_t> counted GUARDED_BY(mutex);
};

class NodeMoveProcess final : public PoolProcess
{
public:
    // The parameter has been moved from, so shared is taken from the base's run. shared must be
    // declared before restored, which gets its listener from it.
    explicit NodeMoveProcess(std::shared_ptr<PoolRun> run)
        : PoolProcess(std::move(run)), shared(static_cast<NodeMove&>(*this->run)), restored(shared.listener())
    {
    }
    std::string text() override
    {
        return outGetMsgText(BF_MOVENODE_PROC_STATUS, shared.work.pool, shared.target.name,
                             static_cast<unsigned>(items), outFmtNumber64(bytes), static_cast<unsigned>(badFiles),
                             outFmtNumber64(badBytes), currentSize());
    }
    BfRc work() override;

private:
    BfRc moveVolume();
    BfRc countLeft();
    BfRc choose(MoveBatch& batch) override;
    bool mayMove(TmTxnDesc* txn, const BfContent& bitfile) override
    {
        return shared.isWanted(bitfile) && !restored.has(txn, bitfile);
    }
    void tellDamaged(const ImObjectNames& object, std::uint64_t) override
    {
        outTextLogf(shared.listener(), BF_MOVEDATA_DAMAGED_BITFILE_SKIPPED, job.volume.name, object.node, object.kind,
                    object.filespace, object.object);
    }
    void tellEnd(BfRc rc, const std::string& volume) const;

    NodeMove& shared;
    VolumeJob job;
    RestoredFilespaces restored;
};
} // namespace

PoolProcessPointer NodeMove::makeProcess(std::shared_ptr<PoolRun> self)
{
    return std::make_shared<NodeMoveProcess>(std::move(self));
}

static std::string describe(const std::string& way, const std::map<std::uint32_t, std::set<std::uint32_t>>& nodes)
{
    static constexpr std::size_t longest = 64;
    std::string text = way + " for Node(s):";
    for (const auto& [id, groups] : nodes) {
        const std::string name = admNodeNameForId(id);
        // The 5 covers the space, the three dots and one spare character. For a way of 6
        // characters the text starts with 19; a name of 20 makes 40, and a second one gives 40 +
        // 20 + 5 = 65, so the text ends with dots at 43 characters.
        if (text.size() + name.size() + 5 > longest) return text + "...";
        text += " " + name;
    }
    return text;
}

void NodeMove::ended(BfRc result)
{
    const MoveFigures sum = figures();
    outTextLogf(listener(), BF_MOVENODE_DONE, work.pool, target.name, sum.files, outFmtNumber64(sum.bytes),
                sum.badFiles, outFmtNumber64(sum.badBytes));
    bfSummarizeMove("MOVE NODEDATA", describe(work.pool + " -> " + target.name, nodes), started, first, sum, result);
}

// ---- One process ---------------------------------------------------------------------------------------------------

BfRc NodeMoveProcess::choose(MoveBatch& batch)
{
    batch.order = {shared.pool, shared.target.id};
    batch.order.rebuilds = shared.rebuilds;
    return chooseFrom(job.volume, batch);
}

BfRc NodeMoveProcess::moveVolume()
{
    // begin() must come before the move, since mayMove() consults restored. A move without errors
    // still gives bfLockConflict when files were held back for a restore, so the volume does not
    // count as finished.
    restored.begin(job.volume.name);
    return restored.resultOf(moveAll());
}

// Counts the files that stay behind on a volume that cannot be read. bfUnavailable: all of them are counted.
BfRc NodeMoveProcess::countLeft()
{
    TmTxn txn(HERE);
    BfContents contents(txn, job.volume.id);
    BfRc rc;
    for (BfContent bitfile; !(rc = contents.next(bitfile));) {
        std::vector<std::uint64_t> objects;
        if (isCancelled()) return bfCancelled;
        // A bitfile with several segments can turn up on more than one unreadable volume, so the
        // shared set lets it count once. One with a single segment is on this volume alone and
        // needs no entry.
        if (!shared.isWanted(bitfile) || (bitfile.segments > 1 && !shared.isFirst(bitfile.id))) continue;
        (void)bfResolveSuperBitfile(txn, bitfile.id, objects);
        // An aggregate counts as the files in it, but its size is added once: with 12 files and
        // 5000 bytes, badFiles grows by 12 and badBytes by 5000.
        badFiles += objects.size();
        badBytes += bitfile.size;
    }
    return rc == bfNotFound ? bfUnavailable : rc;
}

void NodeMoveProcess::tellEnd(BfRc rc, const std::string& volume) const
{
    const int process = static_cast<int>(pkGetThreadContext().process);
    if (!rc || rc == bfCancelled)
        return outTextLogf(shared.listener(), rc ? BF_MOVENODE_CANCELLED : BF_MOVENODE_ENDED, process,
                           shared.work.pool);
    outTextLogf(shared.listener(), bfMessageOfMove(rc), volume);
}

BfRc NodeMoveProcess::work()
{
    const int process = static_cast<int>(pkGetThreadContext().process);
    outTextLogf(shared.listener(), BF_MOVENODE_STARTED, process);
    BfRc result = bfOk;
    std::string unfinished; // the volume that `result` is about
    // A failure that concerns some files lets the loop go on, and a later good volume does not
    // clear it. If A ends with a conflict, B ends well and C is unavailable, the result is that of
    // C.
    while ((!result || bfConcernsOnlySomeFiles(result)) && shared.volumes.next(job)) {
        // This value stays when the volume's lease was not obtained. isOut is tested first because
        // such a job has no lease object to dereference.
        BfRc rc = bfLockConflict;
        if (job.isOut)
            rc = countLeft();
        else if (*job.lease)
            rc = moveVolume();
        else
            outTextLogf(shared.listener(), ADM_VOLUME_SKIPPED, shared.work.command, process, job.volume.name,
                        shared.work.pool);
        // The name is kept before done() takes the job, as tellEnd() needs it after the loop.
        if (rc) result = rc, unfinished = job.volume.name;
        shared.volumes.done(std::move(job), rc);
    }
    tellEnd(result, unfinished);
    return result;
}

// ---- The begin -----------------------------------------------------------------------------------------------------

static BfRc findVolumes(const NodeMoveRequest& request, StoragePool& pool, StoragePool& target,
                        std::vector<VolumeJob>& volumes)
{
    TmTxn txn(HERE);
    if (ssFindPool(txn, pool) != ssOk || ssFindPool(txn, target) != ssOk) return bfNoPool;
    std::vector<VolumeCandidate> found;
    if (!bfFindVolumes(txn, pool, found)) return bfInternal;
    for (VolumeCandidate& one : found) {
        bool has = false;
        for (const auto& [node, groups] : request.nodes) {
            TbRc rc;
            for (const VolumeCluster& row : volumeClusters.scan(txn, rc, one.volume.id, node))
                has = has || groups.empty() || groups.count(row.group);
            // An error of the scan shows only after its loop; unchecked, a volume with data could
            // be taken for one without.
            if (rc) return bfInternal;
        }
        if (!has) continue;
        const bool isOut = one.status.access > VolumeAccess::readOnly;
        if (isOut) outTextLogf(request.waits ? request.out : nullptr, BF_VOL_OFFSITE_MOVE_UNAV, one.volume.name);
        if (isOut && poolTypeOf(pool.id) != PoolType::primary) continue; // copies are often offsite
        volumes.push_back({one.volume, false, isOut});
        if (!isOut) volumes.back().lease = std::make_shared<const SsLease>(one.volume.id, VolumeWork::nodeMove);
    }
    return volumes.empty() ? bfNotFound : bfOk;
}

BfRc bfBeginMoveNodeData(const NodeMoveRequest& request)
{
    StoragePool pool{request.pool}, target{request.target};
    std::vector<VolumeJob> volumes;
    if (const BfRc rc = findVolumes(request, pool, target, volumes)) return rc;
    if (bfGetPoolActivity(pool.id).isRestoring) return bfRestoring;
    // Computed before volumes is moved away. A process without a volume would have nothing to do:
    // 3 volumes and 8 requested processes give 3.
    const auto processes = std::min(static_cast<std::uint32_t>(volumes.size()), request.processes);
    return PoolRun::begin(std::make_shared<NodeMove>(request, pool, target, std::move(volumes)), processes);
}
