// AUDIT VOLUME. Each volume with files is audited by a process of its own.
#include "admin/storage/storagecommands.h"
#include "bitfile/bfaudit.h"
#include "bitfile/bfcopy.h"
#include "bitfile/bfreadable.h"
#include "bitfile/bfshred.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imresolve.h"
#include "inventory/imretention.h"
#include "kernel/bytes.h"
#include "kernel/serverstate.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "movement/moveprocess.h"
#include "movement/restoreplan.h"
#include "output/format.h"
#include "output/stream.h"
#include "platform/point.h"
#include "process/process.h"
#include "storage/sequential/asretention.h"
#include "storage/ssformat.h"

namespace
{
// A preview takes the same decisions as yes and reports them, but audit() does not hand its result
// to change().
enum class Fix { no, yes, preview };
struct AuditOptions {
    Fix fix = Fix::no;
    bool takesFiles = false, takesPhysical = false;
    bool forcesDeletion = false, bypassesIo = false;
    bool keepsToRange = false, skipsPartial = false, isQuiet = false;
    ObjectRange range{};
    // Also true for a preview, so this alone must not permit a change; code that writes has to be
    // kept from previews by a test of its own, as in audit().
    bool fixes() const { return fix != Fix::no; }
};

struct Audited : BfAudited {
    bool stays = false; // bad, but not to be deleted
};

// State of the audit of one volume. run() walks through the bitfiles and gives them to audit(),
// which reads one, lets decide() choose what to delete, reports it and has change() write the
// result. The counters are atomic because text() can be asked for the status while run() is still
// raising them.
class VolumeAudit final : public ProcStatus
{
public:
    VolumeAudit(const AuditOptions& options, const PoolVolume& volume, std::string pool)
        : options(options), volume(volume), pool(std::move(pool)), lease(volume.id, VolumeWork::audit)
    {
        countsItems = true;
    }
    std::string text() override;
    void cancel() override { session.cancel(); }
    bool run();

    const AuditOptions options;
    const PoolVolume volume;
    const std::string pool;
    // Taken by the constructor and held as long as the object exists. It can fail, so beginAudit()
    // tests it before it starts any work.
    const SsLease lease;

private:
    BfRc audit(const BfContent& bitfile);
    bool isPassedOver(const BfContent& bitfile, BfRc& rc);
    BfRc decide(const BfContent& bitfile, std::vector<Audited>& objects);
    void tell(const Audited& object);
    void count(const std::vector<Audited>& objects);
    BfRc change(const BfContent& bitfile, const std::vector<Audited>& objects);
    BfRc correct(TmSteps& changes, const std::vector<Audited>& objects);

    BfSession session;
    TmTxn txn{HERE};                       // only for reading
    std::atomic<std::uint64_t> current{0}; // size of the current bitfile
    std::atomic<std::uint32_t> damaged{0}, repaired{0}, deleted{0}, headers{0}, skipped{0}; // numbers of files
    // A part of skipped. It is not atomic, since text() does not show it.
    unsigned unread = 0; // files skipped, since one of their volumes cannot be read
};
} // namespace

// ---- Answers -------------------------------------------------------------------------------------------------------

static BfRc unlessGone(ImRc rc) { return rc == imNotFound ? bfOk : imBfRcOf(rc); }

static Message<Text> messageOf(BfRc rc)
{
    static constexpr MoveEnd<Text> ends[] = {
        {bfCancelled, ADM_AUDITVOL_CANCELLED},       {bfUnavailable, ADM_AUDITVOL_MEDIA_ACCESS},
        {bfNoDrive, ADM_AUDITVOL_MP_NOT_AVAILABLE},  {bfLockConflict, ADM_AUDITVOL_LOCK_CONFLICT},
        {bfNoMemory, ADM_AUDITVOL_NO_MEMORY},        {bfNoLogSpace, ADM_AUDITVOL_NO_LOG_SPACE},
        {bfNoDbSpace, ADM_AUDITVOL_NO_DB_LOG_SPACE}, {bfAborted, BF_VOL_TXN_ABORTED}};
    return bfMessageOf(rc, ends, ADM_AUDITVOL_INTERNAL_ERROR);
}

