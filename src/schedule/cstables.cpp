// The scheduler's tables. Existing databases know them by these names, even by the misspelled "Schedule.Assocation".
#include "schedule/cstables.h"

void csAdd(DaySet& set, unsigned bit) { set.at(bit / 8) = static_cast<char>(set.at(bit / 8) | (0x80 >> bit % 8)); }

bool csAllowsAny(const DaySet& set) { return csHas(set, csAny) || set.find_first_not_of('\0') == DaySet::npos; }

DaySet csAnyOf(std::size_t bytes)
{
    DaySet set(bytes, '\0');
    csAdd(set, csAny);
    return set;
}

const Table<Schedule> schedules{
    "Schedules", 2, {&Schedule::domain,        &Schedule::name,        &Schedule::description,  &Schedule::priority,
                     &Schedule::start,         &Schedule::dayOfWeek,   &Schedule::expiration,   &Schedule::duration,
                     &Schedule::durationUnits, &Schedule::period,      &Schedule::periodUnits,  &Schedule::action,
                     &Schedule::options,       &Schedule::objects,     &Schedule::changed,      &Schedule::changedBy,
                     &Schedule::months,        &Schedule::daysOfMonth, &Schedule::weeksOfMonth, &Schedule::daysOfWeek}};

static const bool isHidden = schedules.hide(&Schedule::objects); // commands can have passwords

const Table<Association> associations{"Schedule.Assocation",
                                      3,
                                      {&Association::domain, &Association::schedule, &Association::node,
                                       &Association::since, &Association::changedBy, nullptr, nullptr, nullptr,
                                       nullptr}};

const Table<PendingEntry> pendingEntries{"Schedule.Pending",
                                         4,
                                         {&PendingEntry::node, &PendingEntry::start, &PendingEntry::domain,
                                          &PendingEntry::schedule, &PendingEntry::priority, &PendingEntry::deadline,
                                          &PendingEntry::unreported, &PendingEntry::affinity, nullptr, nullptr}};

const Table<ScheduleEvent> scheduleEvents{"Schedule.Event",
                                          4,
                                          {&ScheduleEvent::node, &ScheduleEvent::domain, &ScheduleEvent::schedule,
                                           &ScheduleEvent::start, &ScheduleEvent::begun, &ScheduleEvent::completed,
                                           &ScheduleEvent::deadline, &ScheduleEvent::status, &ScheduleEvent::result,
                                           &ScheduleEvent::isNoted, nullptr, nullptr, nullptr}};

const Table<SchedulerSettings> schedulerSettings{
    "Scheduler.Attributes",
    1,
    {&SchedulerSettings::key, &SchedulerSettings::sessionsPercent, &SchedulerSettings::eventDays,
     &SchedulerSettings::randomizePercent, &SchedulerSettings::queryHours, &SchedulerSettings::retries,
     &SchedulerSettings::retryMinutes, &SchedulerSettings::mode, &SchedulerSettings::eventsDeletedBefore,
     &SchedulerSettings::nextActionNumber, &SchedulerSettings::clientActionDays, nullptr, nullptr}};

const Table<PromptAddress> promptAddresses{"Schedule.Node.Addresses",
                                           1,
                                           {&PromptAddress::node, &PromptAddress::method, &PromptAddress::address,
                                            &PromptAddress::port, nullptr, nullptr, nullptr, nullptr, nullptr}};
