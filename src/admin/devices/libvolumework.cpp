// Library work in background processes: CHECKIN, CHECKOUT and LABEL LIBVOLUME, AUDIT and SCAN LIBRARY, CLEAN DRIVE.
#include <atomic>

#include "accounts/accounts.h"
#include "admin/devices/librarycommands.h"
#include "admin/devices/volumeselection.h"
#include "command/txn.h"
#include "device/mms/mmsinventory.h"
#include "device/mms/mmslibrarywork.h"
#include "device/mms/mmsshared.h"
#include "device/mms/mmsvolumes.h"
#include "device/tapetypes.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "process/process.h"
#include "storage/sequential/as.h"

// Runs long library work in background processes and tells the user how it goes. A command reads
// its operands into the request of a shared LibraryWork, checks library, volume and options, and
// sets the function that describes the work. It then calls begin, directly or through a helper,
// which takes the use of the library and starts the process. Mistakes found before that are
// answered at once; later ones go out as messages. The actual work is done by functions that
// depend on the library's type.
static constexpr std::size_t longestName = 1024;
static constexpr std::uint32_t longestWait = 9999;

// ---- Processes -----------------------------------------------------------------------------------------------------

namespace
{
// Carries what a process needs from the command to its end: the request, the claim on the library
// and, for a single volume, its reservation. The shared pointer is handed to the process, so these
// outlive the command. The function tells must be set before begin, since text calls it and an
// empty one throws.
template <typename Request> struct LibraryWork : ProcStatus {
    Request request{};
    MmsLibraryUse use{};
    MmsVolReservation reservation{}; // for work on a single volume
    std::function<std::string(const LibraryWork&)> tells{};
    std::string text() override { return tells(*this); }
};
template <typename Request> using WorkPointer = std::shared_ptr<LibraryWork<Request>>;
} // namespace

// Checks that the library exists, supports the command and has drives.
static MmsRc check(const std::string& library, bool isKnown, bool needsDrives = true)
{
    // The order decides the answer: an unknown library is reported before an unsupported command.
    // Callers work out isKnown from mmsTypeOf beforehand, so that lookup also gets names of
    // libraries that do not exist.
    if (!mmsFindLibDesc(library)) return mmsNoLibrary;
    if (!isKnown) return mmsNotForType;
    // Checkout, audit, scan and clean pass false, so a library without drives does not stop them
    // here.
    return needsDrives && mmsListDrives(library).empty() ? mmsNoDrives : mmsOk;
}

// Starts the work as a process. A nonzero result means that nothing was started and that the user
// has been given the reason.
template <typename Request>
static AdmRc begin(const AdmCmdDesc& cmd, const WorkPointer<Request>& work, const std::function<bool()>& run,
                   ProcessNumber& process)
{
    const std::string& library = work->request.library;
    // Taken in the command rather than in the process, so that a library that cannot be used is
    // answered at once.
    if (const MmsRc rc = work->use.take(library)) return pvrCmdReportRc(cmd, rc, {.library = library});
    // Holds a raw pointer and relies on the shared pointer given to procBeginProcess to keep the
    // work alive while this runs.
    const auto whole = [run, raw = work.get()](ProcStatus&) {
        const bool isDone = run();
        // The reservation covers the whole run and ends before the follow-up work below, whether
        // the run succeeded or not.
        raw->reservation.release();
        (void)asCheckEmptyVolumes(); // some may have come back
        admTellDeviceChange();       // updates the device configuration files, which tell where volumes are
        return isDone;
    };
    // The one failure told apart here is that no process could be started, which is reported as a
    // lack of threads.
    if (procBeginProcess(cmd.name, work, whole, &process) != procOk)
        return pvrCmdReportRc(cmd, mmsNoThread, {.library = library});
    return RC_OK;
}

template <typename Request>
static AdmRc beginAndTell(const AdmCmdDesc& cmd, const WorkPointer<Request>& work, const std::function<bool()>& run,
                          Message<Text, Text, Int> started)
{
    ProcessNumber process = 0;
    const AdmRc rc = begin(cmd, work, run, process);
    // The message holds the process number, so it can be written only after the start has
    // succeeded.
    if (!rc) outTextf(cmd.out, started, cmd.name, work->request.library, process);
    return rc;
}