// ---- One bitfile ---------------------------------------------------------------------------------------------------

static std::uint32_t countBad(const std::vector<Audited>& objects, bool stay)
{
    return static_cast<std::uint32_t>(std::count_if(
        objects.begin(), objects.end(), [=](const Audited& object) { return object.isBad() && object.stays == stay; }));
}

static std::uint32_t countHeaders(const std::vector<Audited>& objects)
{
    return static_cast<std::uint32_t>(std::count_if(objects.begin(), objects.end(), [](const Audited& object) {
        return object.health == BfHealth::wrongHeaderSize;
    }));
}

// True means that the caller is finished with this bitfile, either because it is left out or
// because its files could not be looked up. rc tells the two apart: it is bfOk in the first case
// and the error in the second.
bool VolumeAudit::isPassedOver(const BfContent& bitfile, BfRc& rc)
{
    const bool isPartial = options.skipsPartial && bitfile.segments > 1;
    if (!isPartial && !options.keepsToRange) return false;
    std::vector<std::uint64_t> objects;
    rc = bfResolveSuperBitfile(txn, bitfile.id, objects);
    if (rc == bfNotFound) rc = bfOk;
    if (rc) return true;
    // The first file in the list stands for the whole bitfile. With a range of 100 to 200, a
    // bitfile that starts with file 90 is left out, and one that starts with 100 or 200 is not.
    const bool isOutside =
        options.keepsToRange && (objects.front() < options.range.low || objects.front() > options.range.high);
    if (!isPartial && !isOutside) return false;
    items += objects.size();
    // Files out of range count as examined, but not as skipped, even if the bitfile is partial as
    // well. A partial bitfile of three files within the range adds 3 to both numbers.
    if (!isOutside) skipped += static_cast<std::uint32_t>(objects.size());
    return true;
}

// A cached copy in a primary pool does not count as primary, so decide() lets its bad files stay,
// apart from unknown ones.
static bool isPrimary(const BfContent& bitfile)
{
    return poolTypeOf(bitfile.pool) == PoolType::primary && !bitfile.isCached;
}

// Without a backup row the object cannot be in a group. Any other failure of the lookup counts as
// membership, so that in doubt the file stays.
static bool isInGroup(TmTxnDesc* txn, std::uint64_t id)
{
    BackupObject backup;
    const ImRc rc = imGetBackupRow(txn, id, backup);
    return rc ? rc != imNotFound : (imGetGroupMap(backup) & (imPeerMember | imPeerLeader)) != 0;
}

// Decides which bad files FIX=YES deletes.
BfRc VolumeAudit::decide(const BfContent& bitfile, std::vector<Audited>& objects)
{
    BfReadTest copies(session, txn, {}, options.fix != Fix::preview);
    for (Audited& object : objects) {
        if (!object.isBad()) continue;
        object.stays = !options.fixes() || (object.health == BfHealth::unreadable && !options.forcesDeletion);
        // When fixing, an unknown file gets past the tests below with stays still false, so it is
        // deleted without asking for its pool, retention, group or copies.
        if (object.stays || object.health == BfHealth::unknown) continue;
        // From here on the file is deleted only if it is held in a primary pool and retention
        // permits it. If the inventory no longer has the file, retention is no obstacle:
        // unlessGone() turns that answer into bfOk.
        object.stays = !isPrimary(bitfile) || unlessGone(imCheckRetention(txn, object.id)) != bfOk;
        // FORCEDELETION=YES skips the tests for groups and other copies, but not those for the
        // pool and retention.
        if (object.stays || options.forcesDeletion) continue;
        object.stays = isInGroup(txn, object.id);
        if (object.stays) continue;
        // Looks for another copy of the file. Only bfNotFound and bfDamaged lead to deletion;
        // success, and also an error such as a missing drive, lets the file stay, and change()
        // then treats this copy as damaged.
        const BfRc rc = copies.find(object.id);
        // A cancelled search has decided nothing. Taken as an ordinary result, it would let the
        // file stay and the audit go on.
        if (rc == bfCancelled) return rc;
        object.stays = rc != bfNotFound && rc != bfDamaged;
    }
    return bfOk;
}

