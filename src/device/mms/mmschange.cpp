// Definitions of libraries and drives. A change holds the lock of all libraries until its transaction ends.
#include "accounts/admin.h"
#include "db/tbanswer.h"
#include "device/mms/mms_private.h"
#include "device/pvr.h"
#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"

// ---- Taking part in transactions -----------------------------------------------------------------------------------

namespace
{
// Collects the work that has to happen when one transaction ends. The marks that reservations set
// in drive and library slots live in memory, where a rollback of the tables does not reach them,
// so they are lifted from here.
class MmsTxn final : public TmParticipant
{
public:
    void atEnd(std::function<void(bool aborts)> work) { works.push_back(std::move(work)); }
    // Without work there is nothing to do at the end. With work the vote must be commit, so that
    // the participant still takes part in the second phase.
    TmVote prepare(TmTxnDesc*) override { return works.empty() ? TmVote::readOnly : TmVote::commit; }
    void end(TmTxnDesc*, bool aborts) override
    {
        // After an abort the latest work runs first, so that steps are undone in the opposite
        // order: A and B run as B, A. After a commit they run as A, B.
        if (aborts) std::reverse(works.begin(), works.end());
        for (const auto& work : works) work(aborts);
    }

private:
    std::vector<std::function<void(bool aborts)>> works;
};
} // namespace

// The first call in a transaction adds the participant, and later calls find it by its anchor. On
// false the work was not stored and will not run, so the caller must undo by itself what the work
// would have undone.
bool mmsAtEnd(TmTxnDesc* txn, std::function<void(bool aborts)> work)
{
    if (!tmGetAnchor(tmPartMms, txn) && tmAddParticipant(tmPartMms, txn, std::make_unique<MmsTxn>()) != tmOk)
        return false;
    // The cast holds because this function is where the participant for tmPartMms is made, as an
    // MmsTxn.
    static_cast<MmsTxn*>(tmGetAnchor(tmPartMms, txn))->atEnd(std::move(work));
    return true;
}

// One lock, with key 0 and an empty name, stands for all libraries and drives together. Whatever
// keeps it from being granted is told as mmsLockConflict.
MmsRc mmsLockUniverse(TmTxnDesc* txn, LockMode mode)
{
    return tmLock(HERE, txn, LockType::libraries, 0, {}, mode) != lockGranted ? mmsLockConflict : mmsOk;
}

// There is no result for tbNotFound among these four. Callers for whom a missing row is a normal
// answer, such as fetch and mmsDeleteLibrary, must look for it before they come here.
MmsRc mmsTableRc(SourceLine place, TbRc rc)
{
    return tbAnswer<MmsRc>({mmsNoMemory, mmsNoDbSpace, mmsNoLogSpace, mmsInternal}, place, rc);
}

// The key columns of the row must be filled in; the rest comes from the table. The caller chooses
// the result for a missing row, so that a missing library and a missing drive can be told apart.
template <typename Row> static MmsRc fetch(TmTxnDesc* txn, const Table<Row>& table, Row& row, MmsRc missing)
{
    const TbRc rc = table.fetch(txn, row);
    return rc == tbNotFound ? missing : mmsTableRc(HERE, rc);
}
template <typename Row> static MmsRc insert(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return mmsTableRc(HERE, table.insert(txn, row));
}
template <typename Row> static MmsRc remove(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return mmsTableRc(HERE, table.remove(txn, row));
}
template <typename Row> static MmsRc replace(TmTxnDesc* txn, const Table<Row>& table, const Row& row)
{
    return mmsTableRc(HERE, table.replace(txn, row));
}

MmsRc mmsFetchLibrary(TmTxnDesc* txn, Library& library) { return fetch(txn, libraries, library, mmsNoLibrary); }
MmsRc mmsFetchDrive(TmTxnDesc* txn, Drive& drive) { return fetch(txn, drives, drive, mmsNoDrive); }

// ---- Reservations --------------------------------------------------------------------------------------------------

