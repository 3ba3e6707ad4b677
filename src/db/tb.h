// Tables, untyped: rows are arrays of columns, of which the first are the key. For code that works on any table;
// everybody else takes the typed tables of table.h, which stand on this.
//
//     tbHandle* table;
//     if (TbRc rc = tbOpen(txn, "Filespaces", table)) return rc;
//     tbRow row;
//     tbSearchBounds(*table, {});
//     while (!(rc = tbFetchNext(*table, row))) ... row[2].text() ...
//
// A handle lives until its transaction ends, and is used by one thread at a time.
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
    tbNotFound = 2, // no such row, or the scan is at its end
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
    tbNotAvailable = 16, // what the request needs cannot be read from any volume
    tbBadHandle = 17,
};

using tbColumns = std::span<const tbColValue>;
struct tbChange { // of a row that exists
    int column = 0;
    tbColValue value{};
};

// A row that was fetched, with its texts. Used again and again it takes no new memory.
class tbRow
{
public:
    std::size_t size() const { return columns.size(); }
    const tbColValue& operator[](std::size_t column) const { return columns[column]; }
    operator tbColumns() const { return columns; }

    std::uint64_t wanted = tbAllColumns; // a bit for each column; the others can come as null

    std::vector<tbColValue> columns; // for whoever fetches
    std::vector<char> texts;
};

class tbHandle // one table, open in one transaction; how depends on whose database it is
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
        int columns, keyColumns, partitionColumns;
    };
    virtual Counts counts() const = 0;
    virtual std::uint32_t page() const { return 0; } // on which the scan's last row was; 0: not known

private:
    friend class tbScan;
    friend class tbOpenTables;
    std::atomic<bool> isTaken{false}; // by a scan
    class tbScan* scan = nullptr;     // this one
};

[[nodiscard]] TbRc tbOpen(tmTxnDesc* txn, std::string_view name, tbHandle*& table);
// The same, but one handle for the whole transaction; for everything but scans.
[[nodiscard]] TbRc tbShare(tmTxnDesc* txn, std::string_view name, tbHandle*& table);

// A handle for one scan. When that ends, the transaction's next scan of the table gets the handle; so there are as many
// as scans at once, however long the transaction is. It may outlive the transaction, but is empty then.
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

// From now on tables are opened elsewhere: by a storage agent, whose server has them. Null: they are this server's own
// again.
enum class TbUse : std::uint8_t {
    own,
    shared,
    scan
}; // of a handle: by who opens it, by everybody, by one scan at once
using TbRemoteOpen = TbRc (*)(tmTxnDesc* txn, std::string_view name, TbUse use, tbHandle*& table);
void tbSetRemote(TbRemoteOpen open);

// Each bound is a leading part of the key; an empty one is open. An exclusive one leaves out all rows that begin with
// it.
struct tbBounds {
    tbColumns low{}, high{};
    bool lowExclusive = false, highExclusive = false;
};
// Puts the scan before its first row, for tbFetchNext, and behind its last, for tbFetchPrev.
[[nodiscard]] inline TbRc tbSearchBounds(tbHandle& table, const tbBounds& bounds) { return table.bounds(bounds); }
[[nodiscard]] inline TbRc tbFetchNext(tbHandle& table, tbRow& row) { return table.next(row); }
[[nodiscard]] inline TbRc tbFetchPrev(tbHandle& table, tbRow& row) { return table.previous(row); }

[[nodiscard]] inline TbRc tbFetch(tbHandle& table, tbColumns key, tbRow& row)
{
    return table.fetch(tbHandle::Match::exact, key, row);
}
[[nodiscard]] inline TbRc tbAbbrev(tbHandle& table, tbColumns key, tbRow& row) // a row that begins with these columns
{
    return table.fetch(tbHandle::Match::abbreviated, key, row);
}
[[nodiscard]] inline TbRc tbFloor(tbHandle& table, tbColumns key, tbRow& row) // the last one not above
{
    return table.fetch(tbHandle::Match::floor, key, row);
}
[[nodiscard]] inline TbRc tbCeil(tbHandle& table, tbColumns key, tbRow& row) // the first one not below
{
    return table.fetch(tbHandle::Match::ceiling, key, row);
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
[[nodiscard]] TbRc tbDrop(tmTxnDesc* txn, std::string_view name);                // only an empty one
[[nodiscard]] TbRc tbDeleteAllRows(std::string_view name);                       // in transactions of its own
[[nodiscard]] TbRc tbExtend(tmTxnDesc* txn, std::string_view name, int columns); // adds so many, which are null

// A table in memory and temporary pages, of one thread; to sort and stage rows. Sorted by its key, each column down
// when its flag is set.
[[nodiscard]] TbRc tbCreateTempTable(tbHandle::Counts counts, std::span<const bool> descending,
                                     std::unique_ptr<tbHandle>& table);
// One more scan over the same temporary table.
[[nodiscard]] TbRc tbOpenTempClone(tbHandle& table, std::unique_ptr<tbHandle>& clone);

// Every table that any component declares, with its number of columns; 0: not known.
void tbRegisterTableName(const char* name, int columns);
int tbLookupTableName(std::string_view name);

// Whoever keeps something of a table in memory follows it: he is told of each row that a transaction has inserted,
// changed or removed, whoever asked for that, a storage agent included. The transaction can still be undone.
inline constexpr int tbWholeRow = -1; // in place of the one column that was changed
using TbFollower = void (*)(tmTxnDesc* txn, tbColumns key, int column);
void tbFollow(const char* table, TbFollower follower); // one for each table; at the start, before anybody changes it
TbFollower tbFollowerOf(std::string_view table);       // null: nobody; for whoever carries out changes

// Columns with passwords and keys, enciphered or not: whoever shows tables as they are leaves them out.
void tbHideColumn(const char* table, int column);
bool tbIsHidden(std::string_view table, int column);
