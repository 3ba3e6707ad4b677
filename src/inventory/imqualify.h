// Decides which objects have expired. The retention is determined once for a group of entries.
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

// Whether two entries are in one group. A group is sorted by `since`.
inline bool imIsSameGroup(const ExpiringObject& a, const ExpiringObject& b)
{
    return a.node == b.node && a.fs == b.fs && a.copy == b.copy && a.copyGroup == b.copyGroup &&
           a.managementClass == b.managementClass;
}

// Tells whether archived directories still have files. It caches the owners and descriptions of the files below a
// directory, until files are archived or changed in the filespace.
class ImArchivedTrees
{
public:
    // Trees are only cached with the filespace locked.
    [[nodiscard]] ImRc hasFiles(TmTxnDesc* txn, const ArchiveObject& directory, bool isLocked, bool& is);

private:
    struct Tree {
        std::uint32_t node = 0, fs = 0, changes = 0; // `changes`: archiveChangesIn() when it was read
        std::string path{}, tag{};
        std::unordered_set<std::string> archives{}; // owners and descriptions
    };
    static std::string archiveOf(const ArchiveObject& row) { return row.owner + '\0' + row.description; }
    [[nodiscard]] static ImRc read(TmTxnDesc* txn, const std::string& high, bool isWhole, const std::string& wanted,
                                   Tree& tree, bool& has);
    const Tree* find(const Tree& wanted) const;

    std::vector<Tree> trees{};
};

class ImGroupRetention
{
public:
    explicit ImGroupRetention(Date now) : now(now) {}
    // Determines the retention of the entry's group. If its management class no longer exists, another retention
    // applies, which is reported unless `isQuiet`.
    [[nodiscard]] ImRc getExpirationRetention(TmTxnDesc* txn, const ExpiringObject& entry, bool isQuiet);
    // Decides about an object. Without a lock on the filespace, callers must lock it and ask again before deleting.
    [[nodiscard]] ImRc qualifiesForExpiration(TmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict);

    void forgetTrees() { trees = {}; } // after an abort with the filespace locked

    bool skipsDirectories = false;
    bool isLocked = false; // the caller has locked the filespace

private:
    [[nodiscard]] ImRc judgeBackup(TmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict) const;
    [[nodiscard]] ImRc judgeArchive(TmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict);
    [[nodiscard]] ImRc judgeSet(TmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict) const;
    [[nodiscard]] ImRc determineBackupRetention(TmTxnDesc* txn, std::uint64_t id, Date& limit) const;

    ImArchivedTrees trees{};
    const Date now;
    // Objects with a date before these limits have expired; noDate: no object has.
    Date extra{}, only{};        // extra: of versions that have newer ones; only: of the last version of a deleted file
    Date days{};                 // of archives
    std::optional<Date> least{}; // archives made since then are kept unless deleted by clients
};