// With `removes`, the library must be idle, and gets no new work until the transaction ends.
static MmsRc reserveLibrary(TmTxnDesc* txn, const std::string& name, bool removes)
{
    // A mere change sets no mark. It is only refused while the library is in use at this moment.
    if (!removes) {
        const Locked locked(mmsMutex);
        const MmsLibrarySlot* const slot = mmsFindSlot(name);
        return slot && slot->uses ? mmsLibraryInUse : mmsOk;
    }
    // The name is captured by value and the slot is looked up at each call, because the work runs
    // again at the end of the transaction, when this function has long returned and the slot may
    // be gone.
    const auto mark = [name](bool isBeingDeleted) {
        const Locked locked(mmsMutex);
        MmsLibrarySlot* const slot = mmsFindSlot(name);
        if (!slot) return true; // only this transaction knows the library
        // The test and the mark share one hold of the mutex, so no use can begin between them.
        // Lifting the mark skips the test.
        if (isBeingDeleted && slot->uses) return false;
        slot->isBeingDeleted = isBeingDeleted;
        return true;
    };
    if (!mark(true)) return mmsLibraryInUse;
    // The mark is lifted after a commit as well as after an abort, hence the ignored argument.
    if (mmsAtEnd(txn, [mark](bool) { mark(false); })) return mmsOk;
    // Nothing would lift the mark later if the work could not be stored, so it has to go now.
    mark(false);
    return mmsInternal;
}

// Until the transaction ends, the drive gets no new work.
static MmsRc reserveDrive(TmTxnDesc* txn, const Drive& drive, DriveChange change, bool isFreeOnly)
{
    // Sets or lifts the change of the drive's slot. DriveChange::none lifts it. A missing slot
    // counts as success, since then there is nobody to keep away from the drive.
    const auto mark = [library = drive.library, name = drive.name, isFreeOnly](DriveChange next,
                                                                               bool isRepaired = false) {
        const Locked locked(mmsMutex);
        MmsDriveSlot* const slot = mmsFindSlot(library, name);
        if (!slot) return true;
        // Only setting a change can fail, and only if the caller needs a free drive. Lifting it
        // must succeed even while the drive is in use.
        if (next != DriveChange::none && isFreeOnly && slot->isInUse) return false;
        slot->change = next;
        if (isRepaired) slot->health = DriveHealth::works;
        // Threads that wait for a drive in reserveFree look again, since a drive whose change has
        // ended may be chosen.
        mmsChanged.broadcast();
        return true;
    };
    if (!mark(change)) return mmsDriveInUse;
    // This is the state in the new definition, as the caller has applied the changes already. A
    // committed change that leaves the drive online also sets its health to works, so a drive
    // noted as broken can be chosen again. After an abort the health stays as it was.
    const bool isOnline = drive.isOnline != 0;
    if (mmsAtEnd(txn, [mark, isOnline](bool aborts) { mark(DriveChange::none, isOnline && !aborts); })) return mmsOk;
    mark(DriveChange::none);
    return mmsInternal;
}

// ---- Descriptions of libraries and drives --------------------------------------------------------------------------

static constexpr std::string_view typeKeyword = "LIBTYPE";

// Checks the keywords against those that the library type knows. LIBTYPE passes for each type,
// because mmsUpdateLibrary judges a changed type itself. On false, `keyword` names the first one
// that does not belong.
template <typename Row>
static bool knowsAll(const std::vector<MmsChange<Row>>& changes, std::span<const char* const> known,
                     const char*& keyword)
{
    for (const MmsChange<Row>& change : changes) {
        const auto isIt = [&](std::string_view one) { return one == change.keyword; };
        if (isIt(typeKeyword) || std::any_of(known.begin(), known.end(), isIt)) continue;
        keyword = change.keyword;
        return false;
    }
    return true;
}

