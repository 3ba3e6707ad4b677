// Base of all row sources: the joined tables of a FROM list, a selection, groups, rows without duplicates, sorted rows.
// The values of the columns change in place with each row; the layers above refer to them.
#pragma once

#include <memory>

#include "sql/sqlnode.h"

enum class SqlFetch { row, end, failed };

struct SqlKey {
    int column;
    bool descending = false;
};

class SqlRows
{
public:
    explicit SqlRows(SqlRun& run) : run(run) {}
    SqlRows(const SqlRows&) = delete;
    virtual ~SqlRows() = default;

    SqlRun& run;
    std::vector<SqlColumn> columns; // not changed after binding
    std::vector<SqlKey> keys;       // the known sort order of the rows
    bool isUnique = false;          // no two rows are equal in all keys
    int sizeClass = 0;              // that of the largest table; 2: the table can have a row for each stored object
    bool isCorrelated = false;      // refers to an outer query, so its rows change with that query's rows

    // Moves before the first row, even if it is open: a subquery restarts for each row of the outer query, and keeps
    // the rows that it has cached. After a failure nothing stays open.
    virtual bool open() = 0;
    virtual SqlFetch next() = 0;
    virtual void close() = 0;
};

using SqlRowsPtr = std::unique_ptr<SqlRows>;

// Null: the status has the error. Without `duplicatesMatter` SELECT DISTINCT may leave duplicates.
SqlRowsPtr sqlBindSelect(const SqlSelectTree& tree, SqlRun& run, SqlScope& scope, bool duplicatesMatter = true);
SqlRowsPtr sqlBindStatement(const SqlStatementTree& tree, SqlRun& run);

// Expressions with a subquery: a value, EXISTS, ANY, ALL, and IN.
SqlNodePtr sqlBindSubquery(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place);
