// The deletion of what is stored in a filespace. Objects go in batches, each in a transaction of its own, so that the
// log stays small and others get at the filespace in between. A batch that fails or is cancelled is taken back whole,
// and is not counted.
#include <span>

#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imfsdelete.h"
#include "inventory/imretention.h"
#include "kernel/numbers.h"
#include "kernel/process.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "platform/clock.h"

static constexpr std::size_t batchSize = 64;

// ---- The keys with which a batch goes on behind the one before it --------------------------------------------------

static std::vector<tbColValue> keyOf(const BackupObject& row)
{
    return {row.node,
            row.fs,
            static_cast<std::uint8_t>(row.state),
            static_cast<std::uint8_t>(row.type),
            row.high,
            row.low,
            row.copyGroup,
            row.id};
}
static std::vector<tbColValue> keyOf(const ArchiveObject& row)
{
    return {row.node, row.fs, static_cast<std::uint8_t>(row.type), row.high, row.low, row.copyGroup, row.id};
}
static std::vector<tbColValue> keyOf(const SpaceManagedObject& row)
{
    return {row.node, row.fs, static_cast<std::uint8_t>(row.state), row.externalId};
}

// ---- One object ----------------------------------------------------------------------------------------------------

// For archives and migrated files, whose data may be gone already. One that has lost the row by which its id is found
// gets it again, so that all of it goes.
static ImRc removeWithData(tmTxnDesc* txn, const StoredObject& object,
                           ImRc (*removeRows)(tmTxnDesc*, std::uint64_t, bool, bool&))
{
    bool hasData = false;
    ImRc rc = removeRows(txn, object.id, true, hasData);
    if (rc == imNotFound) {
        rc = imTableRc(HERE, storedObjects.insert(txn, object), DIAG_TB_INSERT, storedObjects);
        if (!rc) rc = removeRows(txn, object.id, true, hasData);
    }
    if (!rc && hasData) rc = imDestroyBitfile(txn, object.id, true);
    return rc == imNotFound ? imOk : rc;
}

namespace
{
class FsObjects
{
public:
    FsObjects(const ImFsDeletion& deletion, std::uint32_t fs, procStatus& status)
        : deletion(deletion), fs(fs), status(status),
          seed(static_cast<std::int32_t>(clockMilliseconds() % 2147483646 + 1))
    {
    }
    ImRc removeBackups(ImState state);
    ImRc removeArchives() { return removeBetween(archiveObjects, ofFs(), ofFs()); }
    ImRc removeSpaceManaged() { return removeBetween(spaceManagedObjects, ofFs(), ofFs()); }

    bool isAnyKept = false;

private:
    std::vector<tbColValue> ofFs() const { return {deletion.node, fs}; }
    template <typename Row>
    ImRc removeBetween(const Table<Row>& table, std::vector<tbColValue> low, const std::vector<tbColValue>& high);
    template <typename Row> ImRc removeBatch(tmTxnDesc* txn, const std::vector<Row>& batch, std::uint32_t& deleted);
    template <typename Row> bool isWanted(const Row& row);
    ImRc lock(tmTxnDesc* txn, bool forArchives) const;
    ImRc forgetLastBackup(tmTxnDesc* txn) const;

    ImRc remove(tmTxnDesc* txn, const BackupObject& row, std::uint32_t& deleted);
    ImRc remove(tmTxnDesc* txn, const ArchiveObject& row, std::uint32_t& deleted);
    ImRc remove(tmTxnDesc* txn, const SpaceManagedObject& row, std::uint32_t& deleted);

