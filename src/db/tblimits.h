// Limits for a scan by columns that no key covers: most unwanted rows are skipped within their leaf, without copying
// them.
#pragma once

#include "db/tb.h"

struct tbLimits { // null: no limit
    int column;
    tbColValue low{}, high{};
};
// Call it after tbSearchBounds. The scan may still return some rows outside of these limits; on a storage agent it
// returns all.
void tbSetScanLimits(tbHandle& table, std::span<const tbLimits> limits);
