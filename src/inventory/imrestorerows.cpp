// The stored rows of restores.
#include "inventory/imrestorerows.h"

#include <set>

#include "inventory/im_private.h"
#include "inventory/imlongtext.h"
#include "inventory/imrestorelist.h"
#include "kernel/options.h"
#include "kernel/pattern.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "output/trace.h"

// ---- Locks ---------------------------------------------------------------------------------------------------------

static ImRc lock(TmTxnDesc* txn, LockType type, std::string_view key, LockMode mode)
{
    if (tmLock(HERE, txn, type, 0, key, mode) == lockGranted) return imOk;
    TRACE(IMLOCK, "Lock acquisition (%s) failed for restores.\n", std::string(key).c_str());
    return imLockConflict;
}

ImRc lockRestoreSession(TmTxnDesc* txn, LockMode mode) { return lock(txn, LockType::restores, {}, mode); }
ImRc lockObjects(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode)
{
    if (const ImRc rc = lockRestoreSession(txn, LockMode::intentExclusive)) return rc;
    return lock(txn, LockType::restoredFilespace, std::to_string(node) + "." + std::to_string(fs), mode);
}

// ---- Long texts ----------------------------------------------------------------------------------------------------

static ImTextOwner ownerOf(const RestoreSession& row, ImLongText kind) { return {row.node, row.fs, kind}; }

// Stores a long text and replaces it with a reference.
static ImRc storeName(TmTxnDesc* txn, const ImTextOwner& owner, std::size_t longest, std::string& name)
{
    if (name.size() <= longest && !imLooksLikeLongObject(name)) return imOk;
    std::string reference;
    ImRc rc = imFindMatchingLongObject(txn, owner, name, reference);
    if (rc == imNotFound) rc = imInsertLongObject(txn, owner, name, reference);
    if (!rc) name = std::move(reference);
    return rc;
}

static ImRc storeNames(TmTxnDesc* txn, RestoreSession& row)
{
    const ImRc rc = storeName(txn, ownerOf(row, ImLongText::restoreHigh), imLongestHighName, row.high);
    return rc ? rc : storeName(txn, ownerOf(row, ImLongText::restoreLow), imLongestLowName, row.low);
}

ImRc imFetchRestoreTexts(TmTxnDesc* txn, RestoreSession& row)
{
    RestoreSession stored = row;
    ImRc rc = imFindLongObject(txn, ownerOf(row, ImLongText::restoreHigh), row.high);
    if (!rc) rc = imFindLongObject(txn, ownerOf(row, ImLongText::restoreLow), row.low);
    if (!rc) rc = imFindLongObject(txn, ownerOf(row, ImLongText::restoreOptions), row.options);
    if (rc != imNotFound) return rc;
    const TbRc missing = restoreSessions.fetch(txn, stored);
    if (missing == tbNotFound || (!missing && stored.stamp != row.stamp)) return imNotFound;
    outDiagf(HERE, "The texts of restore %s are missing.", dateTimeStr(row.stamp).c_str());
    return imInternal;
}

static ImRc removeName(TmTxnDesc* txn, const RestoreSession& removed, ImLongText kind,
                       std::string RestoreSession::*name)
{
    if (!imIsLongObject(removed.*name)) return imOk;
    TbRc rc;
    for (const RestoreSession& row : restoreSessions.scan(txn, rc, removed.node, removed.fs))
        if (row.*name == removed.*name) return imOk;
    if (rc) return imTableRc(HERE, rc);
    return deleteLongObject(txn, ownerOf(removed, kind), removed.*name);
}

// ---- One row -------------------------------------------------------------------------------------------------------

