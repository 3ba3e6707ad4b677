/*
 * Empties one volume into a pool as a process of its own. bfMoveData() looks up the volume and
 * both pools and builds the process object, which asks for the lease on the volume as it is
 * constructed; the process begins only if the lease was granted. run() then moves the data,
 * straight from the volume or by the plan for an offsite one, while choose() fills the batches,
 * and reports the end.
 */
#include "movement/volumemove.h"

#include "inventory/imresolve.h"
#include "kernel/strings.h"
#include "messages/bitfile.h"
#include "movement/offsite.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "storage/ss.h"

namespace
{
class VolumeMove final : public MoveProcess
{
public:
    VolumeMove(const VolumeMoveRequest& request, const PoolVolume& volume, const StoragePool& from,
               const StoragePool& to)
        : request(request), volume(volume), from(from), to(to), lease(volume.id, VolumeWork::move),
          restored(request.out)
    {
        restored.begin(volume.name);
        if (request.isOffsite)
            offsite = std::make_unique<OffsiteVolumes>(from.id, to.id, std::vector{volume},
                                                       PlanMessages{BF_MOVEDATA_VOL_REQUIRED, BF_VOL_OFFSITE_MOVE_UNAV},
                                                       request.out);
    }
    std::string text() override
    {
        return outGetMsgText(offsite ? BF_OFFSITE_MOVEDATA_PROC_STATUS : BF_MOVEDATA_PROC_STATUS, volume.name,
                             from.name, to.name, static_cast<unsigned>(items), outFmtNumber64(bytes),
                             static_cast<unsigned>(badFiles), outFmtNumber64(badBytes), currentSize());
    }
    BfRc run();

    const VolumeMoveRequest request;
    const PoolVolume volume;
    const StoragePool from, to;
    // Held as long as the object lives, so the volume stays leased until the last shared pointer
    // to the process is gone.
    const SsLease lease;

private:
    BfRc choose(MoveBatch& batch) override;
    // Files on disk pass without a look at `restored`; others are left out if it has them.
    bool mayMove(TmTxnDesc* txn, const BfContent& bitfile) override
    {
        return bitfile.isOnDisk || !restored.has(txn, bitfile);
    }
    void tellDamaged(const ImObjectNames& object, std::uint64_t bitfile) override;
    void tellEnd(BfRc rc) const;
    std::unique_ptr<OffsiteVolumes> offsite{};
    RestoredFilespaces restored;
};
} // namespace

BfRc VolumeMove::choose(MoveBatch& batch)
{
    batch.order = {from.id, to.id};
    // Both pools must be sequential: with a sequential source and a random-access destination the
    // result is false, even if the request asks for rebuilding.
    batch.order.rebuilds = request.rebuilds && from.strategy == Strategy::sequential && to.strategy == from.strategy;
    if (!offsite) return chooseFrom(volume, batch);
    batch.order.lost = &offsite->lost;
    return choosePlanned(batch);
}

// ---- Messages ------------------------------------------------------------------------------------------------------

void VolumeMove::tellDamaged(const ImObjectNames& object, std::uint64_t bitfile)
{
    if (!offsite)
        return outTextLogf(procListener(), BF_MOVEDATA_DAMAGED_BITFILE_SKIPPED, volume.name, object.node, object.kind,
                           object.filespace, object.object);
    const OffsiteLoss loss = bfExplainLoss(bitfile);
    outTextLogf(procListener(), loss.isDamaged ? BF_MOVEDATA_INTEGRITY_ERROR : BF_MOVEDATA_UNAVAIL_ERROR, loss.pool,
                object.node, object.kind, object.filespace, object.object, object.fs);
}

void VolumeMove::tellEnd(BfRc rc) const
{
    if (offsite && rc == bfNoSpace) outTextLogf(procListener(), BF_MOVEDATA_OFFSITE_NO_SPACE, to.name);
    outTextLogf(procListener(), rc ? bfMessageOfMove(rc) : BF_MOVEDATA_ENDED, volume.name);
    // A move can end with bfOk and still leave files behind, so the message of success is followed
    // by this one.
    if (!rc && badFiles) outTextLogf(procListener(), BF_VOL_NOT_MOVEABLE, volume.name);
    if (rc && isInterrupted())
        outTextLogf(procListener(), BF_PROCESS_RTRV_PREEMPTED, strUpper(outGetMsgText(BF_MOVEDATA_PROC_DESCR)),
                    pkGetThreadContext().process);
}

// ---- The process ---------------------------------------------------------------------------------------------------

BfRc VolumeMove::run()
{
    const Date started = localDate();
    // For an offsite volume the constructor has handed the same message to the plan instead.
    if (!offsite) bfTellSpanningVolumes(procListener(), BF_MOVEDATA_VOL_REQUIRED, volume.id);
    outTextLogf(procListener(), BF_MOVEDATA_STARTED, volume.name, pkGetThreadContext().process);
    const BfRc rc = restored.resultOf(offsite ? moveOffsite(offsite->plan) : moveAll());
    tellEnd(rc);
    bfSummarizeMove("MOVE DATA", volume.name + " -> " + to.name, started, pkGetThreadContext().process, figures(), rc);
    // A failure outweighs damaged files: bfNoSpace with 3 bad files stays bfNoSpace, while bfOk
    // with 3 becomes bfDamaged. The messages and the summary above were given the plain code.
    return rc || !badFiles ? rc : bfDamaged;
}

// Names serve as keys here. The volume has to be fetched first, because its record tells the
// source pool.
static BfRc find(const VolumeMoveRequest& request, PoolVolume& volume, StoragePool& from, StoragePool& to)
{
    TmTxn txn(HERE);
    volume.name = request.volume;
    to.name = request.pool;
    if (poolVolumes.fetch(txn, volume) != tbOk) return bfNotFound;
    from.name = ssPoolName(txn, volume.pool);
    return ssFindPool(txn, from) != ssOk || ssFindPool(txn, to) != ssOk ? bfNoPool : bfOk;
}

BfRc bfMoveData(const VolumeMoveRequest& request, ProcessNumber& process)
{
    PoolVolume volume;
    StoragePool from, to;
    if (const BfRc rc = find(request, volume, from, to)) return rc;
    const auto move = std::make_shared<VolumeMove>(request, volume, from, to);
    if (!move->lease) return bfInUse;
    // The process can go on after this function has returned, so the work holds the result and the
    // process object by shared pointers, not by references to locals.
    const auto result = std::make_shared<BfRc>(bfOk);
    const auto work = [move, result](ProcStatus&) { return (*result = move->run()) == bfOk; };
    const std::string name = strUpper(outGetMsgText(BF_MOVEDATA_PROC_DESCR));
    const ProcRc rc = procBeginProcess(name, move, work, &process, request.out);
    // bfOk can mean just that the process has begun; how it ends is then told by its messages.
    return rc == procNoThread ? bfNoThread : rc == procFailed ? *result : bfOk;
}
