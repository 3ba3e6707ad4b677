// Fills the catalogue of SELECT at the start.
#include "admin/sqlcatalog.h"

#include <cmath>
#include <limits>

#include "accounts/settings.h"
#include "admin/sqltables.h"
#include "messages/output.h"
#include "output/outmsg.h"
#include "sql/sqldate.h"

namespace
{
struct EnumRow {
    const char* name;
    std::string_view values; // separated by "|"
    int remark;
};
struct ColumnRow {
    const char* name;
    SqlType type;
    bool nullable;
    int remark;
};
struct TableRow {
    std::string_view name;
    std::span<const ColumnRow> columns;
    std::string_view key; // names of columns, separated by blanks
    bool isUnique;
    int sizeClass;
    int remark;
};
#include "admin/sql/sqltabledefs.h"
} // namespace

// ---- Values --------------------------------------------------------------------------------------------------------

void sqlGive(SqlValue& value, std::string_view text) { value.setText(text); }

void sqlGive(SqlValue& value, const Date& date)
{
    if (date.isNone() || date.isForever())
        value.setNull();
    else
        value.setTimestamp(date);
}

void sqlGive(SqlValue& value, Message<> word) { value.setText(outGetMsgText(word)); }

SqlExact sqlRounded(double number, int scale) { return {std::llround(number * std::pow(10, scale)), scale}; }

std::string sqlNameList(const std::vector<std::string>& names, std::size_t room)
{
    static constexpr std::string_view more = "**more**";
    std::string text;
    std::size_t whole = 0; // length that leaves room for `more`
    for (const std::string& name : names) {
        text += (text.empty() ? "" : ",") + name;
        if (text.size() > room) return text.substr(0, whole).append(more);
        if (text.size() + more.size() <= room) whole = text.size();
    }
    return text;
}

template <typename Shown, typename Stored> static TbColValue numberAs(SqlDecimal number)
{
    const bool fits = number >= std::numeric_limits<Shown>::min() && number <= std::numeric_limits<Shown>::max();
    return fits ? TbColValue(static_cast<Stored>(number)) : TbColValue();
}

static TbColValue numberAs(SqlDecimal number, TbColType type)
{
    switch (type) {
    case TbColType::u8:
        return numberAs<std::uint8_t, std::uint8_t>(number);
    case TbColType::u16:
        return numberAs<std::int16_t, std::uint16_t>(number);
    case TbColType::u32:
        return numberAs<std::int32_t, std::uint32_t>(number);
    case TbColType::u64:
        return numberAs<std::uint64_t, std::uint64_t>(number);
    default:
        return {};
    }
}

SqlTableKey::SqlTableKey(const SqlFrom& from, std::span<const TbColType> types)
{
    dates.reserve(from.key.size());
    for (const SqlValue& value : from.key) {
        TbColValue column;
        if (value.content() == SqlContent::text)
            column = value.text();
        else if (value.content() == SqlContent::timestamp)
            column = dates.emplace_back(sqlDateOfMoment(value.timestamp()));
        else if (value.content() == SqlContent::exact && low.size() < types.size())
            column = numberAs(value.number(), types[low.size()]);
        if (column.isNull()) break;
        low.push_back(column);
    }
    isExclusive = !from.isInclusive && low.size() == from.key.size();
}

int sqlTableFault(TbRc rc, const char* table)
{
    outMsgf(DIAG_TB_FETCH, HERE, rc.code, table);
    return sqlTableFailed;
}

// ---- Declaring tables ----------------------------------------------------------------------------------------------

static std::vector<std::string> split(std::string_view text, char divider)
{
    std::vector<std::string> parts;
    for (std::size_t end = 0; !text.empty(); text.remove_prefix(std::min(end + 1, text.size()))) {
        end = std::min(text.find(divider), text.size());
        parts.emplace_back(text.substr(0, end));
    }
    return parts;
}

