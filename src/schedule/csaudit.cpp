// Audits schedules. Schedules whose domain is gone and events whose node is gone are deleted.
#include "schedule/csaudit.h"

#include "accounts/accounts.h"
#include "accounts/admin.h"
#include "db/audittables.h"
#include "messages/schedule.h"
#include "policy/pmtables.h"
#include "schedule/csplan.h"
#include "schedule/cswindow.h"

namespace
{
// run checks the settings first, then schedules, associations, addresses and events. The check
// methods change a row only if the control lets them; the tables object carries the first failure
// on, and its end() gives the result of the audit.
class ScheduleAudit
{
public:
    explicit ScheduleAudit(AuditControl& control) : control(control) {}
    int run();

private:
    void checkSettings();
    void checkSchedule(const Schedule& schedule);
    void checkAssociation(const Association& row);
    void checkEvent(const ScheduleEvent& event);

    AuditControl& control;
    AuditTables tables;
    // Schedules whose rows were corrected. run plans their windows anew once the tables have been
    // gone through.
    std::vector<Schedule> changed{};
};
} // namespace

static bool isWithin(std::uint32_t value, std::uint32_t least, std::uint32_t most)
{
    return value >= least && value <= most;
}

// Returns whether the field was replaced. The result must be joined with |= and not ||, which
// would skip the remaining fields after the first correction.
template <typename T> static bool correct(T& field, bool isGood, const T& standard)
{
    if (!isGood) field = standard;
    return !isGood;
}

// ---- Settings ------------------------------------------------------------------------------------------------------

static bool correctSettings(SchedulerSettings& row)
{
    const SchedulerSettings standard;
    // Accepts csAsClientLikes besides the numeric range. A value of 0 is in range for retries,
    // whereas for queryHours and retryMinutes the range begins at 1.
    const auto orClients = [](std::uint16_t value, std::uint32_t least) {
        return value == csAsClientLikes || isWithin(value, least, 9999);
    };
    bool isChanged = correct(row.sessionsPercent, row.sessionsPercent <= 100, standard.sessionsPercent);
    isChanged |= correct(row.eventDays, row.eventDays <= 9999, standard.eventDays);
    isChanged |= correct(row.randomizePercent, row.randomizePercent <= 50, standard.randomizePercent);
    isChanged |= correct(row.queryHours, orClients(row.queryHours, 1), standard.queryHours);
    isChanged |= correct(row.retries, orClients(row.retries, 0), standard.retries);
    isChanged |= correct(row.retryMinutes, orClients(row.retryMinutes, 1), standard.retryMinutes);
    isChanged |= correct(row.mode, row.mode <= SchedulingMode::prompted, standard.mode);
    isChanged |= correct(row.eventsDeletedBefore, isValidDate(row.eventsDeletedBefore, true), Date());
    isChanged |= correct(row.nextActionNumber, row.nextActionNumber >= 1, standard.nextActionNumber);
    isChanged |= correct(row.clientActionDays, row.clientActionDays <= 999, standard.clientActionDays);
    return isChanged;
}

void ScheduleAudit::checkSettings()
{
    SchedulerSettings row;
    // find gives false both for a missing row and for a failed read, so hasFailed must be asked
    // before the row is called missing. The same holds for the other lookups of this audit.
    if (!tables.find(schedulerSettings, row)) {
        if (!tables.hasFailed() && control.found(CS_AUDIT_NO_GLOBALS, CS_AUDIT_NO_GLOBALS_FIX))
            tables.insert(schedulerSettings, SchedulerSettings());
    } else if (correctSettings(row) && control.found(CS_AUD_INV_GLOBALS, CS_AUD_INV_GLOBALS_FIX)) {
        // Until here the corrections exist only in the local copy; without consent from the
        // control the table keeps its values.
        tables.replace(schedulerSettings, row);
    }
}

// ---- Schedules -----------------------------------------------------------------------------------------------------