ImRc delRestoreObjects(TmTxnDesc* txn, const RestoreSession& row)
{
    RestoreSession stored = row;
    const TbRc rc = restoreSessions.fetch(txn, stored);
    if (rc == tbNotFound || (!rc && stored.stamp != row.stamp)) return imOk;
    if (rc) return imTableRc(HERE, rc);
    ImRc failed = imTableRc(HERE, restoreSessions.remove(txn, stored));
    if (!failed && imIsLongObject(stored.options))
        failed = deleteLongObject(txn, ownerOf(stored, ImLongText::restoreOptions), stored.options);
    if (!failed) failed = removeName(txn, stored, ImLongText::restoreHigh, &RestoreSession::high);
    return failed ? failed : removeName(txn, stored, ImLongText::restoreLow, &RestoreSession::low);
}

static ImRc freeNumber(TmTxnDesc* txn, std::int32_t& number)
{
    TbRc rc;
    number = 0;
    for (const RestoreSession& row : restoreSessions.scan(txn, rc)) number = std::min(number, row.number);
    number--;
    return imTableRc(HERE, rc);
}

ImRc imLeaveRestore(TmTxnDesc* txn, RestoreSession row)
{
    if (const ImRc rc = freeNumber(txn, row.number)) return rc;
    row.fromActive = row.sinkCount = 0;
    const TbRc rc = restoreSessions.update(txn, row, &RestoreSession::number, &RestoreSession::fromActive,
                                           &RestoreSession::sinkCount);
    return imTableRc(HERE, rc, imOk);
}

// Chooses the stamp by which clients know a restore: the present second or, if it is taken, the last free second before
// it. It is never in the future, since the restore also searches the versions that were deactivated after its stamp.
// No stamp is given twice within a day: clients continue restores by them, and lists are deleted by them. The caller
// must have locked all restores.
ImRc imFindFreeStamp(TmTxnDesc* txn, Date& stamp)
{
    static constexpr int daySeconds = 24 * 60 * 60;
    static std::set<Date> taken;
    TbRc rc;
    taken.insert(stamp); // the client's, whose restore is gone: callers tell new restores by their new stamps
    for (const RestoreSession& row : restoreSessions.scan(txn, rc)) taken.insert(row.stamp);
    if (rc) return imTableRc(HERE, rc);
    RestoreObject left;
    for (stamp = localDate(); taken.count(stamp) || !(rc = restoreObjects.first(txn, left, stamp));)
        stamp = addSeconds(stamp, -1);
    taken.insert(stamp);
    taken.erase(taken.begin(), taken.lower_bound(addSeconds(stamp, -daySeconds)));
    return imTableRc(HERE, rc, imOk);
}

static ImRc insertRestore(TmTxnDesc* txn, RestoreSession& row)
{
    if (const ImRc rc = imFindFreeStamp(txn, row.stamp)) return rc;
    std::string reference;
    if (const ImRc rc = imInsertLongObject(txn, ownerOf(row, ImLongText::restoreOptions), row.options, reference))
        return rc;
    row.options = std::move(reference);
    return imTableRc(HERE, restoreSessions.insert(txn, row));
}

ImRc imEnterRestore(TmTxnDesc* txn, RestoreSession& row)
{
    row.fromActive = row.sinkCount = 1;
    const RestoreSession wanted = row;
    if (const ImRc rc = storeNames(txn, row)) return rc;
    RestoreSession stored = row;
    const TbRc rc = restoreSessions.fetch(txn, stored);
    if (rc == tbNotFound) return insertRestore(txn, row);
    if (rc) return imTableRc(HERE, rc);
    if (stored.number > 0) {
        row = stored;
        return imExists;
    }
    if (stored.stamp != row.stamp) {
        if (const ImRc failed = delRestoreObjects(txn, stored)) return failed;
        row = wanted;
        if (const ImRc failed = storeNames(txn, row)) return failed; // long texts that both rows used were deleted
        return insertRestore(txn, row);
    }
    stored.number = row.number;
    stored.fromActive = stored.sinkCount = 1;
    row = stored;
    return imTableRc(HERE, restoreSessions.update(txn, row, &RestoreSession::number, &RestoreSession::fromActive,
                                                  &RestoreSession::sinkCount));
}

// ---- All restores --------------------------------------------------------------------------------------------------