static MmsRc checkIsAway(const std::string& library, const std::string& volume)
{
    LibVolume row{library, volume};
    const MmsRc rc = mmsFindLibVolume(row);
    // Turns the lookup around: a missing volume is the good case, and a found one is an error.
    // Other errors pass through, so a failed lookup is not taken for a missing volume.
    return rc == mmsVolumeIsNotThere ? mmsOk : rc ? rc : mmsVolumeIsThere;
}

// Reserves a volume that is being inserted, unless it is in the library already.
static MmsRc reserveNew(const std::string& library, const std::string& volume, MmsVolumeUse use,
                        MmsVolReservation& reservation)
{
    // This early check spares a reservation for a volume that is already there. The one after the
    // reservation is the one that counts.
    if (const MmsRc rc = checkIsAway(library, volume)) return rc;
    if (const MmsRc rc = reservation.obtain(library, volume, use)) return rc;
    return checkIsAway(library, volume); // the volume may have been inserted before it was reserved
}

// ---- CHECKIN LIBVOLUME ---------------------------------------------------------------------------------------------

enum class Search { no, slots, ports };

template <typename To> static AdmValue aSearch(To& to)
{
    // YES searches the slots and BULK the ports, so callers tell three cases apart and not just
    // yes and no.
    return aWord<Search>(to, {{"YES", 1, Search::slots}, {"NO", 1, Search::no}, {"BULK", 1, Search::ports}});
}

static AdmValue aStatus(std::optional<LibVolumeStatus>& to, bool withCleaners)
{
    using Status = LibVolumeStatus;
    // Without cleaners the word is not known at all and is refused like a misspelt one. LABEL uses
    // this form for its CHECKIN keyword.
    if (!withCleaners) return aWord<Status>(to, {{"PRIVATE", 3, Status::inPrivate}, {"SCRATCH", 3, Status::scratch}});
    return aWord<Status>(
        to, {{"PRIVATE", 3, Status::inPrivate}, {"SCRATCH", 3, Status::scratch}, {"CLEANER", 3, Status::cleaner}});
}

// Looks through the tape types and then the optical types, and the first that fits wins. If none
// does, the target keeps its value. The returned function refers to the target, which must outlive
// it.
static AdmValue aDeviceType(DeviceType& to)
{
    return [&to](std::string_view text) {
        for (const std::span<const TapeType> types : {tapeTypes(), opticalTypes()})
            for (const TapeType& one : types)
                if (admFits(text, one.name, one.least)) {
                    to = one.type;
                    return true;
                }
        return false;
    };
}

namespace
{
// Holds the operands that must be compared with each other or need a default that depends on
// others. Operands without such rules go straight into the request.
struct CheckinOperands {
    Search search = Search::no;
    std::optional<LibVolumeStatus> status{};
    std::optional<MmsIdentity> identity{};
    std::optional<std::uint32_t> cleanings{};
    VolumeOperands volumes{};
};
} // namespace

// Tests the combinations that can be judged before the volume selection is read. The first
// conflict decides the answer, so moving a line changes which message a user with two mistakes
// sees.
static AdmRc checkOperands(const AdmCmdDesc& cmd, const MmsCheckin& request, const CheckinOperands& given)
{
    const bool isSearch = given.search != Search::no, namesVolumes = mmsTypeOf(request.library).namesVolumes;
    // A library whose type names its volumes takes neither ports, cleaners, swapping nor bar
    // codes, so these are refused before the general rules.
    if (namesVolumes && (given.search == Search::ports || given.status == LibVolumeStatus::cleaner || request.swaps ||
                         given.identity == MmsIdentity::barcode))
        return pvrCmdReportRc(cmd, mmsNotForType, {.library = request.library});
    if (isSearch && !request.volume.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "SEARCH");
    if (isSearch && request.swaps) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "SWAP");
    // Without a search there must be a volume name; with one, the name was refused above. From
    // here on an empty name thus means a search.
    if (!isSearch && request.volume.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (!given.status) return admRefuse(cmd, RC_SYNTAX, MMS_MISSING_STATUS);
    const bool isCleaner = given.status == LibVolumeStatus::cleaner;
    if (isCleaner && given.identity == MmsIdentity::label) return admRefuse(cmd, RC_SYNTAX, MMS_READLABEL_CLEANER);
    // The count and the cleaner status go together: a cleaner without CLEANINGS is refused, and so
    // is a private volume with it.
    if (isCleaner && !given.cleanings) return admRefuse(cmd, RC_SYNTAX, MMS_MISSING_CLEANINGS);
    if (!isCleaner && given.cleanings) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "CLEANINGS");
    if (given.status == LibVolumeStatus::scratch && !request.owner.empty())
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "OWNER");
    // A search that checks neither label nor bar code has nothing to learn the names from, unless
    // the library's type names its volumes.
    if (isSearch && given.identity == MmsIdentity::none && !namesVolumes)
        return admRefuse(cmd, RC_SYNTAX, MMS_SCSI_INCOMPAT_OPTS);
    return RC_OK;
}

