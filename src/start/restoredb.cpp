// The start mode RESTORE DB. The backups that it needs are read and checked before the database is overwritten.
#include "start/restoredb.h"

#include <algorithm>
#include <map>
#include <set>

#include "admin/admoperand.h"
#include "admin/database/dbcommands.h"
#include "admin/deviceconfig/devconfig.h"
#include "command/operands.h"
#include "db/db.h"
#include "db/icrestore.h"
#include "db/icvolhist.h"
#include "device/pvrbegun.h"
#include "inventory/imfsdelete.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/pipeline.h"
#include "kernel/strings.h"
#include "log/lvmbulk.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/db.h"
#include "messages/log.h"
#include "messages/start.h"
#include "messages/storage.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/point.h"
#include "process/fmtvol.h"
#include "profiles/cc.h"
#include "start/engine.h"
#include "start/keptvolumes.h"
#include "start/startmode.h"
#include "start/volumeinput.h"

namespace
{
// The operands as readOperands() settles them. Both isLatest and isLast are true without a date
// and VOLUMENAMES, so a restore to the latest state is also the last one. checkOperands() lets
// DBVOL pass only for such a restore.
struct Wanted {
    Date until = foreverDate;
    bool isLatest = true; // to the latest state, not to that of a backup
    bool isSnapshot = false, isPreview = false;
    bool isLast = true;            // false: another RESTORE DB must follow
    std::string databaseVolume{};  // only this volume is restored; empty: all volumes
    std::string expansionPrefix{}; // begins the name of the volume that is added if the database is too small
    std::string deviceClass{};
    std::vector<std::string> volumes{}; // none: the history or the log names them
};
// The id is provisional when it comes from the history or the log: check() replaces it with the
// one in the volume's header.
struct Backup {
    IcBackupId id;
    std::string deviceClass;
    std::vector<std::string> volumes{};
};
// Filled by readLog() or choose(). The last backup decides the state that the database gets, its
// log and its size.
struct Plan {
    std::vector<Backup> backups; // in the order in which they are restored
    IcHeader newest{};           // the highest series numbers in the volume history
};
} // namespace

// ---- Choosing backups ----------------------------------------------------------------------------------------------

static bool isIn(const VolHistRow& entry, const Wanted& wanted)
{
    // Snapshots never mix with full and incremental backups, so a chain is built from one kind
    // only.
    if (wanted.isSnapshot) return entry.type == VolHistType::dbSnapshot;
    return entry.type == VolHistType::backupFull || entry.type == VolHistType::backupIncr;
}

// Snapshots count their series separately, hence two maxima. Entries that isIn() leaves out are
// counted too, because the numbers are needed for both kinds whatever is restored.
static void noteNumbers(const VolHistRow& entry, IcHeader& newest)
{
    const bool isSnapshot = entry.type == VolHistType::dbSnapshot;
    if (!isSnapshot && entry.type != VolHistType::backupFull && entry.type != VolHistType::backupIncr) return;
    std::uint32_t& series = isSnapshot ? newest.snapshotSeries : newest.series;
    series = std::max(series, entry.series);
}

// Adds a volume to the backups. False: a backup or a volume before it is missing.
static bool add(const VolHistRow& entry, std::vector<Backup>& backups)
{
    IcBackupId id{static_cast<std::uint32_t>(entry.time), entry.series, entry.number};
    for (const IcBackupType type : {IcBackupType::incremental, IcBackupType::snapshot})
        if (entry.type == icVolHistTypeOf(type)) id.type = type;
    // Another id begins a new backup, which must have the next number. After number 2 only number
    // 3 is accepted; a second, different backup with number 2 is refused as well.
    if (backups.empty() || !(backups.back().id == id)) {
        if (!backups.empty() && entry.number != backups.back().id.number + 1) return false;
        backups.push_back({id, entry.deviceClass});
    }
    backups.back().volumes.push_back(entry.volume);
    // Volumes must arrive in order, counted from 1. If volume 2 is missing, volume 3 becomes the
    // second in the list, 3 is not 2, and the backup is incomplete.
    return entry.sequence == backups.back().volumes.size();
}

// Finds the newest backup up to the date; null: there is none. The backups are sorted by number, not always by time:
// the clock goes back at the end of daylight saving time.
static const VolHistRow* findLast(const std::vector<VolHistRow>& known, const Date& until)
{
    static constexpr std::uint64_t hour = 3600;
    if (until.isForever()) return known.empty() ? nullptr : &known.back();
    // A later entry wins even if its time is up to an hour earlier. With number 3 made at 2:50 and
    // number 4 at 2:10 after the clock went back, 2:10 plus an hour is past 2:50, so number 4 is
    // taken.
    const VolHistRow* last = nullptr;
    for (const VolHistRow& entry : known)
        if (timeToDate(entry.time) <= until && (!last || entry.time + hour >= last->time)) last = &entry;
    return last;
}

