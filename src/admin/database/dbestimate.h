// How much space a reorganization of the database would save, according to the last completed ESTIMATE DBREORGSTATS.
#pragma once

#include <cstdint>
#include <optional>

#include "kernel/date.h"

struct ReorgEstimate {
    std::uint32_t megabytes;
    Date made;
};
std::optional<ReorgEstimate> admGetReorgEstimate(); // null: there is no estimate
