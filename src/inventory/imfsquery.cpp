// Queries on the filespaces of a node, and on what they contain.
#include <array>

#include "accounts/accounts.h"
#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "kernel/pattern.h"

// ---- The filespaces of a node --------------------------------------------------------------------------------------

namespace
{
// The position is kept between calls of read(), as `lastId` or as `low` and `hasBegun`. Portions
// are filled up before they are returned, so an empty one means the end.
class FsReader // reads in portions, so that slow callers do not hold locks
{
public:
    // Keeps a reference to the pattern, which must outlive the reader. A pattern with a usable
    // prefix is read by name between `low` and `high`, others by id.
    FsReader(TmTxnDesc* txn, std::uint32_t node, const ImPattern& pattern)
        : txn(txn), node(node), pattern(pattern),
          prefix(pattern ? patternPrefix(*pattern, imLongestFsName, low, high) : PATTERN_ANY)
    {
    }

    ImRc read(std::vector<Filespace>& piece)
    {
        piece.clear();
        const ImNodeLocked locked(txn, node);
        if (!locked) return imLockConflict;
        return imTableRc(HERE, prefix == PATTERN_ANY ? readById(piece) : readByName(piece));
    }

private:
    static constexpr std::size_t pieceSize = 100;

    TbRc readById(std::vector<Filespace>& piece)
    {
        TbRc rc;
        // The scan starts behind this id: after a portion that ended with id 240, the next one
        // begins with the first id above it.
        const std::array<TbColValue, 2> after{node, lastId};
        const std::array<TbColValue, 1> end{node};
        for (const Filespace& fs : filespaces.scanBetween(txn, rc, {after, end, true})) {
            // Moves on for rows that take() drops too, so they are not read again.
            lastId = fs.id;
            take(fs, piece);
            if (piece.size() == pieceSize) break;
        }
        return rc;
    }

    TbRc readByName(std::vector<Filespace>& piece)
    {
        TbRc rc;
        // Sets `low` to the end in advance. If the names run out before the portion is full, the
        // next scan begins behind `high` and finds nothing; a full portion puts its last name
        // there instead.
        const std::string from = std::exchange(low, high);
        const std::array<TbColValue, 2> begin{node, from}, end{node, high};
        for (const FilespaceName& name : filespaceNames.scanBetween(txn, rc, {begin, end, hasBegun})) {
            Filespace fs{node, name.id};
            const TbRc failed = filespaces.fetch(txn, fs);
            if (failed == tbNotFound) continue; // being deleted
            if (failed) return failed;
            take(fs, piece);
            if (piece.size() < pieceSize) continue;
            low = name.name;
            break;
        }
        // The first scan includes `low`, which can be a name itself. Later ones must leave it out,
        // or the last filespace would come twice.
        hasBegun = true;
        return rc;
    }

    void take(const Filespace& fs, std::vector<Filespace>& piece) const
    {
        // The prefix only narrows the scan, so the whole pattern is still checked here. Hidden
        // filespaces are left out of every query built on this.
        if ((!pattern || matchPattern(fs.name, *pattern)) && !imIsFsHidden(node, fs.id)) piece.push_back(fs);
    }

    TmTxnDesc* const txn;
    const std::uint32_t node;
    const ImPattern& pattern;
    std::string low, high;
    // Must stay declared after `low` and `high`, which patternPrefix fills while this is
    // initialized.
    const PatternPrefixRc prefix;
    std::uint32_t lastId = 0;
    bool hasBegun = false;
};
} // namespace

// `work` returns false to stop, which is still imOk. It gets copies read earlier, so a filespace
// may have changed by then.
ImRc imForEachFs(TmTxnDesc* txn, std::uint32_t node, const ImPattern& pattern,
                 const std::function<bool(const Filespace&)>& work)
{
    FsReader reader(txn, node, pattern);
    std::vector<Filespace> piece;
    do {
        if (const ImRc rc = reader.read(piece)) return rc;
        for (const Filespace& fs : piece)
            if (!work(fs)) return imOk;
    } while (!piece.empty());
    return imOk;
}

// Stops at the first filespace that passes the test. `has` is set to false first, so callers need
// not initialize it.
template <typename Test> static ImRc hasFs(TmTxnDesc* txn, std::uint32_t node, Test test, bool& has)
{
    has = false;
    return imForEachFs(txn, node, std::nullopt, [&has, test](const Filespace& fs) {
        has = test(fs);
        return !has;
    });
}

// A failed query counts as yes, so true does not prove that there is one.
bool imNodeHasUnicodeFs(TmTxnDesc* txn, std::uint32_t node)
{
    bool has;
    return hasFs(
               txn, node, [](const Filespace& fs) { return fs.isUnicode(); }, has) != imOk ||
           has;
}

// Returns failures to the caller, unlike imNodeHasUnicodeFs.
ImRc imNodeHasLongNameFs(TmTxnDesc* txn, std::uint32_t node, bool& has)
{
    return hasFs(
        txn, node, [](const Filespace& fs) { return fs.longNames == 1; }, has);
}

// ---- Contents of filespaces ----------------------------------------------------------------------------------------

template <typename Row>
static ImRc hasRow(TmTxnDesc* txn, const Table<Row>& table, bool& has, std::uint32_t node, std::uint32_t id)
{
    Row row;
    const TbRc rc = table.first(txn, row, node, id);
    // Set before the checks below, so it can be true for a hidden filespace; the return code has
    // to be looked at first.
    has = rc == tbOk;
    if (rc && rc != tbNotFound) return imTableRc(HERE, rc);
    return imIsFsHidden(node, id) ? imNoFs : imOk;
}

ImRc imFsHasBackupObjects(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, bool& has)
{
    return hasRow(txn, backupObjects, has, node, id);
}
ImRc imFsHasArchiveObjects(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, bool& has)
{
    return hasRow(txn, archiveObjects, has, node, id);
}
