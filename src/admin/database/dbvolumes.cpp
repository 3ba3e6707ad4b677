// The commands on volumes of the database and the recovery log.
#include "admin/admquery.h"
#include "admin/storage/storagecommands.h"
#include "command/change.h"
#include "kernel/paths.h"
#include "kernel/pattern.h"
#include "kernel/pkthread.h"
#include "log/lvm.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/log.h"
#include "messages/storage.h"
#include "process/fmtvol.h"

namespace
{
// Holds all that differs between database and recovery log, so that each handler is written once
// and takes its wording from here. The initializers below name the fields in this order, as C++
// demands; a field added here belongs in both of them.
struct Kind {
    LvId volume;
    Message<Text> isBusy, hasTooManyVolumes, isTooLarge, deletionNeedsRoom, deletionNeedsCopy;
    Message<Text, Text> isNotDefined, offlineNeedsSync, offlineNeedsCopy;
    Message<Text> isDefined, copyIsDefined, isDeleted, isOffline;
    // These take the volume name and a process number, and are used when the work goes on after
    // the command.
    Message<Text, Int> copyIsFilled, isBeingDeleted, comesOnline;
    // The first reports a larger copy that has been accepted, the second asks for confirmation
    // beforehand. Both take the new volume, the copied volume and the surplus in megabytes.
    Message<Text, Text, UInt> copyIsLarger, takesLargerCopy;
    // The return code if a deletion fails because the contents of the volume fit nowhere else.
    AdmRc noRoom;
};
// Both objects have static storage duration. That allows them as template arguments, and lets
// background work and the pointer set by readVary refer to them without owning them.
constexpr Kind database{.volume = lvDb,
                        .isBusy = ADM_DBOP_IN_PROGRESS,
                        .hasTooManyVolumes = ADM_MAX_DBVOLS_EXCEEDED,
                        .isTooLarge = ADM_DB_MAX_CAPACITY_EXCEEDED,
                        .deletionNeedsRoom = ADM_DBDEL_NO_SPACE,
                        .deletionNeedsCopy = ADM_DBDEL_NOT_SYNCD,
                        .isNotDefined = ADM_DBVOL_NOT_DEFINED,
                        .offlineNeedsSync = ADM_DBVARYOFF_NOT_SYNCD,
                        .offlineNeedsCopy = ADM_DBVARYOFF_ONLY_COPY,
                        .isDefined = ADM_DBVOL_DEFINED,
                        .copyIsDefined = ADM_DBCOPY_DEFINED,
                        .isDeleted = ADM_DBVOL_DELETED,
                        .isOffline = ADM_DBVOL_VARYOFF,
                        .copyIsFilled = ADM_DBCOPY_DEFINED_SYNC,
                        .isBeingDeleted = ADM_DBVOL_DELETE_INITIATED,
                        .comesOnline = ADM_DBVOL_VARYON_INITIATED,
                        .copyIsLarger = ADM_DBCOPY_LARGER,
                        .takesLargerCopy = ADM_DBCOPY_CONF_MISMATCH,
                        .noRoom = RC_NODB};
constexpr Kind recoveryLog{.volume = lvLog,
                           .isBusy = ADM_LOGOP_IN_PROGRESS,
                           .hasTooManyVolumes = ADM_MAX_LOGVOLS_EXCEEDED,
                           .isTooLarge = ADM_LOG_MAX_CAPACITY_EXCEEDED,
                           .deletionNeedsRoom = ADM_LOGDEL_NO_SPACE,
                           .deletionNeedsCopy = ADM_LOGDEL_NOT_SYNCD,
                           .isNotDefined = ADM_LOGVOL_NOT_DEFINED,
                           .offlineNeedsSync = ADM_LOGVARYOFF_NOT_SYNCD,
                           .offlineNeedsCopy = ADM_LOGVARYOFF_ONLY_COPY,
                           .isDefined = ADM_LOGVOL_DEFINED,
                           .copyIsDefined = ADM_LOGCOPY_DEFINED,
                           .isDeleted = ADM_LOGVOL_DELETED,
                           .isOffline = ADM_LOGVOL_VARYOFF,
                           .copyIsFilled = ADM_LOGCOPY_DEFINED_SYNC,
                           .isBeingDeleted = ADM_LOGVOL_DELETE_INITIATED,
                           .comesOnline = ADM_LOGVOL_VARYON_INITIATED,
                           .copyIsLarger = ADM_LOGCOPY_LARGER,
                           .takesLargerCopy = ADM_LOGCOPY_CONF_MISMATCH,
                           .noRoom = RC_NOLOG};

// Collects what DEFINE was told. An empty `copied` marks a new volume in its own right, and add()
// chooses its path by that.
struct NewVolume {
    std::string name, copied;    // `copied`: the volume of which it is a copy
    std::uint32_t megabytes = 0; // of a new file; 0: the file exists
    bool waits = false;
};
} // namespace
static constexpr std::size_t longestName = 1024;

