/*
 * Imports client schedules, administrative schedules and the associations of nodes with client
 * schedules. Both schedule readers decode a record and build a definition with their own texts,
 * then hand it to takeSchedule, which adds the time window, defines or updates the schedule and
 * reports invalid numbers. A schedule that was left alone is noted in leftSchedules, and
 * readAssociation passes over its associations, so a schedule has to be read before them.
 * ScheduleWords holds the translated codes; a null word is omitted from the command and leads to a
 * message where the schedule needs it.
 */
#include "export/xiimportdefs.h"
#include "kernel/strings.h"
#include "messages/export.h"
#include "schedule/cstables.h"

// Fields are padded with zeros, so month 3 and day 7 end the text with "-03-07".
static std::string dayOf(const Date& date)
{
    return strFormat("%04d-%02d-%02d", date.fullYear(), date.month, date.day);
}

static std::string timeOf(const Date& date) { return strFormat("%02d:%02d:%02d", date.hour, date.minute, date.second); }

namespace
{
struct ScheduleWords { // the words for commands; null: the record has an invalid number
    explicit ScheduleWords(const XiSchedule& schedule)
        : duration(xiWordOf(XiWords::units, schedule.durationUnits)),
          period(xiWordOf(XiWords::units, schedule.periodUnits)), day(xiWordOf(XiWords::days, schedule.dayOfWeek)),
          action(xiWordOf(XiWords::actions, schedule.action))
    {
        // Durations and periods share one table of unit words, but 13 and 14 fit only durations,
        // and 15 and 16 only periods. A word found for the wrong use is set to null, so a period
        // in minutes is treated like an unknown code.
        static constexpr std::uint32_t indefinite = 13, minutes = 14, months = 15, once = 16;
        if (schedule.durationUnits == months || schedule.durationUnits == once) duration = nullptr;
        if (schedule.periodUnits == indefinite || schedule.periodUnits == minutes) period = nullptr;
    }
    const char* duration;
    const char* period;
    const char* day;
    const char* action;
};
} // namespace

static void addWindow(const XiSchedule& schedule, const ScheduleWords& words, XiDefinition& definition)
{
    definition.add("PRIORITY", schedule.priority)
        .add("STARTDATE", dayOf(schedule.start))
        .add("STARTTIME", timeOf(schedule.start))
        .add("EXPIRATION", schedule.expiration.isForever() ? "NEVER" : dayOf(schedule.expiration));
    // A style above 1 is omitted and handled as classic from here on; tellInvalid reports it.
    if (schedule.isEnhanced <= 1) definition.add("SCHEDSTYLE", schedule.isEnhanced ? "ENHANCED" : "CLASSIC");
    const bool isEnhanced = schedule.isEnhanced == 1;
    // For a classic schedule one invalid unit drops both duration and period. An enhanced schedule
    // needs only the duration. The test also ensures that period is not null where string_view
    // reads it below.
    if (words.duration && (words.period || isEnhanced)) {
        // An INDEFINITE duration has a unit but no number, and so has a ONETIME period.
        if (std::string_view(words.duration) != "INDEFINITE") definition.add("DURATION", schedule.duration);
        definition.add("DURUNITS", words.duration);
        if (!isEnhanced && std::string_view(words.period) != "ONETIME") definition.add("PERIOD", schedule.period);
        if (!isEnhanced) definition.add("PERUNITS", words.period);
    }
    // A classic schedule has one day, translated from its code; an enhanced one takes DAYOFWEEK
    // from the daysOfWeek text instead.
    if (!isEnhanced && words.day) definition.add("DAYOFWEEK", words.day);
    definition.addGiven("MONTH", schedule.months)
        .addGiven("DAYOFMONTH", schedule.daysOfMonth)
        .addGiven("WEEKOFMONTH", schedule.weeksOfMonth)
        .addGiven("DAYOFWEEK", schedule.daysOfWeek);
}

