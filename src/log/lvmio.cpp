// Transfers between buffers and volumes. Pages that are damaged or differ between copies are read again, with their
// partitions locked exclusively: each page's newest good copy is then written over the others.
#include <bitset>
#include <cerrno>
#include <cstring>
#include <new>
#include <optional>

#include "kernel/bytes.h"
#include "kernel/check.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "log/lvm_private.h"
#include "log/lvmbulk.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/file.h"

// Moves pages between memory and mirrored volumes. lvmBatchWrite and lvmBatchRead latch the
// partitions of a request, cut it into runs that lie on one copy set, and hand these to the
// copies. Reading has two steps: look collects doubtful pages under shared latches, and resyncRead
// compares and repairs the copies of such a page. The shared state is in LVMV under its mutex,
// which is released during transfers while latches keep the volumes open. During redirection,
// pages go to a temporary file instead of the volumes.
static constexpr int readErrorsAllowed = 10; // successive errors before a copy goes offline

namespace
{
// The order of arguments differs between the messages: readError and writeError take the logical
// page, the physical page and the name, while torn and otherAddress begin with the name.
struct IoMessages {
    Message<UInt, UInt, Text> readError, writeError;
    Message<UInt, Text> readElsewhere;
    Message<UInt> readFailed, writeFailed, restored;
    Message<Text, UInt, UInt> torn;
    Message<Text, UInt, UInt, UInt> otherAddress;
    Message<Text> offlineByReads;
};
} // namespace
static constexpr IoMessages dbMessages{LVM_DB_READ_ERROR,      LVM_DB_WRITE_ERROR,      LVM_DB_READ_ERROR_REC,
                                       LVM_DB_READ_ERROR_FAIL, LVM_DB_WRITE_ERROR_FAIL, LVM_DB_PAGE_RESYNC,
                                       LVM_DB_PAGE_PARTIAL,    LVM_DB_PAGE_ADDRMIS,     LVM_DB_OFFLINE_READERR};
static constexpr IoMessages logMessages{LVM_LOG_READ_ERROR,      LVM_LOG_WRITE_ERROR,      LVM_LOG_READ_ERROR_REC,
                                        LVM_LOG_READ_ERROR_FAIL, LVM_LOG_WRITE_ERROR_FAIL, LVM_LOG_PAGE_RESYNC,
                                        LVM_LOG_PAGE_PARTIAL,    LVM_LOG_PAGE_ADDRMIS,     LVM_LOG_OFFLINE_READERR};
static const IoMessages& messagesOf(LvId volume) { return volume == lvDb ? dbMessages : logMessages; }

static double millisecondsSince(std::uint64_t startNs)
{
    // The start must come from the same monotonic clock, or the unsigned difference could wrap. A
    // difference of 2,500,000 ns gives 2.5.
    return static_cast<double>(clockMonotonicNs() - startNs) / 1e6;
}

// ---- The halt ------------------------------------------------------------------------------------------------------

// Call it without any latch.
static void waitWhileHalting() REQUIRES(LVMV->mutex)
{
    while (LVMV->halting) LVMV->haltCond.wait(LVMV->mutex);
}

// Waits only if a halt is on and no transfer is running. A nested one, such as that of
// lvmMirrorWrite inside lvmBatchWrite, must go on during a halt: the outer transfer cannot end
// before it, and the halt waits for the outer one.
LvmUnderway::LvmUnderway() REQUIRES(LVMV->mutex)
{
    while (LVMV->halting && LVMV->transfers == 0) LVMV->haltCond.wait(LVMV->mutex);
    LVMV->transfers++;
}

LvmUnderway::~LvmUnderway()
{
    // The mutex must be held here too, as it is the counter's only guard. Functions that lock it
    // themselves therefore declare this object after the lock, so that it is destroyed first.
    if (--LVMV->transfers == 0) LVMV->transfersDone.broadcast();
}

// ---- One volume ----------------------------------------------------------------------------------------------------

namespace
{
// A copy that takes part in a transfer. Its latch keeps the volume open.
struct Copy {
    // The mutex may be released while this waits for the latch, so the state of the volume has to
    // be tested again afterwards, as latchCopy does. lvmCloseDisk needs the latch exclusively and
    // so waits for the end of the transfer.
    explicit Copy(LvmDisk& disk) REQUIRES(LVMV->mutex) : disk(disk), latch(disk.latch, latchShared, LVMV->mutex, HERE)
    {
    }
    LvmDisk& disk;
    const LatchHeld latch;
    LvmWriter* writer = nullptr; // writes to this copy while the caller writes to another one
    int error = 0;
    double milliseconds = 0;
};
} // namespace
using Copies = std::array<std::optional<Copy>, lvmMaxCopies>; // by slot in their set
using Elements = std::vector<BlkDiskElement>;

// Atomic because transfers read it without the mutex.
static std::array<std::atomic<bool>, 4> areBulk; // by LvId
static std::atomic<std::size_t> bulkPages{0};

static void passCache(LvId volume, bool passes)
{
    // Without direct I/O the volumes were opened to use the cache, so there is nothing to switch.
    if (!platformOptions.directIo) return;
    const Locked lock(LVMV->mutex);
    for (const auto& disk : LVMV->disks)
        if (disk && disk->isOpen && disk->volume == volume) disk->device.file.setDirect(passes);
}

LvmCached::LvmCached(LvId volume) : volume(volume) { passCache(volume, false); }
LvmCached::~LvmCached() { passCache(volume, true); }

// While this is set, writes to partition pages return before they are synced. The caller needs the
// result of end() to know that they have reached the disk.
LvmBulkWrite::LvmBulkWrite(LvId volume) : volume(volume) { areBulk[volume] = true; }
LvmBulkWrite::~LvmBulkWrite() { areBulk[volume] = false; }

bool LvmBulkWrite::end()
{
    // Cleared before the loop, so that a write starting from now on syncs its own pages.
    areBulk[volume] = false;
    const Locked lock(LVMV->mutex);
    for (const auto& disk : LVMV->disks) {
        if (!disk || !disk->isOpen || disk->volume != volume) continue;
        // Keeps the volume open while the mutex is released for the sync. It is declared before
        // the unlocking object, so the mutex is held again when the latch is given back.
        const Copy copy(*disk);
        const Unlocked unlocked(LVMV->mutex);
        const int error = blkDiskSync(disk->device);
        if (!error) continue;
        outDiagf(HERE, "Volume %s cannot be written: %s.", disk->name.c_str(), fileErrorText(error).c_str());
        return false;
    }
    return true;
}

