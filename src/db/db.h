// The database engine as the rest of the server sees it: making, starting and ending it, its size, its figures. Rows
// are reached through tables (table.h, tb.h), transactions through tm.h.
#pragma once

#include <cstdint>
#include <string>

#include "log/lvm.h"

class outStreamDesc;

[[nodiscard]] int dbFormat(); // an empty database on new volumes, whose log exists already. 0, or -1 after a message
// Opens the engine: the buffer pool, an interrupted change of size, the space maps, restart recovery, the object
// directory, the checkpoint thread. 0, or -1 after a message.
[[nodiscard]] int dbStart();
void dbEnd(); // when no transaction is left: a last checkpoint. The process can start it again.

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