// Messages for values that no schedule can have: in a preview, for a new schedule, and in an update.
namespace
{
struct Invalid {
    // Messages about client schedules also name the domain, so they need one more parameter than
    // those about server schedules.
    Message<Text, Text, Text> ofClients[3];
    Message<Text, Text> ofServer[3];
};
} // namespace
// Fills the server half of invalidAction, which is not read because tellInvalid reports actions
// for client schedules only.
static constexpr Message<Text, Text> none{0};
static constexpr Invalid invalidAction{
    {XI_IMP_INV_SCHED_ACTION, XI_IMP_INV_SCHED_ACTION_DEF, XI_IMP_INV_SCHED_ACTION_UPD}, {none, none, none}};
static constexpr Invalid invalidUnits{
    {XI_IMP_INV_SCHED_DU_PU, XI_IMP_INV_SCHED_DU_PU_DEF, XI_IMP_INV_SCHED_DU_PU_UPD},
    {XI_IMP_INV_ADMIN_SCHED_DU_PU, XI_IMP_INV_ADMIN_SCHED_DU_PU_DEF, XI_IMP_INV_ADMIN_SCHED_DU_PU_UPD}};
static constexpr Invalid invalidDay{
    {XI_IMP_INV_SCHED_DOW, XI_IMP_INV_SCHED_DOW_DEF, XI_IMP_INV_SCHED_DOW_UPD},
    {XI_IMP_INV_ADMIN_SCHED_DOW, XI_IMP_INV_ADMIN_SCHED_DOW_DEF, XI_IMP_INV_ADMIN_SCHED_DOW_UPD}};
static constexpr Invalid invalidStyle{
    {XI_IMP_INV_SCHED_STYLE, XI_IMP_INV_SCHED_STYLE_DEF, XI_IMP_INV_SCHED_STYLE_UPD},
    {XI_IMP_INV_ADMIN_SCHED_STYLE, XI_IMP_INV_ADMIN_SCHED_STYLE_DEF, XI_IMP_INV_ADMIN_SCHED_STYLE_UPD}};

// Repeats the conditions under which addWindow and takeSchedule omit a word, so a change there has
// to be made here too.
static void tellInvalid(XiParms& parms, const XiSchedule& schedule, const ScheduleWords& words, XiOutcome outcome)
{
    const bool isOfServer = schedule.domain == csServerDomain, isEnhanced = schedule.isEnhanced == 1;
    const auto tell = [&](const Invalid& messages) {
        if (isOfServer)
            xiTellInvalid(parms, outcome, messages.ofServer, schedule.name);
        else
            xiTellInvalid(parms, outcome, messages.ofClients, schedule.name, schedule.domain);
    };
    if (!words.action && !isOfServer) tell(invalidAction);
    if (!words.duration || (!words.period && !isEnhanced)) tell(invalidUnits);
    if (!words.day && !isEnhanced) tell(invalidDay);
    if (schedule.isEnhanced > 1) tell(invalidStyle);
}

static XiRc takeSchedule(XiImport& import, const XiSchedule& schedule, XiDefinition definition)
{
    XiOutcome outcome;
    bool exists = false;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = definitions.activate()) return rc;
    if (const XiRc rc = xiLookFor(schedules, {schedule.domain, schedule.name}, exists)) return rc;
    const ScheduleWords words(schedule);
    // Takes the caller's texts out so that the window words come first and texts such as OBJECTS
    // or CMD come last. TYPE is part of the name and does not move.
    const std::vector<std::string> texts = std::exchange(definition.words, {});
    addWindow(schedule, words, definition);
    // An administrative schedule has its command in CMD and gets no ACTION.
    if (words.action && schedule.domain != csServerDomain) definition.add("ACTION", words.action);
    definition.words.insert(definition.words.end(), texts.begin(), texts.end());
    if (const XiRc rc = definitions.defineOrUpdate(definition, exists, outcome)) return rc;
    if (!xiIsDone(outcome)) {
        // Keeps readAssociation from adding nodes to a schedule that this import did not define or
        // update.
        definitions.leftSchedules.emplace(schedule.domain, schedule.name);
        return xiOk;
    }
    tellInvalid(import.parms, schedule, words, outcome);
    definitions.count(xiSchedules);
    return xiOk;
}

