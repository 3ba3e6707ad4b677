// Stores rows that do not fit into a statement's memory in a temporary table of the database. Each row belongs to a
// group: a sorted run of a large sort, or the rows with the same hash.
#pragma once

#include "db/tb.h"
#include "sql/sqlkept.h"

class SqlSpill
{
public:
    SqlSpill(SqlRun& run, int token, std::size_t columns) : run(run), token(token), columns(columns) {}

    [[nodiscard]] bool open();
    [[nodiscard]] bool add(std::uint64_t group, SqlRowView row);
    [[nodiscard]] bool add(std::uint64_t group, const SqlValue* kept);

private:
    friend class SqlSpillReader;
    bool fail(const char* what, TbRc rc);

    SqlRun& run;
    const int token;
    const std::size_t columns;
    std::unique_ptr<TbHandle> table;
    std::uint64_t pieces = 0;
    std::string bytes;
    std::vector<const SqlValue*> view;
};

class SqlSpillReader // reads the rows of a group, in the order of addition
{
public:
    explicit SqlSpillReader(SqlSpill& spill) : spill(spill) {}
    [[nodiscard]] bool open(std::uint64_t group);
    SqlFetch next(const SqlValue*& row); // valid until the next call

private:
    SqlSpill& spill;
    std::unique_ptr<TbHandle> scan;
    TbRow piece;
    std::string bytes;
    std::vector<SqlValue> values;
};
