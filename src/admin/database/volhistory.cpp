// Commands on the volume history.
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "command/change.h"
#include "db/ic.h"
#include "db/icvolhist.h"
#include "device/mms/mmsinventory.h"
#include "device/pvr.h"
#include "inventory/imids.h"
#include "inventory/imtables.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/drm.h"
#include "messages/log.h"
#include "messages/schedule.h"
#include "output/displayname.h"
#include "output/format.h"
#include "peers/library.h"
#include "storage/sequential/assdstream.h"

// ---- Types of entries ----------------------------------------------------------------------------------------------

using Types = unsigned; // a bit for each VolHistType

static constexpr Types bitOf(VolHistType type) { return 1U << static_cast<unsigned>(type); }
template <typename... Type> static constexpr Types bitsOf(Type... types) { return (bitOf(types) | ...); }

static constexpr Types ofPools = bitsOf(VolHistType::stgNew, VolHistType::stgReuse, VolHistType::stgDelete);
static constexpr Types ofBackups = bitsOf(VolHistType::backupFull, VolHistType::backupIncr);
static constexpr Types ofDatabase = ofBackups | bitOf(VolHistType::dbSnapshot);
static constexpr Types ofPlans = bitsOf(VolHistType::rpFile, VolHistType::rpfSnapshot);
static constexpr Types ofOthers = bitsOf(VolHistType::backupSet, VolHistType::remote);
static constexpr Types withCommand = bitsOf(VolHistType::exported, VolHistType::backupSet);
static constexpr Types allTypes = 0xFFF;

static AdmValue aType(Types& types)
{
    return aWord<Types>(types, {{"DBDUMP", 3, bitOf(VolHistType::dbDump)},
                                {"EXPORT", 3, bitOf(VolHistType::exported)},
                                {"RPFILE", 3, bitOf(VolHistType::rpFile)},
                                {"RPFSNAPSHOT", 4, bitOf(VolHistType::rpfSnapshot)},
                                {"DBRPF", 3, ofBackups | bitOf(VolHistType::rpFile)},
                                {"DBBACKUP", 3, ofBackups},
                                {"DBSNAPSHOT", 3, bitOf(VolHistType::dbSnapshot)},
                                {"ALL", 1, allTypes},
                                {"BACKUPSET", 9, bitOf(VolHistType::backupSet)},
                                {"STGREUSE", 4, bitOf(VolHistType::stgReuse)},
                                {"STGNEW", 4, bitOf(VolHistType::stgNew)},
                                {"STGDELETE", 4, bitOf(VolHistType::stgDelete)},
                                {"REMOTE", 3, bitOf(VolHistType::remote)}});
}

static bool isIn(const VolHistRow& entry, Types types) { return (bitOf(entry.type) & types) != 0; }

// ---- QUERY ---------------------------------------------------------------------------------------------------------

static Cell only(const VolHistRow& entry, Types types, std::uint32_t number)
{
    return isIn(entry, types) ? Cell(number) : Cell();
}

using E = const VolHistRow&;
static constexpr AdmColumn<VolHistRow> columns[] = {
    {{HD_IC_DATE, 20, alignLeft, 970}, inAll, [](E e) -> Cell { return timeToDate(e.time); }},
    {{HD_IC_VOLTYPE, 14, alignLeft, 971}, inAll, [](E e) -> Cell { return icVolHistTypeName(e.type); }},
    {{HD_IC_SERIES, 6, alignRight, 975}, inAll, [](E e) { return only(e, ofDatabase | ofPlans, e.series); }},
    {{HD_IC_OPERATION, 6, alignRight, 976}, inAll, [](E e) { return only(e, ofDatabase, e.number); }},
    {{HD_IC_VOLSEQ, 6, alignRight, 972},
     inAll,
     [](E e) { return only(e, ~(ofPools | bitOf(VolHistType::remote)), e.sequence); }},
    {{HD_IC_DEVCLASS, 12, alignLeft, 973}, inAll, [](E e) -> Cell { return e.deviceClass; }},
    {{HD_IC_VOLNAME, 30, alignLeft, 974}, inAll, [](E e) -> Cell { return e.volume; }},
    {{HD_VOL_LOCATION, 30, alignLeft, 978}, inAll, [](E e) { return admTextOrNone(e.location.value_or("")); }},
    {{HD_COMMAND, 30, alignLeft, 1182},
     inAll,
     [](E e) { return admTextOrNone(isIn(e, withCommand) ? e.command.value_or("") : ""); }},
};

