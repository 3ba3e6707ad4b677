// MOVE MEDIA, QUERY MEDIA and the table MEDIA: pool volumes in automated libraries, and those that are stored outside.
#include <algorithm>

#include "admin/admquery.h"
#include "admin/devices/librarycommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/commandfile.h"
#include "admin/storage/storagecommands.h"
#include "command/names.h"
#include "drm/drmmedia.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "process/process.h"
#include "storage/ssmedia.h"

using MediaState = SsMediaPlace;

static const char* nameOf(MediaState state)
{
    return state == MediaState::inLibrary ? "MOUNTABLEINLIB"
           : state == MediaState::outside ? "MOUNTABLENOTINLIB"
                                          : "CHECKIN";
}

namespace
{
// A volume together with what look() finds out about it. The added fields have no meaning until
// look() has returned true.
struct Medium : VolumeView {
    MediaState state = MediaState::inLibrary;
    Date since{}, referenced{};
    std::string library{}, location{};
};
using M = const Medium&;

// The selection and the command options that MOVE MEDIA and QUERY MEDIA have in common. An
// optional without a value sets no condition. `batches` is a shared pointer, so that the search
// and the later checkout work with the same object even after the request has been moved.
struct Request {
    std::string volume = "*", pool{};
    std::optional<MediaState> state{};
    std::vector<VolumeState> statuses{}; // none: any state
    std::optional<VolumeAccess> access{};
    std::optional<std::string> location{};
    unsigned days = 0;
    std::string text{};
    std::optional<std::string> file{};
    bool appends = false;
    std::shared_ptr<MmsBatches> batches = std::make_shared<MmsBatches>();

    std::vector<AdmKeyword> keywords();
    AdmRc check(const AdmCmdDesc& cmd) const;
    bool fits(M medium) const;
};
} // namespace

// ---- Operands ------------------------------------------------------------------------------------------------------

static AdmValue aReadableAccess(std::optional<VolumeAccess>& to)
{
    return aWord<VolumeAccess>(to,
                               {{"READWRITE", 5, VolumeAccess::readWrite}, {"READONLY", 5, VolumeAccess::readOnly}});
}

// The returned keywords write into the fields of this very object. It must stay where it is until
// admOperands has parsed the command; moving it earlier would leave them pointing at the wrong
// place.
std::vector<AdmKeyword> Request::keywords()
{
    // FULL is a short form that fills the same list as WHERESTATUS: YES selects full volumes, NO
    // selects filling and full ones.
    const auto isFull = [this](std::string_view typed) {
        bool only = false;
        if (!aYesNo(only)(typed)) return false;
        statuses = only ? std::vector{VolumeState::full} : std::vector{VolumeState::filling, VolumeState::full};
        return true;
    };
    // stateList accepts more states than these commands allow, so the parsed list is checked
    // again: "pending", for example, is refused.
    const auto aStatus = [this](std::string_view typed) {
        return stateList(statuses)(typed) && std::all_of(statuses.begin(), statuses.end(), [](VolumeState one) {
                   return one == VolumeState::empty || one == VolumeState::filling || one == VolumeState::full;
               });
    };
    // The length is tested as well as the range, so "0007" is accepted but "00007" is refused,
    // although its value would fit.
    const auto aDay = [this](std::string_view typed) { return typed.size() <= 4 && aNumber(days, 0, 9999)(typed); };
    return {{"STGPOOL", aPattern(pool)},
            {"PRIMSTGPOOL", aPattern(pool)},
            {"FULL", isFull, DRM_INV_PARAMETER_VALUE},
            {"WHERESTATUS", aStatus, DRM_INV_PARAMETER_VALUE},
            {"DAYS", aDay, DRM_INV_PARAMETER_VALUE},
            {"CMD", aText(text, SIZE_MAX)},
            {"CMDFILENAME", aText(file, SIZE_MAX)},
            {"APPEND", aYesNo(appends), DRM_INV_PARAMETER_VALUE}};
}

// Checks what the keywords could not check by themselves. The pool is mandatory for both commands,
// even where a single volume is named.
AdmRc Request::check(const AdmCmdDesc& cmd) const
{
    static constexpr std::size_t longestLocation = 255;
    if (volume.size() > ssLongestVolName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, volume);
    if (const AdmRc rc = admNeed(cmd, {{!pool.empty(), "STGPOOL"}})) return rc;
    if (pool.size() > ssLongestName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, pool);
    if (location && location->size() > longestLocation)
        return admRefuse(cmd, RC_SYNTAX, DRM_LOCATION_TOO_LONG, longestLocation);
    return admCheckCommandText(cmd, text, file);
}