static bool correctSets(Schedule& row)
{
    // The fault lies in how the sets work together, so no single one can be blamed and all four
    // are reset to values that fit each other.
    if (!row.isEnhanced() || !(csCountsTwice(row) || csLacksEndOfMonth(row) || csNeverComes(row))) return false;
    row.months = row.daysOfWeek = csAnyOf(2);
    row.daysOfMonth = csAnyOf(8);
    row.weeksOfMonth = csAnyOf(1);
    return true;
}

static bool correctTimes(Schedule& row)
{
    using enum TimeUnit;
    const Schedule standard;
    const bool hasSets = row.periodUnits == bySets;
    // csDaysBySets is a good value only together with the period unit bySets.
    bool isChanged = correct(row.dayOfWeek,
                             row.dayOfWeek <= csSaturday || isWithin(row.dayOfWeek, csAnyDay, csWeekend) ||
                                 (row.dayOfWeek == csDaysBySets && hasSets),
                             std::uint32_t{csAnyDay});
    isChanged |= correctSets(row);
    // The comparison relies on the order of TimeUnit, in which the units up to days can measure a
    // window. An indefinite window is allowed only for schedules that are not enhanced.
    const bool hasWindow = row.durationUnits <= days || (row.durationUnits == indefinite && !row.isEnhanced());
    // A repeating schedule needs a finite or indefinite window that is good in itself and fits its
    // period; minutes cannot be a period.
    const bool hasPeriod = row.isEnhanced() || row.periodUnits == once ||
                           (row.periodUnits <= years && row.periodUnits != minutes && hasWindow && csFitsPeriod(row));
    if (hasWindow && hasPeriod) return isChanged;
    // Window and period are replaced together, since a standard value for one need not fit the old
    // value of the other. An enhanced schedule keeps its period, which its sets define.
    row.duration = standard.duration;
    row.durationUnits = standard.durationUnits;
    if (row.isEnhanced()) return true;
    row.period = standard.period;
    row.periodUnits = standard.periodUnits;
    return true;
}

static bool correctValues(Schedule& row)
{
    const Schedule standard;
    const Date now = localDate();
    bool isChanged = correct(row.priority, isWithin(row.priority, 1, 10), standard.priority);
    isChanged |= correct(row.start, isValidDate(row.start), now);
    isChanged |= correct(row.expiration, isValidDate(row.expiration, false, true), foreverDate);
    isChanged |= correct(row.action, row.action <= ScheduleAction::imageRestore, standard.action);
    // Date and author are corrected as a pair: if either is bad, the row is marked as changed now
    // by the server console.
    if (correct(row.changed, isValidDate(row.changed) && !row.changedBy.empty(), now)) {
        row.changedBy = serverConsole;
        isChanged = true;
    }
    // correctTimes stands first so that it runs even if an earlier field was already corrected.
    return correctTimes(row) || isChanged;
}

void ScheduleAudit::checkSchedule(const Schedule& schedule)
{
    Schedule row = schedule;
    PolicyDomain domain{schedule.domain};
    // A server command belongs to no policy domain, so none is looked up for it.
    const bool isAtHome = schedule.isServerCommand() || tables.find(policyDomains, domain);
    // Must come before the test of isAtHome; otherwise a failed read would look like a missing
    // domain and the schedule would be deleted.
    if (tables.hasFailed()) return;
    if (!isAtHome) {
        if (control.found(CS_AUD_NO_DOMAIN, CS_AUD_NO_DOMAIN_FIX, row.name, row.domain)) tables.remove(schedules, row);
    } else if (correctValues(row) &&
               control.found(CS_AUD_INV_SCHEDATTS, CS_AUD_INV_SCHEDATTS_FIX, row.name, row.domain)) {
        tables.replace(schedules, row);
        // New times can move the next window, so the schedule is remembered for planning.
        changed.push_back(row);
    }
}