// Chooses the newest backup up to the date, with all that it builds on. `newer`: further backups that were found.
static bool choose(std::vector<VolHistRow> entries, const std::vector<VolHistRow>& newer, const Wanted& wanted,
                   Plan& plan)
{
    const Date until = wanted.until;
    std::vector<VolHistRow> known;
    // restore() calls this again after it has left out a damaged backup, so the backups of the
    // last attempt must go. The highest numbers in plan.newest stay.
    plan.backups.clear();
    entries.insert(entries.end(), newer.begin(), newer.end());
    for (const VolHistRow& entry : entries) {
        noteNumbers(entry, plan.newest);
        if (isIn(entry, wanted)) known.push_back(entry);
    }
    // Both findLast() and add() depend on this order: one takes later entries as newer, the other
    // accepts numbers and volumes only in sequence.
    icSortBackups(known);
    const VolHistRow* const last = findLast(known, until);
    if (!last) {
        // A date without limit cannot be shown sensibly, so the message names the present time
        // instead.
        const Date shown = until.isForever() ? localDate() : until;
        outMsgf(IC_RESTORE_TODATE_NO_VOLS_FOUND, fmtDateStr(shown), fmtTimeStr(shown));
        return false;
    }
    for (const VolHistRow& entry : known) {
        // Only the series of the chosen backup counts, up to its number. If that is number 3 of
        // series 12, numbers 0 to 3 of series 12 are taken and all of series 11 is skipped.
        if (entry.series != last->series || entry.number > last->number) continue;
        const bool isFirst = plan.backups.empty() && wanted.volumes.empty(); // with VOLUMENAMES any backup can be first
        // Without VOLUMENAMES the chain must begin with number 0. With it, an incremental backup
        // can stand alone here, and isNext() checks later that it follows what was restored
        // before.
        if ((!isFirst || entry.number == 0) && add(entry, plan.backups)) continue;
        const Date shown = timeToDate(last->time);
        outMsgf(IC_RESTORE_TODATE_INCOMPLETE_VOL_LIST, fmtDateStr(shown), fmtTimeStr(shown));
        return false;
    }
    // The date excluded something newer. This is only told, and does not stop the restore.
    if (last != &known.back()) {
        const Date left = timeToDate(known.back().time);
        outMsgf(IC_RESTORE_NEWER_LEFT_OUT, fmtDateStr(left), fmtTimeStr(left));
    }
    return true;
}

// Makes entries of the volume history from the headers of the volumes.
static bool readVolumes(const std::string& deviceClass, const std::vector<std::string>& names,
                        std::vector<VolHistRow>& entries)
{
    // The class must be known already, because the pointer is used at once. restore() makes sure
    // of it with findDevClass(), and readFolders() passes a class that was found.
    const DevClassPointer devClass = pvrFindDevClass(deviceClass);
    const PvrTypeRow* const type = pvrTypeOf(*devClass);
    for (const std::string& name : names) {
        VolHistRow entry;
        entry.deviceClass = deviceClass;
        entry.volume = type->fullName(*devClass, name);
        std::vector<std::byte> header;
        IcBackupId id;
        // When a volume fails, the entries of the volumes before it stay in the list. findNewer()
        // relies on this to go on with the next file.
        if (asReadSdHeader(devClass, entry.volume, entry.sequence, header) != ssOk) return false;
        if (!icGetVolumeHeader(header, id)) {
            outMsgf(SS_IMPORT_VOL_INVALID, entry.volume);
            return false;
        }
        entry.time = id.date;
        entry.type = icVolHistTypeOf(id.type);
        entry.series = id.series;
        entry.number = id.number;
        entries.push_back(entry);
    }
    return true;
}

// Needs a plan with at least one backup. For a plan from the log the date is known only after
// check() has read the header.
static Date stateOf(const Plan& plan) { return timeToDate(plan.backups.back().id.date); }

static void tell(const Plan& plan)
{
    for (const Backup& backup : plan.backups) {
        const auto series = static_cast<int>(backup.id.series);
        // A backup without a date comes from the log, which gives no series either, so only its
        // device class is shown.
        if (!backup.id.date)
            outMsgf(IC_PREVIEW_BACKUP_DEVCLASS, backup.deviceClass);
        else if (backup.id.type == IcBackupType::snapshot)
            outMsgf(IC_PREVIEW_DBS_SERIES_DEVCLASS, series, backup.deviceClass);
        else
            outMsgf(IC_PREVIEW_BACKUP_SERIES_DEVCLASS, series, backup.id.number, backup.deviceClass);
        int position = 0;
        for (const std::string& volume : backup.volumes) outMsgf(IC_PREVIEW_BACKUP_VOLUME_NAME, ++position, volume);
    }
}

// ---- Reading backups -----------------------------------------------------------------------------------------------

// Whether `told`, from the volume history or the log, is the same backup as `own`. Dates in the history are in local
// time, perhaps of another time zone, and the log has no dates.
static bool isSame(const IcBackupId& told, const IcBackupId& own)
{
    // Number and type must match in any case. The series is compared only together with the date,
    // since a backup told by the log has neither.
    if (told.number != own.number || told.type != own.type) return false;
    return !told.date || (told.series == own.series && std::abs(std::int64_t{told.date} - own.date) <= widestZones);
}

namespace
{
// Reads the volumes of one backup as a single input. The header of the first volume must belong to
// the expected backup; its id is kept for check().
class FromVolumes final : public VolumeInput
{
public:
    explicit FromVolumes(const Backup& backup) : VolumeInput(backup.deviceClass, backup.volumes) {}
    bool open(const Backup& backup)
    {
        if (stream.open() != ssOk) return false;
        if (icGetVolumeHeader(stream.header(), id) && isSame(backup.id, id)) return true;
        outMsgf(SS_IMPORT_VOL_DIFF_EXPORT, backup.volumes[0]);
        return false;
    }
    IcBackupId id;
};

// The order of the members matters, as they are initialized in the order of their declaration:
// isOpen opens the input, and the backup then reads from it. Check isOpen before using the backup.
struct Reading {
    explicit Reading(const Backup& backup) : input(backup), isOpen(input.open(backup)), backup(input) {}
    FromVolumes input;
    const bool isOpen;
    IcRestore backup;
};
} // namespace

