// The rules of expiration. Anything that cannot be determined is a failure, and the object is kept.
#include "inventory/imqualify.h"

#include "accounts/node.h"
#include "inventory/im_private.h"
#include "inventory/imimport.h"
#include "inventory/imresolve.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "policy/policy.h"

// ---- Common to a group ---------------------------------------------------------------------------------------------

// The retention of the entry's management class.
template <typename Days, typename... I>
static Days findDays(TmTxnDesc* txn, const ExpiringObject& entry, const Policy& policy,
                     std::optional<Days> (Policy::*daysOf)(std::uint32_t) const, bool isQuiet,
                     Message<Text, Text, Text, Text> byDefault, Message<Text, Text> byGrace)
{
    if (const auto days = (policy.*daysOf)(entry.managementClass)) return *days;
    if (!isQuiet) {
        const ImPolicyNames names = imResolveMsgNames(txn, entry.node, entry.fs, entry.managementClass);
        outMsgf(byDefault, names.managementClass, names.domain, names.node, names.filespace);
    }
    if (const auto days = (policy.*daysOf)(pmDefaultClass)) return *days;
    if (!isQuiet) outMsgf(byGrace, "GRACE_PERIOD", policy.name);
    return *(policy.*daysOf)(pmGraceClass);
}

ImRc ImGroupRetention::getExpirationRetention(TmTxnDesc* txn, const ExpiringObject& entry, bool isQuiet)
{
    if (entry.copy == ImCopy::objectSet) return imOk; // each set has its own retention
    const PolicyPointer policy = pmOpenDomain(entry.node);
    if (!policy) {
        outMsgf(IMEXP_OPEN_DOMAIN_FAILURE, admNodeNameForId(entry.node));
        return imInternal;
    }
    const auto before = [this](std::uint16_t count, std::uint16_t forever) {
        return count == forever ? noDate : addDays(now, -int{count});
    };
    if (entry.copy == ImCopy::backup) {
        const BackupDays kept =
            findDays(txn, entry, *policy, &Policy::backupDays, isQuiet, IMEXP_DEFMC_BACKUP, IMEXP_GRACE_BACKUP);
        extra = before(kept.extra, pmNoLimit);
        only = before(kept.only, pmNoLimit);
        return imOk;
    }
    if (entry.copy == ImCopy::archive) {
        const ArchiveDays kept =
            findDays(txn, entry, *policy, &Policy::archiveDays, isQuiet, IMEXP_DEFMC_ARCHIVE, IMEXP_GRACE_ARCHIVE);
        days = before(kept.days, pmKeepForever);
        least.reset();
        if (kept.least) least = before(*kept.least, pmKeepForever);
        return imOk;
    }
    outMsgf(IMEXP_NO_COPYTYPE, static_cast<int>(entry.copy));
    return imInternal;
}

ImRc ImGroupRetention::qualifiesForExpiration(TmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict)
{
    switch (entry.copy) {
    case ImCopy::backup:
        return judgeBackup(txn, entry, verdict);
    case ImCopy::archive:
        return judgeArchive(txn, entry, verdict);
    default:
        return judgeSet(txn, entry, verdict);
    }
}

// ---- Backups -------------------------------------------------------------------------------------------------------

ImRc ImGroupRetention::determineBackupRetention(TmTxnDesc* txn, std::uint64_t id, Date& limit) const
{
    BackupObject row;
    if (const ImRc rc = imGetBackupRow(txn, id, row)) return rc;
    ImRank rank;
    if (const ImRc rc = imRankOf(txn, row, rank)) return rc;
    limit = rank == ImRank::only ? only : rank == ImRank::lastOfSeveral ? std::min(extra, only) : extra;
    return imOk;
}

// Whether the object is the base of differences.
static ImRc checkDependents(TmTxnDesc* txn, const ExpiringObject& entry, bool& has)
{
    TbRc rc;
    if (entry.copy == ImCopy::backup) {
        GroupMember delta;
        rc = groupMembers.first(txn, delta, entry.node, entry.fs, entry.id, ImGroup::delta);
    } else {
        MixedGroupMember delta;
        rc = mixedGroupMembers.first(txn, delta, entry.node, entry.fs, entry.id, ImGroup::delta);
    }
    has = rc == tbOk;
    return imTableRc(HERE, rc, imOk);
}

ImRc ImGroupRetention::judgeBackup(TmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict) const
{
    verdict = ImVerdict::groupKept;
    if (entry.since >= std::max(extra, only) && !entry.since.isNone()) return imOk;
    verdict = ImVerdict::kept;
    Date limit = extra;
    if (!entry.since.isNone() && extra != only && entry.hasActive != 1)
        if (const ImRc rc = determineBackupRetention(txn, entry.id, limit)) return rc;
    if (!entry.since.isNone() && entry.since >= limit) return imOk;

    StoredObject object;
    if (skipsDirectories)
        if (const ImRc rc = imGetObject(txn, entry.id, object)) return rc;
    bool isNeeded = object.type == ImObject::directory || imIsBeingFilled(entry.node, entry.fs);
    if (!isNeeded)
        if (const ImRc rc = checkDependents(txn, entry, isNeeded)) return rc;
    if (!isNeeded) verdict = ImVerdict::expired;
    return imOk;
}

