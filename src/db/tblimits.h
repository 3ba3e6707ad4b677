// Limits for single columns, in addition to a scan's bounds.
#pragma once

#include "db/tb.h"

struct TbLimits { // the lowest and the highest wanted value of a column; null: no limit
    int column;
    TbColValue low{}, high{};
};
// Call it after tbSearchBounds. The scan may still return rows outside of these limits.
void tbSetScanLimits(TbHandle& table, std::span<const TbLimits> limits);