static AdmRc queryHistory(AdmCmdDesc& cmd)
{
    Types types = allTypes;
    const Date now = localDate();
    Date begin{}, end = now;
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"BEGINDATE", aDate(begin), CS_INV_BEGINDATE},
                                      {"BEGINTIME", aTime(begin), CS_INV_BEGINTIME},
                                      {"ENDDATE", aDate(end), CS_INV_ENDDATE},
                                      {"ENDTIME", aTime(end), CS_INV_ENDTIME},
                                      {"TYPE", aType(types), ADM_IC_INV_TYPE}}))
        return rc;
    if (begin >= end) return admRefuse(cmd, RC_SYNTAX, CS_INV_TIMERANGE, dateTimeStr(begin), dateTimeStr(end));
    if (end == now) end = foreverDate; // includes entries written while the clock was ahead
    AdmTable<VolHistRow> table(cmd, columns, AdmFormat::standard);
    TmTxn txn(HERE);
    TbRc rc;
    for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) {
        const Date date = timeToDate(entry.time);
        if (isIn(entry, types) && date >= begin && date <= end && !table.put(entry)) return RC_OK;
    }
    if (rc) return admReply(cmd, admInternal);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

// ---- BACKUP --------------------------------------------------------------------------------------------------------

static AdmRc backUpHistory(AdmCmdDesc& cmd)
{
    std::vector<std::string> files;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FILENAMES", aFileList(files), ADM_IC_FILE_ERROR}})) return rc;
    TmTxn txn(HERE);
    if (files.empty()) {
        if (options.volumeHistoryFiles.get().empty()) return admTell(cmd, RC_SYNTAX, IC_VOLHIST_FLUSH_NOFILES);
        if (!icWriteHistoryFiles(txn)) return admRefuse(cmd, RC_ERROR, ADM_IC_FILE_ERROR_INT_ALL);
        return admTell(cmd, RC_OK, ADM_IC_ALL_WRITTEN, cmd.name);
    }
    AdmRc rc = RC_OK;
    for (const std::string& file : files)
        if (icWriteHistoryFile(txn, file))
            outTextf(cmd.out, ADM_IC_VOL_HIST_WRITTEN, cmd.name, file);
        else
            rc = admRefuse(cmd, RC_ERROR, ADM_IC_FILE_ERROR, file);
    return rc;
}

// ---- DELETE --------------------------------------------------------------------------------------------------------

namespace
{
struct Deletion {
    Types types = 0;
    Date until{0, 0, 0, 23, 59, 59};
    std::string deviceClass{}, volume{};
    std::optional<bool> deletesLatest{}, isForced{};
};
} // namespace

static AdmRc checkDeletion(const AdmCmdDesc& cmd, const Deletion& wanted)
{
    const bool isOfOthers = wanted.types != allTypes && (wanted.types & ofOthers) != 0;
    if (const AdmRc rc = admNeed(cmd, {{wanted.types != 0, "TYPE"}, {!wanted.until.isNone(), "TODATE"}})) return rc;
    if (wanted.deletesLatest && (wanted.types & ~ofPlans)) return admRefuse(cmd, RC_SYNTAX, DRM_RPF_DEL_LATEST);
    if (isOfOthers) return admNeed(cmd, {{!wanted.volume.empty(), "VOLUME"}, {wanted.isForced.has_value(), "FORCE"}});
    if (!wanted.volume.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "VOLUME");
    if (!wanted.deviceClass.empty() && (wanted.types & ~ofDatabase))
        return admRefuse(cmd, RC_SYNTAX, ADM_DEL_DBBACKUP_ENTRIES);
    if (wanted.isForced && (wanted.types & ~ofDatabase)) return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "FORCE");
    return RC_OK;
}

