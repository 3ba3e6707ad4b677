// The database engine's interface to the rest of the server. For rows see table.h and tb.h, for transactions tm.h.
#pragma once

#include <cstdint>
#include <functional>

#include "log/lvm.h"

[[nodiscard]] int dbFormat(); // makes an empty database on new volumes; the log must exist. 0, or -1 after a message
// Starts the engine, and recovers the data with the log. 0, or -1 after a message. After a restore of pages, `restore`
// must bring them to one consistent state.
[[nodiscard]] int dbStart(const std::function<bool()>& restore = {});
// Repeats the log on all valid pages and undoes uncommitted changes, so that a database can be read without a start.
// Writes to its volumes must be redirected. 0, or -1 after a message.
[[nodiscard]] int dbBringForward();
void dbEnd(); // ends the engine after the last transaction

// A restore overwrites the volumes of the database. Between dbBeginRestore and dbEndRestore the database cannot be
// started normally.
[[nodiscard]] bool dbBeginRestore(); // call it with the volumes open
// Makes empty space maps for pages that were added to the database after the backup.
[[nodiscard]] bool dbFormatMaps(std::uint32_t first, std::uint32_t last);
void dbFormatRestored(std::uint32_t installId, std::uint32_t pages); // gives the restored database a new log
void dbEndRestore();                                                 // call it when the database is open and complete
// Loading a dump begins and ends like a restore. `dump` identifies the load.
std::uint32_t dbDumpBegun(); // `dump` of an interrupted load; 0: no load was interrupted. Call it with the volumes open
[[nodiscard]] bool dbBeginLoad(std::uint32_t dump, std::uint32_t installId);
void dbEndLoad();

enum DbRc {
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

std::uint32_t dbGetInstallId(); // number of this installation; also known before the database starts

struct DbUsage {
    std::uint32_t pagesInUse, maxPagesInUse, reduciblePages;
};
DbUsage dbGetUsage();
void dbResetMaxUtilization();

void dbRequestCheckpoint();
void dbCheckpointAndWait();
// Registers a routine that is called after each checkpoint until the database ends. It must not wait for a checkpoint.
void dbOnCheckpoint(void (*routine)());

// Only one maintenance operation runs at a time.
[[nodiscard]] bool dbBeginMaintenance(); // false: another one runs
void dbEndMaintenance();
class DbMaintenance // from its construction to its destruction
{
public:
    DbMaintenance() = default;
    ~DbMaintenance()
    {
        if (hasBegun) dbEndMaintenance();
    }
    DbMaintenance(const DbMaintenance&) = delete;
    DbMaintenance& operator=(const DbMaintenance&) = delete;
    explicit operator bool() const { return hasBegun; } // false: another one runs

private:
    const bool hasBegun = dbBeginMaintenance();
};

// While this object exists and the server does not halt, no transaction begins to change the database. Several threads
// can hold the database at once.
class DbHold
{
public:
    DbHold(); // can wait some seconds for transactions that have changed the database
    ~DbHold();
    DbHold(const DbHold&) = delete;
    DbHold& operator=(const DbHold&) = delete;
    explicit operator bool() const { return isComplete; } // false: some transactions with changes have not ended

private:
    bool isComplete = false;
};
bool dbIsHeld();

// For a scope with small changes that must succeed. When the log is full, they may use part of its unreserved space.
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
