// The tables that SELECT can read. sqltables.tsv lists their columns. A component declares where a table's rows come
// from, and what each column shows:
//
//     static const SqlRecords<PolicySet> sets{"POLICYSETS", policySets,
//         {{"DOMAIN_NAME", &PolicySet::domain}, {"SET_NAME", &PolicySet::name}, {"CHG_TIME", &PolicySet::changed},
//         ...}};
//     return sets.declare(db);
//
// Empty dates are null, and so are empty texts in columns that can be null. Passwords are not shown, even encrypted.
#pragma once

#include <functional>
#include <memory>
#include <optional>

#include "db/table.h"
#include "kernel/message.h"
#include "sql/sqldb.h"

template <typename Entry> class Directory;

int admSqlInit(); // 0, or -1 after a diagnostic
void admSqlHalt();

// ---- Values of columns ---------------------------------------------------------------------------------------------

struct SqlExact { // the number 12.5 is {125, 1}
    std::int64_t number;
    int scale;
};
SqlExact sqlRounded(double number, int scale);
struct SqlOrdinal { // a value of the column's enumerated type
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
inline void sqlGive(SqlValue& value, std::nullptr_t) { value.setNull(); }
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

// Joins the names with commas. If the column is too narrow for all, the text ends with "**more**".
std::string sqlNameList(const std::vector<std::string>& names, std::size_t room);

// For columns that are always null.
inline constexpr auto sqlNothingYet = [](const auto&) { return nullptr; };

// For fields that read other tables. The transaction ends with the current row. A field sets `hasFailed` if it cannot
// read a table.
struct SqlMore {
    TmTxnDesc* txn;
    bool hasFailed = false;
};

// ---- Rows ----------------------------------------------------------------------------------------------------------

struct SqlFrom { // start of a scan: at or after these values of the first key columns
    std::span<const SqlValue> key;
    bool isInclusive = true;
    const SqlValue* last = nullptr;      // rows whose first key column is above this value are not needed
    std::span<const SqlLimits> limits{}; // limits on other columns