ImRc imResetRestoreSessions(TmTxnDesc* txn)
{
    TbRc rc;
    std::vector<RestoreSession> running;
    for (const RestoreSession& row : restoreSessions.scan(txn, rc))
        if (imIsRestoreRunning(row)) running.push_back(row);
    if (rc) return imTableRc(HERE, rc);
    for (const RestoreSession& row : running)
        if (const ImRc failed = imLeaveRestore(txn, row)) return failed;
    return imOk;
}

// Whether a restore does not run and is too old to continue.
static bool isExpired(const RestoreSession& row)
{
    return !imRunsRestore(row.stamp) && secondsBetween(localDate(), row.stamp) / 60 >= options.restoreIntervalMinutes;
}

static ImRc forgetExpired()
{
    TmTxn txn(HERE);
    if (const ImRc rc = lockRestoreSession(txn, LockMode::exclusive)) return rc;
    TbRc rc;
    std::vector<RestoreSession> expired;
    for (const RestoreSession& row : restoreSessions.scan(txn, rc))
        if (isExpired(row)) expired.push_back(row);
    if (rc) return imTableRc(HERE, rc);
    for (const RestoreSession& row : expired)
        if (const ImRc failed = delRestoreObjects(txn, row)) return failed;
    return imCommit(HERE, txn);
}

// Finds lists whose restores are gone. It reads the lists first, since a new restore stores its row before its list.
static ImRc findLeft(std::set<Date>& stamps)
{
    const TmTxn txn(HERE);
    TbRc rc;
    if (const ImRc failed = lockRestoreSession(txn, LockMode::shared)) return failed;
    for (std::size_t known = SIZE_MAX; known != stamps.size();) {
        known = stamps.size();
        const Date last = known ? *stamps.rbegin() : noDate;
        const TbColValue behind[] = {last};
        for (const RestoreObject& row : restoreObjects.scanBetween(txn, rc, {behind, {}, true})) {
            stamps.insert(row.stamp);
            break;
        }
        if (rc) return imTableRc(HERE, rc);
    }
    for (const RestoreSession& row : restoreSessions.scan(txn, rc)) stamps.erase(row.stamp);
    return imTableRc(HERE, rc);
}

void imPurgeExpiredRestores()
{
    std::set<Date> left;
    if (forgetExpired() != imOk || findLeft(left) != imOk) return;
    for (const Date& stamp : left)
        if (ImRestoreList(stamp).clear() != imOk) return;
}

// ---- Filespaces in use ---------------------------------------------------------------------------------------------

// imLockConflict: the restore still needs its filespace.
static ImRc checkRestore(TmTxnDesc* txn, const RestoreSession& row)
{
    if (isExpired(row)) return imOk;
    if (imRunsRestore(row.stamp) || row.restartPhase != static_cast<std::uint8_t>(Phase::finished))
        return imLockConflict;
    RestoreObject left;
    const TbRc rc = restoreObjects.first(txn, left, row.stamp);
    if (rc == tbNotFound) return imOk;
    return rc ? imTableRc(HERE, rc) : imLockConflict;
}

// Called for every backup. It must not lock restores, as the caller locks filespaces afterwards.
ImRc imCheckRestores(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, const StoredNames* names)
{
    RestoreSession any;
    TbRc rc = restoreSessions.first(txn, any, node, fs);
    if (rc) return imTableRc(HERE, rc, imOk);
    for (const RestoreSession& row : restoreSessions.scan(txn, rc, node, fs)) {
        if (names && row.sessionNode != node) continue;
        const ImRc busy = checkRestore(txn, row);
        if (!busy) continue;
        if (busy != imLockConflict || !names) return busy;
        RestoreSession full = row;
        full.options.clear();
        const ImRc failed = imFetchRestoreTexts(txn, full);
        if (failed == imNotFound) continue;
        if (failed) return failed;
        if (matchPattern(names->high, full.high) && matchPattern(names->low, full.low)) return imLockConflict;
    }
    return imTableRc(HERE, rc);
}
