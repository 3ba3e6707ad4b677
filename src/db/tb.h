// Untyped tables: rows are arrays of columns, and the first columns are the key. For a particular table, the typed
// tables of table.h are better.
//
//     TbHandle* table;
//     if (TbRc rc = tbOpen(txn, "Filespaces", table)) return rc;
//     TbRow row;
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
#include "messages/output.h"

enum TbCode { // fixed: sent, and shown in messages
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

// What a table answers: a code, and for the message about a failure, which work has failed, and at which table.
struct TbRc {
    TbRc(TbCode code = tbOk, Message<Here, Int, Text> failure = DIAG_TB_FETCH, const char* table = "")
        : code(code), failure(failure), table(table)
    {
    }
    TbRc of(Message<Here, Int, Text> work, const char* name) const { return {code, work, name}; }
    operator int() const { return code; }
    // It compares with no other component's codes.
    bool operator==(TbCode other) const { return code == other; }
    template <typename Other> std::enable_if_t<std::is_enum_v<Other>, bool> operator==(Other) const = delete;
    TbCode code;
    Message<Here, Int, Text> failure;
    const char* table;
};
void tbTell(SourceLine place, TbRc rc); // the message about a failure

using TbColumns = std::span<const TbColValue>;
struct TbChange {
    int column = 0;
    TbColValue value{};
};

// A fetched row with its texts.
class TbRow
{
public:
    std::size_t size() const { return columns.size(); }
    const TbColValue& operator[](std::size_t column) const { return columns[column]; }
    operator TbColumns() const { return columns; }

    std::uint64_t wanted = tbAllColumns; // one bit per column; a column without its bit may be null

    std::vector<TbColValue> columns;
    std::vector<char> texts;
};

class TbHandle // a table that is open in one transaction
{
public:
    TbHandle() = default;
    TbHandle(const TbHandle&) = delete;
    TbHandle& operator=(const TbHandle&) = delete;
    virtual ~TbHandle();
    virtual TbRc bounds(const struct TbBounds& bounds) = 0;
    virtual TbRc next(TbRow& row) = 0;
    virtual TbRc previous(TbRow& row) = 0;
    enum class Match { exact, abbreviated, floor, ceiling };
    virtual TbRc fetch(Match match, TbColumns key, TbRow& row) = 0;
    virtual TbRc insert(TbColumns row) = 0;
    virtual TbRc update(TbColumns key, std::span<const TbChange> changes) = 0;
    virtual TbRc remove(TbColumns key, TbRow* removed) = 0;
    struct Counts {
        int columns, keyColumns, partitionColumns; // the first partitionColumns values are equal in all rows of a leaf
    };
    virtual Counts counts() const = 0;
    virtual std::uint32_t page() const { return 0; } // the page of the scan's last row; 0: unknown

private:
    friend class TbScan;
    friend class TbOpenTables;
    std::atomic<bool> isTaken{false}; // a scan uses the handle
    class TbScan* scan = nullptr;
};

[[nodiscard]] TbRc tbOpen(TmTxnDesc* txn, std::string_view name, TbHandle*& table);
// Opens a table with one handle that the whole transaction shares; not for scans.
[[nodiscard]] TbRc tbShare(TmTxnDesc* txn, const char* name, TbHandle*& table);

// A handle for one scan. The object may outlive the transaction, but is then empty.
class TbScan
{
public:
    TbScan() = default;
    TbScan(TbScan&& other) noexcept;
    ~TbScan();
    [[nodiscard]] TbRc open(TmTxnDesc* txn, const char* name);
    TbHandle* get() const { return table; }

private:
    friend class TbHandle;
    TbHandle* table = nullptr;
};

// Who uses a handle: the code that opened it, the whole transaction, or one scan at a time.
enum class TbUse : std::uint8_t { own, shared, scan };
using TbRemoteOpen = TbRc (*)(TmTxnDesc* txn, std::string_view name, TbUse use, TbHandle*& table);
// For a storage agent: `open` opens all tables from now on. Null: tables are opened in this program's own database.
void tbSetRemote(TbRemoteOpen open);

// Each bound is a leading part of the key; empty: no bound. An exclusive bound excludes all rows that begin with it.
struct TbBounds {
    TbColumns low{}, high{};
    bool lowExclusive = false, highExclusive = false;
};
// Begins a scan: tbFetchNext then returns its first row, and tbFetchPrev its last row.
[[nodiscard]] inline TbRc tbSearchBounds(TbHandle& table, const TbBounds& bounds) { return table.bounds(bounds); }
[[nodiscard]] inline TbRc tbFetchNext(TbHandle& table, TbRow& row) { return table.next(row); }
[[nodiscard]] inline TbRc tbFetchPrev(TbHandle& table, TbRow& row) { return table.previous(row); }

[[nodiscard]] inline TbRc tbFetch(TbHandle& table, TbColumns key, TbRow& row)
{
    return table.fetch(TbHandle::Match::exact, key, row);
}
[[nodiscard]] inline TbRc tbAbbrev(TbHandle& table, TbColumns key, TbRow& row) // first row beginning with this key
{
    return table.fetch(TbHandle::Match::abbreviated, key, row);
}
[[nodiscard]] inline TbRc tbInsert(TbHandle& table, TbColumns row) { return table.insert(row); }
[[nodiscard]] inline TbRc tbUpdate(TbHandle& table, TbColumns key, int column, const TbColValue& value)
{
    const TbChange change{column, value};
    return table.update(key, {&change, 1});
}
[[nodiscard]] inline TbRc tbDelete(TbHandle& table, TbColumns key, TbRow* removed = nullptr)
{
    return table.remove(key, removed);
}

// ---- Tables themselves ---------------------------------------------------------------------------------------------

[[nodiscard]] TbRc tbCreate(TmTxnDesc* txn, std::string_view name, TbHandle::Counts counts);
[[nodiscard]] TbRc tbDrop(TmTxnDesc* txn, std::string_view name);                // the table must be empty
[[nodiscard]] TbRc tbDeleteAllRows(std::string_view name);                       // in transactions of its own
[[nodiscard]] TbRc tbExtend(TmTxnDesc* txn, std::string_view name, int columns); // adds so many columns

// Creates a table in memory and temporary pages.
[[nodiscard]] TbRc tbCreateTempTable(TbHandle::Counts counts, std::unique_ptr<TbHandle>& table);
// Opens another scan of the same temporary table.
[[nodiscard]] TbRc tbOpenTempClone(TbHandle& table, std::unique_ptr<TbHandle>& clone);

// Registers a table that a component declares, with its number of columns. tbLookupTableName returns this number, or 0.
void tbRegisterTableName(const char* name, int columns);
int tbLookupTableName(std::string_view name);

// For code that caches table data: the follower is called for each row that a transaction has inserted or removed, and
// for each column that it has written. The transaction can still be rolled back.
inline constexpr int tbWholeRow = -1; // the follower's `column` for an inserted or removed row
using TbFollower = void (*)(TmTxnDesc* txn, TbColumns key, int column);
void tbFollow(const char* table, TbFollower follower); // call it at the start; at most one for each table
TbFollower tbFollowerOf(std::string_view table);       // null: the table has no follower

// Marks a column with passwords or keys. Commands that show whole tables leave it out.
void tbHideColumn(const char* table, int column);
bool tbIsHidden(std::string_view table, int column);
