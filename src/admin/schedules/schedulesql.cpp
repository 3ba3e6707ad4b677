// Schedules, their associations and events as SQL tables.
#include "accounts/node.h"
#include "admin/schedules/schedulecommands.h"
#include "admin/sql/sqlmanaged.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "kernel/pattern.h"
#include "schedule/csevents.h"
#include "schedule/cssettings.h"
#include "schedule/cswords.h"
#include "sql/sqldate.h"

// ---- Values --------------------------------------------------------------------------------------------------------

static void sqlGive(SqlValue& value, const SqlDate& date) { value.setDate(date); }
// These overloads let the functions below return a date or a time of day as the value of a column.
static void sqlGive(SqlValue& value, const SqlTime& time) { value.setTime(time); }

// Drops the time of day. The year is narrowed to the 16 bits that SqlDate has for it.
static SqlDate dayOf(const Date& date) { return {static_cast<std::int16_t>(date.fullYear()), date.month, date.day}; }

// STARTDATE and STARTTIME are two halves of the one stored start.
static SqlDate startDate(const Schedule& s) { return dayOf(s.start); }
static SqlTime startTime(const Schedule& s) { return {s.start.hour, s.start.minute, s.start.second}; }
static std::optional<SqlDate> expiration(const Schedule& s)
{
    // A schedule that never expires shows null, not the stored date that stands for forever.
    return s.expiration.isForever() ? std::nullopt : std::optional(dayOf(s.expiration));
}
// A stored 0 becomes null in DURATION and PERIOD, so a query can tell "none" from a number by IS
// NULL.
static std::optional<std::uint32_t> unlessZero(std::uint32_t number)
{
    return number ? std::optional(number) : std::nullopt;
}
static std::optional<std::uint32_t> duration(const Schedule& s) { return unlessZero(s.duration); }
static std::optional<std::uint32_t> period(const Schedule& s) { return unlessZero(s.period); }
static const char* durationUnits(const Schedule& s) { return csTimeUnitText(s.durationUnits); }
// Enhanced schedules show empty text here, whatever units are stored. Classic ones show the text
// of their units.
static const char* periodUnits(const Schedule& s) { return s.isEnhanced() ? "" : csTimeUnitText(s.periodUnits); }
static const char* action(const Schedule& s) { return csActionText(s.action); }
static const char* style(const Schedule& s) { return s.isEnhanced() ? "ENHANCED" : "CLASSIC"; }
static std::string dayOfWeek(const Schedule& s)
{
    // An enhanced schedule holds a set of weekdays, a classic one a single choice, in different
    // fields. The style decides which field is read.
    return s.isEnhanced() ? csFormatDaysOfWeek(s.daysOfWeek, SetWords::forPeople) : csDayOfWeekText(s.dayOfWeek);
}
// The three enhanced columns are formatted for classic schedules as well; there is no test of the
// style.
static std::string months(const Schedule& s) { return csFormatMonths(s.months, SetWords::forPeople); }
static std::string daysOfMonth(const Schedule& s) { return csFormatDaysOfMonth(s.daysOfMonth); }
static std::string weeksOfMonth(const Schedule& s) { return csFormatWeeksOfMonth(s.weeksOfMonth, SetWords::forPeople); }

// Passwords are always masked, since the reader's authority is not known here.
static std::string command(const Schedule& s) { return admMaskPasswords(s.objects); }
// Needs the transaction of the running query, which it gets through SqlMore, because whether a
// schedule is active is not taken from the row itself.
static const char* activity(const Schedule& s, SqlMore& more) { return csIsActive(more.txn, s.name) ? "YES" : "NO"; }

static std::string nodeName(const Association& one) { return admNodeNameForId(one.node); }
// This filter and the next are exact opposites, so each schedule appears in one of the two
// schedule tables and never in both. Keep them so when changing either.
static bool isOfServer(const Schedule& s) { return s.isServerCommand(); }
static bool isOfClients(const Schedule& s) { return !s.isServerCommand(); }
// Associations in the server's own domain are left out of the ASSOCIATIONS table.
static bool isOfNode(const Association& one) { return one.domain != csServerDomain; }

// ---- Events --------------------------------------------------------------------------------------------------------

namespace
{
// Supplies EVENTS from an event walk instead of a scan of stored records. reset() must come before
// next(), as there is no walk until then. The reader keeps a single event, so a row handed out by
// next() is overwritten by the following call.
class EventReader final : public SqlReader<ShownEvent>
{
public:
    explicit EventReader(TmTxnDesc* txn) : txn(txn) {}
    // The SqlFrom argument is not used: each reset starts again at the beginning of the whole
    // period, for all domains and schedules.
    int reset(const SqlFrom&) override
    {
        EventQuestion question;
        question.domains = question.schedules = encodePattern("*");
        question.end = endOfDay(localDate());
        // With eventDays at 10, on 20 May the period runs from the start of 10 May to the end of
        // 20 May, so today is covered besides the 10 days before it. The end has to be set first,
        // since the beginning is counted from it.
        question.begin = beginOfDay(addDays(question.end, -int{csGetSettings().eventDays}));
        // Replaces the walk of an earlier reset, so the same reader can be run through more than
        // once.
        walk.emplace(txn, question);
        return sqlOk;
    }
    int next(const ShownEvent*& row) override
    {
        const TbRc rc = walk->next(event);
        // The row is set even at the end or on an error, so the caller must look at the returned
        // code before using it.
        row = &event;
        // Running out of events is the normal end, not a fault. Other codes are reported under the
        // name of the stored events table.
        return rc == tbOk ? int{sqlOk} : rc == tbNotFound ? int{sqlEnd} : sqlTableFault(rc, scheduleEvents.name);
    }

private:
    TmTxnDesc* const txn;
    std::optional<CsEventWalk> walk;
    ShownEvent event;
};
} // namespace