void VolumeAudit::tell(const Audited& object)
{
    ImObjectInfo info;
    if (options.isQuiet || object.health == BfHealth::good || imResolveObjectInfo(txn, object.id, info) != imOk) return;
    if (object.health == BfHealth::wrongHeaderSize)
        return outMsgf(options.fixes() ? ADM_AUDITVOL_RESET_HDRSIZE_FIX : ADM_AUDITVOL_RESET_HDRSIZE_NOFIX, volume.name,
                       info.node, info.kind, info.filespace, info.object, info.fs);
    if (object.health == BfHealth::unreadable)
        outMsgf(ADM_AUDITVOL_IO_ERROR, volume.name, info.node, info.kind, info.filespace, info.object, info.fs);
    // A file that could not be read and stays has been told of by the I/O error alone. If it is to
    // be deleted, the message on deletion follows.
    if (object.health == BfHealth::unreadable && object.stays) return;
    outMsgf(!options.fixes() ? ADM_AUDITVOL_FILE_NOFIX
            : object.stays   ? ADM_AUDITVOL_FILE_FIXDAMAGED
                             : ADM_AUDITVOL_FILE_FIX,
            volume.name, info.node, info.kind, info.filespace, info.object, info.version, info.versions, info.fs);
}

// Works within the steps of the caller and does not end them; that is left to change(), which
// returns without doing so if this fails.
BfRc VolumeAudit::correct(TmSteps& changes, const std::vector<Audited>& objects)
{
    for (const Audited& object : objects) {
        std::uint32_t gone = 0;
        ImRc rc = imOk;
        if (object.health == BfHealth::wrongHeaderSize)
            rc = imSetHeaderSize(changes.txn(), object.id, object.headerSize);
        else if (object.isBad() && !object.stays)
            rc = imDeleteWithDependents(changes, {.id = object.id, .process = this}, gone);
        if (const BfRc failed = unlessGone(rc)) return failed;
        deleted += gone;
        // An unknown file that the deletion did not find either exists only in storage, so it is
        // destroyed there directly and counted as one.
        if (rc != imNotFound || object.health != BfHealth::unknown) continue;
        if (const BfRc failed = bfDestroyUnknown(changes.txn(), object.id)) return failed;
        deleted++;
    }
    return bfOk;
}

// With FIX=YES, corrects or deletes objects. Even with FIX=NO, marks the copy if it is damaged, or removes a wrong
// mark.
BfRc VolumeAudit::change(const BfContent& bitfile, const std::vector<Audited>& objects)
{
    // The copy counts as damaged if a file in it is bad and stays, unknown ones aside. If the same
    // run deletes all its bad files, the rest is good and a mark from earlier is taken away.
    const bool isDamaged = std::any_of(objects.begin(), objects.end(), [](const Audited& object) {
        return object.stays && object.health != BfHealth::unknown;
    });
    const bool corrects = options.fixes() && (countBad(objects, false) || countHeaders(objects));
    // With BYPASSIO=YES no data were read, so the audit cannot tell whether the copy is damaged
    // and leaves the mark as it is.
    const bool marks = !options.bypassesIo;
    if (!corrects && (!marks || isDamaged == bitfile.isDamaged)) return bfOk;
    TmSteps changes(HERE);
    if (corrects)
        if (const BfRc rc = correct(changes, objects)) return rc;
    bool hasChanged = false;
    // The mark comes after the deletions, which can have removed the bitfile itself; bfNotFound is
    // therefore no failure.
    const BfRc failed = marks ? bfSetDamaged(changes.txn(), bitfile.pool, bitfile.id, isDamaged, hasChanged) : bfOk;
    if (failed && failed != bfNotFound) return failed;
    if (const TmRc rc = changes.end()) return rc == tmAborted ? bfAborted : bfInternal;
    // Counts as repaired when the mark was wrong and nothing else had to be corrected. The whole
    // number of files is added, since the mark applies to the copy and not to a single file.
    if (hasChanged && !isDamaged && !corrects) repaired += static_cast<std::uint32_t>(objects.size());
    return bfOk;
}

