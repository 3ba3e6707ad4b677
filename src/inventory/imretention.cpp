// Retention and hold of archives.
#include "inventory/imretention.h"

#include "accounts/node.h"
#include "accounts/serverdate.h"
#include "accounts/settings.h"
#include "inventory/im_private.h"
#include "inventory/imresolve.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "policy/policy.h"

// ---- Checks --------------------------------------------------------------------------------------------------------

static bool hasPassed(const Date& since, std::uint16_t days)
{
    // An absent date counts as passed even with pmKeepForever, because it is tested first.
    // Otherwise pmKeepForever never passes, and for 30 days admHasCome is asked about the date 30
    // days after `since`.
    return since.isNone() || (days != pmKeepForever && admHasCome(addDays(since, days)));
}

// Two periods must both have passed: the minimum, counted from insertion, and the ordinary days,
// counted from `since` in expiringObjects. With a minimum of 90 and 30 ordinary days, an archive
// inserted 100 days ago whose retention began 10 days ago is still retained.
static ImRc checkDays(TmTxnDesc* txn, const ArchiveObject& archive)
{
    const PolicyPointer policy = pmOpenDomain(archive.node);
    if (!policy) {
        outDiagf(HERE, "The policy domain of node %u cannot be opened.", archive.node);
        return imInternal;
    }
    const std::optional<ArchiveDays> kept = policy->archiveDays(archive.managementClass);
    if (!kept) return imNoRetention;
    if (kept->least && !hasPassed(archive.inserted, *kept->least)) return imRetained;
    ExpiringObject begin;
    // Without that row the retention has not begun, so there is no date to count from and the
    // archive stays. Passing imNotFound on would look as if the archive itself were absent.
    if (const ImRc rc = imGetArchExpObjRow(txn, archive, begin)) return rc == imNotFound ? imRetained : rc;
    return hasPassed(begin.since, kept->days) ? imOk : imRetained;
}

// A hold decides first, whatever the age. The policy's days count only while admIsArchRetProt() is
// true; without it, an archive that is not on hold yields imOk.
ImRc checkArchiveRetention(TmTxnDesc* txn, const StoredObject& object)
{
    ArchiveObject archive{object.node, object.fs, object.type, object.high, object.low, object.copyGroup, object.id};
    if (const ImRc rc = imTableRc(HERE, archiveObjects.fetch(txn, archive), imNotFound)) return rc;
    ImRc rc = archive.hold.value_or(0) ? imRetained : imOk;
    if (!rc && admIsArchRetProt()) rc = checkDays(txn, archive);
    if (rc) TRACE(RETPROT, "Archive %s is kept: %d.", smFormatId(object.id).c_str(), rc);
    return rc;
}

ImRc imCheckRetention(TmTxnDesc* txn, std::uint64_t id)
{
    StoredObject object;
    if (const ImRc rc = imGetObject(txn, id, object)) return rc;
    if (object.copy != ImCopy::archive) return imOk;
    const ImRc rc = checkArchiveRetention(txn, object);
    if (rc && rc != imRetained)
        outDiagf(HERE, "CheckArchiveRetention failed, objId=%s, rc=%d", smFormatId(id).c_str(), rc);
    // imGetObject has found the id by now, so an archive row that is missing here means that the
    // tables disagree.
    return rc == imNotFound ? imInternal : rc;
}

ImRc imHasArchives(TmTxnDesc* txn, std::uint32_t node, bool& has)
{
    has = false;
    if (imLockOnlyInventory(txn, LockMode::intentShared) != imOk || imLockOnlyNode(txn, node, LockMode::shared) != imOk)
        return imLockConflict;
    ArchiveObject first; // an object set only if the node has no archives
    const TbRc rc = archiveObjects.first(txn, first, node);
    has = rc == tbOk && first.fs != imObjectSetFs;
    return imTableRc(HERE, rc, imOk);
}

// ---- Changes -------------------------------------------------------------------------------------------------------

bool imIsRetInitRepairNeeded()
{
    const Locked lock(IMV->mutex);
    return !IMV->retentionIsVerified;
}

