// Sends requests to the changers of SCSI libraries, one at a time.
#include <set>

#include "db/tmwaits.h"
#include "device/mms/mms_private.h"
#include "device/mms/scsi/scsilibrary.h"
#include "kernel/bytes.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "platform/clock.h"

// Guards the two tables below and is not held during a request to a changer. What keeps other
// threads away from a changer is its entry in changersInUse.
static PkMutex mutex("autochangers");
static PkCondition changed;
static std::map<std::string, bool> changersInUse GUARDED_BY(mutex); // by library; true: the work waits for an operator
// Slots that a ScsiSlot has reserved. They still look empty to the changer, so without this two
// allocations could choose the same one.
static std::set<std::pair<std::string, std::uint16_t>> slotsToFill GUARDED_BY(mutex);

// ---- Access to the changer -----------------------------------------------------------------------------------------

namespace
{
class ScsiChanger // a changer has one user at a time
{
public:
    explicit ScsiChanger(std::string library) : library(std::move(library)) {}
    ~ScsiChanger()
    {
        // If awaitTurn() gave up, the entry belongs to another thread and must stay.
        if (!isMine) return;
        // The device and its path are given up before the entry, so that the next user does not
        // find them still occupied.
        changer.reset();
        path.reset();
        const Locked lock(mutex);
        changersInUse.erase(library);
        changed.broadcast();
    }
    ScsiChanger(const ScsiChanger&) = delete;
    ScsiChanger& operator=(const ScsiChanger&) = delete;

    MmsRc open(bool isQuiet = false); // reports errors unless isQuiet is set
    // Repeats the request for as long as a retry can help; returns the last completion code.
    template <typename Request> int run(Request request);
    void report(const char* request, int code) const;
    void tellAlerts() { scsiReportTapeAlerts(*changer, device); }
    void openPorts(bool areToBe) { (void)changer->openPorts(areToBe); } // the next move reports errors

    const std::string library;

private:
    bool awaitTurn();
    MmsRc openDevice(const std::string& devices, bool isQuiet);
    int openAny(std::string_view devices);
    bool isDefinedOne() const;
    bool callsOperator(std::uint64_t& toldNs, std::uint64_t beganNs) const;
    bool isMine = false;
    // Holds the path that was taken until the object ends.
    std::shared_ptr<void> path{};
    // At first the path's list of devices, separated by commas; after openAny() the single device
    // tried last.
    std::string device{};
    std::unique_ptr<Changer> changer{};
};
} // namespace

// Waits until no other thread uses the changer.
bool ScsiChanger::awaitTurn()
{
    static constexpr std::uint32_t lookAgainMs = 500;
    const Locked lock(mutex);
    // The insertion succeeds only if the library has no entry, so the test and the taking of the
    // turn are one step under the mutex.
    while (!changersInUse.try_emplace(library, false).second) {
        // The present user waits for an operator, which may take hours. A thread that serves all
        // libraries gives up instead.
        if (mmsServesAll && changersInUse[library]) return false;
        (void)changed.waitFor(mutex, lookAgainMs);
        // The question whether to leave is asked without the mutex, so that other threads can
        // release their changers meanwhile.
        const Unlocked unlocked(mutex);
        if (tmCanLeave()) return false;
    }
    return isMine = true;
}

MmsRc ScsiChanger::open(bool isQuiet)
{
    if (!awaitTurn()) return mmsCancelled;
    const MmsPaths* const paths = mmsPaths();
    if (!paths || paths->take(library, {}, device, path) != mmsOk) {
        if (!isQuiet) outMountMsgf(MMS_LIB_PATH_UNAVAILABLE, library);
        return mmsLibraryOffline;
    }
    return openDevice(std::string(device), isQuiet); // a copy, since openDevice() changes `device`
}

// Opens the first of the path's devices that leads to the defined library.
int ScsiChanger::openAny(std::string_view devices)
{
    int error = 0;
    for (std::string_view name; strNextCommaItem(devices, name);) {
        device = name;
        const int one = Changer::open(device, changer);
        // The last device is accepted even if its serial number differs. openDevice() checks again
        // and then reports that no path leads to the library, not an error in opening.
        if (!one && (isDefinedOne() || devices.empty())) return 0;
        // Once a device was busy, EBUSY is kept whatever the later ones return, because it is the
        // error for which openDevice() tries again.
        if (error != EBUSY) error = one;
    }
    return error;
}