using E = const ShownEvent&;
// Events of the server itself show empty text for domain and node, in place of the internal names.
static std::string domainOf(E e) { return e.node == csServerNode ? "" : e.domain; }
static std::string nodeOf(E e) { return e.node == csServerNode ? "" : e.nodeName; }
static const char* statusOf(E e) { return csStatusRow(e.status).text; }
// Null until the event has ended, so that an unfinished event is not taken for one with a result
// of 0.
static std::optional<std::int32_t> resultOf(E e) { return e.hasEnded() ? std::optional(e.result) : std::nullopt; }
static std::string reasonOf(E e) { return e.hasEnded() ? outGetMsgText(csReason(e)) : ""; }
static std::optional<Date> completedAt(E e)
{
    // A recorded completion wins. A missed event without one shows its deadline instead: missed
    // with a deadline of 10:00 gives 10:00, while an event of another status without a completion
    // gives null.
    return e.completed || e.status != EventStatus::missed ? e.completed : std::optional(e.deadline);
}

// ---- The tables ----------------------------------------------------------------------------------------------------

int sqlDeclareSchedules(SqlDb& db)
{
    // The table descriptions are static: they are built on the first call and stay alive after
    // this function returns. The filter at the end restricts the shared schedules table to client
    // schedules.
    static const SqlRecords<Schedule> ofClients{
        "CLIENT_SCHEDULES",
        schedules,
        {{"DOMAIN_NAME", &Schedule::domain},
         {"SCHEDULE_NAME", &Schedule::name},
         {"DESCRIPTION", &Schedule::description},
         {"ACTION", action},
         {"OPTIONS", &Schedule::options},
         {"OBJECTS", &Schedule::objects},
         {"PRIORITY", &Schedule::priority},
         {"STARTDATE", startDate},
         {"STARTTIME", startTime},
         {"DURATION", duration},
         {"DURUNITS", durationUnits},
         {"PERIOD", period},
         {"PERUNITS", periodUnits},
         {"DAYOFWEEK", dayOfWeek},
         {"EXPIRATION", expiration},
         {"CHG_TIME", &Schedule::changed},
         {"CHG_ADMIN", &Schedule::changedBy},
         {"PROFILE", sqlProfilesOf<Schedule>(CcType::domain, &Schedule::domain)},
         {"SCHED_STYLE", style},
         {"ENH_MONTH", months},
         {"DAYOFMONTH", daysOfMonth},
         {"WEEKOFMONTH", weeksOfMonth}},
        isOfClients};
    // Reads the same stored table through the opposite filter. There is no DOMAIN_NAME column, the
    // stored objects appear as COMMAND with passwords masked, and PROFILE is looked up by schedule
    // name instead of domain.
    static const SqlRecords<Schedule> ofServer{
        "ADMIN_SCHEDULES",
        schedules,
        {{"SCHEDULE_NAME", &Schedule::name},
         {"DESCRIPTION", &Schedule::description},
         {"COMMAND", command},
         {"PRIORITY", &Schedule::priority},
         {"STARTDATE", startDate},
         {"STARTTIME", startTime},
         {"DURATION", duration},
         {"DURUNITS", durationUnits},
         {"PERIOD", period},
         {"PERUNITS", periodUnits},
         {"DAYOFWEEK", dayOfWeek},
         {"EXPIRATION", expiration},
         {"ACTIVE", activity},
         {"CHG_TIME", &Schedule::changed},
         {"CHG_ADMIN", &Schedule::changedBy},
         {"PROFILE", sqlProfilesOf<Schedule>(CcType::adminSchedule, &Schedule::name)},
         {"SCHED_STYLE", style},
         {"ENH_MONTH", months},
         {"DAYOFMONTH", daysOfMonth},
         {"WEEKOFMONTH", weeksOfMonth}},
        isOfServer};
    // An association stores the node's id, so NODE_NAME is looked up for the row.
    static const SqlRecords<Association> nodesOfSchedules{"ASSOCIATIONS",
                                                          associations,
                                                          {{"DOMAIN_NAME", &Association::domain},
                                                           {"SCHEDULE_NAME", &Association::schedule},
                                                           {"NODE_NAME", nodeName},
                                                           {"CHG_TIME", &Association::since},
                                                           {"CHG_ADMIN", &Association::changedBy}},
                                                          isOfNode};
    // Has no stored table behind it: the function makes a reader bound to the transaction it is
    // given.
    static const SqlRecords<ShownEvent> events{"EVENTS",
                                               [](TmTxnDesc* txn) { return std::make_unique<EventReader>(txn); },
                                               {{"SCHEDULED_START", &ShownEvent::start},
                                                {"ACTUAL_START", &ShownEvent::begun},
                                                {"DOMAIN_NAME", domainOf},
                                                {"SCHEDULE_NAME", &ShownEvent::schedule},
                                                {"NODE_NAME", nodeOf},
                                                {"STATUS", statusOf},
                                                {"RESULT", resultOf},
                                                {"REASON", reasonOf},
                                                {"COMPLETED", completedAt}}};
    return sqlDeclareAll(db, ofClients, ofServer, nodesOfSchedules, events);
}