MmsRc mmsDescribeLibrary(Library& library, const LibraryChanges& changes, const char*& keyword)
{
    // The changes come first because one of them may set the type, which then decides which
    // keywords are allowed. The row is therefore altered even if the result is a refusal, and
    // callers must drop it then.
    for (const MmsChange<Library>& change : changes) change.apply(library);
    const MmsTypeRow& type = mmsTypeOf(library.type);
    if (!knowsAll(changes, type.libraryKeywords, keyword)) return mmsNotOfLibrary;
    // The defaults are set before completeLibrary, which gets the row with a serial number that is
    // at least empty.
    if (!library.serial) library.serial = "";
    return type.completeLibrary ? type.completeLibrary(library, keyword) : mmsOk;
}

// Unlike a library, a drive takes its type from outside, so a type without drives is refused
// before anything is applied. Later refusals leave the drive partly changed.
MmsRc mmsDescribeDrive(LibraryType libraryType, Drive& drive, const DriveChanges& changes, const char*& keyword)
{
    const MmsTypeRow& type = mmsTypeOf(libraryType);
    if (!type.hasDrives) return mmsNotForType;
    for (const MmsChange<Drive>& change : changes) change.apply(drive);
    if (!knowsAll(changes, type.driveKeywords, keyword)) return mmsNotOfDrive;
    // A missing frequency is stored as the explicit value for no cleaning; hasFrequency in the
    // cleaning code treats both alike.
    if (!drive.cleanFrequency) drive.cleanFrequency = mmsNeverCleaned;
    if (!drive.serial) drive.serial = "";
    return type.completeDrive ? type.completeDrive(drive, keyword) : mmsOk;
}

// ---- Libraries -----------------------------------------------------------------------------------------------------

MmsRc mmsDefineLibrary(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                       const LibraryChanges& changes, const char*& keyword)
{
    // The lock comes before the look for an existing row. Otherwise two transactions could both
    // find the name free and both insert it.
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    Library library{name};
    const MmsRc missing = mmsFetchLibrary(txn, library);
    // Here mmsNoLibrary is the wanted answer. A result of 0 means that the row was found, so the
    // name is taken; other results are failures and go back unchanged.
    if (missing != mmsNoLibrary) return missing ? missing : mmsLibraryExists;
    if (const MmsRc rc = mmsDescribeLibrary(library, changes, keyword)) return rc;
    const auto check = mmsTypeOf(library.type).checkLibrary;
    if (const MmsRc rc = check ? check(library) : mmsOk) return rc;
    admSign(library, administrator);
    return insert(txn, libraries, library);
}

// The device that the path from this server leads to. An empty name: there is no path.
static MmsDevice findDevice(const std::string& library, const std::string& drive)
{
    const MmsPaths* const paths = mmsPaths();
    MmsDevice device;
    if (!paths || paths->find(library, drive, device.name) != mmsOk) return device;
    // The loop overwrites `device`, while `rest` and `name` only view the text. They need a copy
    // that stays in place.
    const std::string devices = device.name;
    // The first device that answers wins. For "a,b" with a silent, the result is b. If b is silent
    // too, it is still b, with `answers` false, so callers can tell a silent device from a missing
    // path by the name.
    for (std::string_view rest = devices, name; !device.answers && strNextCommaItem(rest, name);)
        device = mmsAskDevice(std::string(name));
    return device;
}

// The device is asked only if the serial number changes. If it is silent or has no path, the new
// number is taken as given.
static MmsRc checkSerial(Library& library, const Library& old)
{
    const auto identify = mmsTypeOf(library.type).identifyLibrary;
    if (!identify || library.serial == old.serial) return mmsOk;
    const MmsDevice device = findDevice(library.name, {});
    return device.answers ? identify(library, device) : mmsOk;
}

