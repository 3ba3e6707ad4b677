// The settings of the scheduler: one row, with a copy in memory.
#include "schedule/cssettings.h"

#include "accounts/accounts.h"
#include "output/outmsg.h"
#include "platform/mutex.h"
#include "policy/pmdomain.h"
#include "schedule/cs_private.h"
#include "schedule/csplan.h"
#include "session/smplaces.h"

// Serves the scheduler's settings from a copy in memory and keeps that copy equal to the stored
// row. csInit registers routines that follow the settings, plan and address tables, and then loads
// the row. When a transaction changes one of these tables, a refresh is arranged for its commit:
// new settings are copied under the mutex, and then all routines given to csAtChange are called.
// Changes of the plan or of an address only call the routines.
static PkMutex mutex("scheduler settings");
static SchedulerSettings current GUARDED_BY(mutex);

SchedulerSettings csGetSettings()
{
    // Returns a copy, so the lock ends here and callers see a consistent set of values.
    const Locked locked(mutex);
    return current;
}

const char* csModeText(SchedulingMode mode)
{
    // The order must match the values of SchedulingMode; a value beyond the table gives "?".
    static constexpr const char* words[] = {"ANY", "POLLING", "PROMPTED"};
    const auto index = static_cast<std::size_t>(mode);
    return index < std::size(words) ? words[index] : "?";
}

// Multiplies in 64 bits against overflow and rounds down: 50 percent of 25 clients are 12
// sessions.
int csMostSessions() { return static_cast<int>(std::int64_t{smMostClients()} * csGetSettings().sessionsPercent / 100); }

AdmAnswer csGetSettingsForChange(TmTxnDesc* txn, SchedulerSettings& settings)
{
    // The lock is taken before the stored row is read, so two changes cannot both start from the
    // same old values.
    if (const AdmAnswer answer = csLock(txn, LockType::scheduler, {})) return answer;
    return admAnswerOfTable(schedulerSettings.fetch(txn, settings));
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static std::vector<void (*)()>& changeRoutines()
{
    // Built at the first call, so other files can register from their static initialisers in
    // whatever order these run.
    static std::vector<void (*)()> routines; // filled before main() begins
    return routines;
}
void csAtChange(void (*routine)()) { changeRoutines().push_back(routine); }

static void tellChange(AdmOwnView* own)
{
    if (own) return; // the transaction has not committed yet
    for (void (*const routine)() : changeRoutines()) routine();
}

static TbRc refreshSettings(TmTxnDesc* txn, const std::string&, AdmPublish& publish)
{
    SchedulerSettings changed;
    const TbRc rc = schedulerSettings.fetch(txn, changed);
    publish = [changed](AdmOwnView* own) {
        if (!own) {
            // The lock ends before tellChange, because a routine that calls csGetSettings would
            // need the same mutex.
            const Locked locked(mutex);
            current = changed;
        }
        tellChange(own);
    };
    return rc;
}

static TbRc refreshPlan(TmTxnDesc*, const std::string&, AdmPublish& publish)
{
    publish = tellChange;
    return tbOk;
}

// ---- Start ---------------------------------------------------------------------------------------------------------

static TbRc load(TmTxnDesc* txn)
{
    SchedulerSettings stored;
    TbRc rc = schedulerSettings.fetch(txn, stored);
    // At the first start there is no row yet, so one with the default values is stored.
    if (rc == tbNotFound) {
        stored.eventsDeletedBefore = localDate();
        rc = schedulerSettings.insert(txn, stored);
    }
    const Locked locked(mutex);
    current = stored;
    return rc;
}

int csInit()
{
    static constexpr PmBelongings belongings{csDeleteNodeAssocs, csDeleteDomainSchedules};
    // Followed before load(), so that the row inserted at the first start is noticed like any
    // other change.
    tbFollow(schedulerSettings.name,
             [](TmTxnDesc* txn, TbColumns, int) { admRefreshAtCommit(txn, refreshSettings, ""); });
    for (const char* const table : {pendingEntries.name, promptAddresses.name})
        tbFollow(table, [](TmTxnDesc* txn, TbColumns, int) { admRefreshAtCommit(txn, refreshPlan, ""); });
    pmSetBelongings(&belongings);
    TmTxn txn(HERE);
    int rc = load(txn);
    if (!rc) rc = txn.end();
    if (rc) outDiagf(HERE, "The settings of the scheduler cannot be read, result %d.", rc);
    return rc;
}
