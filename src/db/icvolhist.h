// The table of the volume history: sequential volumes with database backups, exports, backup sets and the like, and
// volumes that have entered or left a storage pool.
#pragma once

#include <map>

#include "db/table.h"

struct IcBackupId;
enum class IcBackupType : std::uint32_t;

enum class VolHistType : std::uint16_t { // fixed: stored
    dbDump = 0,
    stgNew = 1,
    stgReuse = 2,
    stgDelete = 3,
    backupFull = 4,
    backupIncr = 5,
    exported = 6,
    dbSnapshot = 7,
    rpFile = 8,
    rpfSnapshot = 9,
    backupSet = 10,
    remote = 11
};

struct VolHistRow {
    // The key.
    std::uint64_t time = 0; // seconds since 1970
    VolHistType type = VolHistType::dbDump;
    std::uint32_t series = 0, number = 0; // of a database backup; for a backup set the halves of its object number
    std::uint32_t stream = 0;
    std::uint32_t sequence = 0; // number among volumes that were written together, from 1; 0 for other volumes
    std::uint16_t unique = 0;   // distinguishes entries whose other key columns are equal

    std::string volume, deviceClass;
    std::optional<std::string> command, location;
    std::optional<Date> mediaDate; // last change of the state for disaster recovery
    std::uint16_t mediaState = 0;
};
extern const Table<VolHistRow> volumeHistory;
const char* icVolHistTypeName(VolHistType type); // such as "BACKUPFULL"
bool icHoldsData(VolHistType type);              // the entry's volume has data that must not be overwritten
VolHistType icVolHistTypeOf(IcBackupType type);

[[nodiscard]] int icCreateVolHistTable(TmTxnDesc* txn);               // 0, or -1 after a message
[[nodiscard]] TbRc icInsertVolHist(TmTxnDesc* txn, VolHistRow entry); // raises `unique` until the key is new

// Locks the volume history until the transaction's end. Take the lock exclusively to change or remove entries or to add
// a database backup's entries, and shared to rely on existing entries.
[[nodiscard]] LockRc icLockVolHist(TmTxnDesc* txn, LockMode mode = LockMode::exclusive);
void icUnlockVolHist(TmTxnDesc* txn); // after shared use
[[nodiscard]] TbRc icAddBackup(TmTxnDesc* txn, const IcBackupId& id, const std::string& deviceClass,
                               const std::vector<std::string>& volumes, const std::string& location = {});
void icNoteLastBackup(std::uint32_t time);
// Whether a volume was written after the backup from which the database was restored. An entry with this name then
// tells which ids such volumes have: `series` to `number` - 1. `known`: the bits of the volume's id that are known.
inline constexpr const char* icNewerVolumes = "*"; // fixed: stored
bool icIsNewerVolume(std::uint32_t id = 0, std::uint32_t known = 0);
// Whether a volume has data that must not be overwritten. After a failure the volume counts as used.
[[nodiscard]] TbRc icIsVolumeUsed(TmTxnDesc* txn, const std::string& volume, bool& isUsed);
// The same by a volume history file, for start modes without the database. Without such a file no volume is used.
bool icIsUsedByFile(const std::string& volume);

bool icIsDatabaseBackup(VolHistType type); // also true for a snapshot
bool icIsRecoveryPlan(VolHistType type);

// Sorts backups by series and number. Snapshots come last.
void icSortBackups(std::vector<VolHistRow>& entries);
[[nodiscard]] TbRc icReadBackups(TmTxnDesc* txn, std::vector<VolHistRow>& backups);

// The newest backups and recovery plans, which must not be deleted.
class IcNewestBackups
{
public:
    void add(const VolHistRow& entry); // call it for all entries, in key order
    // Whether the entry must be kept. isForced: database backups need not be kept. deletesLatestPlan: the newest
    // recovery plan may be deleted.
    bool hold(const VolHistRow& entry, bool isForced = false, bool deletesLatestPlan = false) const;

private:
    std::map<VolHistType, VolHistRow> newest;
};

// ---- Files ---------------------------------------------------------------------------------------------------------
//
// The option VOLUMEHISTORY names text files with the whole volume history.

void icNoteHistoryChange(TmTxnDesc* txn); // call it after changing entries; the files are written after the transaction
[[nodiscard]] TbRc icMakeHistory(TmTxnDesc* txn, std::string& text);
[[nodiscard]] bool icWriteHistoryFile(TmTxnDesc* txn, const std::string& file); // false: an error, reported only once
[[nodiscard]] bool icWriteHistoryFiles(TmTxnDesc* txn);
std::string icHistoryLine(const VolHistRow& entry);
// Read a volume history file, or the first complete one that the option names. False after a message.
[[nodiscard]] bool icReadHistoryFile(const std::string& file, std::vector<VolHistRow>& entries);
[[nodiscard]] bool icReadHistoryFiles(std::vector<VolHistRow>& entries);
// Finds the volumes that hold data according to these entries, including storage pool volumes. Returns for each
// volume's name the entry that tells its use.
std::map<std::string, VolHistRow> icUsedVolumes(const std::vector<VolHistRow>& entries);
void icStartHistoryFiles(); // call it when tables can be read, and icEndHistoryFiles before the database ends
void icEndHistoryFiles();

// ---- Backup sets ---------------------------------------------------------------------------------------------------

// Releases the volumes of a backup set, identified by its entries' time and its object's number. Returns 0; 1: the
// database is full; 2: the log is full; 6: other failures; 19: no such class as `deviceClass`; 26: no volumes.
[[nodiscard]] int icDelObjectSetVols(TmTxnDesc* txn, std::uint32_t time, std::uint64_t object,
                                     std::string& deviceClass);