MmsRc mmsUpdateLibrary(TmTxnDesc* txn, const std::string& administrator, const std::string& name,
                       const LibraryChanges& changes, const char*& keyword)
{
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    Library library{name};
    if (const MmsRc rc = mmsFetchLibrary(txn, library)) return rc;
    // Checked under the lock but before anything is applied: a library with work under way keeps
    // its definition.
    if (const MmsRc rc = reserveLibrary(txn, name, false)) return rc;
    // mmsDescribeLibrary writes into the row, so the checks below need the former values.
    const Library old = library;
    if (const MmsRc rc = mmsDescribeLibrary(library, changes, keyword)) return rc;
    // A missing value counts as 0. From 0 to 1 is allowed (0 <= 1), from 1 to 0 is not.
    const bool isKept = old.isShared.value_or(0) <= library.isShared.value_or(0); // a shared library stays shared
    if (library.type != old.type || !isKept) {
        // `keyword` tells the caller which attribute is fixed. If both were changed, SHARED is
        // named.
        keyword = isKept ? typeKeyword.data() : "SHARED";
        return mmsFixedAttribute;
    }
    const auto check = mmsTypeOf(library.type).checkUpdate;
    if (const MmsRc rc = check ? check(old, library, keyword) : mmsOk) return rc;
    if (const MmsRc rc = checkSerial(library, old)) return rc;
    admSign(library, administrator);
    return replace(txn, libraries, library);
}

// The rows are read completely before the first is removed, so the table does not change under the
// scan. A failure midway leaves the earlier removals to the caller's transaction.
static MmsRc removeVolumes(TmTxnDesc* txn, const std::string& library)
{
    std::vector<LibVolume> rows;
    if (const TbRc rc = libVolumes.list(txn, rows, library)) return mmsTableRc(HERE, rc);
    for (const LibVolume& row : rows)
        if (const MmsRc failed = remove(txn, libVolumes, row)) return failed;
    return mmsOk;
}

// An empty drive name asks about the library's own paths. Without the functions for paths there
// can be none to find.
static MmsRc checkNoPaths(TmTxnDesc* txn, const std::string& library, const std::string& drive)
{
    const MmsPaths* const paths = mmsPaths();
    return paths ? paths->checkNone(txn, library, drive) : mmsOk;
}

MmsRc mmsDeleteLibrary(TmTxnDesc* txn, const std::string& name)
{
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    Library library{name};
    if (const MmsRc rc = mmsFetchLibrary(txn, library)) return rc;
    Drive any;
    // Any drive of the library will do; it is only asked whether there is one. Result 0 means that
    // one was found and the library must stay.
    const TbRc missing = drives.first(txn, any, name);
    if (missing != tbNotFound) return missing ? mmsTableRc(HERE, missing) : mmsHasDrives;
    // checkNone gives the same result for drives and libraries; here it is turned into the one for
    // libraries.
    if (const MmsRc rc = checkNoPaths(txn, name, {})) return rc == mmsHasPaths ? mmsLibraryHasPaths : rc;
    // Marking comes after the checks that only read, so that a refused deletion does not stop new
    // work. From here on nothing new can start in the library while its rows go.
    if (const MmsRc rc = reserveLibrary(txn, name, true)) return rc;
    if (const MmsRc rc = removeVolumes(txn, name)) return rc;
    return remove(txn, libraries, library);
}

// ---- Drives --------------------------------------------------------------------------------------------------------

// The serial number that the drive's device tells now.
static std::string serialNow(const Drive& drive)
{
    // This goes to the device, so checkSerial calls it last, and only for a drive whose recorded
    // number matches.
    const MmsPaths* const paths = mmsPaths();
    std::string device;
    if (paths) (void)paths->find(drive.library, drive.name, device);
    return mmsAskDevice(device).identity.serial;
}

// Checks that no other drive of the library has the same serial number. If this drive's device has just told its number
// (`isTold`), a drive with the same recorded number is asked, too.
static MmsRc checkSerial(TmTxnDesc* txn, const Drive& drive, bool isTold = false)
{
    // An unknown number is no number: several drives of a library may have none.
    if (drive.serial.value_or("").empty()) return mmsOk;
    TbRc rc;
    // With `isTold`, a match in the table is not enough. If drives were swapped, the other row may
    // hold an outdated number; it counts only if that drive's device still tells it.
    for (const Drive& other : drives.scan(txn, rc, drive.library))
        if (other.name != drive.name && other.serial == drive.serial && (!isTold || serialNow(other) == other.serial))
            return mmsSerialExists;
    // The scan reports its own failure through `rc`, which has a meaning only after the loop.
    return mmsTableRc(HERE, rc);
}

