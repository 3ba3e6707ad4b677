// Whatever delivers rows: the joined tables of a FROM list, a selection, groups, rows without duplicates, sorted rows.
// The values of its columns change in place with every row; what lies above refers to them.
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
    std::vector<SqlColumn> columns; // fixed once it is bound
    std::vector<SqlKey> keys;       // the order in which the rows come, as far as it is known
    bool isUnique = false;          // no two rows are equal in all keys
    int sizeClass = 0;              // the largest of the tables below: 2 can have a row for each stored object
    bool isCorrelated = false;      // refers to a query around it, so its rows change with that one's

    // Goes before the first row, also when it was open already: a subquery begins anew for each row around it, and what
    // it has learnt from its tables stays. A failure leaves nothing open.
    virtual bool open() = 0;
    virtual SqlFetch next() = 0;
    virtual void close() = 0;
};

using SqlRowsPtr = std::unique_ptr<SqlRows>;

// Null: the status tells the error. Who only asks whether a value is among the rows needs no duplicates removed.
SqlRowsPtr sqlBindSelect(const SqlSelectTree& tree, SqlRun& run, SqlScope& scope, bool duplicatesMatter = true);
SqlRowsPtr sqlBindStatement(const SqlStatementTree& tree, SqlRun& run);

// The expressions with a subquery: a value, EXISTS, and comparisons with ANY, ALL and IN.
SqlNodePtr sqlBindSubquery(const SqlTree& tree, SqlRun& run, SqlScope& scope, SqlPlace place);
