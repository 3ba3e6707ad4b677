// DELETE VOLUME. With DISCARDDATA=YES, a process first deletes the data.
#include "admin/fsnames.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfaudit.h"
#include "bitfile/bfdelvol.h"
#include "bitfile/bfquery.h"
#include "bitfile/bfshred.h"
#include "inventory/imdelete.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/device.h"
#include "messages/storage.h"
#include "output/format.h"
#include "platform/point.h"
#include "process/process.h"
#include "storage/ssmedia.h"

namespace
{
// Deletes a volume from its storage pool, at once if it is empty, or else in a process that first
// deletes the data. deleteVolume looks up the volume and pool, makes its checks and asks for
// confirmation, then chooses between deleteEmpty and beginDeletion. Both hold a lease on the
// volume while they work. In the process, run() has removeData delete and commit bitfile by
// bitfile, and only when that succeeds does removeVolume delete the volume itself. The counts in
// the process status move on only at a commit.
class VolumeDeletion final : public ProcStatus
{
public:
    // Takes the lease but cannot report that it failed, so beginDeletion must test it before it
    // starts the process.
    VolumeDeletion(const AdmCmdDesc& cmd, const PoolVolume& volume, std::string pool, bool waits)
        : command(cmd.name), volume(volume), pool(std::move(pool)), out(waits ? cmd.out : nullptr), lease(volume.id)
    {
        countsItems = countsBytes = true;
    }
    std::string text() override
    {
        return outGetMsgText(ADM_DELVOL_PROC_STATUS, volume.name, pool, static_cast<unsigned>(items),
                             outFmtNumber64(bytes));
    }
    bool run();
    void tell(Message<Text> message) const { outTextLogf(out, message, volume.name); }

    const std::string command;
    const PoolVolume volume;
    const std::string pool;
    OutStreamDesc* const out; // the waiting command's output; null: messages only go to the log
    // Held as long as the object lives, which is until the last shared pointer to it is gone.
    const SsLease lease;

private:
    ImRc takeOff(const BfContent& bitfile);
    bool commit();
    bool removeData();
    bool removeVolume() const;

    TmSteps steps{HERE};
    std::uint64_t files = 0, size = 0; // not committed yet
};
} // namespace

// Not finding a bitfile is no failure here: it may be gone already, and it is also how the end of
// the volume's contents is told.
static ImRc inventoryRc(BfRc rc)
{
    if (rc == bfNotFound) return imOk;
    return imRcOf(rc);
}

// For failures only: imOk would fall to the default and be told as an internal error.
static Message<Text> messageOf(ImRc rc)
{
    switch (rc) {
    case imNoMemory:
        return ADM_DELVOL_NO_MEMORY;
    case imNoLogSpace:
        return ADM_DELVOL_NO_LOG_SPACE;
    case imLockConflict:
        return ADM_DELVOL_LOCK_CONFLICT;
    case imRetained:
        return ARCHRETPROT_DELVOL_NOT_ALLOWED;
    case imCancelled:
        return ADM_DELVOL_CANCELLED;
    case imAborted:
        return BF_VOL_TXN_ABORTED;
    default:
        return ADM_DELVOL_INTERNAL_ERROR;
    }
}

// ---- Deleting the data ---------------------------------------------------------------------------------------------