static bool takesDisks(const std::string& library)
{
    const std::vector<DriveView> all = mmsListDrives(library);
    // One optical drive is enough. A library without drives gives false, so the rule that depends
    // on this does not apply to it.
    return std::any_of(all.begin(), all.end(), [](const DriveView& view) {
        return isOpticalType(static_cast<DeviceType>(view.drive->deviceType));
    });
}

static AdmRc readCheckin(AdmCmdDesc& cmd, MmsCheckin& request)
{
    CheckinOperands given;
    // The keywords write into given and request while admOperands runs, so both must exist by
    // then. MOUNTWAIT and WAITTIME fill the same field.
    std::vector<AdmKeyword> keywords = {
        {"STATUS", aStatus(given.status, true)},
        {"CLEANINGS", aNumber(given.cleanings, 1, 1000)},
        {"MOUNTWAIT", aNumber(request.waitMinutes, 0, longestWait)},
        {"WAITTIME", aNumber(request.waitMinutes, 0, longestWait)},
        {"SEARCH", aSearch(given.search)},
        {"DEVTYPE", aDeviceType(request.deviceType)},
        {"SWAP", aYesNo(request.swaps)},
        {"CHECKLABEL", aWord<MmsIdentity>(given.identity, {{"YES", 1, MmsIdentity::label},
                                                           {"NO", 1, MmsIdentity::none},
                                                           {"BARCODE", 1, MmsIdentity::barcode}})},
        {"OWNER", aName(request.owner)}};
    for (const AdmKeyword& one : given.volumes.keywords()) keywords.push_back(one);
    if (const AdmRc rc =
            admOperands(cmd, 1, {aName(request.library, mmsLongestName), aName(request.volume, longestName)}, keywords))
        return rc;
    if (const AdmRc rc = checkOperands(cmd, request, given)) return rc;
    // Comes after checkOperands, which therefore must not look at the selection; the rules that
    // need it follow below.
    if (const AdmRc rc = given.volumes.read(cmd, request.volume, request.wanted)) return rc;
    // True for a search of the slots without a selection. An owner is then refused, as it would go
    // to whatever is found. With SEARCH=BULK an owner passes this test. A selection without a
    // search is refused too.
    const bool isForAll = given.search == Search::slots && !request.wanted.isGiven();
    if ((isForAll && !request.owner.empty()) || (given.search == Search::no && request.wanted.isGiven()))
        return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    const bool isCleaner = given.status == LibVolumeStatus::cleaner;
    // Data volumes default to the label. Reading a label is refused for cleaners, so theirs is the
    // bar code in a search, and no check for a single named volume.
    const MmsIdentity usual = !isCleaner                   ? MmsIdentity::label
                              : given.search == Search::no ? MmsIdentity::none
                                                           : MmsIdentity::barcode;
    request.identifiedBy = given.identity.value_or(usual);
    // Tested on the final value, so a default is judged as well: a cleaner without CHECKLABEL is
    // refused in a library that has an optical drive.
    if (request.identifiedBy != MmsIdentity::label && takesDisks(request.library))
        return admTell(cmd, RC_SYNTAX, MMS_CHECKIN_OPT_CHKLBL_YES);
    // checkOperands has refused a missing status, so there is a value here.
    request.status = *given.status;
    request.cleanings = given.cleanings.value_or(0);
    request.fromPorts = given.search == Search::ports;
    return RC_OK;
}

static MmsRc checkNew(const MmsCheckin& request, MmsVolReservation& reservation)
{
    if (const MmsRc rc = check(request.library, mmsTypeOf(request.library).checkIn)) return rc;
    if (!admCanOwnVolumes(request.owner)) return mmsBadOwner;
    // A search has no volume to check or to reserve yet, so the work starts with an empty
    // reservation.
    if (request.volume.empty()) return mmsOk;
    // The temporary transaction ends with this call, so it is not held while the volume is being
    // reserved.
    if (const MmsRc rc = mmsCheckStatus(TmTxn(HERE), request.volume, request.status, request.owner)) return rc;
    return reserveNew(request.library, request.volume, MmsVolumeUse::checkin, reservation);
}

