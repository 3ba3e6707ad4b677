// Keeps the libraries and drives in memory.
#include "device/mms/mms.h"

#include <atomic>

#include "accounts/accounts.h"
#include "device/mms/mms_private.h"
#include "device/mms/mmsmounted.h"
#include "messages/device.h"
#include "output/outmsg.h"

// Holds the rows of libraries and drives in memory, with the state of each drive, in one map under
// mmsMutex. mmsInit fills the map from the tables; later, a changed row is read in its transaction
// and published when that commits. Readers get shared pointers to constant rows or copies of
// views, so they can go on without the mutex while a newer row takes the place of the old one. A
// slot is erased on publishing when it has no library, no drives and no uses.
PkMutex mmsMutex("&MMSV->mutex", LockRank::libraries);
PkCondition mmsChanged;
// A slot can exist while its `library` is null, for instance if a drive was published first. Code
// that needs the library must check for that, as mmsFindSlot does.
std::map<std::string, MmsLibrarySlot, std::less<>> mmsSlots;

// ---- Library types -------------------------------------------------------------------------------------------------

// Refuses libraries of the type RSM, which need a media manager of other operating systems.
static MmsRc refuseRsm(Library& library, const char*&)
{
    outMsgf(RSM_NOT_SUPPORTED_HERE, library.name);
    return mmsNotForType;
}
static constexpr const char* rsmKeywords[] = {"MEDIATYPE"};
static constexpr MmsTypeRow rsmType{.type = LibraryType::rsm,
                                    .name = "RSM",
                                    .least = 3,
                                    .libraryKeywords = rsmKeywords,
                                    .completeLibrary = refuseRsm,
                                    .hasDrives = false};

std::span<const MmsTypeRow* const> mmsAllTypes()
{
    static constexpr const MmsTypeRow* rows[] = {&mmsManualType, &mmsScsiType, &mmsL8txType, &mmsExternalType,
                                                 &mmsAcslsType,  &rsmType,     &mmsFileType, &mmsSharedType};
    return rows;
}

const MmsTypeRow& mmsTypeOf(LibraryType type)
{
    for (const MmsTypeRow* const row : mmsAllTypes())
        if (row->type == type) return *row;
    // An unknown type is treated as a manual library, so callers need no check for null.
    return mmsManualType;
}

const MmsTypeRow& mmsTypeOf(const std::string& library)
{
    // For a library that does not exist. All its routines are null, and so is its name, which must
    // not be printed.
    static const MmsTypeRow none{};
    const LibraryPointer found = mmsFindLibDesc(library);
    return found ? mmsTypeOf(found->type) : none;
}

// ---- Reading -------------------------------------------------------------------------------------------------------

MmsLibrarySlot* mmsFindSlot(std::string_view library)
{
    // The caller must hold mmsMutex, and may use the slot only as long as it does. A slot without
    // a library row counts as not found.
    const auto at = mmsSlots.find(library);
    return at == mmsSlots.end() || !at->second.library ? nullptr : &at->second;
}

MmsDriveSlot* mmsFindSlot(std::string_view library, std::string_view drive)
{
    // Does not ask for the library's row, so a drive is found even if only drives have been
    // published for that name.
    const auto at = mmsSlots.find(library);
    if (at == mmsSlots.end()) return nullptr;
    const auto found = at->second.drives.find(drive);
    return found == at->second.drives.end() ? nullptr : &found->second;
}

LibraryPointer mmsFindLibDesc(std::string_view name)
{
    const Locked locked(mmsMutex);
    const MmsLibrarySlot* const slot = mmsFindSlot(name);
    // The pointer is copied under the mutex. The caller keeps this row even if the library is
    // changed or deleted afterwards.
    return slot ? slot->library : nullptr;
}

std::vector<LibraryPointer> mmsAllLibraries()
{
    const Locked locked(mmsMutex);
    std::vector<LibraryPointer> all;
    for (const auto& [name, slot] : mmsSlots)
        if (slot.library) all.push_back(slot.library);
    return all;
}

const char* mmsGetDriveStateName(DriveState state)
{
    static constexpr const char* names[] = {"UNKNOWN", "LOADED", "UNLOADED", "EMPTY", "RESERVED", "UNAVAILABLE"};
    const auto index = static_cast<std::size_t>(state);
    // A value outside the table becomes UNKNOWN: 5 gives UNAVAILABLE, 6 gives UNKNOWN, and a
    // negative value turns into a huge index and gives UNKNOWN too.
    return names[index < std::size(names) ? index : 0];
}

std::vector<DriveView> mmsListDrives(std::string_view library)
{
    const Locked locked(mmsMutex);
    std::vector<DriveView> all;
    if (const MmsLibrarySlot* const slot = mmsFindSlot(library))
        for (const auto& [name, drive] : slot->drives) all.push_back(drive);
    return all;
}