// The volume area is never written in bulk, since its pages must reach the disk in their order.
static bool isBulk(const LvmDisk& disk, const Elements& pages)
{
    // The first page decides for the whole transfer, so the list must not be empty.
    return areBulk[disk.volume] && pages[0].page >= lvmAreaPages;
}

static int write(LvmDisk& disk, const Elements& pages)
{
    static constexpr std::size_t pagesAtOnce = 1024;
    if (const int error = blkDiskIo(disk.device, BlkOperation::write, pages)) return error;
    // Outside bulk mode a write succeeds only if the sync does too.
    if (!isBulk(disk, pages)) return blkDiskSync(disk.device);
    // Threads add to the total atomically, so each one gets a range of its own and just one of
    // them sees a given multiple of pagesAtOnce passed.
    const std::size_t before = bulkPages.fetch_add(pages.size());
    // Starts a sync whenever the total passes a multiple of 1024. With 1000 pages before and 64
    // new ones, 1064 / 1024 = 1 exceeds 1000 / 1024 = 0, so one starts; the next 64 reach 1128,
    // which still gives 1, and start none.
    if ((before + pages.size()) / pagesAtOnce > before / pagesAtOnce) disk.device.file.beginSync();
    return 0;
}

static int runTransfer(LvmDisk& disk, BlkOperation operation, const Elements& pages)
{
    try {
        // The flag can be read without the mutex, since it changes only under the exclusive latch
        // of the volume and the caller holds a shared one. A closed volume then looks like any
        // other failed transfer.
        if (!disk.isOpen) return EBADF;
        return operation == BlkOperation::write ? write(disk, pages) : blkDiskIo(disk.device, operation, pages);
    } catch (const std::bad_alloc&) { // not rethrown: other threads may still use the same buffers
        return ENOMEM;
    }
}

// Runs without the mutex, so it leaves the result in the copy; noteTransfer adds it to the
// statistics later, when the mutex is held again.
static void transfer(Copy& copy, BlkOperation operation, const Elements& pages)
{
    const std::uint64_t start = clockMonotonicNs();
    copy.error = runTransfer(copy.disk, operation, pages);
    copy.milliseconds = millisecondsSince(start);
}

// The elements point to the buffers of the request and do not copy them, so these must outlive the
// transfer.
static Elements elementsOf(std::span<const LvmPhysical> pages)
{
    Elements elements;
    elements.reserve(pages.size());
    for (const LvmPhysical& page : pages) elements.push_back({page.physical, page.buffer});
    return elements;
}

// A volume's thread for parallel writes to several copies.
class LvmWriter
{
public:
    LvmWriter()
    {
        const auto routine = [this] {
            run();
            return 0;
        };
        // Without a thread the object stays usable: start refuses the work, and writeCopies does
        // it in the calling thread.
        if (pkCreateThread("LvmWriter", routine, &thread)) thread = -1;
    }
    ~LvmWriter()
    {
        if (thread < 0) return;
        {
            const Locked lock(mutex);
            ends = true;
            wanted.signal();
        }
        // Joined after the lock is released, because run needs the mutex to notice the end. A
        // write already handed over is finished first.
        pkJoinThread(thread);
    }

    bool start(Copy& copy, const Elements& pages) // false: the caller must write this copy itself
    {
        const Locked lock(mutex);
        // The writer belongs to the volume and does one job at a time, so a copy of another
        // request may occupy it.
        if (thread < 0 || written) return false;
        written = &copy;
        // Only pointers are kept. The copy and the list must stay in place until finish returns.
        elements = &pages;
        wanted.signal();
        return true;
    }
    // Compares with this very copy instead of waiting for an idle writer, since another request
    // may have handed over its own copy as soon as this one was done.
    void finish(const Copy& copy)
    {
        const Locked lock(mutex);
        while (written == &copy) done.wait(mutex);
    }

private:
    void run()
    {
        const Locked lock(mutex);
        // The step of the loop runs after the unlocking object below is destroyed, so the job is
        // cleared and announced under the mutex. A broadcast is needed because finish may be
        // waiting for several requests.
        for (;; written = nullptr, done.broadcast()) {
            while (!written && !ends) wanted.wait(mutex);
            // The end is honoured only when no job is waiting.
            if (!written) return;
            const Unlocked unlocked(mutex);
            // Both members can be read without the mutex here, since start changes nothing while a
            // job is set.
            transfer(*written, BlkOperation::write, *elements);
        }
    }

    ThreadIndex thread = -1;
    PkMutex mutex{"writer of a copy"};
    PkCondition wanted, done;
    Copy* written = nullptr;
    const Elements* elements = nullptr;
    bool ends = false;
};

LvmRc lvmOpenDisk(LvmDisk& disk) REQUIRES(LVMV->mutex)
{
    // Keeps transfers and other attempts to open or close this volume away while the mutex is
    // released below.
    const LatchHeld latch(disk.latch, latchExclusive, LVMV->mutex, HERE);
    if (disk.isOpen) return lvmOk;
    // Read before the mutex is released, as the flag belongs to it.
    const bool mayWrite = LVMV->updateAllowed;
    int error;
    {
        const Unlocked unlocked(LVMV->mutex);
        error = blkDiskOpen(disk.name, platformOptions.directIo ? BlkCache::pass : BlkCache::use, disk.device,
                            fileRead | (mayWrite ? fileWrite : 0u));
    }
    if (error) {
        TRACE(LVM, "Volume %s cannot be opened: %s.\n", disk.name.c_str(), fileErrorText(error).c_str());
        return lvmNotAvailable;
    }
    disk.isOpen = true;
    disk.readErrors = 0;
    if (disk.capacity) return lvmOk; // a copy may use less than its volume has
    // Page counts have 32 bits, so a larger volume is used up to that limit.
    disk.capacity = static_cast<std::uint32_t>(std::min<std::uint64_t>(disk.device.pages, UINT32_MAX));
    // The comparison keeps the unsigned subtraction from wrapping on a volume smaller than its own
    // area.
    disk.partitions = disk.capacity < lvmAreaPages ? 0 : (disk.capacity - lvmAreaPages) / lvmPartitionPages;
    // Includes the volume area. A capacity of lvmAreaPages + 2 * lvmPartitionPages + 5 gives two
    // partitions and a residual of lvmAreaPages + 5.
    disk.residual = disk.capacity - disk.partitions * lvmPartitionPages;
    return lvmOk;
}