    SqlFrom inFirst(std::size_t columns) const // the same start for a table whose key has only `columns` columns
    {
        return {key.first(std::min(key.size(), columns)), isInclusive || key.size() > columns, last};
    }
};

// Delivers rows in the order of the SQL table's key. Results: sqlOk, sqlEnd after the last row, or an error below 0.
template <typename Row> class SqlReader
{
public:
    virtual ~SqlReader() = default;
    virtual int reset(const SqlFrom& from) = 0; // positions before the first row
    virtual int next(const Row*& row) = 0;      // valid until the next call
    virtual void readOnly(std::uint64_t) {}     // before the first next(): which stored columns to read, as bits
};

class SqlTableKey // the search key for a table of the database
{
public:
    // Refers to the texts in `from`. Without the `types` of the key columns, the key ends before the first number.
    explicit SqlTableKey(const SqlFrom& from, std::span<const TbColType> types = {});
    operator TbBounds() const { return {low, {}, isExclusive}; }

private:
    std::vector<Date> dates;
    std::vector<TbColValue> low;
    bool isExclusive;
};
int sqlTableFault(TbRc rc, const char* table); // reports the error; the result is sqlTableFailed

template <typename Row> class SqlTableReader final : public SqlReader<Row>
{
public:
    SqlTableReader(TmTxnDesc* txn, const Table<Row>& table) : txn(txn), table(table) {}
    int reset(const SqlFrom& from) override { return reset(TbBounds(SqlTableKey(from))); }
    int reset(const TbBounds& bounds)
    {
        if (scan)
            scan->restart(bounds);
        else
            scan.emplace(table.scanBetween(txn, rc, bounds));
        at.reset();
        return rc == tbOk ? int{sqlOk} : sqlTableFault(rc, table.name);
    }
    int next(const Row*& row) override
    {
        if (!at)
            at = scan->begin();
        else if (*at != scan->end())
            ++*at;
        if (!(*at != scan->end())) return rc == tbOk ? int{sqlEnd} : sqlTableFault(rc, table.name);
        row = &**at;
        return sqlOk;
    }

private:
    TmTxnDesc* const txn;
    const Table<Row>& table;
    TbRc rc = tbOk;
    std::optional<TableScan<Row>> scan;
    std::optional<typename TableScan<Row>::Iterator> at;
};

// Reads the entries of a Directory in portions of growing size.
template <typename Entry> class SqlDirectoryReader final : public SqlReader<Entry>
{
public:
    explicit SqlDirectoryReader(const Directory<Entry>& directory) : directory(directory) {}
    int reset(const SqlFrom& from) override
    {
        begin = from.key.empty() ? "" : std::string(from.key[0].text());
        if (!from.isInclusive) begin += '\0';
        end.reset();
        if (from.last) end = from.last->text();
        entries.clear();
        place = 0;
        return sqlOk;
    }
    int next(const Entry*& row) override
    {
        if (place == entries.size()) {
            static constexpr std::size_t most = 100;
            if (!entries.empty()) begin = entries.back()->name + '\0';
            entries = directory.from(begin, std::min(2 * entries.size() + 1, most));
            place = 0;
            if (entries.empty()) return sqlEnd;
        }
        if (end && entries[place]->name > *end) return sqlEnd;
        row = entries[place++].get();
        return sqlOk;
    }

private:
    const Directory<Entry>& directory;
    std::string begin;
    std::optional<std::string> end;
    std::vector<std::shared_ptr<const Entry>> entries;
    std::size_t place = 0;
};

template <typename Row> class SqlListReader final : public SqlReader<Row> // for few rows, read when a scan begins
{
public:
    using List = std::function<TbRc(TmTxnDesc*, std::vector<Row>&)>;
    SqlListReader(TmTxnDesc* txn, List list) : txn(txn), list(std::move(list)) {}
    int reset(const SqlFrom&) override
    {
        rows.clear();
        place = 0;
        const TbRc rc = list(txn, rows);
        return rc ? sqlTableFault(rc, rc.table) : int{sqlOk};
    }
    int next(const Row*& row) override
    {
        if (place == rows.size()) return sqlEnd;
        row = &rows[place++];
        return sqlOk;
    }

private:
    TmTxnDesc* const txn;
    const List list;
    std::vector<Row> rows;
    std::size_t place = 0;
};

// ---- Declaring tables ----------------------------------------------------------------------------------------------

// The table's description from sqltables.tsv, without a source of rows. Its name is empty if there is no such table.
SqlTableDesc sqlListedTable(std::string_view name);
// False, after a diagnostic: the fields differ from the table's columns.
bool sqlCheckFields(const SqlTableDesc& table, std::span<const char* const> fields);
// Sets how many key columns a search in the table can use. The stored rows are sorted by the first `commonColumns` key
// columns. False, after a diagnostic: the rows are not sorted by the whole key. Filtered tables are not checked.
bool sqlSetSeekColumns(SqlTableDesc& table, std::size_t commonColumns, bool isFiltered);
int sqlDeclareListed(SqlDb& db, SqlTableDesc table); // 0, or an error after a diagnostic

template <typename Row> class SqlRecords
{
public:
    struct Field {
        template <typename Get>
        Field(const char* column, Get get, std::uint64_t reads = tbAllColumns)
            : column(column), reads(reads), readsMore(std::is_invocable_v<Get, const Row&, SqlMore&>)
        {
            if constexpr (std::is_member_object_pointer_v<Get>)
                placeIn = [get](const Row& row) -> const void* { return &(row.*get); };
            if constexpr (std::is_invocable_v<Get, const Row&, SqlMore&>)
                give = [get](const Row& row, SqlMore* more, SqlValue& value) { sqlGive(value, get(row, *more)); };
            else
                give = [get](const Row& row, SqlMore*, SqlValue& value) { sqlGive(value, std::invoke(get, row)); };
        }
        const char* column;
        std::uint64_t reads; // the stored columns that the field needs
        bool readsMore;
        std::function<void(const Row&, SqlMore*, SqlValue&)> give;
        std::function<const void*(const Row&)> placeIn{}; // where a row has the value; null if the column is computed
    };
    using Fields = std::vector<Field>; // in the order of the columns
    using Open = std::function<std::unique_ptr<SqlReader<Row>>(TmTxnDesc*)>;

    using MayRead = bool(std::string_view administrator);

    SqlRecords(const char* name, const Table<Row>& table, Fields fields, bool (*isWanted)(const Row&) = nullptr,
               MayRead* mayRead = nullptr)
        : SqlRecords(
              name, [&table](TmTxnDesc* txn) { return std::make_unique<SqlTableReader<Row>>(txn, table); },
              std::move(fields))
    {
        this->isWanted = isWanted;
        isKeyColumn = [&table](const Field& field, int column) {
            const Row row{};
            return column < table.counts.keyColumns && field.placeIn &&
                   field.placeIn(row) == table.placeIn(row, static_cast<std::size_t>(column));
        };
        this->mayRead = mayRead;
    }
    SqlRecords(const char* name, const Directory<Row>& directory, Fields fields)
        : SqlRecords(
              name, [&directory](TmTxnDesc*) { return std::make_unique<SqlDirectoryReader<Row>>(directory); },
              std::move(fields))
    {
        isKeyColumn = [](const Field& field, int column) {
            const Row row{};
            return column == 0 && field.placeIn && field.placeIn(row) == &row.name;
        };
    }
    SqlRecords(const char* name, std::vector<Row> (*list)(), Fields fields)
        : SqlRecords(
              name, [list](TmTxnDesc*, std::vector<Row>& rows) { return rows = list(), TbRc(); }, std::move(fields))
    {
    }
    SqlRecords(const char* name, typename SqlListReader<Row>::List list, Fields fields)
        : SqlRecords(
              name, [list](TmTxnDesc* txn) { return std::make_unique<SqlListReader<Row>>(txn, list); },
              std::move(fields))
    {
        seeks = false;
    }
    // For tables with a reader of their own. If the table has a key, the reader must be able to start at any key value.
    SqlRecords(const char* name, Open open, Fields fields, std::vector<int> limited = {})
        : name(name), open(std::move(open)), fields(std::move(fields)), limited(std::move(limited))
    {
    }

    int declare(SqlDb& db) const // this object must exist as long as the catalogue
    {
        SqlTableDesc table = sqlListedTable(name);
        std::vector<const char*> columns;
        for (const Field& field : fields) columns.push_back(field.column);
        if (!sqlCheckFields(table, columns)) return sqlBadDeclaration;
        table.seekColumns = seeks ? table.key.size() : 0;
        if (isKeyColumn && !sqlSetSeekColumns(table, commonKeyColumns(table), isWanted)) return sqlBadDeclaration;
        table.mayRead = mayRead;
        table.limited = limited;
        std::vector<bool> nullable;
        for (const SqlColumnDesc& column : table.columns) nullable.push_back(column.nullable);
        table.open = [this, nullable](TmTxnDesc* txn, int&) { return std::make_unique<Cursor>(*this, nullable, txn); };
        return sqlDeclareListed(db, std::move(table));
    }

private:
    class Cursor final : public SqlCursor
    {
    public:
        Cursor(const SqlRecords& records, std::vector<bool> nullable, TmTxnDesc* txn)
            : records(records), nullable(std::move(nullable)), reader(records.open(txn))
        {
        }
        int reset(std::span<const SqlValue> bounds, bool isInclusive) override
        {
            return reader->reset({bounds, isInclusive, last, limits});
        }
        void setScanEnd(const SqlValue* value) override { last = value; }
        void setScanLimits(std::span<const SqlLimits> its) override { limits = its; }
        int fetch(std::span<SqlValue* const> values) override
        {
            if (!std::exchange(isTold, true)) tell(values);
            const Row* row = nullptr;
            do
                if (const int rc = reader->next(row)) return rc;
            while (records.isWanted && !records.isWanted(*row));
            return give(*row, values);
        }

    private:
        void tell(std::span<SqlValue* const> values)
        {
            std::uint64_t reads = 0;
            for (std::size_t i = 0; i < values.size(); i++)
                if (values[i]) reads |= records.fields[i].reads;
            reader->readOnly(reads);
        }
        int give(const Row& row, std::span<SqlValue* const> values)
        {
            std::optional<TmTxn> txn;
            SqlMore more{nullptr};
            for (std::size_t i = 0; i < values.size(); i++) {
                if (!values[i]) continue;
                const Field& field = records.fields[i];
                if (field.readsMore && !txn) more.txn = txn.emplace(HERE);
                field.give(row, &more, *values[i]);
                if (nullable[i] && isEmptyText(*values[i])) values[i]->setNull();
            }
            return more.hasFailed ? sqlTableFailed : sqlOk;
        }
        static bool isEmptyText(const SqlValue& value)
        {
            return value.content() == SqlContent::text && value.text().empty();
        }

        const SqlRecords& records;
        const std::vector<bool> nullable;
        const std::unique_ptr<SqlReader<Row>> reader;
        const SqlValue* last = nullptr;
        std::span<const SqlLimits> limits{};
        bool isTold = false;
    };

    std::size_t commonKeyColumns(const SqlTableDesc& table) const
    {
        std::size_t count = 0;
        while (count < table.key.size() && isKeyColumn(fields[table.key[count]], static_cast<int>(count))) count++;
        return count;
    }

    const char* const name;
    const Open open;
    const Fields fields;
    const std::vector<int> limited{}; // columns whose limits the reader applies
    bool (*isWanted)(const Row&) = nullptr;
    MayRead* mayRead = nullptr;                           // null: every administrator may read the table
    std::function<bool(const Field&, int)> isKeyColumn{}; // whether the field is this column of the stored key
    bool seeks = true;
};

template <typename... Records> int sqlDeclareAll(SqlDb& db, const Records&... records)
{
    int rc = sqlOk;
    (void)((rc = records.declare(db), rc == sqlOk) && ...);
    return rc;
}
