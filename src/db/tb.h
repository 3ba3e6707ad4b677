// Untyped tables: rows are arrays of columns, and the first columns are the key. For a particular table, the typed
// tables of table.h are better.
//
//     tbHandle* table;
//     if (TbRc rc = tbOpen(txn, "Filespaces", table)) return rc;
//     tbRow row;
//     tbSearchBounds(*table, {});
//     while (!(rc = tbFetchNext(*table, row))) ... row[2].text() ...
//
// A handle is valid until its transaction ends, and is used by one thread at a time.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "db/tbcol.h"
#include "db/tm.h"

enum TbRc { // fixed: sent, and shown in messages
    tbOk = 0,
    tbExists = 1,
    tbNotFound = 2, // no such row, or the end of the scan
    tbNoMemory = 3,
    tbNoDbSpace = 4,
    tbNoLogSpace = 5,
    tbNameTooLong = 6,
    tbNoSession = 7,
    tbBadColumns = 8,
    tbRowTooLong = 10,
    tbNoTable = 11,
    tbInUse = 12,
    tbNotEmpty = 13,
    tbTableExists = 15,
    tbNotAvailable = 16, // mostly: data that the request needs cannot be read
    tbBadHandle = 17,
};

using tbColumns = std::span<const tbColValue>;
struct tbChange {
    int column = 0;
    tbColValue value{};
};

// A fetched row with its texts.
class tbRow
{
public:
    std::size_t size() const { return columns.size(); }
    const tbColValue& operator[](std::size_t column) const { return columns[column]; }
    operator tbColumns() const { return columns; }

    std::uint64_t wanted = tbAllColumns; // one bit per column; a column without its bit may be null

    std::vector<tbColValue> columns;
    std::vector<char> texts;
};

class tbHandle // a table that is open in one transaction
{
public:
    tbHandle() = default;
    tbHandle(const tbHandle&) = delete;
    tbHandle& operator=(const tbHandle&) = delete;
    virtual ~tbHandle();
    virtual TbRc bounds(const struct tbBounds& bounds) = 0;
    virtual TbRc next(tbRow& row) = 0;
    virtual TbRc previous(tbRow& row) = 0;
    enum class Match { exact, abbreviated, floor, ceiling };
    virtual TbRc fetch(Match match, tbColumns key, tbRow& row) = 0;
    virtual TbRc insert(tbColumns row) = 0;
    virtual TbRc update(tbColumns key, std::span<const tbChange> changes) = 0;
    virtual TbRc remove(tbColumns key, tbRow* removed) = 0;
    struct Counts {
        int columns, keyColumns, partitionColumns; // the first partitionColumns values are equal in all rows of a leaf
    };
    virtual Counts counts() const = 0;
    virtual std::uint32_t page() const { return 0; } // the page of the scan's last row; 0: unknown

private:
    friend class tbScan;
    friend class tbOpenTables;
    std::atomic<bool> isTaken{false}; // a scan uses the handle
    class tbScan* scan = nullptr;
};

[[nodiscard]] TbRc tbOpen(tmTxnDesc* txn, std::string_view name, tbHandle*& table);
// Opens a table with one handle that the whole transaction shares; not for scans.
[[nodiscard]] TbRc tbShare(tmTxnDesc* txn, std::string_view name, tbHandle*& table);

// A handle for one scan. The object may outlive the transaction, but is then empty.
class tbScan
{
public:
    tbScan() = default;
    tbScan(tbScan&& other) noexcept;
    ~tbScan();
    [[nodiscard]] TbRc open(tmTxnDesc* txn, std::string_view name);
    tbHandle* get() const { return table; }

private:
    friend class tbHandle;
    tbHandle* table = nullptr;
};

// Who uses a handle: the code that opened it, the whole transaction, or one scan at a time.
enum class TbUse : std::uint8_t { own, shared, scan };
using TbRemoteOpen = TbRc (*)(tmTxnDesc* txn, std::string_view name, TbUse use, tbHandle*& table);
// For a storage agent: `open` opens all tables from now on. Null: tables are opened in this program's own database.
void tbSetRemote(TbRemoteOpen open);

// Each bound is a leading part of the key; empty: no bound. An exclusive bound excludes all rows that begin with it.
struct tbBounds {
    tbColumns low{}, high{};
    bool lowExclusive = false, highExclusive = false;
};
// Begins a scan: tbFetchNext then returns its first row, and tbFetchPrev its last row.
[[nodiscard]] inline TbRc tbSearchBounds(tbHandle& table, const tbBounds& bounds) { return table.bounds(bounds); }
[[nodiscard]] inline TbRc tbFetchNext(tbHandle& table, tbRow& row) { return table.next(row); }
[[nodiscard]] inline TbRc tbFetchPrev(tbHandle& table, tbRow& row) { return table.previous(row); }

[[nodiscard]] inline TbRc tbFetch(tbHandle& table, tbColumns key, tbRow& row)
{
    return table.fetch(tbHandle::Match::exact, key, row);
}
[[nodiscard]] inline TbRc tbAbbrev(tbHandle& table, tbColumns key, tbRow& row) // first row beginning with this key
{
    return table.fetch(tbHandle::Match::abbreviated, key, row);
}
[[nodiscard]] inline TbRc tbInsert(tbHandle& table, tbColumns row) { return table.insert(row); }
[[nodiscard]] inline TbRc tbUpdate(tbHandle& table, tbColumns key, int column, const tbColValue& value)
{
    const tbChange change{column, value};
    return table.update(key, {&change, 1});
}
[[nodiscard]] inline TbRc tbDelete(tbHandle& table, tbColumns key, tbRow* removed = nullptr)
{
    return table.remove(key, removed);
}

// ---- Tables themselves ---------------------------------------------------------------------------------------------

[[nodiscard]] TbRc tbCreate(tmTxnDesc* txn, std::string_view name, tbHandle::Counts counts);
[[nodiscard]] TbRc tbDrop(tmTxnDesc* txn, std::string_view name);                // the table must be empty
[[nodiscard]] TbRc tbDeleteAllRows(std::string_view name);                       // in transactions of its own
[[nodiscard]] TbRc tbExtend(tmTxnDesc* txn, std::string_view name, int columns); // adds so many columns

// Creates a table in memory and temporary pages.
[[nodiscard]] TbRc tbCreateTempTable(tbHandle::Counts counts, std::unique_ptr<tbHandle>& table);
// Opens another scan of the same temporary table.
[[nodiscard]] TbRc tbOpenTempClone(tbHandle& table, std::unique_ptr<tbHandle>& clone);

// Registers a table that a component declares, with its number of columns. tbLookupTableName returns this number, or 0.
void tbRegisterTableName(const char* name, int columns);
int tbLookupTableName(std::string_view name);

// For code that caches table data: the follower is called for each row that a transaction has inserted or removed, and
// for each column that it has written. The transaction can still be rolled back.
inline constexpr int tbWholeRow = -1; // the follower's `column` for an inserted or removed row
using TbFollower = void (*)(tmTxnDesc* txn, tbColumns key, int column);
void tbFollow(const char* table, TbFollower follower); // call it at the start; at most one for each table
TbFollower tbFollowerOf(std::string_view table);       // null: the table has no follower

// Marks a column with passwords or keys. Commands that show whole tables leave it out.
void tbHideColumn(const char* table, int column);
bool tbIsHidden(std::string_view table, int column);
