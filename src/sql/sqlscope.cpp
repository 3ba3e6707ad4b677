// Looks names up, from the innermost query outwards.
#include "sql/sqlscope.h"

#include <algorithm>

// Keeps a stack of column lists, one for each nested query, and matches names against it from the
// last level back to the first. At most eight levels fit, and pop(), close(), reached() and
// findResult() need at least one. A level starts with its own number as the outermost one used;
// reached() only lowers it and pop() hands it back, so the caller learns whether anything inside
// referred to an outer query.
bool SqlScope::push(std::span<const SqlColumn> columns)
{
    if (levels.size() == maximumLevels) return false;
    levels.push_back({columns, false, level() + 1});
    return true;
}

int SqlScope::pop()
{
    const int outermost = levels.back().outermost;
    levels.pop_back();
    return outermost;
}

void SqlScope::close(bool closed) { levels.back().closed = closed; }

void SqlScope::reached(int level) { levels.back().outermost = std::min(levels.back().outermost, std::max(level, 0)); }

static bool isNamed(const SqlColumn& column, const SqlName& name)
{
    return column.name == name.last && !name.last.empty() && (name.table.empty() || column.correlation == name.table) &&
           (name.schema.empty() || column.schema == name.schema);
}

// Whether both columns have the same full name: FROM can name a table twice.
static bool areSame(const SqlColumn& a, const SqlColumn& b)
{
    return !a.schema.empty() && !a.correlation.empty() && a.schema == b.schema && a.correlation == b.correlation &&
           a.name == b.name;
}

// The innermost level with a match hides the levels outside it. A closed level still serves its
// own names, because its flag counts only after its columns were searched; a match further out
// then gives Found::outer.
SqlScope::Found SqlScope::resolve(const SqlName& name, const SqlColumn*& column, int& level) const
{
    bool isClosed = false;
    for (level = this->level(); level >= 0; --level) {
        column = nullptr;
        for (const SqlColumn& candidate : levels[level].columns) {
            if (!isNamed(candidate, name)) continue;
            if (column && !areSame(*column, candidate)) return Found::ambiguous;
            if (!column) column = &candidate;
        }
        if (column) return isClosed ? Found::outer : Found::yes;
        isClosed |= levels[level].closed;
    }
    return Found::no;
}

SqlScope::Found SqlScope::findResult(const std::string& name, int& index) const
{
    const std::span<const SqlColumn> columns = levels.back().columns;
    // All aliases are tried before any name: with the items A AS B and B, the name B finds index
    // 0.
    for (const auto text : {&SqlColumn::alias, &SqlColumn::name}) {
        index = -1;
        for (std::size_t i = 0; i < columns.size(); ++i) {
            if (columns[i].*text != name) continue;
            if (index >= 0 && !areSame(columns[index], columns[i])) return Found::ambiguous;
            if (index < 0) index = static_cast<int>(i);
        }
        if (index >= 0) return Found::yes;
    }
    return Found::no;
}
