// The rows of the scheduler. A schedule says what nodes of its policy domain do, and in which windows of time.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "db/table.h"
#include "kernel/date.h"

inline constexpr const char* csServerDomain = "@ServerCmd@"; // of schedules of server commands
inline constexpr std::uint32_t csServerNode = 0;
inline constexpr const char* csServerNodeName = "@ServerAdmin@";
inline constexpr std::size_t csLongestName = 30;

enum class TimeUnit : std::uint32_t { // fixed: stored and sent, like the days and actions below
    seconds = 0,
    minutes = 1,
    hours = 2,
    days = 3,
    weeks = 4,
    months = 5,
    years = 6,
    indefinite = 7,
    once = 8,
    bySets = 9, // the schedule's sets of months, days and weeks say when
};
enum ScheduleDay : std::uint32_t { csSunday = 0, csSaturday = 6, csAnyDay = 99, csWeekday, csWeekend, csDaysBySets };
enum class ScheduleAction : std::uint32_t {
    incremental = 0,
    selective = 1,
    archive = 2,
    restore = 3,
    retrieve = 4,
    macro = 5,
    command = 6,
    serverCommand = 7,
    imageBackup = 8,
    imageRestore = 9,
};

// The months, days or weeks of an enhanced schedule. Fixed: stored and sent; bit 0 is the first byte's highest bit.
using DaySet = std::string;
inline constexpr unsigned csAny = 0;
inline constexpr unsigned csLastDay = 31; // the bit for a month's last day; 30: the day before it; 32: the first day
inline constexpr unsigned csFirstWeek = 1, csLastWeek = 5;
inline constexpr unsigned csOnWeekdays = 1, csOnWeekends = 2, csSun = 3;
inline bool csHas(const DaySet& set, unsigned bit) { return bit / 8 < set.size() && set[bit / 8] & (0x80 >> bit % 8); }
void csAdd(DaySet& set, unsigned bit); // the set must have room for the bit
bool csAllowsAny(const DaySet& set);   // true also for an empty set
DaySet csAnyOf(std::size_t bytes);

struct Schedule {
    std::string domain{}, name{}; // the key
    std::string description{};
    std::uint16_t priority = 5;
    Date start{};
    std::uint32_t dayOfWeek = csAnyDay;
    Date expiration = foreverDate;
    std::uint32_t duration = 1;
    TimeUnit durationUnits = TimeUnit::hours;
    std::uint32_t period = 1;
    TimeUnit periodUnits = TimeUnit::days;
    ScheduleAction action = ScheduleAction::incremental;
    // A server schedule has its command in `objects`. If it has come from a configuration manager, `options` tells
    // whether it is active at the manager.
    std::string options{}, objects{};
    Date changed{};
    std::string changedBy{}; // the administrator with whose rights a server command runs
    DaySet months{}, daysOfMonth{}, weeksOfMonth{}, daysOfWeek{};

    bool operator==(const Schedule&) const = default;
    bool isEnhanced() const { return periodUnits == TimeUnit::bySets && dayOfWeek == csDaysBySets; }
    bool isServerCommand() const { return domain == csServerDomain; }
    bool isGenerated() const { return name.starts_with('@'); } // by DEFINE CLIENTACTION
};
extern const Table<Schedule> schedules;

struct Association { // a node that runs a schedule; csServerNode: the server's command is active
    std::string domain{}, schedule{};
    std::uint32_t node = 0; // domain, schedule and node are the key
    Date since{};
    std::string changedBy{};
};
extern const Table<Association> associations;

struct PendingEntry { // the window that a node has to use next
    std::uint32_t node = 0;
    Date start{};
    std::string domain{}, schedule{}; // these four are the key
    std::uint16_t priority = 0;
    Date deadline{};
    std::optional<Date> unreported{}; // the previous window, if its work has not ended and this is not logged yet
    std::optional<std::uint32_t> affinity{}; // the id of the group of sessions that work for this window
};
extern const Table<PendingEntry> pendingEntries;

enum class EventStatus : std::uint32_t { // fixed: stored
    started = 1,
    restarted = 2,
    missed = 4,
    severed = 8,
    failed = 16,
    completed = 32,
    failedForGood = 64,
    inProgress = 128,
    future = 4096, // the values from here on are never stored
    pending = 8192,
    uncertain = 16384,
};
struct ScheduleEvent { // what became of a window
    std::uint32_t node = 0;
    std::string domain{}, schedule{};
    Date start{}; // these four are the key
    std::optional<Date> begun{}, completed{};
    Date deadline{};
    EventStatus status = EventStatus::started;
    std::int32_t result = 0;
    std::optional<std::uint32_t> isNoted{}; // it was logged that the work's end has not been reported

    bool isOpen() const
    {
        return status == EventStatus::started || status == EventStatus::restarted || status == EventStatus::inProgress;
    }
    bool hasEnded() const
    {
        return status == EventStatus::completed || status == EventStatus::failed ||
               status == EventStatus::failedForGood;
    }
};
extern const Table<ScheduleEvent> scheduleEvents;

inline constexpr std::uint16_t csAsClientLikes = 65535;
enum class SchedulingMode : std::uint32_t {
    any = 0,
    polling = 1,
    prompted = 2,
    promptedElsewhere = 3, // only sent, to a client that the server cannot call
};
struct SchedulerSettings { // one row
    std::string key = "CSGAKEY";
    std::uint16_t sessionsPercent = 50; // of all sessions
    std::uint16_t eventDays = 10;
    std::uint16_t randomizePercent = 25; // of a window
    std::uint16_t queryHours = csAsClientLikes, retries = csAsClientLikes, retryMinutes = csAsClientLikes;
    SchedulingMode mode = SchedulingMode::any;
    Date eventsDeletedBefore{};
    std::uint32_t nextActionNumber = 1;
    std::uint16_t clientActionDays = 5; // the duration of the windows of DEFINE CLIENTACTION; 0: without end
};
extern const Table<SchedulerSettings> schedulerSettings;

struct PromptAddress { // where a client wants to be called
    std::uint32_t node = 0;
    std::uint32_t method = 0;
    std::string address{}, port{};
};
extern const Table<PromptAddress> promptAddresses;
