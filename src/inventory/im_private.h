// What the files of the inventory share.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "db/steps.h"
#include "inventory/im.h"
#include "inventory/imids.h"
#include "inventory/imlock.h"
#include "kernel/latch.h"
#include "platform/mutex.h"
#include "policy/pmtables.h"

struct FsKey {
    std::uint32_t node = 0, fs = 0;
    friend auto operator<=>(const FsKey&, const FsKey&) = default;
};

// ---- Answers -------------------------------------------------------------------------------------------------------

// Turns the result of a table operation into an ImRc. All failures but a lack of memory are reported.
[[nodiscard]] ImRc imTableRc(SourceLine place, TbRc rc);
// The same for work on a row that may be missing: this is `missing`.
[[nodiscard]] inline ImRc imTableRc(SourceLine place, TbRc rc, ImRc missing)
{
    return rc == tbNotFound ? missing : imTableRc(place, rc);
}
// Commit, and report a failure: imAborted or imInternal.
[[nodiscard]] ImRc imCommit(SourceLine place, TmTxn& txn);
[[nodiscard]] ImRc imCommit(SourceLine place, TmSteps& steps);
// Counts changes, and commits when there are enough for one transaction.
[[nodiscard]] ImRc imStep(SourceLine place, TmSteps& steps, std::uint32_t changes = 1);

// Deletes all rows whose key begins with these columns, in transactions of its own.
template <typename Row, typename... Key> [[nodiscard]] ImRc imRemoveAll(const Table<Row>& table, const Key&... key)
{
    const TmTxn reads(HERE);
    TmSteps steps(HERE);
    TbRc rc;
    for (const Row& row : table.scan(reads, rc, key...)) {
        if (const ImRc failed = imTableRc(HERE, table.remove(steps.txn(), row), imOk)) return failed;
        if (const ImRc aborted = imStep(HERE, steps)) return aborted;
    }
    return rc ? imTableRc(HERE, rc) : imCommit(HERE, steps);
}

// ---- The state of the process --------------------------------------------------------------------------------------

struct ImVars {
    explicit ImVars(bool isUtility) : isUtility(isUtility) {}
    const bool isUtility; // the process works on the database without clients

    // The latch lets one thread at a time assign ids, since the mutex is released while highId is raised in the table.
    PkMutex mutex{"&IMV->mutex", LockRank::inventory};
    Latch idLatch;

    // Ids are assigned from memory up to highId, which is stored in the table.
    std::uint64_t lastId GUARDED_BY(mutex) = 0, highId GUARDED_BY(mutex) = 0;
    bool retentionIsVerified GUARDED_BY(mutex) = false;
    ObjectRange range GUARDED_BY(mutex);
    // Filespaces that are hidden, and those that are closed for changes, once per deletion.
    std::multiset<FsKey> hiddenFs GUARDED_BY(mutex), closedFs GUARDED_BY(mutex);

    bool expirationRuns GUARDED_BY(mutex) = false;         // also during CLEANUP EXPTABLE
    std::uint32_t expirationProcess GUARDED_BY(mutex) = 0; // 0: no process can be cancelled
    bool expirationThreadLives GUARDED_BY(mutex) = false;  // the thread of the periodic expiration
    bool isHalting GUARDED_BY(mutex) = false;
    PkCondition expirationChanges; // awaited by the periodic expiration and the halt

    // Cache of filespaces known to be defined.
    std::array<std::atomic<std::uint64_t>, 4096> definedFs{};

    // Counts changes in a filespace that invalidate cached trees of archives.
    std::atomic<std::uint32_t>& archiveChangesIn(std::uint32_t node, std::uint32_t fs)
    {
        return archiveChanges[(node * std::size_t{31} + fs) % archiveChanges.size()];
    }
    std::array<std::atomic<std::uint32_t>, 4096> archiveChanges{};
};
extern std::unique_ptr<ImVars> IMV; // null before the start and after the halt

