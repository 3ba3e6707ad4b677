// Requests to a library's manager. The places of the fields in a record are fixed.
#include <cerrno>

#include "device/mms/l8tx/l8txlibrary.h"
#include "device/mms/l8tx/l8txlink.h"
#include "device/scsi/tapedrive.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "output/trace.h"

// ---- Volumes -------------------------------------------------------------------------------------------------------

static void describe(unsigned attributes, L8txVolume& volume)
{
    // Bits 4 and 5 of `attributes` choose the device type, and the low four bits give the kind of
    // the tape. With 0x23, the index is 2, so the type is 25; the kind is 3, and bit 3 of `worms`
    // is set, so the tape is WORM. With 0x13 the type is 8, and no kind makes that tape WORM.
    static constexpr std::uint32_t types[] = {3, 8, 25, mmsAnyDevice};
    static constexpr std::uint32_t worms = 0b101010; // K7X6 tapes of kind 1, 3 or 5 are WORM
    // The mask also drops bit 0x40, which flagQueryDeviceData reads from the same byte for another
    // purpose.
    volume.deviceType = types[attributes >> 4 & 3];
    volume.isWorm = volume.deviceType == types[2] && (worms >> (attributes & 15) & 1);
}

// Fills in the type, the WORM mark and the category of the volume named in `volume`. After an
// error these fields are as the caller left them.
MmsRc flagQueryVolumeData(const std::string& library, L8txVolume& volume)
{
    L8txLink manager(library);
    // A name in an answer has at most six characters, so a longer one cannot belong to a volume
    // here. It is refused before a connection is opened.
    if (volume.name.size() > l8txLongestName) return mmsVolumeIsNotThere;
    if (const MmsRc rc = manager.open()) return rc;
    L8txRecord query(managerQuery);
    query.ask(ManagerAsk::volume).putName(32, volume.name);
    if (const MmsRc rc = manager.execute(query, l8txIsQuiet)) {
        // The quiet request leaves some errors unreported, so the message comes from here. A
        // missing volume and a cancellation are answers for the caller to handle, without this
        // message.
        if (rc != mmsVolumeIsNotThere && rc != mmsCancelled) outMountMsgf(MMS_LIB_IO_FAILED, library);
        return rc;
    }
    describe(query.byteAt(90), volume);
    // Categories are big-endian in answers but little-endian in requests, so categoryAt must not
    // be used to read back what putCategory wrote.
    volume.category = query.categoryAt(97);
    return mmsOk;
}

// Appends the volumes of one category, and asks again with the sequence number of the last answer
// until a row without a name appears. After an error, `volumes` keeps what earlier answers have
// added.
static MmsRc queryCategory(L8txLink& manager, std::uint16_t category, bool withMounted,
                           std::vector<L8txVolume>& volumes)
{
    static constexpr std::size_t first = 98, rows = 100, row = 10;
    static constexpr unsigned isAway = 0xF9, isMounted = 0x40; // isAway: with any of these bits no mount is possible
    for (std::uint32_t sequence = 0;;) {
        L8txRecord query(managerQuery);
        query.ask(ManagerAsk::inventory).put(12, sequence).putCategory(20, category);
        if (const MmsRc rc = manager.execute(query)) return rc;
        for (std::size_t at = first; at < first + rows * row; at += row) {
            L8txVolume one{query.nameAt(at + 2), category};
            // nameAt stops at a blank or a null, so an unused row gives an empty name. That ends
            // the whole list, not just this answer.
            if (one.name.empty()) return mmsOk;
            const unsigned state = query.byteAt(at + 8);
            // A state of 0x06 has none of the bits in isAway and passes. 0x40 passes only if the
            // caller wants mounted volumes. 0x41 is skipped even then, because the comparison is
            // with the whole byte.
            if ((state & isAway) && !(withMounted && state == isMounted)) continue;
            describe(query.byteAt(at + 9), one);
            volumes.push_back(std::move(one));
        }
        // The sequence number follows the last row, at 98 + 100 * 10 = 1098. It is reached only if
        // all 100 rows have names.
        const std::uint32_t next = be32(&query.bytes[first + rows * row]);
        if (next == sequence) return mmsLibraryIoError; // the list would never end
        sequence = next;
    }
}

MmsRc flagQueryCategories(const Library& library, bool withMounted, std::vector<L8txVolume>& volumes, bool withInserted)
{
    L8txLink manager(library.name);
    if (const MmsRc rc = manager.open()) return rc;
    std::vector<std::uint16_t> categories;
    if (withInserted) categories.push_back(l8txInserted);
    // A category that is not set, or is 0, is not asked for.
    for (const auto& one : {library.privateCategory, library.scratchCategory, library.wormScratchCategory})
        if (one.value_or(0)) categories.push_back(static_cast<std::uint16_t>(*one));
    // queryCategory only appends, so the list is emptied once, before the first category. If
    // opening the connection fails, the caller's old list is still there.
    volumes.clear();
    for (const std::uint16_t category : categories)
        if (const MmsRc rc = queryCategory(manager, category, withMounted, volumes)) {
            outMountMsgf(MMS_LIB_IO_FAILED, library.name);
            return rc;
        }
    return mmsOk;
}

