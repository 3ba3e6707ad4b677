// Rows that a statement keeps while it runs: to sort them, or to find equal ones. All statements of the process share
// one piece of memory for that; what finds no room in it lies in temporary tables. What is handed out refers to the
// kept row and is good until the next call.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "platform/memory.h"
#include "sql/sqlrows.h"

using SqlRowView = std::span<const SqlValue* const>;

std::uint64_t sqlHashRow(SqlRowView row);

class SqlSpill; // rows that find no room
class SqlSpillReader;

extern std::atomic<std::size_t> sqlKeptBytes; // for all statements together; only tests change it

class SqlShare // what one set of rows has of that
{
public:
    SqlShare() = default;
    ~SqlShare() { clear(); }
    SqlShare(const SqlShare&) = delete;
    SqlShare& operator=(const SqlShare&) = delete;

    // False: the set has its part. Half of what the others have left is a part; but a quarter of the whole is kept for
    // those that come later, and gives each of them a little.
    [[nodiscard]] bool take(std::size_t bytes);
    void give(std::size_t bytes);
    void clear() { give(taken); }

private:
    std::size_t taken = 0;
};

class SqlRowMemory // takes rows until it is cleared as a whole
{
public:
    explicit SqlRowMemory(SqlShare& share) : share(share) {}
    const SqlValue* keep(SqlRowView row); // null: there is no room
    void clear() { clear(smallestBlock); }
    void clear(std::size_t firstBlock); // the share is the owner's to clear

private:
    static constexpr std::size_t smallestBlock = 4 << 10;
    char* take(std::size_t bytes);

    SqlShare& share;
    std::vector<MemPiece> blocks;
    std::size_t nextBlock = smallestBlock;
    char* free = nullptr;
    std::size_t left = 0; // of the last block
};

// Rows in the order of their keys, and those with equal keys in the order in which they were added.
class SqlSorter
{
public:
    // Unique: rows that are equal in all keys come only once.
    SqlSorter(SqlRun& run, int token, std::size_t columns, std::vector<SqlKey> keys, bool unique = false);
    ~SqlSorter();

    [[nodiscard]] bool add(SqlRowView row);
    [[nodiscard]] bool finish(); // all rows are here
    SqlFetch next(const SqlValue*& row);
    void clear();

private:
    struct Entry {
        std::uint64_t prefix; // orders like the first key, as far as it goes
        const SqlValue* row;
    };
    struct Run; // sorted rows in a temporary table

    std::uint64_t prefix(const SqlValue& value);
    const SqlValue* keep(SqlRowView row);
    int order(const SqlValue* a, const SqlValue* b) const;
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
    SqlContent firstContent = SqlContent::null; // of the first key; prefixes of different kinds don't compare
    int firstScale = 0;
    bool hasPrefixes = true;
    std::vector<SqlValue> previous; // with unique: the last row that was handed out
    std::unique_ptr<SqlSpill> spilled;
    std::vector<std::unique_ptr<Run>> runs; // a heap: the one with the next row is first
    bool isFirstTaken = false;              // and was handed out
};

// Rows that are found by a hash.
class SqlRowIndex
{
public:
    SqlRowIndex(SqlRun& run, int token);
    ~SqlRowIndex();

    [[nodiscard]] bool add(std::uint64_t hash, SqlRowView row);
    [[nodiscard]] bool addToMemory(std::uint64_t hash, SqlRowView row); // false: there is no room
    [[nodiscard]] bool find(std::uint64_t hash);
    SqlFetch next(const SqlValue*& row); // of those with the hash, in the order in which they were added
    bool isEmpty() const { return count == 0; }
    void clear();

private:
    struct Entry {
        std::uint64_t hash;
        const SqlValue* row;
        std::uint32_t next; // with the same place in the table; the number of the entry, from 1
    };
    struct Chain {
        std::uint32_t first = 0, last = 0;
    };
    bool hasRoom();
    void link(std::uint32_t number);
    bool spill();

    SqlRun& run;
    const int token;
    std::size_t columns = 0; // of the rows
    SqlShare share;
    SqlRowMemory memory{share};
    std::vector<Entry, MemAllocator<Entry>> entries;
    std::vector<Chain, MemAllocator<Chain>> chains; // a power of two, and room for as many entries
    std::uint64_t wanted = 0;
    std::uint32_t nextNumber = 0;
    std::size_t count = 0;
    std::unique_ptr<SqlSpill> spilled;
    std::unique_ptr<SqlSpillReader> reader;
};

// Rows without duplicates. Nulls are equal to each other.
class SqlRowSet
{
public:
    SqlRowSet(SqlRun& run, int token) : index(run, token) {}

    // False: the status tells why not.
    [[nodiscard]] bool insert(SqlRowView row, bool& isNew);
    [[nodiscard]] bool find(SqlRowView row, bool& found) { return find(sqlHashRow(row), row, found); }
    bool isEmpty() const { return index.isEmpty(); }
    void clear() { index.clear(); }

private:
    bool find(std::uint64_t hash, SqlRowView row, bool& found);

    SqlRowIndex index;
};