static std::string textOf(const LibraryWork<MmsCheckin>& work)
{
    const MmsCheckin& of = work.request;
    // An empty volume name stands for a search, which has the library alone to show.
    if (of.volume.empty())
        return outGetMsgText(work.isCancelled() ? MMS_AUTO_CHECKIN_CANCELLED : MMS_AUTO_CHECKIN_WORKING, of.library);
    return outGetMsgText(work.isCancelled() ? MMS_MANUAL_CHECKIN_CANCELLED : MMS_MANUAL_CHECKIN_WORKING, of.volume,
                         of.library);
}

static bool runCheckin(LibraryWork<MmsCheckin>& work)
{
    MmsCheckin& request = work.request;
    // The function comes from the row of the library's type. checkNew has made sure that it is
    // there.
    const MmsRc rc = mmsTypeOf(request.library).checkIn(request);
    // A cancel may show in the state of the process or in the result code. Either counts, and it
    // goes before success and failure in the messages.
    const bool isCancelled = work.isCancelled() || rc == mmsCancelled;
    if (isCancelled)
        outMsgf(MMS_CHECKIN_CANCELLED, request.library);
    else if (request.volume.empty() && rc)
        outMsgf(MMS_AUTO_CHECKIN_FAILED, request.library);
    else if (request.volume.empty())
        outMsgf(MMS_AUTO_CHECKIN_COMPLETED, request.library, static_cast<int>(request.count));
    else if (rc)
        outMsgf(MMS_MANUAL_CHECKIN_FAILED, request.volume, request.library);
    else
        outMsgf(MMS_MANUAL_CHECKIN_COMPLETED, request.volume, request.library);
    return !rc && !isCancelled;
}

static AdmRc checkIn(AdmCmdDesc& cmd)
{
    const auto work = std::make_shared<LibraryWork<MmsCheckin>>();
    MmsCheckin& request = work->request;
    if (const AdmRc rc = readCheckin(cmd, request)) return rc;
    if (const MmsRc rc = checkNew(request, work->reservation))
        return pvrCmdReportRc(cmd, rc, {.library = request.library, .volume = request.volume, .owner = request.owner});
    // Set before the process starts, because the text of the process may be asked for from then
    // on.
    work->tells = textOf;
    const auto run = [raw = work.get()] { return runCheckin(*raw); };
    return beginAndTell(cmd, work, run, MMS_CHECKIN_STARTED);
}

// ---- CHECKOUT LIBVOLUME --------------------------------------------------------------------------------------------

namespace
{
// The inherited name stays empty if several volumes were chosen, and messages depend on that; the
// work itself goes by the list. The index is atomic, since the process moves it on while the text
// for the user reads it.
struct ManyCheckouts : MmsCheckout { // `volume`: the only one
    std::vector<std::string> volumes{};
    std::atomic<std::size_t> now{0};
};
} // namespace

static bool checkOutEach(LibraryWork<ManyCheckouts>& work)
{
    ManyCheckouts& all = work.request;
    bool isDone = true;
    // The whole list is entered before the first checkout, so later steps can ask about volumes
    // whose turn has not come.
    for (const std::string& volume : all.volumes) all.leaving->all.emplace_back(all.library, volume);
    for (const std::string& volume : all.volumes) {
        // After a cancel, volumes that are already out still go through mmsCheckOut, while the
        // others are skipped.
        if (work.isCancelled() && !all.leaving->isOut(all.library, volume)) continue; // the volume is still inside
        // The position is worked out from addresses: the third element gives 2. This needs the
        // loop variable to be a reference into the list; a copy would give a meaningless number.
        all.now = static_cast<std::size_t>(&volume - all.volumes.data());
        // Copies just the MmsCheckout part, without the list and the index, so that each call gets
        // a request for one volume.
        MmsCheckout one = all;
        one.volume = volume;
        if (all.volume.empty()) outMsgf(MMS_COMMAND_PROCESS_VOLUME, volume, "CHECKOUT");
        const MmsRc rc = mmsCheckOut(one);
        if (rc == mmsVolumeIsNotThere) outMsgf(MMS_LIBVOL_NOT_PRESENT, "CHECKOUT LIBVOLUME", volume, one.library);
        if (!rc)
            outMsgf(MMS_CHECKOUT_COMPLETED, volume, one.library);
        else if (!work.isCancelled())
            outMsgf(MMS_CHECKOUT_FAILED, volume, one.library);
        // One failure makes the whole process fail, but the remaining volumes are still tried.
        isDone &= !rc;
    }
    if (work.isCancelled()) outMsgf(MMS_CHECKOUT_CANCELLED, all.volume.empty() ? "*" : all.volume, all.library);
    return isDone && !work.isCancelled();
}