// ---- Associations and events ---------------------------------------------------------------------------------------

void ScheduleAudit::checkAssociation(const Association& row)
{
    Schedule schedule{row.domain, row.schedule};
    const bool isOfServer = row.domain == csServerDomain;
    const auto goes = [&](Message<Text, Text, Text> fault, Message<Text, Text, Text> corrected) {
        if (control.found(fault, corrected, row.schedule, row.domain)) tables.remove(associations, row);
    };
    if (!tables.find(schedules, schedule)) {
        if (!tables.hasFailed()) goes(CS_AUD_NO_SCHEDULE, CS_AUD_NO_SCHEDULE_FIX);
    } else if (isOfServer && row.node != csServerNode) {
        // Reported and counted by hand because this message takes the node's number. A server
        // command may be associated with csServerNode alone.
        outMsgf(control.fix ? CS_AUD_BAD_SCHEDCMD_ASSOC_FIX : CS_AUD_BAD_SCHEDCMD_ASSOC, std::to_string(row.node),
                row.domain, row.schedule);
        (control.fix ? control.corrections : control.faults)++;
        if (control.fix) tables.remove(associations, row);
    } else if (!isOfServer && !nodeDirectory.find(row.node)) {
        goes(CS_AUD_NO_NODE_ASSOC, CS_AUD_NO_NODE_ASSOC_FIX);
    } else if (!isValidDate(row.since) &&
               control.found(CS_AUDIT_INV_ASSOCUPDATE, CS_AUDIT_INV_ASSOCUPDATE_FIX, row.schedule, row.domain)) {
        // The true date is lost, so the association begins now. The walk over events then counts
        // the node only in windows that close later.
        tables.replace(associations, {row.domain, row.schedule, row.node, localDate(), serverConsole});
    }
}

void ScheduleAudit::checkEvent(const ScheduleEvent& event)
{
    // A date that is absent is good: an event need not have begun or ended.
    const auto isGood = [](const std::optional<Date>& date) { return !date || isValidDate(*date, true, true); };
    const std::string node = event.node == csServerNode ? "(ADMIN)" : admNodeNameForId(event.node);
    if (node.empty()) { // older releases kept the events of removed nodes
        // Deleted without a message and without being counted as a fault or correction.
        if (control.fix) tables.remove(scheduleEvents, event);
        return;
    }
    if (isValidDate(event.start) && isGood(event.begun) && isGood(event.completed) && isGood(event.deadline)) return;
    outMsgf(control.fix ? CS_AUDIT_BAD_SCHED_EVENT_FIX : CS_AUDIT_BAD_SCHED_EVENT, node, event.domain, event.schedule);
    (control.fix ? control.corrections : control.faults)++;
    // Bad dates cannot be worked out from the rest of the row, so the event is deleted, not
    // corrected.
    if (control.fix) tables.remove(scheduleEvents, event);
}

int ScheduleAudit::run()
{
    control.tell(CS_AUDIT_BEGIN);
    checkSettings();
    // Schedules come before associations: an association whose schedule is deleted here is then
    // found without one and goes too.
    for (const Schedule& row : tables.all(schedules)) checkSchedule(row);
    tables.each(associations, [this](const Association& row) { checkAssociation(row); });
    tables.each(promptAddresses, [this](const PromptAddress& row) {
        if (!nodeDirectory.find(row.node) && control.found(CS_AUD_NO_NODE_ADDR, CS_AUD_NO_NODE_ADDR_FIX))
            tables.remove(promptAddresses, row);
    });
    tables.each(scheduleEvents, [this](const ScheduleEvent& row) { checkEvent(row); });
    // Left until last, so that the plans rest on the corrected rows.
    for (const Schedule& row : changed) tables.write([&row](TmTxnDesc* txn) { return csPlanAnew(txn, row); });
    return tables.end();
}

int csAudit(AuditControl& control) { return ScheduleAudit(control).run(); }