static MmsRc checkElement(TmTxnDesc* txn, const Drive& drive)
{
    if (!drive.element) return mmsOk;
    TbRc rc;
    for (const Drive& other : drives.scan(txn, rc, drive.library))
        if (other.name != drive.name && other.element == drive.element) return mmsElementInUse;
    return mmsTableRc(HERE, rc);
}

// Locks all libraries, and then calls `describe`, which fills in the drive. With `all`, the library is first asked for
// its drives: before the lock, so that others need not wait for the answer.
template <typename Describe>
static MmsRc describeAndLock(TmTxnDesc* txn, const Library& library, Drive& drive, std::vector<MmsDriveElement>* all,
                             const char*& keyword, Describe describe)
{
    // The first call of `describe` gives the type and the drive that the questions to the library
    // need. What it read may change before the lock is granted, so it is called again below and
    // must start from a fresh drive each time.
    if (all) {
        if (const MmsRc rc = describe()) return rc;
        const MmsTypeRow& type = mmsTypeOf(library.type);
        if (const MmsRc rc = type.listDrives ? type.listDrives(library.name, *all) : mmsOk) return rc;
        if (const MmsRc rc = type.checkDrive ? type.checkDrive(drive, *all, keyword) : mmsOk) return rc;
    }
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    if (const MmsRc rc = describe()) return rc;
    if (!all) return mmsOk;
    // If the library tells of a single drive, the element can only be that one. With two or more
    // it stays open.
    if (!drive.element && all->size() == 1) drive.element = all->front().address;
    // Both comparisons with other drives need the lock. Without it, two definitions at once could
    // take the same number or element.
    const MmsRc rc = checkSerial(txn, drive);
    return rc ? rc : checkElement(txn, drive);
}

MmsRc mmsDefineDrive(TmTxnDesc* txn, const std::string& administrator, const std::string& libraryName,
                     const std::string& name, const DriveChanges& changes, const char*& keyword)
{
    Library library{libraryName};
    Drive drive;
    std::vector<MmsDriveElement> all;
    const auto describe = [&] {
        // Starts anew because describeAndLock calls this twice. Changes applied in the first call
        // must not carry over.
        drive = {libraryName, name};
        if (const MmsRc rc = mmsFetchLibrary(txn, library)) return rc;
        const MmsRc rc = mmsFetchDrive(txn, drive);
        // As with libraries, mmsNoDrive is the wanted answer and 0 means that the name is taken.
        if (rc != mmsNoDrive) return rc ? rc : mmsDriveExists;
        if (library.type == LibraryType::file && !options.enableFileLibraries) {
            outMsgf(FILE_LIBRARIES_ARE_NOT_ALLOWED);
            return mmsWrongDeviceType;
        }
        return mmsDescribeDrive(library.type, drive, changes, keyword);
    };
    if (const MmsRc rc = describeAndLock(txn, library, drive, &all, keyword, describe)) return rc;
    admSign(drive, administrator);
    return insert(txn, drives, drive);
}

// Whether one of the changes would disturb the drive's user.
static bool needsFreeDrive(const DriveChanges& changes)
{
    // A list of exceptions: a keyword that is not named here needs a free drive. ONLINE together
    // with SERIAL therefore needs one too. If only these change, the library is not asked for its
    // drives either.
    static constexpr std::string_view harmless[] = {"ONLINE", "CLEANFREQUENCY", "CLEARDRIVEOWNER"};
    return std::any_of(changes.begin(), changes.end(), [](const MmsChange<Drive>& change) {
        return std::find(std::begin(harmless), std::end(harmless), change.keyword) == std::end(harmless);
    });
}