// Whether the text names one of a library's ports.
static bool isPort(std::string_view text)
{
    static constexpr std::size_t longest = 8;
    unsigned store = 0, module = 0, port = 0;
    std::vector<std::string> parts;
    // The number of parts is tested before they are used as elements. The parts 0, 1 and 10 pass,
    // while 0, 1 and 12 fail on the last limit.
    return text.size() <= longest && aNameList(parts)(text) && parts.size() == 3 && aNumber(store, 0, 126)(parts[0]) &&
           aNumber(module, 0, 23)(parts[1]) && aNumber(port, 0, 11)(parts[2]);
}

// The keywords hold references to the request, so it must outlive them. The second parameter says
// whether the calling command supports UNTILEEFULL.
std::vector<AdmKeyword> admRemovalKeywords(MmsCheckout& request, bool knowsUntilFull)
{
    const auto aRemoval = [&request, knowsUntilFull](std::string_view text) {
        enum class Removal { yes, no, bulk, untilFull } removal{};
        const AdmValue aKind = aWord<Removal>(removal, {{"YES", 1, Removal::yes},
                                                        {"NO", 1, Removal::no},
                                                        {"BULK", 1, Removal::bulk},
                                                        {"UNTILEEFULL", 1, Removal::untilFull}});
        // The word is known in either case, so it takes a separate test to refuse it for a command
        // without support.
        if (!aKind(text) || (removal == Removal::untilFull && !knowsUntilFull)) return false;
        // Three flags hold the four words: YES sets the first, BULK the first and second,
        // UNTILEEFULL the first and third, and NO none of them.
        request.removes = removal != Removal::no;
        request.waitsForPort = removal == Removal::bulk;
        request.failsWhenFull = removal == Removal::untilFull;
        return true;
    };
    const auto aPort = [&request](std::string_view text) {
        request.accessPort = text;
        return isPort(text);
    };
    return {{"REMOVE", aRemoval, DRM_INV_PARAMETER_VALUE}, {"CAP", aPort, DRM_INV_PARAMETER_VALUE}};
}

static AdmRc readCheckout(AdmCmdDesc& cmd, ManyCheckouts& request, VolumeSelection& selection)
{
    VolumeOperands volumes;
    std::vector<AdmKeyword> keywords = admRemovalKeywords(request, false);
    keywords.insert(keywords.end(), {{"FORCE", aYesNo(request.forces)}, {"CHECKLABEL", aYesNo(request.checksLabel)}});
    for (const AdmKeyword& one : volumes.keywords()) keywords.push_back(one);
    if (const AdmRc rc =
            admOperands(cmd, 1, {aName(request.library, mmsLongestName), aName(request.volume, longestName)}, keywords))
        return rc;
    if (const AdmRc rc = volumes.read(cmd, request.volume, selection)) return rc;
    // Either a name or a selection is needed, so that a bare library name does not check out the
    // whole library.
    return !request.volume.empty() || selection.isGiven() ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
}

static MmsRc findVolumes(ManyCheckouts& request, const VolumeSelection& selection)
{
    // Checkout can do without a drive, so the test for drives is switched off.
    if (const MmsRc rc = check(request.library, mmsTypeOf(request.library).checkOut, false)) return rc;
    const bool isOfManager = !mmsTypeOf(request.library).hasDrives; // which alone knows the volumes
    if (!request.volume.empty()) {
        request.volumes = {request.volume};
        // The row serves to find out whether the volume is there. If the manager alone knows the
        // volumes, this lookup is left out.
        LibVolume row{request.library, request.volume};
        return isOfManager ? mmsOk : mmsFindLibVolume(row);
    }
    if (isOfManager) return mmsNotForType;
    std::vector<LibVolume> all;
    if (const MmsRc rc = mmsListLibVolumes(request.library, all)) return rc;
    // Keeps the volumes of the library that the selection covers. If none is left, the command is
    // refused before a process starts.
    for (const LibVolume& row : all)
        if (selection.contains(row.name)) request.volumes.push_back(row.name);
    if (request.volumes.empty()) return mmsNothingFits;
    // With names A and B and just A present, the filter above leaves A, and this line puts B back.
    // If neither were present, the command would have been refused already.
    if (!selection.names.empty()) request.volumes = selection.names; // the process fails for those that are missing
    return mmsOk;
}

