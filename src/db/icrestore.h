// A backup of the database as it is read again: first to see whether all of it is there and sound, then to put it on
// the volumes of a database.
//
//     IcRestore backup(input);
//     if (!backup.readContent()) ...                   // backup.content tells what it is
//     if (!backup.readPages(true)) ...                 // the volumes are open, the database is not
//     dbStart([&] { return backup.readLog(...); });    // of the last one of a series
#pragma once

#include "db/icstream.h"

class IcRestore
{
public:
    explicit IcRestore(IcInput& input) : input(input), reader(input) {}

    // These are false after a message.
    [[nodiscard]] bool readContent();
    [[nodiscard]] bool readPages(bool toDatabase);
    enum class Log {
        check,
        repeat,  // this server's own log goes on from there
        complete // open transactions are taken back, too
    };
    [[nodiscard]] bool readLog(Log use);

    PageAddr firstPage = 0, lastPage = dbNullPage; // only these go to the database
    IcContent content;
    logLsn endLsn = 0; // the moment whose state the database has then; known behind the pages

private:
    [[nodiscard]] bool isAt(IcRecordType type);
    [[nodiscard]] bool nextPages(bool areWanted);
    std::vector<lvmPage> wantedPages() const;
    [[nodiscard]] bool repeat(Log use);
    [[nodiscard]] bool takeBack(Log use);

    IcInput& input;
    IcRecordReader reader;
};
