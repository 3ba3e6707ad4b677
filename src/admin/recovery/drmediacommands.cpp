// MOVE DRMEDIA, QUERY DRMEDIA and the table DRMEDIA: backup volumes on their way to the vault and back.
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "admin/devices/librarycommands.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/commandfile.h"
#include "admin/storagereply.h"
#include "db/tmwaits.h"
#include "device/mms/mmsmounted.h"
#include "device/pvr.h"
#include "drm/drmmedia.h"
#include "kernel/pattern.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/device.h"
#include "messages/drm.h"
#include "messages/schedule.h"
#include "output/format.h"
#include "process/process.h"

using State = DrmMediaState;
using M = const DrmMedia&;

// ---- Operands ------------------------------------------------------------------------------------------------------

namespace
{
struct Request { // operands of MOVE and QUERY DRMEDIA
    // Without ENDDATE and ENDTIME the range runs to the end of today, so that volumes changed
    // earlier today are included.
    DrmMediaWanted wanted{.until = endOfDay(localDate())};
    std::string text{}; // template of commands for the volumes
    // Missing and empty differ: queryMedia passes an empty name on as it is, while a missing one
    // is replaced by fileOf.
    std::optional<std::string> file{};
    bool appends = false;

    std::vector<AdmKeyword> keywords();
    AdmRc check(const AdmCmdDesc& cmd) const;
    // Tells whether the volume was given without wildcards. The move then reports a wrong state
    // instead of passing over the volume, and WHERESTATE may be left out.
    bool namesOne() const { return !textHasWildcards(wanted.volume); }
};
} // namespace

static constexpr std::size_t longestLocation = 255;

// The values returned write straight into this object, and aPool keeps its address. The request
// must therefore stay where it is until admOperands has run; moveMedia moves it into the process
// only afterwards.
std::vector<AdmKeyword> Request::keywords()
{
    using Kind = std::optional<DrmMediaKind>;
    const AdmValue aSource = aWord<Kind>(wanted.backups, {{"DBBACKUP", 3, DrmMediaKind::dbBackup},
                                                          {"DBSNAPSHOT", 3, DrmMediaKind::dbSnapshot},
                                                          {"DBNONE", 3, std::nullopt}});
    // DBBACKUP and SOURCE fill the same field. This one is the shorter form and cannot ask for
    // snapshots.
    const AdmValue withBackups =
        aWord<Kind>(wanted.backups, {{"YES", 1, DrmMediaKind::dbBackup}, {"NO", 1, std::nullopt}});
    // The optional is given a value only when the keyword is used. That lets namesPools tell a
    // pool named in the command from none, in which case the pools of the settings apply.
    const auto aPool = [this](std::string_view text) { return aPattern(wanted.copyPool.emplace())(text); };
    return {{"COPYSTGPOOL", aPool, ADM_INV_STGPOOL_NAME},
            {"BEGINDATE", aDate(wanted.from), CS_INV_BEGINDATE},
            {"BEGINTIME", aTime(wanted.from), CS_INV_BEGINTIME},
            {"ENDDATE", aDate(wanted.until), CS_INV_ENDDATE},
            {"ENDTIME", aTime(wanted.until), CS_INV_ENDTIME},
            {"SOURCE", aSource, DRM_INV_PARAMETER_VALUE},
            {"DBBACKUP", withBackups, DRM_INV_PARAMETER_VALUE},
            {"WHERELOCATION", aText(wanted.location, SIZE_MAX)},
            {"CMD", aText(text, SIZE_MAX)},
            {"CMDFILENAME", aText(file, SIZE_MAX)},
            {"APPEND", aYesNo(appends), DRM_INV_PARAMETER_VALUE}};
}

