// AUDIT LIBRARY: corrects the rows of a SCSI library by the contents of its slots. No row is deleted before the
// contents of all slots are known.
#include <map>

#include "device/mms/mmsmanaged.h"
#include "device/mms/mmsmounted.h"
#include "device/mms/scsi/scsilibrary.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/mutex.h"

namespace
{
struct Found { // a cartridge in a slot
    Element at{};
    std::string name{};
    // Set once a label has been read. A name taken from a barcode or from the inventory leaves it
    // false, and reconcile() then does not report the cartridge as unknown.
    bool isRead = false;
};
} // namespace

// ---- Reading labels ------------------------------------------------------------------------------------------------

namespace
{
// Spreads the reading of labels over several threads. Each runs work() with a visit of its own and
// fetches cartridges through next() until the list is empty or a failure is noted. The results go
// straight into the caller's Found objects, which must stay where they are until run() returns.
class Readers
{
public:
    Readers(MmsAudit& request, std::vector<Found*> toRead) : request(request), toRead(std::move(toRead)) {}
    MmsRc run();

private:
    Found* next();
    MmsRc read(ScsiVisit& visit, Found& one, bool isAgain = false);
    int work();

    MmsAudit& request;
    PkMutex mutex{"&extP->mutex"};
    std::vector<Found*> toRead GUARDED_BY(mutex);
    MmsRc failure GUARDED_BY(mutex) = mmsOk;
};
} // namespace

Found* Readers::next()
{
    const bool isCancelled = tmIsUnwanted();
    const Locked lock(mutex);
    // A cancel is treated like a failure, so that all threads stop fetching, but it does not
    // replace an earlier one.
    if (isCancelled && !failure) failure = mmsCancelled;
    if (failure || toRead.empty()) return nullptr;
    Found* const one = toRead.back();
    toRead.pop_back();
    return one;
}

// Reads a label. If the drive fails, another drive tries again.
MmsRc Readers::read(ScsiVisit& visit, Found& one, bool isAgain)
{
    if (!request.checksLabels) outMsgf(MMS_SCSI_NO_BARCODE_READ, int{one.at.address}, request.library);
    const MmsRc failed = visit.begin(one.at.address);
    // The changer called the slot full, but it is empty. That is no error: the name stays empty,
    // and reconcile() ignores such an entry.
    if (failed == mmsVolumeIsNotThere) {
        one.at.isFull = false;
        return mmsOk;
    }
    if (failed) return failed;
    const PvrRc rc = visit.readLabel(one.name);
    const std::string drive = visit.driveName();
    if (rc == pvrBlank) outMsgf(MMS_BLANK_LABEL, int{one.at.address}, request.library, drive);
    if (rc && rc != pvrBlank && rc != pvrWrongBlock)
        outMsgf(MMS_CANT_READ_LABEL, int{one.at.address}, request.library, drive);
    // The visit has to end before the same object can begin the second attempt below.
    if (const MmsRc notEnded = visit.end()) return notEnded;
    // isAgain limits this to one repetition, and a bad label on a drive that works is not tried
    // again.
    if (rc && !isAgain && visit.hasFailed()) return read(visit, one, true);
    one.isRead = !rc;
    // A blank or foreign label is a finding, and the audit goes on. Other read errors fail the
    // audit, since the unread cartridge might be one whose row would then be deleted as missing.
    return !rc || rc == pvrBlank || rc == pvrWrongBlock ? mmsOk : mmsDriveIoError;
}

int Readers::work()
{
    ScsiVisit visit(request.library);
    while (Found* const one = next())
        if (const MmsRc rc = read(visit, *one)) {
            const Locked lock(mutex);
            // Keeps the first failure. The other threads finish the cartridge they have and then
            // get nothing more from next().
            if (!failure) failure = rc;
        }
    return 0;
}

MmsRc Readers::run()
{
    std::size_t drives = 0, slots = 0;
    for (const DriveView& view : mmsListDrives(request.library)) drives += view.drive->isOnline ? 1 : 0;
    {
        const Locked lock(mutex);
        slots = toRead.size();
    }
    std::vector<ThreadIndex> threads;
    // Counts from 1 because the calling thread works too: 3 online drives and 10 slots give 2 more
    // threads. If no thread can be created, the caller reads everything alone.
    for (std::size_t i = 1; i < std::min(drives, slots); i++) {
        ThreadIndex thread = -1;
        if (pkCreateThread(
                "AuditWorkerThread",
                [this, process = pkGetThreadContext().process] {
                    pkSetThreadProcess(process); // a cancel of the process ends the threads
                    return work();
                },
                &thread) == 0)
            threads.push_back(thread);
    }
    (void)work();
    // The threads use this object, so it must outlive them.
    for (const ThreadIndex thread : threads) (void)pkJoinThread(thread);
    const Locked lock(mutex);
    return failure;
}

// ---- The rows ------------------------------------------------------------------------------------------------------

