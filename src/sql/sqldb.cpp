// Keeps the declared tables and enumerated types, and provides the three tables of SYSCAT.
#include "sql/sqldb.h"

#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/sql.h"
#include "output/outmsg.h"
#include "sql/sqlstatus.h"

static bool isNameLength(std::string_view name) { return !name.empty() && name.size() <= sqlMaxName; }

// Writes a diagnostic about one or two names. Always returns false.
static bool refuse(const char* format, const std::string& name, const std::string& second = {})
{
    std::string text = format;
    for (const std::string* insert : {&name, &second})
        if (const std::size_t place = text.find("%s"); place != std::string::npos) text.replace(place, 2, *insert);
    outDiagf(HERE, "%s~", text.c_str());
    return false;
}

std::unique_ptr<SqlDb> SqlDb::create(std::string_view name, const SqlMoment& created, std::vector<SqlEnumDesc> enums)
{
    const std::string upper = strUpper(name.substr(0, sqlMaxName));
    std::unique_ptr<SqlDb> db(new SqlDb(upper.empty() ? "SQLDB" : upper, created));
    if (!db->declareEnumTypes(std::move(enums)) || !db->declareSyscat()) return nullptr;
    return db;
}

// ---- Enumerated types ----------------------------------------------------------------------------------------------

static int find(const std::vector<std::string>& values, std::string_view name)
{
    const auto found = std::find(values.begin(), values.end(), name);
    return found == values.end() ? -1 : static_cast<int>(found - values.begin());
}

int SqlDb::findType(std::string_view typeName) const
{
    const std::string upper = strUpper(typeName);
    for (std::size_t type = 0; type < enums.size(); type++)
        if (enums[type].name == upper) return static_cast<int>(type);
    return -1;
}

bool SqlDb::findValue(std::string_view valueName, int& type, int& ordinal) const
{
    const std::string upper = strUpper(valueName);
    int count = 0;
    for (std::size_t at = 0; at < enums.size(); at++)
        if (const int found = find(enums[at].values, upper); found >= 0) {
            type = count == 0 ? static_cast<int>(at) : -1;
            ordinal = count++ == 0 ? found : -1;
        }
    return count > 0;
}

int SqlDb::findTypeValue(int type, std::string_view valueName) const
{
    return type < 0 || type >= static_cast<int>(enums.size()) ? -1 : find(enums[type].values, strUpper(valueName));
}

std::string_view SqlDb::typeText(int type) const
{
    return type < 0 || type >= static_cast<int>(enums.size()) ? std::string_view() : enums[type].name;
}

std::string_view SqlDb::valueText(int type, int ordinal) const
{
    return ordinal < 0 || ordinal >= valueCount(type) ? std::string_view() : enums[type].values[ordinal];
}

int SqlDb::valueCount(int type) const
{
    return type < 0 || type >= static_cast<int>(enums.size()) ? 0 : static_cast<int>(enums[type].values.size());
}

int SqlDb::longestValue(int type) const
{
    std::size_t longest = 0;
    for (int value = 0; value < valueCount(type); value++)
        longest = std::max(longest, enums[type].values[value].size());
    return static_cast<int>(longest);
}

static bool areSoundNames(const SqlEnumDesc& type)
{
    if (!isNameLength(type.name)) return refuse("Invalid enumerated type name - %s.", type.name);
    if (type.values.empty()) return refuse("Invalid value count (0) for enumerated type name - %s.", type.name);
    if (!std::all_of(type.values.begin(), type.values.end(), isNameLength))
        return refuse("Invalid enumerated type name - %s.", type.name);
    return true;
}

bool SqlDb::declareEnumTypes(std::vector<SqlEnumDesc> types)
{
    for (SqlEnumDesc& type : types) {
        if (!areSoundNames(type)) return false;
        type.name = strUpper(type.name);
        for (std::string& value : type.values) value = strUpper(value);
        if (sqlIsKeyword(type.name))
            return refuse("Attempt to declare SQL key word %s as an enumerated type name.", type.name);
        if (findType(type.name) >= 0)
            return refuse("Attempt to declare duplicate enumerated type name - %s", type.name);
        enums.push_back(std::move(type));
    }
    for (const SqlEnumDesc& type : enums)
        for (std::size_t at = 0; at < type.values.size(); at++) {
            const std::string& value = type.values[at];
            if (sqlIsKeyword(value))
                return refuse("Attempt to declare SQL key word %s as an enumerated value name.", value);
            if (findType(value) >= 0)
                return refuse("Enumerated value name %s is already declared as an enumerated type name.", value);
            if (find(type.values, value) != static_cast<int>(at))
                return refuse("Duplicate value name %s detected for enumerated type %s.", value, type.name);
        }
    return true;
}

