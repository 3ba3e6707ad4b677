// Typed tables: a table is declared once, with its columns as fields of a row type.
//
//     struct Filespace {                                             // header: one row of "Filespaces"
//         std::uint32_t node, id;                                    // the key
//         std::string name, type;
//         std::optional<Date> backupStart;                           // may be null
//     };
//     extern const Table<Filespace> filespaces;
//
//     const Table<Filespace> filespaces{"Filespaces", 2,             // one .cpp: 2 key columns; all columns, new last
//         {&Filespace::node, &Filespace::id, &Filespace::name, &Filespace::type, nullptr, &Filespace::backupStart}};
//
//     TbRc rc;
//     for (const Filespace& fs : filespaces.scan(txn, rc, node)) ...
//     if (rc) return rc;                                             // distinguishes the end from a failure
//     rc = filespaces.update(txn, changed, &Filespace::backupStart);
//
// nullptr stands for a column that is always null, a number for one that always has this value. Callers leave these
// columns out of the keys that they give.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <type_traits>
#include <variant>
#include <vector>

#include "db/tb.h"

// ---- Fields and columns --------------------------------------------------------------------------------------------

class TableValue // a column whose type differs between rows: a text, a date or a 64-bit number, or null
{
public:
    TableValue() = default;
    TableValue(std::uint64_t number) : content(number) {}
    TableValue(std::string text) : content(std::move(text)) {}
    TableValue(const Date& date) : content(std::string(TbColValue(date).text())) {}

    // number(), text() and date() return 0 or an empty value when the column has another type.
    std::uint64_t number() const { return get().number(); }
    std::string_view text() const { return get().text(); }
    Date date() const { return get().date(); }
    bool isNull() const { return content.index() == 0; }

    TbColValue get() const
    {
        if (const auto* const number = std::get_if<std::uint64_t>(&content)) return *number;
        if (const auto* const text = std::get_if<std::string>(&content)) return *text;
        return {};
    }

private:
    std::variant<std::monostate, std::uint64_t, std::string> content;
};

namespace tbfield
{
inline TbColValue get(const TableValue& field) { return field.get(); }
inline void set(TableValue& field, const TbColValue& value)
{
    if (value.isNull())
        field = {};
    else if (value.type() == TbColType::text)
        field = std::string(value.text());
    else
        field = value.number();
}

template <typename T> TbColValue get(const T& field)
{
    if constexpr (std::is_enum_v<T>)
        return TbColValue(static_cast<std::make_unsigned_t<std::underlying_type_t<T>>>(field));
    else if constexpr (std::is_same_v<T, bool>)
        return TbColValue(static_cast<std::uint8_t>(field));
    else if constexpr (std::is_integral_v<T>)
        return TbColValue(static_cast<std::make_unsigned_t<T>>(field));
    else
        return TbColValue(field);
}
template <typename T> TbColValue get(const std::optional<T>& field) { return field ? get(*field) : TbColValue(); }

// A null column does not change a field that cannot be null.
template <typename T> void set(T& field, const TbColValue& value)
{
    if (value.isNull()) return;
    if constexpr (std::is_same_v<T, std::string>)
        field.assign(value.text());
    else if constexpr (std::is_same_v<T, Date>)
        field = value.date();
    else
        field = static_cast<T>(value.number());
}
template <typename T> void set(std::optional<T>& field, const TbColValue& value)
{
    if (value.isNull())
        field.reset();
    else
        set(field.emplace(), value);
}
} // namespace tbfield