// After RESTORE DB, volumes that other servers have taken since the backup look free here. They are protected until
// those servers have claimed them. Volumes that are still free then may be written over.
static AdmRc checkOwners(const AdmCmdDesc& cmd, const Deletion& wanted)
{
    std::vector<VolHistRow> entries;
    const auto protects = [&wanted](const VolHistRow& entry) {
        return entry.volume == icNewerVolumes && isIn(entry, wanted.types) && timeToDate(entry.time) <= wanted.until;
    };
    if (volumeHistory.list(TmTxn(HERE), entries) != tbOk) return admReply(cmd, admInternal);
    const bool ends = std::any_of(entries.begin(), entries.end(), protects);
    const std::string servers = ends ? libraryAwaitsAudits() : "";
    if (!servers.empty()) return admRefuse(cmd, RC_ERROR, ADM_IC_AUDIT_NEEDED, servers);
    if (ends) mmsCountAllAsMounted();
    return RC_OK;
}

static TbRc deleteEntries(TmTxnDesc* txn, const Deletion& wanted, std::uint32_t& count)
{
    IcNewestBackups newest;
    if (icLockVolHist(txn) != lockGranted) return tbNotAvailable; // waits for a backup that is being recorded
    std::vector<VolHistRow> entries;
    TbRc rc;
    for (const VolHistRow& entry : volumeHistory.scan(txn, rc)) {
        newest.add(entry);
        if (isIn(entry, wanted.types & ~ofOthers) && timeToDate(entry.time) <= wanted.until &&
            (wanted.deviceClass.empty() || entry.deviceClass == wanted.deviceClass))
            entries.push_back(entry);
    }
    std::erase_if(entries, [&](const VolHistRow& entry) {
        return newest.hold(entry, wanted.isForced.value_or(false), wanted.deletesLatest.value_or(false));
    });
    for (const VolHistRow& entry : entries) {
        if (!rc) rc = volumeHistory.remove(txn, entry);
        if (!rc && icHoldsData(entry.type) && asGiveUpSdVolume(txn, entry.deviceClass, entry.volume) != ssOk)
            rc = tbNotAvailable;
        // An incremental backup can be restored only with all earlier ones of its series.
        if (!rc && isIn(entry, ofBackups) && newest.hold(entry) && icRequireFullBackup() != icOk) rc = tbNotAvailable;
        if (rc) return rc;
    }
    icNoteHistoryChange(txn);
    count = static_cast<std::uint32_t>(entries.size());
    return rc;
}

// ---- Volumes that belong to other objects --------------------------------------------------------------------------

// Finds the volume's newest entry that `wanted` selects. For a backup set, finds the entries of all its volumes.
static TbRc findOwned(TmTxnDesc* txn, const Deletion& wanted, std::vector<VolHistRow>& found)
{
    TbRc rc;
    VolHistRow one;
    for (const VolHistRow& entry : volumeHistory.scanBackwards(txn, rc)) {
        if (entry.volume != wanted.volume || !isIn(entry, wanted.types) || timeToDate(entry.time) > wanted.until)
            continue;
        one = entry;
        found = {one};
        break;
    }
    if (rc || found.empty() || one.type != VolHistType::backupSet) return rc;
    found.clear();
    return volumeHistory.list(txn, found, one.time, one.type, one.series, one.number);
}