// Checks what MOVE and QUERY have in common, after the operands are read and before any volume is
// touched.
AdmRc Request::check(const AdmCmdDesc& cmd) const
{
    if (wanted.volume.size() > ssLongestVolName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, wanted.volume);
    if (wanted.copyPool && wanted.copyPool->size() > ssLongestName)
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, *wanted.copyPool);
    if (wanted.location && wanted.location->size() > longestLocation)
        return admRefuse(cmd, RC_SYNTAX, DRM_LOCATION_TOO_LONG, longestLocation);
    if (const AdmRc rc = admCheckCommandText(cmd, text, file)) return rc;
    // The range must not be empty: a beginning equal to the end is refused like a later one.
    if (wanted.from < wanted.until) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, CS_INV_TIMERANGE, dateTimeStr(wanted.from), dateTimeStr(wanted.until));
}

static AdmCommandVolume describe(M media, const std::string& location)
{
    // Indexed by the kind of the volume, so the order must follow DrmMediaKind, just as the words
    // in kindWord do.
    static constexpr const char* endings[] = {".DBB", ".BFS", ".DBS"};
    const DevClassPointer devClass = pvrFindDevClass(media.deviceClass);
    // A device class that cannot be found does not stop the command; the name is then built with a
    // fixed prefix. For the first kind that gives KORB.DBB.
    const std::string prefix = devClass ? devClass->prefix : "KORB";
    return {media.name, location, prefix + endings[static_cast<int>(media.kind)]};
}

static TbRc readSettings(DrmSettings& settings)
{
    TmTxn txn(HERE);
    return admReadDrmSettings(txn, settings);
}

// Chooses in this order: the name from the command, the one from the settings, then exec.cmd. An
// empty name in the command counts as none here.
static std::string fileOf(const Request& request, const DrmSettings& settings)
{
    if (request.file && !request.file->empty()) return *request.file;
    return settings.commandFile.empty() ? "exec.cmd" : settings.commandFile;
}

// False after a message: there are copy pools, but the command or the setting names others.
static bool namesPools(const AdmCmdDesc& cmd, const Request& request)
{
    TmTxn txn(HERE);
    DrmSettings settings;
    std::vector<StoragePool> pools;
    // If the settings or pools cannot be read, nothing is said about the pools, and the caller
    // goes on as if they fitted.
    if (admReadDrmSettings(txn, settings) != tbOk || storagePools.list(txn, pools) != tbOk) return true;
    const AdmNames wanted = request.wanted.copyPool ? admNames(*request.wanted.copyPool) : admNames(settings.copyPools);
    // Only copy pools matter here. If none are left, there is nothing that a name could have
    // missed, and the answer is true.
    std::erase_if(pools, [](const StoragePool& pool) { return poolTypeOf(pool.id) != PoolType::copy; });
    const auto fits = [&wanted](const StoragePool& pool) { return wanted.fits(pool.name); };
    if (pools.empty() || std::any_of(pools.begin(), pools.end(), fits)) return true;
    outTextLogf(cmd.out, DRM_ORM_NO_MATCHING_POOL, cmd.name);
    return false;
}

// ---- MOVE ----------------------------------------------------------------------------------------------------------

namespace
{
// The process behind MOVE DRMEDIA. moveMedia fills the public fields before the process starts,
// and run() then handles the volumes one after another. For each of them move() checks the state,
// has the volume checked out if it is in a library, and commits the new state.
class MediaMove final : public ProcStatus
{
public:
    MediaMove(const AdmCmdDesc& cmd, OutStreamDesc* out) : cmd(cmd)
    {
        // The copied command gets its own output: the session's stream if the command waits for
        // the process, otherwise none, because the session may be gone before the process ends.
        this->cmd.out = out;
        countsItems = true;
    }
    std::string text() override
    {
        if (isCancelled()) return outGetMsgText(DRM_ORM_MOVE_CANCEL_IN_PROGRESS);
        return checkout.text(items, DRM_ORM_MOVE_PROCESS_STATUS1, DRM_ORM_MOVE_PROCESS_STATUS2);
    }
    bool run();

    Request request;
    std::optional<State> to{};
    std::optional<std::string> place{};
    DrmCheckout checkout{};

private:
    // move(), commit() and report() handle one volume. False: the process has failed and goes on with no other.
    bool move(M listed);
    MmsRc takeOut(M media, const std::string& newPlace);
    bool commit(M media, State next, const std::string& newPlace, const std::string& lines);
    bool lookAgain(TmTxnDesc* txn, M listed, DrmMedia& media) const;
    bool report(M media, SsRc rc, State next);

