// Shared by the parts of a query: the select list, and the steps on top of a FROM list.
#pragma once

#include "sql/sqlfrom.h"
#include "sql/sqlkept.h"

class SqlItems
{
public:
    [[nodiscard]] bool bind(const std::vector<SqlSelectItem>& items, std::span<const SqlColumn> from, SqlRun& run,
                            SqlScope& scope, std::vector<SqlColumn>& columns);
    [[nodiscard]] bool compute()
    {
        for (SqlNode* const node : computed)
            if (!node->get()) return false;
        return true;
    }
    void reset();
    int find(const SqlColumn* column) const; // the first item with this column; -1: none

    std::vector<SqlNodePtr> nodes;

private:
    std::vector<SqlNode*> computed;
};

// Adds a level with a query's columns to the scope. end() removes the level.
class SqlLevel
{
public:
    SqlLevel(SqlRun& run, SqlScope& scope, int token, std::span<const SqlColumn> columns);
    bool isThere() const { return pushed; } // false: too many nested queries
    void end(SqlRows& rows);                // records whether the expressions refer to an outer query

private:
    SqlScope& scope;
    const bool pushed;
};

SqlRowsPtr sqlBindGroups(const SqlSelectTree& tree, SqlRun& run, SqlScope& scope);
// Sorts the rows and removes duplicates.
SqlRowsPtr sqlBindOrder(const SqlStatementTree& tree, SqlRowsPtr rows, SqlRun& run);

bool sqlCheckWidth(SqlRun& run, int token, std::size_t columns); // false: too many columns for rows that are kept

std::vector<const SqlValue*> sqlValuesOf(std::span<const SqlColumn> columns);