static bool changesIdentity(const DriveChanges& changes)
{
    return std::any_of(changes.begin(), changes.end(), [](const MmsChange<Drive>& change) {
        // The string_view makes this a comparison of text. Two plain pointers would compare
        // addresses.
        return change.keyword == std::string_view("SERIAL") || change.keyword == std::string_view("ELEMENT");
    });
}

// Whether the element or the serial number is to be detected.
static bool areDetected(const DriveChanges& changes)
{
    // The changes are tried on a drive with both values set. One that asks for detection empties
    // its value, while untouched or explicit values remain, so an empty value at the end means
    // that the device has to tell it.
    Drive drive{.element = 1, .serial = "1"};
    for (const MmsChange<Drive>& change : changes) change.apply(drive);
    return !drive.element || drive.serial->empty();
}

static MmsRc identify(TmTxnDesc* txn, LibraryType type, Drive& drive, const MmsDevice& device)
{
    // A device that answers without being of a known type is refused. A silent one comes past this
    // line and keeps the recorded type, unless its type was found without an answer.
    if (device.answers && device.type == DeviceType::none) return mmsDriveIoError; // not a drive
    if (device.type != DeviceType::none) drive.deviceType = static_cast<std::uint32_t>(device.type);
    const auto identify = mmsTypeOf(type).identifyDrive;
    const MmsRc rc = identify ? identify(drive, device) : mmsOk;
    // The number may come from the device just now, so a drive with the same recorded number has
    // to confirm it.
    return rc ? rc : checkSerial(txn, drive, true);
}

static MmsRc tellIfBusy(TmTxnDesc* txn, const Drive& drive)
{
    DriveView now;
    // Only a drive that is offline in its new definition but still in somebody's hands is worth a
    // message.
    if (drive.isOnline || !mmsFindDriveDesc(drive.library, drive.name, now) || !now.isInUse) return mmsOk;
    return mmsAtEnd(txn,
                    [name = drive.name](bool aborts) {
                        // Told after the commit only, since after an abort the drive has not gone
                        // offline.
                        if (!aborts) outMsgf(MMS_DRIVE_BUSY_DRIVE_OFFLINE, name);
                    })
               ? mmsOk
               : mmsInternal;
}

MmsRc mmsUpdateDrive(TmTxnDesc* txn, const std::string& administrator, const std::string& libraryName,
                     const std::string& name, const DriveChanges& changes, const char*& keyword)
{
    Library library{libraryName};
    Drive drive;
    const auto describe = [&] {
        drive = {libraryName, name};
        if (const MmsRc rc = mmsFetchLibrary(txn, library)) return rc;
        if (const MmsRc rc = mmsFetchDrive(txn, drive)) return rc;
        return mmsDescribeDrive(library.type, drive, changes, keyword);
    };
    const bool needsFree = needsFreeDrive(changes);
    std::vector<MmsDriveElement> all;
    // A null list skips the questions to the library and the comparisons of serial numbers and
    // elements, which harmless changes cannot affect.
    if (const MmsRc rc = describeAndLock(txn, library, drive, needsFree ? &all : nullptr, keyword, describe)) return rc;
    if (const MmsRc rc = reserveDrive(txn, drive, DriveChange::update, needsFree)) return rc;
    // The device is asked only if SERIAL or ELEMENT changes. Other updates work without a
    // reachable drive.
    MmsDevice device = changesIdentity(changes) ? findDevice(libraryName, name) : MmsDevice();
    device.drives = std::move(all);
    // There is a path, but the device that should tell the missing value is silent. With explicit
    // values the update goes on, and without any path the value stays open.
    if (!device.name.empty() && !device.answers && areDetected(changes)) return mmsDriveAway;
    if (const MmsRc rc = device.answers ? identify(txn, library.type, drive, device) : mmsOk) return rc;
    if (const MmsRc rc = tellIfBusy(txn, drive)) return rc;
    admSign(drive, administrator);
    return replace(txn, drives, drive);
}

