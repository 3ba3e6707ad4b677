// What the commands on schedules share. A client schedule is named by its domain and its own name, a command of the
// server by its name alone; which one is meant, TYPE says or the operands that only one of them has.
#pragma once

#include <vector>

#include "command/admchange.h"
#include "schedule/csplan.h"

// ---- Operands ------------------------------------------------------------------------------------------------------

enum class ScheduleType { client, server };
AdmKeyword csTypeKeyword(std::optional<ScheduleType>& type);
AdmValue csActionValue(std::optional<ScheduleAction>& to);
template <typename Parse> AdmValue csMoment(std::optional<Date>& to, Parse parse)
{
    return [&to, parse](std::string_view text) { return parse(text, to.emplace(LocalDate())) == 0; };
}

struct ScheduleNames { // as they were typed, in capitals
    std::string first{}, second{};
};
// Which schedule these name. A client's needs both words, a command of the server one.
[[nodiscard]] AdmRc csTakeNames(const admCmdDesc& cmd, bool isOfServer, const ScheduleNames& names, Schedule& schedule);
[[nodiscard]] AdmRc csCheckName(const admCmdDesc& cmd, const std::string& name); // that something new can have

// For a change: the right to it, its domain and the schedule itself, which nobody else touches until the end.
[[nodiscard]] AdmRc csDemand(const admCmdDesc& cmd, const Schedule& schedule);
[[nodiscard]] AdmRc csLockForChange(const admCmdDesc& cmd, tmTxnDesc* txn, const Schedule& schedule);
[[nodiscard]] AdmRc csFind(const admCmdDesc& cmd, tmTxnDesc* txn, Schedule& schedule); // it must exist

// What is said of when and how it runs; nothing: it stays as it is.
struct ScheduleOperands {
    std::optional<ScheduleType> type{};
    std::optional<bool> isActive{}, isEnhanced{};
    std::optional<std::string> description{}, command{}, options{}, objects{};
    std::optional<ScheduleAction> action{};
    std::optional<std::uint16_t> priority{};
    std::optional<Date> startDate{}, startTime{}, expiration{};
    std::optional<std::uint32_t> duration{}, period{};
    std::optional<TimeUnit> durationUnits{}, periodUnits{};
    std::optional<std::string> dayOfWeek{}; // what it means depends on the style
    std::optional<DaySet> months{}, daysOfMonth{}, weeksOfMonth{};

    [[nodiscard]] AdmRc read(admCmdDesc& cmd, ScheduleNames& names);
    bool isOfServer() const { return type ? type == ScheduleType::server : command.has_value(); }
};
// Puts the operands into the schedule, which keeps what they leave out, and checks that it makes sense then.
[[nodiscard]] AdmRc csApply(const admCmdDesc& cmd, const ScheduleOperands& given, Schedule& schedule, bool isNew);

// The command of a schedule as this administrator may read it: there can be passwords in it.
std::string csShownCommand(const Schedule& schedule, std::string_view administrator);

// ---- The commands --------------------------------------------------------------------------------------------------

AdmRc csDefineSchedule(admCmdDesc& cmd);
AdmRc csUpdateSchedule(admCmdDesc& cmd);
AdmRc csCopySchedule(admCmdDesc& cmd);
AdmRc csDeleteSchedule(admCmdDesc& cmd);
AdmRc csQuerySchedule(admCmdDesc& cmd);

AdmRc csDefineAssoc(admCmdDesc& cmd);
AdmRc csDeleteAssoc(admCmdDesc& cmd);
AdmRc csQueryAssoc(admCmdDesc& cmd);

AdmRc csQueryEvent(admCmdDesc& cmd);
AdmRc csDeleteEvent(admCmdDesc& cmd);