// ---- Tables --------------------------------------------------------------------------------------------------------

static constexpr std::size_t maximumColumns = 55;

static bool hasSoundShape(const SqlTableDesc& table)
{
    if (!isNameLength(table.schema) || !isNameLength(table.name) || !table.open) return false;
    if (table.columns.empty() || table.columns.size() > maximumColumns) return false;
    if (table.key.empty() && table.isUnique) return false;
    if (table.seekColumns > table.key.size()) return false;
    std::vector<bool> inKey(table.columns.size());
    for (const int column : table.key) {
        if (column < 0 || column >= static_cast<int>(inKey.size()) || inKey[column]) return false;
        inKey[column] = true;
    }
    return std::all_of(table.columns.begin(), table.columns.end(),
                       [](const SqlColumnDesc& column) { return isNameLength(column.name); });
}

bool SqlDb::isSound(const SqlTableDesc& table) const
{
    int type, ordinal;
    if (sqlIsKeyword(table.schema)) return refuse("Attempt to declare SQL key word %s as a schema name.", table.schema);
    if (sqlIsKeyword(table.name)) return refuse("Attempt to declare SQL key word %s as a base table name.", table.name);
    if (findType(table.name) >= 0)
        return refuse("Attempt to declare enumerated type name %s as a base table name.", table.name);
    if (findValue(table.name, type, ordinal))
        return refuse("Attempt to declare enumerated value name %s as a base table name.", table.name);
    for (std::size_t at = 0; at < table.columns.size(); at++) {
        const std::string& column = table.columns[at].name;
        if (sqlIsKeyword(column))
            return refuse("Attempt to declare SQL key word %s as a column name in base table %s.", column, table.name);
        if (findType(column) >= 0)
            return refuse("Attempt to declare enumerated type name %s as a column name in base table %s.", column,
                          table.name);
        for (std::size_t before = 0; before < at; before++)
            if (table.columns[before].name == column)
                return refuse("Attempt to declare duplicate column name %s in base table %s.", column, table.name);
    }
    return true;
}

using TablePtr = std::shared_ptr<const SqlTableDesc>;

namespace
{
struct TableKey {
    std::string_view schema, name;
    friend bool operator<(const TablePtr& table, const TableKey& key)
    {
        const int order = std::string_view(table->schema).compare(key.schema);
        return order ? order < 0 : table->name < key.name;
    }
    bool matches(const TablePtr& table) const { return table->schema == schema && table->name == name; }
};
} // namespace

int SqlDb::declareBaseTable(SqlTableDesc table)
{
    if (!hasSoundShape(table)) return sqlBadDeclaration;
    table.schema = strUpper(table.schema);
    table.name = strUpper(table.name);
    for (SqlColumnDesc& column : table.columns) column.name = strUpper(column.name);
    if (!isSound(table)) return sqlBadDeclaration;
    if (table.created == SqlMoment()) table.created = created;

    const Locked lock(mutex);
    const TableKey key{table.schema, table.name};
    const auto place = std::lower_bound(tables.begin(), tables.end(), key);
    if (place != tables.end() && key.matches(*place)) {
        refuse("Attempt to declare duplicate base table name - %s.%s.", table.schema, table.name);
        return sqlBadDeclaration;
    }
    tables.insert(place, std::make_shared<const SqlTableDesc>(std::move(table)));
    return sqlOk;
}

int SqlDb::dropBaseTable(std::string_view schema, std::string_view tableName)
{
    const Locked lock(mutex);
    const TableKey key{schema, tableName};
    const auto place = std::lower_bound(tables.begin(), tables.end(), key);
    if (place == tables.end() || !key.matches(*place)) return sqlUnknownTable;
    tables.erase(place);
    return sqlOk;
}

