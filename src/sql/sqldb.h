// The catalogue: the tables that statements can name, and the enumerated types. A table is not stored here; the
// component that owns the data declares it, and delivers its rows when it is asked:
//
//     db.declareBaseTable({"KORB", "DOMAINS", {{"DOMAIN_NAME", SqlType::varchar(30), false, HD_DOMAIN.number}, ...},
//                          {0}, true, 0, HD_SQL_DOMAINS.number, openDomains});
//
// Tables can come and go while statements run: who uses one keeps it.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/mutex.h"
#include "sql/sqlparse.h"

class tmTxnDesc;

struct SqlLimits { // of a column; null: there is no such limit
    int column;
    const SqlValue *low, *high;
};

// A scan of one table, of one thread. Texts in its bounds and limits count byte by byte.
class SqlCursor
{
public:
    virtual ~SqlCursor() = default;

    // Goes before the first row. The bounds are for the first key columns, together, and only for such as can be
    // sought: the first row is the first one that is not below them, or that is above them.
    virtual int reset(std::span<const SqlValue> lowerBounds, bool inclusive) = 0;

    // Said before that: nobody asks for rows whose first key column is above this one. They may come all the same.
    virtual void endBehind(const SqlValue*) {} // null: there is no such limit

    // Said before that, too, of columns that the table names: nobody asks for rows outside of these limits. They may
    // come all the same.
    virtual void stayWithin(std::span<const SqlLimits>) {}

    // One pointer a column; null for those that nobody asks for. sqlOk with a row, sqlEnd, or a code below 0.
    virtual int fetch(std::span<SqlValue* const> values) = 0;
};

struct SqlColumnDesc {
    std::string name;
    SqlType type;
    bool nullable = false;
    int remark = 0; // the message that describes it
};

struct SqlTableDesc {
    std::string schema, name;
    std::vector<SqlColumnDesc> columns;
    std::vector<int> key; // the columns in whose ascending order the rows come
    bool isUnique = false;
    int sizeClass = 0; // 0 small, 1 large, 2 can have a row for each stored object
    int remark = 0;
    std::function<std::unique_ptr<SqlCursor>(tmTxnDesc*, int& rc)> open = {}; // null: the code tells why
    std::size_t seekColumns = 0;   // of the key: reset() goes to a bound of these without reading what lies before it
    std::vector<int> limited = {}; // the columns whose limits the cursor uses, beside the key
    SqlMoment created = {};        // the catalogue's own moment when it is not given
    bool (*mayRead)(std::string_view sessionName) = nullptr; // null: everybody may
};

struct SqlEnumDesc {
    std::string name;
    std::vector<std::string> values; // the place is the ordinal
    int remark = 0;
};

inline constexpr std::size_t sqlMaxName = 18; // characters of every name

class SqlDb final : public SqlEnumNames
{
public:
    // With the tables of SYSCAT, which describe all. Null: a diagnostic says which enumerated type is not sound.
    static std::unique_ptr<SqlDb> create(std::string_view name, const SqlMoment& created,
                                         std::vector<SqlEnumDesc> enums);

    // Names are taken in upper case. sqlBadDeclaration: nothing was declared.
    [[nodiscard]] int declareBaseTable(SqlTableDesc table);
    [[nodiscard]] int dropBaseTable(std::string_view schema, std::string_view name); // or sqlUnknownTable
    std::shared_ptr<const SqlTableDesc> findBaseTable(std::string_view schema, std::string_view name);
    std::shared_ptr<const SqlTableDesc> nextBaseTable(std::string_view schema, std::string_view name); // after these

    std::span<const SqlEnumDesc> enumTypes() const { return enums; }
    int findType(std::string_view typeName) const override;
    bool findValue(std::string_view valueName, int& type, int& ordinal) const override;
    int findTypeValue(int type, std::string_view valueName) const override;
    std::string_view typeText(int type) const override;
    std::string_view valueText(int type, int ordinal) const override;
    int valueCount(int type) const override;
    int longestValue(int type) const; // characters

    const std::string name;
    const SqlMoment created;

private:
    SqlDb(std::string_view name, const SqlMoment& created) : name(name), created(created) {}
    bool declareEnumTypes(std::vector<SqlEnumDesc> types);
    bool isSound(const SqlTableDesc& table) const;
    bool declareSyscat();

    std::vector<SqlEnumDesc> enums; // fixed after creation
    pkMutex mutex{"SQL tables"};
    std::vector<std::shared_ptr<const SqlTableDesc>> tables GUARDED_BY(mutex); // by schema, then by name
};

// That of the server's own tables: null while it does not stand, and on a storage agent.
SqlDb* admSqlCatalog();
void admSetSqlCatalog(std::unique_ptr<SqlDb> catalog);
