// The start of the storage services. A new server gets the device class DISK and the three pools of its default policy.
#include "accounts/admin.h"
#include "session/assignid.h"
#include "storage/disk/ds.h"
#include "storage/sequential/as.h"
#include "storage/spcpool.h"
#include "storage/ss_private.h"
#include "storage/ssbackground.h"
#include "storage/ssclass.h"

static constexpr const char* diskClass = "DISK";

// Pools and class are inserted in the caller's transaction, so a start that fails midway leaves
// none of them. The ids it took are already committed and are not used again.
static SsRc installPools(TmTxnDesc* txn, const Date& today)
{
    for (const char* const name : {"BACKUPPOOL", "ARCHIVEPOOL", "SPACEMGPOOL"}) {
        StoragePool pool{name};
        if (const SsRc rc = ssAssignPoolId(PoolType::primary, pool.id)) return rc;
        pool.changed = today;
        pool.changedBy = serverConsole;
        if (const SsRc rc = ssInsert(txn, storagePools, pool)) return rc;
        if (const SsRc rc = ssInsert(txn, poolNames, {pool.id, pool.name})) return rc;
    }
    DeviceClass disk{diskClass, 0, Strategy::disk, 3, 0, 0, today, serverConsole};
    return ssInsert(txn, deviceClasses, disk);
}

// Inserts the row of ids on a new server, and commits it: the default pools need ids.
static SsRc install()
{
    StorageGlobals globals;
    {
        TmTxn txn(HERE);
        // If the row is there, the result is ssOk and nothing is written, as on each later start.
        const SsRc rc = ssFetch(txn, storageGlobals, globals, ssNoPool);
        if (rc != ssNoPool) return rc;
        if (const SsRc failed = ssInsert(txn, storageGlobals, globals)) return failed;
        if (txn.end() != tmOk) return ssInternal;
    }
    return ssOk;
}

// The class DISK marks a finished installation. If the server stops after install has committed
// but before the pools are committed, the next start finds the row of ids without DISK and inserts
// the pools then.
static SsRc installOnce()
{
    if (const SsRc rc = install()) return rc;
    TmTxn txn(HERE);
    DeviceClass disk{diskClass};
    const SsRc missing = ssFetch(txn, deviceClasses, disk, ssNoClass);
    if (missing != ssNoClass) return missing;
    if (const SsRc rc = installPools(txn, localDate())) return rc;
    return txn.end() == tmOk ? ssOk : ssInternal;
}

static SsRc readCatalogue()
{
    const SsRc rc = installOnce();
    // Follows the installation, so that a new server's DISK class is among those loaded.
    return rc ? rc : ssLoadClasses();
}

int ssInit()
{
    if (const SsRc rc = readCatalogue()) {
        outDiagf(HERE, "The storage pools cannot be read, result %d.", rc);
        return -1;
    }
    // Volume ids are 32 bits wide here but 64 in the session's interface, hence the local
    // variable.
    smSetIdSource(IdKind::volume, [](std::uint64_t& id) -> int {
        std::uint32_t volume = 0;
        const SsRc rc = ssAssignVolId(volume);
        id = volume;
        return rc;
    });
    if (const int rc = dsStart()) return rc;
    if (const int rc = asStart()) return rc;
    return spcStgStart();
}

// Stops the services in the reverse order of ssInit. The device classes are dropped last, after
// the services that were started on top of them.
void ssHalt()
{
    spcStgHalt();
    asHalt();
    dsHalt();
    SsBackground::halt();
    pvrDropAllDevClasses();
}

// Stays null until ssSetFreeCachedSpace is called.
SsFreeCachedSpace ssFreeCachedSpace = nullptr;
void ssSetFreeCachedSpace(SsFreeCachedSpace giveWay) { ssFreeCachedSpace = giveWay; }

// Compares the strategy kept in each row, so the order of the rows does not matter. An unknown
// strategy gives null.
const StrategyRow* ssStrategy(Strategy strategy)
{
    static constexpr const StrategyRow* rows[] = {&dsStrategy, &asStrategy};
    for (const StrategyRow* const row : rows)
        if (row->strategy == strategy) return row;
    return nullptr;
}