MmsRc flagSetVolumeCategory(const std::string& library, const std::string& volume, std::uint16_t category, bool waits)
{
    static constexpr std::size_t isNotAwaited = 12;
    // Ejecting is work that the manager does later, so only these two categories need the wait
    // below. Other changes are complete with the answer.
    const bool leaves = category == l8txEjected || category == l8txEjectedInBulk;
    L8txLink manager(library);
    if (const MmsRc rc = manager.open()) return rc;
    TRACE(MMSFLAG, "In library %s, setting category of volume %s: new=%d (%.4X)", library.c_str(), volume.c_str(),
          category, unsigned{category});
    L8txRecord request(managerSetVolume);
    request.put(isNotAwaited, !leaves).putCategory(16, category).putName(20, volume);
    MmsRc rc = manager.execute(request, (waits ? l8txWaitsWhileBusy : l8txAsksOnce) | l8txIsQuiet);
    // The same record is passed on, because after execute it holds the answer to this request.
    if (!rc && leaves) rc = manager.await(request, 0);
    if (rc && rc != mmsCancelled) outMountMsgf(MMS_LIB_IO_FAILED, library);
    return rc;
}

// ---- The library ---------------------------------------------------------------------------------------------------

MmsRc flagValidateControlPoint(const std::string& library, const std::string& device)
{
    // Opens the given device itself, not one found through the library's name. The content of the
    // answer is not looked at; it counts only that the manager answers without an error.
    L8txLink manager(library);
    if (const MmsRc rc = manager.open(device)) return rc;
    L8txRecord query(managerQuery);
    return manager.execute(query.ask(ManagerAsk::library), l8txIsQuiet);
}

MmsRc flagCheckLibraryState(const std::string& library)
{
    // Either bit of isOff makes the library unavailable, but isPaused needs both of its bits. So
    // 0x0080 is refused, 0x0800 alone is accepted, and 0x8800 is refused.
    static constexpr unsigned isOff = 0x0200 | 0x0080, isPaused = 0x0800 | 0x8000;
    L8txLink manager(library);
    if (const MmsRc rc = manager.open()) return rc;
    L8txRecord query(managerQuery);
    const MmsRc rc = manager.execute(query.ask(ManagerAsk::library), l8txIsQuiet);
    // Read before `rc` is examined, because the trace shows the state after a failed query too.
    // The record starts with zeros, so there is always a value to read.
    const unsigned state = query.categoryAt(89);
    if (!rc && !(state & isOff) && (state & isPaused) != isPaused) return mmsOk;
    TRACE(MMSFLAG, "Library %s not available; state=%.8X.", library.c_str(), state);
    outMountMsgf(MMS_LIB_NOT_READY, library);
    // A failed query ends here whatever its code was, while an error of open is returned
    // unchanged.
    return mmsLibraryIoError;
}

// ---- Drives --------------------------------------------------------------------------------------------------------

MmsRc flagGetDeviceNumber(const MmsDrive& drive, std::uint32_t& number)
{
    std::unique_ptr<TapeDrive> device;
    const int error = TapeDrive::open(drive.device(), device);
    // A busy drive is returned without a message, so the caller decides whether that is worth
    // reporting. The other failures are reported here.
    if (error == EBUSY) return mmsDriveInUse;
    if (error) outMountMsgf(PVR_UNABLE_TO_OPEN_DRIVE, drive.device(), error);
    if (error) return mmsDriveIoError;
    if (device->deviceNumber(number) == 0) return mmsOk;
    outMountMsgf(MMS_DRIVE_UNINITIALIZED, drive.definition().name, drive.definition().library);
    return mmsDriveIoError;
}

MmsRc flagQueryDeviceData(const std::string& library, std::uint32_t drive, L8txVolume& inside, bool& isAvailable)
{
    static constexpr unsigned available = 0x40;
    L8txLink manager(library);
    if (const MmsRc rc = manager.open()) return rc;
    L8txRecord query(managerQuery);
    query.ask(ManagerAsk::drive).put(8, drive);
    if (const MmsRc rc = manager.execute(query)) return rc;
    // The assignment replaces the whole volume, so no type or WORM mark of an earlier one remains.
    // The name is empty if its field starts with a blank or a null.
    inside = {query.nameAt(90), query.categoryAt(96)};
    describe(query.byteAt(100), inside);
    // One byte tells both things: 0x63 means available (0x40), device type 25 (index 2) and kind
    // 3, thus WORM.
    isAvailable = query.byteAt(100) & available;
    return mmsOk;
}

MmsRc flagSetDeviceCategory(const std::string& library, std::uint32_t drive, std::uint16_t category)
{
    static constexpr std::uint32_t sets = 0x80;
    L8txLink manager(library);
    if (const MmsRc rc = manager.open()) return rc;
    L8txRecord request(managerSetDrive);
    // Each put returns the record itself, so the chain fills `request`, and execute writes the
    // answer into that same object.
    return manager.execute(request.put(8, drive).put(12, sets).putCategory(16, category), l8txWaitsWhileBusy);
}

// The manager's answer to the request does not yet mean that the cartridge is in the drive. Hence
// the await, and mmsOk only when the mount is done.
MmsRc flagMountVolume(const std::string& library, std::uint32_t drive, const std::string& volume)
{
    L8txLink manager(library);
    if (const MmsRc rc = manager.open()) return rc;
    L8txRecord request(managerMount);
    request.put(8, drive).putName(20, volume);
    const MmsRc rc = manager.execute(request, l8txWaitsWhileBusy);
    return rc ? rc : manager.await(request, drive);
}

// Names only the drive, not the volume. Unlike flagMountVolume, it returns with the manager's
// answer and does not await the end of the work.
MmsRc flagDemount(const std::string& library, std::uint32_t drive)
{
    L8txLink manager(library);
    if (const MmsRc rc = manager.open()) return rc;
    L8txRecord request(managerDemount);
    return manager.execute(request.put(8, drive), l8txWaitsWhileBusy);
}