    AdmCmdDesc cmd; // a copy, since the command's session may have ended
    DrmSettings settings;
    AdmCommandFile file;
    // Remembers a failure that did not stop the process. run() goes on to the next volume but
    // reports the process as failed at the end.
    bool hasFailed = false;
};
} // namespace

// Reads the volume again, since it can have changed after it was listed.
bool MediaMove::lookAgain(TmTxnDesc* txn, M listed, DrmMedia& media) const
{
    // Keeps the other conditions of the command and narrows only the name, so a volume that no
    // longer fits them is not found.
    DrmMediaWanted same = request.wanted;
    std::vector<DrmMedia> found;
    same.volume = listed.name;
    if (drmListMedia(txn, same, found) != tbOk) return false;
    for (DrmMedia& one : found) {
        // Name, kind and state must all be as listed. A volume that another command has moved on
        // in the meantime is therefore skipped, and is not moved a second step.
        if (one.name != listed.name || one.kind != listed.kind || one.state != listed.state) continue;
        media = std::move(one);
        return true;
    }
    return false;
}

// Turns the result for one volume into a message and a decision. A moved or deleted volume counts
// as done. A volume that is undefined or in use marks the process as failed but lets it go on, and
// other errors end it. The parameter media still has the old state, which the message needs beside
// the new one.
bool MediaMove::report(M media, SsRc rc, State next)
{
    const std::string &name = cmd.name, &volume = media.name;
    switch (rc) {
    case ssOk:
        outTextLogf(cmd.out, DRM_ORM_VOL_MOVED, name, volume, drmMediaStateName(media.state), drmMediaStateName(next));
        items++;
        return true;
    case ssVolDeleted:
        outTextLogf(cmd.out, DRM_ORM_VOL_DELETED, name, volume);
        items++;
        return true;
    case ssNoVol:
        outTextLogf(cmd.out, DRM_ORM_VOL_NOT_DEFINED, name, volume);
        hasFailed = true;
        return true;
    case ssVolInUse:
        outTextLogf(cmd.out, DRM_ORM_SPVOL_IN_USE, name, volume);
        hasFailed = true;
        return true;
    default:
        (void)admStorageReply(cmd, rc);
        return false;
    }
}

// Stores the volume's new state, and writes its command. If the command cannot be written, the old state stays.
bool MediaMove::commit(M media, State next, const std::string& newPlace, const std::string& lines)
{
    const TmStep step; // the volume may have left its library
    TmTxn txn(HERE);
    const SsRc rc = drmMoveMedia(txn, cmd.administrator, media, next, newPlace);
    // A deleted volume is a success: moving it has removed it from the records. It still gets its
    // command written and its transaction ended like one that was moved.
    if (rc && rc != ssVolDeleted) return report(media, rc, next);
    // The command is written while the transaction is open. Returning here leaves it without an
    // end, so the new state is not stored.
    if (!request.text.empty() && file.write(cmd, lines, media.name) != RC_OK) return false;
    // The message about the move comes after the transaction has ended, so it is not given for a
    // state that could not be stored.
    return report(media, txn.end() == tmOk ? rc : ssInternal, next);
}

// Has the library eject the volume and reports success or full ports. Other results are passed
// back without a message of its own, and move() decides from the code whether the process goes on.
MmsRc MediaMove::takeOut(M media, const std::string& newPlace)
{
    const std::string &library = media.library, &volume = media.name;
    const MmsRc rc = checkout.drmCheckOut(cmd.out, cmd.name, library, volume, newPlace);
    if (!rc) outTextLogf(cmd.out, DRM_ORM_CHECKOUT_LIBVOL_SUCCESS, cmd.name, "CHECKOUT LIBVOLUME", volume, library);
    if (rc == mmsPortsFull) outTextLogf(cmd.out, DRM_ORM_EEPORT_FULL, cmd.name, library, cmd.name);
    return rc;
}

