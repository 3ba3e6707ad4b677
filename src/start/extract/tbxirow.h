// The rows of the extract: which columns of which tables a newer server takes over.
#pragma once

#include <optional>

#include "db/tb.h"
#include "db/tbnode.h"
#include "inventory/imtables.h"

class TbxiRow;

struct TbxiRule {
    bool isExtracted = true;
    std::vector<int> columns{};                // only these; none: all
    int most = 64;                             // number of columns that newer servers have
    int added = 0;                             // number of columns that `add` appends
    bool (TbxiRow::*add)() = nullptr;          // false: the row cannot be extracted
    bool (*isWanted)(TbColumns row) = nullptr; // null: all rows are
};
const TbxiRule* tbxiFindRule(std::string_view table); // null: the table is unknown

struct TbxiTable {
    const TbxiRule* rule;
    TbHandle::Counts counts;
};

inline constexpr std::size_t tbxiLongestRow = 12'800;

class TbxiRow // encodes rows one after the other, on one thread
{
public:
    explicit TbxiRow(bool hasEventRetention);

    // The row as it is sent, valid until the next call; empty: it is not wanted. No value: it cannot be read or sent.
    std::optional<TbBytes> encode(const TbxiTable& table, const TbNode& leaf, int index);

    // Routines for TbxiRule::add.
    bool addFilespace();
    bool addToArchive();
    bool addToBackup();

private:
    bool put(TbColumns values);
    bool putText(std::string_view text); // also longer than tbMaxTextBytes

    const bool hasEventRetention;
    TmTxn txn;
    Filespace filespace;
    std::vector<TbColValue> columns;
    std::vector<char> texts;
    std::vector<std::byte> encoded;
    std::size_t size = 0;
};
