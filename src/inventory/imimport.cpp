// Imports filespaces, and finds objects that exist already.
#include "inventory/imimport.h"

#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"
#include "output/outmsg.h"

// ---- Ids -----------------------------------------------------------------------------------------------------------

static bool isReserved(std::uint8_t byte) { return byte == '*' || byte == '?' || byte == 0xFA || byte == 0xFE; }

// Goes through the bytes from the lowest to the highest and adds one to a reserved one. No
// reserved byte is 0xFF, so this never carries into the next byte: 0x2AFE becomes 0x2AFF, then
// 0x2BFF. Lower bytes are not reset when a higher one grows, so free ids may be passed over.
std::uint32_t imSkipReservedFsIdBytes(std::uint32_t id)
{
    for (int shift = 0; shift < 32; shift += 8)
        if (isReserved(static_cast<std::uint8_t>(id >> shift))) id += 1u << shift; // the next value is not reserved
    // A lowest byte of 0 becomes 1, which is not reserved: 0x100 gives 0x101.
    return id & 0xFF ? id : id + 1;
}

// Locks before it reads, because both callers write back a value that depends on what they have
// read. `counters.node` must be set, since it selects the row.
static ImRc lockCounters(TmTxnDesc* txn, NodeCounters& counters)
{
    if (imLockOnlyInventory(txn, LockMode::intentExclusive) != imOk) return imLockConflict;
    if (imLockOnlyNode(txn, counters.node, LockMode::exclusiveIntentExclusive) != imOk) return imLockConflict;
    return imTableRc(HERE, nodeCounters.fetch(txn, counters));
}

ImRc imSetNextFsId(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    NodeCounters counters{node};
    if (const ImRc rc = lockCounters(txn, counters)) return rc;
    // The counter only grows here. An id with reserved bytes is stored as it is, since
    // imAssignImportFsId skips them when it reads the counter.
    if (counters.nextFs >= id) return imOk;
    counters.nextFs = id;
    return imTableRc(HERE, nodeCounters.update(txn, counters, &NodeCounters::nextFs));
}

ImRc imAssignImportFsId(TmTxnDesc* txn, std::uint32_t node, std::uint32_t& id)
{
    NodeCounters counters{node};
    if (const ImRc rc = lockCounters(txn, counters)) return rc;
    id = imSkipReservedFsIdBytes(counters.nextFs);
    // Refused before the update, so the counter in the table keeps its value.
    if (id >= imObjectSetFs) {
        outMsgf(IMFS_INVALID_FSID, id);
        return imInternal;
    }
    // With `id` 0x29 the counter becomes 0x2B, as 0x2A is '*'.
    counters.nextFs = imSkipReservedFsIdBytes(id + 1);
    return imTableRc(HERE, nodeCounters.update(txn, counters, &NodeCounters::nextFs));
}

ImRc imImportFs(TmTxnDesc* txn, Filespace fs)
{
    const bool isUnicode = hasUnicodeTag(fs.name);
    fs.nameCode = isUnicode ? imUnicodeFs : 0;
    fs.renamePrompt = !isUnicode;
    if (imLockFs(txn, fs.node, fs.id, LockMode::exclusive) != imOk) return imLockConflict;
    return imInsertFs(txn, fs);
}

// ---- Objects -------------------------------------------------------------------------------------------------------

template <typename Row, typename... Key>
static ImRc findWithLowId(TmTxnDesc* txn, const Table<Row>& table, std::uint32_t lowId, std::uint64_t& id,
                          const Key&... key)
{
    // Ids can share their lower 32 bits: 0x100000005 and 0x200000005 both match 5. The first in
    // the scan wins, so the key columns must narrow the choice.
    TbRc rc;
    for (const Row& row : table.scan(txn, rc, key...))
        if (static_cast<std::uint32_t>(row.id) == lowId) {
            id = row.id;
            return imOk;
        }
    return rc ? imTableRc(HERE, rc) : imNotFound;
}

ImRc imFindImportArchive(TmTxnDesc* txn, const ArchiveObject& like, std::uint32_t lowId, std::uint64_t& id)
{
    if (imIsFsHidden(like.node, like.fs)) return imNotFound;
    const ImFsLocked locked(txn, like.node, like.fs, LockMode::shared);
    if (!locked) return imLockConflict;
    return findWithLowId(txn, archiveObjects, lowId, id, like.node, like.fs, like.type, like.high, like.low,
                         like.copyGroup);
}