bool mmsFindDriveDesc(std::string_view library, std::string_view drive, DriveView& view)
{
    const Locked locked(mmsMutex);
    const MmsDriveSlot* const slot = mmsFindSlot(library, drive);
    // Without such a drive, `view` stays as it was.
    if (slot) view = *slot;
    return slot != nullptr;
}

std::string mmsGetDriveName(const Drive& drive)
{
    DriveView view;
    // The device of a lent drive goes before any path of this server. Only if there is none are
    // the paths asked, and without an online path the drive's name stands alone.
    std::string device = mmsFindDriveDesc(drive.library, drive.name, view) ? view.adoptedAs : "";
    const MmsPaths* const paths = mmsPaths();
    if (mmsIsFile(drive))
        device = mmsFileType.name;
    else if (device.empty() && (!paths || paths->find(drive.library, drive.name, device) != mmsOk))
        return drive.name;
    return device == drive.name ? device : drive.name + " (" + device + ")";
}

DrivePointer mmsFindDrive(const std::string& device)
{
    const MmsPaths* const paths = mmsPaths();
    std::string found;
    // Needed because `adoptedAs` is empty for drives that are not lent: an empty device would
    // match the first of them.
    if (device.empty()) return nullptr;
    // Works on copies, so mmsMutex is not held while the paths are asked. The drive may have
    // changed by the time the caller gets it.
    for (const LibraryPointer& library : mmsAllLibraries())
        for (const DriveView& view : mmsListDrives(library->name)) {
            const std::string& name = view.drive->name;
            if (view.adoptedAs == device) return view.drive;
            if (paths && paths->find(library->name, name, found) == mmsOk && found == device) return view.drive;
        }
    return nullptr;
}

// ---- Uses of libraries ---------------------------------------------------------------------------------------------

MmsRc MmsLibraryUse::take(std::string_view library)
{
    // Comes before the lock, because release locks mmsMutex itself. If the library is then
    // refused, this object holds nothing, not its earlier library.
    release();
    const Locked locked(mmsMutex);
    MmsLibrarySlot* const slot = mmsFindSlot(library);
    if (!slot) return mmsNoLibrary;
    if (slot->isBeingDeleted) return mmsLibraryIsDeleted;
    slot->uses++;
    // A name that is not empty is the mark that one use is counted, so it is set only together
    // with the increment.
    name = library;
    return mmsOk;
}

void MmsLibraryUse::release()
{
    if (name.empty()) return;
    const Locked locked(mmsMutex);
    // The exchange empties the name, so a second release does nothing. The slot may be missing,
    // since mmsDropAll clears the map without regard to uses.
    const auto at = mmsSlots.find(std::exchange(name, {}));
    if (at != mmsSlots.end()) at->second.uses--;
}

MmsLibraryUse& MmsLibraryUse::operator=(MmsLibraryUse&& other) noexcept
{
    // Without this check, a move to itself would release the use and leave the object empty.
    if (this == &other) return *this;
    release();
    // The count does not change, as the use only passes to another object. So no lock is needed
    // for this step.
    name = std::exchange(other.name, {});
    return *this;
}

// ---- Following the tables ------------------------------------------------------------------------------------------

static void dropIfUnused(const std::string& library) REQUIRES(mmsMutex)
{
    // Uses keep the slot alive after the library's row is gone, so that release still finds the
    // count that it must lower.
    const auto at = mmsSlots.find(library);
    if (at != mmsSlots.end() && !at->second.library && at->second.drives.empty() && !at->second.uses)
        mmsSlots.erase(at);
}

static void publishLibrary(const std::string& name, LibraryPointer library)
{
    const Locked locked(mmsMutex);
    // Serves new, changed and deleted libraries alike. For a deleted one the pointer is null, and
    // the slot goes next if nothing else needs it.
    mmsSlots[name].library = std::move(library);
    dropIfUnused(name);
    mmsChanged.broadcast();
}

static void publishDrive(const std::string& library, const std::string& name, DrivePointer drive)
{
    const Locked locked(mmsMutex);
    auto& all = mmsSlots[library].drives;
    if (!drive) {
        all.erase(name);
        return dropIfUnused(library);
    }
    MmsDriveSlot& slot = all[name];
    // A new slot counts as online, since its state is unknown anyway. If an offline drive comes
    // online, its old state may no longer be true and is forgotten, except while somebody uses the
    // drive.
    const bool wasOnline = !slot.drive || slot.drive->isOnline;
    if (!wasOnline && drive->isOnline && !slot.isInUse) slot.state = DriveState::unknown;
    // Only the row is replaced. State, volume and user belong to the slot and survive an update of
    // the drive.
    slot.drive = std::move(drive);
    mmsChanged.broadcast();
}

static TbRc refreshLibrary(TmTxnDesc* txn, const std::string& name, AdmPublish& publish)
{
    auto row = std::make_shared<Library>();
    row->name = name;
    const TbRc rc = libraries.fetch(txn, *row);
    // The row is read now, in the transaction, but reaches the map only when this function is
    // called with a null `own`. A row that is not found is a deletion: null is published, and the
    // result is tbOk.
    publish = [name, library = rc ? nullptr : LibraryPointer(row)](const AdmOwnView* own) {
        if (!own) publishLibrary(name, library);
    };
    return rc == tbNotFound ? tbOk : rc;
}