// Checks that the backups are complete and sound, and belong together.
static bool check(Plan& plan, IcContent& content, LogLsn& endLsn)
{
    for (Backup& one : plan.backups) {
        if (!findDevClass(one.deviceClass)) return false;
        Reading reading(one);
        IcRestore& backup = reading.backup;
        // Reads everything once without writing pages, so that a damaged or missing volume is
        // found while the old database is still whole. The same volumes are read a second time in
        // overwrite().
        if (!reading.isOpen || !backup.readContent() || !backup.readPages(false) ||
            !backup.readLog(IcRestore::Log::check))
            return false;
        // Each backup after the first must come from the same log and have the same number of
        // pages as the one before it.
        const bool follows = &one == &plan.backups.front() || (backup.content.logEpoch == content.logEpoch &&
                                                               backup.content.databasePages == content.databasePages);
        // The header knows what the log or the history may lack. isNext(), the messages and the
        // second opening of the volumes all use this id.
        one.id = reading.input.id;
        if (!follows || !(backup.content.id == one.id)) {
            outMsgf(IC_RESTORE_WRONG_LOG_EPOCH, one.id.series, one.id.number);
            return false;
        }
        // After the loop these are the values of the last backup, where the log has to continue.
        content = backup.content;
        endLsn = backup.endLsn;
    }
    return true;
}

// Serves the preview only. A backup that is not in an existing file is not opened, and a size that
// cannot be found is left untold without making the preview fail.
static void tellSize(const Backup& backup)
{
    if (!findDevClass(backup.deviceClass)) return;
    if (pvrFindDevClass(backup.deviceClass)->type != DeviceType::file || !fileExists(backup.volumes[0])) return;
    Reading reading(backup);
    if (reading.isOpen && reading.backup.readContent())
        outMsgf(IC_RESTORE_REQUIRED_CAPACITY, reading.backup.content.databasePages / lvmPagesPerMB);
}

// ---- The volumes ---------------------------------------------------------------------------------------------------

// Adds a volume with room for the pages, and one more megabyte, which each volume needs for itself.
static bool addVolume(const std::string& prefix, std::uint32_t pages)
{
    // The mask keeps 28 bits of the clock, which are exactly seven hexadecimal digits, so the name
    // always has the same length.
    const std::string name = strFormat("D%07X.DBV", static_cast<unsigned>(clockSeconds() & 0xFFFFFFF));
    ProcVolumeFormat status(psInInstance(prefix + name), pages / lvmPagesPerMB + 1);
    return procMakeVolume(status, nullptr, [&status] {
        const LvmRc rc = lvmAddVol(lvDb, status.path);
        rc ? outMsgf(START_VOLUME_REFUSED, status.path, rc) : outMsgf(ADM_DBVOL_DEFINED, status.path);
        return !rc;
    });
}

// Works in two steps: the volumes must first define enough pages, and then the database is
// extended over them. A database that is larger than the backup is not made smaller.
static bool makeRoom(const Wanted& wanted, std::uint32_t pages)
{
    outMsgf(IC_RESTORE_REQUIRED_CAPACITY, pages / lvmPagesPerMB);
    // If the backup needs 20,000 pages and the volumes define 15,000, the new volume gets room for
    // the other 5,000. Without a prefix for its name the restore ends here.
    if (const std::uint32_t defined = lvmGetDefinedPages(lvDb); defined < pages) {
        if (wanted.expansionPrefix.empty())
            outMsgf(IC_RESTORE_AVAILABLE_CAPACITY, defined / lvmPagesPerMB, pages / lvmPagesPerMB);
        if (wanted.expansionPrefix.empty() || !addVolume(wanted.expansionPrefix, pages - defined)) return false;
    }
    if (lvmGetAllocatedPages(lvDb) >= pages) return true;
    outMsgf(IC_RESTORE_EXTENDING_CAPACITY, pages / lvmPagesPerMB);
    // The size is given in partitions, not in pages, and the extension takes effect in a separate
    // call.
    LvmRc rc = lvmResize(lvDb, pages / lvmPartitionPages);
    if (!rc) rc = lvmCommitExtend(lvDb);
    if (rc) outDiagf(HERE, "Error %d extending the database to %u MB.", rc, pages / lvmPagesPerMB);
    return !rc;
}

// Whether the backup can be restored now. An incremental one must follow the backup restored last, or be the same.
static bool isNext(const Backup& backup, const IcContent& content)
{
    // A backup with number 0 builds on no other, so what was restored before does not matter.
    if (backup.id.number == 0) return true;
    const IcRestoredBackup last = icGetRestoredBackup();
    const auto shown = [](std::uint32_t number) { return static_cast<int>(number); };
    // If number 3 of series 12 was restored last, numbers 3 and 4 of series 12 pass and number 5
    // is refused. Allowing the same number lets a restore be repeated after it broke off.
    if (last.series != backup.id.series || (last.number + 1 != backup.id.number && last.number != backup.id.number))
        outMsgf(IC_RESTORE_OUT_OF_SEQUENCE, shown(backup.id.series), shown(backup.id.number), shown(last.series),
                shown(last.number));
    else if (last.logEpoch != content.logEpoch)
        outMsgf(IC_RESTORE_WRONG_LOG_EPOCH, shown(backup.id.series), shown(backup.id.number));
    else
        return true;
    return false;
}

