// The trigger of database backups, and its commands. After each checkpoint, the trigger checks whether a backup is due.
#include "admin/database/backuptrigger.h"

#include "accounts/lock.h"
#include "admin/admoperand.h"
#include "admin/admquery.h"
#include "admin/database/dbcommands.h"
#include "admin/sqlcatalog.h"
#include "admin/triggers.h"
#include "command/change.h"
#include "db/db.h"
#include "kernel/options.h"
#include "kernel/serverstate.h"
#include "log/log.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/log.h"
#include "messages/output.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "session/smmonitor.h"

// ---- The trigger ---------------------------------------------------------------------------------------------------

static double logUsedPct()
{
    // 950 pages in use of 1000 give 95. A log without usable pages counts as 0 percent, which is
    // below the lowest limit that LOGFULLPCT accepts.
    const LogSpace log = logQuerySpace();
    return log.usablePages ? log.pagesInUse * 100.0 / log.usablePages : 0;
}

// The percentage of the recovery log that a backup would free.
static double logFreedPct()
{
    // The minimum keeps the unsigned subtraction from wrapping around if the pinned position is
    // ahead of the head; the result is then 0 pages.
    const std::uint64_t pages = (logGetHeadLsn() - std::min(logGetHeadLsn(), icGetLogPinLsn())) / lvmPageSize;
    // 50 freed pages of 1000 allocated ones give 5 percent. The lower bound of 1 avoids a division
    // by zero.
    return static_cast<double>(pages) * 100 / std::max<std::uint32_t>(lvmGetAllocatedPages(lvLog), 1);
}

static bool isWorthwhile()
{
    // Below this share, a full log alone starts no backup, since the log would stay nearly as full
    // as before.
    static constexpr double worthwhilePct = 5;
    return logFreedPct() >= worthwhilePct;
}

// Nothing here resets it. It matters only while a full backup is required, because isDue reads it
// in that case alone.
static bool haltsSoon;

void admDeferBackups() { haltsSoon = true; }

static bool isDue(const BackupTrigger& trigger)
{
    const bool isLogFull = logUsedPct() >= trigger.logFullPct;
    // A required full backup does not wait for the log to fill, unless the server halts soon or
    // schedules are disabled. The interval and the share of freed log play no part in it.
    if (icIsFullRequired()) return isLogFull || !(haltsSoon || options.disableSchedules);
    if (!isLogFull || !isWorthwhile()) return false;
    const Date last = icGetLastBackupDate();
    // Without an earlier backup the value is -1, which passes the test below whatever the interval
    // is.
    const std::int64_t seconds = last.isNone() ? -1 : secondsFromTo(last, localDate());
    // One of the two conditions is enough. With an interval of 60 minutes and a limit of 20
    // percent, a backup taken 1800 seconds ago blocks the next one while 12 percent would be
    // freed, but not once 25 percent would be.
    return seconds < 0 || seconds >= std::int64_t{60} * trigger.minInterval || logFreedPct() >= trigger.minLogFreePct;
}

static bool readTrigger(BackupTrigger& trigger)
{
    // The transaction lasts only for this read. The result is false both for a missing trigger and
    // for a table that cannot be read, so callers treat the two alike.
    TmTxn txn(HERE);
    return backupTriggers.fetch(txn, trigger) == tbOk;
}

// In another log mode the trigger can still be defined and changed, but check() does nothing and
// the commands report it as disabled.
static bool isOn() { return icGetLogMode() == LogMode::rollForward; }

// Time on the monotonic clock before which check() starts nothing; 0 means no pause. It is atomic
// because the process of a backup sets it while other threads may be in check().
static std::atomic<std::uint64_t> notBeforeNs;
static constexpr std::uint64_t pauseNs = 60'000'000'000;

static std::atomic<LogLsn> keptFrom; // oldest log record that was kept when the backup started

