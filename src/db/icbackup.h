// A backup of the database, while everybody goes on working. Its pages come from the volumes one after the other, so
// each is of another moment; the log records behind them bring all of them to the same one, the backup's end.
//
//     IcBackup backup(IcBackupType::full, progress);
//     if (IcRc rc = backup.begin()) return rc;
//     ... output begins with icPutVolumeHeader(backup.id()) ...
//     if (IcRc rc = backup.write(output)) return rc;
//     ... everything is on the output's volumes ...
//     return backup.commit(className, volumes);
//
// One that does not get that far changes nothing.
#pragma once

#include <atomic>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "db/icstream.h"

struct IcProgress {
    std::atomic<std::uint32_t> done{0}, total{0}; // pages
};

// For the thread of a backup: what it changes in the database beside it must not wait until the log has room, since it
// is the backup that makes that.
class IcLogRelief
{
public:
    IcLogRelief();
    ~IcLogRelief();
    IcLogRelief(const IcLogRelief&) = delete;
    IcLogRelief& operator=(const IcLogRelief&) = delete;
    static bool isMine(); // on the calling thread
};

class IcPace;

class IcBackup
{
public:
    IcBackup(IcBackupType type, IcProgress& progress) : type(type), progress(progress) {}
    ~IcBackup(); // on the thread that has written it
    IcBackup(const IcBackup&) = delete;
    IcBackup& operator=(const IcBackup&) = delete;

    // icBusy; icFullRequired; icRecordsMoved: a running transaction must end first.
    [[nodiscard]] IcRc begin();
    const IcBackupId& id() const { return itsId; }
    [[nodiscard]] IcRc write(IcOutput& output); // icOutputFailed, icNoLogSpace
    [[nodiscard]] IcRc commit(const std::string& deviceClass, const std::vector<std::string>& volumes,
                              const std::string& location = {}); // location: of volumes that are elsewhere

private:
    [[nodiscard]] IcRc chooseGroup(std::uint32_t group);
    [[nodiscard]] IcRc choosePages();
    [[nodiscard]] IcRc copyPages(IcRecordWriter& writer, IcPace& pace);
    void findEnd();
    [[nodiscard]] IcRc copyRedo(IcRecordWriter& writer, IcPace& pace);
    [[nodiscard]] IcRc copyUndo(IcRecordWriter& writer);
    [[nodiscard]] IcRc write(IcRecordWriter& writer);
    logLsn addToLog(const IcLoggedBackup& backup);

    const IcBackupType type;
    IcProgress& progress;
    IcBackupId itsId;
    IcHeader header{};
    bool hasBegun = false;
    std::optional<tmTxn> txn;
    dbTxnDesc* participant = nullptr;
    std::vector<std::array<std::byte, 128>> chosen; // by group: a bit for each page, as in its map
    logLsn redoLsn = 0, endLsn = 0;
    std::map<Tsn, logLsn> openTxns; // at the end, with the last record of each
};
