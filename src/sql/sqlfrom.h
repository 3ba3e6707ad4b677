// The joined tables of a FROM list, with the conditions of WHERE. Each table is a step of a nested loop.
#pragma once

#include "sql/sqlkept.h"
#include "sql/sqltable.h"

struct SqlStep {
    explicit SqlStep(SqlTableScan* scan) : scan(scan) {}

    SqlTableScan* scan;
    std::vector<SqlNode*> filters;

    // Whether the table's rows are kept after the first reading. An index over `ownValues` finds the kept rows. Without
    // `ownValues`, the rows are kept only if all of them fit into memory.
    bool isKept = false;
    std::vector<SqlNode*> keptFilters;       // conditions on this table alone, which kept rows fulfil
    std::vector<SqlNode*> ownValues, sameAs; // values of a kept row, and what they must be equal to
};

struct SqlPlan {
    std::vector<SqlStep> steps;
    std::vector<SqlNode*> first;  // conditions that need no table
    std::vector<SqlNodePtr> made; // values that the planner has made for bounds
};

class SqlJoin final : public SqlRows
{
public:
    using SqlRows::SqlRows;

    [[nodiscard]] bool bindTables(const std::vector<SqlTableReference>& references);
    // Binds the conditions of WHERE. The last level of `scope` has the columns of this join.
    [[nodiscard]] bool bindWhere(const SqlTree* where, SqlScope& scope);

    bool open() override;
    SqlFetch next() override;
    void close() override;

private:
    struct Kept {
        Kept(SqlRun& run, int token) : index(run, token) {}
        SqlRowIndex index;
        std::vector<SqlValue*> values;
        std::vector<const SqlValue*> row;
        bool isBegun = false, isFilled = false;
        bool isTooLarge = false; // the table is read again each time
        bool isPassed = false;   // the rows kept so far have been returned
        bool isEmpty = false;    // no row matches
    };
    enum class Answer { yes, no, failed };

    void noteOrder();
    Answer hold(const std::vector<SqlNode*>& nodes);
    Answer find(const std::vector<SqlNode*>& nodes, std::uint64_t& hash); // no: one of the values is null
    bool beginToKeep(const SqlStep& step, Kept& kept);
    bool keep(const SqlStep& step, Kept& kept, std::uint64_t hash);
    SqlFetch keepNext(const SqlStep& step, Kept& kept);
    bool begin(std::size_t number);
    SqlFetch fetch(std::size_t number);

    std::vector<std::unique_ptr<SqlTableScan>> scans; // in the order of the FROM list
    std::vector<SqlNodePtr> conditions;
    SqlPlan plan;
    std::vector<std::unique_ptr<Kept>> keptRows; // by step
    std::vector<const SqlValue*> found;
    std::size_t current = 0; // the step that reads its next row
    bool isNever = false;    // a constant condition is false or unknown
    bool isAtEnd = false;
};