// ---- Expiration and groups -----------------------------------------------------------------------------------------

// Claims the right to expire objects, which has one holder at a time. False: another holder has it.
[[nodiscard]] bool imClaimExpiration();
void imReleaseExpiration();
// Takes the locks needed to delete the entry's object. imNoFs: the filespace is being deleted.
[[nodiscard]] ImRc lockForExpiration(TmTxnDesc* txn, const ExpiringObject& entry, bool waits = true);

bool imHasExpiringEntry(const BackupObject& row);
ExpiringObject imExpiringEntry(const BackupObject& row);
// Has the next expiration delete a backup, whatever its retention. `givesBack`: see imReactivatePrevious.
[[nodiscard]] ImRc markObjectExpired(TmTxnDesc* txn, std::uint64_t id, bool givesBack = false);
// Changes a backup's roles in groups, and adds or deletes its entry for expiration.
[[nodiscard]] ImRc imSetGroupMap(TmTxnDesc* txn, BackupObject& row, std::uint32_t map);
// End a membership in a group. Only imLeaveGroup updates the backups' roles.
[[nodiscard]] ImRc imRemoveRelationship(TmTxnDesc* txn, const GroupLeader& row);
[[nodiscard]] ImRc imLeaveGroup(TmTxnDesc* txn, const GroupLeader& row);

// ---- Transactions --------------------------------------------------------------------------------------------------

struct ImAuthInfo { // an access rule for display
    std::string node, fs, high, low, accessNode, accessOwner;
    ImCopy copy = ImCopy::backup;
};

class ImTxn final : public TmParticipant
{
public:
    explicit ImTxn(TmTxnDesc* txn) : txn(txn) {}
    TmVote prepare(TmTxnDesc*) override;
    void end(TmTxnDesc*, bool aborts) override;

    TmTxnDesc* const txn;

    // The locks of the last update; see imPrepareUpdate.
    FsKey locked{};
    LockMode nodeMode = LockMode::none, fsMode = LockMode::none;
    std::uint32_t archiveNode = 0; // the node for which areSorted is valid
    bool areSorted = false;

    // What prepare() writes before the commit:
    bool recordsDeletions = true; // deletions change their filespaces' deletion date
    std::set<FsKey> deletedFrom{}, longNamesIn{}, clientKeysIn{};
    std::function<bool(ImTxn&)> restoreStep{}; // saves a restore's progress; false: must not commit

    std::vector<ImAuthInfo> definedRules{}, deletedRules{}; // reported after the commit

    bool addsFs = false; // the transaction adds filespaces: what it sees of them must not be cached
};
// The inventory's part of a transaction. Null: the inventory cannot take part, and an error was reported.
ImTxn* imParticipate(TmTxnDesc* txn);
ImTxn* imParticipateNoDeleteDate(TmTxnDesc* txn); // deletions do not change the filespace's deletion date

// Sets areSorted: whether the node's archives are sorted by descriptions.
[[nodiscard]] ImRc imReadArchivesSorted(ImTxn& part, std::uint32_t node);

// Takes the locks for changing an object and checks that the filespace is defined. Node and filespace may be 0 if `id`
// is given.
[[nodiscard]] ImRc imPrepareUpdate(TmTxnDesc* txn, ImTxn*& part, ImCopy kind, std::uint32_t node, std::uint32_t fs,
                                   std::uint64_t id, LockMode access);

// Locks the filespace, or the whole node if the object's kind needs that.
[[nodiscard]] ImRc imLockToDelete(TmTxnDesc* txn, ImCopy copy, std::uint32_t node, std::uint32_t fs, bool waits = true);

// Locks and reads an archive of this node and owner; 0 and an empty owner match any. imIsSet: it is an object set.
[[nodiscard]] ImRc imLockArchive(TmTxnDesc* txn, std::uint64_t id, std::uint32_t node, std::string_view owner,
                                 ArchiveObject& archive);