namespace
{
// The default covers the whole database, and findVolume() leaves it so when DBVOL is not given.
struct Range {
    PageAddr first = 0, last = dbNullPage;
};
} // namespace

// When one volume is restored, there must be a good copy of each other volume with data.
static bool haveOthersGoodCopies(const std::string& path)
{
    // A volume without allocated pages has no data to miss. For the others one synchronized copy
    // is enough, and a volume with a copy at `path` passes because it is the one being restored.
    for (const LvmVolumeInfo& volume : lvmQueryVolumes(lvDb)) {
        if (!volume.allocatedPages ||
            std::any_of(volume.copies.begin(), volume.copies.end(), [&path](const LvmVolumeInfo::Copy& copy) {
                return copy.name == path || copy.state == LvmCopyState::synced;
            }))
            continue;
        outMsgf(LVM_VOLUME_NEEDED, volume.copies[0].name);
        return false;
    }
    return true;
}

// Finds the range of pages that includes the whole volume. Pages of other volumes in this range are restored, too.
static bool findVolume(const std::string& name, Range& range)
{
    if (name.empty()) return true;
    const std::string path = psInInstance(name);
    bool isFound = false;
    std::vector<std::string> names;
    // Numbers count from 1 until the first that does not exist. The names are cleared each time so
    // that those of one disk are not found again at the next.
    for (int number = 1; lvmDiskNamesFromNum(lvDb, number, names) == lvmOk; number++, names.clear()) {
        if (std::find(names.begin(), names.end(), path) == names.end()) continue;
        PageAddr first = 0;
        (void)lvmPageRangeForDisk(lvDb, number, first, range.last);
        // std::exchange() returns the old flag, so only the first match sets the beginning, while
        // range.last moves on with each match. Found as disks 2 and 5, the range goes from the
        // start of disk 2 to the end of disk 5.
        if (!std::exchange(isFound, true)) range.first = first;
    }
    if (isFound) return haveOthersGoodCopies(path);
    outMsgf(IC_RESTORE_RF_DBVOL_NOT_FOUND);
    return false;
}

// Copies the volume history files, and keeps the volumes that they name from being overwritten.
static bool keepHistoryFiles()
{
    // Taken once, so that the copies of all files get the same ending.
    const Date now = localDate();
    const std::string ending =
        strFormat(".%04d%02d%02d%02d%02d%02d", now.fullYear(), now.month, now.day, now.hour, now.minute, now.second);
    for (const std::string& name : options.volumeHistoryFiles.get()) {
        const std::string file = psInInstance(name);
        std::string content;
        if (!fileExists(file)) continue;
        int error = fileReadAll(file, content);
        if (!error) error = fileReplace(file + ending, content);
        // A history that cannot be copied stops the restore, at a point where no page has been
        // overwritten yet.
        if (error) {
            outMsgf(IC_RESTORE_HISTORY_NOT_KEPT, file, file + ending, fileErrorText(error));
            return false;
        }
        outMsgf(IC_RESTORE_HISTORY_KEPT, file, file + ending);
    }
    return keepVolumes(readHistory());
}

static bool isLogForLatest()
{
    const bool is = icIsRollForwardLog();
    if (!is) outMsgf(IC_RESTORE_RF_LOGMODE_CONFLICT);
    return is;
}

// False: the log or DBVOL forbids a restore to the latest state.
static bool canRestoreLatest(const Wanted& wanted)
{
    Range range;
    // Volumes that cannot be started forbid nothing here: the lost database may be the very reason
    // for the restore. Only a log in the wrong mode or an unsuitable DBVOL makes this false.
    const bool can = startVolumesToRead() || (isLogForLatest() && findVolume(wanted.databaseVolume, range));
    // Halted in every case, because readLog() and prepare() start the volumes again in their own
    // way.
    haltVolumes();
    return can;
}

// Opens the log, and checks that it continues where the backup ends.
static bool openLog(const IcContent& content, LogLsn endLsn)
{
    if (!isLogForLatest() || startLog({})) return false;
    // The log must be the one that the backup names, and must still contain the end of the backup.
    // If it reaches from 500 to 900, an end at 700 fits; at 400 the records after it are
    // truncated, and at 950 the log is too short.
    if (logGetInstallId() == content.logEpoch && logGetTruncLsn() <= endLsn && endLsn <= logGetHeadLsn()) return true;
    outMsgf(IC_RESTORE_RF_NO_HISTORY_AVAILABLE);
    return false;
}

namespace
{
// Reads the old log into a cache while the pages are written, so that logFormat() quickly finds the newest record.
class OldLogReader
{
public:
    // Hands over a single item, whose value the worker ignores, just to start the reading on
    // another thread.
    OldLogReader()
    {
        (void)line.next();
        line.give();
    }

private:
    // Declared before the line and so destroyed after it: the cache outlives the pipeline that
    // fills it.
    const LvmCached cached{lvLog};
    Pipeline<int> line{"LogReadAhead", 1, 1, [](int&) { logReadAhead(); }};
};
} // namespace

// The new log is formatted with the end of the backup as its position before it is started. The
// mode and the database's own data are written after that, with the log running.
static bool makeLog(const IcContent& content, LogLsn endLsn)
{
    if (logFormat(endLsn) || startLog({})) return false;
    icBeginRestoredLog(content.logMode);
    dbFormatRestored(content.installId, content.databasePages);
    return true;
}