BfRc VolumeAudit::audit(const BfContent& bitfile)
{
    BfRc rc = bfOk;
    if (isPassedOver(bitfile, rc)) return rc;
    std::vector<BfAudited> found;
    current = bitfile.size;
    rc = bfAuditCopy(session, bitfile,
                     {.asksInventory = options.takesFiles,
                      .readsData = !options.bypassesIo,
                      .readsGaps = options.takesPhysical,
                      .reports = !options.isQuiet},
                     found);
    current = 0;
    // The bitfile was deleted after it had been listed. This must not be returned as it is, since
    // run() takes bfNotFound for the end of the list.
    if (rc == bfNotFound) {
        outMsgf(ADM_AUDITVOL_BITFILE_NOT_FOUND, highOf(bitfile.id), lowOf(bitfile.id), volume.name);
        return bfOk;
    }
    if (rc) return rc;
    std::vector<Audited> objects;
    for (const BfAudited& object : found) objects.push_back({object});
    // The order matters: tell() needs the verdicts of decide(), and it looks the names up in the
    // inventory before change() deletes the entries.
    if (const BfRc failed = decide(bitfile, objects)) return failed;
    for (const Audited& object : objects) tell(object);
    if (options.fix == Fix::preview)
        deleted += countBad(objects, false);
    else if (const BfRc failed = change(bitfile, objects))
        return failed;
    items += objects.size();
    damaged += countBad(objects, true);
    headers += countHeaders(objects);
    return bfOk;
}

// ---- One volume ----------------------------------------------------------------------------------------------------

std::string VolumeAudit::text()
{
    const std::string size = current ? outFmtNumber64(current) : outGetMsgText(RESP_NONE);
    const auto files = static_cast<unsigned>(items);
    return options.fixes() ? outGetMsgText(ADM_AUDITVOL_PROC_STATUS_FIX, volume.name, pool, files, deleted.load(),
                                           skipped.load(), size)
                           : outGetMsgText(ADM_AUDITVOL_PROC_STATUS_NOFIX, volume.name, pool, files, damaged.load(),
                                           skipped.load(), size);
}

// Whether files could not be read because they continue on volumes that are offsite.
static bool continueOffsite(TmTxnDesc* txn, std::uint32_t volume)
{
    BfVolumes others;
    (void)afGetSpanningVolumes(txn, volume, others);
    const auto has = [&](VolumeAccess access) {
        return std::any_of(others.begin(), others.end(), [=](auto id) { return bfAccessOf(txn, id) == access; });
    };
    // One volume that is unavailable or destroyed is enough for false, since the gap then has a
    // cause other than offsite storage. Offsite and readable neighbours give true; offsite and
    // destroyed ones give false.
    return bfCanReadVolume(txn, volume) && has(VolumeAccess::offsite) && !has(VolumeAccess::unavailable) &&
           !has(VolumeAccess::destroyed);
}