// Finds a filespace's id by name, even during the filespace's deletion.
[[nodiscard]] ImRc imFindFsName(TmTxnDesc* txn, std::uint32_t node, const std::string& name, std::uint32_t& id);

// Deletes the row of an access rule with its long pattern.
[[nodiscard]] ImRc imRemoveAuthRule(TmTxnDesc* txn, const AccessRule& row);

// Deletes objects of a filespace in several transactions, and counts them. imRetained: some objects had to be kept.
[[nodiscard]] ImRc imDeleteFsObjects(const struct ImFsDeletion& deletion, std::uint32_t fs, class ProcStatus& status);

// ---- Versions of backups -------------------------------------------------------------------------------------------

// A file has at most one active version. Each inactive version has an entry for expiration unless its group keeps it.
// Surplus inactive versions get the deactivation date noDate, and no longer count. The next expiration deletes them.
// Exports read without locks, and must miss no file: the active version's row goes last when another one replaces it.

inline bool imIsOlder(const BackupObject& a, const BackupObject& b) // by date, since imports assign new ids
{
    return std::tie(a.inserted, a.id) < std::tie(b.inserted, b.id);
}

// Adds a name's versions in these states to `versions`, including those marked for expiration. Copy group 0: any.
[[nodiscard]] ImRc imReadVersions(TmTxnDesc* txn, const BackupObject& name, std::initializer_list<ImState> states,
                                  std::vector<BackupObject>& versions);

ImObject imPartnerOf(ImObject type); // the other of imageBase and imageDelta, which share names; else `any`

// The variable part of an object's information. imInternal: the information is damaged.
[[nodiscard]] ImRc imTakeDependentAttribs(const std::string& info, std::string& attributes);

// An inactive version's rank among the inactive versions of its file.
enum class ImRank { older, lastOfSeveral, only };
[[nodiscard]] ImRc imRankOf(TmTxnDesc* txn, const BackupObject& version, ImRank& rank);

// Notes in a file's entries for expiration that the file has no active version any more.
[[nodiscard]] ImRc imClearHasActive(TmTxnDesc* txn, const BackupObject& active, bool isForced);

// The following routines change a version and its entry for expiration, and update `row`.
[[nodiscard]] ImRc imDeactivate(TmTxnDesc* txn, BackupObject& row, Date date, bool hasActive);
[[nodiscard]] ImRc resetDeactivationDate(TmTxnDesc* txn, BackupObject& row, Date date);
[[nodiscard]] ImRc rebindVersion(TmTxnDesc* txn, BackupObject& row, std::uint32_t managementClass);

[[nodiscard]] ImRc renameBackupVersion(TmTxnDesc* txn, BackupObject row, StoredNames names);

// Makes a version's row, moving texts out of `backup`. imInsertVersion inserts it and the rows that belong to it.
BackupObject imNewVersion(struct ImBackupInsert& backup, Date date);
[[nodiscard]] ImRc imInsertVersion(TmTxnDesc* txn, BackupObject& row, ImBackupInsert& backup);

// The copy group for backups of this class.
const CopyGroup* imBackupGroup(const struct ImRequester& requester, std::uint32_t managementClass);
ImVersionLimit imVersionLimit(const CopyGroup& group, bool hasActive);
// Marks the oldest inactive versions above the limit for expiration, unless a restore to a point in time may need them:
// then the file's next backup does. `rebindTo`: all inactive ones' new class, or 0.
[[nodiscard]] ImRc processInactiveVersions(TmTxnDesc* txn, const BackupObject& name, ImVersionLimit limit,
                                           std::uint32_t rebindTo = 0);

// ---- Names and keys ------------------------------------------------------------------------------------------------

// Encrypts a client's key with a key that is made from the node's id.
[[nodiscard]] int imWrapEncryptionKey(std::uint32_t node, std::string_view key, std::string& wrapped);
[[nodiscard]] int imUnwrapEncryptionKey(std::uint32_t node, std::string_view wrapped, std::string& key);