static XiRc readSchedule(XiImport& import)
{
    XiSchedule schedule;
    if (const XiRc rc = xiRead(import, xiScheduleLayout, schedule)) return rc;
    if (!XiDefinitions::of(import).fits(import.parms.domains, schedule.domain)) return xiOk;
    outMsgf(XI_OP_PROC_SCHEDULE, import.parms.command, schedule.name, schedule.domain);
    XiDefinition definition{"DEFINE SCHEDULE", "UPDATE SCHEDULE",
                            xiWords({schedule.domain, schedule.name}) + " TYPE=CLIENT"};
    definition.add("DESCRIPTION", schedule.description)
        .add("OPTIONS", schedule.options)
        .add("OBJECTS", schedule.objects);
    return takeSchedule(import, schedule, std::move(definition));
}

static XiRc readAdminSchedule(XiImport& import)
{
    XiSchedule schedule;
    if (const XiRc rc = xiRead(import, xiAdminScheduleLayout, schedule)) return rc;
    // takeSchedule needs this domain as the look-up key, and to choose the messages and omit
    // ACTION.
    schedule.domain = csServerDomain;
    // Has to succeed before objects is used as the text of CMD; otherwise the record fails and no
    // schedule is defined.
    if (!xiShowCommand(schedule)) {
        outMsgf(XI_SECRET_UNREADABLE, import.parms.command, schedule.name);
        return xiInternal;
    }
    outMsgf(XI_OP_PROC_ADMIN_SCHEDULE, import.parms.command, schedule.name);
    XiDefinition definition{"DEFINE SCHEDULE", "UPDATE SCHEDULE", xiWords({schedule.name}) + " TYPE=ADMINISTRATIVE"};
    definition.add("ACTIVE", schedule.isActive ? "YES" : "NO")
        .add("DESCRIPTION", schedule.description)
        .add("CMD", schedule.objects);
    return takeSchedule(import, schedule, std::move(definition));
}

static XiRc readAssociation(XiImport& import)
{
    XiAssociation one;
    XiDefinitions& definitions = XiDefinitions::of(import);
    if (const XiRc rc = xiRead(import, xiAssociationLayout, one)) return rc;
    if (!definitions.fits(import.parms.domains, one.domain)) return xiOk;
    if (definitions.leftSchedules.contains({one.domain, one.schedule})) return xiOk;
    const std::string command = "DEFINE ASSOCIATION " + xiWords({one.domain, one.schedule, one.node});
    // Both answers are accepted, so an association that exists already, or one that names
    // something missing, does not end the import.
    if (const XiRc rc = import.parms.preview ? xiOk : definitions.give(command, {RC_EXISTS, RC_NOTFOUND})) return rc;
    // emplace reports true only for a new entry, so a schedule with three missing nodes gets one
    // message, not three.
    if (definitions.answer == RC_NOTFOUND && definitions.withoutNodes.emplace(one.domain, one.schedule).second)
        outMsgf(XI_SCHEDULE_LACKS_NODES, one.schedule, one.domain);
    definitions.count();
    return xiOk;
}

// ---- Record types --------------------------------------------------------------------------------------------------

static constexpr unsigned ofPolicy = xiIn(XiKind::server, XiKind::policy);
// Administrative schedules lie outside the policy domains, so they are listed for the server kind
// only.
static constexpr XiRecordRow rows[] = {
    {XiType::schedule, "Client Schedule", ofPolicy, readSchedule},
    {XiType::association, "Schedule Association", ofPolicy, readAssociation},
    {XiType::adminSchedule, "Admin Schedule", xiIn(XiKind::server), readAdminSchedule},
};
// Registers the rows during static initialization, as a side effect of setting the variable.
static const bool areRegistered = (xiRegisterRecords(rows), true);
