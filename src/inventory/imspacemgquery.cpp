/*
 * Reads the space-managed files of a filespace in pieces, and looks up single files by external
 * id. The constructor only sets the range of the scan; next hands out rows from a buffer and calls
 * readPiece when it is used up. Each piece checks anew that the filespace is not hidden and
 * requests a shared lock, so either can fail midway through a query.
 */
#include "inventory/imspacemgquery.h"

#include "inventory/imfs.h"
#include "inventory/imlonginfo.h"
#include "inventory/imscan.h"

static constexpr std::size_t pieceSize = 100;

// The scan is initialised from txn, so txn must be declared before it.
struct ImSpaceMgQuery::Rows {
    TmTxnDesc* const txn;
    const std::uint32_t node, fs;
    ImScan<SpaceManagedObject> scan{txn, spaceManagedObjects};
};

ImSpaceMgQuery::ImSpaceMgQuery(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::optional<ImState> state)
    : rows(new Rows{txn, node, fs})
{
    // The values follow the order of the table's key: node, fs, state. The same prefix is both the
    // lower and the upper bound.
    std::vector<TbColValue> key{node, fs};
    if (state) key.push_back(tbfield::get(*state));
    rows->scan.begin({key, key});
}
// Defined here because Rows is an incomplete type in the header, and unique_ptr needs the whole
// type to delete it.
ImSpaceMgQuery::~ImSpaceMgQuery() = default;

ImRc ImSpaceMgQuery::readPiece()
{
    piece.clear();
    given = 0;
    if (imIsFsHidden(rows->node, rows->fs)) return imNoFs;
    const ImFsLocked locked(rows->txn, rows->node, rows->fs, LockMode::shared);
    if (!locked) return imLockConflict;
    ImRc rc = imOk;
    // The size is tested before the scan moves on, so no row is read and then dropped. With
    // exactly 100 files the first piece ends with imOk; the next one is empty, sets isAtEnd, and
    // next returns imEnd.
    for (SpaceManagedObject file; piece.size() < pieceSize && !(rc = rows->scan.next(file)); piece.push_back(file))
        if ((rc = imFetchInfo(rows->txn, file))) return rc;
    isAtEnd = rc == imEnd;
    return isAtEnd ? imOk : rc;
}

ImRc ImSpaceMgQuery::next(SpaceManagedObject& file)
{
    while (given == piece.size()) {
        if (isAtEnd) return imEnd;
        if (const ImRc rc = readPiece()) return rc;
    }
    file = std::move(piece[given++]);
    return imOk;
}

ImRc imRtrvSpaceMg(TmTxnDesc* txn, std::uint32_t node, const std::string& externalId, SpaceManagedObject& file)
{
    ExternalId owner{externalId};
    if (const ImRc rc = imTableRc(HERE, externalIds.fetch(txn, owner), imNotFound)) return rc;
    if (owner.node != node) return imWrongOwner;
    if (imIsFsHidden(owner.node, owner.fs)) return imNotFound;
    const ImFsLocked locked(txn, owner.node, owner.fs, LockMode::shared);
    if (!locked) return imLockConflict;
    file = {owner.node, owner.fs, ImState::active, externalId};
    // The external id was looked up before the lock was held, so the file may be gone by now; that
    // gives imNotFound.
    if (const ImRc rc = imTableRc(HERE, spaceManagedObjects.fetch(txn, file), imNotFound)) return rc;
    return imFetchInfo(txn, file);
}
