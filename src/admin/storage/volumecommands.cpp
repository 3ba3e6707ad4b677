// DEFINE and UPDATE VOLUME, and VARY for volumes on disk.

#include "admin/storage/storagecommands.h"
#include "device/pvr.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/drm.h"
#include "messages/schedule.h"
#include "messages/storage.h"
#include "movement/poolrun.h"
#include "platform/file.h"
#include "process/fmtvol.h"

// ---- DEFINE VOLUME -------------------------------------------------------------------------------------------------

namespace
{
// What one DEFINE VOLUME asks for. megabytes decides between the two ways of makeOrDefine(): 0
// defines a volume that is there already, other values have files made first.
struct Definition {
    VolumeRequest volume{};
    std::uint32_t megabytes = 0; // of new files; 0: none are made
    std::uint32_t count = 1;
    bool waits = false;
};
} // namespace

// Names are written to command files in quotes, so they must not contain quotes or control characters.
static bool isVolumeName(const std::string& name)
{
    const auto isBad = [](unsigned char one) { return one < 0x20 || one == 0x7F || one == '"'; };
    return !name.empty() && name.back() != ' ' && name.size() <= ssLongestVolName &&
           std::none_of(name.begin(), name.end(), isBad);
}

void admTellMissingFile(const AdmCmdDesc& cmd, const std::string& volume)
{
    // Speaks up only for absolute paths, as other names need not stand for files. A folder in
    // place of the file gets a message of its own.
    if (pkIsAbsolutePath(volume) && !fileExists(volume))
        outTextf(cmd.out, folderExists(volume) ? FMT_IS_DIR : SS_VOLUME_FILE_MISSING, volume);
}

static AdmRc refuse(const AdmCmdDesc& cmd, SsRc rc, const std::string& volume)
{
    return admStorageReply(cmd, rc,
                           {{ssVolExists, ADM_VOLUME_ALREADY_DEFINED, RC_EXISTS},
                            {ssVolIsDb, ADM_DBVOL_ALREADY_DEFINED, RC_EXISTS},
                            {ssVolIsLog, ADM_LOGVOL_ALREADY_DEFINED, RC_EXISTS},
                            {ssVolNotAvailable, ADM_VOLUME_NOT_AVAILABLE, RC_NOTAVAILABLE},
                            {ssVolNoRoom, ADM_VOLUME_HAS_NO_SPACE, RC_NOTAVAILABLE},
                            {ssVolInUse, ADM_VOLUME_NOT_FREE, RC_INUSE},
                            {ssVolTooLarge, ADM_OVERSIZE_VOLUME, RC_OVERSIZE_VOL}},
                           volume);
}

static AdmRc define(const AdmCmdDesc& cmd, VolumeRequest volume)
{
    // Keeps the name as it was typed, because ssDefineVolume() gets the request itself and may
    // change it, and the message on a bad name should show what was typed.
    const std::string typed = volume.name;
    TmTxn txn(HERE);
    const SsRc rc = ssDefineVolume(txn, volume);
    if (rc == ssVolNotAvailable) admTellMissingFile(cmd, volume.name);
    if (rc == ssNoPool) return admRefuse(cmd, RC_NOTFOUND, ADM_STGPOOL_NOT_DEFINED, volume.pool);
    if (rc == ssPoolKeepsVolumes) return admRefuse(cmd, RC_DEFVOL_FAIL, ADM_DEFVOL_FAIL_SNAPLOCK);
    if (rc == ssOffsiteNeedsCopy) return admRefuse(cmd, RC_SYNTAX, ADM_OPTION_INV_PRIMARYVOL, "OFFSITE");
    if (rc == ssBadVolName) return admRefuse(cmd, RC_SYNTAX, ADM_VOLNAME_INVALID_FOR_DEVCLASS, typed, volume.className);
    if (rc) return refuse(cmd, rc, volume.name);
    // The volume counts as defined only after end() succeeds, so the message of success must come
    // after it.
    if (txn.end() != tmOk) return admReply(cmd, admInternal);
    return admTell(cmd, RC_OK, ADM_VOL_STORAGE_DEFINED, volume.name, volume.pool, volume.className);
}

