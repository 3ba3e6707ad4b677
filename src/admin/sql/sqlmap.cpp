// CREATE SQLTABLE makes a table of the database readable with SELECT, for diagnosis. Columns that can hold
// passwords or keys are null.
#include <map>

#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "command/change.h"
#include "kernel/convert.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "output/stream.h"
#include "platform/mutex.h"

// ---- Description of a table ----------------------------------------------------------------------------------------

namespace
{
struct MappedColumn {
    SqlType type;
    bool isHidden, isBinary;
};
struct MappedTable {
    std::string name;
    std::vector<MappedColumn> columns{};
    std::vector<TbColType> keyTypes{};
};
} // namespace

static bool isDate(const TbColValue& value)
{
    const std::string_view text = value.text();
    if (text.size() != sizeof(Date)) return false;
    const Date date = value.date();
    return date.hour < 24 && date.minute < 60 && date.second < 60 && date.month < 13 && date.day < 32;
}

static bool isBinary(const TbColValue& value)
{
    const std::string_view text = value.text();
    return !text.empty() && (static_cast<unsigned char>(text[0]) < ' ' || static_cast<unsigned char>(text[0]) > '~');
}

static SqlType typeOf(const TbColValue& value)
{
    static constexpr SqlType anyText = SqlType::varchar(1024);
    if (value.isNull()) return anyText;
    if (value.type() == TbColType::u64) return SqlType::decimal(18);
    if (value.type() < TbColType::u64) return sqlInteger;
    return isDate(value) ? sqlTimestamp : anyText;
}

static MappedTable lookAt(const std::string& name, TbColumns firstRow, int keyColumns)
{
    MappedTable table{name};
    for (const TbColValue& value : firstRow) {
        const bool isHidden = tbIsHidden(name, static_cast<int>(table.columns.size()));
        const SqlType type = typeOf(isHidden ? TbColValue() : value);
        table.columns.push_back({type, isHidden, type.isText() && isBinary(value)});
    }
    for (const TbColValue& value : firstRow.first(static_cast<std::size_t>(keyColumns)))
        table.keyTypes.push_back(value.type());
    return table;
}