// ---- Selection -----------------------------------------------------------------------------------------------------

bool Request::fits(M medium) const
{
    // A wish without a value fits everything.
    const auto isWanted = [](const auto& wanted, const auto& its) { return !wanted || *wanted == its; };
    if (!isWanted(state, medium.state) || !isWanted(access, medium.status.access)) return false;
    if (!statuses.empty() && std::find(statuses.begin(), statuses.end(), medium.status.state) == statuses.end())
        return false;
    // Both sides are put in upper case, so the case of the location does not matter. A volume in a
    // library has an empty location here, which look() has set.
    if (location && !matchPattern(strUpper(medium.location), encodePattern(strUpper(*location)))) return false;
    // Zero days means no condition. Otherwise the volume must have been used at some time, and
    // more than that many days ago: with 30 days, a volume last used on 1 March fits from 1 April
    // on, since 31 March is not yet before the current date.
    return !days || (!medium.referenced.isNone() && addDays(medium.referenced, static_cast<int>(days)) < localDate());
}

// Completes the volume's data. False: the volume is left out.
static bool look(TmTxnDesc* txn, MmsBatches& batches, Medium& medium)
{
    // The order matters: the class leads to the library, and the library decides whether the
    // volume is looked up at all. Volumes in manual and FILE libraries are left out, as are those
    // without a sequential status.
    SsMedia journey;
    const DevClassPointer devClass = pvrFindDevClass(medium.className);
    const LibraryPointer library = devClass ? mmsFindLibDesc(devClass->library) : nullptr;
    if (!library || !medium.status.sequential || library->type == LibraryType::manual ||
        library->type == LibraryType::file)
        return false;
    // drmLibraryWith stores the library that holds the volume. A name left empty means below that
    // the volume is in none.
    if (ssGetMedia(txn, medium.id, journey) != ssOk ||
        !drmLibraryWith(txn, *devClass, medium.name, batches, medium.library))
        return false;
    // The stored state is one number that is read here as DrmMediaState and below as MediaState.
    // The range test depends on the order of the enumerators from notMountable to courierRetrieve.
    const auto isOnJourney = static_cast<DrmMediaState>(journey.state) >= DrmMediaState::notMountable &&
                             static_cast<DrmMediaState>(journey.state) <= DrmMediaState::courierRetrieve;
    const bool isInside = !medium.library.empty();
    // Being in a library outweighs the stored state. Only a volume that is outside is left out
    // when it is on such a journey or waiting for its checkin.
    if (!isInside && (isOnJourney || static_cast<MediaState>(journey.state) == MediaState::checkin)) return false;
    const SequentialStatus& status = *medium.status.sequential;
    medium.state = isInside ? MediaState::inLibrary : MediaState::outside;
    // The later of the last write and the last read counts as the last use.
    medium.referenced = std::max(status.lastWrite, status.lastRead);
    medium.since = journey.since.isNone() ? medium.referenced : journey.since;
    // A location may still be stored for a volume that is back in a library, so it is suppressed
    // there.
    medium.location = isInside ? "" : status.location;
    return true;
}

static AdmRc findMedia(const AdmCmdDesc& cmd, const Request& request, std::vector<Medium>& found)
{
    std::vector<VolumeView> volumes;
    if (const AdmRc rc = ssFindVolumes(cmd, request.volume, {.pool = request.pool}, volumes)) return rc;
    TmTxn txn(HERE);
    // Set before the first call of look(), which hands the batches on to the libraries. In a
    // background move the output is null.
    request.batches->out = cmd.out;
    for (VolumeView& volume : volumes) {
        Medium medium{std::move(volume)};
        // look() must come first, because fits() tests the state, the location and the date that
        // it fills in.
        if (look(txn, *request.batches, medium) && request.fits(medium)) found.push_back(std::move(medium));
    }
    return RC_OK;
}

// Missing and empty names both lead to the default file. writeCommands treats the empty name
// separately.
static std::string fileOf(const Request& request)
{
    return request.file && !request.file->empty() ? *request.file : "exec.cmds.media";
}

static AdmCommandVolume describe(M medium, const std::string& location)
{
    const DevClassPointer devClass = pvrFindDevClass(medium.className);
    // The prefix falls back to a fixed one if the class cannot be found. A prefix "ABC" gives
    // "ABC.BFS".
    return {medium.name, location, (devClass ? devClass->prefix : "KORB") + ".BFS"};
}