// ---- Names and answers ---------------------------------------------------------------------------------------------

static AdmRc resolve(const AdmCmdDesc& cmd, std::string& name)
{
    // Length is judged on the full name, since that is what gets stored, while blanks and
    // emptiness are judged on what was typed. `name` is replaced only on success, so a refusal
    // quotes the administrator's own spelling. A full name of exactly 1024 characters still
    // passes.
    const std::string full = psInInstance(name);
    if (name.empty() || name.back() == ' ' || full.size() > longestName)
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, name);
    name = full;
    return RC_OK;
}

// Answers the outcomes that do not depend on the command first, then looks up the rest in the
// caller's table. A code handled up here would have no effect if it were also listed in `replies`.
static AdmRc reply(const AdmCmdDesc& cmd, const Kind& kind, LvmRc rc, std::initializer_list<AdmReply> replies,
                   const std::string& volume)
{
    if (lvmIsBusy(rc)) return admRefuse(cmd, RC_NOTAVAILABLE, kind.isBusy);
    if (rc == lvmNoThread) return admRefuse(cmd, RC_NOTHREAD, ADM_NO_THREAD);
    if (rc == lvmNoMemory) return admRefuse(cmd, RC_NOMEMORY, ADM_NO_MEMORY);
    if (rc == lvmWriteFailed || rc == lvmReadFailed || rc == lvmFailed)
        return admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED_SEE_PREV);
    return admReply(cmd, rc, replies, volume);
}

// Used both for failures of the actual definition and by the checks made beforehand, which pass in
// the code that the definition would have returned. The administrator thus gets the same answer at
// either stage.
static AdmRc refuseNew(const AdmCmdDesc& cmd, const Kind& kind, LvmRc rc, const NewVolume& volume)
{
    // Does not return: this message comes in addition to the one that the table below gives for
    // the same code.
    if (rc == lvmNotAvailable) admTellMissingFile(cmd, volume.name);
    if (rc == lvmCopyUnsuitable) return admRefuse(cmd, RC_NOTAVAILABLE, ADM_COPY_TOO_SMALL, volume.name, volume.copied);
    // The volume not found is the one to be copied, so that name is quoted and not the new one.
    if (rc == lvmNotFound) return admRefuse(cmd, RC_NOTFOUND, kind.isNotDefined, volume.copied);
    // The name may already belong to the other kind. If DEFINE DBVOLUME names a volume of the log,
    // the answer must speak of a log volume, so it depends on the owner and not on `kind`.
    const bool isLog = lvmGetVolumeLV(volume.name) == lvLog;
    return reply(cmd, kind, rc,
                 {{lvmAlreadyDefined, isLog ? ADM_LOGVOL_ALREADY_DEFINED : ADM_DBVOL_ALREADY_DEFINED, RC_EXISTS},
                  {lvmNotAvailable, ADM_VOLUME_NOT_AVAILABLE, RC_NOTAVAILABLE},
                  {lvmTooSmall, ADM_VOLUME_TOO_SMALL, RC_NOTAVAILABLE},
                  {lvmTooLarge, ADM_OVERSIZE_VOLUME, RC_NOTAVAILABLE},
                  {lvmTablesFull, kind.hasTooManyVolumes, RC_NOTAVAILABLE},
                  {lvmPartitionsFull, kind.isTooLarge, RC_NOTAVAILABLE},
                  {lvmCopySetFull, ADM_MAX_COPIES_EXCEEDED, RC_NOTAVAILABLE}},
                 volume.name);
}