// ---- The end -------------------------------------------------------------------------------------------------------

// Managed servers can have received versions of profiles that are newer than the backup, and take none that is older.
static TbRc renewProfiles(TmTxnDesc* txn)
{
    std::vector<Profile> all;
    TbRc rc = profiles.list(txn, all, ccLocalServer);
    for (Profile& profile : all) {
        // Gives each profile the version of a newly made one and updates this field alone. After
        // an error no further profile is updated, and the first error is returned.
        profile.version = Profile().version;
        if (!rc) rc = profiles.update(txn, profile, &Profile::version);
    }
    return rc;
}

static TbRc noteBackup(const Backup& backup)
{
    TmTxn txn(HERE);
    const DevClassPointer devClass = pvrFindDevClass(backup.deviceClass);
    const std::string location = devClass ? devClass->server : "";
    TbRc rc = icAddBackup(txn, backup.id, backup.deviceClass, backup.volumes, location);
    if (!rc) rc = keepNewerVolumes(txn);
    if (!rc) rc = imForgetFsDeletions(txn);
    if (!rc) rc = renewProfiles(txn);
    // The transaction is ended only if all steps succeeded. If ending it fails, the result is
    // tbNotAvailable instead of the zero in rc.
    return rc || txn.end() == tmOk ? rc : tbNotAvailable;
}

static bool endHistory(const Plan& plan)
{
    int rc = noteBackup(plan.backups.back());
    // Follows only when the backup has been entered. The numbers are the highest of the old
    // history, which the restored database, being older, may not know.
    if (!rc) rc = icEndRestore(plan.newest);
    if (rc)
        outDiagf(HERE, "The restored backup could not be entered in the volume history: result %d.", rc);
    else
        outMsgf(IC_RESTORE_FULL_BACKUP_REQUIRED);
    return !rc;
}

// ---- The whole restore ---------------------------------------------------------------------------------------------

static bool writePages(const Backup& one, IcRestore& backup, const Range& range)
{
    // The limits must be set before readPages() runs. The content is read first, as everywhere in
    // this file.
    backup.firstPage = range.first;
    backup.lastPage = range.last;
    outMsgf(IC_RESTORE_IN_PROGRESS, one.id.series, one.id.number);
    return backup.readContent() && backup.readPages(true);
}

// Collects what can still refuse the restore before dbBeginRestore(). The volumes must be started
// before the log, and both before the checks that query them.
static bool prepare(const Plan& plan, const IcContent& content, LogLsn endLsn, const Wanted& wanted, Range& range)
{
    const bool isLatest = wanted.isLatest;
    if (startVolumesToRestore(isLatest) || (isLatest && !openLog(content, endLsn))) return false;
    if (!isNext(plan.backups.front(), content) || !findVolume(wanted.databaseVolume, range)) return false;
    // The history files are kept only when the database ends in the state of a backup. A restore
    // to the latest state and one that another RESTORE DB must follow leave them alone.
    return makeRoom(wanted, content.databasePages) && (isLatest || !wanted.isLast || keepHistoryFiles());
}

// Writes the pages of all backups in order, so that later ones replace what earlier ones wrote,
// and then brings the database to a consistent state with the log. If it returns false, the
// database is left unfinished.
static bool overwrite(const Plan& plan, const IcContent& content, LogLsn endLsn, const Wanted& wanted,
                      const Range& range)
{
    const bool isLatest = wanted.isLatest;
    LvmBulkWrite writing(lvDb);
    std::optional<OldLogReader> log;
    // Only a restore that makes a new log with makeLog() needs the old one read ahead. The object
    // lives until this method returns, so its cache is still there when logFormat() runs.
    if (wanted.isLast && !isLatest) log.emplace();
    for (std::size_t i = 0; i + 1 < plan.backups.size(); i++) {
        Reading reading(plan.backups[i]);
        if (!reading.isOpen || !writePages(plan.backups[i], reading.backup, range)) return false;
    }
    const Backup& newest = plan.backups.back();
    // Unlike the others, the last backup stays open after its pages, because bringForward() reads
    // its log from the same input.
    Reading last(newest);
    // The bulk write has to end before anything else works on the pages; its result counts like
    // that of the pages themselves.
    if (!last.isOpen || !writePages(newest, last.backup, range) || !writing.end()) return false;
    // Notes what isNext() will compare with at the next RESTORE DB. No log is applied and
    // dbEndRestore() is not reached, so the database stays in the middle of the restore.
    if (!wanted.isLast) {
        icNoteRestoredBackup({content.logEpoch, newest.id.series, newest.id.number});
        return true;
    }
    (void)POINT("restore.pages");
    // For the latest state the log is kept, and maps are formatted for pages beyond the backup.
    // With 10,000 pages in the backup and no DBVOL, that begins at page 10,000, since pages count
    // from 0; a volume that begins at page 20,000 moves it there.
    if (isLatest ? !dbFormatMaps(std::max(range.first, content.databasePages), range.last) : !makeLog(content, endLsn))
        return false;
    // Runs inside openDatabase(). The log in the backup comes first; for the latest state the
    // server's own log then continues from endLsn. The other way round, its records would meet
    // pages that are not yet consistent.
    const auto bringForward = [&] {
        if (!last.backup.readLog(isLatest ? IcRestore::Log::repeat : IcRestore::Log::complete)) return false;
        if (isLatest) icOnlineMediaRedo(endLsn);
        (void)POINT("restore.log");
        return true;
    };
    // The history can be written only in an open database with transactions. A restore to the
    // latest state skips it, and dbEndRestore() comes last, so that a failure in any step leaves
    // the restore marked as begun.
    if (startTransactions({}) || openDatabase(bringForward) || (!isLatest && !endHistory(plan))) return false;
    dbEndRestore();
    return true;
}

