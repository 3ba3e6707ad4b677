// Reads a database backup: first to check that it is complete and valid, then to write it to the volumes of a database.
//
//     IcRestore backup(input);
//     if (!backup.readContent()) ...                   // backup.content describes the backup
//     if (!backup.readPages(true)) ...                 // the volumes are open, the database is not
//     dbStart([&] { return backup.readLog(...); });    // for the last backup of a series
#pragma once

#include "db/icstream.h"

class IcRestore
{
public:
    explicit IcRestore(IcInput& input) : input(input), reader(input) {}

    // The read routines return false after a message.
    [[nodiscard]] bool readContent();
    [[nodiscard]] bool readPages(bool toDatabase);
    enum class Log {
        check,
        repeat,  // repeats the backup's log records
        complete // also undoes open transactions
    };
    [[nodiscard]] bool readLog(Log use);

    PageAddr firstPage = 0, lastPage = dbNullPage; // only these pages are written to the database
    IcContent content;
    LogLsn endLsn = 0; // the LSN of the restored state; known after readPages()

private:
    [[nodiscard]] bool demand(bool isSound); // false, after a message: the backup is damaged
    [[nodiscard]] bool nextPages(bool areWanted);
    std::vector<LvmPage> wantedPages() const;
    [[nodiscard]] bool repeat(Log use);
    [[nodiscard]] bool takeBack(Log use);

    IcInput& input;
    IcRecordReader reader;
};