// ---- MOVE ----------------------------------------------------------------------------------------------------------

namespace
{
// The background process of MOVE MEDIA. moveMedia fills the public fields before the process
// starts; then run() selects the volumes and move() handles them one at a time. hasFailed collects
// failures that do not stop the run.
class MediaMove final : public ProcStatus
{
public:
    explicit MediaMove(const AdmCmdDesc& cmd) : cmd(cmd)
    {
        // The parameter hides the member of the same name, so `this` is needed to reach the copy.
        // The output is cleared because its session need not last as long as the process.
        this->cmd.out = nullptr;
        countsItems = true;
    }
    std::string text() override
    {
        if (isCancelled()) return outGetMsgText(MMS_MOVE_MEDIA_CANCEL_IN_PROGRESS);
        return checkout.text(items, MMS_MOVE_MEDIA_PROCESS_STATUS1, MMS_MOVE_MEDIA_PROCESS_STATUS2);
    }
    bool run();

    Request request;
    VolumeAccess access = VolumeAccess::readOnly;
    std::optional<std::string> place{};
    DrmCheckout checkout{};

private:
    bool move(M medium);
    MmsRc takeOut(M medium, const std::string& newPlace);
    bool fail(M medium, SsRc rc);
    std::string placeFor(M medium) const;

    AdmCmdDesc cmd; // a copy, since the command's session may have ended
    AdmCommandFile file;
    bool hasFailed = false;
};
} // namespace

std::string MediaMove::placeFor(M medium) const
{
    // A volume that is to return to the library gets an empty location, even if one was given with
    // the command.
    if (medium.state != MediaState::inLibrary) return "";
    // A given location takes precedence, even an empty one. Otherwise the overflow location of the
    // volume's pool is used, or none if the pool is not found.
    if (place) return *place;
    TmTxn txn(HERE);
    StoragePool pool{medium.poolName};
    return ssFindPool(txn, pool) == ssOk ? pool.overflowLocation : "";
}

// Reports the error. False: the process should not continue.
bool MediaMove::fail(M medium, SsRc rc)
{
    // Volumes that are in use or no longer defined do not stop the others, but the process still
    // ends as failed. After other errors the reply decides whether it goes on.
    hasFailed = true;
    if (rc == ssVolInUse)
        outMsgf(DRM_ORM_VOL_IN_USE, cmd.name, medium.name);
    else if (rc == ssNoVol)
        outMsgf(DRM_ORM_VOL_NOT_DEFINED, cmd.name, medium.name);
    else
        return admStorageReply(cmd, rc) == RC_OK;
    return true;
}

MmsRc MediaMove::takeOut(M medium, const std::string& newPlace)
{
    const std::string &library = medium.library, &volume = medium.name;
    const MmsRc rc = checkout.drmCheckOut(cmd.out, cmd.name, library, volume, newPlace);
    // The replacement for an empty place appears only in the message; the checkout itself gets the
    // empty text.
    if (!rc)
        outMsgf(MMS_CHECKOUT_LIBVOL_SUCCESS_LOC, cmd.name, "CHECKOUT LIBVOLUME", volume, library,
                newPlace.empty() ? "*UNKNOWN*" : newPlace);
    return rc;
}