// Makes a file in a process and lets take() use it once it is ready. If waits is set, the outcome
// of the process is the reply; otherwise the command answers at once with the process number, and
// the result stays with the process.
AdmRc admMakeVolume(const AdmCmdDesc& cmd, const std::shared_ptr<ProcVolumeFormat>& file, bool waits,
                    AdmTakeVolume take)
{
    // Shared with the work, which may write it after this function has returned. RC_ERROR stands
    // if the work does not get to run.
    const auto result = std::make_shared<AdmRc>(RC_ERROR);
    AdmCmdDesc worker = cmd;
    // Without waiting, the stream of the command may be gone before the process is done, so the
    // worker's copy must not point to it.
    if (!waits) worker.out = nullptr;
    const auto work = [=](ProcStatus&) {
        // This code remains if making the file fails before take() is called; take() replaces it
        // by its own result.
        AdmRc rc = RC_NOTAVAILABLE;
        const bool isTaken = procMakeVolume(*file, worker.out, [&] { return take(worker, rc); });
        *result = !isTaken && file->result == FMT_CANCELLED ? RC_CANCELED : rc;
        return *result == RC_OK;
    };
    ProcessNumber process = 0;
    const ProcRc failed = procBeginProcess(cmd.name, file, work, &process, worker.out);
    // On procFailed the code that the work left behind is the reply, as it tells more than a
    // general one.
    if (failed == procFailed) return *result;
    if (const AdmRc rc = admReplyProcess(cmd, failed); rc || waits) return rc;
    return admTell(cmd, RC_OK, ADM_FORMAT_STARTED, file->path, process);
}

static AdmRc make(const AdmCmdDesc& cmd, const Definition& definition, const std::shared_ptr<ProcVolumeFormat>& file)
{
    // The work gets a copy of the request under the path of the new file, since the definition
    // belongs to the command and may be gone by then.
    VolumeRequest volume = definition.volume;
    volume.name = file->path;
    return admMakeVolume(cmd, file, definition.waits, [volume](const AdmCmdDesc& worker, AdmRc& rc) {
        rc = define(worker, volume);
        return rc == RC_OK;
    });
}

// Reports why the name cannot be used.
static AdmRc refuseName(const AdmCmdDesc& cmd, const std::string& name)
{
    TmTxn txn(HERE);
    // The order goes from the server's own records to the disk. If the records do not object and
    // the disk has neither file nor folder, the name is refused as in use.
    if (const SsRc rc = ssCheckVolumeFree(txn, name, false)) return refuse(cmd, rc, name);
    if (!fileExists(name) && !folderExists(name)) return refuse(cmd, ssVolInUse, name);
    procTellFormatFault(cmd.out, name, FMT_EXISTS);
    return refuse(cmd, ssVolNotAvailable, name);
}

// Creates the requested number of files.
static AdmRc makeAll(const AdmCmdDesc& cmd, const Definition& definition)
{
    static constexpr unsigned mostNumbers = 0x1000;
    const std::string& base = definition.volume.name;
    unsigned number = 0;
    // number runs apart from made, so names that are taken are passed over. For three volumes with
    // the base /d/v, where /d/v001 exists, the files are /d/v000, /d/v002 and /d/v003.
    for (std::uint32_t made = 0; made < definition.count; number++) {
        // Three hexadecimal digits end at FFF, so 0x1000 means that the names are used up. A
        // single volume has no suffix and thus one try: if its name is not new, the next pass has
        // number 1 and refuseName() explains why.
        if (number == (definition.count > 1 ? mostNumbers : 1))
            return definition.count > 1 ? refuse(cmd, ssVolNotAvailable, base) : refuseName(cmd, base);
        const std::string suffix = definition.count > 1 ? strFormat("%03X", number) : "";
        const auto file = std::make_shared<ProcVolumeFormat>(base + suffix, definition.megabytes);
        if (!file->isNew()) continue;
        file->tellNewFolder(cmd.out);
        // The first failure ends the command. Files begun in earlier rounds are not taken back.
        if (const AdmRc rc = make(cmd, definition, file)) return rc;
        made++;
    }
    return RC_OK;
}

