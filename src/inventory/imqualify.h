// Decides which objects have expired. Values common to a group of entries are determined once per group, and only kept
// for a short time, since the policy may change.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "inventory/im.h"

enum class ImVerdict {
    expired,
    kept,
    groupKept, // also applies to all following entries of the group
};

// Entries of the same kind, class and filespace, which are sorted by the date of expiration.
inline bool imIsSameGroup(const ExpiringObject& a, const ExpiringObject& b)
{
    return a.node == b.node && a.fs == b.fs && a.copy == b.copy && a.copyGroup == b.copyGroup &&
           a.managementClass == b.managementClass;
}

// Whether archived directories still have files. Many archives have the same tree of directories, so it is read only
// once for all of them, and again only after files in it were archived or changed.
class ImArchivedTrees
{
public:
    // Trees are only cached with the filespace locked, since they might include uncommitted changes otherwise.
    [[nodiscard]] ImRc hasFiles(tmTxnDesc* txn, const ArchiveObject& directory, bool isLocked, bool& is);

private:
    struct Tree {
        std::uint32_t node = 0, fs = 0, changes = 0; // `changes`: the counter when the tree was read
        std::string path{}, tag{};
        std::unordered_set<std::string> archives{}; // owners and descriptions
    };
    static std::string archiveOf(const ArchiveObject& row) { return row.owner + '\0' + row.description; }
    [[nodiscard]] static ImRc read(tmTxnDesc* txn, const std::string& high, bool isWhole, const std::string& wanted,
                                   Tree& tree, bool& has);
    const Tree* find(const Tree& wanted) const;

    std::vector<Tree> trees{};
};

class ImGroupRetention
{
public:
    explicit ImGroupRetention(Date now) : now(now) {}
    // Determines the retention of the entry's group. If its management class no longer exists, another one is used,
    // which is reported unless `isQuiet`. Failures are reported.
    [[nodiscard]] ImRc GetExpirationRetention(tmTxnDesc* txn, const ExpiringObject& entry, bool isQuiet);
    // The caller has locked the filespace, or must repeat the call after locking it.
    [[nodiscard]] ImRc QualifiesForExpiration(tmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict);

    void forgetTrees() { trees = {}; } // after an abort with the filespace locked

    bool skipsDirectories = false;
    bool isLocked = false; // the caller has locked the filespace

private:
    [[nodiscard]] ImRc judgeBackup(tmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict) const;
    [[nodiscard]] ImRc judgeArchive(tmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict);
    [[nodiscard]] ImRc judgeSet(tmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict) const;
    [[nodiscard]] ImRc DetermineBackupRetention(tmTxnDesc* txn, std::uint64_t id, Date& limit) const;

    ImArchivedTrees trees{};
    const Date now;
    // Objects with a date before these limits have expired; noDate: no object has.
    Date extra{}, only{};        // of backups: with newer versions; the last one of a deleted file
    Date days{};                 // of archives
    std::optional<Date> least{}; // minimum, by the date of archiving
};