static AdmRc checkOut(AdmCmdDesc& cmd)
{
    const auto work = std::make_shared<LibraryWork<ManyCheckouts>>();
    ManyCheckouts& request = work->request;
    VolumeSelection selection;
    if (const AdmRc rc = readCheckout(cmd, request, selection)) return rc;
    if (const MmsRc rc = findVolumes(request, selection))
        return pvrCmdReportRc(cmd, rc, {.library = request.library, .volume = request.volume});
    // Reads the list by index while the process runs, so the list must not be empty or change
    // after the start. findVolumes leaves at least one name in it on success.
    work->tells = [](const LibraryWork<ManyCheckouts>& of) {
        return of.isCancelled()
                   ? outGetMsgText(MMS_CANCEL_PENDING, "CHECKOUT LIBVOLUME", of.request.library)
                   : outGetMsgText(MMS_CHECKOUT_WORKING, of.request.volumes[of.request.now], of.request.library);
    };
    ProcessNumber process = 0;
    // Calls begin directly, because the answer differs between one volume and several.
    const AdmRc rc = begin(
        cmd, work, [raw = work.get()] { return checkOutEach(*raw); }, process);
    if (rc) return rc;
    if (request.volume.empty()) return admReplyProcess(cmd, procOk, process);
    return admTell(cmd, RC_OK, MMS_CHECKOUT_STARTED, cmd.name, request.volume, request.library, process);
}

// ---- LABEL LIBVOLUME -----------------------------------------------------------------------------------------------

static AdmRc readLabel(AdmCmdDesc& cmd, MmsLabel& request)
{
    Search search = Search::no;
    std::optional<MmsLabelSource> source;
    VolumeOperands volumes;
    std::vector<AdmKeyword> keywords = {
        {"SEARCH", aSearch(search)},
        {"LABELSOURCE", aWord<MmsLabelSource>(source, {{"BARCODE", 1, MmsLabelSource::barcode},
                                                       {"PROMPT", 1, MmsLabelSource::prompt},
                                                       {"VOLLIST", 1, MmsLabelSource::list}})},
        {"OVERWRITE", aYesNo(request.overwrites)},
        {"CHECKIN", aStatus(request.checksInAs, false)},
        {"DEVTYPE", aDeviceType(request.deviceType)},
        {"WAITTIME", aNumber(request.waitMinutes, 0, longestWait)}};
    for (const AdmKeyword& one : volumes.keywords()) keywords.push_back(one);
    if (const AdmRc rc =
            admOperands(cmd, 1, {aName(request.library, mmsLongestName), aName(request.volume, longestName)}, keywords))
        return rc;
    if (const AdmRc rc = volumes.read(cmd, request.volume, request.wanted)) return rc;
    const bool isSearch = search != Search::no;
    if (isSearch && !request.volume.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "SEARCH");
    // A single volume needs its name and takes no selection; a selection makes sense with a search
    // alone.
    if (!isSearch && (request.volume.empty() || request.wanted.isGiven()))
        return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (!isSearch && source) return admRefuse(cmd, RC_SYNTAX, MMS_MISSING_SEARCH);
    // Labels taken from a list need that list, so a selection must come with this source.
    if (source == MmsLabelSource::list && !request.wanted.isGiven()) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    // Tested already here, since the rules below depend on the type of an existing library.
    if (!mmsFindLibDesc(request.library)) return pvrCmdReportRc(cmd, mmsNoLibrary, {.library = request.library});
    const MmsTypeRow& type = mmsTypeOf(request.library);
    // Whether the type has a checkin function also decides about searching, label sources and
    // checking in: without one, a later rule refuses all three.
    const bool isKnown = type.checkIn;
    if (type.namesVolumes && search == Search::ports)
        return pvrCmdReportRc(cmd, mmsNotForType, {.library = request.library});
    if (type.namesVolumes && source) return pvrCmdReportRc(cmd, mmsBadOption, {.library = request.library});
    // A search must say where the new labels come from, unless the library's type names the
    // volumes itself.
    if (isSearch && isKnown && !source && !type.namesVolumes)
        return pvrCmdReportRc(cmd, mmsNoLabelSource, {.library = request.library});
    if (!isKnown && (isSearch || source || request.checksInAs))
        return pvrCmdReportRc(cmd, mmsBadOption, {.library = request.library});
    // The default is left for single volumes and for libraries that name their volumes; other
    // searches without a source were refused above.
    request.source = source.value_or(MmsLabelSource::prompt);
    request.fromPorts = search == Search::ports;
    return RC_OK;
}