MmsRc ScsiChanger::openDevice(const std::string& devices, bool isQuiet)
{
    // Four attempts with 5 seconds between them, so a busy changer is given up after about 15
    // seconds of pauses.
    static constexpr int most = 4;
    static constexpr std::uint32_t pauseMs = 5000;
    int error = openAny(devices);
    for (int i = 1; error == EBUSY && i < most && !tmCanLeave() && !pkDelayThread(pauseMs); i++)
        error = openAny(devices);
    if (error && tmCanLeave()) return mmsCancelled;
    if (error && !isQuiet) outMountMsgf(MMS_LIB_OPEN_ERR, device, error);
    if (error) return mmsLibraryIoError;
    if (isDefinedOne()) return mmsOk;
    if (!isQuiet) outMountMsgf(CAN_NOT_FIND_LIB_PATH, library);
    return mmsLibraryIoError;
}

// Whether the device leads to the defined library.
bool ScsiChanger::isDefinedOne() const
{
    const LibraryPointer defined = mmsFindLibDesc(library);
    const std::string serial = defined ? defined->serial.value_or("") : "", found = changer->identity().serial;
    // A serial number that is missing on either side counts as a match, since there is nothing to
    // compare.
    return serial.empty() || found.empty() || serial == found;
}

// ---- Requests ------------------------------------------------------------------------------------------------------

// Asks people to do something at the library, such as to close its door.
bool ScsiChanger::callsOperator(std::uint64_t& toldNs, std::uint64_t beganNs) const
{
    static constexpr std::uint64_t again = 600 * nsPerSecond, longest = 86'400 * nsPerSecond;
    static constexpr std::uint32_t pauseMs = 1000, pauses = 15;
    const std::uint64_t now = clockMonotonicNs();
    // Gives up after 86,400 seconds, a day, counted from the start of the request, and at once in
    // threads that serve all libraries.
    if (now - beganNs > longest || mmsServesAll) return false;
    {
        const Locked lock(mutex);
        // Lets awaitTurn() turn away threads that must not wait for people. The mark stays until
        // the changer is released, even if the request succeeds after this.
        changersInUse[library] = true;
    }
    // Zero means that nobody has been told yet. The message is repeated after 10 minutes at the
    // earliest, although the request is retried about every 15 seconds.
    if (!toldNs || now - toldNs >= again) {
        toldNs = now;
        outMountMsgf(MMS_LIB_INTERVENTION, library);
    }
    // Fifteen short pauses instead of a long one, so that a cancel is noticed within about a
    // second.
    for (std::uint32_t i = 0; i < pauses; i++)
        if (pkDelayThread(pauseMs) || tmIsUnwanted()) return false;
    return true;
}

template <typename Request> int ScsiChanger::run(Request request)
{
    static constexpr int mostRetries = 20;
    const std::uint64_t beganNs = clockMonotonicNs();
    std::uint64_t toldNs = 0;
    for (int retries = 0;;) {
        const int code = request(*changer);
        switch (code) {
        case compPortFailure:
        case compManualIntervention:
            if (!callsOperator(toldNs, beganNs)) return code;
            break;
        case compUnitAttention:
        case compPortAccessed:
        case compAuditNeeded:
            // Only these codes count as retries; waiting for an operator has its own limit. A
            // changer that keeps answering with one of them gets 21 requests in all.
            if (++retries > mostRetries) return code;
            break;
        default:
            return code;
        }
    }
}

void ScsiChanger::report(const char* request, int code) const
{
    static constexpr unsigned mediumError = 3, hardwareError = 4, unknown = 0xFF;
    const DeviceError& error = changer->error();
    if (error.sense.empty() && error.systemError) return outMountMsgf(MMS_LIB_IO_FAILED, library);
    const std::string sense = strToHex(bytesAsText(error.sense), "", ".");
    // The lengths guard the access to the sense data: with 8 bytes the key is shown, but both
    // additional codes appear as the value for unknown.
    const bool hasKey = error.sense.size() > 2, hasCode = error.sense.size() > 13;
    const bool isBroken = hasKey && (error.key() == mediumError || error.key() == hardwareError);
    outMountMsgf(isBroken ? MMS_SCSI_HW_ERROR : MMS_SCSI_ERROR, library, request, std::to_string(code),
                 hexNumber(hasKey ? error.key() : unknown), hexNumber(hasCode ? error.asc() : unknown),
                 hexNumber(hasCode ? error.ascq() : unknown), sense.empty() ? "**NONE**" : sense,
                 pvrGetDevErrorText(code));
}