// ---- DEFINE --------------------------------------------------------------------------------------------------------

static LvmRc addWhenIdle(const Kind& kind, const std::string& name)
{
    // After the first attempt there are up to 100 more, about a second apart, so lvmAddVol is
    // called at most 101 times. Any result other than busy ends the loop at once, and so does a
    // delay that returns nonzero; the caller then gets the last busy code.
    static constexpr int patienceSeconds = 100;
    LvmRc rc = lvmAddVol(kind.volume, name);
    for (int second = 0; lvmIsBusy(rc) && second < patienceSeconds && !pkDelayThread(1000); second++)
        rc = lvmAddVol(kind.volume, name);
    return rc;
}

static AdmRc addVolume(const AdmCmdDesc& cmd, const Kind& kind, const NewVolume& volume)
{
    if (const LvmRc rc = addWhenIdle(kind, volume.name)) return refuseNew(cmd, kind, rc, volume);
    return admTell(cmd, RC_OK, kind.isDefined, volume.name);
}

static AdmRc addCopy(const AdmCmdDesc& cmd, const Kind& kind, const NewVolume& volume)
{
    LvmNewCopy copy;
    // Passes on whether the administrator has yet to confirm. A larger copy then comes back as
    // lvmCopyLarger and is put as a question.
    const LvmRc rc = lvmAddCopy(kind.volume, volume.name, volume.copied, !cmd.confirms, copy);
    const auto excess = static_cast<std::uint64_t>(copy.excessMB);
    // Must precede the general error test, because this result asks for confirmation and is not a
    // failure to be looked up in refuseNew.
    if (rc == lvmCopyLarger) return admConfirm(cmd, kind.takesLargerCopy, volume.name, volume.copied, excess);
    if (rc) return refuseNew(cmd, kind, rc, volume);
    if (copy.excessMB > 0) outTextf(cmd.out, kind.copyIsLarger, volume.name, volume.copied, excess);
    // With a process number the copy is defined but is still being filled by that process; without
    // one there is nothing left to wait for.
    if (copy.process)
        outTextf(cmd.out, kind.copyIsFilled, volume.name, copy.process);
    else
        outTextf(cmd.out, kind.copyIsDefined, volume.name);
    return RC_OK;
}

static AdmRc add(const AdmCmdDesc& cmd, const Kind& kind, const NewVolume& volume)
{
    return volume.copied.empty() ? addVolume(cmd, kind, volume) : addCopy(cmd, kind, volume);
}

static AdmRc startMaking(const AdmCmdDesc& cmd, const Kind& kind, const NewVolume& volume)
{
    // Shared, because the file's description is needed by the work that makes the volume, and this
    // may go on after the command has returned.
    const auto file = std::make_shared<ProcVolumeFormat>(volume.name, volume.megabytes);
    // An object without a name means that the volume name could not be claimed, so nothing may be
    // written to that file.
    if (!file->name) return admRefuse(cmd, RC_INUSE, ADM_VOLUME_IN_USE, volume.name);
    file->tellNewFolder(cmd.out);
    // The volume is captured by value, since this function's caller may be gone when the lambda
    // runs. `kind` may be captured by reference because it refers to one of the two constants
    // above. The definition answers through `worker`, not through the original command.
    return admMakeVolume(cmd, file, volume.waits, [&kind, volume](const AdmCmdDesc& worker, AdmRc& rc) {
        // Two results leave the lambda: `rc` is the outcome of the command, and the returned bool
        // says whether the file is to be kept.
        rc = add(worker, kind, volume);
        return lvmGetVolumeLV(volume.name) != lvNone; // a defined volume keeps its file, even if copying to it failed
    });
}