static constexpr std::uint32_t mostDiskMegabytes = 2'008'000; // the limit of a volume's map of free blocks

static AdmRc checkNewFiles(const AdmCmdDesc& cmd, const StoragePool& pool, const Definition& definition)
{
    static constexpr int suffixLength = 3;
    const std::string& name = definition.volume.name;
    if (pool.reclamationType) return admRefuse(cmd, RC_DEFVOL_FAIL, ADM_DEFVOL_FAIL_SNAPLOCK);
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    const bool isDisk = pool.strategy == Strategy::disk, isFile = devClass && pvrTypeOf(*devClass) == &pvrFileType;
    if (!isDisk && !isFile) return admRefuse(cmd, RC_SYNTAX, ADM_VOLNAME_MUST_BE_FILEORDISK_STGPOOL, name);
    if (isDisk && definition.megabytes > mostDiskMegabytes)
        return admRefuse(cmd, RC_OVERSIZE_VOL, ADM_OVERSIZE_VOLUME, name);
    // The capacity is in bytes and is rounded down to megabytes: 10,485,759 bytes give 9, so
    // FORMATSIZE=10 is refused, whereas one byte more gives 10 and is enough.
    if (isFile && definition.megabytes > devClass->capacity >> 20)
        return admRefuse(cmd, RC_SYNTAX, ADM_BAD_FMTSIZE_DEVCLASS, std::to_string(definition.megabytes),
                         devClass->name);
    const std::string& location = definition.volume.location;
    if (isDisk && !location.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, location);
    // Leaves room for the suffix that makeAll() appends to the base.
    if (definition.count > 1 && name.size() + suffixLength > ssLongestVolName)
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME_PREFIX, name, suffixLength);
    return RC_OK;
}

static AdmRc makeOrDefine(const AdmCmdDesc& cmd, Definition& definition)
{
    StoragePool pool{definition.volume.pool};
    if (const AdmRc rc = ssFindPool(cmd, TmTxn(HERE), pool)) return rc;
    // A reference into the definition, so the full name reaches the later steps too, and the check
    // of the place sees the name that is really used.
    std::string& full = definition.volume.name;
    full = ssFullVolName(pool, full);
    if (const AdmRc rc = admDemandPlace(cmd, full)) return rc;
    if (definition.megabytes) {
        const AdmRc rc = checkNewFiles(cmd, pool, definition);
        return rc ? rc : makeAll(cmd, definition);
    }
    // Claims the name for as long as define() runs. It converts to false if the name cannot be
    // had, and then nothing is defined.
    const ProcVolumeName name(full);
    return name ? define(cmd, definition.volume) : admRefuse(cmd, RC_INUSE, ADM_VOLUME_IN_USE, full);
}

static constexpr int longestLocation = 255;

static AdmRc defineVolume(AdmCmdDesc& cmd)
{
    Definition definition;
    VolumeRequest& volume = definition.volume;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(volume.pool), aText(volume.name, SIZE_MAX)},
                                     {{"ACCESS", anAccess(volume.access)},
                                      {"LOCATION", aText(volume.location, SIZE_MAX)},
                                      {"FORMATSIZE", aNumber(definition.megabytes, 1, UINT32_MAX)},
                                      {"NUMBEROFVOLUMES", aNumber(definition.count, 1, 256)},
                                      {"FOREGROUND", aYesNo(definition.waits)},
                                      {"WAIT", aYesNo(definition.waits)}}))
        return rc;
    if (const AdmRc rc = admDemandStorage(cmd, volume.pool)) return rc;
    if (!admIsObjectName(volume.pool, ssLongestName))
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, volume.pool);
    if (!isVolumeName(volume.name)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, volume.name);
    if (volume.access == VolumeAccess::destroyed) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "DESTROYED");
    if (volume.location.size() > longestLocation)
        return admRefuse(cmd, RC_SYNTAX, ADM_LOCATION_TOO_LONG, longestLocation);
    if (const AdmRc rc = admMayWait(cmd, definition.waits)) return rc;
    volume.administrator = cmd.administrator;
    if (!definition.megabytes && definition.count > 1) return admRefuse(cmd, RC_SYNTAX, ADM_FORMATSIZE_REQUIRED);
    return makeOrDefine(cmd, definition);
}