// Opening the changer is not enough for true; it must also deliver its list of elements.
bool scsiAnswers(const std::string& library, bool isQuiet)
{
    ScsiChanger changer(library);
    std::vector<Element> all;
    return changer.open(isQuiet) == mmsOk && changer.run([&all](Changer& one) { return one.elements(all); }) == compOk;
}

// ---- Elements ------------------------------------------------------------------------------------------------------

MmsRc ScsiElements::read(const std::string& library, Anew barcodes)
{
    ScsiChanger changer(library);
    if (const MmsRc rc = changer.open()) return rc;
    int code = compOk;
    if (barcodes == Anew::ports) code = changer.run([](Changer& one) { return one.auditPorts(); });
    // A changer that rejects the audit of its ports alone gets a full one. If the caller wants no
    // audit, code is still compOk here and none is done.
    if (barcodes == Anew::all || code == compIllegalRequest)
        code = changer.run([](Changer& one) { return one.audit(); });
    if (code && tmCanLeave()) return mmsCancelled;
    if (code) changer.report("AUDIT", code); // the changer's old inventory may be sufficient
    code = changer.run([this](Changer& one) { return one.elements(all); });
    if (code && tmCanLeave()) return mmsCancelled;
    if (code) changer.report("INVENTORY", code);
    if (code) return mmsLibraryIoError;
    // A library needs at least one slot and one drive to be usable, so a list that lacks either is
    // treated as an error.
    const std::size_t slots = of(ElementKind::slot).size(), drives = of(ElementKind::drive).size();
    if (slots && drives) return mmsOk;
    outMountMsgf(MMS_LIB_CONFIG_WRONG, library, static_cast<int>(drives), static_cast<int>(slots));
    return mmsLibraryIoError;
}

// The result points into `all` and is valid only until that list changes; null means that there is
// no such element.
const Element* ScsiElements::at(std::uint16_t address) const
{
    for (const Element& one : all)
        if (one.address == address) return &one;
    return nullptr;
}

std::vector<Element> ScsiElements::of(ElementKind kind) const
{
    std::vector<Element> found;
    for (const Element& one : all)
        if (one.kind == kind) found.push_back(one);
    return found;
}

const Element* ScsiElements::of(const Drive& drive) const
{
    const std::string serial = drive.serial.value_or("");
    const Element* recorded = nullptr;
    for (const Element& one : all) {
        if (one.kind != ElementKind::drive) continue;
        // The changer may report a longer serial number: one ending in 12345678 matches a drive
        // recorded as 12345678. An empty one must be excluded, as every string ends with it. A
        // match takes precedence over the recorded address, which is only the fallback.
        if (!serial.empty() && one.serial.ends_with(serial)) return &one;
        if (one.address == drive.element) recorded = &one;
    }
    return recorded;
}

bool scsiIsCleaner(const Element& element)
{
    static const std::set<int> types{393, 395, 396, 397, 398, 399, 400, 401, 422, 434, 435};
    return (element.abnormal & abnormalCleaner) || types.contains(element.mediaType);
}

// ---- Moves ---------------------------------------------------------------------------------------------------------

static bool isDrive(const ScsiElements& elements, std::uint16_t address)
{
    const Element* const found = elements.at(address);
    return found && found->kind == ElementKind::drive;
}

// Errors are ignored, because the move that follows shows whether the cartridge can be fetched.
// The drive is closed on return, before that move.
static void unload(const std::string& device)
{
    std::unique_ptr<MediumDrive> drive;
    if (MediumDrive::open(device, drive) == 0) (void)drive->unload();
}

