// A client library for an automated cartridge system, with the routines of device/acsls/acsapi.h. The environment
// variable KORB_ACS_FOLDER names its folder of virtual cartridges.
#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <fstream>
#include <sstream>

#include "device/acsls/acsapi.h"
#include "device/scsi/changer.h"
#include "device/scsi/tapedrive.h"
#include "device/virtual/virtualfolder.h"
#include "platform/clock.h"

// ---- Answers -------------------------------------------------------------------------------------------------------

namespace
{
// One message waiting for acs_response. dueNs is on the scale of clockMonotonicNs, and 0 makes the
// message due at once.
struct Response {
    AcsSequence sequence;
    std::uint16_t request;
    AcsPart part;
    AcsAnswer answer;
    std::uint64_t dueNs;
};
// One record of the locks file. Drives and volumes share that file, a drive under the name that
// nameOf gives it and a volume under its own.
struct Lock {
    std::string name{};
    int id = 0;
    std::string user{};
};
} // namespace

// Filled by answer and drained by acs_response. Messages of one request stay in the order they
// were pushed, acknowledgement first.
static std::deque<Response> responses;

static std::string folderName()
{
    // Read anew on each call, so a changed variable counts from the next request on. The null
    // check is needed because a std::string must not be built from a null pointer.
    const char* const name = std::getenv("KORB_ACS_FOLDER");
    return name ? name : "";
}

// Returns the fault text set for this request, or an empty text if there is none. isThere reports
// separately whether the folder could be opened, which answer turns into the status.
static std::string takeFault(const char* request, bool& isThere)
{
    VirtualFolder folder;
    std::string text;
    isThere = folder.open(folderName()) == 0;
    if (!isThere) return "";
    const auto lock = folder.lock();
    return folder.takeFault("acs", request, text) ? text : "";
}

// Queues the whole reply to a request and returns success even when the status inside is a
// failure. Callers do their work before calling this, so a request whose answer is "lost" or
// "late" has still had its effect.
static int answer(AcsSequence sequence, const char* request, int status, const std::vector<AcsItem>& items = {})
{
    static constexpr std::uint64_t longNs = 1'000'000'000;
    static std::uint16_t last = 0;
    bool isThere = false;
    const std::string fault = takeFault(request, isThere);
    const std::uint64_t dueNs = clockMonotonicNs() + (fault == "late" ? longNs : 0);
    // The request number is shared by the acknowledgement and all parts of one reply. The first is
    // 1, and after 65535 it wraps to 0.
    last++;
    responses.push_back({sequence, last, AcsPart::acknowledgement, {}, 0});
    // Splits the items into parts of at most acsMostItems. No items still give one empty end part,
    // exactly acsMostItems give a single end part, and one more gives an intermediate part
    // followed by an end part with one item. With "lost" the loop doesn't run, so only the
    // acknowledgement is queued.
    for (std::size_t at = 0; fault != "lost"; at += acsMostItems) {
        const bool isLast = at + acsMostItems >= items.size();
        Response part{sequence, last, isLast ? AcsPart::end : AcsPart::intermediate, {}, dueNs};
        // The caller's status travels in the end part only, while intermediate parts say success.
        // Without a folder every part says acsNoProcess instead.
        part.answer.status = isThere ? isLast ? status : int{acsSuccess} : int{acsNoProcess};
        for (std::size_t i = at; i < items.size() && i < at + acsMostItems; i++)
            part.answer.items[part.answer.count++] = items[i];
        responses.push_back(part);
        if (isLast) break;
    }
    return acsSuccess;
}

// ---- Locks ---------------------------------------------------------------------------------------------------------

static std::vector<Lock> readLocks()
{
    // A file that can't be opened gives no locks. Fields are split at white space and reading
    // stops at the first incomplete record, so names and users must be non-empty and free of
    // spaces.
    std::ifstream file(folderName() + "/locks");
    std::vector<Lock> locks;
    for (Lock one; file >> one.name >> one.id >> one.user;) locks.push_back(one);
    return locks;
}