SqlTableDesc sqlListedTable(std::string_view name)
{
    SqlTableDesc table;
    const auto* const row =
        std::find_if(std::begin(tableRows), std::end(tableRows), [name](const TableRow& r) { return r.name == name; });
    if (row == std::end(tableRows)) return table;
    table.schema = "KORB";
    table.name = row->name;
    for (const ColumnRow& column : row->columns)
        table.columns.push_back({column.name, column.type, column.nullable, column.remark});
    for (const std::string& key : split(row->key, ' '))
        for (std::size_t i = 0; i < row->columns.size(); i++)
            if (key == row->columns[i].name) table.key.push_back(static_cast<int>(i));
    table.isUnique = row->isUnique;
    table.sizeClass = row->sizeClass;
    table.remark = row->remark;
    return table;
}

bool sqlCheckFields(const SqlTableDesc& table, std::span<const char* const> fields)
{
    const auto isColumn = [](const SqlColumnDesc& column, const char* field) { return column.name == field; };
    if (std::equal(table.columns.begin(), table.columns.end(), fields.begin(), fields.end(), isColumn)) return true;
    outDiagf(HERE, "The fields of SQL table %s are not its columns.~", table.name.c_str());
    return false;
}

bool sqlSetSeekColumns(SqlTableDesc& table, std::size_t commonColumns, bool isFiltered)
{
    const auto isSought = [&table](std::size_t column) { // readers can search only for these types
        const SqlType& type = table.columns[table.key[column]].type;
        return type.isText() || type.code == SqlTypeCode::timestamp;
    };
    table.seekColumns = 0;
    while (table.seekColumns < commonColumns && isSought(table.seekColumns)) table.seekColumns++;
    if (commonColumns == table.key.size() || isFiltered) return true;
    outDiagf(HERE, "The rows of SQL table %s do not come in the order of its key.~", table.name.c_str());
    return false;
}

int sqlDeclareListed(SqlDb& db, SqlTableDesc table)
{
    const std::string name = table.name;
    const int rc = db.declareBaseTable(std::move(table));
    if (rc != sqlOk) outDiagf(HERE, "SQL Error %d initializing table %s.~", rc, name.c_str());
    return rc;
}

int admSqlInit()
{
    std::vector<SqlEnumDesc> enums;
    for (const EnumRow& row : enumRows) enums.push_back({row.name, split(row.values, '|'), row.remark});
    sqlSetCatalog(SqlDb::create("KORB", sqlMomentOfDate(admGetSettings().installDate), std::move(enums)));
    SqlDb* const catalog = sqlCatalog();
    if (!catalog) return -1;
    for (int (*const declare)(SqlDb&) : {
             sqlDeclareActivityLog,   sqlDeclareAdmins,        sqlDeclareArchives,     sqlDeclareBackups,
             sqlDeclareCollocation,   sqlDeclareContents,      sqlDeclareDataMovers,   sqlDeclareDatabase,
             sqlDeclareDeviceClasses, sqlDeclareDrmSettings,   sqlDeclareFilespaces,   sqlDeclareLibraries,
             sqlDeclareMachines,      sqlDeclareNodes,         sqlDeclareOccupancy,    sqlDeclareOptionSets,
             sqlDeclarePaths,         sqlDeclarePolicy,        sqlDeclareReclaim,      sqlDeclareRecoveryMedia,
             sqlDeclareRestores,      sqlDeclareSchedules,     sqlDeclareScripts,      sqlDeclareServers,
             sqlDeclareShredding,     sqlDeclareSpaceTriggers, sqlDeclareStoragePools, sqlDeclareSystem,
             sqlDeclareVolumes,       sqlDeclareRecoveryPlans, sqlDeclareOffsiteMedia, sqlDeclareProfiles,
             sqlDeclareMedia,         sqlDeclareLibVolumes,    sqlDeclareSan,
         })
        if (declare(*catalog) != sqlOk) return -1;
    return 0;
}

void admSqlHalt()
{
    sqlSetCatalog(nullptr);
    sqlForgetMappedTables();
}
