// The server's own database as part of the start.
#pragma once

#include <functional>

#include "start/steps.h"

[[nodiscard]] bool hasDatabase();

// Start steps, in this order, and their halts. A step that fails reports the cause, and leaves nothing to halt. A halt
// does nothing if its step has not been done.
int startVolumes(const StartRequest&);
int startLog(const StartRequest&);
int startTransactions(const StartRequest&);
int startDatabase(const StartRequest&);
void haltDatabase();
void haltTransactions();
void haltLog();
void haltVolumes();

// Opens the volumes for reading only, however damaged they are.
[[nodiscard]] int startVolumesToRead();

// Opens the volumes so that the whole database can be overwritten. Without keepsLog, the log can be overwritten, too.
[[nodiscard]] int startVolumesToRestore(bool keepsLog);
// Starts the database. After a restore of pages, `restore` must bring all pages to one consistent state.
[[nodiscard]] int openDatabase(const std::function<bool()>& restore);
// Starts log, transactions and database on open volumes.
[[nodiscard]] int startOnVolumes(const std::function<bool()>& restore = {});
[[nodiscard]] int startUnfinishedDatabase(); // does the same while a dump is being loaded

// Runs the four start steps. If one fails, those before it are halted again.
[[nodiscard]] int startEngine();
void haltEngine();
// Reads the options, runs the work, and dismounts the volumes that the work has mounted. Returns 1 if the work could
// not begin, else its result.
int workInInstance(const StartRequest& request, const std::function<int()>& work);
// Does the same with the database started.
int workInDatabase(const StartRequest& request, const std::function<int()>& work);
// For start modes that only look at the volumes, however damaged these are.
[[nodiscard]] int lookAtVolumes(const StartRequest& request, const std::function<int()>& work);

// ---- FORMAT and EXTEND (format.cpp) --------------------------------------------------------------------------------

int runFormat(StartRequest& request);
int runExtend(StartRequest& request);

// Makes a new log and database on existing files, and halts the engine again.
[[nodiscard]] int formatEngine(const std::vector<std::string>& logs, const std::vector<std::string>& databases);