void lvmCloseDisk(LvmDisk& disk) REQUIRES(LVMV->mutex)
{
    // Waits for all running transfers of this volume, so the caller must not hold a Copy of it.
    const LatchHeld latch(disk.latch, latchExclusive, LVMV->mutex, HERE);
    if (!disk.isOpen) return;
    // Set before the mutex is released, so other threads see the volume as closed from then on.
    disk.isOpen = false;
    const Unlocked unlocked(LVMV->mutex);
    // The destructor of the writer joins its thread, which may take time; hence the mutex is free
    // here. No copy can still be using the writer under the exclusive latch.
    disk.writer.reset();
    if (const int error = blkDiskClose(disk.device))
        TRACE(LVM, "Closing volume %s: %s.\n", disk.name.c_str(), fileErrorText(error).c_str());
}

// ---- Copies --------------------------------------------------------------------------------------------------------

static LvmDisk* diskAt(const LvmCopySet& set, std::size_t slot)
{
    // A negative index marks an empty slot.
    return set.disks[slot] < 0 ? nullptr : LVMV->disks[static_cast<std::size_t>(set.disks[slot])].get();
}

static bool isSynced(const LvmDisk* disk) { return disk && disk->state == LvmCopyState::synced; }
// Reads require isSynced, whereas writes use this wider test. A copy that is neither synced nor
// offline thus receives new pages but is not read.
static bool isInUse(const LvmDisk* disk) { return disk && disk->state != LvmCopyState::offline; }

// Latches a volume for a transfer. False: its copy takes no part. It may have gone offline during the wait.
static bool latchCopy(std::optional<Copy>& copy, LvmDisk* disk, bool (*takesPart)(const LvmDisk*)) REQUIRES(LVMV->mutex)
{
    // Also refuses a null disk, which must not reach the dereference in the next line.
    if (!takesPart(disk)) return false;
    copy.emplace(*disk);
    if (!takesPart(disk)) copy.reset();
    return copy.has_value();
}

static void latchCopies(Copies& copies, const LvmCopySet& set, bool (*takesPart)(const LvmDisk*)) REQUIRES(LVMV->mutex)
{
    // A copy that takes no part leaves its slot empty, so slot numbers still match those of the
    // set; settleWrite relies on that.
    for (std::size_t slot = 0; slot < copies.size(); slot++) latchCopy(copies[slot], diskAt(set, slot), takesPart);
}

// Needs the mutex, because the counters belong to the volume and are shared by all its transfers.
// Failed transfers are counted as well.
static void noteTransfer(const Copy& copy, BlkOperation operation, std::size_t pages)
{
    const bool isRead = operation == BlkOperation::read;
    statAddSample(copy.milliseconds, isRead ? copy.disk.readTime : copy.disk.writeTime);
    (isRead ? copy.disk.pagesRead : copy.disk.pagesWritten) += static_cast<std::uint32_t>(pages);
    if (copy.error)
        TRACE(LVM, "%s volume %s: %s.\n", isRead ? "Reading" : "Writing", copy.disk.name.c_str(),
              fileErrorText(copy.error).c_str());
}

// ---- Writing -------------------------------------------------------------------------------------------------------

// The caller writes the first copy. Gives each other copy a thread that writes it.
static void chooseWriters(Copies& copies)
{
    bool isFirst = true;
    for (std::optional<Copy>& copy : copies) {
        if (!copy) continue;
        // Created on first use and kept with the volume until lvmCloseDisk, so that later writes
        // need no new thread.
        if (!isFirst && !copy->disk.writer) copy->disk.writer = std::make_shared<LvmWriter>();
        // The plain pointer stays valid because the latch of the copy keeps lvmCloseDisk from
        // destroying the writer.
        if (!isFirst) copy->writer = copy->disk.writer.get();
        isFirst = false;
    }
}

// Writes the pages to all copies. Copies with threads come last in the set, so a backward loop starts them first.
static void writeCopies(Copies& copies, const Elements& pages)
{
    for (std::size_t slot = copies.size(); slot-- > 0;) {
        if (!copies[slot]) continue;
        Copy& copy = *copies[slot];
        if (copy.writer && copy.writer->start(copy, pages)) continue;
        // The writer is busy or missing, so this thread does the work, and the loop below must not
        // wait for it.
        copy.writer = nullptr;
        transfer(copy, BlkOperation::write, pages);
    }
    // No copy may be left behind: the threads still use the list and the copies, which belong to
    // the caller.
    for (std::optional<Copy>& copy : copies)
        if (copy && copy->writer) copy->writer->finish(*copy);
}

static void writePages(Copies& copies, std::span<const LvmPhysical> pages, bool asTheyAre) REQUIRES(LVMV->mutex)
{
    {
        const Unlocked unlocked(LVMV->mutex);
        const Elements elements = elementsOf(pages);
        // Sealing changes the buffers of the caller in place, so nobody else may use them until
        // they are unsealed below. With `asTheyAre` the bytes are already in the form they have on
        // the volume, as in restoreCopies.
        if (!asTheyAre)
            for (const LvmPhysical& page : pages) lvmSealPage(page.buffer, page.logical);
        writeCopies(copies, elements);
        // Comes after writeCopies, which returns when all threads have finished with the buffers.
        if (!asTheyAre)
            for (const LvmPhysical& page : pages) lvmUnsealPage(page.buffer);
    }
    for (const std::optional<Copy>& copy : copies) {
        if (!copy) continue;
        noteTransfer(*copy, BlkOperation::write, pages.size());
        if (copy->error)
            outMsgf(messagesOf(copy->disk.volume).writeError, pages[0].logical, pages[0].physical, copy->disk.name);
    }
}

// If a good copy has the pages, takes copies with failed writes offline, and stores that before the write is confirmed.
static LvmRc settleWrite(const LvmCopySet& set, Copies& copies, std::uint32_t page) REQUIRES(LVMV->mutex)
{
    // The result is kept by slot, because the copies themselves are given up before the states are
    // judged.
    std::bitset<lvmMaxCopies> wrote, missed;
    for (std::size_t slot = 0; slot < copies.size(); slot++) {
        if (copies[slot]) (copies[slot]->error ? missed : wrote).set(slot);
        // Gives back the latch of the volume before the wait for the checkpoint latch.
        // retireCopies holds that one while lvmCloseDisk waits for transfers to end, so keeping
        // both could block the two threads for good.
        copies[slot].reset();
    }
    std::optional<LatchHeld> latch; // until it is held, other threads may take copies offline
    if (missed.any()) latch.emplace(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);

    bool isSaved = false;
    // A successful write counts only if its copy is synced now. If slot 0 was written and slot 1
    // failed, the page is saved as long as slot 0 is still synced; a copy that is not synced
    // cannot save it alone.
    for (std::size_t slot = 0; slot < copies.size(); slot++) isSaved |= wrote[slot] && isSynced(diskAt(set, slot));
    if (!isSaved) {
        outMsgf(messagesOf(set.volume).writeFailed, page);
        // Returns before any copy is taken offline, so a write that failed everywhere does not
        // cost the set its synced copies.
        return lvmWriteFailed;
    }
    if (missed.none()) return lvmOk;
    for (std::size_t slot = 0; slot < copies.size(); slot++)
        if (missed[slot]) lvmVaryOffDisk(*diskAt(set, slot));
    // The write must not be confirmed while the stored state may still call a copy synced that
    // lacks these pages, so a failure here cannot be passed on as an ordinary error.
    if (lvmCheckpoint(LvmCkpt::disks) != lvmOk) pkException("LVMWRITE899");
    return lvmOk;
}

