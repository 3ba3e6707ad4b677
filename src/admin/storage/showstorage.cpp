// SHOW commands for storage pools and volumes.
#include "admin/show.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfquery.h"
#include "device/pvr.h"
#include "kernel/options.h"
#include "policy/pmpools.h"
#include "storage/sequential/as.h"
#include "storage/ssactive.h"

// Answers SHOW commands about volumes in use, mounts, transfers, volume contents and storage
// pools, turning lists from the storage and PVR calls, or rows from the tables, into text.
// Handlers that need no operands take just the output stream and are adapted by show<>; the others
// take the whole command and return its result code. readVolume is the shared step from a volume
// name to its PoolVolume for the commands on one volume. showPools loads the pools and passes
// them, with its transaction, through showPool to showVolumeCounts.
static const char* trueOrFalse(bool is) { return is ? "True" : "False"; }

// ---- Volumes in use ------------------------------------------------------------------------------------------------

static void showUse(OutStreamDesc* out, const AsUse& use)
{
    outPrintf(out, "Volume %s(%u): Session=%u, Process=%u, Mode=%s, PoolId=%d~", use.name.c_str(), use.volume,
              use.user.session, use.user.process, use.isOutput ? "Output" : "Input", use.pool);
}

static void showAcquired(OutStreamDesc* out)
{
    // Taken once into a local list, so the heading and the lines below it come from the same
    // state.
    const std::vector<AsUse> uses = asListUses();
    outPrintf(out, uses.empty() ? "~No acquired removable volumes.~~" : "~Acquired removable volumes:~~");
    for (const AsUse& use : uses) {
        showUse(out, use);
        int number = 0;
        // Waiters are looked up by volume name, not by id, and their numbering starts again at 0
        // for the next volume. A state other than inputAccessWait is printed as output.
        for (const Media& one : mediaWaitersFor(use.name))
            outPrintf(out, "--REQ(%d)--> Session=%u, Process=%u, mode %s~", number++, one.user.session,
                      one.user.process, one.state == MediaState::inputAccessWait ? "input" : "output");
    }
}

static void showMounted(OutStreamDesc* out)
{
    bool isFirst = true;
    for (const PvrMount& mount : pvrListMounts()) {
        // A mount that has no volume yet is merely reserved and does not belong in this list.
        if (mount.volume.empty()) continue;
        // The exchange prints the heading just before the first mount that has a volume. If there
        // is none, isFirst is still true after the loop and selects the message for an empty list.
        if (std::exchange(isFirst, false)) outPrintf(out, "~Mounted (or mount in progress) volumes:~~");
        outPrintf(out, "Volume %s: Session=%u, Process=%u, MountMode=%s, ClassName=%s~", mount.volume.c_str(),
                  mount.user.session, mount.user.process, mount.mode == PvrMode::read ? "Read-only" : "Read/Write",
                  mount.devClass->name.c_str());
    }
    if (isFirst) outPrintf(out, "~No mounted (or mount in progress) volumes.~~");
}

static void showMountQueue(OutStreamDesc* out)
{
    const std::vector<PvrWaiter> waiters = pvrListWaiters();
    outPrintf(out, waiters.empty() ? "~Mount point queue empty.~~" : "~Mount Point Queue:~~");
    // Printed in the order in which pvrListWaiters returns them; nothing is sorted by priority
    // here.
    for (const PvrWaiter& one : waiters)
        outPrintf(out, "Priority %u --> Session=%u, Process=%u, ClassName=%s~", static_cast<unsigned>(one.rank),
                  one.user.session, one.user.process, one.className.c_str());
}

// Tests the detection of deadlocks.
static AdmRc showDeadlocks(AdmCmdDesc& cmd)
{
    // Operands that are left out keep the value 0. As the accepted range starts at 1, a 0 can only
    // mean the end of the ids.
    std::uint32_t volumes[4] = {};
    // Makes the operand reader that stores into slot i; it captures the array by reference.
    const auto id = [&](std::size_t i) { return aNumber(volumes[i], 1, UINT32_MAX); };
    if (const AdmRc rc = admOperands(cmd, 2, {id(0), id(1), id(2), id(3)})) return rc;
    // For the operands 7 and 9 the array is {7, 9, 0, 0}, so end points at the third slot and {7,
    // 9} is passed on. With four ids no 0 is found and end is the end of the array.
    const auto end = std::find(std::begin(volumes), std::end(volumes), 0U);
    asShowVolDeadlock(cmd.out, {std::begin(volumes), end});
    return RC_OK;
}