// After a failed move into a drive, moves the cartridge back if it is in the drive.
static int retrieve(ScsiChanger& changer, std::uint16_t from, std::uint16_t to, const std::string& device, int code)
{
    ScsiElements now;
    // isDrive() also ensures that at(to) is not null in the last test. If the list cannot be read
    // or the drive is empty, there is nothing to bring back.
    if (changer.run([&](Changer& one) { return one.elements(now.all); }) || !isDrive(now, to) || !now.at(to)->isFull)
        return code;
    unload(device);
    // The original code is returned even if the cartridge is back in its place, since the
    // requested move has still failed. compNotEjected tells the caller that it remains in the
    // drive.
    return changer.run([&](Changer& one) { return one.move(to, from); }) ? compNotEjected : code;
}

int scsiMoveMedium(const std::string& library, std::uint16_t from, std::uint16_t to, const MmsDrive* drive,
                   bool isQuiet, bool turns)
{
    const TmStep step;
    ScsiChanger changer(library);
    if (changer.open() != mmsOk) return compNoSense;
    const auto move = [&](Changer& one) { return one.move(from, to, turns); };
    int code = changer.run(move);
    // The source drive still holds on to the cartridge. It is unloaded, and the move is tried once
    // more.
    if (code == compNotEjected && drive) {
        unload(drive->device());
        code = changer.run(move);
    }
    if (code && !isQuiet) changer.report("MOVE MEDIUM", code);
    changer.tellAlerts(); // afterwards, since this request ends what the changer knows of the error
    if (!code) return compOk;
    if (code == compWrongMedium) outMountMsgf(MMS_MEDIA_MOVE_INCOMPATIBILITY, int{from}, library, int{to});
    // With an empty source or a full destination this cartridge has not reached the drive, and
    // without `drive` there is no device to unload.
    if (code == compSourceEmpty || code == compDestinationFull || !drive || turns) return code;
    return retrieve(changer, from, to, drive->device(), code);
}

void scsiReportStuckVolume(const std::string& volume, std::uint16_t from, std::uint16_t to)
{
    outMountMsgf(MMS_COULD_NOT_MOVE_VOLUME, volume.empty() ? "NOT KNOWN" : volume, int{from}, int{to});
}

// ---- Ports ---------------------------------------------------------------------------------------------------------

void ScsiPorts::open(bool areToBe)
{
    // Does nothing if the ports are already recorded as being in the wanted state, which saves
    // opening the changer.
    if (std::exchange(areOpen, areToBe) == areToBe) return;
    const TmStep step;
    ScsiChanger changer(library);
    if (changer.open() == mmsOk) changer.openPorts(areToBe);
}

// ---- Free slots ----------------------------------------------------------------------------------------------------

MmsRc ScsiSlot::allocate(const std::string& ofLibrary)
{
    ScsiElements elements;
    if (const MmsRc rc = elements.read(ofLibrary)) return rc;
    std::set<std::uint16_t> homes; // of volumes that may be in drives now
    if (const MmsRc rc = scsiListHomes(ofLibrary, homes)) return rc;
    for (const Element& one : elements.all) {
        const bool isFree = one.kind == ElementKind::slot && one.isAccessible && !one.isFull && !one.abnormal;
        // keep() fails if another ScsiSlot has reserved the slot since; the search then goes on
        // with the next one.
        if (isFree && !homes.contains(one.address) && keep(ofLibrary, one.address)) return mmsOk;
    }
    outMountMsgf(MMS_LIB_FULL, ofLibrary);
    return mmsLibraryFull;
}

bool ScsiSlot::keep(const std::string& ofLibrary, std::uint16_t slot)
{
    // Must come before the lock, because release() takes the same mutex. An object thus holds at
    // most one slot.
    release();
    address = slot;
    const Locked lock(mutex);
    // `library` is still empty here, so a failed reservation leaves an object that holds nothing,
    // and release() will not remove the other holder's entry.
    if (!slotsToFill.emplace(ofLibrary, slot).second) return false;
    library = ofLibrary;
    return true;
}

void ScsiSlot::release()
{
    // An empty library means that no slot is held, so repeated calls do no harm.
    if (library.empty()) return;
    const Locked lock(mutex);
    slotsToFill.erase({std::exchange(library, {}), address});
}