// Audits the volume from its first bitfile to its last and returns whether this succeeded.
// bfNotFound from contents.next() is the regular end; other results are reported by messageOf()
// and give false.
bool VolumeAudit::run()
{
    (void)POINT("adm.auditvol");
    bfTellSpanningVolumes(nullptr, BF_AUDITVOL_REQUIRED, volume.id);
    const bool hasDates = volume.strategy == Strategy::sequential;
    const SsRc held = hasDates ? asAuditVolRetention("AUDIT VOLUME", volume.id, options.fix == Fix::yes) : ssOk;
    BfContents contents(txn, volume.id);
    BfContent bitfile;
    BfRc rc = bfStorageRc(held);
    while (!rc && !(rc = contents.next(bitfile))) {
        rc = isCancelled() ? bfCancelled : audit(bitfile);
        // The continue statement tests the loop condition again, so an unavailable volume ends the
        // audit if the bitfile lies wholly in one segment. With several segments another volume
        // may be the one that is missing, so the bitfile is skipped and the rest is still audited.
        if (rc != bfUnavailable || bitfile.segments == 1) continue;
        std::vector<std::uint64_t> objects;
        rc = bfResolveSuperBitfile(txn, bitfile.id, objects);
        if (rc == bfNotFound) rc = bfOk;
        unread += static_cast<unsigned>(objects.size());
        skipped += static_cast<std::uint32_t>(objects.size());
    }
    if (damaged) outMsgf(BF_VOLUME_DAMAGED_BITFILE, volume.name);
    if (rc != bfNotFound) {
        outMsgf(messageOf(rc), volume.name);
        return false;
    }
    const auto files = static_cast<unsigned>(items);
    if (options.fixes())
        outMsgf(ADM_AUDITVOL_LOGICAL_ENDED_FIX, volume.name, files, deleted.load(), damaged.load(), repaired.load(),
                headers.load());
    else
        outMsgf(ADM_AUDITVOL_LOGICAL_ENDED_NOFIX, volume.name, files, damaged.load(), repaired.load(), headers.load());
    if (unread) outMsgf(ADM_AUDITVOL_NOT_ALL_READ, volume.name, unread);
    // Unread files make the process fail, unless the reason is merely that their other volumes are
    // offsite.
    return !unread || continueOffsite(txn, volume.id);
}

// ---- Audit of several volumes --------------------------------------------------------------------------------------

namespace
{
// Shared by the processes of one command. There is no fixed split of the volumes: a process that
// has finished one takes the next free index, so a long audit does not hold up the others.
struct AuditRun {
    const std::string command;
    const AuditOptions options;
    const std::vector<std::string> volumes;
    std::atomic<std::size_t> next{0};
};
using AuditRunPointer = std::shared_ptr<AuditRun>;
} // namespace

static bool isEmpty(TmTxnDesc* txn, std::uint32_t volume)
{
    BfContent first;
    return BfContents(txn, volume).next(first) == bfNotFound && !bfAwaitsShredding(txn, volume);
}

static AdmRc auditEmpty(const AdmCmdDesc& cmd, const AuditOptions& options, const PoolVolume& volume)
{
    const bool wantsFix = options.fix == Fix::yes;
    bool fixes = wantsFix;
    TmTxn txn(HERE);
    const bool isShredded = !bfAwaitsShredding(txn, volume.id);
    const SsRc rc = isShredded ? ssAuditEmptyVolume(txn, volume, fixes) : ssOk;
    if (rc && rc != ssVolHasData) return admStorageReply(cmd, rc);
    // The information says that there are data although no bitfile was found. The second look
    // tells whether files have arrived meanwhile, which is a conflict, or whether the information
    // is wrong, which is reported below.
    if (rc && !isEmpty(txn, volume.id)) return admStorageReply(cmd, ssLockConflict);
    if (txn.end() != tmOk) return admRefuse(cmd, RC_NOTXN, ADM_CMD_ABORTED);
    outTextf(cmd.out,
             !rc     ? ADM_VOL_EMPTY
             : fixes ? ADM_AUDITVOL_BAD_VOLINFO_FIX
                     : ADM_AUDITVOL_BAD_VOLINFO_NOFIX,
             volume.name);
    if (rc && wantsFix && !fixes)
        outPrintf(cmd.out, "%s: this needs a volume with the access READONLY that nobody uses.~", cmd.name.c_str());
    return RC_OK;
}

