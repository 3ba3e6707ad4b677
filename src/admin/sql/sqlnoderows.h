// Readers for tables that are stored in the order of ids, but shown in the order of the nodes' and filespaces' names.
#pragma once

#include <algorithm>

#include "accounts/accounts.h"
#include "admin/sqlcatalog.h"
#include "inventory/imtables.h"
#include "output/displayname.h"

// ---- Rows of nodes -------------------------------------------------------------------------------------------------

using SqlPlace = std::pair<std::string, std::uint64_t>; // the sort key within a node: a name, and an id or 0
inline SqlPlace placeOf(const Filespace& fs) { return {outDisplayName(fs.name), fs.id}; }
inline SqlPlace placeOf(const VirtualFilespace& vfs) { return {vfs.name, 0}; }

template <typename Stored> struct SqlNodeRow : Stored {
    std::string nodeName{};
    SqlPlace place{};
};

template <typename Stored> class SqlNodeRowReader final : public SqlReader<SqlNodeRow<Stored>>
{
public:
    SqlNodeRowReader(TmTxnDesc* txn, const Table<Stored>& table) : nodes(nodeDirectory), stored(txn, table) {}

    int reset(const SqlFrom& from) override
    {
        rows.clear();
        at = 0;
        const bool beginsInside = from.key.size() > 1;
        firstNode = beginsInside ? from.key[0].text() : "";
        if (beginsInside) first = firstPlace(from);
        return nodes.reset(from.inFirst(1));
    }
    int next(const SqlNodeRow<Stored>*& row) override
    {
        while (at == rows.size()) {
            const Node* node;
            if (const int rc = nodes.next(node)) return rc;
            if (const int rc = read(*node)) return rc;
        }
        row = &rows[at++];
        return sqlOk;
    }

private:
    static SqlPlace firstPlace(const SqlFrom& from)
    {
        const std::string name(from.key[1].text());
        if (from.key.size() > 2)
            return {name, std::max<std::int64_t>(from.key[2].integer() + (from.isInclusive ? 0 : 1), 0)};
        return {name, from.isInclusive ? 0 : UINT64_MAX};
    }

    int read(const Node& node)
    {
        const TbColValue id[] = {node.id};
        const Stored* row = nullptr;
        int rc = stored.reset(TbBounds{id, id});
        for (rows.clear(), at = 0; rc == sqlOk && (rc = stored.next(row)) == sqlOk;)
            rows.push_back({*row, node.name, placeOf(*row)});
        if (rc < 0) return rc;
        const auto isBefore = [](const SqlNodeRow<Stored>& a, const SqlNodeRow<Stored>& b) {
            return a.place < b.place;
        };
        std::sort(rows.begin(), rows.end(), isBefore);
        if (node.name == firstNode)
            while (at < rows.size() && rows[at].place < first) at++;
        return sqlOk;
    }

    SqlDirectoryReader<Node> nodes;
    SqlTableReader<Stored> stored;
    std::vector<SqlNodeRow<Stored>> rows;
    std::size_t at = 0;
    std::string firstNode; // rows before `first` are skipped in this node
    SqlPlace first;
};

// ---- Objects in filespaces -----------------------------------------------------------------------------------------

template <typename Stored> struct SqlFsRow : Stored {
    std::string nodeName{}, fsName{};
};

template <typename Stored> class SqlFsRowReader final : public SqlReader<SqlFsRow<Stored>>
{
public:
    // Converts `columns`, which follow node and filespace in the SQL key, to key columns of `table`. The result can
    // refer to a text in `room`.
    using KeyInFs = std::vector<TbColValue> (*)(std::span<const SqlValue> columns, std::string& room);
    SqlFsRowReader(TmTxnDesc* txn, const Table<Stored>& table, std::size_t fsColumns, KeyInFs keyInFs)
        : spaces(txn, filespaces), stored(txn, table), fsColumns(fsColumns), keyInFs(keyInFs)
    {
    }

    int reset(const SqlFrom& from) override
    {
        const bool beginsInside = from.key.size() > fsColumns;
        firstKey.clear();
        if (beginsInside) firstKey = keyInFs(from.key.subspan(fsColumns), room);
        firstFs = beginsInside ? from.key[1].text() : "";
        isInFs = false;
        return spaces.reset(from.inFirst(fsColumns));
    }
    int next(const SqlFsRow<Stored>*& found) override
    {
        for (;;) {
            const Stored* object = nullptr;
            const int rc = isInFs ? stored.next(object) : int{sqlEnd};
            if (rc == sqlOk) {
                static_cast<Stored&>(row) = *object;
                found = &row;
                return sqlOk;
            }
            if (rc != sqlEnd) return rc;
            if (const int failed = beginNextFs()) return failed;
        }
    }

private:
    int beginNextFs()
    {
        const SqlNodeRow<Filespace>* fs = nullptr;
        if (const int rc = spaces.next(fs)) return rc;
        row.nodeName = fs->nodeName;
        row.fsName = fs->place.first;
        const TbColValue end[] = {fs->node, fs->id};
        std::vector<TbColValue> begin(std::begin(end), std::end(end));
        if (row.fsName == firstFs) begin.insert(begin.end(), firstKey.begin(), firstKey.end());
        firstKey.clear(); // only for the first filespace
        isInFs = true;
        return stored.reset(TbBounds{begin, end});
    }

    SqlNodeRowReader<Filespace> spaces;
    SqlTableReader<Stored> stored;
    const std::size_t fsColumns;
    const KeyInFs keyInFs;
    std::vector<TbColValue> firstKey;
    std::string room, firstFs;
    bool isInFs = false;
    SqlFsRow<Stored> row;
};