// Deletes the rows of group members that a lost backup set has left; needs FORCE=YES. Refuses if the set exists.
static AdmRc releaseSet(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Deletion& wanted, std::uint64_t container)
{
    std::vector<MixedGroupMember> members;
    TbRc rc =
        mixedGroupMembers.list(txn, members, std::uint32_t{0}, imObjectSetFs, container, ImGroup::setAndContainer);
    for (const MixedGroupMember& member : members) {
        StoredObject set{member.member};
        if (!rc) rc = storedObjects.fetch(txn, set);
        if (!rc)
            return admTell(cmd, RC_ISREFERENCED, IC_VOLHIST_VOLUME_IS_BACKUPSET, wanted.volume,
                           outDisplayName(set.high));
        if (rc == tbNotFound) rc = tbOk;
    }
    const auto count = static_cast<int>(members.size());
    const std::string name = smFormatId(container);
    if (!rc && count > 0 && !wanted.isForced.value_or(false))
        return admTell(cmd, RC_ISREFERENCED, IC_VOLHIST_INVALID_BACKUPSET, wanted.volume, count, name);
    for (const MixedGroupMember& member : members)
        if (!rc) rc = mixedGroupMembers.remove(txn, member);
    if (!rc && count > 0) outTextf(cmd.out, IC_VOLHIST_INVALID_BACKUPSET_DELETED, count, name, wanted.volume);
    return rc ? admReply(cmd, admAnswerOfTable(rc)) : RC_OK;
}

static AdmRc deleteOwned(AdmCmdDesc& cmd, Deletion& wanted)
{
    const DevClassPointer devClass = pvrFindDevClass(wanted.deviceClass);
    const PvrTypeRow* const type = devClass ? pvrTypeOf(*devClass) : nullptr;
    if (type) wanted.volume = type->fullName(*devClass, wanted.volume);
    return admChange(cmd, [&](AdmChange& change) {
        if (icLockVolHist(change) != lockGranted) return admReply(cmd, admInternal);
        std::vector<VolHistRow> found;
        int rc = findOwned(change, wanted, found);
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        if (found.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_VOLUME_NOT_AVAILABLE, wanted.volume);
        const bool isSet = found[0].type == VolHistType::backupSet;
        const std::uint64_t container = std::uint64_t{found[0].series} << 32 | found[0].number;
        if (isSet)
            if (const AdmRc refused = releaseSet(cmd, change, wanted, container)) return refused;
        for (const VolHistRow& entry : found) {
            if (!rc) rc = volumeHistory.remove(change, entry);
            if (!rc && isSet) rc = asGiveUpSdVolume(change, entry.deviceClass, entry.volume);
        }
        if (rc) return admRefuse(cmd, RC_ERROR, ADM_IC_VH_DELETE_ERROR);
        icNoteHistoryChange(change);
        change.tell(ADM_IC_VH_DELETED, cmd.name, found.size());
        return RC_OK;
    });
}

static AdmRc deleteHistory(AdmCmdDesc& cmd)
{
    Deletion wanted;
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"TODATE", aDate(wanted.until), CS_INV_DATE},
                                      {"TOTIME", aTime(wanted.until), CS_INV_TIME},
                                      {"TYPE", aType(wanted.types), ADM_IC_INV_TYPE},
                                      {"DELETELATEST", aYesNo(wanted.deletesLatest)},
                                      {"DEVCLASS", aName(wanted.deviceClass, ssLongestName), DRM_INVALID_DEVCL},
                                      {"VOLUME", aText(wanted.volume, ssLongestVolName), ADM_INV_VOLUME_NAME},
                                      {"FORCE", aYesNo(wanted.isForced)}}))
        return rc;
    if (const AdmRc rc = checkDeletion(cmd, wanted)) return rc;
    if (!wanted.volume.empty()) return deleteOwned(cmd, wanted);
    if (const AdmRc rc = checkOwners(cmd, wanted)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        std::uint32_t count = 0;
        if (deleteEntries(change, wanted, count) != tbOk) return admRefuse(cmd, RC_ERROR, ADM_IC_VH_DELETE_ERROR);
        if (!count && !wanted.deviceClass.empty() && !pvrFindDevClass(wanted.deviceClass))
            return admRefuse(cmd, RC_NOTFOUND, ADM_DEVCLASS_NOT_DEFINED, wanted.deviceClass);
        change.tell(ADM_IC_VH_DELETED, cmd.name, count);
        return RC_OK;
    });
}

