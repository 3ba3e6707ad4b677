// Estimates the size of the database if all rows were written anew without gaps.
#pragma once

#include <cstdint>

#include "log/lvm.h"
#include "process/process.h"

struct DbObjDesc;

struct TbReorgEstimate {
    std::uint32_t tables = 0;
    std::uint64_t partitions = 0; // groups of leaves with the same partition columns
    std::uint64_t rows = 0, leafPages = 0, densePages = 0;
    std::uint64_t savedMegabytes() const { return (leafPages - std::min(leafPages, densePages)) / lvmPagesPerMB; }
};

struct TbEstimateStatus : ProcStatus { // the items are leaf pages
    std::atomic<std::uint32_t> tables{0}, tablesDone{0};
};

// Reads the leaves of the tables. False: cancelled.
[[nodiscard]] bool tbEstimateReorg(TbEstimateStatus& status, TbReorgEstimate& estimate);
// Adds one table to the estimate. False: cancelled.
[[nodiscard]] bool tbEstimateTable(DbObjDesc& table, TbEstimateStatus& status, TbReorgEstimate& estimate);