ImRc imFindImportBackup(TmTxnDesc* txn, const BackupObject& like, std::uint32_t lowId, std::uint64_t& id)
{
    if (imIsFsHidden(like.node, like.fs)) return imNotFound;
    const ImFsLocked locked(txn, like.node, like.fs, LockMode::shared);
    if (!locked) return imLockConflict;
    // Stored rows have references in place of long names, so copies of the names are resolved for
    // the scan; `like` stays as it is.
    std::string high = like.high, low = like.low;
    if (const ImRc rc = imResolveLongName(txn, like.node, like.fs, high, low)) return rc;
    ImRc rc = imNotFound;
    // The state is part of the key, so each state needs a scan of its own. The second is made only
    // after imNotFound; a success or another error ends the search.
    for (const ImState state : {ImState::active, ImState::inactive})
        if (rc == imNotFound)
            rc = findWithLowId(txn, backupObjects, lowId, id, like.node, like.fs, state, like.type, high, low,
                               like.copyGroup);
    return rc;
}

// ---- Duplicates ----------------------------------------------------------------------------------------------------

// Replaces long names with their references. imNotFound: no object has the name.
template <typename Row> static ImRc lockNames(TmTxnDesc* txn, const ImFsLocked& locked, Row& row)
{
    // Both callers take imNotFound as success with `exists` false, but pass on imLockConflict and
    // imNoFs.
    if (!locked) return imLockConflict;
    if (!imIsFsDefined(txn, row.node, row.fs)) return imNoFs;
    return imResolveLongName(txn, row.node, row.fs, row.high, row.low);
}

ImRc imArchiveObjectExists(TmTxnDesc* txn, ArchiveObject& like, const ImIsOwn& isOwn, bool& exists)
{
    exists = false;
    const ImFsLocked locked(txn, like.node, like.fs, LockMode::shared);
    if (const ImRc rc = lockNames(txn, locked, like)) return rc == imNotFound ? imOk : rc;
    const auto whole = [](const ArchiveObject& row) { return std::tie(row.inserted, row.owner, row.description); };
    // A copy, because `like` is overwritten by a match while the scan goes on comparing with the
    // original values.
    const ArchiveObject wanted = like;
    TbRc rc;
    for (const ArchiveObject& row :
         archiveObjects.scan(txn, rc, wanted.node, wanted.fs, wanted.type, wanted.high, wanted.low, wanted.copyGroup)) {
        if (imIsArchiveDateNone(row) || whole(row) != whole(wanted) || isOwn(row.id)) continue;
        exists = true;
        like = row;
        if (row.managementClass == wanted.managementClass) break; // otherwise any, since classes change
    }
    return imTableRc(HERE, rc);
}

ImRc imBackupObjectExists(TmTxnDesc* txn, BackupObject& like, const ImIsOwn& isOwn, bool& exists)
{
    exists = false;
    const ImFsLocked locked(txn, like.node, like.fs, LockMode::shared);
    if (const ImRc rc = lockNames(txn, locked, like)) return rc == imNotFound ? imOk : rc;
    std::vector<BackupObject> versions;
    if (const ImRc rc = imReadVersions(txn, like, {ImState::active, ImState::inactive}, versions)) return rc;
    // Versions of the same second differ in their attributes. Only the one that has lasted can have got new ones since.
    const auto endedAtOnce = [](const BackupObject& row) { return row.end() == row.inserted; };
    const BackupObject wanted = like;
    for (BackupObject& row : versions) {
        if (row.inserted != wanted.inserted || !imStays(row) || isOwn(row.id)) continue;
        if (const ImRc rc = imFetchInfo(txn, row)) return rc;
        // If the wanted version ended in the second it was stored, the information must be equal.
        // Otherwise a row that has lasted is accepted even with other information, and one that
        // ended at once is not.
        if (endedAtOnce(wanted) ? row.info != wanted.info : endedAtOnce(row)) continue;
        exists = true;
        like = row;
        // Equal information is the best match; without it the search goes on, and the last
        // accepted row remains in `like`.
        if (row.info == wanted.info) break;
    }
    return imOk;
}
