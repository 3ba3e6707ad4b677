// The catalogue: the tables that statements can use, and the enumerated types. Each table comes with a routine that
// opens a cursor over its rows:
//
//     db.declareBaseTable({"KORB", "DOMAINS", {{"DOMAIN_NAME", SqlType::varchar(30), false, HD_DOMAIN.number}, ...},
//                          {0}, true, 0, HD_SQL_DOMAINS.number, openDomains});
//
// Tables can be added and removed at any time.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/mutex.h"
#include "sql/sqlparse.h"

class TmTxnDesc;

struct SqlLimits { // null: no limit
    int column;
    const SqlValue *low, *high;
};

// A scan of one table, by one thread. It compares texts with bounds and limits byte by byte.
class SqlCursor
{
public:
    virtual ~SqlCursor() = default;

    // Compares the first key columns, as one key, with `lowerBounds`. Moves before the first row that is not below the
    // bounds or, if `inclusive` is false, before the first row above them. There are at most `seekColumns` bounds.
    virtual int reset(std::span<const SqlValue> lowerBounds, bool inclusive) = 0;

    // Called before reset(): rows whose first key column is above this value are not needed, but may be delivered.
    virtual void setScanEnd(const SqlValue*) {} // null: no limit

    // Called before reset(), for columns in `limited`: rows outside of the limits are not needed, but may be delivered.
    virtual void setScanLimits(std::span<const SqlLimits>) {}

    // Reads the next row. `values` has null for columns that are not needed. sqlEnd: no more rows; below 0: an error.
    virtual int fetch(std::span<SqlValue* const> values) = 0;
};

struct SqlColumnDesc {
    std::string name;
    SqlType type;
    bool nullable = false;
    int remark = 0; // number of the message that describes the column
};

struct SqlTableDesc {
    std::string schema, name;
    std::vector<SqlColumnDesc> columns;
    std::vector<int> key; // the columns by which the rows are sorted, ascending
    bool isUnique = false;
    int sizeClass = 0; // 0 small, 1 large, 2 can have a row for each stored object
    int remark = 0;
    std::function<std::unique_ptr<SqlCursor>(TmTxnDesc*, int& rc)> open = {}; // null: rc has the reason
    std::size_t seekColumns = 0;   // number of key columns by which reset() finds its first row directly
    std::vector<int> limited = {}; // further columns whose limits the cursor uses
    SqlMoment created = {};        // not set: the time of the catalogue's creation
    bool (*mayRead)(std::string_view sessionName) = nullptr; // null: all users
};

struct SqlEnumDesc {
    std::string name;
    std::vector<std::string> values; // in the order of their ordinals
    int remark = 0;
};

inline constexpr std::size_t sqlMaxName = 18;

class SqlDb final : public SqlEnumNames
{
public:
    // Creates a catalogue with the tables of SYSCAT. Null: an enumerated type is invalid.
    static std::unique_ptr<SqlDb> create(std::string_view name, const SqlMoment& created,
                                         std::vector<SqlEnumDesc> enums);

    [[nodiscard]] int declareBaseTable(SqlTableDesc table); // sqlBadDeclaration: the table is invalid, or exists
    // dropBaseTable(), findBaseTable() and nextBaseTable() want names in upper case.
    [[nodiscard]] int dropBaseTable(std::string_view schema, std::string_view name); // sqlOk or sqlUnknownTable
    std::shared_ptr<const SqlTableDesc> findBaseTable(std::string_view schema, std::string_view name);
    std::shared_ptr<const SqlTableDesc> nextBaseTable(std::string_view schema, std::string_view name);

    std::span<const SqlEnumDesc> enumTypes() const { return enums; }
    int findType(std::string_view typeName) const override;
    bool findValue(std::string_view valueName, int& type, int& ordinal) const override;
    int findTypeValue(int type, std::string_view valueName) const override;
    std::string_view typeText(int type) const override;
    std::string_view valueText(int type, int ordinal) const override;
    int valueCount(int type) const override;
    int longestValue(int type) const; // the length of the type's longest value

    const std::string name;
    const SqlMoment created;

private:
    SqlDb(std::string_view name, const SqlMoment& created) : name(name), created(created) {}
    bool declareEnumTypes(std::vector<SqlEnumDesc> types);
    bool isSound(const SqlTableDesc& table) const;
    bool declareSyscat();

    std::vector<SqlEnumDesc> enums; // not changed after the construction
    PkMutex mutex{"SQL tables"};
    std::vector<std::shared_ptr<const SqlTableDesc>> tables GUARDED_BY(mutex); // sorted by schema and name
};

// Null before the start, after the halt, and on a storage agent.
SqlDb* sqlCatalog();
void sqlSetCatalog(std::unique_ptr<SqlDb> catalog);
