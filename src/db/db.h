// The database engine as the rest of the server sees it: making, starting and ending it, its size, its figures. Rows
// are reached through tables (table.h, tb.h), transactions through tm.h.
#pragma once

#include <cstdint>
#include <functional>
#include <string>

#include "log/lvm.h"

class outStreamDesc;

[[nodiscard]] int dbFormat(); // an empty database on new volumes, whose log exists already. 0, or -1 after a message
// Opens the engine: the buffer pool, an interrupted change of size, the space maps, restart recovery, the object
// directory, the checkpoint thread. 0, or -1 after a message. A restore says here how its pages come to one state.
[[nodiscard]] int dbStart(const std::function<bool()>& restore = {});
// For somebody who reads the pages of a database that does not start, on volumes to which nothing is written:
// repeats the log on all that are whole, and takes back what had not committed. -1 after a message: not all of it.
[[nodiscard]] int dbBringForward();
void dbEnd(); // when no transaction is left: a last checkpoint. The process can start it again.

// A restore of the database, over its volumes: once it has begun, nobody else can start the database before its end.
// Broken off, it begins again.
[[nodiscard]] bool dbBeginRestore(); // the volumes are open
// In place of the maps of these pages, which the database has got after the backup; its log tells what is in them.
[[nodiscard]] bool dbFormatMaps(std::uint32_t first, std::uint32_t last);
void dbFormatRestored(std::uint32_t installId, std::uint32_t pages); // with a new log, which is open, too
void dbEndRestore();                                                 // the database is open, and has all
// The same for a new database into which a dump is loaded. The dump is known by when it was made: broken off, the load
// goes on with the same one. The volumes of disk pools know their server by the number of the installation.
std::uint32_t dbDumpBegun(); // 0: none; the volumes are open
[[nodiscard]] bool dbBeginLoad(std::uint32_t dump, std::uint32_t installId);
void dbEndLoad();

enum DbRc { // of extend and reduce, as the commands expect them
    dbOk = 0,
    dbLogFull = 2,
    dbNoMemory = 3,
    dbInternal = 5,
    dbBusy = 30,
    dbNoVolumeSpace = 31,
    dbCannotReduce = 32,
    dbFormatFailed = 33
};
[[nodiscard]] DbRc dbExtend(std::uint32_t megabytes);
[[nodiscard]] DbRc dbReduce(std::uint32_t megabytes);

std::uint32_t dbGetInstallId(); // of this server's database; before its start, too

struct DbUsage {
    std::uint32_t pagesInUse, maxPagesInUse, reduciblePages;
    std::uint32_t availableTempPages, allocatedTempPages, usedTempPages;
};
DbUsage dbGetUsage();
void dbResetMaxUtilization();

void dbRequestCheckpoint();
void dbCheckpointAndWait();
// Called after each one until the database ends, for whoever looks at the space from time to time. Must not wait for
// one.
void dbOnCheckpoint(void (*routine)());

// One maintenance operation at a time: backup, extend, reduce, change of the log mode, dump, load.
[[nodiscard]] bool dbBeginMaintenance(); // false: another one runs
void dbEndMaintenance();

// As long as it lives, no transaction begins to change the database, and none has changed it that still could do more.
// Whoever only reads goes on. Several can hold it at once.
class DbHold
{
public:
    DbHold(); // can wait some seconds for those that change it now
    ~DbHold();
    DbHold(const DbHold&) = delete;
    DbHold& operator=(const DbHold&) = delete;
    explicit operator bool() const { return isComplete; } // false: some did not end

private:
    bool isComplete = false;
};
bool dbIsHeld(); // for those who would rather leave a change than wait

// For the scope of small changes without which nobody gets at what is stored: that a volume is in a drive, or which key
// a storage agent has. In a full log they take from what it keeps back beyond all promises, as long as there is enough.
class DbVitalWork
{
public:
    DbVitalWork();
    ~DbVitalWork();
    DbVitalWork(const DbVitalWork&) = delete;
    DbVitalWork& operator=(const DbVitalWork&) = delete;

private:
    const bool before;
};
