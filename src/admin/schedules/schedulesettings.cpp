// The scheduler's SET commands.
#include "admin/schedules/schedulecommands.h"
#include "messages/schedule.h"
#include "schedule/cssettings.h"

namespace
{
// Changes the scheduler's stored settings by SET commands. A table gives the numeric commands
// their field, range and messages, so one handler serves them all, while SET SCHEDMODES has a
// handler of its own because it takes a word. Both handlers check the operand first and then call
// a shared template, which demands system authority, writes the one field within a change and
// tells the result.
struct SchedulerSetting {
    const char* command;
    std::uint16_t SchedulerSettings::*field;
    unsigned least, most;
    Message<Text, Text> refusal;
    Message<Int> isSet;
    Message<> isReset = {};                     // the message if no value is given
    std::optional<std::uint16_t> unlessGiven{}; // used if no value is given
};
} // namespace

using S = SchedulerSettings;
// Rows with a value for unlessGiven accept the command without an operand. SET CLIENTACTDURATION
// alone stores 5 and, having no isReset message, reports isSet with 5.
static constexpr SchedulerSetting all[] = {
    {"SET MAXSCHEDSESSIONS", &S::sessionsPercent, 0, 100, CS_INV_SCHSESSPCT, CS_SCHSESSPCT_SET},
    {"SET EVENTRETENTION", &S::eventDays, 0, 9999, CS_INV_EVENTRECRETN, CS_EVENTRECRETN_SET},
    {"SET RANDOMIZE", &S::randomizePercent, 0, 50, CS_INV_RANDOMIZE, CS_RANDOMIZE_SET},
    {"SET QUERYSCHEDPERIOD", &S::queryHours, 1, 9999, CS_INV_QRYSCHEDPER, CS_QRYSCHEDPER_SET, CS_QRYSCHEDPER_RESET,
     csAsClientLikes},
    {"SET MAXCMDRETRIES", &S::retries, 0, 9999, CS_INV_RETRIES, CS_RETRIES_SET, CS_RETRIES_RESET, csAsClientLikes},
    {"SET RETRYPERIOD", &S::retryMinutes, 1, 9999, CS_INV_RETRYPER, CS_RETRYPER_SET, CS_RETRYPER_RESET,
     csAsClientLikes},
    {"SET CLIENTACTDURATION", &S::clientActionDays, 0, 999, CS_INV_CLIENTACTDUR, CS_CLIENTACTDUR_SET, {}, 5},
};

template <typename Field, typename Tell>
static AdmRc change(const AdmCmdDesc& cmd, Field SchedulerSettings::*field, Field value, Tell tell)
{
    // Runs after the operand checks of both handlers, so a syntax error is reported before a lack
    // of authority.
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        SchedulerSettings settings;
        if (const AdmAnswer answer = csGetSettingsForChange(change, settings)) return admReply(cmd, answer);
        settings.*field = value;
        tell(change);
        return admReply(cmd, admAnswerOfTable(schedulerSettings.update(change, settings, field)));
    });
}

static AdmRc setNumber(AdmCmdDesc& cmd)
{
    // The result is used without a test for the end: only commands from this table are registered
    // with this handler, so a match exists.
    const SchedulerSetting& setting = *std::find_if(
        std::begin(all), std::end(all), [&cmd](const SchedulerSetting& one) { return one.command == cmd.name; });
    std::string text;
    if (const AdmRc rc = admOperands(cmd, setting.unlessGiven ? 0 : 1, {aText(text, SIZE_MAX)})) return rc;
    // The largest limit, 9999, has four digits. Longer text is refused even if its value would
    // fit: "00050" fails for SET RANDOMIZE although 50 is allowed.
    static constexpr std::size_t longest = 4;
    std::uint64_t number = setting.unlessGiven.value_or(0);
    if (!text.empty() && (text.size() > longest || !admTakeNumber(text, setting.least, setting.most, number)))
        return admRefuse(cmd, RC_SYNTAX, setting.refusal, text);
    // The cast loses nothing, as the limits and defaults in the table are at most 9999.
    return change(cmd, setting.field, static_cast<std::uint16_t>(number), [&](AdmChange& change) {
        if (text.empty() && setting.isReset.number)
            change.tell(setting.isReset);
        else
            change.tell(setting.isSet, number);
    });
}

static AdmRc csSetSchedModes(AdmCmdDesc& cmd)
{
    // Indexed by the value of SchedulingMode, so the order here must follow the enumeration.
    static constexpr Message<> told[] = {CS_SCHEDMODES_SET_ANY, CS_SCHEDMODES_SET_POLL, CS_SCHEDMODES_SET_PROMPT};
    std::string text;
    SchedulingMode mode = SchedulingMode::any;
    if (const AdmRc rc = admOperands(cmd, 1, {aText(text, SIZE_MAX)})) return rc;
    const AdmValue take = aWord<SchedulingMode>(mode, {{"ANY", 3, SchedulingMode::any},
                                                       {"POLLING", 2, SchedulingMode::polling},
                                                       {"PROMPTED", 2, SchedulingMode::prompted}});
    if (!take(text)) return admRefuse(cmd, RC_SYNTAX, CS_INV_SCHEDMODES, text);
    return change(cmd, &SchedulerSettings::mode, mode,
                  [&](AdmChange& change) { change.tell(told[static_cast<std::size_t>(mode)]); });
}

static const AdmCommands commands = [] {
    // Each temporary is destroyed at the end of its statement, so the constructor does the
    // registering and the object need not live on.
    for (const SchedulerSetting& setting : all) AdmCommands{{setting.command, setNumber}};
    return AdmCommands{{"SET SCHEDMODES", csSetSchedModes}};
}();
