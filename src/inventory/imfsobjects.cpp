// Deletes the objects in a filespace. They are read in long transactions and deleted in short ones.
#include <array>
#include <span>
#include <unordered_set>

#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imfsdelete.h"
#include "inventory/imretention.h"
#include "kernel/numbers.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "process/process.h"

// ---- One object ----------------------------------------------------------------------------------------------------

namespace
{
// Deletes what `deletion` picks from one filespace. removeBackups and removeAll set the bounds,
// removeBetween scans them and passes each wanted row through removeIfThere to the `remove` for
// its kind. They share `steps`, which holds the deleting transaction, and `status`, which brings
// in a cancellation and takes out the count.
class FsObjects
{
public:
    // The remainder and the added 1 keep the seed between 1 and INT32_MAX - 1, so it is never
    // zero.
    FsObjects(const ImFsDeletion& deletion, std::uint32_t fs, ProcStatus& status)
        : deletion(deletion), fs(fs), status(status),
          seed(static_cast<std::int32_t>(clockMilliseconds() % (INT32_MAX - 1) + 1))
    {
    }
    ImRc removeBackups(ImState state);
    template <typename Row> ImRc removeAll(const Table<Row>& table)
    {
        // Used as both bounds, these two leading columns cover all rows of the filespace.
        const std::array ofFs{TbColValue(deletion.node), TbColValue(fs)};
        return removeBetween(table, ofFs, ofFs);
    }

    // Set when retention kept an archive. The deletion goes on, and imDeleteFsObjects returns
    // imRetained if nothing else failed.
    bool isAnyKept = false;

private:
    template <typename Row> ImRc removeIfThere(const Table<Row>& table, Row row);
    template <typename Row> ImRc removeBetween(const Table<Row>& table, TbColumns low, TbColumns high);
    template <typename Row> bool isWanted(const Row& row);
    ImRc lock(ImCopy copy);
    ImRc forgetLastBackup();
    void count(std::uint32_t objects);
    ImRc removeWithData(const StoredObject& object, ImRc (*removeRows)(TmTxnDesc*, std::uint64_t, bool, bool&));

    ImRc remove(const BackupObject& row);
    ImRc remove(const ArchiveObject& row);
    ImRc remove(const SpaceManagedObject& row);