static void correct(const LibVolume& row, const Element& at)
{
    const ScsiPlace place = scsiPlaceOf(row);
    // A negative media type is neither compared nor stored; the row keeps the type it has.
    const bool hasOtherType = at.mediaType >= 0 && row.mediaType != static_cast<std::uint32_t>(at.mediaType);
    if (place.home == at.address && !place.isInDrive && !hasOtherType) return;
    (void)mmsUpdateInvEntry(row.library, row.name, [&](LibVolume& changed) {
        scsiPutPlace(changed, {at.address, 0, false});
        if (at.mediaType >= 0) changed.mediaType = static_cast<std::uint32_t>(at.mediaType);
    });
}

// `isStuck`: a drive that is offline holds a volume, which may be any that is missing.
static MmsRc reconcile(const std::string& library, const std::vector<LibVolume>& rows, const std::vector<Found>& slots,
                       bool isStuck)
{
    std::map<std::string, const Found*> byName;
    for (const Found& one : slots)
        if (!one.name.empty()) byName[one.name] = &one;
    for (const LibVolume& row : rows) {
        const auto named = byName.find(row.name);
        if (named != byName.end()) {
            correct(row, named->second->at);
            // What remains in the map after the loop are cartridges without a row.
            byName.erase(named);
        } else if (!isStuck) {
            outMsgf(MMS_AUDIT_MISSING_VOL, row.name, library);
            if (const MmsRc rc = mmsDeleteInvEntry(library, row.name)) return rc;
        }
    }
    for (const auto& [name, one] : byName)
        if (one->isRead) outMsgf(MMS_VOLUME_NOT_IN_INVENTORY_DB, name, int{one->at.address}, library);
    return mmsOk;
}

// ---- The audit -----------------------------------------------------------------------------------------------------

static MmsRc checkDrives(const std::string& library, const ScsiElements& elements, bool& isStuck)
{
    for (const DriveView& view : mmsListDrives(library)) {
        const Element* const element = elements.of(*view.drive);
        if (!element || !element->isFull) continue;
        isStuck |= !view.drive->isOnline;
        // A volume in an offline drive does not prevent the audit, it only keeps reconcile() from
        // deleting rows. In an online drive it ends the audit with an error.
        if (!view.drive->isOnline) continue;
        outMsgf(MMS_LIBVOL_STILL_MOUNTED, view.volume.empty() ? "**UNKNOWN**" : view.volume, library, view.drive->name);
        return mmsFailed;
    }
    return mmsOk;
}

// The cleaning cartridge in a slot, by its name in the inventory; empty: there is none. It has no label to read, and
// its name can differ from its barcode. Then its home slot tells which one it is. But people put a new one into the
// place of one that is used up.
static std::string cleanerAt(const std::vector<LibVolume>& rows, const Element& at)
{
    std::string here;
    for (const LibVolume& row : rows) {
        if (row.status != LibVolumeStatus::cleaner) continue;
        // A matching barcode decides at once, even if an earlier row had the right home slot.
        if (row.name == at.barcode) return row.name;
        // With another barcode, a cleaning cartridge passes for the recorded one only while that
        // row has cleanings left. At zero it is taken for a replacement, and the row does not lend
        // it its name.
        const bool mayBeIt = at.barcode.empty() || (scsiIsCleaner(at) && scsiCleaningsLeft(row));
        if (scsiPlaceOf(row).home == at.address && mayBeIt) here = row.name;
    }
    return here;
}

MmsRc scsiAuditLibrary(MmsAudit& request)
{
    MmsActivity activity;
    if (const MmsRc rc = mmsBeginAudit(activity, request)) return rc;
    if (const MmsRc rc = scsiPrepareLibrary(request.library)) return rc;
    std::vector<LibVolume> rows;
    // Without rows there is nothing to correct, so the changer is not bothered.
    if (const MmsRc rc = mmsListLibVolumes(request.library, rows); rc || rows.empty()) return rc;
    ScsiElements elements;
    if (const MmsRc rc = elements.read(request.library, ScsiElements::Anew::all)) return rc;
    bool isStuck = false;
    if (const MmsRc rc = checkDrives(request.library, elements, isStuck)) return rc;
    std::vector<Found> slots;
    std::vector<Found*> toRead;
    for (const Element& at : elements.of(ElementKind::slot)) {
        const std::string cleaner = cleanerAt(rows, at);
        // If labels are to be checked, the name stays empty except for cleaning cartridges, and an
        // empty name is what sends a cartridge to the readers. Otherwise this happens only to
        // those without a barcode.
        if (at.isFull) slots.push_back({at, cleaner.empty() && !request.checksLabels ? at.barcode : cleaner});
    }
    // The pointers are taken in a second loop because push_back() could still move the elements in
    // the first.
    for (Found& one : slots)
        if (one.name.empty() && !scsiIsCleaner(one.at)) toRead.push_back(&one);
    // Returning here on failure leaves all rows as they were.
    if (const MmsRc rc = Readers(request, toRead).run()) return rc;
    return reconcile(request.library, rows, slots, isStuck);
}