// Called after a triggered backup.
static void endBackup()
{
    // A halting server skips the checkpoint and the measurements, but the mark is still taken
    // back.
    if (pkIsHalting()) return (void)icExpectBackup(false);
    // The log is measured after this checkpoint, so that the figures below reflect what the backup
    // has released. While it runs, the mark is still set, so check() does not start another
    // backup.
    dbCheckpointAndWait();
    BackupTrigger trigger;
    const bool isLogFull = readTrigger(trigger) && logUsedPct() >= trigger.logFullPct;
    if (isLogFull && !isWorthwhile()) outMsgf(IC_WARN_NO_TRIGGER_RELIEF);
    // If the oldest kept record is still the one from before the backup, the backup freed nothing.
    // Without a pause of 60 seconds, a full log would start one backup after the other.
    if (icGetLogPinLsn() <= keptFrom) notBeforeNs = clockMonotonicNs() + pauseNs;
    // Comes after the pause is set, or another thread could start a backup in between. It also
    // comes before the request below, because check() returns at once while the mark is set.
    icExpectBackup(false);
    if (isLogFull) dbRequestCheckpoint();
}

static void check()
{
    // These tests need no table, so most passes end here without a transaction.
    if (!isOn() || icIsBackupExpected() || clockMonotonicNs() < notBeforeNs) return;
    BackupTrigger trigger;
    if (!readTrigger(trigger) || !isDue(trigger)) return;
    // With NUMINCREMENTAL 6, six incremental backups may follow a full one and the next is full
    // again. With 0, each triggered backup is full.
    const bool takesFull = icIsFullRequired() || icGetIncrementalCount() >= trigger.incrementals;
    const std::string& className = takesFull ? trigger.fullClass : trigger.incrementalClass;
    const DevClassPointer devClass = pvrFindDevClass(className);
    if (!devClass) {
        if (pvrAllDevClasses().empty()) return; // the classes have not been read yet
        // Without the pause, each checkpoint and each monitor pass would repeat the message.
        notBeforeNs = clockMonotonicNs() + pauseNs;
        return outMsgf(ADM_DEVCLASS_NOT_DEFINED, "DBBACKUPTRIGGER", className);
    }
    if (icExpectBackup(true)) return; // another thread has just begun one
    // Recorded before the process starts, because endBackup compares it with the position after
    // the backup.
    keptFrom = icGetLogPinLsn();
    const IcBackupType type = takesFull ? IcBackupType::full : IcBackupType::incremental;
    const auto process = static_cast<int>(admStartBackup(type, devClass, endBackup));
    if (process != 0) return outMsgf(takesFull ? IC_FULL_BACKUP_TRIGGERED : IC_INCR_BACKUP_TRIGGERED, process);
    // No process was started, so endBackup will not take the mark back. If it stayed set, check()
    // would return at its first line from then on.
    icExpectBackup(false);
    outMsgf(IC_TRIGGER_NO_THREAD);
}

// On a quiet server, no checkpoint comes by itself when a pause is over.
static const bool looksAgain = (smAtMonitorPass(check), true);

Message<> admBackupTriggerState()
{
    BackupTrigger trigger;
    // A trigger that cannot be read is shown as undefined too.
    return !readTrigger(trigger) ? RESP_UNDEFINED : isOn() ? RESP_ENABLED : RESP_DISABLED;
}

void admStartBackupTrigger()
{
    icExpectBackup(false);
    notBeforeNs = 0;
    // At a checkpoint, one callback may cancel a backup that waits for a volume, and the other may
    // start a new one.
    dbOnCheckpoint(admEndWaitingBackup);
    dbOnCheckpoint(check);
}

// ---- Commands ------------------------------------------------------------------------------------------------------

