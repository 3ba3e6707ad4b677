// Which of the expiring objects have expired. What all entries of a group have in common is looked up once; policy can
// change at any time, so nobody keeps that for long.
#pragma once

#include <string>
#include <unordered_set>
#include <vector>

#include "inventory/im.h"

enum class ImVerdict {
    expired,
    kept,
    groupKept, // and so is every entry behind it in its group
};

// Whose objects are of one kind and class, in one filespace: they stand in the order in which they expire.
inline bool imIsSameGroup(const ExpiringObject& a, const ExpiringObject& b)
{
    return a.node == b.node && a.fs == b.fs && a.copy == b.copy && a.copyGroup == b.copyGroup &&
           a.managementClass == b.managementClass;
}

// Whether files still lie below archived directories. Many archives have the same tree, so one reading of it answers
// for all of them and for every directory in it, until files are archived there or change.
class ImArchivedTrees
{
public:
    // A tree is kept only if its reader has locked the filespace: others may still undo what he sees.
    [[nodiscard]] ImRc hasFiles(tmTxnDesc* txn, const ArchiveObject& directory, bool isLocked, bool& is);

private:
    struct Tree {
        std::uint32_t node = 0, fs = 0, changes = 0; // the last as it was read
        std::string path{}, tag{};
        std::unordered_set<std::string> archives{}; // by owner and description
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
    // For the group of this entry. Another class takes the place of one that is gone, which is told unless it is quiet.
    // A failure is told.
    [[nodiscard]] ImRc GetExpirationRetention(tmTxnDesc* txn, const ExpiringObject& entry, bool isQuiet);
    // For one who has locked the filespace, or who asks again when he has.
    [[nodiscard]] ImRc QualifiesForExpiration(tmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict);

    void forgetTrees() { trees = {}; } // whoever had the filespace locked has undone what he did

    bool skipsDirectories = false;
    bool isLocked = false; // the filespace, by whoever asks

private:
    [[nodiscard]] ImRc judgeBackup(tmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict) const;
    [[nodiscard]] ImRc judgeArchive(tmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict);
    [[nodiscard]] ImRc judgeSet(tmTxnDesc* txn, const ExpiringObject& entry, ImVerdict& verdict) const;
    [[nodiscard]] ImRc DetermineBackupRetention(tmTxnDesc* txn, std::uint64_t id, Date& limit) const;

    ImArchivedTrees trees{};
    const Date now;
    // What began before these has been kept long enough; none: nothing has.
    Date extra{}, only{}; // of backups: while the file has a newer version, and the last one of a file that is gone
    Date days{};          // of archives
    std::optional<Date> least{}; // the same for the day on which they were stored
};