static bool restoreTo(const Plan& plan, const IcContent& content, LogLsn endLsn, const Wanted& wanted)
{
    Range range;
    // A failure up to here gives no message about an unfinished restore, because no page has been
    // overwritten.
    if (!prepare(plan, content, endLsn, wanted, range) || !dbBeginRestore()) return false;
    if (overwrite(plan, content, endLsn, wanted, range)) return true;
    outMsgf(DB_RESTORE_UNFINISHED);
    return false;
}

static void tellStart(const Wanted& wanted, const Date& state)
{
    if (wanted.isLatest)
        outMsgf(IC_RESTORE_ROLLFORWARD_START);
    else if (wanted.isLast)
        outMsgf(IC_RESTORE_TODATE_START, fmtDateStr(state), fmtTimeStr(state));
    else
        outMsgf(IC_RESTORE_SINGLE_NOCOMMIT_START);
}

static void tellEnd(const Wanted& wanted, const Date& state)
{
    if (wanted.isLatest)
        outMsgf(IC_RESTORE_ROLLFORWARD_END);
    else if (wanted.isLast)
        outMsgf(IC_RESTORE_TODATE_END, fmtDateStr(state), fmtTimeStr(state));
    else
        outMsgf(IC_RESTORE_SINGLE_NOCOMMIT_END);
    // Tells the state reached when it is not exactly the one asked for. With VOLUMENAMES no date
    // was given, so there is nothing to compare.
    if (!wanted.isLatest && wanted.volumes.empty() && !(state == wanted.until))
        outMsgf(IC_RESTORE_DATE_MISMATCH, fmtDateStr(state), fmtTimeStr(state));
}

// Takes the newest series of backups from the log. The history file may be older, or that of another server.
static bool readLog(Plan& plan)
{
    std::vector<IcLoggedBackup> backups;
    const bool isOpen = startVolumesToRead() == 0 && icIsRollForwardLog() && logInitToRead() == 0;
    // Each step needs the one before it, and the first failure skips the rest. restore() then
    // turns to the history files.
    const bool isListed = isOpen && icReadLoggedBackups(icGetLoggedBackups(), backups);
    // The engine was started only for reading, and must be halted before prepare() starts the
    // volumes for the restore.
    haltEngine();
    if (!isListed) return false;
    for (const IcLoggedBackup& backup : backups) {
        IcBackupId id;
        // The log lists the backups of one series in order, so the position serves as the number:
        // the first is the full backup 0, the next ones are incremental 1, 2 and so on.
        id.number = static_cast<std::uint32_t>(plan.backups.size());
        id.type = id.number ? IcBackupType::incremental : IcBackupType::full;
        plan.backups.push_back({id, backup.deviceClass, backup.volumes});
    }
    return true;
}

// Pairs compare the series first and then the number: number 5 of series 12 comes before number 0
// of series 13.
static auto placeOf(const VolHistRow& entry) { return std::pair(entry.series, entry.number); }

// What the backup with this first volume tells of its server; `otherwise` if it cannot be read.
static IcContent contentOf(const VolHistRow& first, const IcContent& otherwise = {})
{
    std::vector<Backup> backup;
    // add() also makes sure that this is the first volume of its backup; a later one has another
    // sequence number and gives `otherwise`.
    if (!fileExists(first.volume) || !findDevClass(first.deviceClass) || !add(first, backup)) return otherwise;
    Reading reading(backup[0]);
    return reading.isOpen && reading.backup.readContent() ? reading.backup.content : otherwise;
}

// Chooses the backups that belong to the recovery log of the last one. Another log is this server's since a restore, or
// that of a second server, on which its database was restored: then the newest backup is only named.
static std::vector<VolHistRow> chooseOwn(const std::vector<VolHistRow>& found, const VolHistRow& last)
{
    const IcContent own = contentOf(last);
    IcContent maker;
    std::map<std::uint32_t, std::vector<VolHistRow>> logs;
    for (const VolHistRow& entry : found) {
        // Only a first volume is read; the volumes after it belong to the same backup and use the
        // same result. A backup that cannot be read counts as this server's own, so that check()
        // later reports it and it can be left out.
        if (entry.sequence == 1) maker = contentOf(entry, own);
        // If the own installation is unknown, nothing can be excluded by it. Otherwise backups of
        // other servers are dropped without a message.
        if (!own.installId || maker.installId == own.installId) logs[maker.logEpoch].push_back(entry);
    }
    // Nothing is known of the last backup's log, but all that was found comes from a single one,
    // so there is no doubt which to take.
    if (!own.logEpoch && logs.size() == 1) return logs.begin()->second;
    // The lookup creates an empty list if this log has no newer backups. The loop below therefore
    // skips empty lists.
    const std::vector<VolHistRow> newer = logs[own.logEpoch];
    for (const auto& [log, others] : logs) {
        // Another log matters only if its newest backup is later than the newest one chosen. The
        // own log drops out here as well, since its times are equal.
        if (others.empty() || (!newer.empty() && others.back().time <= newer.back().time)) continue;
        const Date date = timeToDate(others.back().time);
        std::string volumes;
        for (const VolHistRow& one : others)
            if (one.series == others.back().series) volumes += (volumes.empty() ? "" : ",") + one.volume;
        outMsgf(IC_RESTORE_UNSURE_LEFT_OUT, fmtDateStr(date), fmtTimeStr(date), others.back().deviceClass, volumes);
    }
    return newer;
}