static AdmRc checkState(const AdmCmdDesc& cmd, const PoolVolume& volume, const VolumeStatus& status)
{
    if (const AdmRc rc = ssRefuseUnreadable(cmd, volume.name, status.access)) return rc;
    if (status.access == VolumeAccess::offsite)
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_VOLUME_ACCESS_OFFSITE, volume.name);
    if (status.state != VolumeState::offline) return RC_OK;
    return admRefuse(cmd, RC_NOTAVAILABLE, ADM_VOLUME_NOT_ONLINE, volume.name);
}

// Declared ahead because the two functions call each other: beginNext() starts a process through
// beginAudit(), and that process calls beginNext() when its volume is done.
static AdmRc beginNext(const AdmCmdDesc& cmd, const AuditRunPointer& run);

// Begins the audit of one volume. An empty volume needs no process: `process` stays 0.
static AdmRc beginAudit(const AdmCmdDesc& cmd, const AuditRunPointer& run, const std::string& name,
                        ProcessNumber& process)
{
    PoolVolume volume;
    VolumeStatus status;
    BfContent first;
    TmTxn txn(HERE);
    if (const AdmRc rc = ssFindVolume(cmd, txn, name, volume)) return rc;
    StoragePool pool{ssPoolName(txn, volume.pool)};
    if (const AdmRc rc = ssFindPool(cmd, txn, pool)) return rc;
    if (!ssIsNative(pool)) return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_NATIVE, pool.name);
    if (const SsRc rc = ssGetVolumeStatus(txn, volume, status))
        return admStorageReply(cmd, rc, {{ssNoVol, ADM_VOLUME_NOT_DEFINED, RC_NOTFOUND}}, volume.name);
    if (const AdmRc rc = checkState(cmd, volume, status)) return rc;
    // Built before the volume is searched for bitfiles, because its constructor takes the lease,
    // which then covers the audit of an empty volume too.
    const auto audit = std::make_shared<VolumeAudit>(run->options, volume, pool.name);
    if (!audit->lease) return ssRefuseLeased(cmd, audit->lease, volume.name);
    const BfRc missing = BfContents(txn, volume.id).next(first);
    if (missing == bfNotFound) return auditEmpty(cmd, run->options, volume);
    if (missing) return admBitfileReply(cmd, missing);

    const bool fixes = run->options.fixes();
    const std::string title = outGetMsgText(fixes ? ADM_AUDITVOL_PROC_DESCR_FIX : ADM_AUDITVOL_PROC_DESCR_NOFIX);
    // Captures shared pointers by value, so the audit with its lease and the run live as long as
    // the work does. After its own volume the process starts the next one, so a chain of audits
    // goes on until no volumes are left.
    const auto work = [audit, run](ProcStatus&) {
        const bool isDone = audit->run();
        const bool isOver = audit->isCancelled() && !audit->isInterrupted(); // an administrator has ended it
        // Moves the index past the end, so the processes still at work finish their volumes but
        // start no others.
        if (isOver) run->next = run->volumes.size();
        AdmCmdDesc later; // the original command may have ended
        later.name = run->command;
        (void)beginNext(later, run);
        return isDone;
    };
    if (const AdmRc rc = admReplyProcess(cmd, procBeginProcess(strUpper(title), audit, work, &process))) return rc;
    return admTell(cmd, RC_OK, fixes ? ADM_AUDITVOL_STARTED_FIX : ADM_AUDITVOL_STARTED_NOFIX, volume.name, process);
}

// Starts a process for the next volume that needs one. When none is left, returns why the last one was skipped.
static AdmRc beginNext(const AdmCmdDesc& cmd, const AuditRunPointer& run)
{
    AdmRc skipped = RC_OK;
    ProcessNumber process = 0;
    // An empty volume or a refused one leaves process at 0, so the search goes on. Of A, empty, B,
    // refused, and C, with files, A and B are dealt with at once, C gets a process and the result
    // is RC_OK in spite of B.
    while (!process && !pkIsHalting()) {
        const std::size_t next = run->next++;
        if (next >= run->volumes.size()) return skipped;
        if (const AdmRc rc = beginAudit(cmd, run, run->volumes[next], process)) {
            outMsgf(ADM_AUDITVOL_SKIP_ERROR, run->volumes[next]);
            skipped = rc;
        }
    }
    return RC_OK;
}

