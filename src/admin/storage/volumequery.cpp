// QUERY VOLUME and the table VOLUMES.
#include <algorithm>

#include "admin/admquery.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "admin/storage/storagecommands.h"
#include "command/names.h"
#include "device/mms/mmslibrarywork.h"
#include "device/pvr.h"
#include "kernel/paths.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/output.h"
#include "platform/file.h"
#include "storage/sequential/as.h"

// ---- Selection -----------------------------------------------------------------------------------------------------

template <typename T, typename Take> static AdmValue listOf(std::vector<T>& to, Take take)
{
    // Keeps a reference to the list, which must therefore outlive the returned value, and a copy
    // of take.
    return [&to, take](std::string_view text) {
        to.clear();
        for (std::string_view item; strNextCommaItem(text, item);) {
            T one{};
            // One item that is not understood refuses the whole operand; items before it are
            // already in the list by then.
            if (!take(item, one)) return false;
            to.push_back(one);
        }
        // An operand without items is refused, because an empty list means no limit to lists() and
        // would select everything.
        return !to.empty();
    };
}

AdmValue accessList(std::vector<VolumeAccess>& to)
{
    return listOf(to, [](std::string_view item, VolumeAccess& one) { return anAccess(one)(item); });
}

// Takes states separated by commas: FILLING,FULL gives a list of those two, and a volume in either
// state fits.
AdmValue stateList(std::vector<VolumeState>& to)
{
    return listOf(to, [](std::string_view item, VolumeState& one) {
        return aWord<VolumeState>(one, {{"ONLINE", 2, VolumeState::online},
                                        {"OFFLINE", 2, VolumeState::offline},
                                        {"EMPTY", 3, VolumeState::empty},
                                        {"PENDING", 3, VolumeState::pending},
                                        {"FILLING", 3, VolumeState::filling},
                                        {"FULL", 3, VolumeState::full}})(item);
    });
}

// An empty list stands for an operand that was not given, so everything is in it.
template <typename T> static bool lists(const std::vector<T>& wanted, T one)
{
    return wanted.empty() || std::find(wanted.begin(), wanted.end(), one) != wanted.end();
}

// Completes the volume's data. False: its status cannot be read.
static bool look(TmTxnDesc* txn, const PoolVolume& volume, VolumeView& view)
{
    // Assigns only the PoolVolume part of the view; the lines below fill in the rest.
    static_cast<PoolVolume&>(view) = volume;
    view.poolName = ssPoolName(txn, volume.pool);
    StoragePool pool{view.poolName};
    // A pool that cannot be found leaves the class name empty and does not make the volume fail.
    view.className = ssFindPool(txn, pool) != ssOk ? "" : ssClassName(txn, pool.classId);
    // Cleared because VolumeReader uses one view for all rows: a volume without sequential status
    // could otherwise show the data of the one before it.
    view.status = {};
    return ssGetVolumeStatus(txn, volume, view.status) == ssOk;
}

// Whether the volume's file is there, or its cartridge is in its library, as far as the server can tell. A primary
// volume with a location was taken out of the library by people, who know where it is.
static bool isThere(TmTxnDesc* txn, const VolumeView& volume, MmsBatches& libraries)
{
    // Without sequential status the volume's name is the path of its file.
    if (!volume.status.sequential) return fileExists(volume.name);
    const DevClassPointer devClass = pvrFindDevClass(volume.className);
    const bool isElsewhere =
        poolTypeOf(volume.pool) == PoolType::primary && !volume.status.sequential->location.empty();
    // In these cases absence cannot be shown or is expected, so the volume counts as there. The
    // same holds below for a library that is unknown or not seen.
    if (!devClass || isElsewhere || volume.status.access == VolumeAccess::offsite) return true;
    if (pvrTypeOf(*devClass) == &pvrFileType) return fileExists(volume.name);
    const LibraryPointer library = mmsFindLibDesc(devClass->library);
    if (!library || !library->isSeen()) return true;
    bool isInside = false;
    // Only a check that succeeds and does not find the volume inside gives false; a failed check
    // must not make a volume look lost.
    return mmsCheckLibVolume(txn, library->name, volume.name, libraries, isInside) != mmsOk || isInside;
}

