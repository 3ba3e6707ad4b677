// Which columns a name can mean. Each query pushes a level with the columns of its tables; a subquery sees the levels
// around it. A level remembers how far out its expressions reached: a subquery that reached no further than itself
// gives the same rows each time.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "sql/sqllex.h"
#include "sql/sqlvalue.h"

// A result column of an iterator, as names find it.
struct SqlColumn {
    std::string schema, correlation, name; // empty for a computed column
    std::string alias;
    SqlType type;
    const SqlValue* value = nullptr; // holds the column of the current row
    bool* isRead = nullptr;          // of a table's column: set by whoever refers to it, else it is not fetched
    bool isUngrouped = false;        // its query has groups, and this is none of their columns

    const std::string& displayName() const { return alias.empty() ? name : alias; }
};

class SqlScope
{
public:
    static constexpr int maximumLevels = 8;

    bool push(std::span<const SqlColumn> columns); // they must stay; false: too many levels
    int pop();                                     // the outermost level that was reached from it
    int level() const { return static_cast<int>(levels.size()) - 1; }
    void close(bool closed = true); // columns further out are refused from now on

    enum class Found { no, yes, ambiguous, outer };
    Found resolve(const SqlName& name, const SqlColumn*& column, int& level) const;
    Found findResult(const std::string& name, int& index) const; // by alias, then by name, in the last level only
    void reached(int level);

private:
    struct Level {
        std::span<const SqlColumn> columns;
        bool closed = false;
        int outermost;
    };
    std::vector<Level> levels;
};
