// Limits for single columns, in addition to a scan's bounds.
#pragma once

#include "db/tb.h"

struct tbLimits { // the lowest and the highest wanted value of a column; null: no limit
    int column;
    tbColValue low{}, high{};
};
// Call it after tbSearchBounds. The scan may still return rows outside of these limits.
void tbSetScanLimits(tbHandle& table, std::span<const tbLimits> limits);
