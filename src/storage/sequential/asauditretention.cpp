// Audits the retention dates of volumes.
#include "db/audittables.h"
#include "device/pvrretention.h"
#include "kernel/options.h"
#include "messages/storage.h"
#include "storage/sequential/as_private.h"
#include "storage/sequential/asretention.h"

// ---- The audit of the database -------------------------------------------------------------------------------------

namespace
{
// Brings the retention dates of volumes into line with the tables that index them, and with the
// date the device holds for one volume's file. asAuditRetention makes three passes in a fixed
// order: it repairs volume rows, then adds or corrects their entries, then removes entries that no
// volume row supports. The later passes take the volume rows as right, so the rows must be settled
// first. Each pass has its own AuditTables, and an error at its end stops the audit.
// asAuditVolRetention works separately, in its own transaction.
class RetentionAudit
{
public:
    RetentionAudit(AuditControl& control, AuditTables& tables) : control(control), tables(tables) {}
    void checkVolume(const SequentialVolume& row);
    template <typename Row> void checkEntry(const Table<Row>& table, Row right, const std::string& volume);
    template <typename Row>
    void checkLeftOver(const Table<Row>& table, const Row& row, Row (*of)(const SequentialVolume&));

private:
    bool isKept(std::int32_t pool);

    AuditControl& control;
    AuditTables& tables;
};
} // namespace

// The tuple holds references, so the row must live until the comparison is done.
static auto valuesOf(const ReclaimPeriod& row) { return std::tie(row.pool, row.begin, row.volume, row.end); }
static auto valuesOf(const ReclaimDelete& row)
{
    return std::tie(row.pool, row.end, row.volume, row.begin, row.isEmpty);
}

// Goes from the id to the pool's name and from the name to the pool. If either lookup fails the
// answer is false, and checkVolume then treats the volume's dates as unwanted.
bool RetentionAudit::isKept(std::int32_t id)
{
    PoolName name{id};
    if (!tables.find(poolNames, name)) return false;
    StoragePool pool{name.name};
    return tables.find(storagePools, pool) && pool.reclamationType;
}

// Corrects a volume's retention dates: the dates of reclaimPeriods replace missing or wrong dates.
void RetentionAudit::checkVolume(const SequentialVolume& row)
{
    SequentialVolume right = row;
    // Without dates the copy is already the correction for a pool that keeps none. For other
    // pools, an end date still empty after the scan means that no usable entry turned up.
    right.beginReclaim.reset();
    right.endReclaim.reset();
    if (!isKept(row.pool)) {
        const bool hasDate = row.beginReclaim || row.endReclaim;
        if (hasDate && control.found(SS_AUDIT_BAD_VOLINFO, SS_AUDIT_BAD_VOLINFO_FIX, row.name))
            tables.replace(sequentialVolumes, right);
        return;
    }
    // Two dates in order, equal ones included, are accepted without a look at reclaimPeriods.
    // asHasDates must come first because the dates are dereferenced.
    if (asHasDates(row) && *row.beginReclaim <= *row.endReclaim) return;
    tables.each(
        reclaimPeriods,
        [&](const ReclaimPeriod& entry) {
            // Entries that end before they begin can't repair anything. If several fit, the last
            // one scanned wins, and both dates come from that same entry.
            if (entry.volume != row.id || entry.end < entry.begin) return;
            right.beginReclaim = entry.begin;
            right.endReclaim = entry.end;
        },
        row.pool);
    // With nothing to repair from, the problem is only reported and the row keeps what it has.
    if (!right.endReclaim) return control.found(SS_AUDIT_BAD_WORMFILE_RCLMDATE, row.name);
    if (control.found(SS_AUDIT_BAD_WORMFILE_RCLMDATE, SS_AUDIT_BAD_WORMFILE_RCLMDATE_FIX, row.name))
        tables.replace(sequentialVolumes, right);
}

template <typename Row> void RetentionAudit::checkEntry(const Table<Row>& table, Row right, const std::string& volume)
{
    // The lookup overwrites its argument, so it gets a copy and the expected values survive for
    // the comparison and the replacement.
    Row found = right;
    if (tables.find(table, found) && valuesOf(found) == valuesOf(right)) return;
    if (control.found(SS_AUDIT_BAD_VOLINFO, SS_AUDIT_BAD_VOLINFO_FIX, volume)) tables.replace(table, right);
}