// Moves one volume in a fixed order: build its commands, take it out, change its data, write the
// commands, commit. The result says whether run() should continue, not whether this volume
// succeeded.
bool MediaMove::move(M medium)
{
    const bool leaves = medium.state == MediaState::inLibrary;
    const std::string newPlace = placeFor(medium);
    // A volume in a library goes outside; one that is outside goes to the checkin state.
    const MediaState next = leaves ? MediaState::outside : MediaState::checkin;
    std::string lines; // made before the volume leaves the library, because the commands may be too long
    // The file is opened with the first volume that needs it and stays open for the rest. If it
    // cannot be opened or the commands cannot be built, nothing has happened to this volume yet,
    // and the run stops.
    if (!request.text.empty() && ((!file.isOpen() && file.open(cmd, fileOf(request), request.appends) != RC_OK) ||
                                  admAddCommand(cmd, request.text, describe(medium, newPlace), lines) != RC_OK)) {
        hasFailed = true;
        return false;
    }
    if (leaves)
        if (const MmsRc rc = takeOut(medium, newPlace)) {
            // A cancelled checkout is not a failure. The run continues in either case, because
            // other volumes may have left the library already and still need their change of data.
            hasFailed |= rc != mmsCancelled;
            return true;
        }
    VolumeChange change(access, newPlace);
    change.mediaDate = localDate();
    change.mediaState = static_cast<std::uint16_t>(next);
    TmTxn txn(HERE);
    const SsRc rc = ssUpdateVolume(txn, cmd.administrator, medium.name, change);
    // A volume that the update reports as deleted is treated as a success: the transaction is
    // committed, the volume is counted, and only the message differs.
    if (rc && rc != ssVolDeleted) return fail(medium, rc);
    // Written before the commit, so that no volume is recorded as moved while its commands are
    // missing from the file. On failure the function returns without calling end().
    if (!request.text.empty() && file.write(cmd, lines, medium.name) != RC_OK) {
        hasFailed = true;
        return false;
    }
    if (txn.end() != tmOk) return fail(medium, ssInternal);
    items++;
    if (rc == ssVolDeleted)
        outMsgf(DRM_ORM_VOL_DELETED, cmd.name, medium.name);
    else
        outMsgf(DRM_ORM_VOL_MOVED, cmd.name, medium.name, nameOf(medium.state), nameOf(next));
    return true;
}

bool MediaMove::run()
{
    std::vector<Medium> found;
    if (findMedia(cmd, request, found) != RC_OK) return false;
    // The checkout continues with the batches that the search has used.
    checkout.how.batches = request.batches;
    // The list of leaving volumes must be complete before the first move, since the checkout works
    // from it. Volumes that return to the library are not listed.
    for (M medium : found)
        if (medium.state == MediaState::inLibrary) checkout.how.leaving->all.emplace_back(medium.library, medium.name);
    // After a cancellation, volumes that are already out are still processed, so that the database
    // agrees with the library. If two of five are out by then, those two are recorded and the
    // other three are passed over.
    for (M medium : found)
        if ((!isCancelled() || checkout.how.leaving->isOut(medium.library, medium.name)) && !move(medium)) break;
    outMsgf(DRM_ORM_VOLUMES_PROCESSED, cmd.name, items.load());
    file.tellWritten(cmd);
    if (isCancelled())
        outMsgf(DRM_ORM_MOVE_CANCELLED, cmd.name, pkGetThreadContext().process);
    else if (found.empty() && !request.batches->hasFailed)
        outMsgf(DRM_ORM_NO_MATCHING_VOL, cmd.name);
    return !hasFailed && !request.batches->hasFailed;
}

static AdmRc moveMedia(AdmCmdDesc& cmd)
{
    // WHERESTATE defaults to the volumes in the library. Its two words are the only values for
    // this command, so the state has a value throughout.
    Request request{.state = MediaState::inLibrary};
    std::optional<VolumeAccess> access;
    std::optional<std::string> place;
    MmsCheckout checkout;
    const AdmValue aState = aWord<MediaState>(
        request.state, {{"MOUNTABLEINLIB", 10, MediaState::inLibrary}, {"MOUNTABLENOTINLIB", 10, MediaState::outside}});
    std::vector<AdmKeyword> keywords = request.keywords();
    // ACCESS is the access that the volumes get, not a condition: request.access stays without a
    // value here. TOLOCATION and OVFLOCATION are two words for the same operand.
    keywords.insert(keywords.end(), {{"WHERESTATE", aState, DRM_INV_PARAMETER_VALUE},
                                     {"ACCESS", aReadableAccess(access), DRM_INV_PARAMETER_VALUE},
                                     {"CHECKLABEL", aYesNo(checkout.checksLabel), DRM_INV_PARAMETER_VALUE},
                                     {"TOLOCATION", aText(place, 255)},
                                     {"OVFLOCATION", aText(place, 255)}});
    for (const AdmKeyword& one : admRemovalKeywords(checkout, false)) keywords.push_back(one);
    if (const AdmRc rc = admOperands(cmd, 1, {aText(request.volume, SIZE_MAX)}, keywords)) return rc;
    if (const AdmRc rc = request.check(cmd)) return rc;
    if (const AdmRc rc = request.text.empty() ? RC_OK : admDemandFiles(cmd)) return rc;
    // Both facts are read from the request before it is moved into the process object below.
    const bool leaves = request.state == MediaState::inLibrary;
    const bool isNamed = !textHasWildcards(request.volume);
    // With a pattern and no status, only full volumes leave the library and only empty ones
    // return. A volume given by its exact name is taken in any state.
    if (request.statuses.empty() && !isNamed) request.statuses = {leaves ? VolumeState::full : VolumeState::empty};
    const auto work = std::make_shared<MediaMove>(cmd);
    work->request = std::move(request);
    // Without ACCESS, volumes that leave become read-only and those that return become writable
    // again.
    work->access = access.value_or(leaves ? VolumeAccess::readOnly : VolumeAccess::readWrite);
    work->place = place;
    work->checkout.how = checkout;
    ProcessNumber process = 0;
    // The function holds the pointer too, so the object lives until the process is done with it.
    const ProcRc rc = procBeginProcess(
        cmd.name, work, [work](ProcStatus&) { return work->run(); }, &process);
    return admReplyProcess(cmd, rc, process);
}