// ---- The command ---------------------------------------------------------------------------------------------------

namespace
{
struct Selection {
    std::string volume{}, pool{};
    Date from{}, to{};
    std::uint32_t processes = 1;
    bool isByVolume() const { return !volume.empty(); }
    bool hasDates() const { return !from.isNone() || !to.isNone(); }
};
} // namespace

static AdmRc checkOptions(const AdmCmdDesc& cmd, const AuditOptions& options)
{
    const struct {
        bool isWrong;
        const char* text;
    } rules[] = {
        {options.forcesDeletion && !options.fixes(), "FORCEDELETION=YES requires FIX=YES or FIX=PREVIEW."},
        {options.takesFiles && options.takesPhysical, "RTRVLOGICAL=YES cannot be used with RTRVPHYSICALFILE=YES."},
        {options.takesPhysical && options.fixes(), "RTRVPHYSICALFILE=YES requires FIX=NO."},
        {options.bypassesIo && !options.takesFiles, "BYPASSIO=YES requires RTRVLOGICAL=YES."}};
    AdmRc rc = RC_OK;
    for (const auto& [isWrong, text] : rules) {
        if (!isWrong) continue;
        outPrintf(cmd.out, "%s: %s~", cmd.name.c_str(), text);
        rc = RC_SYNTAX;
    }
    return rc;
}

static AdmRc checkDates(const AdmCmdDesc& cmd, Selection& wanted)
{
    if (!wanted.hasDates()) return RC_OK;
    const Date today = beginOfDay(localDate());
    // A missing limit becomes today. Yesterday as TODATE alone thus yields a range from today's
    // start to yesterday's end and is refused, while FROMDATE alone runs to the end of today.
    if (wanted.from.isNone()) wanted.from = today;
    wanted.to = endOfDay(wanted.to.isNone() ? today : wanted.to);
    if (wanted.from <= wanted.to) return RC_OK;
    outPrintf(cmd.out, "%s: FROMDATE must not be later than TODATE.~", cmd.name.c_str());
    return RC_SYNTAX;
}

static AdmRc findOne(const AdmCmdDesc& cmd, const std::string& name, std::vector<std::string>& volumes)
{
    PoolVolume volume;
    TmTxn txn(HERE);
    if (const AdmRc rc = ssFindVolume(cmd, txn, name, volume)) return rc;
    volumes.push_back(volume.name);
    return admDemandStorage(cmd, ssPoolName(txn, volume.pool));
}

static bool isWanted(const VolumeStatus& status, const Selection& wanted)
{
    if (status.state == VolumeState::offline) return false;
    // Volumes that are not sequential have no date of last writing here and pass whatever the
    // dates are. Both limits belong to the range.
    if (!wanted.hasDates() || !status.sequential) return true;
    return wanted.from <= status.sequential->lastWrite && status.sequential->lastWrite <= wanted.to;
}

static AdmRc findByPool(const AdmCmdDesc& cmd, const Selection& wanted, std::vector<std::string>& volumes)
{
    const std::string& name = wanted.pool;
    StoragePool pool{name};
    if (const AdmRc rc = name.empty() ? RC_OK : ssFindPool(cmd, TmTxn(HERE), pool)) return rc;
    std::vector<VolumeView> found;
    if (const AdmRc rc = ssFindVolumes(cmd, "*", {.pool = name.empty() ? "*" : name}, found)) return rc;
    for (const VolumeView& volume : found) {
        if (!isWanted(volume.status, wanted)) continue;
        if (const AdmRc rc = admDemandStorage(cmd, volume.poolName)) return rc;
        volumes.push_back(volume.name);
    }
    return volumes.empty() ? admRefuse(cmd, RC_NOTFOUND, ADM_VOLUME_NONE_SELECTED) : RC_OK;
}