static AdmRc checkSize(const AdmCmdDesc& cmd, const Kind& kind, const NewVolume& volume)
{
    // One megabyte is not usable, and only whole partitions count. A file of lvmPartitionMB
    // megabytes therefore adds 0 partitions, and one megabyte more adds 1. The size must not be 0
    // here, or the unsigned subtraction would wrap; callers check that first.
    const std::uint32_t added = (volume.megabytes - 1) / lvmPartitionMB;
    // Reaching the maximum exactly is allowed. Testing before the file is made spares the time of
    // formatting a volume that could not be added.
    const bool fits = lvmGetDefinedPages(kind.volume) / lvmPartitionPages + added <= lvmMaxLPEntries(kind.volume);
    return fits ? RC_OK : refuseNew(cmd, kind, lvmPartitionsFull, volume);
}

static AdmRc checkCopySize(const AdmCmdDesc& cmd, const Kind& kind, const NewVolume& volume)
{
    const std::uint32_t usable = volume.megabytes - 1; // the first megabyte is reserved
    for (const LvmVolumeInfo& info : lvmQueryVolumes(kind.volume)) {
        // The volume to be copied may be named by any of its existing copies, not just the first.
        const auto isCopied = [&](const LvmVolumeInfo::Copy& copy) { return copy.name == volume.copied; };
        if (std::none_of(info.copies.begin(), info.copies.end(), isCopied)) continue;
        const std::uint32_t needed = info.definedPages / lvmPagesPerMB;
        // For an original of 100 MB, a file of 100 MB leaves 99 usable and is refused, while one
        // of 101 MB leaves exactly 100 and fits.
        if (usable < needed) return refuseNew(cmd, kind, lvmCopyUnsuitable, volume);
        // A surplus of less than one partition is accepted without a question; from a full
        // partition upwards the administrator has to confirm.
        if (usable < needed + lvmPartitionMB) return RC_OK;
        return admConfirm(cmd, kind.takesLargerCopy, volume.name, volume.copied, usable - needed);
    }
    // No volume has this name among its copies, for instance because it was deleted in the
    // meantime. The definition itself then decides.
    return RC_OK;
}

static AdmRc checkFree(const AdmCmdDesc& cmd, const Kind& kind, const NewVolume& volume)
{
    // The transaction serves this one check and ends with the function, before any volume is made
    // or defined.
    TmTxn txn(HERE);
    const SsRc rc = ssCheckVolumeFree(txn, volume.name, false);
    if (rc == ssOk) return RC_OK;
    // Reported as already defined, so that refuseNew can tell whether the database or the log owns
    // the volume.
    if (rc == ssVolIsDb || rc == ssVolIsLog) return refuseNew(cmd, kind, lvmAlreadyDefined, volume);
    if (rc == ssVolInUse) return admRefuse(cmd, RC_INUSE, ADM_VOLUME_IN_USE, volume.name);
    return rc == ssVolExists ? admRefuse(cmd, RC_EXISTS, ADM_VOLUME_ALREADY_DEFINED, volume.name)
                             : admStorageReply(cmd, rc);
}