static SqlTableDesc describe(const MappedTable& table, const std::string& sqlName)
{
    SqlTableDesc desc;
    desc.schema = "KORB";
    desc.name = sqlName;
    for (const MappedColumn& column : table.columns) {
        const std::size_t number = desc.columns.size();
        const bool isKey = number < table.keyTypes.size();
        desc.columns.push_back({"C" + std::to_string(number), column.type, !isKey, HD_SQL_COLNAME.number});
        if (!isKey) continue;
        desc.key.push_back(static_cast<int>(number));
        if (desc.seekColumns == number && !column.isBinary) desc.seekColumns++;
    }
    desc.columns.push_back({"PAGE", sqlInteger, true, HD_PAGE.number});
    desc.isUnique = true;
    desc.sizeClass = 1;
    desc.remark = HD_SQL_TABNAME.number;
    return desc;
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

static std::int64_t signedNumber(const TbColValue& value) // tables sort u16 and u32 as signed
{
    if (value.type() == TbColType::u16) return static_cast<std::int16_t>(value.number());
    return value.type() == TbColType::u32 ? static_cast<std::int32_t>(value.number())
                                          : static_cast<std::int64_t>(value.number());
}

static std::string textOf(const TbColValue& value, bool isBinaryColumn)
{
    if (value.type() == TbColType::u64)
        return std::to_string(value.number() >> 32) + "," + std::to_string(static_cast<std::uint32_t>(value.number()));
    if (value.type() != TbColType::text) return std::to_string(signedNumber(value));
    if (!isBinaryColumn) return std::string(value.text());
    return strLower(strToHex(value.text()));
}

static void give(SqlValue& to, const MappedColumn& column, const TbColValue& value, bool isKey)
{
    const bool isText = value.type() == TbColType::text;
    if (value.isNull() || column.isHidden)
        to.setNull();
    else if (column.type.isText())
        to.setText(textOf(value, column.isBinary || (!isKey && isBinary(value)))); // one form keeps keys in order
    else if (column.type.isExact() && !isText)
        to.setDecimal(value.type() == TbColType::u64 ? SqlDecimal(value.number()) : signedNumber(value));
    else if (column.type.isDateOrTime() && isDate(value))
        sqlGive(to, value.date());
    else
        to.setNull(); // the type differs from the first row's
}

namespace
{
class MappedCursor final : public SqlCursor
{
public:
    MappedCursor(std::shared_ptr<const MappedTable> table, TbHandle& scan) : table(std::move(table)), scan(scan) {}
    int reset(std::span<const SqlValue> bounds, bool isInclusive) override
    {
        const SqlTableKey low({bounds, isInclusive}, table->keyTypes);
        const TbRc rc = tbSearchBounds(scan, low);
        return rc == tbOk ? int{sqlOk} : sqlTableFault(rc, table->name.c_str());
    }
    int fetch(std::span<SqlValue* const> values) override
    {
        const TbRc rc = tbFetchNext(scan, row);
        if (rc == tbNotFound) return sqlEnd;
        if (rc != tbOk) return sqlTableFault(rc, table->name.c_str());
        for (std::size_t i = 0; i < table->columns.size(); i++)
            if (values[i]) give(*values[i], table->columns[i], row[i], i < table->keyTypes.size());
        if (values.back()) values.back()->setInteger(scan.page());
        return sqlOk;
    }

private:
    const std::shared_ptr<const MappedTable> table;
    TbHandle& scan;
    TbRow row;
};
} // namespace

static std::unique_ptr<SqlCursor> openMapped(const std::shared_ptr<const MappedTable>& table, TmTxnDesc* txn, int& rc)
{
    TbHandle* scan;
    if (const TbRc failed = tbOpen(txn, table->name, scan)) {
        rc = sqlTableFault(failed, table->name.c_str());
        return nullptr;
    }
    return std::make_unique<MappedCursor>(table, *scan);
}

// ---- The commands --------------------------------------------------------------------------------------------------

static PkMutex mutex("mapped SQL tables");
static std::map<std::string, std::string> mappedNames GUARDED_BY(mutex); // by SQL name

void sqlForgetMappedTables()
{
    const Locked lock(mutex);
    mappedNames.clear();
}

enum MapRc { mapOk = 0, mapFailed = 14, mapNoTable = 27, mapNoRows = 28 }; // fixed: shown in messages

static MapRc admCreateSqlTableMap(const std::string& name, const std::string& sqlName)
{
    TmTxn txn(HERE);
    TbHandle* scan;
    TbRow row;
    if (!txn) return mapFailed;
    if (tbOpen(txn, name, scan) != tbOk) return mapNoTable;
    TbRc rc = tbSearchBounds(*scan, {});
    if (rc == tbOk) rc = tbFetchNext(*scan, row);
    if (rc == tbNotFound) return mapNoRows;
    if (rc != tbOk) return sqlTableFault(rc, name.c_str()), mapFailed;
    const auto table = std::make_shared<const MappedTable>(lookAt(name, row, scan->counts().keyColumns));
    SqlTableDesc desc = describe(*table, sqlName);
    desc.open = [table](TmTxnDesc* query, int& failure) { return openMapped(table, query, failure); };
    if (sqlDeclareListed(*sqlCatalog(), std::move(desc)) != sqlOk) return mapFailed;
    const Locked lock(mutex);
    mappedNames[sqlName] = name;
    return mapOk;
}

static AdmRc tell(const AdmCmdDesc& cmd, AdmRc rc, const char* format, const std::string& name)
{
    outPrintf(cmd.out, format, name.c_str());
    return rc;
}

static AdmRc admCreateSqlTable(AdmCmdDesc& cmd)
{
    std::string name, sqlName;
    if (const AdmRc rc = admOperands(cmd, 2, {aText(name, SIZE_MAX), aPattern(sqlName)}))
        return tell(cmd, rc, "SYNTAX: %s <tablename> <sqltablename>.~", cmd.name);
    switch (const MapRc rc = admCreateSqlTableMap(name, sqlName)) {
    case mapOk:
        outPrintf(cmd.out, "SQL table %s created to map base table %s.~", sqlName.c_str(), name.c_str());
        return RC_OK;
    case mapNoTable:
        return tell(cmd, RC_SYNTAX, "Table %s could not be found - spelling and case specified correctly ?~", name);
    case mapNoRows:
        return tell(cmd, RC_NOTFOUND, "Table %s could not be mapped to SQL - no entries found in table.~", name);
    default:
        outPrintf(cmd.out, "Error %d encountered in creating SQL table %s for table %s.~", int{rc}, sqlName.c_str(),
                  name.c_str());
        return RC_ERROR;
    }
}

static AdmRc admDropSqlTable(AdmCmdDesc& cmd)
{
    std::string sqlName;
    if (const AdmRc rc = admOperands(cmd, 1, {aPattern(sqlName)}))
        return tell(cmd, rc, "SYNTAX: %s <sqltablename>.~", cmd.name);
    bool isMapped;
    {
        const Locked lock(mutex);
        isMapped = mappedNames.erase(sqlName) > 0;
    }
    if (const int rc = isMapped ? sqlCatalog()->dropBaseTable("KORB", sqlName) : int{sqlUnknownTable}) {
        outPrintf(cmd.out, "Error %d encountered in dropping SQL table %s.~", rc, sqlName.c_str());
        return RC_ERROR;
    }
    return tell(cmd, RC_OK, "SQL table %s dropped.~", sqlName);
}

static AdmRc showMappedTables(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    std::string text;
    {
        const Locked lock(mutex);
        for (const auto& [sqlName, name] : mappedNames) text += "   " + sqlName + " -> " + name + "\n";
    }
    outWriteText(cmd.out, text.empty() ? "No mapped tables found.\n" : "Mapped SQL Tables:\n" + text);
    return RC_OK;
}

static const AdmCommands commands{
    {"CREATE SQLTABLE", admCreateSqlTable},
    {"DROP SQLTABLE", admDropSqlTable},
    {"SHOW SQLTABLES", showMappedTables},
};