bool MediaMove::move(M listed)
{
    // The file is opened with the first volume that gets this far, so a run without volumes does
    // not touch it. Later volumes find it open, and the choice between appending and overwriting
    // is made once.
    if (!request.text.empty() && !file.isOpen() && file.open(cmd, fileOf(request, settings), request.appends) != RC_OK)
        return false;
    DrmMedia media;
    if (!lookAgain(TmTxn(HERE), listed, media)) return true;
    const State next = drmNextMediaState(media.state, to);
    // There is no step from the present state towards the target. With a pattern or without a
    // target this is normal and the volume is passed over; if the user named this one volume and a
    // target, it is an error.
    if (next == State::none) {
        if (!to || !request.namesOne()) return true;
        outTextLogf(cmd.out, DRM_ORM_INV_TOSTATE, cmd.name, drmMediaStateName(*to), media.name,
                    drmMediaStateName(media.state));
        hasFailed = true;
        return true;
    }
    // TOLOCATION has precedence over the place that the settings give for the new state.
    const std::string newPlace = place.value_or(drmMediaPlace(settings, next));
    std::string lines; // made before the volume leaves the library, because the command may be too long
    if (!request.text.empty() && admAddCommand(cmd, request.text, describe(media, newPlace), lines) != RC_OK)
        return false;
    if (const DevClassPointer devClass = pvrFindDevClass(media.deviceClass); devClass && media.library.empty())
        (void)mmsDismountIdleVolume(devClass->library, media.name); // people take it out of a MANUAL library
    // Only a mountable volume that a library holds has to be ejected. For the other states the
    // step is one in the records only.
    if (media.state == State::mountable && !media.library.empty())
        if (const MmsRc rc = takeOut(media, newPlace)) {
            // Cancelling is not counted as a failure here, because run() reports it separately.
            // Full ports end the process, since the next volume would not get out either; after
            // other errors the next volume is tried.
            hasFailed |= rc != mmsCancelled;
            return rc != mmsPortsFull;
        }
    return commit(media, next, newPlace, lines);
}

// Lists the volumes in a short transaction of its own, then moves each in its own transaction. A
// failure or a cancellation halfway therefore leaves the earlier volumes moved.
bool MediaMove::run()
{
    std::vector<DrmMedia> found;
    request.wanted.withRemote = false;
    request.wanted.batches->out = cmd.out;
    {
        TmTxn txn(HERE);
        if (admReadDrmSettings(txn, settings) != tbOk || drmListMedia(txn, request.wanted, found) != tbOk) {
            outTextLogf(cmd.out, ADM_CMD_FAILED, cmd.name);
            return false;
        }
    }
    // These two replace what came with the operands: label checking follows the settings, and the
    // checkout shares its batches object with the listing, so failures from both end up in the
    // same hasFailed.
    checkout.how.checksLabel = settings.checksLabels;
    checkout.how.batches = request.wanted.batches;
    // One name can give several entries. If the user named a single volume, only the first is
    // moved, so that one command does not take two steps.
    if (request.namesOne() && found.size() > 1) found.resize(1);
    // The list of volumes that will leave is complete before the first checkout, so the checkout
    // knows what follows. Only mountable volumes with a next state are entered, the same condition
    // under which move() calls for an ejection, apart from the library.
    for (M media : found)
        if (media.state == State::mountable && drmNextMediaState(media.state, to) != State::none)
            checkout.how.leaving->all.emplace_back(media.library, media.name);
    // After a cancellation no new volume is begun, but one that is already out of its library is
    // still processed. Otherwise its record would say that it is in the library.
    for (M media : found)
        if ((!tmIsUnwanted() || checkout.how.leaving->isOut(media.library, media.name)) && !move(media)) {
            hasFailed = true;
            break;
        }
    outTextLogf(cmd.out, DRM_ORM_VOLUMES_PROCESSED, cmd.name, items.load());
    // namesPools is called even if the process has already failed, since it also gives the
    // message.
    hasFailed |= !namesPools(cmd, request);
    file.tellWritten(cmd);
    if (tmIsUnwanted())
        outTextLogf(cmd.out, DRM_ORM_MOVE_CANCELLED, cmd.name, pkGetThreadContext().process);
    else if (found.empty() && !request.wanted.batches->hasFailed)
        outTextLogf(cmd.out, DRM_ORM_NO_MATCHING_VOL, cmd.name);
    return !hasFailed && !request.wanted.batches->hasFailed && !tmIsUnwanted();
}