static AdmRc readDefinition(AdmCmdDesc& cmd, const Kind& kind, NewVolume& volume)
{
    static constexpr std::uint32_t mostMegabytes = 262'144;
    // DEFINE for volumes and for copies share one handler, so the command's name decides which
    // operands are expected.
    const bool isCopy = cmd.name.ends_with("COPY");
    // The lower limit of 1 keeps 0 free to mean that no size was given. Naming the list keeps its
    // elements alive until admOperands is called; assigning it later from a temporary would not.
    const std::initializer_list<AdmKeyword> keywords = {{"FORMATSIZE", aNumber(volume.megabytes, 1, mostMegabytes)},
                                                        {"FOREGROUND", aYesNo(volume.waits)},
                                                        {"WAIT", aYesNo(volume.waits)}};
    // No limit on length here, so that an overlong name gets the answer about invalid volume names
    // from resolve().
    const AdmValue name = aText(volume.name, SIZE_MAX), copied = aText(volume.copied, SIZE_MAX);
    // A copy names the existing volume first and the new one second. Swapping the two would try to
    // define the original as a copy of the new volume.
    const AdmRc failed = isCopy ? admOperands(cmd, 2, {copied, name}, keywords) : admOperands(cmd, 1, {name}, keywords);
    if (failed) return failed;
    if (const AdmRc rc = admMayWait(cmd, volume.waits)) return rc;
    // The checks that follow work on the full name, so it has to be resolved before them.
    if (const AdmRc rc = resolve(cmd, volume.name)) return rc;
    if (const AdmRc rc = admDemandPlace(cmd, volume.name)) return rc;
    if (const AdmRc rc = checkFree(cmd, kind, volume)) return rc;
    if (!isCopy) return volume.megabytes ? checkSize(cmd, kind, volume) : RC_OK;
    if (const AdmRc rc = resolve(cmd, volume.copied)) return rc;
    // A volume of the other kind counts as not defined: DEFINE DBCOPY cannot copy a volume of the
    // log.
    if (lvmGetVolumeLV(volume.copied) != kind.volume)
        return admRefuse(cmd, RC_NOTFOUND, kind.isNotDefined, volume.copied);
    return volume.megabytes ? checkCopySize(cmd, kind, volume) : RC_OK;
}

template <const Kind& kind> static AdmRc defineVolume(AdmCmdDesc& cmd)
{
    NewVolume volume;
    if (const AdmRc rc = readDefinition(cmd, kind, volume)) return rc;
    // With a size the file is made first and defined afterwards by the lambda in startMaking.
    // Without one the file must exist and is defined directly.
    if (volume.megabytes) return startMaking(cmd, kind, volume);
    // Claims the name for as long as this object lives, which covers the call of add(). Made as a
    // temporary, it would be given up before the volume is defined.
    const ProcVolumeName name(volume.name);
    return name ? add(cmd, kind, volume) : admRefuse(cmd, RC_INUSE, ADM_VOLUME_IN_USE, volume.name);
}

// ---- DELETE --------------------------------------------------------------------------------------------------------

template <const Kind& kind> static AdmRc deleteVolume(AdmCmdDesc& cmd)
{
    std::string name;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, SIZE_MAX)})) return rc;
    if (const AdmRc rc = resolve(cmd, name)) return rc;
    // lvmDelVol is given just the name, so this test is what keeps DELETE DBVOLUME from removing a
    // volume of the log, and the reverse.
    if (lvmGetVolumeLV(name) != kind.volume) return admRefuse(cmd, RC_NOTFOUND, kind.isNotDefined, name);
    ProcessNumber process = 0;
    if (const LvmRc rc = lvmDelVol(name, process))
        return reply(cmd, kind, rc,
                     {{lvmNoRoomToMove, kind.deletionNeedsRoom, kind.noRoom},
                      {lvmMirrorsNotInSync, kind.deletionNeedsCopy, RC_DENIED}},
                     name);
    // A nonzero number means that the deletion is still going on in that process; the volume is
    // gone at once only if it is zero.
    if (process)
        outTextf(cmd.out, kind.isBeingDeleted, name, process);
    else
        outTextf(cmd.out, kind.isDeleted, name);
    return RC_OK;
}

// ---- VARY ----------------------------------------------------------------------------------------------------------