TablePtr SqlDb::findBaseTable(std::string_view schema, std::string_view tableName)
{
    const Locked lock(mutex);
    const TableKey key{schema, tableName};
    const auto place = std::lower_bound(tables.begin(), tables.end(), key);
    return place != tables.end() && key.matches(*place) ? *place : nullptr;
}

TablePtr SqlDb::nextBaseTable(std::string_view schema, std::string_view tableName)
{
    const Locked lock(mutex);
    const TableKey key{schema, tableName};
    auto place = std::lower_bound(tables.begin(), tables.end(), key);
    if (place != tables.end() && key.matches(*place)) ++place;
    return place == tables.end() ? nullptr : *place;
}

// ---- SYSCAT --------------------------------------------------------------------------------------------------------

static void setRemark(SqlValue* value, int message)
{
    if (!value) return;
    if (message > 0)
        value->setText(outComposeMsg(static_cast<std::uint16_t>(message), {}));
    else
        value->setNull();
}

namespace
{
class TablesCursor : public SqlCursor
{
public:
    explicit TablesCursor(SqlDb& db) : db(db) {}

    int reset(std::span<const SqlValue>, bool) override
    {
        table = nullptr;
        return sqlOk;
    }

    int fetch(std::span<SqlValue* const> values) override
    {
        if (!nextTable()) return sqlEnd;
        if (values[0]) values[0]->setText(table->schema);
        if (values[1]) values[1]->setText(table->name);
        if (values[2]) values[2]->setTimestamp(table->created);
        if (values[3]) values[3]->setInteger(static_cast<int>(table->columns.size()));
        if (values[4]) values[4]->setInteger(static_cast<int>(table->key.size()));
        if (values[5]) values[5]->setBoolean(table->isUnique);
        setRemark(values[6], table->remark);
        return sqlOk;
    }

protected:
    bool nextTable()
    {
        table = table ? db.nextBaseTable(table->schema, table->name) : db.nextBaseTable({}, {});
        return table != nullptr;
    }

    SqlDb& db;
    TablePtr table;
};

class ColumnsCursor final : public TablesCursor
{
public:
    using TablesCursor::TablesCursor;

    int fetch(std::span<SqlValue* const> values) override
    {
        if (!table || ++column == table->columns.size()) {
            if (!nextTable()) return sqlEnd;
            column = 0;
        }
        const SqlColumnDesc& desc = table->columns[column];
        const bool isEnum = desc.type.code == SqlTypeCode::enumerated;
        if (values[0]) values[0]->setText(table->schema);
        if (values[1]) values[1]->setText(table->name);
        if (values[2]) values[2]->setText(desc.name);
        if (values[3]) values[3]->setInteger(static_cast<int>(column) + 1);
        setKeyPlace(values[4], values[5]);
        if (values[6]) values[6]->setText(isEnum ? sqlTypeText(desc.type, &db) : sqlTypeCodeText(desc.type.code));
        if (values[7]) values[7]->setInteger(isEnum ? db.longestValue(desc.type.length) : desc.type.length);
        if (values[8]) values[8]->setInteger(desc.type.scale);
        if (values[9]) values[9]->setBoolean(desc.nullable);
        setRemark(values[10], desc.remark);
        return sqlOk;
    }

private:
    void setKeyPlace(SqlValue* place, SqlValue* order) const
    {
        const auto found = std::find(table->key.begin(), table->key.end(), static_cast<int>(column));
        const bool isKey = found != table->key.end();
        if (place && isKey) place->setInteger(found - table->key.begin() + 1);
        if (place && !isKey) place->setNull();
        if (order && isKey) order->setText("A", true);
        if (order && !isKey) order->setNull();
    }

    std::size_t column = 0;
};

class EnumTypesCursor final : public SqlCursor
{
public:
    explicit EnumTypesCursor(const SqlDb& db) : db(db) {}

    int reset(std::span<const SqlValue>, bool) override
    {
        next = 0;
        return sqlOk;
    }

