// Starts the database engine in four steps: volumes, log, transactions, database.
#include "start/engine.h"

#include "accounts/settings.h"
#include "db/buf.h"
#include "db/db.h"
#include "db/tm.h"
#include "device/mms/mmsmounted.h"
#include "kernel/optionchange.h"
#include "kernel/optionfile.h"
#include "kernel/options.h"
#include "log/log.h"
#include "messages/start.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "start/instance.h"

// Nests the start modes in layers: the instance is taken, the options are read, the engine is
// started, the work of the mode runs, and the halts follow in reverse order. Step functions return
// 0 for success, so the first nonzero result ends a start. The modes differ in how they open the
// log and database volumes, and opening needs at least one existing file among those of the volume
// definition.
bool hasDatabase()
{
    const std::vector<std::string> files = lvmDefinitionFiles();
    return std::any_of(files.begin(), files.end(), fileExists);
}

// ---- Steps ---------------------------------------------------------------------------------------------------------

static int openVolumes(LvmMode log, LvmMode database)
{
    if (!hasDatabase()) {
        outMsgf(START_NO_DATABASE);
        return 1;
    }
    return lvmInit(log, log, database);
}

int startVolumes(const StartRequest&) { return openVolumes(LvmMode::normal, LvmMode::normal); }

int startVolumesToRead() { return openVolumes(LvmMode::unchecked, LvmMode::unchecked); }

int startVolumesToRestore(bool keepsLog)
{
    // With keepsLog the log opens as normal and only the database in format mode; without it, both
    // open in format mode.
    return openVolumes(keepsLog ? LvmMode::normal : LvmMode::format, LvmMode::format);
}

void haltVolumes()
{
    lvmHalt();
    lvmEnd();
}

int startLog(const StartRequest&)
{
    // Rounds up to whole pages of 4 KB: 10 KB give (10 + 3) / 4 = 3 pages.
    const auto pages = static_cast<std::uint32_t>((options.logPoolSizeKB + 3) / 4);
    return logInit(pages, options.logWritesParallel ? LvmWriteMode::parallel : LvmWriteMode::sequential);
}

void haltLog() { logEnd(); }

int startTransactions(const StartRequest&) { return tmInit(); }

void haltTransactions() { tmEndService(); }

static int setBufPoolSize(std::int64_t sizeKB)
{
    constexpr int noMemory = 3;
    // Only the result 3 counts as a failure; any other comes back as 0.
    return bufChangeEmptyList(static_cast<std::uint32_t>(sizeKB)) == noMemory;
}

int startDatabase(const StartRequest&) { return openDatabase({}); }

int openDatabase(const std::function<bool()>& restore)
{
    lvmSetWriteMode(lvDb, options.databaseWritesParallel ? LvmWriteMode::parallel : LvmWriteMode::sequential);
    // Needs the installation id from the log, so the log must have been started before.
    lvmValidateDBPageShadowFile(dbGetInstallId(), logGetInstallId());
    if (const int rc = dbStart(restore)) return rc;
    // Comes after dbStart, so that a failed start leaves neither the option handler nor the
    // detector behind.
    optOnChange(options.bufPoolSizeKB, setBufPoolSize);
    tmStartDetector();
    return 0;
}

void haltDatabase() { dbEnd(); }

int startOnVolumes(const std::function<bool()>& restore)
{
    if (const int rc = startLog({})) return rc;
    if (const int rc = startTransactions({})) return rc;
    return openDatabase(restore);
}

int startUnfinishedDatabase()
{
    // The callback reports success without touching a page.
    return startOnVolumes([] { return true; });
}

int startEngine()
{
    int rc = startVolumes({});
    if (!rc) rc = startOnVolumes();
    // Calls all four halts wherever the start stopped, relying on each to ignore a step not done.
    if (rc) haltEngine();
    return rc;
}

void haltEngine()
{
    haltDatabase();
    haltTransactions();
    haltLog();
    haltVolumes();
}

static int workInEngine(const std::function<int()>& work)
{
    if (startEngine()) return 1;
    const int rc = admInit() ? 1 : work();
    admHaltSettings();
    haltEngine();
    return rc;
}

int workInInstance(const StartRequest& request, const std::function<int()>& work)
{
    if (!takeInstance(request)) return 1;
    // The conditional takes the whole || expression: the watch begins only after the options were
    // read, and the work only after both succeeded.
    const int rc = optReadFile(optFileName()) || mmsStartWatch() ? 1 : work();
    mmsHaltMounted();
    leaveInstance();
    return rc;
}

int workInDatabase(const StartRequest& request, const std::function<int()>& work)
{
    return workInInstance(request, [&work] { return workInEngine(work); });
}

int lookAtVolumes(const StartRequest& request, const std::function<int()>& work)
{
    if (!takeInstance(request)) return 1;
    (void)optReadFile(optFileName()); // the volumes are shown even with bad options
    const int rc = startVolumesToRead() ? 1 : work();
    haltVolumes();
    leaveInstance();
    return rc;
}