// Demands enough to know which volumes are meant and where they go. VOL1 with only TOSTATE is
// accepted, VOL* with only TOSTATE is refused, and so is a command with neither state. If both are
// given, there must be a step from the one to the other. With WHERESTATE alone, drmNextMediaState
// chooses the target for each volume.
static AdmRc checkWay(const AdmCmdDesc& cmd, const Request& request, std::optional<State> to)
{
    const std::optional<State> from = request.wanted.state;
    if (!from && !to) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (!from && !request.namesOne()) return admRefuse(cmd, RC_SYNTAX, DRM_ORM_WHERESTATE_NOT_SPEC);
    if (!from || !to || drmNextMediaState(*from, to) != State::none) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, DRM_ORM_INV_TOSTATE_SPEC, drmMediaStateName(*from), drmMediaStateName(*to));
}

// Reads and checks everything while the user's session is there to get the messages, then hands
// the work to a process.
static AdmRc moveMedia(AdmCmdDesc& cmd)
{
    Request request;
    std::optional<State> to;
    std::optional<std::string> place;
    bool waits = false;
    MmsCheckout checkout;
    const AdmValue aState = aWord<State>(request.wanted.state, {{"MOUNTABLE", 2, State::mountable},
                                                                {"CHECKEDIN", 8, State::mountable},
                                                                {"NOTMOUNTABLE", 5, State::notMountable},
                                                                {"CHECKEDOUT", 8, State::notMountable},
                                                                {"COURIERRETRIEVE", 8, State::courierRetrieve},
                                                                {"COURIER", 3, State::courier},
                                                                {"VAULTRETRIEVE", 6, State::vaultRetrieve}});
    // The targets differ from the states above: a volume can be sent to the vault or onsite, but
    // not to the mountable state.
    const AdmValue aTarget = aWord<State>(to, {{"NOTMOUNTABLE", 5, State::notMountable},
                                               {"COURIERRETRIEVE", 8, State::courierRetrieve},
                                               {"COURIER", 3, State::courier},
                                               {"VAULT", 2, State::vault},
                                               {"ONSITERETRIEVE", 7, State::onsiteRetrieve}});
    std::vector<AdmKeyword> keywords = request.keywords();
    keywords.insert(keywords.end(), {{"WHERESTATE", aState, DRM_INV_PARAMETER_VALUE},
                                     {"TOSTATE", aTarget, DRM_INV_PARAMETER_VALUE},
                                     {"TOLOCATION", aText(place, SIZE_MAX)},
                                     {"FOREGROUND", aYesNo(waits)},
                                     {"WAIT", aYesNo(waits)}});
    for (const AdmKeyword& one : admRemovalKeywords(checkout, true)) keywords.push_back(one);
    if (const AdmRc rc = admOperands(cmd, 1, {aText(request.wanted.volume, SIZE_MAX)}, keywords)) return rc;
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    if (const AdmRc rc = request.check(cmd)) return rc;
    if (place && place->size() > longestLocation)
        return admRefuse(cmd, RC_SYNTAX, DRM_LOCATION_TOO_LONG, longestLocation);
    if (const AdmRc rc = checkWay(cmd, request, to)) return rc;
    // Permission to write files is needed only if commands are to be written.
    if (const AdmRc rc = request.text.empty() ? RC_OK : admDemandFiles(cmd)) return rc;

    // The process and its function share ownership of the work, so it outlives this command when
    // the command does not wait.
    const auto work = std::make_shared<MediaMove>(cmd, waits ? cmd.out : nullptr);
    // The keywords still refer to the local request, so they must not be used after this line.
    work->request = std::move(request);
    work->to = to;
    work->place = place;
    work->checkout.how = checkout;
    ProcessNumber process = 0;
    const ProcRc rc = procBeginProcess(
        cmd.name, work, [work](ProcStatus&) { return work->run(); }, &process, waits ? cmd.out : nullptr);
    return admReplyProcess(cmd, rc, process);
}