// ---- QUERY ---------------------------------------------------------------------------------------------------------

static Cell stateWord(M m)
{
    // look() sets no states but these two, so the checkin state needs no word.
    return m.state == MediaState::inLibrary ? RESP_ORM_MOUNTABLEINLIB : RESP_ORM_MOUNTABLENOTINLIB;
}
static Cell placeOf(M m)
{
    // An outside volume without a location gets "?", to distinguish it from one in a library,
    // whose field stays empty.
    return !m.location.empty() ? Cell(m.location) : m.state == MediaState::outside ? Cell("?") : Cell();
}
static Cell dateOf(const Date& date) { return date.isNone() ? Cell() : Cell(date); }

namespace
{
struct StatusRow {
    VolumeState state;
    Message<> word;
    const char* name;
    int code; // fixed: used by programs
};
} // namespace
// The words are for people and the names for SQL. The order of the rows matters in one respect:
// the first one also serves for states that are missing here.
static constexpr StatusRow statusRows[] = {{VolumeState::empty, RESP_EMPTY, "EMPTY", 4},
                                           {VolumeState::filling, RESP_FILLING, "FILLING", 3},
                                           {VolumeState::full, RESP_FULL, "FULL", 2},
                                           {VolumeState::pending, RESP_PENDING, "PENDING", 5}};
static const StatusRow& statusOf(M medium)
{
    for (const StatusRow& row : statusRows)
        if (row.state == medium.status.state) return row;
    return statusRows[0];
}

// One entry per column, with the formats in which it appears. The columns for the GUI repeat
// state, status and access as numbers, which do not depend on the language of the messages.
static constexpr AdmColumn<Medium> columns[] = {
    {{HD_ORM_VOLNAME, 30}, inAll, [](M m) -> Cell { return m.name; }},
    {{HD_ORM_STATE, 30}, inAll, stateWord},
    {{HD_ORM_STATE_GUI, 30}, inGui, [](M m) -> Cell { return static_cast<int>(m.state); }},
    {{HD_ORM_DATE, 19}, inLong, [](M m) { return dateOf(m.since); }},
    {{HD_ORM_LOCATION, 30}, inAll, placeOf},
    {{HD_ORM_STGP_NAME, 30}, inLong, [](M m) -> Cell { return m.poolName; }},
    {{HD_ORM_LIBNAME, 30}, inAll, [](M m) { return admTextOrNone(m.library); }},
    {{HD_VOL_STATUS, 8}, inLong, [](M m) -> Cell { return statusOf(m).word; }},
    {{HD_VOL_STATUS_GUI, 8}, inGui, [](M m) -> Cell { return statusOf(m).code; }},
    {{HD_ACCESS_STATE, 11}, inLong, [](M m) { return ssAccessWord(m.status.access); }},
    {{HD_ACCESS_STATE_GUI, 11}, inGui, [](M m) -> Cell { return static_cast<int>(m.status.access); }},
    {{HD_LRD, 19}, inLong, [](M m) { return dateOf(m.referenced); }}};

static AdmRc writeCommands(const AdmCmdDesc& cmd, const std::vector<Medium>& found, const Request& request)
{
    std::vector<AdmCommandVolume> volumes;
    for (M medium : found) volumes.push_back(describe(medium, medium.location));
    // CMDFILENAME with an empty value passes an empty file name on, whereas leaving the keyword
    // out selects the default file.
    const bool isShown = request.file && request.file->empty();
    return admWriteCommands(cmd, request.text, volumes, isShown ? "" : fileOf(request), request.appends);
}