static AdmRc findVolumes(const AdmCmdDesc& cmd, Selection& wanted, std::vector<std::string>& volumes)
{
    const bool selects = !wanted.pool.empty() || wanted.hasDates();
    if (wanted.isByVolume() && selects) return admRefuse(cmd, RC_SYNTAX, ADM_EXTRA_ARG, wanted.volume);
    if (!wanted.isByVolume() && !selects) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (const AdmRc rc = checkDates(cmd, wanted)) return rc;
    return wanted.isByVolume() ? findOne(cmd, wanted.volume, volumes) : findByPool(cmd, wanted, volumes);
}

static AdmRc confirm(const AdmCmdDesc& cmd, const AuditOptions& options, const std::vector<std::string>& volumes)
{
    const bool changes = options.fix == Fix::yes;
    if (volumes.size() == 1)
        return admConfirm(cmd, changes ? ADM_AUDITVOL_CONF_FIX : ADM_AUDITVOL_CONF_NOFIX, volumes.front());
    return admConfirm(cmd, changes ? ADM_AUDITVOL_COUNT_CONF_FIX : ADM_AUDITVOL_COUNT_CONF_NOFIX, volumes.size());
}

static AdmRc auditVolume(AdmCmdDesc& cmd)
{
    Selection wanted;
    AuditOptions options;
    std::vector<std::string> volumes;
    int recoveryMode = 0; // accepted, but has only one value
    const auto aFix = aWord<Fix>(options.fix, {{"YES", 1, Fix::yes}, {"NO", 1, Fix::no}, {"PREVIEW", 3, Fix::preview}});
    if (const AdmRc rc = admOperands(cmd, 0, {aText(wanted.volume, SIZE_MAX)},
                                     {{"FIX", aFix},
                                      {"RTRVLOGICAL", aYesNo(options.takesFiles)},
                                      {"RTRVPHYSICALFILE", aYesNo(options.takesPhysical)},
                                      {"FORCEDELETION", aYesNo(options.forcesDeletion)},
                                      {"BYPASSIO", aYesNo(options.bypassesIo)},
                                      {"USEOBJECTRANGE", aYesNo(options.keepsToRange)},
                                      {"RECOVERYMODE", aWord<int>(recoveryMode, {{"NORMAL", 3, 0}})},
                                      {"QUIET", aYesNo(options.isQuiet)},
                                      {"SKIPPARTIAL", aYesNo(options.skipsPartial)},
                                      {"FROMDATE", aDate(wanted.from)},
                                      {"TODATE", aDate(wanted.to)},
                                      {"STGPOOL", aName(wanted.pool, ssLongestName)},
                                      {"MAXPROCESSES", aNumber(wanted.processes, 1, 999)}}))
        return rc;
    if (const AdmRc rc = findVolumes(cmd, wanted, volumes)) return rc;
    if (const AdmRc rc = checkOptions(cmd, options)) return rc;
    if (options.keepsToRange && imGetObjectRange(cmd.out, options.range) != imOk) {
        outPrintf(cmd.out, "%s: SET OBJECTRANGE has set no range of objects.~", cmd.name.c_str());
        return RC_NOTFOUND;
    }
    if (const AdmRc rc = confirm(cmd, options, volumes)) return rc;

    if (options.fix == Fix::preview)
        outPrintf(cmd.out, "%s: nothing is changed; the messages tell what FIX=YES would do.~", cmd.name.c_str());
    const AuditRunPointer run(new AuditRun{cmd.name, options, volumes});
    // Starts the first chain and keeps its result as the reply. The loop counts down before it
    // tests: with MAXPROCESSES=3 it makes two more calls, with 1 none.
    const AdmRc rc = beginNext(cmd, run);
    while (--wanted.processes) (void)beginNext(cmd, run);
    return rc;
}

static const AdmCommands commands{{"AUDIT VOLUME", auditVolume}};