static AdmRc readOperands(AdmCmdDesc& cmd, BackupTrigger& trigger)
{
    // A keyword that is left out keeps the value its field had before: the default of a new record
    // for DEFINE, the stored value for UPDATE.
    return admOperands(cmd, 0, {},
                       {{"DEVCLASS", aName(trigger.fullClass, ssLongestName), ADM_INV_DEVCLASS_NAME},
                        {"INCRDEVCLASS", aName(trigger.incrementalClass, ssLongestName), ADM_INV_DEVCLASS_NAME},
                        {"LOGFULLPCT", aNumber(trigger.logFullPct, 1, 99)},
                        {"NUMINCREMENTAL", aNumber(trigger.incrementals, 0, 32)},
                        {"MININTERVAL", aNumber(trigger.minInterval, 0, 9999)},
                        {"MINLOGFREEPCT", aNumber(trigger.minLogFreePct, 0, 99)}});
}

static AdmRc put(const AdmCmdDesc& cmd, AdmChange& change, BackupTrigger& trigger)
{
    // Both classes are looked up on each write. An update that does not name a class is therefore
    // refused if the stored class no longer exists.
    for (const std::string& name : {trigger.fullClass, trigger.incrementalClass}) {
        DevClassPointer devClass;
        if (const AdmRc rc = admFindBackupClass(cmd, name, devClass)) return rc;
    }
    trigger.changed = localDate();
    trigger.changedBy = cmd.administrator;
    const TbRc rc = backupTriggers.insert(change, trigger);
    // Only DEFINE can meet this case, since UPDATE has removed the old record in the same change.
    if (rc == tbExists) return admRefuse(cmd, RC_EXISTS, ADM_DBBKUP_TRIGGER_ALREADY_DEFINED);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc changeTrigger(const AdmCmdDesc& cmd, const std::function<AdmRc(AdmChange&)>& work)
{
    const AdmRc rc = admChange(cmd, [&](AdmChange& change) {
        // The lock comes before the work, so that two commands cannot read and replace the trigger
        // at the same time.
        if (const AdmRc failed = admReply(cmd, admLock(change, LockType::triggers))) return failed;
        return work(change);
    });
    if (!rc) dbRequestCheckpoint(); // the trigger is checked after the checkpoint
    return rc;
}

static AdmRc defineTrigger(AdmCmdDesc& cmd)
{
    BackupTrigger trigger;
    if (const AdmRc rc = readOperands(cmd, trigger)) return rc;
    // Must come before put(), which refuses an empty class name. If DEVCLASS is missing too, both
    // names stay empty and put() reports DEVCLASS as missing.
    if (trigger.incrementalClass.empty()) trigger.incrementalClass = trigger.fullClass;
    return changeTrigger(cmd, [&](AdmChange& change) {
        change.tell(isOn() ? ADM_DBBKUP_TRIGGER_DEFINED_ENABLED : ADM_DBBKUP_TRIGGER_DEFINED_DISABLED);
        return put(cmd, change, trigger);
    });
}

static AdmRc take(const AdmCmdDesc& cmd, AdmChange& change, BackupTrigger& trigger)
{
    // Overwrites what the caller's record held. updateTrigger therefore reads its operands again
    // afterwards, while deleteTrigger ignores the record.
    TbRc rc = backupTriggers.fetch(change, trigger);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_DBBKUP_TRIGGER_NOT_DEFINED);
    if (!rc) rc = backupTriggers.remove(change, trigger);
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc updateTrigger(AdmCmdDesc& cmd)
{
    BackupTrigger trigger;
    // This first reading finds syntax errors before anything is locked; its values are lost when
    // take() loads the stored record.
    if (const AdmRc rc = readOperands(cmd, trigger)) return rc;
    // The verb and the object are two tokens, so a third is the first sign of an operand.
    if (cmd.tokens.size() < 3) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    return changeTrigger(cmd, [&](AdmChange& change) {
        if (const AdmRc rc = take(cmd, change, trigger)) return rc;
        if (const AdmRc rc = readOperands(cmd, trigger)) return rc; // changes only the values that were given
        change.tell(isOn() ? ADM_DBBKUP_TRIGGER_UPDATED_ENABLED : ADM_DBBKUP_TRIGGER_UPDATED_DISABLED);
        return put(cmd, change, trigger);
    });
}

static AdmRc deleteTrigger(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    return changeTrigger(cmd, [&](AdmChange& change) {
        BackupTrigger trigger;
        change.tell(ADM_DBBKUP_TRIGGER_DELETED);
        return take(cmd, change, trigger);
    });
}

using T = const BackupTrigger&;
// The last two columns appear in the detailed and GUI formats but not in the standard one, because
// inLong combines those two bits.
static constexpr AdmColumn<BackupTrigger> columns[] = {
    {{HD_DBBKUP_TRIGGER_FULL_CLASS, 10, alignLeft, 973}, inAll, [](T t) -> Cell { return t.fullClass; }},
    {{HD_DBBKUP_TRIGGER_INCR_CLASS, 10, alignLeft, 920}, inAll, [](T t) -> Cell { return t.incrementalClass; }},
    {{HD_DBBKUP_TRIGGER_LOGFULL_PCT, 5, alignRight, 921}, inAll, [](T t) -> Cell { return t.logFullPct; }},
    {{HD_DBBKUP_TRIGGER_MAXINCR, 5, alignRight, 922}, inAll, [](T t) -> Cell { return t.incrementals; }},
    {{HD_DBBKUP_TRIGGER_MININTERVAL, 5, alignRight, 927}, inAll, [](T t) -> Cell { return t.minInterval; }},
    {{HD_DBBKUP_TRIGGER_MINLOGFREE, 5, alignRight, 928}, inAll, [](T t) -> Cell { return t.minLogFreePct; }},
    {{HD_LAST_UPDATOR, 30, alignRight, 422}, inLong, [](T t) -> Cell { return t.changedBy; }},
    {{HD_LAST_UPDDATE, 30, alignRight, 423}, inLong, [](T t) -> Cell { return t.changed; }}};

static AdmRc queryTrigger(AdmCmdDesc& cmd)
{
    AdmFormat format = AdmFormat::standard;
    if (const AdmRc rc = admOperands(cmd, 0, {}, {{"FORMAT", aFormat(format)}})) return rc;
    BackupTrigger trigger;
    TmTxn txn(HERE);
    const TbRc rc = backupTriggers.fetch(txn, trigger);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_DBBKUP_TRIGGER_NOT_DEFINED);
    // The table is a temporary object, so it is destroyed before the reply below is sent.
    if (!rc) AdmTable<BackupTrigger>(cmd, columns, format).put(trigger);
    return admReply(cmd, admAnswerOfTable(rc));
}

