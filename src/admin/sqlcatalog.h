// The tables that SELECT can name. Their columns stand in one list, sqltables.tsv; a component says where the rows come
// from, and what of a row stands in each column:
//
//     static const SqlRecords<PolicySet> sets{"POLICYSETS", policySets,
//         {{"DOMAIN_NAME", &PolicySet::domain}, {"SET_NAME", &PolicySet::name}, {"CHG_TIME", &PolicySet::changed}, ...}};
//     return sets.declare(db);
//
// An empty text and a date that is none are null in a column that can be null; a bool is a value of YESNO_TYPE.
#pragma once

#include <functional>
#include <optional>

#include "db/table.h"
#include "output/message.h"
#include "sql/sqldb.h"

int admSqlInit(); // 0, or -1 after a diagnostic
void admSqlHalt();
SqlDb* admSqlCatalog(); // null while it does not stand, and on a storage agent

// ---- Values of columns ---------------------------------------------------------------------------------------------

struct SqlExact { // 12.5 is {125, 1}
    std::int64_t number;
    int scale;
};
struct SqlOrdinal { // of the column's enumerated type
    int ordinal;
};

void sqlGive(SqlValue& value, std::string_view text);
void sqlGive(SqlValue& value, const Date& date);
void sqlGive(SqlValue& value, Message<> word);
inline void sqlGive(SqlValue& value, const std::string& text) { sqlGive(value, std::string_view(text)); }
inline void sqlGive(SqlValue& value, const char* text) { sqlGive(value, std::string_view(text)); }
inline void sqlGive(SqlValue& value, SqlExact number) { value.setDecimal(number.number, number.scale); }
inline void sqlGive(SqlValue& value, SqlOrdinal chosen) { value.setEnum(chosen.ordinal); }
inline void sqlGive(SqlValue& value, double number) { value.setReal(number); }
template <typename T, std::enable_if_t<std::is_integral_v<T>, int> = 0> void sqlGive(SqlValue& value, T number)
{
    if constexpr (std::is_same_v<T, bool>)
        value.setEnum(number);
    else
        value.setDecimal(number);
}
template <typename T> void sqlGive(SqlValue& value, const std::optional<T>& field)
{
    if (field)
        sqlGive(value, *field);
    else
        value.setNull();
}

// ---- Rows ----------------------------------------------------------------------------------------------------------

// Delivers one row after the other: sqlOk, sqlEnd, or a code below 0.
template <typename Row> using SqlReader = std::function<int(const Row*&)>;

struct SqlFrom { // where a scan begins: at these values of the first key columns, or behind them
    std::span<const SqlValue> key;
    bool isInclusive = true;
};

std::vector<tbColValue> sqlTableKey(const SqlFrom& from); // refers to the values

// The rows of a table of the database.
template <typename Row> SqlReader<Row> sqlReadTable(const Table<Row>& table, tmTxnDesc* txn, const SqlFrom& from)
{
    struct Scan {
        int rc = tbOk;
        std::optional<TableScan<Row>> rows;
        std::optional<typename TableScan<Row>::Iterator> at;
    };
    auto scan = std::make_shared<Scan>();
    const std::vector<tbColValue> low = sqlTableKey(from);
    scan->rows.emplace(table.scanBetween(txn, scan->rc, {low, {}, !from.isInclusive}));
    return [scan](const Row*& row) {
        if (scan->at)
            ++*scan->at;
        else
            scan->at = scan->rows->begin();
        if (!(*scan->at != scan->rows->end())) return scan->rc == tbOk ? int{sqlEnd} : int{sqlTableFailed};
        row = &**scan->at;
        return int{sqlOk};
    };
}

// Rows that are made of those of a table, or left out.
template <typename Row, typename Source>
SqlReader<Row> sqlReadMade(const Table<Source>& table, tmTxnDesc* txn, const SqlFrom& from,
                           std::function<std::optional<Row>(const Source&)> make)
{
    auto made = std::make_shared<std::optional<Row>>();
    return [next = sqlReadTable(table, txn, from), make, made](const Row*& row) {
        const Source* source;
        do {
            if (const int rc = next(source); rc != sqlOk) return rc;
            *made = make(*source);
        } while (!*made);
        row = &**made;
        return int{sqlOk};
    };
}

