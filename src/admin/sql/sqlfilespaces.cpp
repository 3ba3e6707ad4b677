// Filespaces and virtual filespaces as SQL tables. They are stored by the numbers of their nodes and shown by the
// names: a node's rows are read together, and put in the order of what people see. Nobody is locked out meanwhile.
#include <algorithm>

#include "admin/inventory/fsnames.h"
#include "admin/sql/sqlcatalog.h"
#include "admin/sql/sqltables.h"
#include "command/admdirectory.h"
#include "kernel/convert.h"
#include "output/displayname.h"

// ---- Rows of nodes -------------------------------------------------------------------------------------------------

using Place = std::pair<std::string, std::uint64_t>; // the key behind the node's name; the number can be missing
static Place placeOf(const Filespace& fs) { return {outDisplayName(fs.name), fs.id}; }
static Place placeOf(const VirtualFilespace& vfs) { return {vfs.name, 0}; }

namespace
{
template <typename Stored> struct NodeRow : Stored {
    std::string nodeName{};
    Place place{};
};

template <typename Stored> class NodeRowReader final : public SqlReader<NodeRow<Stored>>
{
public:
    NodeRowReader(tmTxnDesc* txn, const Table<Stored>& table) : nodes(nodeDirectory), stored(txn, table) {}

    int reset(const SqlFrom& from) override
    {
        rows.clear();
        at = 0;
        const bool beginsInside = from.key.size() > 1;
        firstNode = beginsInside ? from.key[0].text() : "";
        if (beginsInside) first = firstPlace(from);
        return nodes.reset(
            {from.key.first(std::min<std::size_t>(from.key.size(), 1)), from.isInclusive || beginsInside});
    }
    int next(const NodeRow<Stored>*& row) override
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
    static Place firstPlace(const SqlFrom& from)
    {
        const std::string name(from.key[1].text());
        if (from.key.size() > 2)
            return {name, std::max<std::int64_t>(from.key[2].integer() + (from.isInclusive ? 0 : 1), 0)};
        return {name, from.isInclusive ? 0 : UINT64_MAX};
    }

    int read(const Node& node)
    {
        const tbColValue id[] = {node.id};
        const Stored* row = nullptr;
        int rc = stored.reset(tbBounds{id, id});
        for (rows.clear(), at = 0; rc == sqlOk && (rc = stored.next(row)) == sqlOk;)
            rows.push_back({*row, node.name, placeOf(*row)});
        if (rc < 0) return rc;
        const auto isBefore = [](const NodeRow<Stored>& a, const NodeRow<Stored>& b) { return a.place < b.place; };
        std::sort(rows.begin(), rows.end(), isBefore);
        if (node.name == firstNode)
            while (at < rows.size() && rows[at].place < first) at++;
        return sqlOk;
    }

    SqlDirectoryReader<Node> nodes;
    SqlTableReader<Stored> stored;
    std::vector<NodeRow<Stored>> rows; // of one node
    std::size_t at = 0;
    std::string firstNode; // whose rows before the first place are not wanted
    Place first;
};
} // namespace

// ---- The tables ----------------------------------------------------------------------------------------------------

int sqlDeclareFilespaces(SqlDb& db)
{
    using FsRow = NodeRow<Filespace>;
    using F = const FsRow&;
    static constexpr double megabyte = 1 << 20;
    static const SqlRecords<FsRow> spaces{
        "FILESPACES",
        [](tmTxnDesc* txn) { return std::make_unique<NodeRowReader<Filespace>>(txn, filespaces); },
        {{"NODE_NAME", &FsRow::nodeName},
         {"FILESPACE_NAME", [](F fs) { return fs.place.first; }},
         {"FILESPACE_ID", &Filespace::id},
         {"FILESPACE_TYPE", &Filespace::type},
         {"CAPACITY", [](F fs) { return sqlRounded(static_cast<double>(fs.capacity) / megabyte, 1); }},
         {"PCT_UTIL", [](F fs) { return sqlRounded(admFsPercentUsed(fs), 1); }},
         {"BACKUP_START", &Filespace::backupStart},
         {"BACKUP_END", &Filespace::backupEnd},
         {"DELETE_OCCURRED", &Filespace::deletionDate},
         {"UNICODE_FILESPACE", &Filespace::isUnicode},
         {"FILESPACE_HEXNAME", admFsHexName}}};
    using VfsRow = NodeRow<VirtualFilespace>;
    using V = const VfsRow&;
    static constexpr auto isHexadecimal = [](V vfs) { return vfs.pathType == ImPath::hexadecimal; };
    static const SqlRecords<VfsRow> mappings{
        "VFSMAPPINGS",
        [](tmTxnDesc* txn) { return std::make_unique<NodeRowReader<VirtualFilespace>>(txn, virtualFilespaces); },
        {{"NODE_NAME", &VfsRow::nodeName},
         {"VIRTUAL_FS_NAME", &VirtualFilespace::name},
         {"FILESPACE_NAME", &VirtualFilespace::fsName},
         {"PATH", [](V vfs) { return isHexadecimal(vfs) ? strToHex(vfs.path) : vfs.path; }},
         {"HEXADECIMAL", isHexadecimal}}};
    return sqlDeclareAll(db, spaces, mappings);
}
