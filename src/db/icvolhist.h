// The table of the volume history: which sequential volumes hold database backups, exports, backup sets and the like,
// and which ones entered or left a storage pool.
#pragma once

#include <map>
#include <span>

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
    std::uint64_t time = 0; // seconds since 1970; of 32 bits those from 2038 on would stand before all others
    VolHistType type = VolHistType::dbDump;
    std::uint32_t series = 0, number = 0; // of a database backup; of a backup set the halves of its object's number
    std::uint32_t stream = 0;             // from 1
    std::uint32_t sequence = 0;           // of the volume, from 1
    std::uint16_t unique = 0;             // tells entries apart that are equal up to here

    std::string volume, deviceClass;
    std::optional<std::string> command, location;
    std::optional<Date> mediaDate; // when the state for the disaster recovery changed last
    std::uint16_t mediaState = 0;
};
extern const Table<VolHistRow> volumeHistory;
const char* icVolHistTypeName(VolHistType type); // "BACKUPFULL"
bool icHoldsData(VolHistType type);              // that must not be overwritten; of REMOTE: another server's
VolHistType icVolHistTypeOf(IcBackupType type);

[[nodiscard]] int icCreateVolHistTable(tmTxnDesc* txn);              // 0, or -1 after a message
[[nodiscard]] int icInsertVolHist(tmTxnDesc* txn, VolHistRow entry); // as TbRc; an equal key gets the next `unique`

// Whoever takes entries away, or adds those of a database backup, has this until his transaction ends; as LockRc.
// Whoever counts on an entry that is gone has it shared while he reads. It comes behind the names of volumes and before
// the libraries, so that nobody waits for it who keeps others from their mounts.
[[nodiscard]] int icLockVolHist(tmTxnDesc* txn, LockMode mode = LockMode::exclusive);
void icUnlockVolHist(tmTxnDesc* txn); // after reading
[[nodiscard]] int icAddBackup(tmTxnDesc* txn, const IcBackupId& id, const std::string& deviceClass,
                              const std::vector<std::string>& volumes, const std::string& location = {}); // as TbRc
void icNoteLastBackup(std::uint32_t time);
// Whether something is on the volume that must not be overwritten. As TbRc; after a failure it counts as used. Without
// a transaction, in a start mode, the file of the history tells, if there is one, also of volumes of pools.
[[nodiscard]] int icIsVolumeUsed(tmTxnDesc* txn, const std::string& volume, bool& isUsed);

bool icIsDatabaseBackup(VolHistType type); // a snapshot, too
bool icIsRecoveryPlan(VolHistType type);

// Database backups in the order in which they were made. Their numbers tell it: the clock may have been wrong.
// Snapshots have numbers of their own, and come behind the others.
void icSortBackups(std::vector<VolHistRow>& entries);
[[nodiscard]] int icReadBackups(tmTxnDesc* txn, std::vector<VolHistRow>& backups); // as TbRc

// The newest backups and plans stay with all that came after them, so that there is always one to restore.
class IcNewestBackups
{
public:
    void add(const VolHistRow& entry); // of all entries, in the order of their keys
    // Forced: of database backups nothing stays. Of the plans the newest one goes only when somebody wants it.
    bool hold(const VolHistRow& entry, bool isForced = false, bool deletesLatestPlan = false) const;

private:
    std::map<VolHistType, VolHistRow> newest;
};

// ---- Files ---------------------------------------------------------------------------------------------------------
//
// The option VOLUMEHISTORY names text files with all of it, for the day when the database is lost.

void icNoteHistoryChange(tmTxnDesc* txn); // whoever changes entries himself: the files follow soon after his end
[[nodiscard]] int icMakeHistory(tmTxnDesc* txn, std::string& text);             // what it holds; as TbRc
[[nodiscard]] bool icWriteHistoryFile(tmTxnDesc* txn, const std::string& file); // false after a message
[[nodiscard]] bool icWriteHistoryFiles(tmTxnDesc* txn);                         // all of the option
std::string icHistoryLine(const VolHistRow& entry);                             // as these files have it
// False after a message. Of the option the first file that is whole.
[[nodiscard]] bool icReadHistoryFile(const std::string& file, std::vector<VolHistRow>& entries);
[[nodiscard]] bool icReadHistoryFiles(std::vector<VolHistRow>& entries);
// The volumes that must not be overwritten, as such a file tells, also those of pools: an entry of each, by its name.
std::map<std::string, VolHistRow> icUsedVolumes(const std::vector<VolHistRow>& entries);
void icStartHistoryFiles(); // with the database, and ended before it
void icEndHistoryFiles();

// ---- Backup sets ---------------------------------------------------------------------------------------------------

// Gives back the volumes of a backup set, by the time of its entries and the number of its object: 0; 1: no room in the
// database, 2: in the log; 19: the device class, which it names, does not exist; 26: the set has none.
[[nodiscard]] int icDelObjectSetVols(tmTxnDesc* txn, std::uint32_t time, std::uint64_t object,
                                     std::string& deviceClass);
