// The audit of the rows of disk volumes.
#include "accounts/admin.h"
#include "db/audittables.h"
#include "messages/storage.h"
#include "storage/disk/ds_private.h"
#include "storage/ssrepair.h"

// ---- A volume without objects --------------------------------------------------------------------------------------

template <typename Row> static SsRc hasRows(TmTxnDesc* txn, const Table<Row>& table, std::uint32_t volume, bool& has)
{
    // `has` is set but never cleared, so one flag can collect the findings of several calls. A
    // table without rows for the volume is a normal result, not an error.
    Row row;
    const TbRc rc = table.first(txn, row, volume);
    has = has || rc == tbOk;
    return rc == tbNotFound ? ssOk : ssTableRc(HERE, rc);
}

SsRc dsAuditEmptyVol(TmTxnDesc* txn, std::uint32_t volume, bool& fixes)
{
    DiskVolume row{volume};
    BvHandle* map = nullptr;
    // A volume in use, or one whose segments cannot be locked, is passed over as if it were empty,
    // and `fixes` stays as it was.
    if (dsIsUsed(volume) || !ssLockAllSegments(txn, volume)) return ssOk;
    if (const SsRc rc = ssFetch(txn, diskVolumes, row, ssNoVol)) return rc;
    if (const SsRc rc = dsOpenMap(txn, volume, map)) return rc;
    const BvStatus blocks = bvGetStatus(*map);
    bool isTaken = blocks.allocated || blocks.reserved;
    if (const SsRc rc = hasRows(txn, diskSegments, volume, isTaken)) return rc;
    if (const SsRc rc = hasRows(txn, diskRanges, volume, isTaken)) return rc;
    if (!isTaken) return ssOk;

    fixes = fixes && row.access == VolumeAccess::readOnly;
    if (!fixes) return ssVolHasData;
    if (const SsRc rc = ssRemoveAll(txn, diskSegments, volume)) return rc;
    if (const SsRc rc = ssRemoveAll(txn, diskRanges, volume)) return rc;
    const SsRc rc = dsMapRc(HERE, bvDeallocAll(*map), volume);
    // The result remains ssVolHasData after the blocks are freed; the caller learns from `fixes`
    // whether that was done.
    return rc ? rc : ssVolHasData;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

// 0: the volume has no map.
static std::uint32_t mappedBlocks(AuditTables& tables, std::uint32_t volume)
{
    BvHandle* map = nullptr;
    const BvRc rc = bvOpen(tables.txn(), dsBitVectorName(volume), map);
    // bvTooFew counts as a missing map and does not fail the audit. Other errors fail it, and also
    // give 0.
    if (rc && rc != bvTooFew) tables.fail(dsMapRc(HERE, rc, volume));
    return rc ? 0 : bvGetStatus(*map).capacity;
}

static bool isIn(AuditTables& tables, std::int32_t pool, std::uint32_t volume)
{
    PoolContent row{pool, volume};
    return tables.find(poolContents, row);
}

static bool poolExists(AuditTables& tables, std::int32_t pool)
{
    PoolName name{pool};
    return tables.find(poolNames, name);
}

namespace
{
// Compares what the tables say about the same disk volume. Where ids, sizes or pools disagree, the
// volume's map of free blocks or the pool's content decides, and each change waits for
// control.found() to agree.
class VolumeAudit
{
public:
    VolumeAudit(AuditControl& control, AuditTables& tables) : control(control), tables(tables) {}
    void restore(const VolumeName& name);
    void checkDisk(const DiskVolume& row);
    void checkVolume(const PoolVolume& volume);

private:
    bool isCorrected(const std::string& name)
    {
        return control.found(SS_AUDIT_BAD_VOLINFO, SS_AUDIT_BAD_VOLINFO_FIX, name);
    }
    void addToCatalogue(const DiskVolume& row);
    bool correctId(DiskVolume& row, PoolVolume& volume);

    AuditControl& control;
    AuditTables& tables;
};
} // namespace

void VolumeAudit::restore(const VolumeName& name)
{
    DiskVolume row{name.id};
    PoolVolume volume{name.name};
    // Only a volume that both tables have lost but that still has a map is restored. Its pool
    // comes from poolContents; the row in diskVolumes follows later, in checkVolume().
    if (tables.find(poolVolumes, volume) || tables.find(diskVolumes, row) || !mappedBlocks(tables, name.id)) return;
    for (const PoolContent& content : tables.all(poolContents))
        if (content.volume == name.id && isCorrected(name.name))
            tables.insert(poolVolumes, {name.name, name.id, content.pool, Strategy::disk, localDate(), serverConsole});
}

// If the pool exists, the volume gets its missing row in poolVolumes. If not, a row that still has
// segments is only reported, because removing it would leave them without a volume; a row without
// segments is removed.
void VolumeAudit::addToCatalogue(const DiskVolume& row)
{
    DiskSegment segment;
    if (poolExists(tables, row.pool)) {
        if (isCorrected(row.name))
            tables.insert(poolVolumes, {row.name, row.id, row.pool, Strategy::disk, localDate(), serverConsole});
    } else if (tables.findFirst(diskSegments, segment, row.id)) {
        control.found(SS_AUDIT_NO_POOLID, row.name);
    } else if (control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX)) {
        tables.remove(diskVolumes, row);
    }
}

