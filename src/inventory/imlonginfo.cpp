#include "inventory/imlonginfo.h"

#include "inventory/imlongtext.h"

// When a row's texts are longer, its information is stored elsewhere, since a row is limited to 2000 bytes.
static constexpr std::size_t mostBytes = 1500;

template <typename Row> static ImTextOwner ownerOf(const Row& row)
{
    return {row.node, row.fs, ImLongText::objectInfo};
}

static std::size_t sizeOf(const std::optional<std::string>& text) { return text ? text->size() : 0; }
static std::size_t otherTexts(const BackupObject& row)
{
    return row.high.size() + row.low.size() + row.owner.size() + sizeOf(row.externalId) +
           row.externalToken.text().size() + sizeOf(row.recognitionToken) + sizeOf(row.clientKey);
}
static std::size_t otherTexts(const ArchiveObject& row)
{
    return row.high.size() + row.low.size() + row.owner.size() + row.description.size() + sizeOf(row.clientKey);
}
static std::size_t otherTexts(const SpaceManagedObject& row) { return row.externalId.size() + row.name.size(); }

template <typename Row> ImRc imStoreInfo(TmTxnDesc* txn, Row& row)
{
    const bool isLong = row.info.size() > imLongestReference && row.info.size() + otherTexts(row) > mostBytes;
    if (!isLong && !imLooksLikeLongObject(row.info)) return imOk;
    const std::string info = std::move(row.info);
    return imInsertLongObject(txn, ownerOf(row), info, row.info, row.id);
}

template <typename Row> ImRc imFetchInfo(TmTxnDesc* txn, Row& row)
{
    return imFetchLongObject(txn, ownerOf(row), row.info);
}

template <typename Row> ImRc imTakeInfo(TmTxnDesc* txn, Row& row)
{
    if (!imIsLongObject(row.info)) return imOk;
    const std::string reference = row.info;
    const ImRc rc = imFetchInfo(txn, row);
    return rc ? rc : deleteLongObject(txn, ownerOf(row), reference);
}

template ImRc imStoreInfo(TmTxnDesc*, BackupObject&);
template ImRc imStoreInfo(TmTxnDesc*, ArchiveObject&);
template ImRc imStoreInfo(TmTxnDesc*, SpaceManagedObject&);
template ImRc imFetchInfo(TmTxnDesc*, BackupObject&);
template ImRc imFetchInfo(TmTxnDesc*, ArchiveObject&);
template ImRc imFetchInfo(TmTxnDesc*, SpaceManagedObject&);
template ImRc imTakeInfo(TmTxnDesc*, BackupObject&);
template ImRc imTakeInfo(TmTxnDesc*, ArchiveObject&);
template ImRc imTakeInfo(TmTxnDesc*, SpaceManagedObject&);
