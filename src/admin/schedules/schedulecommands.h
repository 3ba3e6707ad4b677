// Shared by the commands on schedules. A client schedule is named by its domain and its own name, a server command's
// schedule by its name alone.
#pragma once

#include "command/change.h"
#include "schedule/csplan.h"

enum class ScheduleType { client, server };
AdmKeyword csTypeKeyword(std::optional<ScheduleType>& type);
AdmValue csActionValue(std::optional<ScheduleAction>& to);

struct ScheduleNames { // in capitals
    std::string first{}, second{};
};
// Sets the schedule's key from the names.
[[nodiscard]] AdmRc csTakeNames(const AdmCmdDesc& cmd, bool isOfServer, const ScheduleNames& names, Schedule& schedule);

// csDemand checks the right to change a schedule. csLockForChange locks the schedule and its policy domain, if any.
[[nodiscard]] AdmRc csDemand(const AdmCmdDesc& cmd, const Schedule& schedule);
[[nodiscard]] AdmRc csLockForChange(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Schedule& schedule);
[[nodiscard]] AdmRc csFind(const AdmCmdDesc& cmd, TmTxnDesc* txn, Schedule& schedule); // reports a missing schedule

struct ScheduleOperands {
    std::optional<ScheduleType> type{};
    std::optional<bool> isActive{}, isEnhanced{};
    std::optional<std::string> description{}, command{}, options{}, objects{};
    std::optional<ScheduleAction> action{};
    std::optional<std::uint16_t> priority{};
    Date start = localDate();
    bool hasStartDate = false, hasStartTime = false;
    std::optional<Date> expiration{};
    std::optional<std::uint32_t> duration{}, period{};
    std::optional<TimeUnit> durationUnits{}, periodUnits{};
    std::optional<std::string> dayOfWeek{}; // its meaning depends on the style
    std::optional<DaySet> months{}, daysOfMonth{}, weeksOfMonth{};

    [[nodiscard]] AdmRc read(AdmCmdDesc& cmd, ScheduleNames& names);
    bool isOfServer() const { return type ? type == ScheduleType::server : command.has_value(); }
};
// Applies the given operands to the schedule, and checks that the result is consistent.
[[nodiscard]] AdmRc csApply(const AdmCmdDesc& cmd, const ScheduleOperands& given, Schedule& schedule, bool isNew);
