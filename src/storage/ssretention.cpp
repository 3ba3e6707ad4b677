// Checks whether a pool can have retention: only on FILE volumes, and on a server with archive retention protection.
#include "accounts/settings.h"
#include "messages/device.h"
#include "platform/retention.h"
#include "storage/ss_private.h"
#include "storage/ssclass.h"

// Sets flags but never clears them, so callers start with false. Both stay false for a class
// without pools.
static SsRc findReclaimTypes(TmTxnDesc* txn, std::uint32_t classId, bool& byThreshold, bool& byDate)
{
    TbRc rc;
    for (const StoragePool& pool : storagePools.scan(txn, rc))
        if (pool.classId == classId) (pool.reclamationType ? byDate : byThreshold) = true;
    return ssTableRc(HERE, rc);
}

// Collects the directories that are not write-once and leaves the verdict to the caller. A
// directory that cannot be examined ends the check with an error.
static SsRc checkDirectories(const ClassDefinition& devClass, std::vector<std::string>& unprotected)
{
    for (const std::string& directory : devClass.directories) {
        bool isWriteOnce = false;
        if (const int error = folderIsWriteOnce(directory, isWriteOnce)) {
            outMsgf(PVR_WORM_DIR_CHECK_ERROR, error, directory);
            return ssBadForClass;
        }
        if (!isWriteOnce) unprotected.push_back(directory);
    }
    return ssOk;
}

// For a class that may already have pools with retention. Unprotected directories lead to messages
// but not to a refusal; without such pools the directories are not examined.
SsRc ssCheckKeptDirectories(TmTxnDesc* txn, const ClassDefinition& devClass)
{
    bool byThreshold = false, byDate = false;
    std::vector<std::string> unprotected;
    if (const SsRc rc = findReclaimTypes(txn, devClass.id, byThreshold, byDate); rc || !byDate) return rc;
    if (const SsRc rc = checkDirectories(devClass, unprotected)) return rc;
    for (const std::string& directory : unprotected)
        outMsgf(DEVCLASS_INVALID_SNAPLOCK_DEVCLASS_DIR, devClass.name, directory);
    return ssOk;
}

// A class must not mix pools with and without retention. ssDefinePool calls this before its row is
// inserted, so the scan sees just the other pools. Disk pools skip the check.
SsRc ssCheckReclaimType(TmTxnDesc* txn, PoolRequest& request)
{
    const bool isKept = request.pool.reclamationType != 0;
    bool byThreshold = false, byDate = false;
    if (request.pool.strategy != Strategy::sequential) return ssOk;
    if (const SsRc rc = findReclaimTypes(txn, request.pool.classId, byThreshold, byDate)) return rc;
    if (isKept ? byThreshold : byDate) return ssOtherReclamation;
    if (!isKept) return ssOk;

    ClassDefinition devClass;
    devClass.name = request.className;
    if (const SsRc rc = ssFindClass(txn, devClass)) return rc;
    // The fault is set ahead of each check, so an error return names the keyword concerned.
    request.fault = PoolKeyword::reclamationType;
    if (!admIsArchRetProt() || ssDeviceTypeOf(devClass) != DeviceType::file) return ssBadForClass;
    request.fault = PoolKeyword::directory;
    // A class without directories is refused, whereas unprotected ones are passed back in the
    // request.
    if (!devClass.directories.empty()) return checkDirectories(devClass, request.unprotected);
    outMsgf(DEVCLASS_NO_SNAPLOCK_DIRS_SPECIFIED, devClass.name);
    return ssBadForClass;
}