template <typename Row> class TableColumn
{
public:
    TableColumn(std::nullptr_t) {}
    TableColumn(std::uint32_t constant) : constant(constant) {}
    template <typename T> TableColumn(T Row::*field) : field(std::make_shared<Of<T>>(field)) {}

    TbColValue get(const Row& row) const { return field ? field->get(row) : constant; }
    void set(Row& row, const TbColValue& value) const
    {
        if (field) field->set(row, value);
    }
    const void* placeIn(const Row& row) const { return field ? field->placeIn(row) : nullptr; }
    const TbColValue* constantValue() const { return field ? nullptr : &constant; }
    template <typename T> bool is(T Row::*other) const
    {
        const auto* const mine = dynamic_cast<const Of<T>*>(field.get());
        return mine && mine->member == other;
    }

private:
    struct Field {
        virtual ~Field() = default;
        virtual TbColValue get(const Row& row) const = 0;
        virtual void set(Row& row, const TbColValue& value) const = 0;
        virtual const void* placeIn(const Row& row) const = 0;
    };
    template <typename T> struct Of final : Field {
        explicit Of(T Row::*member) : member(member) {}
        TbColValue get(const Row& row) const override { return tbfield::get(row.*member); }
        void set(Row& row, const TbColValue& value) const override
        {
            static const Row declared{};
            if (value.isNull()) row.*member = declared.*member; // the row object may have been used for another row
            tbfield::set(row.*member, value);
        }
        const void* placeIn(const Row& row) const override { return &(row.*member); }
        T Row::*const member;
    };
    std::shared_ptr<const Field> field;
    TbColValue constant{};
};

// ---- Tables --------------------------------------------------------------------------------------------------------

class TableBase
{
public:
    TableBase(const char* name, TbHandle::Counts counts, bool isStored = true); // registers a stored table
    const char* const name;
    const TbHandle::Counts counts;
};
[[nodiscard]] TbRc tbCreateDeclared(TmTxnDesc* txn); // creates all declared tables and columns that the database lacks

template <typename Row> class TableScan
{
public:
    TableScan(const char* name, const std::vector<TableColumn<Row>>& columns, TbRc& rc, TbHandle* handle,
              bool backwards, TbScan own = {})
        : name(name), columns(columns), rc(rc), own(std::move(own)), handle(rc == tbOk ? handle : nullptr),
          backwards(backwards)
    {
        rc = rc.of(DIAG_TB_FETCH, name);
    }

    class Iterator
    {
    public:
        explicit Iterator(TableScan* scan) : scan(scan) {}
        const Row& operator*() const { return scan->row; }
        const Row* operator->() const { return &scan->row; }
        Iterator& operator++()
        {
            if (!scan->read()) scan = nullptr;
            return *this;
        }
        bool operator!=(const Iterator& other) const { return scan != other.scan; }

    private:
        TableScan* scan;
    };
    Iterator begin() { return Iterator(handle && read() ? this : nullptr); }
    Iterator end() { return Iterator(nullptr); }
    void restart(const TbBounds& bounds) // the next begin() starts a scan between these bounds
    {
        if (handle) rc = tbSearchBounds(*handle, bounds);
    }
    // Reads only these fields. Call it before the first row.
    void readOnly(std::uint64_t fields) { fetched.wanted = fields; }

private:
    bool read()
    {
        rc = (backwards ? tbFetchPrev(*handle, fetched) : tbFetchNext(*handle, fetched)).of(DIAG_TB_FETCH, name);
        if (rc == tbOk)
            for (std::size_t i = 0; i < columns.size(); i++)
                if (fetched.wanted >> i & 1) columns[i].set(row, fetched[i]);
        const bool found = rc == tbOk;
        if (rc == tbNotFound) rc = tbOk; // the end
        return found;
    }

    const char* const name;
    const std::vector<TableColumn<Row>>& columns;
    TbRc& rc;
    TbScan own; // empty: the caller has opened the table
    TbHandle* const handle;
    const bool backwards;
    TbRow fetched;
    Row row{};
};