LvmRc lvmMirrorWrite(LvmCopySet& set, std::span<const LvmPhysical> pages, bool asTheyAre) REQUIRES(LVMV->mutex)
{
    KORB_CHECK(LVMV->updateAllowed, "LVMUPDATENOTALLOWED");
    const LvmUnderway underway;
    Copies copies;
    latchCopies(copies, set, isInUse);
    // In the other mode no copy gets a writer, and writeCopies handles them one after another in
    // this thread.
    if (LVMV->volumes[set.volume]->writeMode == LvmWriteMode::parallel) chooseWriters(copies);
    writePages(copies, pages, asTheyAre);
    return settleWrite(set, copies, pages[0].logical);
}

LvmRc lvmDiskWrite(LvmDisk& disk, std::span<const LvmPhysical> pages, bool asTheyAre) REQUIRES(LVMV->mutex)
{
    KORB_CHECK(LVMV->updateAllowed, "LVMUPDATENOTALLOWED");
    const LvmUnderway underway;
    Copies copies;
    // The single copy uses slot 0, whatever its slot in a set.
    if (!latchCopy(copies[0], &disk, isInUse)) return lvmWriteFailed;
    writePages(copies, pages, asTheyAre);
    // Unlike lvmMirrorWrite, this leaves the state of the volume alone after an error; the caller
    // has to react.
    return copies[0]->error ? lvmWriteFailed : lvmOk;
}

// ---- Reading: the first look ---------------------------------------------------------------------------------------

static LvmDisk* copyToRead(const LvmCopySet& set)
{
    // Picks the synced copy whose last selection is the oldest, which spreads the reads. Null
    // means that the set has no synced copy.
    LvmDisk* chosen = nullptr;
    for (std::size_t slot = 0; slot < lvmMaxCopies; slot++) {
        LvmDisk* const disk = diskAt(set, slot);
        if (isSynced(disk) && (!chosen || disk->lastUse < chosen->lastUse)) chosen = disk;
    }
    return chosen;
}

static void latchToRead(Copies& copies, const LvmCopySet& set) REQUIRES(LVMV->mutex)
{
    static std::uint64_t selections; // guarded by the mutex
    // Verifying reads take every synced copy, so that look can compare them.
    if (LVMV->volumes[set.volume]->readMode == LvmReadMode::verify) return latchCopies(copies, set, isSynced);
    while (LvmDisk* const disk = copyToRead(set)) {
        // The chosen copy left the synced state during the wait, so another one is sought. If none
        // remains, the loop ends without a copy and look calls all pages doubtful.
        if (!latchCopy(copies[0], disk, isSynced)) continue;
        // Two copies take turns this way: with values 7 and 8 the first is chosen and gets 9, so
        // the next read goes to the second.
        disk->lastUse = ++selections;
        return;
    }
}

static bool isKnownLost(const LvmLogicalVolume& volume, const LvmPhysical& page)
{
    return volume.lostPages.contains(page.logical);
}

static void forgetLost(LvmLogicalVolume& volume, std::span<const LvmPage> pages) REQUIRES(LVMV->mutex)
{
    if (volume.lostPages.empty()) return;
    // After a good read or write the page is no longer known as lost, so a new failure is reported
    // again.
    for (const LvmPage& page : pages) volume.lostPages.erase(page.page);
}

// Counts a read. Of several errors in a row only the first one is reported.
static void noteRead(const Copy& copy, std::span<const LvmPhysical> pages) REQUIRES(LVMV->mutex)
{
    noteTransfer(copy, BlkOperation::read, pages.size());
    LvmDisk& disk = copy.disk;
    // One successful read starts the count anew, so retireCopies sees only unbroken rows of
    // errors.
    disk.readErrors = copy.error ? disk.readErrors + 1 : 0;
    // Ends both for a good read, which gives 0, and for the second and later errors in a row.
    if (disk.readErrors != 1) return;
    const LvmLogicalVolume& volume = *LVMV->volumes[disk.volume];
    // One page already known as lost is enough to keep the message back for the whole read.
    if (std::any_of(pages.begin(), pages.end(), [&](const LvmPhysical& page) { return isKnownLost(volume, page); }))
        return;
    const Unlocked unlocked(LVMV->mutex);
    outMsgf(messagesOf(disk.volume).readError, pages[0].logical, pages[0].physical, disk.name);
}

using PageFlags = std::bitset<lvmMaxBatch>;

static PageFlags differences(Copy& other, std::span<const LvmPhysical> pages)
{
    std::vector<PagePointer> buffers;
    Elements elements = elementsOf(pages);
    for (BlkDiskElement& element : elements) {
        // The other copy gets buffers of its own, since those of the request hold the first copy
        // for the comparison.
        buffers.push_back(pkNewPage());
        element.buffer = buffers.back().get();
    }
    transfer(other, BlkOperation::read, elements);
    PageFlags differ;
    // If the read failed, every page counts as different and the unfilled buffers are not
    // compared.
    for (std::size_t i = 0; i < pages.size(); i++)
        differ.set(i, other.error || std::memcmp(buffers[i].get(), pages[i].buffer, lvmPageSize) != 0);
    return differ;
}

// With `asTheyAre` these faults alone make a page doubtful; other faults do so only if there is
// another copy to ask.
static bool wasWritten(LvmPageFault fault) { return fault == LvmPageFault::torn || fault == LvmPageFault::damaged; }

// Whether the page is good. With `asTheyAre` a page never written is good, unless another copy may have it.
static bool isGood(const LvmPhysical& page, bool asTheyAre, bool hasOtherCopies)
{
    if (!asTheyAre) return lvmCheckPage(page.buffer, page.logical) == LvmPageFault::none;
    alignas(8) std::byte copy[lvmPageSize];
    // The check works on a copy, so that the caller still gets the bytes as they are on the
    // volume.
    std::memcpy(copy, page.buffer, sizeof copy);
    const LvmPageFault fault = lvmCheckPage(copy, page.logical);
    return fault == LvmPageFault::none || (!hasOtherCopies && !wasWritten(fault));
}

