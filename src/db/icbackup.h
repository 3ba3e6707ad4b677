// A backup of the database during normal operation. The log records that follow the pages bring all pages to one state.
//
//     IcBackup backup(IcBackupType::full, progress);
//     if (IcRc rc = backup.begin()) return rc;
//     ... output begins with icPutVolumeHeader(backup.id()) ...
//     if (IcRc rc = backup.write(output)) return rc;
//     ... everything is on the output's volumes ...
//     return backup.commit(className, volumes);
//
// A backup that is not committed changes nothing.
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

// While this object exists, new transactions of its thread do not wait for log space that only a backup frees.
class IcLogRelief
{
public:
    IcLogRelief();
    ~IcLogRelief();
    IcLogRelief(const IcLogRelief&) = delete;
    IcLogRelief& operator=(const IcLogRelief&) = delete;
    static bool isMine();
};

class IcPace;

class IcBackup
{
public:
    IcBackup(IcBackupType type, IcProgress& progress) : type(type), progress(progress) {}
    ~IcBackup(); // must run on the thread that wrote the backup
    IcBackup(const IcBackup&) = delete;
    IcBackup& operator=(const IcBackup&) = delete;

    [[nodiscard]] IcRc begin();
    const IcBackupId& id() const { return itsId; }
    [[nodiscard]] IcRc write(IcOutput& output);
    [[nodiscard]] IcRc commit(const std::string& deviceClass, const std::vector<std::string>& volumes,
                              const std::string& location = {}); // location: of volumes that are stored elsewhere

private:
    [[nodiscard]] IcRc chooseGroup(std::uint32_t group);
    [[nodiscard]] IcRc choosePages();
    [[nodiscard]] IcRc copyPages(IcRecordWriter& writer, IcPace& pace);
    void findEnd();
    [[nodiscard]] IcRc copyRedo(IcRecordWriter& writer, IcPace& pace);
    [[nodiscard]] IcRc copyUndo(IcRecordWriter& writer);
    [[nodiscard]] IcRc write(IcRecordWriter& writer);
    LogLsn addToLog(const IcLoggedBackup& backup);

    const IcBackupType type;
    IcProgress& progress;
    IcBackupId itsId;
    IcHeader header{};
    bool hasBegun = false;
    std::optional<TmTxn> txn;
    DbTxnDesc* participant = nullptr;
    std::vector<std::array<std::byte, 128>> chosen; // by group: one bit per page, as in the space map
    LogLsn redoLsn = 0, endLsn = 0;
    std::map<Tsn, LogLsn> openTxns; // transactions that are open at the end, with their last records
};