template <typename Row> class Table : public TableBase
{
public:
    template <std::size_t count>
    Table(const char* name, int keyColumns, const TableColumn<Row> (&columns)[count], int partitionColumns = 0,
          bool isStored = true)
        : TableBase(name, {static_cast<int>(count), keyColumns, partitionColumns}, isStored),
          columns(columns, columns + count)
    {
        static_assert(count <= tbMaxColumns, "the table is full: put the new column into another one");
    }

    // All rows that begin with these key columns, in key order. The scan must not outlive rc, which tells at the end
    // whether the scan was complete.
    template <typename... Key> TableScan<Row> scan(TmTxnDesc* txn, TbRc& rc, const Key&... key) const
    {
        const std::vector<TbColValue> first = keyOf(key...);
        return open(txn, rc, {first, first}, false);
    }
    template <typename... Key> TableScan<Row> scanBackwards(TmTxnDesc* txn, TbRc& rc, const Key&... key) const
    {
        const std::vector<TbColValue> first = keyOf(key...);
        return open(txn, rc, {first, first}, true);
    }
    TableScan<Row> scanBetween(TmTxnDesc* txn, TbRc& rc, const TbBounds& bounds) const
    {
        return open(txn, rc, bounds, false);
    }

    // Adds all rows that begin with these key columns to `rows`.
    template <typename... Key> [[nodiscard]] TbRc list(TmTxnDesc* txn, std::vector<Row>& rows, const Key&... key) const
    {
        TbRc rc;
        for (const Row& row : scan(txn, rc, key...)) rows.push_back(row);
        return rc;
    }
    // Removes the rows that begin with these key columns, and for which `fits` is true.
    template <typename Fits, typename... Key>
    [[nodiscard]] TbRc removeIf(TmTxnDesc* txn, Fits fits, const Key&... key) const
    {
        TbRc rc;
        for (const Row& row : scan(txn, rc, key...))
            if (fits(row))
                if (const TbRc failed = remove(txn, row)) return failed;
        return rc;
    }
    template <typename... Key> [[nodiscard]] TbRc removeAll(TmTxnDesc* txn, const Key&... key) const
    {
        const auto any = [](const Row&) { return true; };
        return removeIf(txn, any, key...);
    }

    // The key columns in the form of a bound. Texts must outlive the result.
    template <typename... Key> std::vector<TbColValue> keyOf(const Key&... key) const
    {
        std::vector<TbColValue> result;
        if (sizeof...(key)) result.reserve(static_cast<std::size_t>(counts.keyColumns));
        for (const TbColValue& value : std::initializer_list<TbColValue>{tbfield::get(key)...}) {
            while (const TbColValue* const constant = columns[result.size()].constantValue())
                result.push_back(*constant);
            result.push_back(value);
        }
        return result;
    }

    // The address of the column's field in `row`. Null: the column has no field.
    const void* placeIn(const Row& row, std::size_t column) const { return columns[column].placeIn(row); }
    template <typename T> int columnOf(T Row::*field) const
    {
        for (std::size_t i = 0; i < columns.size(); i++)
            if (columns[i].is(field)) return static_cast<int>(i);
        return -1; // the table refuses this column
    }

    template <typename... Field> std::uint64_t bitsOf(Field Row::*... fields) const // for TableScan::readOnly()
    {
        return ((std::uint64_t{1} << columnOf(fields)) | ...);
    }

    // Marks columns with passwords or keys: see tbHideColumn.
    template <typename... Field> bool hide(Field Row::*... fields) const
    {
        (tbHideColumn(name, columnOf(fields)), ...);
        return true;
    }

    // Reads the row with the key in `row`. tbNotFound: no such row exists.
    [[nodiscard]] TbRc fetch(TmTxnDesc* txn, Row& row) const
    {
        TbHandle* handle;
        if (const TbRc rc = tbShare(txn, name, handle)) return rc.of(DIAG_TB_FETCH, name);
        return fetch(*handle, row);
    }

    [[nodiscard]] TbRc insert(TmTxnDesc* txn, const Row& row) const
    {
        TbHandle* handle;
        if (const TbRc rc = tbShare(txn, name, handle)) return rc.of(DIAG_TB_INSERT, name);
        return insert(*handle, row);
    }

    // Writes these fields to the row with the key in `row`.
    template <typename... Field> [[nodiscard]] TbRc update(TmTxnDesc* txn, const Row& row, Field Row::*... fields) const
    {
        TbHandle* handle;
        if (const TbRc rc = tbShare(txn, name, handle)) return rc.of(DIAG_TB_UPDATE, name);
        return update(*handle, row, fields...);
    }

    // Writes all fields after the key.
    [[nodiscard]] TbRc replace(TmTxnDesc* txn, const Row& row) const
    {
        TbHandle* handle;
        if (const TbRc rc = tbShare(txn, name, handle)) return rc.of(DIAG_TB_UPDATE, name);
        std::vector<TbChange> changes;
        for (int i = counts.keyColumns; i < counts.columns; i++)
            if (const TableColumn<Row>& column = columns[static_cast<std::size_t>(i)]; column.placeIn(row))
                changes.push_back({i, column.get(row)});
        return handle->update(values(row, counts.keyColumns), changes).of(DIAG_TB_UPDATE, name);
    }

    [[nodiscard]] TbRc remove(TmTxnDesc* txn, const Row& row) const
    {
        TbHandle* handle;
        if (const TbRc rc = tbShare(txn, name, handle)) return rc.of(DIAG_TB_DELETE, name);
        return remove(*handle, row);
    }

    // Reads the first row that begins with these key columns. tbNotFound: no such row exists.
    template <typename... Key> [[nodiscard]] TbRc first(TmTxnDesc* txn, Row& row, const Key&... key) const
    {
        TbHandle* handle;
        if (const TbRc rc = tbShare(txn, name, handle)) return rc.of(DIAG_TB_FETCH, name);
        return first(*handle, row, key...);
    }

    // These are for tables that the caller has opened, and for temporary tables.
    [[nodiscard]] TbRc createTemporary(std::unique_ptr<TbHandle>& table) const
    {
        return tbCreateTempTable({counts.columns, counts.keyColumns, 0}, table).of(DIAG_TB_CREATE, name);
    }
    [[nodiscard]] TbRc fetch(TbHandle& table, Row& row) const
    {
        TbRow fetched;
        if (const TbRc rc = tbFetch(table, values(row, counts.keyColumns), fetched)) return rc.of(DIAG_TB_FETCH, name);
        set(row, fetched);
        return tbOk;
    }
    [[nodiscard]] TbRc insert(TbHandle& table, const Row& row) const
    {
        return tbInsert(table, values(row, counts.columns)).of(DIAG_TB_INSERT, name);
    }
    [[nodiscard]] TbRc remove(TbHandle& table, const Row& row) const
    {
        return tbDelete(table, values(row, counts.keyColumns)).of(DIAG_TB_DELETE, name);
    }
    template <typename... Field>
    [[nodiscard]] TbRc update(TbHandle& table, const Row& row, Field Row::*... fields) const
    {
        const std::array<TbChange, sizeof...(Field)> changes{TbChange{columnOf(fields), tbfield::get(row.*fields)}...};
        return table.update(values(row, counts.keyColumns), changes).of(DIAG_TB_UPDATE, name);
    }
    template <typename... Key> [[nodiscard]] TbRc first(TbHandle& table, Row& row, const Key&... key) const
    {
        TbRow fetched;
        if (const TbRc rc = tbAbbrev(table, keyOf(key...), fetched)) return rc.of(DIAG_TB_FETCH, name);
        set(row, fetched);
        return tbOk;
    }
    // Ends the handle's previous scan.
    TableScan<Row> scanBetween(TbHandle& table, TbRc& rc, const TbBounds& bounds, bool backwards = false) const
    {
        rc = tbSearchBounds(table, bounds);
        return {name, columns, rc, &table, backwards};
    }

private:
    TableScan<Row> open(TmTxnDesc* txn, TbRc& rc, const TbBounds& bounds, bool backwards) const
    {
        TbScan scan;
        rc = scan.open(txn, name);
        if (rc == tbOk) rc = tbSearchBounds(*scan.get(), bounds);
        TbHandle* const handle = scan.get();
        return {name, columns, rc, handle, backwards, std::move(scan)};
    }
    void set(Row& row, const TbRow& fetched) const
    {
        for (std::size_t i = 0; i < columns.size(); i++) columns[i].set(row, fetched[i]);
    }
    std::vector<TbColValue> values(const Row& row, int count) const
    {
        std::vector<TbColValue> result;
        for (int i = 0; i < count; i++) result.push_back(columns[static_cast<std::size_t>(i)].get(row));
        return result;
    }

    const std::vector<TableColumn<Row>> columns;
};