// Deletes a bitfile from the volume.
ImRc VolumeDeletion::takeOff(const BfContent& bitfile)
{
    std::vector<std::uint64_t> objects;
    const BfRc missing = bfResolveSuperBitfile(steps.txn(), bitfile.id, objects);
    // A bitfile that is not found passes this test and goes on with the ids in objects; other
    // failures end the work.
    if (const ImRc rc = inventoryRc(missing)) return rc;
    const bool isPrimary = poolTypeOf(bitfile.pool) == PoolType::primary;
    // A cached copy, or a bitfile outside a primary pool, is only one copy of the data, so it is
    // deleted alone and the inventory keeps its objects. Such a copy with 3 objects adds 3 to
    // files.
    if (bitfile.isCached || !isPrimary) {
        files += objects.size();
        return inventoryRc(isPrimary ? bfDeleteCachedCopy(steps.txn(), bitfile.pool, bitfile.id, true)
                                     : bfDeleteBitfileCopy(steps.txn(), bitfile.pool, bitfile.id));
    }
    // The primary data goes by way of the inventory, which deletes each object with its
    // dependents, so one id can add more than 1 to files.
    for (const std::uint64_t id : objects) {
        std::uint32_t deleted = 0;
        const ImRc rc = imDeleteWithDependents(steps, {.id = id, .process = this}, deleted);
        files += deleted;
        // imNotFound is let through: the inventory has no such object, and the next step destroys
        // what storage still has under that id.
        if (rc && rc != imNotFound) return rc;
        if (rc && steps.txn())
            if (const BfRc failed = bfDestroyUnknown(steps.txn(), id)) return inventoryRc(failed);
    }
    return imOk;
}

// Tells the reason itself when it fails, so callers just return false.
bool VolumeDeletion::commit()
{
    if (const TmRc rc = steps.end()) {
        tell(rc == tmAborted ? BF_VOL_TXN_ABORTED : ADM_DELVOL_INTERNAL_ERROR);
        return false;
    }
    // Counted only now that the transaction has ended well. With items at 10 and files at 3, items
    // becomes 13 and files starts again at 0.
    items += std::exchange(files, 0);
    bytes += std::exchange(size, 0);
    return true;
}

bool VolumeDeletion::removeData()
{
    // Reads the contents in a transaction of its own, so that the commits of steps do not end the
    // scan.
    const TmTxn txn(HERE);
    BfContents contents(txn, volume.id);
    BfContent bitfile;
    ImRc rc = imOk;
    BfRc failed = bfOk;
    while (!rc && !(failed = contents.next(bitfile))) {
        // Cancelling is noticed between bitfiles. The step at hand is then aborted, but what was
        // committed before stays deleted.
        rc = isCancelled() ? imCancelled : takeOff(bitfile);
        size += bitfile.size;
        // Without a change the step stays open, and its counts wait for a later commit, at the
        // latest the one after the loop.
        if (!rc && steps.changed() && !commit()) return false;
    }
    // When takeOff has failed, rc keeps its reason. Otherwise failed says why the scan stopped,
    // and bfNotFound, the normal end, becomes imOk.
    if (!rc) rc = inventoryRc(failed);
    if (!rc) return commit();
    steps.abort();
    tell(messageOf(rc));
    return false;
}

// ---- Deleting the volume -------------------------------------------------------------------------------------------

// The message for a volume that must stay because it is offsite or outside its library.
static Message<Text> whyItStays(SsRc rc)
{
    // Number 0 stands for any other result, success included, so callers test the number before
    // they use the message.
    return rc == ssVolOffsite   ? SS_VOL_DELETE_DENIED_OFFSITE
           : rc == ssVolOutside ? SS_VOL_DELETE_DENIED_MOUNTABLENOTINLIB
                                : Message<Text>{0};
}

bool VolumeDeletion::removeVolume() const
{
    const SsRc rc = bfDeleteEmptyVolume(volume);
    if (!rc) outTextLogf(out, ADM_DELVOL_ENDED, volume.name, pool);
    // Data that the shredder takes over also counts as success, though the message that the
    // deletion has ended is not given then.
    if (!rc || (rc == ssVolHasData && bfLeaveToShredder(volume, out))) return true;
    // This message needs the command's name too, so tell() cannot write it. Lock, memory and log
    // space failures go through messageOf to get the same messages as in removeData.
    if (rc == ssVolInUse)
        outTextLogf(out, ADM_VOLUME_IN_USE, command, volume.name);
    else if (const Message<Text> reason = whyItStays(rc); reason.number)
        tell(reason);
    else
        tell(rc == ssVolHasData ? ADM_DELVOL_HAS_DATA
                                : messageOf(rc == ssLockConflict ? imLockConflict
                                            : rc == ssNoMemory   ? imNoMemory
                                            : rc == ssNoLogSpace ? imNoLogSpace
                                                                 : imInternal));
    return false;
}