// Reads the operands of VARY. `kind` is only set for volumes of the database and the log.
static AdmRc readVary(AdmCmdDesc& cmd, std::string& name, bool& waits, const Kind*& kind)
{
    if (const AdmRc rc =
            admOperands(cmd, 1, {aText(name, SIZE_MAX)}, {{"FOREGROUND", aYesNo(waits)}, {"WAIT", aYesNo(waits)}}))
        return rc;
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    if (const AdmRc rc = resolve(cmd, name)) return rc;
    const LvId volume = lvmGetVolumeLV(name);
    // For other volumes `kind` is left untouched, so callers must set it to null beforehand.
    if (volume != lvNone) kind = volume == lvDb ? &database : &recoveryLog;
    return RC_OK;
}

static AdmRc varyOnline(AdmCmdDesc& cmd)
{
    std::string name;
    bool waits = false;
    const Kind* kind = nullptr;
    if (const AdmRc rc = readVary(cmd, name, waits, kind)) return rc;
    // Volumes outside database and log are passed on to the storage commands. This must come
    // before `kind` is dereferenced below.
    if (!kind) return admVaryDiskVolume(cmd, name, waits, true);
    ProcessNumber process = 0;
    // The output is handed over only if the command waits, as in EXTEND LOG.
    if (const LvmRc rc = lvmVaryOn(name, process, waits ? cmd.out : nullptr))
        return reply(cmd, *kind, rc,
                     {{lvmAlreadyOnline, ADM_VOLUME_ALREADY_ONLINE, RC_EXISTS},
                      {lvmNotAvailable, ADM_VOLUME_NOT_AVAILABLE, RC_NOTAVAILABLE}},
                     name);
    if (process)
        outTextf(cmd.out, kind->comesOnline, name, process);
    else
        outTextf(cmd.out, SS_VARYON_COMPLETE, name);
    return RC_OK;
}

static AdmRc varyOffline(AdmCmdDesc& cmd)
{
    std::string name;
    bool waits = false; // only for volumes of storage pools
    const Kind* kind = nullptr;
    if (const AdmRc rc = readVary(cmd, name, waits, kind)) return rc;
    if (!kind) return admVaryDiskVolume(cmd, name, waits, false);
    if (const LvmRc rc = lvmVaryOff(name))
        return reply(cmd, *kind, rc,
                     {{lvmAlreadyOffline, ADM_VOLUME_NOT_ONLINE, RC_NOTFOUND},
                      {lvmNoOtherCopy, kind->offlineNeedsSync, RC_DENIED},
                      {lvmOnlyCopy, kind->offlineNeedsCopy, RC_DENIED}},
                     name);
    // Taking a volume offline involves no process, so the answer is final, and WAIT has no effect
    // on volumes of the database and the log.
    return admTell(cmd, RC_OK, kind->isOffline, name);
}

// ---- QUERY ---------------------------------------------------------------------------------------------------------

using Volume = const LvmVolumeInfo&;

template <std::size_t copy> static Cell copyName(Volume volume)
{
    // A volume with fewer copies leaves the cell empty, which also guards the index: with one
    // copy, copyName<1> and copyName<2> read nothing.
    return copy < volume.copies.size() ? Cell(volume.copies[copy].name) : Cell();
}

template <std::size_t copy> static Cell copyState(Volume volume)
{
    if (copy >= volume.copies.size()) return RESP_UNDEFINED;
    const LvmCopyState state = volume.copies[copy].state;
    // Any state other than synced or stale is shown as offline, so a new state would appear as
    // offline until it is added here and in copyStateCode.
    return state == LvmCopyState::synced ? RESP_SYNCD : state == LvmCopyState::stale ? RESP_STALE : RESP_OFFLINE;
}

template <std::size_t copy> static Cell copyStateCode(Volume volume) // fixed: used by programs
{
    // Has a code of its own, so that a copy that does not exist can be told from one that is
    // offline, which is 21.
    if (copy >= volume.copies.size()) return 23;
    const LvmCopyState state = volume.copies[copy].state;
    return state == LvmCopyState::synced ? 22 : state == LvmCopyState::stale ? 20 : 21;
}