static AdmRc queryMedia(AdmCmdDesc& cmd)
{
    using Form = AdmMediaForm;
    Form form = Form::standard;
    Request request;
    // ALL removes the condition on the state, which is also the default of this command.
    const AdmValue aState =
        aWord<std::optional<MediaState>>(request.state, {{"ALL", 1, std::nullopt},
                                                         {"MOUNTABLEINLIB", 10, MediaState::inLibrary},
                                                         {"MOUNTABLENOTINLIB", 10, MediaState::outside}});
    std::vector<AdmKeyword> keywords = request.keywords();
    keywords.insert(keywords.end(), {{"WHERESTATE", aState, DRM_INV_PARAMETER_VALUE},
                                     {"WHEREACCESS", aReadableAccess(request.access), DRM_INV_PARAMETER_VALUE},
                                     {"WHERELOCATION", aText(request.location, SIZE_MAX)},
                                     {"WHEREOVFLOCATION", aText(request.location, SIZE_MAX)},
                                     {"FORMAT", aMediaForm(form), DRM_INV_PARAMETER_VALUE}});
    if (const AdmRc rc = admOperands(cmd, 0, {aText(request.volume, SIZE_MAX)}, keywords)) return rc;
    if (const AdmRc rc = request.check(cmd)) return rc;
    // Checked before the search, so a missing command text or a refusal does not cost a query of
    // the libraries.
    if (form == Form::commands) {
        if (request.text.empty()) return admRefuse(cmd, RC_SYNTAX, DRM_ORM_NO_CMD);
        if (const AdmRc rc = admDemandCommandFile(cmd)) return rc;
    }
    std::vector<Medium> found;
    if (const AdmRc rc = findMedia(cmd, request, found)) return rc;
    // An empty result counts as "nothing fits" only if all batches succeeded; after a failure it
    // may merely be incomplete.
    if (found.empty()) return request.batches->hasFailed ? RC_ERROR : admNothingFits(cmd);
    if (form == Form::commands) return writeCommands(cmd, found, request);
    if (form == Form::macro) {
        // Writes one command per volume, continued on a second line by the backslash.
        for (M medium : found)
            outWriteText(cmd.out, " move media " + pkQuote(medium.name) + " \\\n     primstgpool=" + medium.poolName);
        return RC_OK;
    }
    // The forms for commands and macros have been handled above, so the rest can be converted to
    // the general format.
    return admShowAll(cmd, columns, static_cast<AdmFormat>(form), found);
}

static const AdmCommands commands{{"MOVE MEDIA", moveMedia}, {"QUERY MEDIA", queryMedia}};

// ---- SQL -----------------------------------------------------------------------------------------------------------

static TbRc listMedia(TmTxnDesc* txn, std::vector<Medium>& found)
{
    TbRc rc;
    // The table has batches of its own and sets no output for them, since there is no command to
    // report to.
    MmsBatches batches;
    for (const PoolVolume& row : poolVolumes.scan(txn, rc)) {
        Medium medium;
        // Assigns only the PoolVolume part of the medium; the names of the pool and the class, and
        // the status, are added below.
        static_cast<PoolVolume&>(medium) = row;
        medium.poolName = ssPoolName(txn, row.pool);
        StoragePool pool{medium.poolName};
        // Volumes that are not sequential are dropped before their status is read, as look() would
        // refuse them anyway.
        if (row.strategy != Strategy::sequential || ssFindPool(txn, pool) != ssOk) continue;
        medium.className = ssClassName(txn, pool.classId);
        if (ssGetVolumeStatus(txn, row, medium.status) == ssOk && look(txn, batches, medium))
            found.push_back(std::move(medium));
    }
    return rc;
}

int sqlDeclareMedia(SqlDb& db)
{
    // Static, so that the description is built once and still exists after this function has
    // returned.
    static const SqlRecords<Medium> media{"MEDIA",
                                          listMedia,
                                          {{"VOLUME_NAME", &PoolVolume::name},
                                           {"STATE", [](M m) { return nameOf(m.state); }},
                                           {"UPD_DATE", &Medium::since},
                                           {"LOCATION", &Medium::location},
                                           {"STGPOOL_NAME", &VolumeView::poolName},
                                           {"LIB_NAME", &Medium::library},
                                           {"STATUS", [](M m) { return statusOf(m).name; }},
                                           {"ACCESS", [](M m) { return ssAccessName(m.status.access); }},
                                           {"LRD", &Medium::referenced}}};
    return media.declare(db);
}