static bool runLabel(LibraryWork<MmsLabel>& work)
{
    MmsLabel& request = work.request;
    // Taken from the context of the thread, as the number was not yet known when the work was set
    // up.
    const int process = static_cast<int>(pkGetThreadContext().process);
    const MmsRc rc = mmsTypeOf(request.library).label(request);
    // The counters are atomic, so they are read into plain numbers for the messages.
    const auto count = [](const std::atomic<std::uint32_t>& of) { return static_cast<int>(of); };
    // A cancel is tested first and reported with the counts so far, since some volumes may have
    // been labelled and checked in by then.
    if (work.isCancelled() || rc == mmsCancelled)
        outMsgf(MMS_LABEL_CANCELLED, process, request.library, count(request.labelled), count(request.checkedIn));
    else if (rc)
        outMsgf(MMS_LABEL_FAILED, process, request.library);
    else if (request.volume.empty())
        outMsgf(MMS_AUTO_LABEL_COMPLETED, process, request.library, count(request.labelled), count(request.checkedIn));
    else
        outMsgf(MMS_MANUAL_LABEL_COMPLETED, request.volume, request.library);
    return !rc && !work.isCancelled();
}

static AdmRc label(AdmCmdDesc& cmd)
{
    const auto work = std::make_shared<LibraryWork<MmsLabel>>();
    MmsLabel& request = work->request;
    if (const AdmRc rc = readLabel(cmd, request)) return rc;
    MmsRc wrong = check(request.library, mmsTypeOf(request.library).label);
    // A volume that is in use must not get a new label, so this is tested before it is reserved.
    // With a search there is no name to test yet.
    if (!wrong && !request.volume.empty())
        wrong = mmsIsVolumeUsed(request.volume)
                    ? mmsVolumeIsKnown
                    : reserveNew(request.library, request.volume, MmsVolumeUse::label, work->reservation);
    if (wrong) return pvrCmdReportRc(cmd, wrong, {.library = request.library, .volume = request.volume});
    work->tells = [](const LibraryWork<MmsLabel>& of) {
        // A search shows how many volumes have been labelled so far, read while the process runs.
        return of.request.volume.empty()
                   ? outGetMsgText(MMS_AUTO_LABEL_WORKING, of.request.library, static_cast<int>(of.request.labelled))
                   : outGetMsgText(MMS_MANUAL_LABEL_WORKING, of.request.volume, of.request.library);
    };
    const auto run = [raw = work.get()] { return runLabel(*raw); };
    return beginAndTell(cmd, work, run, MMS_LABEL_STARTED);
}

// ---- AUDIT and SCAN LIBRARY ----------------------------------------------------------------------------------------

namespace
{
// The three possible endings, passed as one value, so that AUDIT and SCAN can share beginAudit.
struct AuditMessages {
    Message<Text> cancelled, failed, completed;
};
} // namespace

static AdmRc beginAudit(const AdmCmdDesc& cmd, const WorkPointer<MmsAudit>& work, MmsRc (*run)(MmsAudit& request),
                        Message<Text, Text, Int> started, Message<Text> working, AuditMessages messages)
{
    // Copies the command's name and the message, as the text is still asked for after the command
    // has returned.
    work->tells = [working, name = cmd.name](const LibraryWork<MmsAudit>& of) {
        return of.isCancelled() ? outGetMsgText(MMS_CANCEL_PENDING, name, of.request.library)
                                : outGetMsgText(working, of.request.library);
    };
    const auto whole = [raw = work.get(), run, messages] {
        const MmsRc rc = run(raw->request);
        const bool isCancelled = raw->isCancelled() || rc == mmsCancelled;
        outMsgf(isCancelled ? messages.cancelled : rc ? messages.failed : messages.completed, raw->request.library);
        // A cancelled audit or scan ends as done, unlike checkin, checkout and label, which return
        // false after a cancel.
        return !rc || isCancelled;
    };
    return beginAndTell(cmd, work, whole, started);
}