// The pool is not tested here, because ssFindVolumes has done that already. The state must be
// final by now, including a change to offline.
static bool fits(const VolumeView& volume, const VolumeFilter& filter)
{
    return admNames(filter.className).fits(volume.className) && lists(filter.accesses, volume.status.access) &&
           lists(filter.states, volume.status.state);
}

// Builds the patterns a typed name can stand for, since volumes may be known by full path or in
// upper case while people type something shorter.
VolumeNames::VolumeNames(const std::string& typed) : patterns{encodePattern(typed)}
{
    // A copy, not a reference: adding to patterns can move its elements, and a reference to the
    // first would then be invalid.
    const std::string pattern = patterns.front();
    // A full path needs no other form, and * already matches every name.
    if (pkIsQualifiedPath(typed) || typed == "*") return;
    // With a device class directory /data, typing vol* also looks for VOL*, for /data/vol* and for
    // vol* in the instance directory.
    patterns.insert(patterns.end(), {psInInstance(pattern), strUpper(pattern)});
    for (const DevClassPointer& one : pvrAllDevClasses())
        for (const std::string& directory : one->directories) patterns.push_back(directory + "/" + pattern);
}

bool VolumeNames::fits(const std::string& name) const
{
    return std::any_of(patterns.begin(), patterns.end(),
                       [&name](const std::string& pattern) { return matchPattern(name, pattern); });
}

// Serves both QUERY VOLUME and GENERATE VOLUMELIST. A name without wildcards must resolve to one
// volume or the command is refused; a pattern that matches nothing just leaves found empty.
AdmRc ssFindVolumes(const AdmCmdDesc& cmd, std::string name, const VolumeFilter& filter, std::vector<VolumeView>& found)
{
    if (name.size() > ssLongestVolName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, name);
    TmTxn txn(HERE);
    const bool isOne = !textHasWildcards(name);
    if (isOne)
        if (const SsRc rc = ssResolveVolName(txn, name))
            return admStorageReply(
                cmd, rc,
                {{ssNoVol, ADM_VOLUME_NOT_DEFINED, RC_NOTFOUND}, {ssVolAmbiguous, ADM_VOLNAME_AMBIGUOUS, RC_NOTFOUND}},
                name);
    const VolumeNames names(name);
    // Shared by all volumes of this search, so that isThere can pass it to each library check.
    MmsBatches libraries;
    TbRc rc;
    // For a single name the scan is limited to that name, so the patterns are not asked.
    for (const PoolVolume& volume : isOne ? poolVolumes.scan(txn, rc, name) : poolVolumes.scan(txn, rc)) {
        VolumeView view;
        // A volume whose status cannot be read is left out without a message.
        if (!(isOne || names.fits(volume.name)) || !look(txn, volume, view)) continue;
        // Tested before isThere, which may have to ask the file system or a library.
        if (!admNames(filter.pool).fits(view.poolName)) continue;
        // The places are checked only if offline was asked for by name. The test for an empty list
        // is needed because lists() would say yes to it, and a plain query would then check every
        // volume.
        const bool isForLost = !filter.states.empty() && lists(filter.states, VolumeState::offline);
        // Must come before fits(). With STATUS=OFFLINE a full volume whose file is gone becomes
        // offline and is found; with STATUS=FULL nothing is checked and it is shown as full.
        if (isForLost && !isThere(txn, view, libraries)) view.status.state = VolumeState::offline;
        if (fits(view, filter)) found.push_back(view);
    }
    // The scan leaves its result in rc, so a read error is reported here even if some volumes were
    // found before it.
    return admReply(cmd, admAnswerOfTable(rc));
}

// ---- QUERY VOLUME --------------------------------------------------------------------------------------------------

using Volume = const VolumeView&;

static Cell capacity(Volume volume)
{
    static constexpr Message<> units[] = {RESP_MBYTES, RESP_GBYTES, RESP_TBYTES};
    double size = volume.status.megabytes;
    std::size_t unit = 0;
    // Goes up a unit for each factor of 1000: 2500000 megabytes become 2500 gigabytes and then 2.5
    // terabytes. It stops at terabytes, the last unit, so larger sizes just show a larger number.
    for (; size >= 1000 && unit < 2; unit++) size /= 1000;
    return Cell::list({Cell(size, 1), units[unit]});
}

