// A scan of a declared table. It fetches only the columns that the statement refers to, and reads no further than its
// bounds allow. The bounds only say where the scan begins and ends: each row is still tested by the conditions that
// they come from.
#pragma once

#include "sql/sqldb.h"
#include "sql/sqlrows.h"

std::shared_ptr<const SqlTableDesc> sqlFindTable(const SqlRun& run, const SqlTableReference& reference); // or null

class SqlTableScan
{
public:
    struct Bound {
        SqlCompare compare;
        SqlNode* value; // what is known before the scan begins
    };

    SqlTableScan(SqlRun& run, int token) : token(token), run(run) {}
    [[nodiscard]] bool find(const SqlTableReference& reference);

    const int token;
    std::shared_ptr<const SqlTableDesc> table;
    int firstColumn = 0;                    // among those of the whole FROM list
    std::vector<SqlValue> values;           // of the current row
    std::unique_ptr<bool[]> isRead;         // a flag for each column
    std::vector<std::vector<Bound>> bounds; // of the first key columns; all but the last one have one that is equal
    std::vector<std::pair<int, std::vector<Bound>>> otherBounds; // of the columns whose limits the cursor uses

    [[nodiscard]] bool open(); // goes before the first row, also when it was open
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
        SqlValue end; // the high one, as cursors get it
        bool isEmpty() const;
    };

    bool openCursor();
    bool findRange(int column, const std::vector<Bound>& its, Range& range);
    bool isBehindEnd(std::size_t keyColumns) const;
    bool findBlanks(bool& found);

    SqlRun& run;
    std::unique_ptr<SqlCursor> cursor;
    std::vector<SqlValue*> wanted; // null for the columns that nobody reads
    std::vector<std::size_t> fitted;
    std::vector<Range> ranges;
    std::vector<Range> otherRanges;
    std::vector<SqlLimits> limits; // the same for the cursor
    std::size_t endColumns = 0;    // of the key, whose bounds can end the scan
    bool isAtEnd = false;
};