static AdmRc auditLibrary(AdmCmdDesc& cmd)
{
    const auto work = std::make_shared<LibraryWork<MmsAudit>>();
    MmsAudit& request = work->request;
    // Set before the operands are read, so labels are checked unless CHECKLABEL=BARCODE is given.
    request.checksLabels = true;
    if (const AdmRc rc =
            admOperands(cmd, 1, {aName(request.library, mmsLongestName)},
                        {{"CHECKLABEL", aWord<bool>(request.checksLabels, {{"YES", 1, true}, {"BARCODE", 1, false}})},
                         {"FORCE", aYesNo(request.forces)}}))
        return rc;
    if (const MmsRc rc = check(request.library, mmsTypeOf(request.library).audit, false))
        return pvrCmdReportRc(cmd, rc, {.library = request.library});
    return beginAudit(cmd, work, mmsAuditLibrary, MMS_AUDIT_STARTED, MMS_AUDIT_WORKING,
                      {MMS_AUDIT_CANCELLED, MMS_AUDIT_FAILED, MMS_AUDIT_COMPLETED});
}

static AdmRc scanLibrary(AdmCmdDesc& cmd)
{
    const auto work = std::make_shared<LibraryWork<MmsAudit>>();
    // Refers to the name inside the request, which is still empty here and gets its value from
    // admOperands. It must not be used for a lookup before that.
    const std::string& library = work->request.library;
    if (const AdmRc rc = admOperands(cmd, 1, {aName(work->request.library, mmsLongestName)})) return rc;
    // Null if the type cannot scan. The check on the next line then refuses the command, so
    // beginAudit does not get a null function.
    const auto run = mmsTypeOf(library).scan;
    if (const MmsRc rc = check(library, run, false)) return pvrCmdReportRc(cmd, rc, {.library = library});
    return beginAudit(cmd, work, run, MMS_SCANLIB_STARTED, MMS_SCANLIB_WORKING,
                      {MMS_SCANLIB_CANCELLED, MMS_SCANLIB_FAILED, MMS_SCANLIB_COMPLETED});
}

// ---- CLEAN DRIVE ---------------------------------------------------------------------------------------------------

static AdmRc cleanDrive(AdmCmdDesc& cmd)
{
    const auto work = std::make_shared<LibraryWork<MmsRequest>>();
    std::string& library = work->request.library;
    std::string drive;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(library, mmsLongestName), aName(drive, mmsLongestName)})) return rc;
    const auto clean = mmsTypeOf(library).clean;
    MmsRc wrong = check(library, clean, false);
    // The drive is looked up only if the library passed, so the first mistake is the one reported.
    // The view itself is not used further.
    if (DriveView view; !wrong && !mmsFindDriveDesc(library, drive, view)) wrong = mmsNoDrive;
    if (wrong) return pvrCmdReportRc(cmd, wrong, {.library = library, .drive = drive});
    // The drive's name is copied into this function and the next, since the request holds just the
    // library and the local variable ends with the command.
    work->tells = [drive](const LibraryWork<MmsRequest>& of) {
        // The conversion gives both branches the same message type, which the conditional operator
        // needs.
        return outGetMsgText(of.isCancelled() ? Message<Text, Text>(MMS_CLEANING_CANCELLED_STATUS)
                                              : MMS_CLEANING_WORKING,
                             drive, of.request.library);
    };
    ProcessNumber process = 0;
    const auto run = [raw = work.get(), clean, drive] {
        // A cleaning that was cancelled counts as done, as with audits.
        return clean(raw->request.library, drive) == mmsOk || raw->isCancelled();
    };
    const AdmRc rc = begin(cmd, work, run, process);
    if (!rc) outTextf(cmd.out, MMS_CLEANING_STARTED, cmd.name, drive, library, process);
    return rc;
}

// The handlers are static and reached through this table, so a new command needs an entry here.
static const AdmCommands commands{{"CHECKIN LIBVOLUME", checkIn}, {"CHECKOUT LIBVOLUME", checkOut},
                                  {"LABEL LIBVOLUME", label},     {"AUDIT LIBRARY", auditLibrary},
                                  {"SCAN LIBRARY", scanLibrary},  {"CLEAN DRIVE", cleanDrive}};