// Replaces any record of that name, whoever owns it, so a name has at most one lock afterwards.
static void changeLock(const std::string& name, int id, const std::string& owner) // id 0: only removes the lock
{
    std::ostringstream text;
    for (const Lock& one : readLocks())
        if (one.name != name) text << one.name << " " << one.id << " " << one.user << "\n";
    if (id) text << name << " " << id << " " << owner << "\n";
    // Opening the stream empties the file, so the new text must be complete by now. The temporary
    // closes at the end of the statement, and a following readLocks sees the result.
    std::ofstream(folderName() + "/locks") << text.str();
}

// Leaves the item untouched if the name has no lock, and leaves its status to the caller in either
// case.
static void tellLock(const std::string& name, AcsItem& item)
{
    for (const Lock& one : readLocks()) {
        if (one.name != name) continue;
        item.lock = static_cast<AcsLockId>(one.id);
        // copy adds no terminator. The last byte is kept back and stays zero because callers pass
        // a zeroed item.
        one.user.copy(item.user.name, sizeof item.user.name - 1);
    }
}

static AcsDriveId idOf(int drive) { return {0, 0, 10, static_cast<std::uint8_t>(drive)}; }
static std::string nameOf(const AcsDriveId& drive) { return "drive" + std::to_string(drive.drive); }

// ---- Cartridges ----------------------------------------------------------------------------------------------------

namespace
{
// A snapshot of the changer's elements. If the changer can't be opened the list stays empty, the
// lookups return null, and move then stops before it touches the null changer.
struct Cells { // also drives and ports
    Cells()
    {
        if (Changer::open(folderName() + "/changer", changer) == 0) (void)changer->elements(all);
    }
    const Element* with(const std::string& volume) const
    {
        // Ports are passed over, so a cartridge lying in one counts as outside the library until
        // acs_enter moves it.
        for (const Element& one : all)
            if (one.barcode == volume && one.kind != ElementKind::port) return &one;
        return nullptr;
    }
    const Element* drive(const AcsDriveId& id) const
    {
        int number = 0;
        // number advances only on drives, because the kind is tested first. With slot, drive,
        // slot, drive in the list, the id with drive number 1 finds the fourth element. All fields
        // of the id must match, not just the number.
        for (const Element& one : all)
            if (one.kind == ElementKind::drive && id == idOf(number++)) return &one;
        return nullptr;
    }
    const Element* free(ElementKind kind) const
    {
        for (const Element& one : all)
            if (one.kind == kind && !one.isFull) return &one;
        return nullptr;
    }
    // Takes null for either end and returns false, so callers can pass lookup results unchecked.
    // Success refills the list, after which pointers from earlier lookups must not be used. False
    // can also mean that the cartridge moved but the list couldn't be read again.
    bool move(const Element* from, const Element* to)
    {
        const bool isMoved = from && to && changer->move(from->address, to->address) == 0;
        return isMoved && changer->elements(all) == 0;
    }
    std::unique_ptr<Changer> changer{};
    std::vector<Element> all{};
};
} // namespace

static AcsItem describe(const Cells& cells, const std::string& volume)
{
    AcsItem item{};
    const Element* const at = cells.with(volume);
    volume.copy(item.volume.name, sizeof item.volume.name - 1);
    item.status = !at ? acsNotInLibrary : at->kind == ElementKind::drive ? acsInDrive : acsAtHome;
    if (at) item.kind = at->kind == ElementKind::drive ? AcsPlace::drive : AcsPlace::cell;
    // Only the low byte of the address fits: 1001 becomes 233. For a drive the loop below
    // overwrites this with the full drive id.
    if (at) item.place[3] = static_cast<std::uint8_t>(at->address & 0xFF);
    for (int i = 0; item.kind == AcsPlace::drive; i++) {
        const AcsDriveId id = idOf(i);
        if (cells.drive(id) != at) continue;
        std::memcpy(item.place, &id, sizeof id);
        break;
    }
    return item;
}

