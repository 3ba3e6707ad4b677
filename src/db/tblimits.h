// For whoever looks for few rows by columns that no key finds: a scan passes over most of the others where they lie.
#pragma once

#include "db/tb.h"

struct tbLimits { // null: there is no such limit
    int column;
    tbColValue low{}, high{};
};
// After tbSearchBounds. Nobody wants rows outside of these limits; some may come all the same, on a storage agent all.
void tbStayWithin(tbHandle& table, std::span<const tbLimits> limits);