static bool hasSeveralGoodCopies(const LvmCopySet& set)
{
    const auto isGoodDisk = [](int disk) {
        return disk >= 0 && isSynced(LVMV->disks[static_cast<std::size_t>(disk)].get());
    };
    return std::count_if(set.disks.begin(), set.disks.end(), isGoodDisk) > 1;
}

// Reads the pages and adds those that need a second read to `doubtful`.
static void look(const LvmCopySet& set, std::span<const LvmPhysical> pages, bool asTheyAre,
                 std::vector<LvmPhysical>& doubtful) REQUIRES(LVMV->mutex)
{
    Copies copies;
    latchToRead(copies, set);
    // Asked before the mutex is released, because the states of the volumes may change during the
    // transfer.
    const bool hasOthers = hasSeveralGoodCopies(set);
    {
        const Unlocked unlocked(LVMV->mutex);
        PageFlags differ;
        Copy* first = nullptr;
        for (std::optional<Copy>& copy : copies) {
            if (!copy) continue;
            if (first) {
                differ |= differences(*copy, pages);
                continue;
            }
            // The first copy fills the buffers of the request; in verify mode the others are
            // compared with it.
            first = &*copy;
            transfer(*first, BlkOperation::read, elementsOf(pages));
        }
        // Without a successful first read the buffers say nothing, so all pages get a second read.
        if (!first || first->error) differ.set();
        for (std::size_t i = 0; i < pages.size(); i++)
            if (differ[i] || !isGood(pages[i], asTheyAre, hasOthers)) doubtful.push_back(pages[i]);
    }
    for (const std::optional<Copy>& copy : copies)
        if (copy) noteRead(*copy, pages);
}

// ---- Reading: the second read --------------------------------------------------------------------------------------

namespace
{
// A page on one copy.
struct Image {
    const LvmDisk* disk = nullptr; // null: this copy does not take part
    PagePointer bytes;             // as on the volume; null: the page cannot be read
    LvmPageFault fault = LvmPageFault::none;
    std::uint64_t version = 0;

    bool isGood() const { return bytes && fault == LvmPageFault::none; }
    // Pairs compare by their first member, then by version. A good image of version 5 beats a
    // faulty one of version 9, since 2 > 1; of two good ones with 5 and 9, the latter wins.
    std::pair<int, std::uint64_t> worth() const { return {isGood() ? 2 : bytes ? 1 : 0, version}; }
    bool isSameAs(const Image& other) const
    {
        // An image that could not be read equals nothing. The other one must have bytes, as the
        // best image does in restoreCopies.
        return bytes && std::memcmp(bytes.get(), other.bytes.get(), lvmPageSize) == 0;
    }
};
} // namespace
using Images = std::array<Image, lvmMaxCopies>; // by slot in their set

static void readImage(Copy& copy, const LvmPhysical& page, Image& image)
{
    // Set before the read, so that a copy with a read error still counts as taking part.
    image.disk = &copy.disk;
    PagePointer bytes = pkNewPage();
    transfer(copy, BlkOperation::read, {{page.physical, bytes.get()}});
    if (copy.error) return;
    // The buffer of the request serves for the check, and the image keeps the bytes untouched.
    // restoreCopies can therefore write them back without sealing them.
    std::memcpy(page.buffer, bytes.get(), lvmPageSize);
    image.bytes = std::move(bytes);
    image.fault = lvmCheckPage(page.buffer, page.logical);
    // Taken from the buffer after the check, not from the stored bytes.
    image.version = le64(page.buffer);
}

static Images readImages(const LvmCopySet& set, const LvmPhysical& page) REQUIRES(LVMV->mutex)
{
    Images images;
    Copies copies;
    latchCopies(copies, set, isSynced);
    {
        const Unlocked unlocked(LVMV->mutex);
        // One copy after the other, since all of them go through the same buffer of the request.
        for (std::size_t slot = 0; slot < copies.size(); slot++)
            if (copies[slot]) readImage(*copies[slot], page, images[slot]);
    }
    for (const std::optional<Copy>& copy : copies)
        if (copy) noteRead(*copy, {&page, 1});
    return images;
}

static void tellFault(const Image& image, const LvmPhysical& page)
{
    // The image must have a volume. resyncRead makes sure of it by passing only images with bytes.
    const IoMessages& messages = messagesOf(image.disk->volume);
    const std::string& name = image.disk->name;
    if (image.fault == LvmPageFault::torn)
        outMsgf(messages.torn, name, page.logical, page.physical);
    else if (image.fault == LvmPageFault::otherAddress)
        outMsgf(messages.otherAddress, name, page.logical, page.physical, le32(&image.bytes[lvmTrailerAt]));
    else
        outMsgf(messages.readError, page.logical, page.physical, name);
}

// Writes the best copy of the page over all copies if one of them differs.
static void restoreCopies(LvmCopySet& set, const Images& images, const Image& best, const LvmPhysical& page)
    REQUIRES(LVMV->mutex)
{
    bool areSame = true, areReadable = true, areGood = true;
    for (const Image& image : images) {
        // An empty slot must not count as a copy that differs.
        if (!image.disk) continue;
        areSame &= image.isSameAs(best);
        areReadable &= image.bytes != nullptr;
        areGood &= image.fault == LvmPageFault::none;
    }
    if (areSame) return;
    const IoMessages& messages = messagesOf(set.volume);
    // Tells that another copy supplied the page, either because one was unreadable or because no
    // repair is allowed.
    if (!areReadable || !LVMV->updateAllowed) outMsgf(messages.readElsewhere, page.logical, best.disk->name);
    if (!LVMV->updateAllowed) return;
    TRACE(LVM, "The copies of %s page %u get the one of %s.\n", lvmLVName(set.volume), page.logical,
          best.disk->name.c_str());
    const LvmPhysical restored{page.logical, page.physical, best.bytes.get()};
    // The bytes are still sealed, hence `true`. Copies that were readable and intact but older are
    // replaced without a message to the user.
    if (lvmMirrorWrite(set, {&restored, 1}, true) == lvmOk && !areGood) outMsgf(messages.restored, page.logical);
}