extern "C" {
int acs_query_server(AcsSequence sequence)
{
    AcsItem item{};
    item.state = acsIsOnline;
    return answer(sequence, "server", acsSuccess, {item});
}

int acs_query_acs(AcsSequence sequence, const AcsNumber* systems, std::uint16_t)
{
    AcsItem item{};
    item.state = acsIsOnline;
    item.place[0] = *systems;
    // An unknown system is reported in its item, while the request as a whole succeeds.
    item.status = *systems ? acsNotFound : acsSuccess; // there is only system 0
    return answer(sequence, "acs", acsSuccess, {item});
}

int acs_query_volume(AcsSequence sequence, const AcsVolumeId* volumes, std::uint16_t count)
{
    const Cells cells;
    std::vector<AcsItem> items;
    for (std::uint16_t i = 0; i < count; i++) items.push_back(describe(cells, volumes[i].name));
    // A count of 0 asks for all cartridges outside the ports. Otherwise this loop adds nothing,
    // and the reply has one item per requested name, including unknown ones.
    for (const Element& one : cells.all)
        if (!count && one.isFull && one.kind != ElementKind::port) items.push_back(describe(cells, one.barcode));
    return answer(sequence, "volume", acsSuccess, items);
}

int acs_query_drive(AcsSequence sequence, const AcsDriveId* drives, std::uint16_t)
{
    const Cells cells;
    const Element* const drive = cells.drive(*drives);
    AcsItem item{};
    item.status = !drive ? acsNotFound : drive->isFull ? acsDriveInUse : acsDriveIsFree;
    item.state = acsIsOnline;
    item.kind = AcsPlace::drive;
    std::memcpy(item.place, drives, sizeof *drives);
    if (drive) drive->barcode.copy(item.volume.name, sizeof item.volume.name - 1);
    return answer(sequence, "drive", acsSuccess, {item});
}

int acs_query_cap(AcsSequence sequence, const AcsPortId*, std::uint16_t)
{
    AcsItem item{};
    item.status = acsPortIsFree;
    for (const Element& one : Cells().all) item.state += one.kind == ElementKind::port;
    return answer(sequence, "cap", acsSuccess, {item});
}

int acs_mount(AcsSequence sequence, AcsLockId, AcsVolumeId volume, AcsDriveId drive, int, int)
{
    Cells cells;
    const Element* const from = cells.with(volume.name);
    if (!from) return answer(sequence, "mount", acsNotInLibrary);
    // The lookup also finds cartridges already in a drive, and these must not be taken out of it
    // by a mount.
    if (from->kind == ElementKind::drive) return answer(sequence, "mount", acsIsBusy);
    for (const Lock& one : readLocks())
        if (one.name == volume.name) return answer(sequence, "mount", acsIsBusy);
    // An unknown drive gives null and so ends as acsDriveInUse, as does any other failed move.
    // Whether the drive is full isn't checked here; the changer's result decides.
    return answer(sequence, "mount", cells.move(from, cells.drive(drive)) ? acsSuccess : acsDriveInUse);
}

// Works by drive alone: the volume passed in isn't compared with what the drive holds. The
// cartridge goes to the first free slot, which need not be the one it came from.
int acs_dismount(AcsSequence sequence, AcsLockId, AcsVolumeId, AcsDriveId drive, int forces)
{
    Cells cells;
    const Element* const from = cells.drive(drive);
    std::unique_ptr<TapeDrive> device;
    if (forces && TapeDrive::open(folderName() + "/" + nameOf(drive), device) == 0) (void)device->unload();
    // Closes the drive before the changer takes the cartridge out of it.
    device.reset();
    return answer(sequence, "dismount", cells.move(from, cells.free(ElementKind::slot)) ? acsSuccess : acsIsBusy);
}

int acs_enter(AcsSequence sequence, AcsPortId, int)
{
    Cells cells;
    std::vector<AcsItem> items;
    // Loops over a copy because each move refills cells.all, which would invalidate both the loop
    // and the port reference. The free slot is looked up afresh each time, and ports that couldn't
    // be emptied are left out of the reply.
    for (const Element& port : std::vector<Element>(cells.all))
        if (port.kind == ElementKind::port && port.isFull && cells.move(&port, cells.free(ElementKind::slot)))
            items.push_back(describe(cells, port.barcode));
    return answer(sequence, "enter", items.empty() ? acsNotFound : acsSuccess, items);
}

int acs_eject(AcsSequence sequence, AcsLockId, AcsPortId, std::uint16_t count, const AcsVolumeId* volumes)
{
    Cells cells;
    std::vector<AcsItem> items;
    for (std::uint16_t i = 0; i < count; i++) {
        // Must come before the move, since a cartridge in a port is no longer found. The item
        // therefore tells where the cartridge was.
        AcsItem item = describe(cells, volumes[i].name);
        // With one free port and two volumes, the first succeeds and the second gets acsNotFound.
        // A volume named twice also fails the second time.
        const bool isMoved = cells.move(cells.with(volumes[i].name), cells.free(ElementKind::port));
        item.status = isMoved ? acsSuccess : acsNotFound;
        items.push_back(item);
    }
    return answer(sequence, "eject", acsSuccess, items);
}

int acs_audit_acs(AcsSequence sequence, const AcsNumber*, AcsPortId, std::uint16_t)
{
    return answer(sequence, "audit", acsSuccess);
}

int acs_lock_drive(AcsSequence sequence, AcsLockId, AcsUserId owner, const AcsDriveId* drives, int, std::uint16_t)
{
    static constexpr int firstId = 100;
    // Drive 2 gets lock id 102. The offset keeps the id of drive 0 from being 0, which changeLock
    // takes as a removal.
    changeLock(nameOf(*drives), firstId + drives->drive, owner.name);
    AcsItem item{};
    // Read back from the file, so the reply shows the lock that was really stored.
    tellLock(nameOf(*drives), item);
    return answer(sequence, "lock", acsSuccess, {item});
}

int acs_query_lock_drive(AcsSequence sequence, const AcsDriveId* drives, AcsLockId, std::uint16_t)
{
    AcsItem item{};
    item.status = acsDriveIsFree;
    tellLock(nameOf(*drives), item);
    return answer(sequence, "drivelock", acsSuccess, {item});
}

int acs_unlock_drive(AcsSequence sequence, AcsLockId, const AcsDriveId* drives, std::uint16_t)
{
    // The lock id passed in isn't compared, and unlocking a drive that has no lock succeeds too.
    changeLock(nameOf(*drives), 0, "");
    return answer(sequence, "unlock", acsSuccess);
}

int acs_query_lock_volume(AcsSequence sequence, const AcsVolumeId* volumes, AcsLockId, std::uint16_t)
{
    AcsItem item{};
    item.status = acsNotLocked;
    tellLock(volumes->name, item);
    return answer(sequence, "volumelock", acsSuccess, {item});
}

int acs_clear_lock_volume(AcsSequence sequence, const AcsVolumeId* volumes, std::uint16_t count)
{
    for (std::uint16_t i = 0; i < count; i++) changeLock(volumes[i].name, 0, "");
    return answer(sequence, "clear", acsSuccess);
}

// This and the next three refuse at once and queue nothing, so no acknowledgement or end part will
// follow.
int acs_clear_lock_drive(AcsSequence, const AcsDriveId*, std::uint16_t) { return acsBroken; }
int acs_lock_volume(AcsSequence, AcsLockId, AcsUserId, const AcsVolumeId*, int, std::uint16_t) { return acsBroken; }
int acs_unlock_volume(AcsSequence, AcsLockId, const AcsVolumeId*, std::uint16_t) { return acsBroken; }
int acs_cancel(AcsSequence, std::uint16_t) { return acsBroken; }

// Never waits, whatever timeout is given. When nothing is due it sets the sequence to 0 and leaves
// the other outputs unwritten. The buffer must have room for a whole AcsAnswer, even for an
// acknowledgement.
int acs_response(int, AcsSequence* sequence, std::uint16_t* request, AcsPart* part, void* buffer)
{
    *sequence = 0;
    const std::uint64_t now = clockMonotonicNs();
    // Takes the first message that is due, not simply the front one, so a late reply doesn't hold
    // up those of later requests.
    const auto next =
        std::find_if(responses.begin(), responses.end(), [&](const auto& one) { return one.dueNs <= now; });
    if (next == responses.end()) return acsPending;
    *sequence = next->sequence;
    *request = next->request;
    *part = next->part;
    std::memcpy(buffer, &next->answer, sizeof next->answer);
    responses.erase(next);
    return acsSuccess;
}

int acs_set_access(const char* user) { return *user ? acsSuccess : acsNoAccess; }

const char* acs_state(int state) { return state == acsIsOnline ? "STATE_ONLINE" : "STATE_OFFLINE"; }

const char* acs_status(int status)
{
    // Keeps the text alive after the return. The pointer is good until the same thread calls this
    // again.
    static thread_local std::string text;
    text = status ? "STATUS_" + std::to_string(status) : "STATUS_SUCCESS";
    return text.c_str();
}
}
