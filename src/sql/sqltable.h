// A scan of a declared table. It can leave out rows outside of its bounds.
#pragma once

#include "sql/sqldb.h"
#include "sql/sqlrows.h"

std::shared_ptr<const SqlTableDesc> sqlFindTable(const SqlRun& run, const SqlTableReference& reference); // or null

class SqlTableScan
{
public:
    struct Bound {
        SqlCompare compare;
        SqlNode* value; // must be known before the scan begins
    };

    SqlTableScan(SqlRun& run, int token) : token(token), run(run) {}
    [[nodiscard]] bool find(const SqlTableReference& reference);

    const int token;
    std::shared_ptr<const SqlTableDesc> table;
    int firstColumn = 0; // its place among the columns of all tables in FROM
    std::vector<SqlValue> values;
    std::unique_ptr<bool[]> isRead;         // by column
    std::vector<std::vector<Bound>> bounds; // for the first key columns; all of them except the last have an equality
    std::vector<std::pair<int, std::vector<Bound>>> otherBounds; // for the columns in SqlTableDesc::limited

    [[nodiscard]] bool open(); // moves before the first row, even if the scan is open already
    SqlFetch next();
    void close() { cursor.reset(); }

private:
    struct Limit {
        SqlValue value;
        bool isSet = false, isInclusive = true;
        void tighten(const SqlValue& other, bool inclusive, int direction);
    };
    struct Range {
        Limit low, high;
        SqlValue end; // the high limit in the form for cursors
        bool isEmpty() const;
    };

    bool openCursor();
    bool findRange(int column, const std::vector<Bound>& its, Range& range);
    bool isBehindEnd(std::size_t keyColumns) const;
    bool findBlanks(bool& found);

    SqlRun& run;
    std::unique_ptr<SqlCursor> cursor;
    std::vector<SqlValue*> wanted; // null for columns that are not read
    std::vector<std::size_t> fitted;
    std::vector<Range> ranges;
    std::vector<Range> otherRanges;
    std::vector<SqlLimits> limits; // `otherRanges` in the form for cursors
    std::size_t endColumns = 0;    // number of key columns whose bounds can end the scan
    bool isAtEnd = false;
};