// Informs the library's own software on another thread.
static void followUse(const DrivePointer& drive, bool isUsable)
{
    const auto follow = mmsTypeOf(drive->library).followDrive;
    // The copied pointer keeps the row until the other thread has finished, even if the drive is
    // deleted meanwhile. If the library is already gone, the empty type row has no followDrive,
    // and nothing happens.
    if (follow) mmsDoLater([=] { follow(*drive, isUsable); });
}

static constexpr char between = ' '; // names contain no blank

static TbRc refreshDrive(TmTxnDesc* txn, const std::string& both, AdmPublish& publish)
{
    // Splits what keyOf has joined: in "LIB1 D1" the blank is at 4, so the library is "LIB1" and
    // the drive, from 5 on, is "D1".
    const std::size_t end = both.find(between);
    auto row = std::make_shared<Drive>();
    row->library = both.substr(0, end);
    row->name = both.substr(end + 1);
    const TbRc rc = drives.fetch(txn, *row);
    publish = [row, isThere = rc == tbOk](const AdmOwnView* own) {
        if (own) return;
        DriveView before;
        // Must be read before publishDrive, which replaces or erases the old row.
        const bool wasUsable = mmsFindDriveDesc(row->library, row->name, before) && before.drive->isOnline;
        const bool isUsable = isThere && row->isOnline;
        publishDrive(row->library, row->name, isThere ? DrivePointer(row) : nullptr);
        // Only a change is passed on, not each update. When the drive stops being usable the old
        // row is used, because for a deleted drive `row` holds nothing but the two names.
        if (isUsable != wasUsable) followUse(isUsable ? row : before.drive, isUsable);
    };
    return rc == tbNotFound ? tbOk : rc;
}

static std::string keyOf(std::string_view library, std::string_view drive)
{
    return std::string(library) + between + std::string(drive);
}

static void followTables()
{
    tbFollow(libraries.name,
             [](TmTxnDesc* txn, TbColumns key, int) { admRefreshAtCommit(txn, refreshLibrary, key[0].text()); });
    tbFollow(drives.name, [](TmTxnDesc* txn, TbColumns key, int) {
        // admRefreshAtCommit hands on a single string, so both names travel in one key.
        admRefreshAtCommit(txn, refreshDrive, keyOf(key[0].text(), key[1].text()));
    });
}

// ---- The start -----------------------------------------------------------------------------------------------------

static std::atomic<const MmsPaths*> pathSource{nullptr};
static std::atomic<bool> hasTables{false};
// Grows with each mmsInit, so a value kept from mmsRun shows whether there has been another start
// since.
static std::atomic<unsigned> run{1};
const MmsPaths* mmsPaths() { return pathSource; }
bool mmsHasTables() { return hasTables; }
unsigned mmsRun() { return run; }
void mmsSetPaths(const MmsPaths* paths)
{
    pathSource = paths;
    // The devices are converted only if the tables have been read. Paths set before mmsInit do not
    // cause it.
    if (paths && hasTables) mmsConvertDevices(*paths);
}

static TbRc load(TmTxnDesc* txn)
{
    TbRc rc;
    // scan puts its result into `rc`, which is therefore checked after the loop. Rows read before
    // an error are already published.
    for (const Library& row : libraries.scan(txn, rc)) publishLibrary(row.name, std::make_shared<Library>(row));
    if (rc) return rc;
    for (const Drive& row : drives.scan(txn, rc)) {
        publishDrive(row.library, row.name, std::make_shared<Drive>(row));
        if (!row.isOnline) outMsgf(MMS_DRIVE_MADE_OFFLINE, row.name, row.library);
    }
    return rc;
}

int mmsInit()
{
    // Comes before the load, so that no change committed after the load is missed.
    followTables();
    const TmTxn txn(HERE);
    const TbRc rc = load(txn);
    if (rc) outDiagf(HERE, "The libraries and drives cannot be read, result %d.", rc.code);
    // After a failed load this stays false, though the rows read until then remain in memory.
    hasTables = !rc;
    run++;
    return rc;
}

void mmsHalt()
{
    hasTables = false;
    mmsSetPaths(nullptr);
    mmsDropAll();
}

void mmsPutLibrary(Library library)
{
    // The name is copied first, since the row is moved away in the next statement.
    const std::string name = library.name;
    publishLibrary(name, std::make_shared<Library>(std::move(library)));
}

void mmsPutDrive(Drive drive)
{
    // Copies, not references, because `drive` is moved from while both names are still needed.
    const std::string library = drive.library, name = drive.name;
    publishDrive(library, name, std::make_shared<Drive>(std::move(drive)));
}

void mmsDropAll()
{
    const Locked locked(mmsMutex);
    // Rows that callers still hold stay valid through their shared pointers; states and uses are
    // lost.
    mmsSlots.clear();
}