static void retireCopies(const LvmCopySet& set) REQUIRES(LVMV->mutex)
{
    for (std::size_t slot = 0; slot < lvmMaxCopies; slot++) {
        LvmDisk* const disk = diskAt(set, slot);
        // With a limit of 10, the eleventh error in a row makes the copy a candidate.
        if (!isSynced(disk) || disk->readErrors <= readErrorsAllowed || !LVMV->updateAllowed) continue;
        const LatchHeld latch(LVMV->checkpoint, latchExclusive, LVMV->mutex, HERE);
        // Tested again, since the state may have changed during the wait for the latch. The last
        // synced copy stays in use however many errors it has.
        if (!isSynced(disk) || !lvmOtherSyncdCopy(*disk)) continue;
        disk->state = LvmCopyState::offline;
        // Waits for the transfers of this volume. This thread has none left, because readImages
        // gives back its copies before it returns.
        lvmCloseDisk(*disk);
        outMsgf(messagesOf(disk->volume).offlineByReads, disk->name);
        if (lvmCheckpoint(LvmCkpt::disks) != lvmOk) pkException("LVMREAD899");
    }
}

static LvmRc resyncRead(LvmCopySet& set, const LvmPhysical& page, bool asTheyAre) REQUIRES(LVMV->mutex)
{
    LvmLogicalVolume& volume = *LVMV->volumes[set.volume];
    // Looked up before the copies are read, so a page that was already reported as lost causes no
    // further messages.
    const bool isKnown = isKnownLost(volume, page);
    const Images images = readImages(set, page);
    for (const Image& image : images)
        if (!isKnown && image.bytes && (asTheyAre ? wasWritten(image.fault) : !image.isGood())) tellFault(image, page);
    // Of equal images the one in the lowest slot is taken. If nothing could be read, this is an
    // image without bytes, which the next test refuses.
    const Image& best = *std::max_element(images.begin(), images.end(),
                                          [](const Image& a, const Image& b) { return a.worth() < b.worth(); });
    // With `asTheyAre` a faulty page is still delivered as long as some copy could be read.
    if (!best.isGood() && !(asTheyAre && best.bytes)) {
        // The result of the insertion tells whether the loss is new, so it is reported once until
        // the page is good again.
        const bool isNew = volume.lostPages.insert(page.logical).second;
        const bool hasVolume = std::any_of(images.begin(), images.end(), [](const Image& image) { return image.disk; });
        // If no volume is available, the start has reported it.
        if (isNew && hasVolume) outMsgf(messagesOf(set.volume).readFailed, page.logical);
        return lvmReadFailed;
    }
    // The buffer holds the copy that was read last, which need not be the best one.
    std::memcpy(page.buffer, best.bytes.get(), lvmPageSize);
    if (!asTheyAre) lvmUnsealPage(page.buffer);
    // A faulty page that was accepted with `asTheyAre` must not replace the other copies.
    if (best.isGood()) restoreCopies(set, images, best, page);
    retireCopies(set);
    return lvmOk;
}

// Takes no partition latches, unlike lvmBatchRead, so the caller must keep writes to these pages
// away between the two reads.
LvmRc lvmNormalRead(LvmCopySet& set, std::span<const LvmPhysical> pages, bool asTheyAre) REQUIRES(LVMV->mutex)
{
    const LvmUnderway underway;
    std::vector<LvmPhysical> doubtful;
    look(set, pages, asTheyAre, doubtful);
    for (const LvmPhysical& page : doubtful)
        if (const LvmRc rc = resyncRead(set, page, asTheyAre)) return rc;
    return lvmOk;
}

// ---- Requests for logical pages ------------------------------------------------------------------------------------

static bool areAllocated(const LvmLogicalVolume& volume, std::span<const LvmPage> pages)
{
    for (const LvmPage& page : pages) {
        // With three partitions allocated, page 3 * lvmPartitionPages - 1 is accepted and 3 *
        // lvmPartitionPages is refused.
        if (page.page / lvmPartitionPages < volume.allocatedPartitions) continue;
        outDiagf(HERE, "%s page %u does not exist; %u partitions are in use.~", lvmLVName(volume.id), page.page,
                 volume.allocatedPartitions);
        return false;
    }
    return true;
}

namespace
{
// Latches of a request's partitions, taken in ascending order.
class PartitionLatches
{
public:
    PartitionLatches(LvmLogicalVolume& volume, std::span<const LvmPage> pages, LatchMode mode) REQUIRES(LVMV->mutex)
    {
        std::array<std::uint32_t, lvmMaxBatch> partitions;
        auto end = std::transform(pages.begin(), pages.end(), partitions.begin(),
                                  [](const LvmPage& page) { return page.page / lvmPartitionPages; });
        // One common order keeps two requests from each holding a latch that the other waits for.
        std::sort(partitions.begin(), end);
        // A request must not latch a partition twice, or it could wait for itself in exclusive
        // mode. Pages in partitions 4, 2 and 4 become 2, 4, 4 after sorting and leave two latches,
        // for 2 and 4.
        end = std::unique(partitions.begin(), end);
        std::size_t count = 0;
        for (auto partition = partitions.begin(); partition != end; ++partition)
            latches[count++].emplace(volume.latches[*partition], mode, LVMV->mutex, HERE);
    }

private:
    std::array<std::optional<LatchHeld>, lvmMaxBatch> latches;
};
} // namespace

using SetOperation = std::function<LvmRc(LvmCopySet& set, std::span<const LvmPhysical> pages)>; // under the mutex

// Latches the partitions of the pages, and calls the operation for each run of pages on one copy set.
static LvmRc forEachSet(LvmLogicalVolume& volume, std::span<const LvmPage> pages, LatchMode mode,
                        const SetOperation& operation) REQUIRES(LVMV->mutex)
{
    // Needed before the latches are taken, because the partition number is an index into them.
    if (!areAllocated(volume, pages)) return lvmFailed;
    const PartitionLatches latches(volume, pages, mode);
    if (!areAllocated(volume, pages)) return lvmFailed; // the allocation may have changed during the wait

    const auto entryOf = [&](const LvmPage& page) { return volume.partitions[page.page / lvmPartitionPages]; };
    std::array<LvmPhysical, lvmMaxBatch> places;
    // Physical places are worked out only under the partition latches, since a partition may have
    // moved before.
    for (std::size_t i = 0; i < pages.size(); i++)
        places[i] = {pages[i].page, lvmPhysicalPage(entryOf(pages[i]), pages[i].page), pages[i].buffer};

    // A run ends where the copy set changes. Pages on sets 1, 1, 2, 1 give three runs; the last
    // page is not joined to the first two, so the order of the request is kept.
    for (std::size_t first = 0, end = 0; first < pages.size(); first = end) {
        const std::int16_t index = entryOf(pages[first]).copySet;
        while (end < pages.size() && entryOf(pages[end]).copySet == index) end++;
        LvmCopySet& set = *LVMV->copySets[static_cast<std::size_t>(index)];
        const LatchHeld latch(set.latch, latchShared, LVMV->mutex, HERE);
        // Stops at the first failing run; earlier runs have already been carried out.
        if (const LvmRc rc = operation(set, {&places[first], end - first})) return rc;
    }
    return lvmOk;
}

