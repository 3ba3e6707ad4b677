// Makes a new database and log on existing volumes. All volumes are checked before the first one is written, and only
// empty ones are accepted.
#include "kernel/bytes.h"
#include "kernel/paths.h"
#include "log/lvm_private.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "platform/crypto.h"

namespace
{
// Builds the state of a new installation in LVMV and stores it at the end. lvmInstall sets up the
// globals and takes the mutex; install then adds the log volumes, the database volumes and a new
// record page, in this order, before a checkpoint and the definition file are written. The first
// failure stops the sequence, and lvmInstall then calls lvmEnd. User messages come from a table
// picked by the kind of volume.
struct VolumeMessages {
    Message<Text> notAvailable, tooSmall;
    Message<> tooMany;
};
} // namespace
static constexpr VolumeMessages dbMessages{LVM_DB_VOLUME_NOT_AVAILABLE, LVM_DB_VOLUME_TOO_SMALL,
                                           LVM_MAX_DB_VOLS_EXCEEDED};
static constexpr VolumeMessages logMessages{LVM_LOG_VOLUME_NOT_AVAILABLE, LVM_LOG_VOLUME_TOO_SMALL,
                                            LVM_MAX_LOG_VOLS_EXCEEDED};

static LvmRc tellFault(LvmRc rc, LvId volume, const std::string& name)
{
    const VolumeMessages& messages = volume == lvDb ? dbMessages : logMessages;
    switch (rc) {
    case lvmTooSmall:
        outMsgf(messages.tooSmall, name);
        // This is the one code the caller gets unchanged; the other cases end as lvmInstallFailed.
        return rc;
    case lvmTooLarge:
        outMsgf(LVM_VOLUME_TOO_LARGE, name);
        break;
    case lvmTablesFull:
    case lvmPartitionsFull:
        outMsgf(messages.tooMany);
        break;
    default:
        outMsgf(messages.notAvailable, name);
    }
    return lvmInstallFailed;
}

bool lvmIsEmpty(BlkDisk& device)
{
    const PagePointer page = pkNewPage();
    for (std::uint32_t i = 0; i < lvmAreaPages; i++) {
        // A page that cannot be read counts as used, so the volume is refused rather than
        // overwritten.
        if (blkDiskRead(device, i, page.get())) return false;
        if (std::any_of(page.get(), page.get() + lvmPageSize, [](std::byte b) { return b != std::byte{}; }))
            return false;
    }
    return true;
}

static LvmRc addVolume(LvId volume, const std::string& name)
{
    if (lvmFindDisk(name)) {
        outMsgf(LVM_INST_DUP_VOLUME, name);
        return lvmInstallFailed;
    }
    LvmDisk* disk = nullptr;
    if (const LvmRc rc = lvmAddDisk(name, disk)) return tellFault(rc, volume, name);
    if (!disk->device.file.lock()) { // another server uses the file, or it was given twice under different names
        outMsgf(LVM_VOLUME_IN_USE, name);
        return lvmInstallFailed;
    }
    if (!lvmIsEmpty(disk->device)) {
        outMsgf(LVM_INST_VOLUME_USED, name);
        return lvmInstallFailed;
    }
    if (!lvmReserveSpace(*disk)) return lvmInstallFailed;
    disk->state = LvmCopyState::synced;
    lvmAddCopySet(*disk);
    const LvmRc rc = lvmAddLPEntries(volume, *disk);
    return rc ? tellFault(rc, volume, name) : lvmOk;
}

static LvmRc addVolumes(LvId volume, std::span<const std::string> names)
{
    for (const std::string& name : names)
        if (const LvmRc rc = addVolume(volume, pkFullPathName(name))) return rc;
    LvmLogicalVolume& logical = *LVMV->volumes[volume];
    // Nothing is left to allocate later: the count below becomes the number of entries, and
    // lvmio.cpp accepts page numbers up to the end of the last partition.
    for (LvmLPEntry& entry : logical.partitions) entry.allocated = true;
    logical.allocatedPartitions = static_cast<std::uint32_t>(logical.partitions.size());
    return lvmOk;
}

static void newRecordPage()
{
    LVMV->recordPage = pkNewPage();
    std::fill_n(LVMV->recordPage.get(), lvmPageSize, std::byte{});
    std::byte number[8]{};
    // A failure is reported but does not stop the installation.
    if (!randomBytes(number)) outDiagf(HERE, "The volumes get no number of their configuration.~");
    LvmOwnRecord own;
    own.configuration = le64(number);
    lvmPutOwnRecord(LVMV->recordPage.get(), own);
}

static LvmRc install(std::span<const std::string> logVolumes, std::span<const std::string> dbVolumes)
    REQUIRES(LVMV->mutex)
{
    // Held until the definition file is written, since lvmio.cpp takes the same latch to change
    // the state of copies.
    const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
    if (const LvmRc rc = addVolumes(lvLog, logVolumes)) return rc;
    if (const LvmRc rc = addVolumes(lvDb, dbVolumes)) return rc;
    newRecordPage();
    // The definition file is written only after the checkpoint has succeeded.
    return lvmCheckpoint(LvmCkpt::all) != lvmOk || lvmWriteDefFile() != lvmOk ? lvmInstallFailed : lvmOk;
}

LvmRc lvmInstall(std::span<const std::string> logVolumes, std::span<const std::string> dbVolumes)
{
    lvmAllocGlobals(LvmMode::format, LvmMode::format, LvmMode::format);
    LvmRc rc;
    {
        const Locked lock(LVMV->mutex);
        // Must precede install: lvmio.cpp opens volumes for writing only with this flag, and
        // refuses page writes without it.
        LVMV->updateAllowed = true;
        rc = install(logVolumes, dbVolumes);
    }
    // Called after the block above has released the mutex.
    if (rc) lvmEnd();
    return rc;
}