static void readFolders(const DevClass& devClass, std::string_view ending, std::vector<VolHistRow>& found)
{
    for (const std::string& directory : devClass.directories) {
        // A folder that cannot be listed leaves the list empty and is passed over. A file that is
        // no valid backup volume does not stop the search either.
        std::vector<std::string> names;
        (void)folderList(directory, names);
        for (const std::string& name : names)
            if (const std::string path = directory + "/" + name; name.ends_with(ending) && !pvrIsBegun(path))
                (void)readVolumes(devClass.name, {path}, found);
    }
}

// Finds this server's backups that are newer than the history, in the folders of all classes that had any.
static std::vector<VolHistRow> findNewer(const Wanted& wanted, const std::vector<VolHistRow>& history)
{
    std::vector<VolHistRow> found;
    VolHistRow last;
    std::set<std::string> classes{wanted.deviceClass};
    for (const VolHistRow& entry : history) {
        if (!isIn(entry, wanted)) continue;
        classes.insert(entry.deviceClass);
        // Finds the highest series and number in the history by first volumes. Of equal ones the
        // later entry is taken.
        if (entry.sequence == 1 && placeOf(last) <= placeOf(entry)) last = entry;
    }
    for (const std::string& name : classes) {
        if (!pvrFindDevClass(name)) (void)ssReadDevConfig(name, false); // a file written by hand may lack it
        if (const DevClassPointer one = pvrFindDevClass(name))
            readFolders(*one, wanted.isSnapshot ? ".DBS" : ".DBB", found);
    }
    // Drops what the history already covers and what is later than the date. If the history ends
    // with number 2 of series 12, numbers 3 and up and all of series 13 remain.
    std::erase_if(found, [&](const VolHistRow& entry) {
        return placeOf(entry) <= placeOf(last) || timeToDate(entry.time) > wanted.until;
    });
    icSortBackups(found);
    // Two classes can share a folder, so that the same volume is found twice. add() would refuse
    // the second as out of sequence. std::unique() removes only neighbours, which is why the list
    // is sorted first.
    const auto areCopies = [](const VolHistRow& a, const VolHistRow& b) {
        return a.time == b.time && placeOf(a) == placeOf(b) && a.sequence == b.sequence;
    };
    found.erase(std::unique(found.begin(), found.end(), areCopies), found.end());
    return chooseOwn(found, last);
}

static bool findBackups(Wanted& wanted, std::vector<VolHistRow>& entries)
{
    if (wanted.volumes.empty()) return icReadHistoryFiles(entries);
    const bool areRead = readVolumes(wanted.deviceClass, wanted.volumes, entries);
    // The volumes themselves decide whether a snapshot is restored, and replace what SOURCE said.
    // There is at least one entry, because the list of names is not empty.
    if (areRead) wanted.isSnapshot = entries.back().type == VolHistType::dbSnapshot;
    return areRead;
}

// Leaves out the newest backup, of which a part is damaged or missing. False: there is none.
static bool leaveOutNewest(std::vector<VolHistRow>& newer)
{
    if (newer.empty()) return false;
    const auto newest = placeOf(newer.back());
    // Removes every volume of that backup, not only the damaged one, since a backup is of use only
    // as a whole.
    std::erase_if(newer, [&newest](const VolHistRow& entry) { return placeOf(entry) == newest; });
    return true;
}

// Finds the backups, checks them, and only then overwrites the database. Returns the exit code: 0
// also for a preview, 1 for any failure.
static int restore(Wanted& wanted)
{
    std::vector<VolHistRow> entries, newer;
    Plan plan;
    IcContent content;
    LogLsn endLsn = 0;
    // Asked early, so that a restore that the log or DBVOL rules out fails before any backup is
    // read. A preview goes on without this check.
    if (wanted.isLatest && !wanted.isPreview && !canRestoreLatest(wanted)) return 1;
    if (!wanted.deviceClass.empty() && !findDevClass(wanted.deviceClass)) return 1;
    // For the latest state the log is the better source. If it names no backups, the history files
    // are used.
    const bool areInLog = wanted.isLatest && readLog(plan);
    if (!areInLog && !findBackups(wanted, entries)) return 1;
    if (!wanted.deviceClass.empty() && wanted.volumes.empty()) newer = findNewer(wanted, entries);
    // The history is counted even if the backups come from the log or from VOLUMENAMES, because
    // choose() then sees no history or is not called.
    for (const VolHistRow& entry : readHistory()) noteNumbers(entry, plan.newest);
    // Tries again with an older backup as long as the newest one comes from the folders. Each
    // round removes one from `newer`, so the loop ends; with none left, the restore fails.
    for (bool isSound = false; !isSound;) {
        if (areInLog || choose(entries, newer, wanted, plan)) {
            tell(plan);
            if (wanted.isPreview) {
                tellSize(plan.backups.back());
                return 0;
            }
            tellStart(wanted, stateOf(plan));
            // Fills content and endLsn from the last backup, which restoreTo() needs, and corrects
            // the ids in the plan.
            isSound = check(plan, content, endLsn);
        }
        if (!isSound && !leaveOutNewest(newer)) return 1; // never what the history names
    }
    const bool isRestored = restoreTo(plan, content, endLsn, wanted);
    haltEngine();
    if (!isRestored) return 1;
    tellEnd(wanted, stateOf(plan));
    return 0;
}