static const AdmCommands commands{{"DEFINE DBBACKUPTRIGGER", defineTrigger},
                                  {"UPDATE DBBACKUPTRIGGER", updateTrigger},
                                  {"DELETE DBBACKUPTRIGGER", deleteTrigger},
                                  {"QUERY DBBACKUPTRIGGER", queryTrigger}};

int sqlDeclareBackupTrigger(SqlDb& db)
{
    // Built once, at the first call, and then declared to each database passed in. The condition
    // at the end admits only the record whose name is the default one.
    static const SqlRecords<BackupTrigger> records{"DBBACKUPTRIGGER",
                                                   backupTriggers,
                                                   {{"DEVCLASS", &BackupTrigger::fullClass},
                                                    {"INCRDEVCLASS", &BackupTrigger::incrementalClass},
                                                    {"LOGFULLPCT", &BackupTrigger::logFullPct},
                                                    {"NUMICREMENTAL", &BackupTrigger::incrementals},
                                                    {"CHG_TIME", &BackupTrigger::changed},
                                                    {"CHG_ADMIN", &BackupTrigger::changedBy},
                                                    {"MININTERVAL", &BackupTrigger::minInterval},
                                                    {"MINLOGFREE", &BackupTrigger::minLogFreePct}},
                                                   [](T trigger) { return trigger.name == BackupTrigger().name; }};
    return records.declare(db);
}