// ---- Redirected pages ----------------------------------------------------------------------------------------------

static void failToKeep(int error) REQUIRES(LVMV->mutex)
{
    // From now on readPages refuses every request, since the volumes lack the redirected pages.
    LVMV->writes = LvmWrites::failed;
    outDiagf(HERE, "The log cannot be repeated beside the volumes: %s.", fileErrorText(error).c_str());
}

void lvmKeepWrites()
{
    const Locked lock(LVMV->mutex);
    // Also keeps reads from changing the volumes: restoreCopies and retireCopies do nothing to
    // them without this flag.
    LVMV->updateAllowed = false;
    // Set before the file is opened, so that failToKeep can replace it if the opening fails.
    LVMV->writes = LvmWrites::kept;
    if (const int error = fileOpenTemporary(psGetInstancePath(), LVMV->keptPages)) failToKeep(error);
}

bool lvmUseKept(bool areWanted)
{
    const Locked lock(LVMV->mutex);
    // The kept pages can be used only if none of them failed to be stored; otherwise they are all
    // discarded below.
    if (areWanted && LVMV->writes == LvmWrites::kept) return true;
    LVMV->writes = LvmWrites::dropped;
    LVMV->keptPages = File();
    for (const auto& volume : LVMV->volumes)
        if (volume) volume->kept.clear();
    return false;
}

static int keep(LvmLogicalVolume& volume, const LvmPage& page) REQUIRES(LVMV->mutex)
{
    alignas(8) std::byte copy[lvmPageSize];
    // The caller's buffer must stay unchanged, so the sealing is done on a copy.
    std::memcpy(copy, page.buffer, sizeof copy);
    lvmSealPage(copy, page.page);
    // Sealed and unsealed, so that the kept bytes have been through the same steps as a page
    // written to a volume.
    lvmUnsealPage(copy);
    // A page gets its place at its first write and keeps it. Two new pages go to 0 and
    // lvmPageSize; writing the first one again overwrites place 0 and leaves keptBytes alone.
    const auto [kept, isNew] = volume.kept.try_emplace(page.page, LVMV->keptBytes);
    if (isNew) LVMV->keptBytes += sizeof copy;
    return LVMV->keptPages.writeAt(kept->second, copy);
}

static void keep(LvmLogicalVolume& volume, std::span<const LvmPage> pages) REQUIRES(LVMV->mutex)
{
    for (const LvmPage& page : pages) {
        // Tested for every page, because failToKeep may have changed the state in the round
        // before.
        if (LVMV->writes != LvmWrites::kept) return;
        if (const int error = keep(volume, page)) failToKeep(error);
    }
    forgetLost(volume, pages);
}

static bool readKept(std::uint64_t place, const LvmPage& page) REQUIRES(LVMV->mutex)
{
    std::size_t got = 0;
    // A short read is a failure too, as the buffer would be filled only in part.
    return LVMV->keptPages.readAt(place, {page.buffer, lvmPageSize}, got) == 0 && got == lvmPageSize;
}

// Reads pages that lvmKeepWrites redirected. `others` gets pages still on the volumes, `lost` gets unreadable pages.
static void takeKept(const LvmLogicalVolume& volume, std::span<const LvmPage> pages, std::vector<LvmPage>& others,
                     std::vector<LvmPhysical>& lost) REQUIRES(LVMV->mutex)
{
    for (const LvmPage& page : pages) {
        const auto kept = volume.kept.find(page.page);
        const bool isKept = kept != volume.kept.end();
        // A kept page is lost if the file cannot deliver it, any other page if it is already known
        // as lost. The physical page is given as 0 because the list is searched by logical number
        // only.
        if (isKept ? !readKept(kept->second, page) : volume.lostPages.contains(page.page))
            lost.push_back({page.page, 0, page.buffer});
        else if (!isKept)
            others.push_back(page);
    }
}

// ---- Requests ------------------------------------------------------------------------------------------------------

static bool isBatch(std::span<const LvmPage> pages)
{
    // The upper limit protects the arrays of lvmMaxBatch entries in forEachSet and
    // PartitionLatches; an empty request would break the use of pages[0] further down.
    const bool is = !pages.empty() && pages.size() <= lvmMaxBatch;
    if (!is) outDiagf(HERE, "A request for %zu pages; there can be 1 to %zu.~", pages.size(), lvmMaxBatch);
    return is;
}

static LvmRc writeBatch(LvmLogicalVolume& volume, std::span<const LvmPage> pages) REQUIRES(LVMV->mutex)
{
    const std::uint64_t start = clockMonotonicNs();
    // Shared latches let writes to one partition run side by side, but keep them apart from the
    // second read in lookAgain.
    const LvmRc rc = forEachSet(volume, pages, latchShared,
                                [](LvmCopySet& set, std::span<const LvmPhysical> row)
                                    REQUIRES(LVMV->mutex) { return lvmMirrorWrite(set, row); });
    statAddSample(millisecondsSince(start), volume.writeTime);
    statAddSample(static_cast<double>(pages.size()), volume.writeSize);
    volume.pagesWritten += pages.size();
    if (rc == lvmOk) forgetLost(volume, pages);
    return rc;
}

static LvmRc writeShadowed(LvmLogicalVolume& volume, std::span<const LvmPage> pages)
{
    // Created before the mutex is taken and destroyed after it is released, so it covers the whole
    // write.
    const LvmShadowed shadowed(pages);
    const Locked lock(LVMV->mutex);
    return writeBatch(volume, pages);
}

LvmRc lvmBatchWrite(LvId id, std::span<const LvmPage> pages)
{
    const Locked lock(LVMV->mutex);
    LvmLogicalVolume* const volume = lvmGetLV(id);
    if (!volume || !isBatch(pages)) return lvmFailed;
    // LvmUnderway would admit a new request as long as others are running, so requests first wait
    // here, where they hold no latch yet.
    waitWhileHalting();
    const LvmUnderway underway;
    // Nothing goes to the volumes in the other states. Only `kept` stores the pages, but the
    // caller gets lvmOk in each of them.
    if (LVMV->writes != LvmWrites::done) {
        keep(*volume, pages);
        return lvmOk;
    }
    if (id != lvDb || areBulk[id]) return writeBatch(*volume, pages);
    // writeShadowed takes the mutex itself. The request still counts as a running transfer, so a
    // halt waits for it meanwhile.
    const Unlocked unlocked(LVMV->mutex);
    return writeShadowed(*volume, pages);
}

