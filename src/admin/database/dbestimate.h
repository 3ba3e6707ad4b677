// What reorganizing the database would save, as ESTIMATE DBREORGSTATS found out the last time that it got through.
#pragma once

#include <cstdint>
#include <optional>

#include "kernel/date.h"

struct ReorgEstimate {
    std::uint32_t megabytes;
    Date made;
};
std::optional<ReorgEstimate> admGetReorgEstimate(); // null: nobody has estimated it yet