// ---- Archives ------------------------------------------------------------------------------------------------------

// Adds owners and descriptions of archives in `high` or, unless `isWhole`, in paths that begin so. Stops at `wanted`.
ImRc ImArchivedTrees::read(TmTxnDesc* txn, const std::string& high, bool isWhole, const std::string& wanted, Tree& tree,
                           bool& has)
{
    const std::array key{TbColValue(tree.node), TbColValue(tree.fs), tbfield::get(ImObject::file), TbColValue(high)};
    const TbColumns low(key);
    TbRc rc;
    for (const ArchiveObject& file : archiveObjects.scanBetween(txn, rc, {low, isWhole ? low : low.first(3)})) {
        if (!file.high.starts_with(high)) break;
        if (imIsArchiveDateNone(file)) continue;
        const std::string archive = archiveOf(file);
        if ((has = archive == wanted)) break;
        if (!tree.archives.contains(archive)) tree.archives.insert(archive);
    }
    return imTableRc(HERE, rc);
}

static std::string below(const std::string& path, char delimiter)
{
    return path.ends_with(delimiter) ? path : path + delimiter;
}

// Finds the cached tree of this directory, or of a directory above it.
const ImArchivedTrees::Tree* ImArchivedTrees::find(const Tree& wanted) const
{
    const auto found = std::find_if(trees.begin(), trees.end(), [&wanted](const Tree& tree) {
        const bool isOfFs = tree.node == wanted.node && tree.fs == wanted.fs && tree.changes == wanted.changes;
        return isOfFs && tree.tag == wanted.tag &&
               (wanted.path == tree.path || wanted.path.starts_with(below(tree.path, tree.path[0])));
    });
    return found == trees.end() ? nullptr : &*found;
}

// A file with a long name may be below any directory, so it counts for all directories with its owner and description.
ImRc ImArchivedTrees::hasFiles(TmTxnDesc* txn, const ArchiveObject& directory, bool isLocked, bool& is)
{
    static constexpr std::size_t mostTrees = 100;
    Tree tree{directory.node, directory.fs, IMV->archiveChangesIn(directory.node, directory.fs)};
    tree.path = std::string(withoutUnicodeTag(directory.high)).append(withoutUnicodeTag(directory.low));
    tree.tag = hasUnicodeTag(directory.high) ? unicodeTag : "";
    const std::string wanted = archiveOf(directory);
    const Tree* const known = tree.path.empty() ? nullptr : find(tree);
    is = false;
    if (known && !known->archives.contains(wanted)) return imOk;

    const char delimiter = directory.high.empty() ? '/' : directory.high[0];
    ImRc rc = read(txn, imLongNameMark, false, wanted, tree, is);
    if (!rc && !is) rc = read(txn, tree.path + tree.tag, true, wanted, tree, is);
    if (!rc && !is) rc = read(txn, below(tree.path, delimiter), false, wanted, tree, is);
    if (rc || is || !isLocked || directory.high.empty()) return rc;
    std::erase_if(trees, [&tree](const Tree& old) {
        return old.node == tree.node && old.fs == tree.fs && old.changes != tree.changes;
    });
    if (trees.size() == mostTrees) trees.erase(trees.begin());
    trees.push_back(std::move(tree));
    return imOk;
}

ImRc ImGroupRetention::judgeArchive(TmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict)
{
    const bool isDeleted = entry.since.isNone();
    verdict = ImVerdict::groupKept;
    if (entry.since >= days && !isDeleted) return imOk;
    verdict = ImVerdict::kept;
    ArchiveObject row;
    if (const ImRc rc = imGetArchiveRow(txn, entry.id, row)) return rc;
    if (!row.retention.isNull() && row.retention.date() != entry.since) return imInternal; // not the archive's entry
    const bool isTooYoung = !isDeleted && least && row.inserted >= *least;
    if (row.hold.value_or(0) || isTooYoung) {
        TRACE(RETPROT, "Archive %s is over its days, but kept: hold %d, too young %d.", smFormatId(row.id).c_str(),
              row.hold.value_or(0), isTooYoung);
        return imOk;
    }
    bool isNeeded = row.type == ImObject::directory && skipsDirectories;
    if (!isNeeded && row.type == ImObject::directory && !isDeleted)
        if (const ImRc rc = trees.hasFiles(txn, row, isLocked, isNeeded)) return rc;
    if (!isNeeded)
        if (const ImRc rc = checkDependents(txn, entry, isNeeded)) return rc;
    if (!isNeeded) verdict = ImVerdict::expired;
    return imOk;
}

ImRc ImGroupRetention::judgeSet(TmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict) const
{
    verdict = ImVerdict::kept;
    ArchiveObject row;
    if (const ImRc rc = imGetArchiveRow(txn, entry.id, row)) return rc;
    const std::uint32_t kept = row.setDays.value_or(pmKeepForever);
    const bool isOver = kept != pmKeepForever && addDays(entry.since, static_cast<int>(kept)) < now;
    if (!isOver && !entry.since.isNone()) return imOk;
    bool isNeeded = false;
    if (const ImRc rc = checkDependents(txn, entry, isNeeded)) return rc;
    if (!isNeeded) verdict = ImVerdict::expired;
    return imOk;
}