// The beginning is stored twice, in expiringObjects and in the archive's own `retention`. If the
// row in expiringObjects exists already, its date wins over the `since` passed in and is copied to
// an archive that lacks one. Object sets are passed over with imOk.
ImRc imInitArchiveRetention(TmTxnDesc* txn, std::uint64_t id, const ImOwner& owner, const Date& since)
{
    ArchiveObject archive;
    const ImRc missing = imLockArchive(txn, id, owner.node, owner.name, archive);
    if (missing) return missing == imIsSet ? imOk : missing;
    ExpiringObject begin;
    ImRc rc = imGetArchExpObjRow(txn, archive, begin);
    if (rc == imNotFound) {
        begin = {archive.node, archive.fs, ImCopy::archive, archive.copyGroup, archive.managementClass,
                 since,        archive.id};
        rc = imTableRc(HERE, expiringObjects.insert(txn, begin));
    }
    if (rc || !archive.retention.isNull()) return rc;
    archive.retention = begin.since;
    return imTableRc(HERE, archiveObjects.update(txn, archive, &ArchiveObject::retention));
}

// Compares before it writes, so a repeated request changes no row: a second hold gives
// imHeldAlready, a second release imOk. A null hold counts as released.
ImRc imSetArchiveHold(TmTxnDesc* txn, std::uint64_t id, bool isHeld, const ImOwner& owner)
{
    ArchiveObject archive;
    if (const ImRc rc = imLockArchive(txn, id, owner.node, owner.name, archive)) return rc;
    const bool before = archive.hold.value_or(0) != 0;
    if (before == isHeld) return isHeld ? imHeldAlready : imOk;
    archive.hold = isHeld;
    return imTableRc(HERE, archiveObjects.update(txn, archive, &ArchiveObject::hold));
}

// ---- Remaining time ------------------------------------------------------------------------------------------------

static ImRc remainingDays(TmTxnDesc* txn, const ArchiveObject& archive, int& days)
{
    const PolicyPointer policy = pmOpenDomain(archive.node);
    if (!policy) {
        const std::string node = admNodeNameForId(archive.node);
        if (node.empty())
            outMsgf(IMEXP_NO_NODENAME, archive.node);
        else
            outMsgf(IMEXP_OPEN_DOMAIN_FAILURE, node);
        return imInternal;
    }
    const std::optional<ArchiveDays> kept = policy->archiveDays(archive.managementClass);
    if (!kept) {
        const ImPolicyNames names = imResolveMsgNames(txn, archive.node, archive.fs, archive.managementClass);
        outMsgf(IMEXP_INVALID_ARCHIVE_CGID, names.managementClass, names.domain, names.node, names.filespace,
                archive.copyGroup);
        return imNoRetention;
    }
    const Date today = localDate();
    // An archive dated in the future or not dated at all counts as new, so the age cannot become
    // negative. Both periods are counted from insertion here: with 30 days, a minimum of 90 and an
    // age of 40, 50 days remain; at an age of 100 the result is -10.
    const int age = archive.inserted.isNone() || today < archive.inserted ? 0 : daysBetween(today, archive.inserted);
    days = std::max(kept->days, kept->least.value_or(0)) - age;
    return imOk;
}

ImRc imGetRemainingArchiveRetention(TmTxnDesc* txn, std::span<const std::uint64_t> ids, std::uint16_t& days)
{
    int longest = 0;
    for (const std::uint64_t id : ids) {
        ArchiveObject archive;
        int remaining = 0;
        ImRc rc = imGetArchiveRow(txn, id, archive);
        if (!rc) rc = remainingDays(txn, archive, remaining);
        // An archive that is gone or has no copy group does not affect the others; other errors
        // end the call and leave `days` unchanged.
        if (rc == imNotFound || rc == imNoRetention) continue;
        if (rc) return rc;
        longest = std::max(longest, remaining);
    }
    // `longest` began at 0, so negative remainders cannot reach the cast, and an empty list gives
    // 0 days.
    days = static_cast<std::uint16_t>(longest);
    return imOk;
}
