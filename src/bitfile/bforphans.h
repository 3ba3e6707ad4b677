// Finds superfluous copies in sequential pools: copies in deleted pools, duplicates within a copy pool, and data in
// copy pools that neither a primary pool nor the inventory has.
#pragma once

#include <atomic>
#include <functional>

#include "bitfile/bf.h"

struct BfOrphanSearch {
    bool repairs = false; // false: only reports what it would do
    std::function<bool()> mustEnd = nullptr;
    std::atomic<std::uint32_t> removed{0};
};
// Searches the pools and reports in the server's log. A repair continues where the last one stopped.
[[nodiscard]] BfRc bfRepairOrphans(BfOrphanSearch& search);
// The next repair starts at the first bitfile; `last` tells where it would have continued.
[[nodiscard]] BfRc bfResetOrphans(std::uint64_t& last);