static Cell state(Volume volume)
{
    // Indexed by the value of VolumeState, so the order must be that of the enum. The arrays in
    // stateCode and stateName depend on it too: a new state needs an entry in all three, or the
    // index runs past the end.
    static constexpr Message<> words[] = {RESP_ONLINE, RESP_OFFLINE, RESP_EMPTY, RESP_FILLING, RESP_FULL, RESP_PENDING};
    return words[static_cast<std::size_t>(volume.status.state)];
}

static Cell stateCode(Volume volume) // fixed: used by programs
{
    // In the order of the enum, not of the codes: filling comes before full but has code 3, and
    // full has code 2.
    static constexpr int codes[] = {0, 1, 4, 3, 2, 5};
    return codes[static_cast<std::size_t>(volume.status.state)];
}

// Makes the cell for a field of the sequential status, chosen at compile time by its member
// pointer. Volumes without that status get an empty cell. Flags need their own branch to become
// yes or no.
template <auto field> static Cell ofSequential(Volume volume)
{
    const std::optional<SequentialStatus>& status = volume.status.sequential;
    if (!status) return {};
    if constexpr (std::is_same_v<decltype(field), bool SequentialStatus::*>)
        return admYesNo(*status.*field);
    else
        return *status.*field;
}
// The same flags as numbers, 1 or 0, for the GUI columns; a volume without sequential status still
// gets an empty cell, not 0.
template <bool SequentialStatus::*field> static Cell codeOf(Volume volume)
{
    return volume.status.sequential ? Cell(*volume.status.sequential.*field ? 1 : 0) : Cell();
}
// Shows the day without the time, unlike ofSequential, which passes the whole date on.
template <Date SequentialStatus::*field> static Cell dayOf(Volume volume)
{
    return volume.status.sequential ? Cell::dateOnly(*volume.status.sequential.*field) : Cell();
}
static Cell reclaimable(Volume volume)
{
    return volume.status.sequential ? Cell(volume.status.sequential->reclaimablePct, 1) : Cell();
}
static Cell location(Volume volume)
{
    return volume.status.sequential ? admTextOrNone(volume.status.sequential->location) : Cell();
}
// The number of sides is not part of the status but is asked for by volume id, and only for
// sequential volumes.
static Cell sides(Volume volume) { return volume.status.sequential ? Cell(asSidesOf(volume.id)) : Cell(); }
// For columns that have no value for the volumes handled here: the heading is shown and the cell
// stays empty.
static Cell ofOtherTypes(Volume) { return {}; }
// The key is looked up only for sequential volumes, as the left side is tested first.
static Cell keyManager(Volume volume) { return volume.status.sequential && asHasKey(volume.id) ? RESP_KVS : Cell(); }

