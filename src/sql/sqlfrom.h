// The joined tables of a FROM list with the conditions of WHERE. The tables are steps of one nested loop: each
// condition is tested at the first step that knows all its columns, and a step reads only what its table's key or an
// index over kept rows finds for the rows before it.
#pragma once

#include "sql/sqlkept.h"
#include "sql/sqltable.h"

struct SqlStep {
    explicit SqlStep(SqlTableScan* scan) : scan(scan) {}

    SqlTableScan* scan;
    std::vector<SqlNode*> filters; // what is known once this table has a row, the cheapest first

    // The table is read once, and its rows are kept under the values that others ask for; else it is scanned anew for
    // each row of the steps before. Where nobody asks for values, it is read only as far as somebody wants its rows,
    // and kept only while there is memory for them.
    bool isKept = false;
    std::vector<SqlNode*> keptFilters;       // of this table alone
    std::vector<SqlNode*> ownValues, sameAs; // of a kept row, and of the rows before it
};

struct SqlPlan {
    std::vector<SqlStep> steps;
    std::vector<SqlNode*> first;  // conditions that need no table
    std::vector<SqlNodePtr> made; // what bounds refer to beside the conditions
};

class SqlJoin final : public SqlRows
{
public:
    using SqlRows::SqlRows;

    [[nodiscard]] bool bindTables(const std::vector<SqlTableReference>& references);
    // With the level of these columns in the scope.
    [[nodiscard]] bool bindWhere(const SqlTree* where, SqlScope& scope);

    bool open() override;
    SqlFetch next() override;
    void close() override;

private:
    struct Kept {
        Kept(SqlRun& run, int token) : index(run, token) {}
        SqlRowIndex index;
        std::vector<SqlValue*> values;    // those that somebody reads
        std::vector<const SqlValue*> row; // the same
        bool isBegun = false, isFilled = false;
        bool isTooLarge = false; // to be kept: the table is read again each time
        bool isPassed = false;   // its rows are, and the next one comes from the table
        bool isEmpty = false;    // a value that is asked for is null
    };
    enum class Answer { yes, no, failed };

    void noteOrder();
    Answer hold(const std::vector<SqlNode*>& nodes);
    Answer find(const std::vector<SqlNode*>& nodes, std::uint64_t& hash); // no: one of them is null
    bool beginToKeep(const SqlStep& step, Kept& kept);
    bool keep(const SqlStep& step, Kept& kept, std::uint64_t hash);
    SqlFetch keepNext(const SqlStep& step, Kept& kept); // the table's next row that can be wanted
    bool begin(std::size_t number);
    SqlFetch fetch(std::size_t number);

    std::vector<std::unique_ptr<SqlTableScan>> scans; // as they are written
    std::vector<SqlNodePtr> conditions;
    SqlPlan plan;
    std::vector<std::unique_ptr<Kept>> keptRows; // one a step
    std::vector<const SqlValue*> found;
    std::size_t current = 0; // the step that delivers the next row
    bool isNever = false;    // a constant condition is not true
    bool isAtEnd = false;
};
