// What people can ask about the activity log and the summary: QUERY ACTLOG, and the rows of the SQL tables ACTLOG and
// SUMMARY.
#pragma once

#include <functional>
#include <optional>

#include "command/admtables.h"

// By the columns of the SQL tables. What is not there is null.
struct ActlogRow {
    Date dateTime{};
    std::uint32_t msgno = 0;
    std::optional<int> severity{}; // 0 I, 1 W, 2 E, 3 S, 4 D
    std::string message{}, originator{};
    std::optional<std::string> nodeName{}, ownerName{}, schedName{}, domainName{};
    std::optional<std::uint32_t> sessId{};
    std::optional<std::string> serverName{};
    std::optional<std::uint32_t> session{}, process{};
};
struct SummaryRow {
    Date startTime{}, endTime{};
    std::string activity{};
    std::uint32_t number = 0;
    std::optional<std::string> entity{}, commMeth{}, address{}, scheduleName{};
    std::uint64_t examined = 0, affected = 0, failed = 0, bytes = 0;
    std::uint32_t idle = 0, mediaWait = 0, processes = 0;
    int successful = 2; // 0 no, 1 yes, 2 nobody knows
    std::optional<std::string> volumeName{}, driveName{}, libraryName{}, lastUse{};
    std::optional<std::uint32_t> commWait{}, offsiteVolumes{};
};

// Gives the rows from this time on, in their order, until the routine answers false. TbRc.
[[nodiscard]] int admACTLOG(tmTxnDesc* txn, Date from, const std::function<bool(const ActlogRow&)>& take);
[[nodiscard]] int admSUMMARY(tmTxnDesc* txn, Date from, const std::function<bool(const SummaryRow&)>& take);