// The inGui columns repeat the status, the access and the two flags as numbers, next to the
// columns that show them as words.
static constexpr AdmColumn<VolumeView> columns[] = {
    {{HD_VOL_NAME, 24, alignLeft, 417}, inAll, [](Volume v) -> Cell { return v.name; }},
    {{HD_STGPOOL_NAME, 11, alignLeft, 400}, inAll, [](Volume v) -> Cell { return v.poolName; }},
    {{HD_DEVICE_CLASS, 10, alignLeft, 406}, inAll, [](Volume v) -> Cell { return v.className; }},
    {{HD_ESTCAP_MB, 8, alignRight, 427}, inAll, capacity},
    {{HD_SCALEDCAP_APP, 4, alignRight, 549}, inLong, ofOtherTypes},
    {{HD_PCTUTIL_ABBREV, 5, alignRight, 1}, inAll, [](Volume v) { return Cell(v.status.usedPct, 1); }},
    {{HD_VOL_STATUS, 8, alignCentre, 419}, inAll, state},
    {{HD_VOL_STATUS_GUI, 8, alignCentre, 451}, inGui, stateCode},
    {{HD_ACCESS_STATE, 11, alignCentre, 404}, inLong, [](Volume v) { return ssAccessWord(v.status.access); }},
    {{HD_ACCESS_STATE_GUI, 11, alignCentre, 446},
     inGui,
     [](Volume v) -> Cell { return static_cast<int>(v.status.access); }},
    {{HD_PCTRCLM, 5, alignRight, 436}, inLong, reclaimable},
    {{HD_SCRATCH_VOL_STATE, 3, alignCentre, 420}, inLong, ofSequential<&SequentialStatus::isScratch>},
    {{HD_SCRATCH_VOL_STATE_GUI, 3, alignCentre, 452}, inGui, codeOf<&SequentialStatus::isScratch>},
    {{HD_ERROR_VOL_STATE, 3, alignCentre, 437}, inLong, ofSequential<&SequentialStatus::hasErrors>},
    {{HD_ERROR_VOL_STATE_GUI, 3, alignCentre, 453}, inGui, codeOf<&SequentialStatus::hasErrors>},
    {{HD_NUMSIDES, 2, alignRight, 438}, inLong, sides},
    {{HD_NUMMOUNT, 5, alignRight, 439}, inLong, ofSequential<&SequentialStatus::timesMounted>},
    {{HD_WRPASSNUM, 4, alignRight, 440}, inLong, ofSequential<&SequentialStatus::timesBegun>},
    {{HD_DATEWR, 10, alignCentre, 441}, inLong, ofSequential<&SequentialStatus::lastWrite>},
    {{HD_DATERD, 10, alignCentre, 442}, inLong, ofSequential<&SequentialStatus::lastRead>},
    {{HD_BECAME_PENDING, 10, alignCentre, 463}, inLong, ofSequential<&SequentialStatus::pendingSince>},
    {{HD_WRERRORS, 4, alignRight, 443}, inLong, ofSequential<&SequentialStatus::writeErrors>},
    {{HD_RDERRORS, 4, alignRight, 444}, inLong, ofSequential<&SequentialStatus::readErrors>},
    {{HD_VOL_LOCATION, 8, alignLeft, 464}, inLong, location},
    {{HD_HLXLF_CAPABLE, 3, alignCentre, 486}, inLong, ofOtherTypes},
    {{HD_LAST_UPDATOR, 12, alignLeft, 422}, inLong, [](Volume v) { return admTextOrNone(v.changedBy); }},
    {{HD_LAST_UPDDATE, 10, alignCentre, 423}, inLong, [](Volume v) -> Cell { return v.changed; }},
    {{HD_BEGIN_RCLMDATE, 10, alignCentre, 1281}, inLong, dayOf<&SequentialStatus::beginReclaim>},
    {{HD_END_RCLMDATE, 10, alignCentre, 1282}, inLong, dayOf<&SequentialStatus::endReclaim>},
    {{HD_VOL_EKM, 22, alignLeft, 748}, inLong, keyManager},
};

// Without operands it selects every volume: the name is * and the lists of accesses and states
// stay empty, which sets no limit.
static AdmRc queryVolume(AdmCmdDesc& cmd)
{
    VolumeFilter filter;
    std::string name = "*";
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {aText(name, SIZE_MAX)},
                                     {{"FORMAT", aFormat(format)},
                                      {"STGPOOL", aPattern(filter.pool)},
                                      {"DEVCLASS", aPattern(filter.className)},
                                      {"ACCESS", accessList(filter.accesses)},
                                      {"STATUS", stateList(filter.states)}}))
        return rc;
    std::vector<VolumeView> found;
    if (const AdmRc rc = ssFindVolumes(cmd, name, filter, found)) return rc;
    return admShowAll(cmd, columns, format, found);
}

static const AdmCommands commands{{"QUERY VOLUME", queryVolume}};

// ---- VOLUMES -------------------------------------------------------------------------------------------------------

namespace
{
// Reads the rows of the table VOLUMES one by one, completing each stored volume with look() as
// QUERY VOLUME does. It does not call isThere, so a volume whose file is gone keeps the state from
// its status here.
class VolumeReader final : public SqlReader<VolumeView>
{
public:
    explicit VolumeReader(TmTxnDesc* txn) : txn(txn), volumes(txn, poolVolumes) {}
    int reset(const SqlFrom& from) override { return volumes.reset(from); }
    int next(const VolumeView*& row) override
    {
        const PoolVolume* volume = nullptr;
        // Passes over volumes whose status cannot be read. Any result other than zero from the
        // table reader, its end included, goes straight to the caller.
        do
            if (const int rc = volumes.next(volume)) return rc;
        while (!look(txn, *volume, current));
        // Points into this reader, so the row is good only until the next call, which overwrites
        // it.
        row = &current;
        return sqlOk;
    }

private:
    TmTxnDesc* const txn;
    SqlTableReader<PoolVolume> volumes;
    VolumeView current;
};
} // namespace