template <typename Row>
void RetentionAudit::checkLeftOver(const Table<Row>& table, const Row& row, Row (*of)(const SequentialVolume&))
{
    SequentialVolume volume{row.volume};
    // The row that the function builds is a temporary, but it lives to the end of this whole
    // expression, so the references in its tuple stay valid.
    const bool isRight =
        tables.find(sequentialVolumes, volume) && asHasDates(volume) && valuesOf(of(volume)) == valuesOf(row);
    if (!isRight && control.found(SS_AUDIT_EXTRA_REFERENCE, SS_AUDIT_EXTRA_REFERENCE_FIX)) tables.remove(table, row);
}

int asAuditRetention(AuditControl& control)
{
    {
        AuditTables tables;
        RetentionAudit audit(control, tables);
        tables.each(sequentialVolumes, [&](const SequentialVolume& row) { audit.checkVolume(row); });
        if (const int rc = tables.end()) return rc;
    }
    {
        AuditTables tables;
        RetentionAudit audit(control, tables);
        tables.each(sequentialVolumes, [&](const SequentialVolume& row) {
            // Entries of a volume without dates are left to the last pass, where checkLeftOver
            // finds them unsupported.
            if (!asHasDates(row)) return;
            audit.checkEntry(reclaimPeriods, asPeriodOf(row), row.name);
            audit.checkEntry(reclaimDeletes, asDeleteOf(row), row.name);
        });
        if (const int rc = tables.end()) return rc;
    }
    AuditTables tables;
    RetentionAudit audit(control, tables);
    tables.each(reclaimPeriods,
                [&](const ReclaimPeriod& row) { audit.checkLeftOver(reclaimPeriods, row, asPeriodOf); });
    tables.each(reclaimDeletes,
                [&](const ReclaimDelete& row) { audit.checkLeftOver(reclaimDeletes, row, asDeleteOf); });
    return tables.end();
}

// ---- One volume and its file ---------------------------------------------------------------------------------------

static bool isProtected(const SequentialVolume& volume)
{
    return volume.endReclaim && volume.status != AsStatus::filling && asIsKept(volume);
}

SsRc asAuditVolRetention(const std::string& command, std::uint32_t id, bool fixes)
{
    TmTxn txn(HERE);
    SequentialVolume row{id};
    Date held;
    const SsRc missing = asReadVolume(txn, row);
    if (missing || !isProtected(row)) return missing == ssNoVol ? ssOk : missing; // ssNoVol: it was empty, and has gone
    // The exclusive lock is for the row that may be replaced below; a mere check shares the
    // volume.
    if (const SsRc rc = asLockVolume(txn, row, fixes ? LockMode::exclusive : LockMode::shared)) return rc;
    if (!pvrGetArchiveRetention(row.name, held)) return ssUnavailable;
    if (held == *row.endReclaim) return ssOk;
    outMsgf(fixes ? SS_AUDIT_BAD_WORMFILE_RCLMDATE_FIX : SS_AUDIT_BAD_WORMFILE_RCLMDATE, command, row.name);
    if (!fixes) return ssOk;
    // The later date wins. If the row ends on day 100 and the file is held to day 90, the file is
    // protected again and the row stays. If it is held to day 120, the row is changed to 120.
    if (held < *row.endReclaim) {
        asProtectVolume(row);
        return ssOk;
    }
    SequentialVolume right = row;
    right.endReclaim = held;
    // The cast precedes the minus sign so that an unsigned option can't wrap. With 30 days, an end
    // on day 120 gives a beginning on day 90.
    right.beginReclaim = addDays(held, -static_cast<int>(options.reclaimPeriodDays));
    const SsRc rc = asReplaceVolume(txn, row, right);
    // A failed replacement returns its own code without ending the transaction here; if only the
    // end fails, the result is ssInternal.
    return rc || txn.end() == tmOk ? rc : ssInternal;
}