    const ImFsDeletion& deletion;
    const std::uint32_t fs;
    procStatus& status;
    std::int32_t seed;
};

ImRc FsObjects::remove(tmTxnDesc* txn, const BackupObject& row, std::uint32_t& deleted)
{
    std::uint32_t count = 0;
    const ImRc rc = imDeleteObject(txn, {.id = row.id, .takesDependents = true}, count);
    if (rc == imNotFound) return imOk; // it went with its group
    deleted += count;
    return rc;
}

ImRc FsObjects::remove(tmTxnDesc* txn, const ArchiveObject& row, std::uint32_t& deleted)
{
    const StoredObject object{row.id, ImCopy::archive, row.node, row.fs, row.type, row.high, row.low, row.copyGroup, 1};
    const ImRc kept = CheckArchiveRetention(txn, object);
    isAnyKept = isAnyKept || kept == imRetained;
    if (kept) return kept == imRetained ? imOk : kept;
    deleted++;
    return removeWithData(txn, object, ImDeleteArchiveObject);
}

ImRc FsObjects::remove(tmTxnDesc* txn, const SpaceManagedObject& row, std::uint32_t& deleted)
{
    deleted++;
    return removeWithData(
        txn, {row.id, ImCopy::spaceManaged, row.node, row.fs, ImObject::file, row.externalId, row.name, 0, 1},
        ImDeleteSpaceMgObject);
}

// ---- Batches -------------------------------------------------------------------------------------------------------

ImRc FsObjects::lock(tmTxnDesc* txn, bool forArchives) const
{
    ImTxn* const part = ImParticipate(txn);
    if (!part) return imNoMemory;
    if (forArchives)
        if (const ImRc rc = ImIsArchConverted(*part, deletion.node)) return rc;
    return imLockNodeOrFs(txn, deletion.node, fs, forArchives && part->isConverted, LockMode::exclusive);
}

template <typename Row> bool FsObjects::isWanted(const Row& row)
{
    if constexpr (!std::is_same_v<Row, SpaceManagedObject>)
        if (!deletion.owner.empty() && row.owner != deletion.owner) return false;
    return deletion.percent == 100 || RandInt(seed) % 100 < deletion.percent;
}

// The client must not take its next backup for one that only has to add to the last.
ImRc FsObjects::forgetLastBackup(tmTxnDesc* txn) const
{
    const int rc = filespaces.update(txn, {deletion.node, fs}, &Filespace::backupStart, &Filespace::backupEnd);
    return rc == tbNotFound ? imNoFs : imTableRc(HERE, rc, DIAG_TB_UPDATE, filespaces);
}

template <typename Row>
ImRc FsObjects::removeBatch(tmTxnDesc* txn, const std::vector<Row>& batch, std::uint32_t& deleted)
{
    for (const Row& row : batch) {
        if (status.isCancelled()) return imCancelled;
        if (!isWanted(row)) continue;
        if (const ImRc rc = remove(txn, row, deleted)) {
            outDiagf(HERE, "IM not able to delete object %s, rc: %d", imFormatId(row.id).c_str(), rc);
            return rc;
        }
    }
    if constexpr (std::is_same_v<Row, BackupObject>)
        if (deleted && batch.front().state == ImState::active) return forgetLastBackup(txn);
    return imOk;
}

template <typename Row>
static ImRc readBatch(tmTxnDesc* txn, const Table<Row>& table, const tbBounds& bounds, std::vector<Row>& batch)
{
    int rc;
    batch.clear();
    for (const Row& row : table.scanBetween(txn, rc, bounds)) {
        batch.push_back(row);
        if (batch.size() == batchSize) break;
    }
    return imTableRc(HERE, rc, DIAG_TB_FETCH, table);
}

template <typename Row>
ImRc FsObjects::removeBetween(const Table<Row>& table, std::vector<tbColValue> low, const std::vector<tbColValue>& high)
{
    std::vector<Row> batch;
    Row last; // whose texts the lower bound uses
    bool isFirst = true;
    do {
        tmTxn txn(HERE);
        if (!txn) {
            outMsgf(IMFS_TXN_FAILURE);
            return imInternal;
        }
        std::uint32_t deleted = 0;
        if (const ImRc rc = lock(txn, std::is_same_v<Row, ArchiveObject>)) return rc;
        if (const ImRc rc = readBatch(txn, table, {low, high, !isFirst}, batch)) return rc;
        if (const ImRc rc = removeBatch(txn, batch, deleted)) return rc;
        if (const ImRc rc = imCommit(HERE, txn)) return rc;
        status.items += deleted;
        if (batch.empty()) break;
        last = batch.back();
        low = keyOf(last);
        isFirst = false;
    } while (batch.size() == batchSize);
    return imOk;
}

ImRc FsObjects::removeBackups(ImState state)
{
    struct Types {
        std::uint8_t first, last;
    };
    static constexpr Types all[] = {{0, 255}}, files[] = {{1, 2}, {21, 21}}, images[] = {{5, 16}};
    const std::span<const Types> wanted = deletion.files && deletion.images ? std::span<const Types>(all)
                                          : deletion.files                  ? std::span<const Types>(files)
                                                                            : std::span<const Types>(images);
    const auto stateColumn = static_cast<std::uint8_t>(state);
    for (const Types& types : wanted)
        if (const ImRc rc = removeBetween(backupObjects, {deletion.node, fs, stateColumn, types.first},
                                          {deletion.node, fs, stateColumn, types.last}))
            return rc;
    return imOk;
}
} // namespace

// ---- All of them ---------------------------------------------------------------------------------------------------

ImRc ImDeleteFsObjects(const ImFsDeletion& deletion, std::uint32_t fs, procStatus& status)
{
    FsObjects objects(deletion, fs, status);
    ImRc rc = imOk;
    if (deletion.backups) rc = objects.removeBackups(ImState::inactive);
    if (!rc && deletion.backups) rc = objects.removeBackups(ImState::active);
    if (!rc && deletion.archives) rc = objects.removeArchives();
    // Nobody knows whose the migrated files are, so that none is taken for one owner's.
    if (!rc && deletion.spaceManaged && deletion.owner.empty()) rc = objects.removeSpaceManaged();
    return !rc && objects.isAnyKept ? imRetained : rc;
}