// ---- UPDATE VOLUME -------------------------------------------------------------------------------------------------

static AdmRc updateOne(const AdmCmdDesc& cmd, const VolumeView& volume, const VolumeChange& change, bool previews,
                       unsigned& updated)
{
    const std::string& name = volume.name;
    // While a restore runs in the pool, its destroyed volumes must not be changed, and the refusal
    // ends the whole command.
    if (volume.status.access == VolumeAccess::destroyed && bfGetPoolActivity(volume.pool).isRestoring)
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_STGPOOL_RESTORE_INPROG, volume.poolName);
    TmTxn txn(HERE);
    const SsRc rc = ssUpdateVolume(txn, cmd.administrator, name, change);
    // The volume has gone since the search or holds data that rule out the change. It is passed
    // over without a message and not counted as updated.
    if (rc == ssNoVol || rc == ssVolHasData) return RC_OK;
    if (rc && rc != ssVolDeleted) {
        const AdmRc failed = admStorageReply(cmd, rc,
                                             {{ssVolMustBeOffline, ADM_VOLUME_STILL_ONLINE, RC_OK},
                                              {ssVolInUse, ADM_VOLUME_IN_USE, RC_OK},
                                              {ssOffsiteNeedsCopy, ADM_OFFSITE_VOL_NOT_COPY, RC_OK},
                                              {ssDestroyedNeedsPrimary, ADM_DEST_VOL_NOT_PRIMARY, RC_OK}},
                                             name);
        return failed; // RC_OK: continues with other volumes
    }
    // A preview carries out the change in the transaction to get the same checks and messages, but
    // leaves without end(). It still counts in updated, which the caller needs for its closing
    // message.
    if (!previews && txn.end() != tmOk) return admRefuse(cmd, RC_NOTXN, ADM_CMD_ABORTED);
    updated++;
    if (rc == ssVolDeleted)
        outTextf(cmd.out, ADM_VOL_STORAGE_DELETED, name, volume.poolName);
    else
        outTextf(cmd.out, ADM_VOL_STORAGE_UPDATED, name);
    return RC_OK;
}

namespace
{
// since starts as the present time, so a state given without a date is dated now. ORMDATE and
// ORMTIME change the same value, and either sets hasDate.
struct Journey { // state and date of a volume on its way to or from the vault
    Date since = localDate();
    std::string typedState{};
    std::optional<std::uint16_t> state{};
    bool hasDate = false;
    explicit operator bool() const { return state || hasDate; }
};
} // namespace

static AdmValue aJourneyState(Journey& to)
{
    return [&to](std::string_view text) {
        to.typedState = text;
        // Marks the state as given before the text is read. Empty text thus leaves 0, which is
        // passed on as a new state, while an operand that is absent leaves the optional empty.
        to.state = 0;
        return text.empty() || // fixed: 3 and 6 are stored
               aWord<std::uint16_t>(to.state, {{"COURIER", 3, 3}, {"COURIERRETRIEVE", 8, 6}})(text);
    };
}

