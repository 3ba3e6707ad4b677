// The columns that a name can refer to. Each query adds a level with the columns of its tables; a subquery also sees
// the outer levels.
#pragma once

#include <span>
#include <string>
#include <vector>

#include "sql/sqllex.h"
#include "sql/sqlvalue.h"

// A result column of a row source.
struct SqlColumn {
    std::string schema, correlation, name; // empty for a computed column
    std::string alias;
    SqlType type;
    const SqlValue* value = nullptr;
    bool* isRead = nullptr;   // for a table's column: set by each reference to it
    bool isUngrouped = false; // the query has groups, and GROUP BY does not name the column

    const std::string& displayName() const { return alias.empty() ? name : alias; }
};

class SqlScope
{
public:
    static constexpr int maximumLevels = 8;

    bool push(std::span<const SqlColumn> columns); // the columns must outlive the level; false: too many levels
    int pop(); // removes the last level; returns the outermost level that its expressions have used
    int level() const { return static_cast<int>(levels.size()) - 1; }
    void close(bool closed = true); // whether columns of outer levels are refused from now on

    enum class Found { no, yes, ambiguous, outer };
    Found resolve(const SqlName& name, const SqlColumn*& column, int& level) const;
    Found findResult(const std::string& name, int& index) const; // by alias, then by name; only in the last level
    void reached(int level);

private:
    struct Level {
        std::span<const SqlColumn> columns;
        bool closed = false;
        int outermost;
    };
    std::vector<Level> levels;
};
