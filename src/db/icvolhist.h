// The table of the volume history: which sequential volumes hold database backups, exports, backup sets and the like,
// and which ones entered or left a storage pool.
#pragma once

#include "db/table.h"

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
    std::uint32_t time = 0; // seconds since 1970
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

[[nodiscard]] int icCreateVolHistTable(tmTxnDesc* txn);              // 0, or -1 after a message
[[nodiscard]] int icInsertVolHist(tmTxnDesc* txn, VolHistRow entry); // as TbRc; an equal key gets the next `unique`

// Gives back the volumes of a backup set, by the date of its entries and the number of its object: 0; 1: no room in the
// database, 2: in the log; 19: the device class, which it names, does not exist; 26: the set has none.
[[nodiscard]] int icDelObjectSetVols(tmTxnDesc* txn, Date date, std::uint64_t object, std::string& deviceClass);