    const ImFsDeletion& deletion;
    const std::uint32_t fs;
    ProcStatus& status;
    std::int32_t seed;
    TmSteps steps{HERE};
    // Must stay declared after `status`, since it is initialized from it.
    const std::uint64_t before = status.items; // objects deleted earlier
    std::uint64_t deleted = 0;
    // Turns false once the dates are cleared, so that they are written for the first active backup
    // only.
    bool hasLastBackup = true;
    std::unordered_set<std::uint64_t> others; // kept, since their groups have objects of other owners
};

// Updates the number of deleted objects, counting only committed ones.
void FsObjects::count(std::uint32_t objects)
{
    deleted += objects;
    // With 100 before, 30 deleted and 12 uncommitted, this shows 118. Kept and skipped objects go
    // through imStep too, so the minimum guards the unsigned subtraction against an uncommitted()
    // larger than `deleted`.
    status.items = before + deleted - std::min<std::uint64_t>(deleted, steps.uncommitted());
}

// Deletes the dates of the last backup, so that the client's next backup is a complete one.
ImRc FsObjects::forgetLastBackup()
{
    const Filespace row{deletion.node, fs};
    // Writes just the two named columns. They are unset in the new row, which clears them.
    const TbRc rc = filespaces.update(steps.txn(), row, &Filespace::backupStart, &Filespace::backupEnd);
    hasLastBackup = false;
    return imTableRc(HERE, rc, imNoFs);
}

ImRc FsObjects::remove(const BackupObject& row)
{
    std::uint32_t objects = 0;
    bool stays = false;
    // Only a deletion for one owner has to spare groups that hold objects of others.
    if (!deletion.owner.empty())
        if (const ImRc rc = imIsGroupedWithOthers(steps.txn(), row, others, stays)) return rc;
    // A kept object takes a step too, so that a long run of them does not keep the transaction and
    // its locks open.
    if (stays) return imStep(HERE, steps);
    // The dates go before the first active backup does. If the deletion is broken off later, they
    // cannot stand for backups that are gone.
    if (row.state == ImState::active && hasLastBackup)
        if (const ImRc rc = forgetLastBackup()) return rc;
    const ImRc rc = imDeleteWithDependents(steps, {.id = row.id, .process = &status, .givesBack = false}, objects);
    if (rc && rc != imNotFound) return rc; // imNotFound: deleted with its group
    count(objects);
    return imOk;
}

// Deletes an archive or space-managed file. Its rows are found by id, so a missing `storedObjects` row is made first.
ImRc FsObjects::removeWithData(const StoredObject& object, ImRc (*removeRows)(TmTxnDesc*, std::uint64_t, bool, bool&))
{
    TmTxn& txn = steps.txn();
    bool hasData = false;
    ImRc rc = removeRows(txn, object.id, true, hasData);
    if (rc == imNotFound) {
        rc = imTableRc(HERE, storedObjects.insert(txn, object));
        // Second try, now that the row exists. An imNotFound that still remains is accepted below,
        // and the object counts as deleted.
        if (!rc) rc = removeRows(txn, object.id, true, hasData);
    }
    // The rows and the data go in the same transaction, so neither is left without the other.
    if (!rc && hasData) rc = imDestroyBitfile(txn, object.id, true);
    if (rc && rc != imNotFound) return rc;
    // The step comes before the count, so that a commit made here already shows in `status`.
    if ((rc = imStep(HERE, steps))) return rc;
    count(1);
    return imOk;
}

ImRc FsObjects::remove(const ArchiveObject& row)
{
    const StoredObject object{row.id, ImCopy::archive, row.node, row.fs, row.type, row.high, row.low, row.copyGroup, 1};
    // imRetained is no failure: the archive is kept and the scan goes on. Any other code ends the
    // deletion.
    const ImRc rc = checkArchiveRetention(steps.txn(), object);
    isAnyKept = isAnyKept || rc == imRetained;
    if (rc) return rc == imRetained ? imStep(HERE, steps) : rc;
    return removeWithData(object, imDeleteArchiveObject);
}

ImRc FsObjects::remove(const SpaceManagedObject& row)
{
    // Has no retention check, unlike archives. The external id and the name take the places of an
    // archive's high and low name.
    return removeWithData(
        {row.id, ImCopy::spaceManaged, row.node, row.fs, ImObject::file, row.externalId, row.name, 0, 1},
        imDeleteSpaceMgObject);
}

// ---- All of a table ------------------------------------------------------------------------------------------------

ImRc FsObjects::lock(ImCopy copy)
{
    // Both locks belong to the deleting transaction, so this must run for each new one before a
    // row is touched. The second lock is on the same 0, 0 for every deletion, which is what makes
    // them wait for each other.
    const ImRc rc = imLockToDelete(steps.txn(), copy, deletion.node, fs);
    // Deletions take turns: each open one keeps pages free for its rollback. In a full database, two would lack them.
    return rc ? rc : imLockOnlyFs(steps.txn(), 0, 0, LockMode::exclusive);
}

template <typename Row> bool FsObjects::isWanted(const Row& row)
{
    // Space-managed rows have no owner column, so this must not even be compiled for them.
    if constexpr (!std::is_same_v<Row, SpaceManagedObject>)
        if (!deletion.owner.empty() && row.owner != deletion.owner) return false;
    // Each object is drawn by itself: at 30, remainders 0 to 29 pass, so about 30 of 100 objects
    // go, not exactly 30.
    return deletion.percent == 100 || randInt(seed) % 100 < deletion.percent;
}

template <typename Row> ImRc FsObjects::removeIfThere(const Table<Row>& table, Row row)
{
    // The row came from the reading transaction and may have changed or gone since. It is fetched
    // again under the lock, and a missing one is passed over.
    if (const TbRc rc = table.fetch(steps.txn(), row)) return imTableRc(HERE, rc, imOk);
    return remove(row);
}

template <typename Row> ImRc FsObjects::removeBetween(const Table<Row>& table, TbColumns low, TbColumns high)
{
    // Separate from `steps`, so that the commits in between do not end the scan.
    const TmTxn reads(HERE);
    TbRc failed;
    for (const Row& row : table.scanBetween(reads, failed, {low, high})) {
        // Asked before each row. What earlier steps committed stays deleted.
        if (status.isCancelled()) return imCancelled;
        ImRc rc = imOk;
        if (isWanted(row)) {
            // A step may have committed and closed the transaction, so the locks are taken again
            // here. Space-managed files use the lock for backups.
            if (!steps.isOpen()) rc = lock(std::is_same_v<Row, ArchiveObject> ? ImCopy::archive : ImCopy::backup);
            if (!rc) rc = removeIfThere(table, row);
            if (rc) outDiagf(HERE, "IM not able to delete object %s, rc: %d", smFormatId(row.id).c_str(), rc);
        } else {
            rc = imStep(HERE, steps); // releases the lock when many objects are skipped
        }
        if (rc) return rc;
    }
    // An error in the scan just ends the loop and shows only here.
    if (const ImRc rc = imTableRc(HERE, failed)) return rc;
    if (const ImRc rc = imCommit(HERE, steps)) return rc;
    // Adds nothing, but after the commit the last objects can be shown as well.
    count(0);
    return imOk;
}

ImRc FsObjects::removeBackups(ImState state)
{
    struct Types { // of ImObject, from the first to the last
        std::uint8_t first, last;
    };
    // Both ends belong to a range, so {21, 21} is a single type. `all` spans every value of the
    // column, also types that neither of the other lists has.
    static constexpr Types all[] = {{0, 255}}, files[] = {{1, 2}, {21, 21}}, images[] = {{5, 16}};
    const std::span<const Types> wanted = deletion.files && deletion.images ? std::span<const Types>(all)
                                          : deletion.files                  ? std::span<const Types>(files)
                                                                            : std::span<const Types>(images);
    const auto stateColumn = static_cast<std::uint8_t>(state);
    for (const Types& types : wanted) {
        // The type is the last column of the bounds, so each range is one scan within one state.
        // Files alone take two scans, 1 to 2 and then 21.
        const std::array<TbColValue, 4> low{deletion.node, fs, stateColumn, types.first},
            high{deletion.node, fs, stateColumn, types.last};
        if (const ImRc rc = removeBetween(backupObjects, low, high)) return rc;
    }
    return imOk;
}
} // namespace

// ---- All objects ---------------------------------------------------------------------------------------------------

ImRc imDeleteFsObjects(const ImFsDeletion& deletion, std::uint32_t fs, ProcStatus& status)
{
    // One object serves all the tables, so the count and isAnyKept carry over from one to the
    // next.
    FsObjects objects(deletion, fs, status);
    ImRc rc = imOk;
    for (const ImState state : {ImState::inactive, ImState::active})
        if (!rc && deletion.backups) rc = objects.removeBackups(state);
    // Below 100 a second pass would draw again for the objects left over: at 50, about 75 of 100
    // would go.
    if (!rc && deletion.backups && deletion.percent == 100) // active backups may have been deactivated meanwhile
        rc = objects.removeBackups(ImState::inactive);
    if (!rc && deletion.archives) rc = objects.removeAll(archiveObjects);
    // space-managed files have no owner
    if (!rc && deletion.spaceManaged && deletion.owner.empty()) rc = objects.removeAll(spaceManagedObjects);
    // A failure takes precedence over imRetained.
    return !rc && objects.isAnyKept ? imRetained : rc;
}