// ---- QUERY ---------------------------------------------------------------------------------------------------------

static Cell stateWord(M media)
{
    static constexpr std::pair<State, Message<>> words[] = {{State::mountable, RESP_ORM_MOUNTABLE},
                                                            {State::notMountable, RESP_ORM_NOTMOUNTABLE},
                                                            {State::courier, RESP_ORM_WITH_COURIER},
                                                            {State::vault, RESP_ORM_AT_VAULT},
                                                            {State::vaultRetrieve, RESP_ORM_VAULT_RET},
                                                            {State::courierRetrieve, RESP_ORM_COURIER_RET},
                                                            {State::remote, RESP_ORM_REMOTE}};
    // A state without a word in the list, such as none, gives an empty cell.
    for (const auto& [state, word] : words)
        if (state == media.state) return word;
    return Cell();
}

static Message<> kindWord(M media)
{
    static constexpr Message<> words[] = {RESP_ORM_DBBACKUP, RESP_ORM_CSTGPOOL, RESP_ORM_DBSNAPSHOT};
    return words[static_cast<int>(media.kind)];
}

// Decides for the three functions around it whether a volume is shown with its library or with its
// location. A mountable volume in a library gets an empty place; a volume elsewhere, or without a
// library, gets an empty library name.
static bool isInside(M media) { return media.state == State::mountable && !media.library.empty(); }
static std::string placeOf(M media) { return isInside(media) ? "" : media.location; }
static std::string libraryOf(M media) { return isInside(media) ? media.library : ""; }
static Cell since(M media) { return media.since.isNone() ? Cell() : Cell(media.since); }

// The columns for the GUI give state and kind as numbers, so the values of both enums are part of
// what clients see.
static constexpr AdmColumn<DrmMedia> columns[] = {
    {{HD_ORM_VOLNAME, 16}, inAll, [](M m) -> Cell { return m.name; }},
    {{HD_ORM_STATE, 17}, inAll, stateWord},
    {{HD_ORM_STATE_GUI, 30}, inGui, [](M m) -> Cell { return static_cast<int>(m.state); }},
    {{HD_ORM_DATE, 19}, inAll, since},
    {{HD_ORM_LOCATION, 30}, inLong, [](M m) { return admTextOrNone(placeOf(m)); }},
    {{HD_ORM_VOLTYPE, 12}, inLong, [](M m) -> Cell { return kindWord(m); }},
    {{HD_ORM_VOLTYPE_GUI, 12}, inGui, [](M m) -> Cell { return static_cast<int>(m.kind); }},
    {{HD_ORM_CSTGP_NAME, 30}, inLong, [](M m) { return admTextOrNone(m.pool); }},
    {{HD_ORM_LIBNAME, 16}, inAll, [](M m) { return admTextOrNone(libraryOf(m)); }}};

using MediaList = std::vector<DrmMedia>;

static AdmRc showMacros(const AdmCmdDesc& cmd, const MediaList& found)
{
    std::string lines;
    // Volumes in the vault or in the remote state get no line, as WHERESTATE of MOVE DRMEDIA does
    // not accept these states. If only such volumes were found, the answer is the same as for an
    // empty list.
    for (M media : found)
        if (media.state != State::vault && media.state != State::remote)
            lines += " move drmedia " + pkQuote(media.name) + " \\\n     wherestate=" + drmMediaStateName(media.state) +
                     "\n";
    if (lines.empty()) return admNothingFits(cmd);
    outWriteText(cmd.out, lines);
    return RC_OK;
}

static AdmRc writeCommands(const AdmCmdDesc& cmd, const MediaList& found, const Request& request)
{
    DrmSettings settings;
    if (const TbRc rc = readSettings(settings)) return admReply(cmd, admAnswerOfTable(rc));
    std::vector<AdmCommandVolume> volumes;
    for (M media : found) volumes.push_back(describe(media, placeOf(media)));
    // An empty CMDFILENAME is passed on as an empty name and does not fall back on the settings.
    // Without the keyword, fileOf gives the file of the settings or exec.cmd.
    const bool isShown = request.file && request.file->empty();
    return admWriteCommands(cmd, request.text, volumes, isShown ? "" : fileOf(request, settings), request.appends);
}