// Corrects a volume whose two rows have different ids: the id with a map is correct. False: the caller must not check
// the disk volume's row any further.
bool VolumeAudit::correctId(DiskVolume& row, PoolVolume& volume)
{
    if (!isCorrected(row.name)) return false;
    // The catalogue changes only if the map speaks clearly for the disk volume's id. With row id
    // 7, catalogue id 9 and a map just for 7, the catalogue gets 7; with maps for both or for
    // neither, 9 wins.
    if (mappedBlocks(tables, row.id) && !mappedBlocks(tables, volume.id)) {
        volume.id = row.id;
        tables.replace(poolVolumes, volume);
        return true;
    }
    tables.remove(diskVolumes, row);
    row.id = volume.id;
    DiskVolume other{row.id};
    if (!tables.find(diskVolumes, other)) tables.insert(diskVolumes, row);
    return false;
}

void VolumeAudit::checkDisk(const DiskVolume& found)
{
    DiskVolume row = found;
    VolumeName name{row.id};
    PoolVolume volume{row.name};
    bool changed = false;
    if (tables.find(volumeNames, name) && name.name != row.name) {
        PoolVolume other{name.name};
        // The name is assigned even if the correction is refused, so the lookup below still finds
        // the row in poolVolumes with the matching id.
        if (tables.find(poolVolumes, other) && other.id == row.id) changed = isCorrected(volume.name = name.name);
        if (changed) row.name = name.name;
    }
    if (!tables.find(poolVolumes, volume)) return addToCatalogue(row);
    if (volume.id != row.id && !correctId(row, volume)) return;
    if (volume.pool != row.pool && isCorrected(row.name)) {
        // The pool whose content lists the volume is believed. If both or neither list it,
        // poolVolumes wins.
        if (isIn(tables, row.pool, row.id) && !isIn(tables, volume.pool, row.id)) {
            volume.pool = row.pool;
            tables.replace(poolVolumes, volume);
        } else {
            changed |= correct(row.pool, false, volume.pool);
        }
    }
    const bool isValid = row.access <= VolumeAccess::destroyed && row.access != VolumeAccess::offsite;
    if (!isValid && control.found(SS_AUDIT_INV_VOL_ACC, SS_AUDIT_INV_VOL_ACC_FIX, row.name))
        changed |= correct(row.access, false, VolumeAccess::readWrite);
    // Without a map the size cannot be judged, so 0 skips the check. Pages include the label: a
    // map of 1000 blocks requires 1001 pages.
    const std::uint32_t blocks = mappedBlocks(tables, row.id);
    if (blocks && blocks != dsBlocksOf(row) && isCorrected(row.name)) changed |= correct(row.pages, false, blocks + 1);
    if (changed) tables.replace(diskVolumes, row);
}

// Restores a missing row in diskVolumes as read-only: an administrator should check the volume.
void VolumeAudit::checkVolume(const PoolVolume& volume)
{
    DiskVolume row{volume.id};
    if (volume.strategy != Strategy::disk || tables.find(diskVolumes, row)) return;
    const std::uint32_t blocks = mappedBlocks(tables, volume.id);
    if (!blocks) return control.found(SS_AUDIT_BAD_VOLINFO, volume.name);
    if (isCorrected(volume.name))
        tables.insert(diskVolumes,
                      {volume.id, volume.name, volume.pool, VolumeAccess::readOnly, blocks + 1, blocks + 1});
}

void dsAuditVolumes(AuditControl& control, AuditTables& tables)
{
    VolumeAudit audit(control, tables);
    // restore() goes first, because checkVolume() makes the rows in diskVolumes for what it adds
    // to poolVolumes. checkDisk() must correct ids before that, or checkVolume() would take a
    // volume with a wrong id for a missing one.
    tables.each(volumeNames, [&](const VolumeName& name) { audit.restore(name); });
    tables.each(diskVolumes, [&](const DiskVolume& row) { audit.checkDisk(row); });
    tables.each(poolVolumes, [&](const PoolVolume& volume) { audit.checkVolume(volume); });
}
