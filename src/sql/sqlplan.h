// Plans a FROM list: the order of its tables, and how the rows of each are found.
#pragma once

#include "sql/sqlfrom.h"

inline constexpr std::size_t sqlMaxTables = 63;

struct SqlCondition { // a part of WHERE; the parts are joined with AND
    const SqlTree* tree;
    SqlNode* node;
};

SqlPlan sqlPlan(const SqlRun& run, const SqlScope& scope, std::span<const std::unique_ptr<SqlTableScan>> scans,
                std::span<const SqlColumn> columns, std::span<const SqlCondition> conditions);