MmsRc mmsDeleteDrive(TmTxnDesc* txn, const std::string& libraryName, const std::string& name)
{
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    Library library{libraryName};
    Drive drive{libraryName, name};
    // The library is fetched only to tell a missing library from a missing drive.
    if (const MmsRc rc = mmsFetchLibrary(txn, library)) return rc;
    if (const MmsRc rc = mmsFetchDrive(txn, drive)) return rc;
    // Requires a free drive. The mark keeps it from being chosen until the transaction ends.
    if (const MmsRc rc = reserveDrive(txn, drive, DriveChange::remove, true)) return rc;
    if (const MmsRc rc = checkNoPaths(txn, libraryName, name)) return rc;
    return remove(txn, drives, drive);
}

// ---- Devices of paths ----------------------------------------------------------------------------------------------

MmsDevice mmsAskDevice(const std::string& name, bool waits)
{
    MmsDevice device{name};
    const int error = scsiIdentify(name, device.identity, waits);
    device.answers = !error;
    // A busy device has told nothing about itself, so its type stays open. After other errors the
    // type is still looked up, with the name and what identity there is.
    device.type = error == EBUSY ? DeviceType::none : pvrFindDeviceType(name, device.identity);
    return device;
}

MmsDevice mmsAskDrive(const std::string& library, const std::string& name)
{
    MmsDevice device = mmsAskDevice(name);
    const LibraryPointer its = mmsFindLibDesc(library);
    const auto list = its ? mmsTypeOf(its->type).listDrives : nullptr;
    // The list is an extra for a device that answers. If the library cannot give it, the caller
    // still gets the device's own answer.
    if (device.answers && list) (void)list(library, device.drives);
    return device;
}

static MmsRc identifyLibrary(TmTxnDesc* txn, Library& library, const MmsDevice& device)
{
    const auto identify = mmsTypeOf(library.type).identifyLibrary;
    if (const MmsRc rc = identify ? identify(library, device) : mmsOk) return rc;
    // Without an identify function the row is unchanged and need not be written.
    return identify ? replace(txn, libraries, library) : mmsOk;
}

void mmsForgetIdentity(Drive& drive, const MmsDevice& device)
{
    const auto tellsSerial = [](const MmsDriveElement& one) { return !one.serial.empty(); };
    drive.serial.reset();
    // The element is given up only if the library tells serial numbers for its drives, by which an
    // element can be found again. Otherwise the recorded element would be lost for nothing.
    if (std::any_of(device.drives.begin(), device.drives.end(), tellsSerial)) drive.element.reset();
}

MmsRc mmsIdentify(TmTxnDesc* txn, const std::string& libraryName, const std::string& name,
                  const std::vector<MmsDevice>& devices, bool mayBeReplaced)
{
    const auto answering =
        std::find_if(devices.begin(), devices.end(), [](const MmsDevice& one) { return one.answers; });
    // The first device that answers counts, else the first of all. The list must therefore not be
    // empty.
    const MmsDevice& device = answering == devices.end() ? devices.front() : *answering;
    if (const MmsRc rc = mmsLockUniverse(txn, LockMode::exclusive)) return rc;
    Library library{libraryName};
    Drive drive{libraryName, name};
    // The recorded identity is dropped only if the new device has told a number to put in its
    // place.
    const bool forgets = mayBeReplaced && !device.identity.serial.empty();
    if (const MmsRc rc = mmsFetchLibrary(txn, library)) return rc;
    if (name.empty() && forgets) library.serial.reset();
    // An empty drive name means that the path leads to the library itself.
    if (name.empty()) return identifyLibrary(txn, library, device);
    if (const MmsRc rc = mmsFetchDrive(txn, drive)) return rc;
    if (forgets) mmsForgetIdentity(drive, device);
    if (const MmsRc rc = identify(txn, library.type, drive, device)) return rc;
    return replace(txn, drives, drive);
}
