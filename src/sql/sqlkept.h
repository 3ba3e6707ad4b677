// Rows that a statement keeps to sort them or to find equal ones. Returned rows are valid until the next call.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "platform/memory.h"
#include "sql/sqlrows.h"

using SqlRowView = std::span<const SqlValue* const>;

std::uint64_t sqlHashRow(SqlRowView row);

class SqlSpill; // rows that do not fit into memory
class SqlSpillReader;

extern std::atomic<std::size_t> sqlKeptBytes; // the limit for all statements; only tests change it

class SqlShare // the part of sqlKeptBytes that one set of rows uses
{
public:
    SqlShare() = default;
    ~SqlShare() { clear(); }
    SqlShare(const SqlShare&) = delete;
    SqlShare& operator=(const SqlShare&) = delete;

    // Reserves memory for rows. False: the limit is reached, or this set would leave too little for other sets.
    [[nodiscard]] bool take(std::size_t bytes);
    void give(std::size_t bytes);
    void clear() { give(taken); }

private:
    std::size_t taken = 0;
};

class SqlRowMemory // stores rows, which are freed all together
{
public:
    explicit SqlRowMemory(SqlShare& share) : share(share) {}
    const SqlValue* keep(SqlRowView row); // null: no memory is left
    void clear() { clear(smallestBlock); }
    void clear(std::size_t firstBlock); // the share must be cleared, too

private:
    static constexpr std::size_t smallestBlock = 4 << 10;
    char* take(std::size_t bytes);

    SqlShare& share;
    std::vector<MemPiece> blocks;
    std::size_t nextBlock = smallestBlock;
    char* free = nullptr;
    std::size_t left = 0;
};

// Sorts rows by their keys. Rows with equal keys keep their order.
class SqlSorter
{
public:
    // unique: of rows with equal keys only the first one is returned.
    SqlSorter(SqlRun& run, int token, std::size_t columns, std::vector<SqlKey> keys, bool unique = false);
    ~SqlSorter();

    [[nodiscard]] bool add(SqlRowView row);
    [[nodiscard]] bool finish(); // call it after all rows were added
    SqlFetch next(const SqlValue*& row);
    void clear();

private:
    struct Entry {
        std::uint64_t prefix; // sorts like the first key; 0: not known
        const SqlValue* row;
    };
    struct Run; // sorted rows in a temporary table

    const SqlValue* keep(SqlRowView row);
    int order(const SqlValue* a, const SqlValue* b) const;
    void setPrefixes();
    void sort();
    bool spill();
    bool comesLater(const std::unique_ptr<Run>& a, const std::unique_ptr<Run>& b) const;
    SqlFetch nextMerged(const SqlValue*& row);
    bool isRepeated(const SqlValue* row);

    SqlRun& run;
    const int token;
    const std::size_t columns;
    const std::vector<SqlKey> keys;
    const bool unique;
    SqlShare share;
    SqlRowMemory memory{share};
    std::vector<Entry, MemAllocator<Entry>> entries;
    std::size_t nextEntry = 0;
    std::vector<SqlValue> previous; // with unique: the last returned row
    std::unique_ptr<SqlSpill> spilled;
    std::vector<std::unique_ptr<Run>> runs; // a heap: the first run has the next row
    bool isFirstTaken = false;              // the first run's row has been returned
};

class SqlRowIndex
{
public:
    SqlRowIndex(SqlRun& run, int token);
    ~SqlRowIndex();

    [[nodiscard]] bool add(std::uint64_t hash, SqlRowView row);
    [[nodiscard]] bool addToMemory(std::uint64_t hash, SqlRowView row); // false: no memory is left
    [[nodiscard]] bool find(std::uint64_t hash);
    SqlFetch next(const SqlValue*& row); // the next row with the hash of find(), in the order of addition
    bool isEmpty() const { return count == 0; }
    void clear();

private:
    struct Entry {
        std::uint64_t hash;
        const SqlValue* row;
        std::uint32_t next; // the next entry of the chain, counted from 1; 0: none
    };
    struct Chain {
        std::uint32_t first = 0, last = 0;
    };
    bool hasRoom();
    void link(std::uint32_t number);
    bool spill();

    SqlRun& run;
    const int token;
    std::size_t columns = 0;
    SqlShare share;
    SqlRowMemory memory{share};
    std::vector<Entry, MemAllocator<Entry>> entries;
    std::vector<Chain, MemAllocator<Chain>> chains; // size: a power of two; `entries` has room for as many
    std::uint64_t wanted = 0;
    std::uint32_t nextNumber = 0;
    std::size_t count = 0;
    std::unique_ptr<SqlSpill> spilled;
    std::unique_ptr<SqlSpillReader> reader;
};

// Rows without duplicates. Null is equal to null.
class SqlRowSet
{
public:
    SqlRowSet(SqlRun& run, int token) : index(run, token) {}

    // False: the status has the reason.
    [[nodiscard]] bool insert(SqlRowView row, bool& isNew);
    [[nodiscard]] bool find(SqlRowView row, bool& found) { return find(sqlHashRow(row), row, found); }
    bool isEmpty() const { return index.isEmpty(); }
    void clear() { index.clear(); }

private:
    bool find(std::uint64_t hash, SqlRowView row, bool& found);

    SqlRowIndex index;
};