// The counterpart of ofSequential for SQL: a volume without sequential status gives no value, and
// a flag becomes YES or NO. The type of the column follows from the field.
template <auto field> static auto fieldOf(Volume volume)
{
    using Field = std::decay_t<decltype(std::declval<SequentialStatus>().*field)>;
    const std::optional<SequentialStatus>& status = volume.status.sequential;
    if constexpr (std::is_same_v<Field, bool>)
        return status ? std::optional<const char*>(*status.*field ? "YES" : "NO") : std::nullopt;
    else
        return status ? std::optional<Field>(*status.*field) : std::nullopt;
}

static const char* stateName(Volume volume)
{
    // Fixed English words, whereas QUERY VOLUME takes its words from the messages. The order is
    // again that of VolumeState.
    static constexpr const char* names[] = {"ONLINE", "OFFLINE", "EMPTY", "FILLING", "FULL", "PENDING"};
    return names[static_cast<std::size_t>(volume.status.state)];
}

int sqlDeclareVolumes(SqlDb& db)
{
    // Static, so the description is built once, at the first call, and lasts until the program
    // ends.
    static const SqlRecords<VolumeView> volumes{
        "VOLUMES",
        [](TmTxnDesc* txn) { return std::make_unique<VolumeReader>(txn); },
        {{"VOLUME_NAME", [](Volume v) { return v.name; }},
         {"STGPOOL_NAME", [](Volume v) { return v.poolName; }},
         {"DEVCLASS_NAME", [](Volume v) { return v.className; }},
         {"EST_CAPACITY_MB", [](Volume v) { return sqlRounded(v.status.megabytes, 1); }},
         {"SCALEDCAP_APPLIED", sqlNothingYet},
         {"PCT_UTILIZED", [](Volume v) { return sqlRounded(v.status.usedPct, 1); }},
         {"STATUS", stateName},
         {"ACCESS", [](Volume v) { return ssAccessName(v.status.access); }},
         {"PCT_RECLAIM",
          [](Volume v) {
              const std::optional<SequentialStatus>& status = v.status.sequential;
              // Not done with fieldOf because the percentage has to be rounded first.
              return status ? std::optional(sqlRounded(status->reclaimablePct, 1)) : std::nullopt;
          }},
         {"SCRATCH", fieldOf<&SequentialStatus::isScratch>},
         {"ERROR_STATE", fieldOf<&SequentialStatus::hasErrors>},
         {"NUM_SIDES", [](Volume v) { return v.status.sequential ? std::optional(asSidesOf(v.id)) : std::nullopt; }},
         {"TIMES_MOUNTED", fieldOf<&SequentialStatus::timesMounted>},
         {"WRITE_PASS", fieldOf<&SequentialStatus::timesBegun>},
         {"LAST_WRITE_DATE", fieldOf<&SequentialStatus::lastWrite>},
         {"LAST_READ_DATE", fieldOf<&SequentialStatus::lastRead>},
         {"PENDING_DATE", fieldOf<&SequentialStatus::pendingSince>},
         {"WRITE_ERRORS", fieldOf<&SequentialStatus::writeErrors>},
         {"READ_ERRORS", fieldOf<&SequentialStatus::readErrors>},
         {"LOCATION",
          [](Volume v) {
              const std::optional<SequentialStatus>& status = v.status.sequential;
              // An empty location gives no value, just as for a volume without sequential status,
              // so queries cannot tell the two apart by this column.
              return status && !status->location.empty() ? std::optional(status->location) : std::nullopt;
          }},
         {"HLXLF_CAPABLE", [](Volume) { return std::optional<const char*>(); }},
         {"CHG_TIME", [](Volume v) { return v.changed; }},
         {"CHG_ADMIN", [](Volume v) { return v.changedBy; }},
         {"BEGIN_RCLM_DATE", fieldOf<&SequentialStatus::beginReclaim>},
         {"END_RCLM_DATE", fieldOf<&SequentialStatus::endReclaim>},
         {"VOL_ENCR_KEYMGR",
          [](Volume v) { return v.status.sequential && asHasKey(v.id) ? std::optional("KVS") : std::nullopt; }}}};
    return volumes.declare(db);
}