static AdmRc updateVolume(AdmCmdDesc& cmd)
{
    Journey journey;
    VolumeFilter filter;
    std::string name;
    std::optional<VolumeAccess> access;
    std::optional<std::string> location;
    bool previews = false;
    // emplace() runs when the operand is read, so access has a value exactly if ACCESS was given,
    // which the tests below depend on.
    const auto newAccess = [&access](std::string_view text) { return anAccess(access.emplace())(text); };
    const auto newLocation = [&location](std::string_view text) {
        location = text;
        return true;
    };
    if (const AdmRc rc = admOperands(cmd, 1, {aText(name, SIZE_MAX)},
                                     {{"ACCESS", newAccess},
                                      {"ORMSTATE", aJourneyState(journey), DRM_INV_PARAMETER_VALUE},
                                      {"ORMDATE", noting(journey.hasDate, aDate(journey.since)), CS_INV_DATE},
                                      {"ORMTIME", noting(journey.hasDate, aTime(journey.since)), CS_INV_TIME},
                                      {"LOCATION", newLocation},
                                      {"WHERESTGPOOL", aPattern(filter.pool)},
                                      {"WHEREDEVCLASS", aPattern(filter.className)},
                                      {"WHEREACCESS", accessList(filter.accesses)},
                                      {"WHERESTATUS", stateList(filter.states)},
                                      {"PREVIEW", aYesNo(previews)}}))
        return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthOperator)) return rc;
    if (!access && !location && !journey) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    if (location && location->size() > longestLocation)
        return admRefuse(cmd, RC_SYNTAX, ADM_LOCATION_TOO_LONG, longestLocation);
    // A state other than 0 goes with offsite volumes. COURIER with ACCESS=READONLY is refused;
    // without ACCESS the default lets it pass here. State 0 goes with any access.
    if (journey.state.value_or(0) && access.value_or(VolumeAccess::offsite) != VolumeAccess::offsite)
        return admRefuse(cmd, RC_SYNTAX, DRM_ORM_INV_STATE_ACCESS, journey.typedState, ssAccessName(*access));
    std::vector<VolumeView> found;
    if (const AdmRc rc = ssFindVolumes(cmd, name, filter, found)) return rc;
    unsigned updated = 0;
    for (const VolumeView& volume : found) {
        if (!access && volume.strategy == Strategy::disk) continue; // a disk has no location
        // The change needs an access in any case, so without ACCESS the volume keeps the one it
        // has.
        VolumeChange change(access.value_or(volume.status.access), location);
        change.mediaState = journey.state;
        if (journey) change.mediaDate = journey.since;
        // Each volume has a transaction of its own, so those updated before a failure stay
        // updated.
        if (const AdmRc rc = updateOne(cmd, volume, change, previews, updated)) return rc;
    }
    if (!updated) outTextf(cmd.out, ADM_NO_UPDATED_VOLUMES, cmd.name);
    if (previews && updated) outPrintf(cmd.out, "This was a preview: nothing was changed.~");
    return RC_OK;
}

// ---- VARY ----------------------------------------------------------------------------------------------------------

AdmRc admVaryDiskVolume(const AdmCmdDesc& cmd, std::string name, bool waits, bool online)
{
    // Only a caller who waits gets the messages of the work itself; the other gets one line below
    // that it has begun.
    OutStreamDesc* const out = waits ? cmd.out : nullptr;
    if (const SsRc rc = online ? ssVaryOnVol(name, out) : ssVaryOffVol(name, out))
        return admStorageReply(cmd, rc,
                               {{ssNoVol, ADM_VOLUME_NOT_DEFINED_DISK, RC_NOTFOUND},
                                {ssVolNotAvailable, ADM_VOLUME_NOT_AVAILABLE, RC_NOTAVAILABLE},
                                {ssVolOnline, ADM_VOLUME_ALREADY_ONLINE, RC_EXISTS},
                                {ssVolNotOnline, ADM_VOLUME_NOT_ONLINE, RC_NOTFOUND},
                                {ssVolUnavailable, ADM_VOLUME_ACCESS_UNAV, RC_NOTAVAILABLE},
                                {ssVolDestroyed, ADM_VOLUME_ACCESS_DESTROYED, RC_NOTAVAILABLE}},
                               name);
    if (!waits) outTextf(cmd.out, online ? ADM_VARYON_INITIATED : ADM_VARYOFF_INITIATED, name);
    return RC_OK;
}

static const AdmCommands commands{{"DEFINE VOLUME", defineVolume}, {"UPDATE VOLUME", updateVolume}};
