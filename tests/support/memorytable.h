// A table for SELECT with its rows in memory.
#pragma once

#include <sqlite3.h>

#include <algorithm>
#include <memory>
#include <string>
#include <vector>

#include "sql/sqldb.h"

// Keeps its rows sorted by key in one flat array, so that a cursor can find its start by binary
// search. The public counters and hooks let a test watch the reads or make them fail, and copyTo()
// gives SQLite the same rows.
class MemoryTable
{
public:
    using Row = std::vector<SqlValue>;

    MemoryTable(SqlTableDesc itsDesc, std::vector<Row> rows) : desc(std::move(itsDesc)), count(rows.size())
    {
        // The first key column that differs decides. Rows with equal keys are not less than each
        // other, as std::sort requires.
        std::sort(rows.begin(), rows.end(), [this](const Row& a, const Row& b) {
            for (const int column : desc.key)
                if (const int order = sqlOrder(a[column], b[column])) return order < 0;
            return false;
        });
        cells.reserve(count * desc.columns.size());
        for (const Row& row : rows) cells.insert(cells.end(), row.begin(), row.end());
        // The function and its cursors point to this table, so it must outlive them and stay where
        // it is.
        desc.open = [this](TmTxnDesc*, int&) { return std::make_unique<Cursor>(*this); };
    }

    // The `open` of a copy would still read the original.
    MemoryTable(const MemoryTable&) = delete;

    SqlTableDesc desc;
    // Counts over all cursors; a reset of a cursor does not clear it.
    std::size_t rowsRead = 0;
    // Called for each row after it is counted, before its values are handed out.
    std::function<void()> onRead;
    // With 2, the third fetch fails, even if the table has just two rows, because this is checked
    // before the end.
    std::size_t failsAfter = SIZE_MAX;
    // Is 0 again when all cursors have been destroyed.
    int openScans = 0;

    void copyTo(sqlite3* database) const
    {
        std::string create = "CREATE TABLE " + desc.name + "(", insert = "INSERT INTO " + desc.name + " VALUES(";
        for (const SqlColumnDesc& column : desc.columns) {
            create += column.name + (column.type.isText() ? " TEXT," : column.type.isReal() ? " REAL," : " INTEGER,");
            insert += "?,";
        }
        std::string key;
        for (const int column : desc.key) key += (key.empty() ? "" : ",") + desc.columns[column].name;
        // Replaces the last comma: "VALUES(?,?," becomes "VALUES(?,?)". The other text keeps its
        // comma, since the primary key follows.
        insert.back() = ')';
        create += "PRIMARY KEY(" + key + ")) WITHOUT ROWID";
        // One transaction around all rows saves a commit for each of them.
        sqlite3_exec(database, (create + ";BEGIN").c_str(), nullptr, nullptr, nullptr);
        sqlite3_stmt* statement = nullptr;
        sqlite3_prepare_v2(database, insert.c_str(), -1, &statement, nullptr);
        for (std::size_t row = 0; row < count; row++) {
            for (std::size_t column = 0; column < desc.columns.size(); column++)
                bind(statement, static_cast<int>(column) + 1, rowAt(row)[column]);
            sqlite3_step(statement);
            sqlite3_reset(statement);
        }
        sqlite3_finalize(statement);
        // ANALYZE gives SQLite's planner statistics about the rows.
        sqlite3_exec(database, "COMMIT;ANALYZE", nullptr, nullptr, nullptr);
    }

private:
    // With three columns, row 2 starts at cell 6.
    const SqlValue* rowAt(std::size_t row) const { return &cells[row * desc.columns.size()]; }

    class Cursor final : public SqlCursor
    {
    public:
        explicit Cursor(MemoryTable& table) : table(table) { table.openScans++; }
        ~Cursor() override { table.openScans--; }

        // Goes to the first row that is not before the bounds, or to the first row of all if there
        // are none. The bounds may cover only the leading key columns. For the keys 10, 20, 20, 30
        // and the bound 20, an inclusive search stops at row 1 and an exclusive one at row 3.
        int reset(std::span<const SqlValue> bounds, bool inclusive) override
        {
            next = 0;
            if (bounds.empty()) return sqlOk;
            for (std::size_t end = table.count; next < end;) {
                const std::size_t middle = (next + end) / 2;
                if (isBefore(table.rowAt(middle), bounds, inclusive))
                    next = middle + 1;
                else
                    end = middle;
            }
            return sqlOk;
        }

        int fetch(std::span<SqlValue* const> values) override
        {
            if (table.rowsRead >= table.failsAfter) return sqlTableFailed;
            if (next == table.count) return sqlEnd;
            table.rowsRead++;
            if (table.onRead) table.onRead();
            const SqlValue* const row = table.rowAt(next++);
            for (std::size_t column = 0; column < values.size(); column++)
                if (values[column]) values[column]->refer(row[column]);
            return sqlOk;
        }

    private:
        bool isBefore(const SqlValue* row, std::span<const SqlValue> bounds, bool inclusive) const
        {
            for (std::size_t key = 0; key < bounds.size(); key++)
                if (const int order = sqlOrder(row[table.desc.key[key]], bounds[key])) return order < 0;
            // The row equals all bounds. An exclusive search has to pass it, so there it counts as
            // before them.
            return !inclusive;
        }

        MemoryTable& table;
        std::size_t next = 0;
    };

    static void bind(sqlite3_stmt* statement, int place, const SqlValue& value)
    {
        if (value.isNull())
            sqlite3_bind_null(statement, place);
        else if (value.content() == SqlContent::text)
            sqlite3_bind_text(statement, place, value.text().data(), static_cast<int>(value.text().size()),
                              SQLITE_TRANSIENT);
        else if (value.content() == SqlContent::real)
            sqlite3_bind_double(statement, place, value.real());
        else
            sqlite3_bind_int64(statement, place, value.integer());
    }

    const std::size_t count;
    std::vector<SqlValue> cells;
};