// Refuses operands that do not fit each other. `other` is null: the operand `one` is missing.
static AdmRc refuse(const AdmCmdDesc& cmd, const char* one, const char* other)
{
    if (!other)
        outMsgf(ADM_PARAMETER_MISSING, cmd.name, one);
    else
        outMsgf(ADM_PARAMETER_CONFLICT, cmd.name, one, other);
    return RC_SYNTAX;
}

static AdmRc checkOperands(const AdmCmdDesc& cmd, const Wanted& wanted, bool hasDate, bool hasTime, bool hasCommit)
{
    // Each pointer is the name of a given operand or null, so that the pairs below can be tested
    // alike and the messages can name what was typed. TOTIME stands in for the date only if TODATE
    // is missing.
    const char* const date = hasDate ? "TODATE" : hasTime ? "TOTIME" : nullptr;
    const char* const named = !wanted.volumes.empty() ? "VOLUMENAMES" : hasCommit ? "COMMIT" : nullptr;
    const char* const devClass = wanted.deviceClass.empty() ? nullptr : "DEVCLASS";
    const char* const single = wanted.databaseVolume.empty() ? nullptr : "DBVOL";
    const char* const expansion = wanted.expansionPrefix.empty() ? nullptr : "EXPANSIONPREFIX";
    // Conflicts are refused before missing operands. DBVOL with COMMIT is thus reported as a
    // conflict, not as a missing DEVCLASS.
    const std::pair<const char*, const char*> conflicts[] = {
        {date, named}, {single, date}, {single, devClass}, {single, named}, {single, expansion}};
    for (const auto& [one, other] : conflicts)
        if (one && other) return refuse(cmd, one, other);
    if (named && !devClass) return refuse(cmd, "DEVCLASS", nullptr);
    // COMMIT has a meaning only with named volumes, and a device class without a date would not
    // say which backup to take.
    if ((named || (devClass && !date)) && wanted.volumes.empty()) return refuse(cmd, "VOLUMENAMES", nullptr);
    // A time alone names no day, and a snapshot cannot be restored to the latest state, so both
    // need TODATE unless volumes are named.
    if (!named && (hasTime || wanted.isSnapshot) && !hasDate) return refuse(cmd, "TODATE", nullptr);
    return RC_OK;
}

static AdmRc readOperands(const StartRequest& request, Wanted& wanted)
{
    AdmCmdDesc cmd;
    cmd.name = "RESTORE DB";
    if (const AdmRc rc = readModeCommand(request, cmd, 2)) return rc;
    // The default for operands that are not given: TODATE without TOTIME means the whole day, up
    // to 23:59:59.
    Date until = localDate();
    until.hour = 23;
    until.minute = until.second = 59;
    const Date endOfToday = until;
    bool hasDate = false, hasTime = false, hasCommit = false, commits = false;
    const AdmValue aSource = aWord<bool>(wanted.isSnapshot, {{"DBBACKUP", 3, false}, {"DBSNAPSHOT", 3, true}});
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"TODATE", noting(hasDate, aDate(until))},
                                      {"TOTIME", noting(hasTime, aTime(until))},
                                      {"DEVCLASS", aName(wanted.deviceClass)},
                                      {"VOLUMENAMES", admVolumeList(wanted.volumes)},
                                      {"COMMIT", noting(hasCommit, aYesNo(commits))},
                                      {"DBVOL", aText(wanted.databaseVolume, 1024)},
                                      {"EXPANSIONPREFIX", aText(wanted.expansionPrefix, 250)},
                                      {"SOURCE", aSource},
                                      {"PREVIEW", aYesNo(wanted.isPreview)}}))
        return rc;
    if (const AdmRc rc = admReadVolumeList(cmd, wanted.volumes)) return rc;
    if (const AdmRc rc = checkOperands(cmd, wanted, hasDate, hasTime, hasCommit)) return rc;
    if (until != endOfToday) wanted.until = until; // today means no limit: another time zone can have a later date
    // A given TODATE counts even if it is today. The restore then ends at the newest backup and
    // does not continue with the log.
    wanted.isLatest = !hasDate && wanted.volumes.empty();
    // Volumes named without COMMIT, or with COMMIT=NO, leave the database open for a further
    // incremental backup.
    wanted.isLast = wanted.volumes.empty() || commits;
    return RC_OK;
}

int runRestoreDb(StartRequest& request)
{
    Wanted wanted;
    // Wrong operands give exit code 2 before anything in the instance is touched; failures of the
    // restore itself give 1.
    if (readOperands(request, wanted) != RC_OK) return 2;
    return workInInstance(request, [&wanted] { return restore(wanted); });
}

// ---- DISPLAY DBBACKUPVOLUMES ---------------------------------------------------------------------------------------

int runDisplay(StartRequest& request)
{
    AdmCmdDesc cmd;
    cmd.name = "DISPLAY DBBACKUPVOLUMES";
    if (readModeCommand(request, cmd, 3) != RC_OK) return 2;
    // The exit codes follow the same pattern as for RESTORE DB: 2 for wrong operands, 1 if the
    // display fails.
    return workInInstance(request, [&cmd] { return admDisplayBackupVolumes(cmd, findDevClass) != RC_OK ? 1 : 0; });
}