// ---- UPDATE --------------------------------------------------------------------------------------------------------

static TbRc findEntry(TmTxnDesc* txn, const std::string& volume, Types types, VolHistRow& found)
{
    TbRc rc;
    for (const VolHistRow& entry : volumeHistory.scanBackwards(txn, rc)) {
        if (entry.volume != volume || !isIn(entry, types)) continue;
        found = entry;
        return tbOk;
    }
    return rc ? rc : tbNotFound;
}

static AdmRc updateHistory(AdmCmdDesc& cmd)
{
    std::string volume, className;
    std::optional<std::string> location;
    std::optional<std::uint16_t> state;
    bool changesClass = false, isForced = false, hasDate = false;
    Date date = localDate();
    const AdmValue aState = aWord<std::uint16_t>(
        state,
        {{"MOUNTABLE", 2, 1}, {"NOTMOUNTABLE", 4, 2}, {"COURIER", 3, 3}, {"VAULT", 2, 4}, {"COURIERRETRIEVE", 8, 6}});
    if (const AdmRc rc = admOperands(cmd, 1, {aText(volume, ssLongestVolName)},
                                     {{"LOCATION", aText(location, 255)},
                                      {"DEVCLASS", aName(className, ssLongestName), ADM_INV_DEVCLASS_NAME},
                                      {"ORMSTATE", aState, DRM_INV_PARAMETER_VALUE},
                                      {"ORMDATE", noting(hasDate, aDate(date)), CS_INV_DATE},
                                      {"ORMTIME", noting(hasDate, aTime(date)), CS_INV_TIME},
                                      {"UPDATEDEVCLASS", aYesNo(changesClass)},
                                      {"FORCE", aWord<bool>(isForced, {{"YES", 3, true}, {"NO", 2, false}})}}))
        return rc;
    if (const AdmRc rc = admNeed(cmd, {{!className.empty(), "DEVCLASS"}})) return rc;
    if (!location && !state && !hasDate && !changesClass) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    const DevClassPointer devClass = pvrFindDevClass(className);
    if (!devClass) return admRefuse(cmd, RC_NOTFOUND, ADM_INV_DEVCLASS_NAME, className);
    if (const PvrTypeRow* const type = pvrTypeOf(*devClass)) volume = type->fullName(*devClass, volume);
    return admChange(cmd, [&](AdmChange& change) {
        VolHistRow entry;
        const Types types = ~(ofPools | (isForced ? 0 : bitOf(VolHistType::remote)));
        TbRc rc = icLockVolHist(change) != lockGranted ? tbNotAvailable : findEntry(change, volume, types, entry);
        if (rc == tbNotFound) return admRefuse(cmd, RC_SYNTAX, ADM_IC_INV_VOLUME_NAME, volume);
        if (location) entry.location = location->empty() ? std::nullopt : location;
        if (state) entry.mediaState = *state;
        if (state || hasDate) entry.mediaDate = date;
        if (changesClass) entry.deviceClass = className;
        if (!rc)
            rc = volumeHistory.update(change, entry, &VolHistRow::location, &VolHistRow::mediaState,
                                      &VolHistRow::mediaDate, &VolHistRow::deviceClass);
        if (rc) return admReply(cmd, admInternal);
        icNoteHistoryChange(change);
        change.tell(ADM_IC_UPD_VOLHISTORY, cmd.name, volume);
        return RC_OK;
    });
}

static const AdmCommands commands{{"QUERY VOLHISTORY", queryHistory},
                                  {"BACKUP VOLHISTORY", backUpHistory},
                                  {"SAVE VOLHISTORY", backUpHistory},
                                  {"DELETE VOLHISTORY", deleteHistory},
                                  {"UPDATE VOLHISTORY", updateHistory}};
