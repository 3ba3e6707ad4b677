// Copies that sequential pools keep for nobody: in a pool that is gone, a second one in the same copy pool, or of data
// that neither a primary pool nor the inventory has any more. Interrupted repairs and old databases leave such behind.
#pragma once

#include <atomic>
#include <functional>

#include "bitfile/bf.h"

struct BfOrphanSearch {
    bool repairs = false;                    // else it only tells what it would do
    std::function<bool()> mustEnd = nullptr; // asked between two steps
    std::atomic<std::uint32_t> removed{0};
};
// Tells on the console what it finds. A repair goes on behind the bitfile where the last one has stopped. bfCancelled.
[[nodiscard]] BfRc bfRepairOrphans(BfOrphanSearch& search);
// The next repair begins with the first bitfile again; `last` is the one behind which it would have begun.
[[nodiscard]] BfRc bfResetOrphans(std::uint64_t& last);