static AdmRc queryMedia(AdmCmdDesc& cmd)
{
    using Form = AdmMediaForm;
    Form form = Form::standard;
    Request request;
    const AdmValue aState =
        aWord<std::optional<State>>(request.wanted.state, {{"ALL", 1, std::nullopt},
                                                           {"MOUNTABLE", 2, State::mountable},
                                                           {"CHECKEDIN", 8, State::mountable},
                                                           {"NOTMOUNTABLE", 5, State::notMountable},
                                                           {"CHECKEDOUT", 8, State::notMountable},
                                                           {"COURIERRETRIEVE", 8, State::courierRetrieve},
                                                           {"COURIER", 3, State::courier},
                                                           {"VAULTRETRIEVE", 6, State::vaultRetrieve},
                                                           {"VAULT", 2, State::vault},
                                                           {"REMOTE", 2, State::remote}});
    std::vector<AdmKeyword> keywords = request.keywords();
    keywords.insert(keywords.end(), {{"WHERESTATE", aState, DRM_INV_PARAMETER_VALUE},
                                     {"FORMAT", aMediaForm(form), DRM_INV_PARAMETER_VALUE}});
    if (const AdmRc rc = admOperands(cmd, 0, {aText(request.wanted.volume, SIZE_MAX)}, keywords)) return rc;
    if (const AdmRc rc = request.check(cmd)) return rc;
    // The form that writes commands needs a template and a permission, and both are checked before
    // the volumes are listed.
    if (form == Form::commands) {
        if (request.text.empty()) return admRefuse(cmd, RC_SYNTAX, DRM_ORM_NO_CMD);
        if (const AdmRc rc = admDemandCommandFile(cmd)) return rc;
    }
    MediaList found;
    request.wanted.batches->out = cmd.out;
    if (const TbRc rc = drmListMedia(TmTxn(HERE), request.wanted, found)) return admReply(cmd, admAnswerOfTable(rc));
    // A copy pool that fits nothing counts as a failure. With an empty list the answer is then
    // RC_ERROR, because a message has already been given; volumes that were found are still shown.
    request.wanted.batches->hasFailed |= !namesPools(cmd, request);
    if (found.empty()) return request.wanted.batches->hasFailed ? RC_ERROR : admNothingFits(cmd);
    if (form == Form::macro) return showMacros(cmd, found);
    if (form == Form::commands) return writeCommands(cmd, found, request);
    // The macro and command forms have returned above. The forms that remain must have the same
    // values in AdmMediaForm and AdmFormat for this cast to hold.
    return admShowAll(cmd, columns, static_cast<AdmFormat>(form), found);
}

static const AdmCommands commands{{"MOVE DRMEDIA", moveMedia}, {"QUERY DRMEDIA", queryMedia}};

// ---- SQL -----------------------------------------------------------------------------------------------------------

static TbRc listMedia(TmTxnDesc* txn, MediaList& media) { return drmListMedia(txn, {.withAllBackups = true}, media); }

// The table uses placeOf, libraryOf and kindWord like the query, so both agree on where a volume
// is. Its rows come from listMedia, which asks for all backups and sets no other condition.
int sqlDeclareOffsiteMedia(SqlDb& db)
{
    static const SqlRecords<DrmMedia> all{"DRMEDIA",
                                          listMedia,
                                          {{"VOLUME_NAME", &DrmMedia::name},
                                           {"STATE", [](M m) { return drmMediaStateName(m.state); }},
                                           {"UPD_DATE", &DrmMedia::since},
                                           {"LOCATION", placeOf},
                                           {"STGPOOL_NAME", &DrmMedia::pool},
                                           {"LIB_NAME", libraryOf},
                                           {"VOLTYPE", kindWord}}};
    return all.declare(db);
}