// ---- Transfers -----------------------------------------------------------------------------------------------------

static void showSessions(OutStreamDesc* out)
{
    // One copy of the list serves both the choice of heading and the lines.
    const std::vector<SsActivity> all = ssListActivities();
    outPrintf(out, all.empty() ? "~No storage service sessions active.~~" : "~Storage Service Sessions:~~");
    for (const SsActivity& one : all)
        outPrintf(out,
                  "ssSession %u(smSession %u) --> Process=%u, Operation=%s, PoolId=%d, SegGroupId=%llu, "
                  "BytesTransferred=%llu~",
                  one.number, one.user.session, one.user.process, one.isStored ? "Store" : "Retrieve", one.pool,
                  static_cast<unsigned long long>(one.group), static_cast<unsigned long long>(one.bytes));
}

static void showOpenSegments(OutStreamDesc* out)
{
    // Sessions without a segment are passed over, and no heading or closing message is printed, so
    // the output is empty when no segment is open. SessId is the same number that showSessions
    // prints as ssSession.
    for (const SsActivity& one : ssListActivities())
        if (one.segment)
            outPrintf(out, "  VolId=%u, Start=%u, Offset=%u, SessId=%u~", one.segment->volume, one.segment->start,
                      one.segment->offset, one.number);
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

static AdmRc readVolume(AdmCmdDesc& cmd, TmTxnDesc* txn, PoolVolume& volume,
                        const std::vector<AdmKeyword>& keywords = {})
{
    std::string name;
    // The keywords are read in the same call as the name, so the variables they point to are set
    // by the time the volume is looked up. An operand error returns before the lookup.
    const AdmRc rc = admOperands(cmd, 1, {aText(name, ssLongestVolName)}, keywords);
    return rc ? rc : ssFindVolume(cmd, txn, name, volume);
}

static AdmRc showVolumeInUse(AdmCmdDesc& cmd)
{
    PoolVolume volume;
    // Stays false unless REMOVE=YES is given; YES is the one word that the keyword accepts.
    bool removes = false;
    TmTxn txn(HERE);
    if (const AdmRc rc = readVolume(cmd, txn, volume, {{"REMOVE", aWord<bool>(removes, {{"YES", 3, true}})}}))
        return rc;
    // The list of uses belongs to sequential storage, so for other volumes the command ends here
    // with success, and REMOVE has no effect.
    if (volume.strategy != Strategy::sequential) {
        outPrintf(cmd.out, "Volume %s is not sequential.~", volume.name.c_str());
        return RC_OK;
    }
    bool isUsed = false;
    // One volume can have several uses, so the loop goes on after the first match. It runs before
    // the removal below, so the output still shows the uses that are about to be dropped.
    for (const AsUse& use : asListUses()) {
        if (use.volume != volume.id) continue;
        isUsed = true;
        showUse(cmd.out, use);
    }
    if (!isUsed) outPrintf(cmd.out, "Volume %s is not currently in use.~", volume.name.c_str());
    // asForgetUses is not called at all without REMOVE=YES, and the message depends on its result.
    if (removes && asForgetUses(volume.id))
        outPrintf(cmd.out, "Volume %s is no longer listed as in use.~", volume.name.c_str());
    return RC_OK;
}

static void showLeased(OutStreamDesc* out)
{
    TmTxn txn(HERE);
    const std::vector<std::uint32_t> volumes = ssListLeases();
    outPrintf(out, volumes.empty() ? "~No leased volumes.~~" : "~Leased volumes:~~");
    for (const std::uint32_t id : volumes) {
        VolumeName volume{id};
        // An id whose name cannot be fetched is left out. The heading was chosen from the list of
        // ids, so it can stand with fewer lines below it than there are leases.
        if (volumeNames.fetch(txn, volume) == tbOk) outPrintf(out, "%s(%u)~", volume.name.c_str(), id);
    }
}

static AdmRc showErrors(AdmCmdDesc& cmd)
{
    // 0 stands for no volume given. The range of the operand starts at 0 too, so entering 0 does
    // no more than list the entries.
    std::uint32_t volume = 0;
    bool removes = false;
    if (const AdmRc rc =
            admOperands(cmd, 0, {aWord<bool>(removes, {{"REMOVEVOL", 3, true}}), aNumber(volume, 0, UINT32_MAX)}))
        return rc;
    outPrintf(cmd.out, "Scratch Volume Error List~Max %d errors allowed~~",
              static_cast<int>(options.scratchVolumeErrors));
    // The entry is dropped before the list is read, so the listing below shows the state after the
    // removal. Both formats take the same single argument.
    if (volume) outPrintf(cmd.out, asForgetErrors(volume) ? "Removing volId %u~" : "Didn't find entry %u~", volume);
    const std::vector<AsErrors> all = asListErrors();
    if (all.empty()) outPrintf(cmd.out, "No entries found on scratch volume error list~");
    for (const AsErrors& one : all)
        outPrintf(cmd.out, "VolId [%u] for volume [%s] has [%u] error(s).~", one.volume, one.name.c_str(), one.count);
    outPrintf(cmd.out, "Scratch Volume Error Listing complete~");
    return RC_OK;
}

// ---- Contents of a volume ------------------------------------------------------------------------------------------

static AdmRc showContents(AdmCmdDesc& cmd)
{
    PoolVolume volume;
    TmTxn txn(HERE);
    if (const AdmRc rc = readVolume(cmd, txn, volume)) return rc;
    // Set by the scan in the loop header and read after the loop to learn whether the rows ran out
    // or the read failed.
    TbRc rc;
    const bool isDisk = volume.strategy == Strategy::disk;
    // Disk and sequential volumes keep their contents in separate tables with the same row type,
    // so one loop serves both.
    for (const VolumeContent& one : (isDisk ? diskContents : sequentialContents).scan(txn, rc, volume.id)) {
        // The writer is looked up for sequential volumes alone. When it is empty, both trailing %s
        // print nothing, so the line ends after the offset.
        const std::string writer = isDisk ? "" : asWriterOf(txn, one.volume, one.start, one.offset);
        outPrintf(cmd.out, "BfId=%llu, Segment=%u, Start=%u, Offset=%u%s%s~", static_cast<unsigned long long>(one.id),
                  one.number, one.start, one.offset, writer.empty() ? "" : ", Drive=", writer.c_str());
    }
    // Rows printed before a failed read remain in the output; the reply then reports the failure.
    return admReply(cmd, admAnswerOfTable(rc));
}

// ---- Pools ---------------------------------------------------------------------------------------------------------

static void showVariables(OutStreamDesc* out)
{
    StorageGlobals all;
    TmTxn txn(HERE);
    if (!txn || storageGlobals.fetch(txn, all) != tbOk) return;
    // The stored values are the next ids to be given out, so the last one used lies one step back.
    // Class, pool and volume ids count upwards: nextPool=5 prints HwmPoolId=4. Ids of copy and
    // active-data pools count downwards: nextCopyPool=-3 prints LwmCopyPoolId=-2.
    outPrintf(out,
              "~Storage Service Global Variables:~~HwmClassId=%u, HwmPoolId=%d, LwmCopyPoolId=%d, "
              "LwmActiveDataPoolId=%d, HwmVolId=%u~",
              all.nextClass - 1, all.nextPool - 1, all.nextCopyPool + 1, all.nextActivePool + 1, all.nextVolume - 1);
}

// Counts the volumes of one pool by reading the status of each. Of five volumes, two scratch and
// one empty, it prints NumDefVols=3, NumEmptyVols=1 and NumScratchVols=2. The empty count overlaps
// the other two, as a scratch volume can be empty as well.
static void showVolumeCounts(OutStreamDesc* out, TmTxnDesc* txn, const StoragePool& pool)
{
    TbRc rc;
    unsigned all = 0, empty = 0, scratch = 0;
    for (const PoolContent& one : poolContents.scan(txn, rc, pool.id)) {
        VolumeName name{one.volume};
        VolumeStatus status;
        // A volume whose name or status cannot be read is missing from all three counts, so the
        // totals can be lower than the number of rows in poolContents.
        if (volumeNames.fetch(txn, name) != tbOk ||
            ssGetVolumeStatus(txn, {name.name, one.volume, pool.id, pool.strategy}, status) != ssOk)
            continue;
        all++;
        if (status.state == VolumeState::empty) empty++;
        // The sequential part of the status may be absent, so it is tested before it is used.
        if (status.sequential && status.sequential->isScratch) scratch++;
    }
    // Disk pools get the plain count; the figures for defined, empty and scratch volumes are
    // printed for the other strategies.
    if (pool.strategy == Strategy::disk) return outPrintf(out, "        DS Extension: VolCount=%u~", all);
    outPrintf(out, "        AS Extension: NumDefVols=%u, NumEmptyVols=%u, NumScratchVols=%u~", all - scratch, empty,
              scratch);
}

static void showPool(OutStreamDesc* out, TmTxnDesc* txn, const StoragePool& pool)
{
    // ssNoReclaimLimit is a marker and not a quantity, so it is shown as a word.
    const std::string limit =
        pool.offsiteReclaimLimit == ssNoReclaimLimit ? "NoLimit" : std::to_string(pool.offsiteReclaimLimit);
    // Decoded once, for both the count and the list. A comma follows every id, including the last:
    // the ids -1 and -2 print as (-1),(-2),
    const PoolIds copies = pmDecodePools(pool.copyPools);
    std::string list;
    for (const std::int32_t id : copies) list += "(" + std::to_string(id) + "),";
    outPrintf(out, "  -> Pool %s(%d): Strategy=%d, ClassId=%u, ClassName=%s,~", pool.name.c_str(), pool.id,
              static_cast<int>(pool.strategy), pool.classId, ssClassName(txn, pool.classId).c_str());
    outPrintf(out, "        Next=%d, ReclaimPool=%d, HighMig=%d, LowMig=%d, MigProcess=%u, Access=%d,~", pool.next,
              pool.reclaimPool, pool.highMig, pool.lowMig, pool.migrationProcesses, static_cast<int>(pool.access));
    outPrintf(out, "        MaxSize=%llu, Cache=%d, Collocate=%d, Reclaim=%d, MaxScratch=%u,~",
              static_cast<unsigned long long>(pool.maxSize), pool.caches, static_cast<int>(pool.collocation),
              pool.reclaimPct, pool.maxScratch);
    outPrintf(out, "        ReuseDelay=%u, crcData=%s, verifyData=%s,~", pool.reuseDelayDays, trueOrFalse(pool.hasCrc),
              trueOrFalse(pool.verifies));
    outPrintf(out, "        ReclaimProcess=%u, OffsiteReclaimLimit=%s, ReclamationType=%d~", pool.reclaimProcesses,
              limit.c_str(), pool.reclamationType);
    outPrintf(out, "        CopyPoolCount=%zu, CopyPoolIdList=%s, CopyContinue=%s~", copies.size(), list.c_str(),
              pool.copyContinues ? "Yes" : "No");
    // A count of zero converts to False and any other count to True, so the flag has no field of
    // its own.
    outPrintf(out, "        Shreddable=%s, shredCount=%u~", trueOrFalse(pool.shredCount), pool.shredCount);
    showVolumeCounts(out, txn, pool);
}

static void showPools(OutStreamDesc* out)
{
    // The pools are collected into a vector before printing starts, as showPool goes on to read
    // other tables in the same transaction.
    std::vector<StoragePool> pools;
    TmTxn txn(HERE);
    if (!txn) return;
    (void)storagePools.list(txn, pools);
    for (const StoragePool& pool : pools) showPool(out, txn, pool);
}

// The server formats no volumes for storage agents.
static void showFormats(OutStreamDesc* out) { outPrintf(out, "No stg pools have run a lfvol format process.~"); }

// Several names lead to one handler, such as SHOW ASACQUIRED and SHOW ASVOL, so a change to
// showAcquired alters both commands. The entries without show<> read operands or return their own
// result.
static const AdmCommands commands{
    {"SHOW ASACQUIRED", show<showAcquired>},  {"SHOW ASVOL", show<showAcquired>},
    {"SHOW ASMOUNTED", show<showMounted>},    {"SHOW ASQUEUED", show<showMountQueue>},
    {"SHOW SCRATCHVOLERR", showErrors},       {"SHOW SCRATCHVOLUMEERR", showErrors},
    {"SHOW SSLEASED", show<showLeased>},      {"SHOW SSPOOL", show<showPools>},
    {"SHOW SSVARS", show<showVariables>},     {"SHOW VOLINUSE", showVolumeInUse},
    {"SHOW VOLSEGS", showContents},           {"SHOW VOLUMEINUSE", showVolumeInUse},
    {"SHOW VOLUMESEGMENTS", showContents},    {"SHOW VOLDEADLOCK", showDeadlocks},
    {"SHOW SSSESSION", show<showSessions>},   {"SHOW SSOPENSEGS", show<showOpenSegments>},
    {"SHOW LFFORMATPROC", show<showFormats>},
};