    int fetch(std::span<SqlValue* const> values) override
    {
        if (next == db.enumTypes().size()) return sqlEnd;
        const SqlEnumDesc& type = db.enumTypes()[next];
        if (values[0]) values[0]->setInteger(static_cast<int>(next));
        if (values[1]) values[1]->setText(type.name);
        if (values[2]) values[2]->setInteger(static_cast<int>(type.values.size()));
        if (values[3]) values[3]->setText(list(type.values));
        setRemark(values[4], type.remark);
        next++;
        return sqlOk;
    }

private:
    static std::string list(const std::vector<std::string>& names)
    {
        std::string text;
        for (std::size_t at = 0; at < names.size(); at++)
            text += (at ? ", " : "") + names[at] + "(" + std::to_string(at) + ")";
        return text;
    }

    const SqlDb& db;
    std::size_t next = 0;
};
} // namespace

template <typename Cursor> static auto openOver(SqlDb& db)
{
    return [&db](TmTxnDesc*, int&) { return std::make_unique<Cursor>(db); };
}

bool SqlDb::declareSyscat()
{
    const auto text = SqlType::varchar;
    const SqlColumnDesc schema{"TABSCHEMA", text(8), false, HD_TABSCHEMA.number};
    const SqlColumnDesc table{"TABNAME", text(18), false, HD_SQL_TABNAME.number};
    const SqlColumnDesc remarks{"REMARKS", text(250), true, HD_REMARKS.number};
    SqlTableDesc tableList{"SYSCAT", "TABLES", {schema, table}, {0, 1}, true, 0, HD_SQL_TABLES.number};
    tableList.columns.insert(tableList.columns.end(), {{"CREATE_TIME", sqlTimestamp, false, HD_CREATE_TIME.number},
                                                       {"COLCOUNT", sqlSmallint, false, HD_COLCOUNT.number},
                                                       {"INDEX_COLCOUNT", sqlSmallint, false, HD_INDEX_COLCOUNT.number},
                                                       {"UNIQUE_INDEX", sqlBoolean, false, HD_UNIQUE_INDEX.number},
                                                       remarks});
    tableList.open = openOver<TablesCursor>(*this);
    SqlTableDesc columnList{"SYSCAT", "COLUMNS", {schema, table}, {0, 1, 3}, true, 0, HD_SQL_COLUMNS.number};
    columnList.columns.insert(columnList.columns.end(),
                              {{"COLNAME", text(18), false, HD_SQL_COLNAME.number},
                               {"COLNO", sqlSmallint, false, HD_COLNO.number},
                               {"INDEX_KEYSEQ", sqlSmallint, true, HD_INDEX_KEYSEQ.number},
                               {"INDEX_ORDER", SqlType::character(1), true, HD_INDEX_ORDER.number},
                               {"TYPENAME", text(40), false, HD_TYPENAME.number},
                               {"LENGTH", sqlInteger, false, HD_LENGTH.number},
                               {"SCALE", sqlSmallint, false, HD_SCALE.number},
                               {"NULLS", sqlBoolean, false, HD_NULLS.number},
                               remarks});
    columnList.open = openOver<ColumnsCursor>(*this);
    SqlTableDesc enumList{"SYSCAT", "ENUMTYPES", {}, {0}, true, 0, HD_SQL_ENUMTYPES.number};
    enumList.columns = {{"TYPEINDEX", sqlInteger, false, HD_TYPEINDEX.number},
                        {"TYPENAME", text(18), false, HD_SQL_ENUM_TYPENAME.number},
                        {"VALUECOUNT", sqlInteger, false, HD_VALUECOUNT.number},
                        {"VALUES", text(250), false, HD_VALUES.number},
                        remarks};
    enumList.open = openOver<EnumTypesCursor>(*this);
    for (SqlTableDesc* const list : {&tableList, &columnList, &enumList})
        if (declareBaseTable(std::move(*list)) != sqlOk) return false;
    return true;
}

// ---- The server's catalogue ----------------------------------------------------------------------------------------

static std::unique_ptr<SqlDb> serversCatalog; // changes only at the start and during the halt
SqlDb* sqlCatalog() { return serversCatalog.get(); }
void sqlSetCatalog(std::unique_ptr<SqlDb> catalog) { serversCatalog = std::move(catalog); }
