// What the parts of a query share: its select list, and the steps that are built on top of a FROM list.
#pragma once

#include "sql/sqlfrom.h"
#include "sql/sqlkept.h"

// The expressions behind SELECT. A plain column is handed through, and only the others are computed for each row.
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
    int find(const SqlColumn* column) const; // the first item that is this column; -1: none

    std::vector<SqlNodePtr> nodes;

private:
    std::vector<SqlNode*> computed;
};

// The level of a query's columns in the scope, while its expressions are bound.
class SqlLevel
{
public:
    SqlLevel(SqlRun& run, SqlScope& scope, int token, std::span<const SqlColumn> columns);
    bool isThere() const { return pushed; } // false: too many queries within each other
    void end(SqlRows& rows);                // notes whether the expressions refer to a query around this one

private:
    SqlScope& scope;
    const bool pushed;
};

SqlRowsPtr sqlBindGroups(const SqlSelectTree& tree, SqlRun& run, SqlScope& scope);
// With the duplicates removed when that is still to be done. The rows as they are when they have this order already.
SqlRowsPtr sqlBindOrder(const SqlStatementTree& tree, SqlRowsPtr rows, SqlRun& run);

bool sqlCheckWidth(SqlRun& run, int token, std::size_t columns); // of rows that are kept

std::vector<const SqlValue*> sqlValuesOf(std::span<const SqlColumn> columns);
