/*
 * Finds storage pools and volumes for administrator commands, refuses work that cannot go ahead,
 * and converts volume access modes to and from words. The lookups turn storage return codes into
 * command replies and fill the object that the caller passes in. One table of access modes serves
 * both the parsing of operands and the output, so a mode is added in one place.
 */
#include "admin/storage/storagecommands.h"

#include "device/pvrclass.h"
#include "messages/admin.h"
#include "messages/device.h"
#include "messages/output.h"

AdmRc ssFindPool(const AdmCmdDesc& cmd, TmTxnDesc* txn, StoragePool& pool)
{
    const SsRc rc = ssFindPool(txn, pool);
    return admStorageReply(cmd, rc, {{ssNoPool, ADM_STGPOOL_NOT_DEFINED, RC_NOTFOUND}}, pool.name);
}

static bool isOfCentera(const StoragePool& pool)
{
    // A pool whose device class is not found counts as not Centera, so ssCheckFormats goes on to
    // compare the formats.
    const DevClassPointer devClass = pvrFindDevClass(pool.classId);
    return devClass && devClass->type == DeviceType::centera;
}

AdmRc ssCheckFormats(const AdmCmdDesc& cmd, const StoragePool& from, const StoragePool& to)
{
    if (isOfCentera(from)) return admRefuse(cmd, RC_SYNTAX, ADM_INVALID_POOL2_CENTERA);
    if (isOfCentera(to)) return admRefuse(cmd, RC_SYNTAX, ADM_INVALID_POOL_CENTERA, "STGPOOL");
    return ssHaveSameFormat(from, to) ? RC_OK
                                      : admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_DATAFORMAT_NOT_MATCH, from.name, to.name);
}

AdmRc ssRefuseLeased(const AdmCmdDesc& cmd, const SsLease& lease, const std::string& volume)
{
    // Work other than an audit or a deletion is reported as a data move.
    const VolumeWork work = lease.others();
    return admRefuse(cmd, RC_NOTAVAILABLE,
                     work == VolumeWork::audit      ? ADM_VOLUME_AUDIT_INPROG
                     : work == VolumeWork::deletion ? ADM_VOLUME_DELETE_INPROG
                                                    : ADM_VOLUME_MOVEDATA_INPROG,
                     volume);
}

AdmRc ssFindVolume(const AdmCmdDesc& cmd, TmTxnDesc* txn, std::string name, PoolVolume& volume)
{
    if (name.size() > ssLongestVolName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, name);
    SsRc rc = ssResolveVolName(txn, name);
    volume.name = name;
    // The fetch is skipped if the name could not be resolved, so that error is kept. Otherwise a
    // missing row becomes ssNoVol, and other table errors become ssInternal.
    if (const TbRc missing = rc ? tbOk : poolVolumes.fetch(txn, volume))
        rc = missing == tbNotFound ? ssNoVol : ssInternal;
    return admStorageReply(
        cmd, rc, {{ssNoVol, ADM_VOLUME_NOT_DEFINED, RC_NOTFOUND}, {ssVolAmbiguous, ADM_VOLNAME_AMBIGUOUS, RC_NOTFOUND}},
        name);
}

namespace
{
struct AccessRow {
    VolumeAccess access;
    const char* name;
    unsigned least;
    Message<> word;
};
constexpr AccessRow accesses[] = {{VolumeAccess::readWrite, "READWRITE", 5, RESP_READWRITE},
                                  {VolumeAccess::readOnly, "READONLY", 5, RESP_READONLY},
                                  {VolumeAccess::unavailable, "UNAVAILABLE", 4, RESP_UNAVAILABLE},
                                  {VolumeAccess::offsite, "OFFSITE", 2, RESP_OFFSITE},
                                  {VolumeAccess::destroyed, "DESTROYED", 3, RESP_DESTROYED}};
} // namespace

AdmValue anAccess(VolumeAccess& to)
{
    // The result keeps a reference, so `to` must outlive it. If no word fits, `to` is left
    // unchanged.
    return [&to](std::string_view text) {
        for (const AccessRow& row : accesses)
            if (admFits(text, row.name, row.least)) {
                to = row.access;
                return true;
            }
        return false;
    };
}

// Gives null for a mode that is not in the table; callers then fall back to RESP_UNKNOWN or an
// empty string.
static const AccessRow* rowOf(VolumeAccess access)
{
    for (const AccessRow& row : accesses)
        if (row.access == access) return &row;
    return nullptr;
}

Cell ssAccessWord(VolumeAccess access)
{
    const AccessRow* const row = rowOf(access);
    return row ? row->word : RESP_UNKNOWN;
}

const char* ssAccessName(VolumeAccess access)
{
    const AccessRow* const row = rowOf(access);
    return row ? row->name : "";
}