// Rows that lie in memory, taken when the scan begins. They must come in the order of the key.
template <typename Row> SqlReader<Row> sqlReadList(std::vector<Row> rows)
{
    return [list = std::make_shared<std::vector<Row>>(std::move(rows)), next = std::size_t{0}](const Row*& row) mutable {
        if (next == list->size()) return int{sqlEnd};
        row = &(*list)[next++];
        return int{sqlOk};
    };
}

// ---- Declaring -----------------------------------------------------------------------------------------------------

// The table as the list has it, without its rows. Empty name: it is not there.
SqlTableDesc sqlListedTable(std::string_view name);
bool sqlCheckFields(const SqlTableDesc& table, std::span<const char* const> fields); // one for each column
int sqlDeclareListed(SqlDb& db, SqlTableDesc table);                                  // 0, or its code after a diagnostic

template <typename Row> class SqlRecords
{
public:
    using Open = std::function<SqlReader<Row>(tmTxnDesc*, const SqlFrom&)>;
    struct Field {
        template <typename Get>
        Field(const char* column, Get get)
            : column(column), give([get](const Row& row, SqlValue& value) { sqlGive(value, std::invoke(get, row)); })
        {
        }
        const char* column;
        std::function<void(const Row&, SqlValue&)> give;
    };

    // Fields stand in the order of the table's columns.
    SqlRecords(const char* name, Open open, std::vector<Field> fields)
        : name(name), open(std::move(open)), fields(std::move(fields))
    {
    }
    SqlRecords(const char* name, const Table<Row>& table, std::vector<Field> fields)
        : SqlRecords(
              name, [&table](tmTxnDesc* txn, const SqlFrom& from) { return sqlReadTable(table, txn, from); },
              std::move(fields))
    {
        seeks = true;
    }

    int declare(SqlDb& db) const // this must stay as long as the catalogue
    {
        SqlTableDesc table = sqlListedTable(name);
        std::vector<const char*> columns;
        for (const Field& field : fields) columns.push_back(field.column);
        if (!sqlCheckFields(table, columns)) return sqlBadDeclaration;
        table.seeks = seeks;
        std::vector<bool> nullable;
        for (const SqlColumnDesc& column : table.columns) nullable.push_back(column.nullable);
        table.open = [this, nullable](tmTxnDesc* txn, int&) { return std::make_unique<Cursor>(*this, nullable, txn); };
        return sqlDeclareListed(db, std::move(table));
    }

private:
    class Cursor final : public SqlCursor
    {
    public:
        Cursor(const SqlRecords& records, std::vector<bool> nullable, tmTxnDesc* txn)
            : records(records), nullable(std::move(nullable)), txn(txn)
        {
        }
        int reset(std::span<const SqlValue> bounds, bool isInclusive) override
        {
            next = records.open(txn, {bounds, isInclusive});
            return next ? sqlOk : sqlTableFailed;
        }
        int fetch(std::span<SqlValue* const> values) override
        {
            const Row* row;
            const int rc = next(row);
            for (std::size_t i = 0; rc == sqlOk && i < values.size(); i++) {
                if (!values[i]) continue;
                records.fields[i].give(*row, *values[i]);
                if (nullable[i] && isEmptyText(*values[i])) values[i]->setNull();
            }
            return rc;
        }

    private:
        static bool isEmptyText(const SqlValue& value)
        {
            return value.content() == SqlContent::text && value.text().empty();
        }

        const SqlRecords& records;
        const std::vector<bool> nullable;
        tmTxnDesc* const txn;
        SqlReader<Row> next;
    };

    const char* const name;
    const Open open;
    const std::vector<Field> fields;
    bool seeks = false;
};

template <typename... Records> int sqlDeclareAll(SqlDb& db, const Records&... records)
{
    int rc = sqlOk;
    (void)((rc = records.declare(db), rc == sqlOk) && ...);
    return rc;
}
