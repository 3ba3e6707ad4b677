// Base of all row sources. The values of the columns change in place with each row.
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
    int sizeClass = 0;              // that of the largest table
    bool isCorrelated = false;      // refers to an outer query

    // Moves before the first row, even if the row source is open already. After a failure nothing stays open.
    virtual bool open() = 0;
    virtual SqlFetch next() = 0;
    virtual void close() = 0;
};

using SqlRowsPtr = std::unique_ptr<SqlRows>;

// Null: the status has the error. Without `duplicatesMatter`, SELECT DISTINCT may return duplicates.
SqlRowsPtr sqlBindSelect(const SqlSelectTree& tree, SqlRun& run, SqlScope& scope, bool duplicatesMatter = true);
SqlRowsPtr sqlBindStatement(const SqlStatementTree& tree, SqlRun& run);

SqlNodePtr sqlBindSubquery(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place);