static Cell megabytes(std::uint32_t pages) { return pages / lvmPagesPerMB; }

// Shows three copies per volume, with the numeric states in the GUI format alone. Free space is
// subtracted in pages and then rounded down: with 10 MB defined and 3.5 MB allocated, the columns
// show 10, 3 and 6, which do not add up.
static constexpr AdmColumn<LvmVolumeInfo> volumeColumns[] = {
    {{HD_VOLNAME_COPY1, 16, alignLeft, 300}, inAll, copyName<0>},
    {{HD_COPY_STATUS, 9, alignLeft, 303}, inAll, copyState<0>},
    {{HD_COPY_STATUS_GUI, 5, alignLeft, 306}, inGui, copyStateCode<0>},
    {{HD_COPY2_NAME, 16, alignLeft, 301}, inAll, copyName<1>},
    {{HD_COPY_STATUS, 9, alignLeft, 304}, inAll, copyState<1>},
    {{HD_COPY_STATUS_GUI, 5, alignLeft, 307}, inGui, copyStateCode<1>},
    {{HD_COPY3_NAME, 16, alignLeft, 302}, inAll, copyName<2>},
    {{HD_COPY_STATUS, 9, alignLeft, 305}, inAll, copyState<2>},
    {{HD_COPY_STATUS_GUI, 5, alignLeft, 308}, inGui, copyStateCode<2>},
    {{HD_AVAIL_SPACE_MB, 8, alignRight, 309}, inLong, [](Volume v) { return megabytes(v.definedPages); }},
    {{HD_ALLOCATED_SPACE_MB, 8, alignRight, 310}, inLong, [](Volume v) { return megabytes(v.allocatedPages); }},
    {{HD_FREE_SPACE_MB, 8, alignRight, 311},
     inLong,
     [](Volume v) { return megabytes(v.definedPages - v.allocatedPages); }},
};

template <const Kind& kind> static AdmRc queryVolumes(AdmCmdDesc& cmd)
{
    // Stays in place if no name is given, so the command then lists all volumes of the kind.
    std::string pattern = "*";
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aText(pattern, longestName)}, {{"FORMAT", aFormat(format)}})) return rc;
    // Stored names are full names, so a relative pattern matches through its resolved form. The
    // typed form is tried as well, so that a pattern such as * is not confined to the instance's
    // folder.
    const std::string typed = encodePattern(pattern), full = encodePattern(psInInstance(pattern));
    const auto fits = [&](const LvmVolumeInfo::Copy& copy) {
        return matchPattern(copy.name, typed) || matchPattern(copy.name, full);
    };
    AdmTable<LvmVolumeInfo> table(cmd, volumeColumns, format);
    for (const LvmVolumeInfo& volume : lvmQueryVolumes(kind.volume))
        if (std::any_of(volume.copies.begin(), volume.copies.end(), fits)) table.put(volume);
    return table.isEmpty() ? admRefuse(cmd, RC_NOTFOUND, ADM_NO_MATCH) : RC_OK;
}

// DEFINE DBVOLUME and DEFINE DBCOPY lead to the same function, which tells them apart by the
// ending COPY; a renamed command has to keep that ending. VARY needs no kind here, since readVary
// finds it from the volume.
static const AdmCommands commands{
    {"DEFINE DBVOLUME", defineVolume<database>},
    {"DEFINE LOGVOLUME", defineVolume<recoveryLog>},
    {"DEFINE DBCOPY", defineVolume<database>},
    {"DEFINE LOGCOPY", defineVolume<recoveryLog>},
    {"DELETE DBVOLUME", deleteVolume<database>},
    {"DELETE LOGVOLUME", deleteVolume<recoveryLog>},
    {"VARY ONLINE", varyOnline},
    {"VARY OFFLINE", varyOffline},
    {"QUERY DBVOLUME", queryVolumes<database>},
    {"QUERY LOGVOLUME", queryVolumes<recoveryLog>},
};