static LvmRc lookOnce(LvmLogicalVolume& volume, std::span<const LvmPage> pages, std::vector<LvmPhysical>& doubtful)
    REQUIRES(LVMV->mutex)
{
    return forEachSet(volume, pages, latchShared,
                      [&](LvmCopySet& set, std::span<const LvmPhysical> row) REQUIRES(LVMV->mutex) {
                          look(set, row, false, doubtful);
                          // Doubtful pages are no error at this stage, so lookOnce fails only if a
                          // page is not allocated.
                          return lvmOk;
                      });
}

static LvmRc lookAgain(LvmLogicalVolume& volume, const std::vector<LvmPhysical>& doubtful) REQUIRES(LVMV->mutex)
{
    if (doubtful.empty()) return lvmOk;
    std::vector<LvmPage> again; // the pages may have been moved meanwhile
    for (const LvmPhysical& page : doubtful) again.push_back({page.logical, page.buffer});
    // Exclusive, because the page is read from all synced copies and may be written back; a write
    // in between would be undone by the older bytes.
    return forEachSet(volume, again, latchExclusive,
                      [](LvmCopySet& set, std::span<const LvmPhysical> row) REQUIRES(LVMV->mutex) {
                          for (const LvmPhysical& page : row)
                              if (const LvmRc rc = resyncRead(set, page, false)) return rc;
                          return lvmOk;
                      });
}

// Reads pages. With `left`, doubtful pages are put into it instead of being read a second time.
static LvmRc readPages(LvId id, std::span<const LvmPage> pages, std::vector<LvmPhysical>* left)
{
    const Locked lock(LVMV->mutex);
    LvmLogicalVolume* const volume = lvmGetLV(id);
    if (!volume || !isBatch(pages)) return lvmFailed;
    waitWhileHalting();
    const LvmUnderway underway;
    const std::uint64_t start = clockMonotonicNs();
    std::vector<LvmPage> others;
    std::vector<LvmPhysical> doubtful;
    if (LVMV->writes == LvmWrites::failed) return lvmReadFailed;
    if (LVMV->writes == LvmWrites::kept) {
        takeKept(*volume, pages, others, doubtful);
        // Kept or lost pages have no second source, so a normal read fails at once. lvmReadAhead
        // gets them in its list and goes on with the rest.
        if (!doubtful.empty() && !left) return lvmReadFailed;
        // May be empty when the file had all pages; forEachSet then does nothing and returns
        // lvmOk.
        pages = others;
    }
    LvmRc rc = lookOnce(*volume, pages, doubtful);
    // lookOnce has given back its shared latches by now, which lookAgain needs in order to take
    // them exclusively.
    if (rc == lvmOk && !left) rc = lookAgain(*volume, doubtful);
    statAddSample(millisecondsSince(start), volume->readTime);
    statAddSample(static_cast<double>(pages.size()), volume->readSize);
    volume->pagesRead += pages.size();
    if (rc == lvmOk && !left) forgetLost(*volume, pages);
    if (left) *left = std::move(doubtful);
    return rc;
}

LvmRc lvmBatchRead(LvId id, std::span<const LvmPage> pages) { return readPages(id, pages, nullptr); }

void lvmReadAhead(LvId id, std::span<LvmPage> pages)
{
    std::vector<LvmPhysical> doubtful;
    const bool isRead = readPages(id, pages, &doubtful) == lvmOk;
    for (LvmPage& page : pages) {
        const auto isDoubtful = [&page](const LvmPhysical& other) { return other.logical == page.page; };
        // A null buffer tells the caller that the page was not read. The pointer is overwritten,
        // so the caller must know its buffers from elsewhere.
        if (!isRead || std::any_of(doubtful.begin(), doubtful.end(), isDoubtful)) page.buffer = nullptr;
    }
}

LvmRc lvmWritePage(LvId volume, std::uint32_t page, std::byte* buffer)
{
    const LvmPage one{page, buffer};
    return lvmBatchWrite(volume, {&one, 1});
}

LvmRc lvmReadPage(LvId volume, std::uint32_t page, std::byte* buffer)
{
    const LvmPage one{page, buffer};
    return lvmBatchRead(volume, {&one, 1});
}

std::vector<LvmImage> lvmReadImages(LvId id, std::uint32_t page)
{
    std::vector<LvmImage> result;
    const Locked lock(LVMV->mutex);
    LvmLogicalVolume* const volume = lvmGetLV(id);
    if (!volume) return result;
    waitWhileHalting();
    const LvmUnderway underway;
    const PagePointer buffer = pkNewPage();
    const LvmPage one{page, buffer.get()};
    // Runs under exclusive partition latches, so that no write through lvmBatchWrite can make the
    // copies differ while they are read.
    const auto take = [&](LvmCopySet& set, std::span<const LvmPhysical> row) REQUIRES(LVMV->mutex) {
        for (const Image& image : readImages(set, row[0])) {
            // Copies that take no part or cannot be read yield no entry, so the result may be
            // shorter than the set.
            if (!image.bytes) continue;
            LvmImage& taken = result.emplace_back();
            std::memcpy(taken.bytes, image.bytes.get(), lvmPageSize);
            // Faulty pages are unsealed and returned as well; the two flags below tell them apart.
            lvmUnsealPage(taken.bytes);
            taken.isGood = image.isGood();
            taken.isTorn = image.fault == LvmPageFault::torn;
        }
        return lvmOk;
    };
    (void)forEachSet(*volume, {&one, 1}, latchExclusive, take); // no images: the page does not exist
    return result;
}

// ---- Modes ---------------------------------------------------------------------------------------------------------

template <typename Mode> static void setMode(LvId id, Mode LvmLogicalVolume::*which, Mode mode, const char* name)
{
    const Locked lock(LVMV->mutex);
    LvmLogicalVolume* const volume = lvmGetLV(id);
    if (!volume) return;
    // Changed under the mutex, where transfers also look the mode up; those that have already
    // chosen their copies are not affected.
    volume->*which = mode;
    TRACE(LVM, "The %s mode of %s is %d.\n", name, lvmLVName(id), static_cast<int>(mode));
}

void lvmSetReadMode(LvId id, LvmReadMode mode) { setMode(id, &LvmLogicalVolume::readMode, mode, "read"); }
void lvmSetWriteMode(LvId id, LvmWriteMode mode) { setMode(id, &LvmLogicalVolume::writeMode, mode, "write"); }
