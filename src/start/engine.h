// The server's own database as part of the start: its steps, and the start modes that make it and give it more room.
#pragma once

#include <functional>

#include "start/steps.h"

// Steps, in this order. Each tells its cause when it fails.
int startVolumes(const StartRequest&);
int startLog(const StartRequest&);
int startTransactions(const StartRequest&);
int startDatabase(const StartRequest&);
void haltDatabase();
void haltTransactions();
void haltLog();
void haltVolumes();

// Only to look at them, however damaged they are: nothing is written.
[[nodiscard]] int startVolumesToRead();

// The same for a restore, which writes all of the database anew, and the log unless it is kept; then says how the pages
// come to one state.
[[nodiscard]] int startVolumesToRestore(bool keepsLog);
[[nodiscard]] int startRestoredDatabase(const std::function<bool()>& restore);
// Log, transactions and database, into which a dump is being loaded; nobody else can start it.
[[nodiscard]] int startUnfinishedDatabase();

// All of them, for whoever needs the engine and nothing else: start modes, tests, benchmarks. What was started before a
// failure is halted again.
[[nodiscard]] int startEngine();
void haltEngine();
// For start modes that work while no server does: with the options, and with volumes, which are put away afterwards. 1:
// that cannot be, else what the work answers.
int workInInstance(const StartRequest& request, const std::function<int()>& work);
// The same with the database.
int workInDatabase(const StartRequest& request, const std::function<int()>& work);
// For start modes that only look at the volumes, however damaged these are: nothing is written to them.
[[nodiscard]] int lookAtVolumes(const StartRequest& request, const std::function<int()>& work);
// A new log and database on existing files; the engine is halted afterwards.
[[nodiscard]] int formatEngine(const std::vector<std::string>& logs, const std::vector<std::string>& databases);

int runFormat(StartRequest& request);
int runExtend(StartRequest& request);