bool VolumeDeletion::run()
{
    (void)POINT("adm.delvol");
    return removeData() && removeVolume();
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc beginDeletion(const AdmCmdDesc& cmd, const PoolVolume& volume, const std::string& pool, bool waits)
{
    const auto deletion = std::make_shared<VolumeDeletion>(cmd, volume, pool, waits);
    if (!deletion->lease) return ssRefuseLeased(cmd, deletion->lease, volume.name);
    // The captured pointer keeps the object, and with it the lease, alive after this function
    // returns.
    const auto work = [deletion](ProcStatus&) { return deletion->run(); };
    ProcessNumber process = 0;
    const std::string name = strUpper(outGetMsgText(ADM_DELVOL_PROC_DESCR));
    const ProcRc failed = procBeginProcess(name, deletion, work, &process, deletion->out);
    if (const AdmRc rc = admReplyProcess(cmd, failed); rc || waits) return rc;
    return admTell(cmd, RC_OK, ADM_DELVOL_STARTED, volume.name, process);
}

// Deletes the volume at once, unless it has data.
static AdmRc deleteEmpty(const AdmCmdDesc& cmd, const PoolVolume& volume, const std::string& pool, bool discards,
                         bool hasData)
{
    const SsLease lease(volume.id);
    if (!lease) return ssRefuseLeased(cmd, lease, volume.name);
    // Known data gives the same result as a refused deletion, without trying one.
    const SsRc rc = hasData ? ssVolHasData : bfDeleteEmptyVolume(volume);
    if (const Message<Text> reason = whyItStays(rc); reason.number)
        return admTell(cmd, RC_NOTAVAILABLE, reason, volume.name);
    // With DISCARDDATA=YES this is reached only if the lookup saw no contents and
    // bfDeleteEmptyVolume still reports data, since known data goes to beginDeletion.
    if (rc == ssVolHasData && discards && bfLeaveToShredder(volume, cmd.out)) return RC_OK;
    if (rc)
        return admStorageReply(
            cmd, rc,
            {{ssVolHasData, ADM_VOLUME_HAS_DATA, RC_ISREFERENCED}, {ssVolInUse, ADM_VOLUME_IN_USE, RC_NOTAVAILABLE}},
            volume.name);
    return admTell(cmd, RC_OK, ADM_VOL_STORAGE_DELETED, volume.name, pool);
}

static AdmRc deleteVolume(AdmCmdDesc& cmd)
{
    PoolVolume volume;
    StoragePool pool;
    std::string name;
    bool discards = false, waits = false, hasData = false;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aText(name, SIZE_MAX)},
                        {{"DISCARDDATA", aYesNo(discards)}, {"FOREGROUND", aYesNo(waits)}, {"WAIT", aYesNo(waits)}}))
        return rc;
    {
        // The block ends the transaction before the checks and the confirmation below.
        TmTxn txn(HERE);
        BfContent first;
        if (const AdmRc rc = ssFindVolume(cmd, txn, name, volume)) return rc;
        pool.name = ssPoolName(txn, volume.pool);
        if (const AdmRc rc = ssFindPool(cmd, txn, pool)) return rc;
        // Anything but a clear bfNotFound counts as data, a read error too, so a volume that
        // cannot be read is not taken for empty.
        hasData = BfContents(txn, volume.id).next(first) != bfNotFound;
    }
    if (const AdmRc rc = admDemandStorage(cmd, pool.name)) return rc;
    if (pool.reclamationType) return admRefuse(cmd, RC_DELVOL_FAIL, ADM_DELVOL_FAIL_SNAPLOCK);
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    if (const AdmRc rc = admConfirm(cmd, discards ? ADM_DELVOL_CONF_DISCARD : ADM_DELVOL_CONF, volume.name)) return rc;
    // DISCARDDATA=YES on an empty volume needs no process, so WAIT makes no difference there.
    return discards && hasData ? beginDeletion(cmd, volume, pool.name, waits)
                               : deleteEmpty(cmd, volume, pool.name, discards, hasData);
}

static const AdmCommands commands{{"DELETE VOLUME", deleteVolume}};
