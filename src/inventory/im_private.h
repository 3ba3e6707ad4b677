// What the files of the inventory share: the state of the process, and what the inventory keeps for a transaction.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <vector>

#include "db/steps.h"
#include "inventory/im.h"
#include "inventory/imids.h"
#include "inventory/imlock.h"
#include "kernel/latch.h"
#include "messages/output.h"
#include "platform/mutex.h"
#include "policy/pmtables.h"

struct FsKey {
    std::uint32_t node = 0, fs = 0;
    friend auto operator<=>(const FsKey&, const FsKey&) = default;
};

// ---- Answers -------------------------------------------------------------------------------------------------------

// What a failed table operation means: imNoDbSpace, imNoLogSpace, and imInternal after the message, which names the
// place and the table.
//
//     return imTableRc(HERE, filespaces.insert(txn, fs), DIAG_TB_INSERT, filespaces);
[[nodiscard]] ImRc imTableRc(SourceLine place, int tbRc, Message<Here, Int, Text> message, const TableBase& table);
// Commits; says so when it fails. imAborted, imInternal.
[[nodiscard]] ImRc imCommit(SourceLine place, tmTxn& txn);
[[nodiscard]] ImRc imCommit(SourceLine place, tmSteps& steps);
// After so many more changes: commits when they are enough for one transaction.
[[nodiscard]] ImRc imStep(SourceLine place, tmSteps& steps, std::uint32_t changes = 1);

// Deletes all rows that begin with these key columns, however many they are, in transactions of its own.
template <typename Row, typename... Key> [[nodiscard]] ImRc imRemoveAll(const Table<Row>& table, const Key&... key)
{
    const tmTxn reads(HERE);
    tmSteps steps(HERE);
    int rc;
    if (!reads) return imNoMemory;
    for (const Row& row : table.scan(reads, rc, key...)) {
        if (!steps.txn()) return imNoMemory;
        const int failed = table.remove(steps.txn(), row);
        if (failed && failed != tbNotFound) return imTableRc(HERE, failed, DIAG_TB_DELETE, table);
        if (const ImRc ended = imStep(HERE, steps)) return ended;
    }
    return rc ? imTableRc(HERE, rc, DIAG_TB_FETCH, table) : imCommit(HERE, steps);
}

// ---- The state of the process --------------------------------------------------------------------------------------

struct ImVars {
    explicit ImVars(bool isUtility) : isUtility(isUtility) {}
    const bool isUtility; // the process repairs or moves the database, and serves nobody

    // Who changes object ids holds the latch, and the mutex only to take it and to write the result. The mutex is never
    // held across table work.
    pkMutex mutex{"&IMV->mutex", LockRank::inventory};
    XLatch idLatch;

    // Ids are given out from memory, up to the mark that stands in the table.
    std::uint64_t lastId GUARDED_BY(mutex) = 0, highId GUARDED_BY(mutex) = 0;
    bool retentionIsVerified GUARDED_BY(mutex) = false;
    ObjectRange range GUARDED_BY(mutex);              // see imGetObjectRange
    std::multiset<FsKey> deletedFs GUARDED_BY(mutex); // once for each deletion that works on it

    bool expirationRuns GUARDED_BY(mutex) = false;         // whoever asked for it
    std::uint32_t expirationProcess GUARDED_BY(mutex) = 0; // that does it; 0: it is starting, or not to be cancelled
    bool expirationThreadLives GUARDED_BY(mutex) = false;  // the one that runs it every so many hours
    bool isHalting GUARDED_BY(mutex) = false;
    pkCondition expirationChanges; // all of these, and its interval

    // Filespaces that are known to be defined: each in the place that its key gives, until another one comes there.
    std::array<std::atomic<std::uint64_t>, 4096> definedFs{};

    // Counts how often files came into archives of a filespace, or went from one archive to another. Others may share
    // the place.
    std::atomic<std::uint32_t>& archiveChangesIn(std::uint32_t node, std::uint32_t fs)
    {
        return archiveChanges[(node * std::size_t{31} + fs) % archiveChanges.size()];
    }
    std::array<std::atomic<std::uint32_t>, 4096> archiveChanges{};
};
extern std::unique_ptr<ImVars> IMV; // from the start step to its halt

// ---- Expiration and groups -----------------------------------------------------------------------------------------

// Only one at a time works on all that can expire. False: somebody does it already.
[[nodiscard]] bool imClaimExpiration();
void imReleaseExpiration();
struct ImExpirationClaim { // for the scope of the work of one who has claimed it
    ImExpirationClaim() = default;
    ~ImExpirationClaim() { imReleaseExpiration(); }
    ImExpirationClaim(const ImExpirationClaim&) = delete;
    ImExpirationClaim& operator=(const ImExpirationClaim&) = delete;
};
// What the deletion of the entry's object needs. imNoFs: the filespace is being deleted.
[[nodiscard]] ImRc LockForExpiration(tmTxnDesc* txn, const ExpiringObject& entry, bool waits = true);

// An inactive backup has a row among the expiring objects, unless a peer or attribute group keeps it.
bool imHasExpiringEntry(const BackupObject& row);
ExpiringObject imExpiringEntry(const BackupObject& row);
// The backup goes with the next expiration, whatever its retention. imNotFound.
[[nodiscard]] ImRc MarkObjectExpired(tmTxnDesc* txn, std::uint64_t id, bool givesBack = false);
// Writes what a backup is in its groups. Its row among the expiring objects comes and goes with that.
[[nodiscard]] ImRc imSetGroupMap(tmTxnDesc* txn, BackupObject& row, std::uint32_t map);
// Ends one relationship. Either of its rows may be missing; the first one leaves the maps alone.
[[nodiscard]] ImRc imRemoveRelationship(tmTxnDesc* txn, const GroupLeader& row);
[[nodiscard]] ImRc imLeaveGroup(tmTxnDesc* txn, const GroupLeader& row);

// ---- Transactions --------------------------------------------------------------------------------------------------

struct ImAuthInfo { // an access rule as people read it
    std::string node, fs, high, low, accessNode, accessOwner;
    ImCopy copy = ImCopy::backup;
};

class ImTxn final : public tmParticipant
{
public:
    explicit ImTxn(tmTxnDesc* txn) : txn(txn) {}
    TmVote prepare(tmTxnDesc*) override;
    void end(tmTxnDesc*, bool aborts) override;

    tmTxnDesc* const txn;

    // What the last update has locked; see imPrepareUpdate.
    FsKey locked{};
    LockMode nodeMode = LockMode::none, fsMode = LockMode::none;
    std::uint32_t archiveNode = 0; // whose archives are sorted by descriptions or not:
    bool isConverted = false;

    // Written when the transaction commits.
    bool recordsDeletions = true; // in the filespaces from which it deletes
    std::set<FsKey> deletedFrom{}, longNamesIn{}, clientKeysIn{};
    std::function<bool(ImTxn&)> restoreStep{}; // of a restore that can be taken up again; false: must not commit

    std::vector<ImAuthInfo> definedRules{}, deletedRules{}; // told when it has committed

    bool addsFs = false; // what it sees of filespaces may never be true for others
};
// The inventory's part of a transaction. Null: the transaction is at its end already; that is imNoMemory.
ImTxn* ImParticipate(tmTxnDesc* txn);
ImTxn* ImParticipateNoDeleteDate(tmTxnDesc* txn); // whatever it deletes does not count as a change by the node

// Whether the archives of a node are sorted by their descriptions, into the transaction's part.
[[nodiscard]] ImRc ImIsArchConverted(ImTxn& part, std::uint32_t node);

// Locks what a change of an object needs, once for all changes of a filespace, and makes sure that it is defined. With
// an id, node and filespace can be left 0. imNoFs, imLockConflict, ...
[[nodiscard]] ImRc imPrepareUpdate(tmTxnDesc* txn, ImTxn*& part, ImCopy kind, std::uint32_t node, std::uint32_t fs,
                                   std::uint64_t id, LockMode access);

// An archive that is to be changed, read after it was locked. No node and no owner: whoever has it. imNotFound;
// imIsSet; imWrongOwner, ...
[[nodiscard]] ImRc imLockArchive(tmTxnDesc* txn, std::uint64_t id, std::uint32_t node, std::string_view owner,
                                 ArchiveObject& archive);

// Finds also one that is being deleted. The caller holds the names of the node.
[[nodiscard]] ImRc imFindFsName(tmTxnDesc* txn, std::uint32_t node, const std::string& name, std::uint32_t& id);

// An access rule as it stands in its row, with its long pattern. Nobody is told.
[[nodiscard]] ImRc imRemoveAuthRule(tmTxnDesc* txn, const AccessRule& row);

// Deletes the wanted objects of a filespace, in transactions of its own; counts them. imRetained: all but those that
// must be kept; imCancelled, imAborted, ...
[[nodiscard]] ImRc ImDeleteFsObjects(const struct ImFsDeletion& deletion, std::uint32_t fs, class procStatus& status);

// ---- Versions of backups -------------------------------------------------------------------------------------------

// A file has one active version, or none while it is gone from its client, and older ones. Of these each has an entry
// among the expiring objects, unless it goes with a group. One that is too many is only marked, by the date none, and
// counts no more; expiration deletes it.

inline bool imIsKept(const BackupObject& inactive) { return !inactive.deactivated.value_or(noDate).isNone(); }
inline bool imIsOlder(const BackupObject& a, const BackupObject& b) // imported ones can have higher ids
{
    return std::tie(a.inserted, a.id) < std::tie(b.inserted, b.id);
}

// Adds the versions of a name to the list, also the marked ones. A copy group of 0 stands for all.
[[nodiscard]] ImRc imReadVersions(tmTxnDesc* txn, const BackupObject& name, ImState state,
                                  std::vector<BackupObject>& versions);

ImObject imPartnerOf(ImObject type); // an image and its changes since then are versions of one name; any: it has none

// The variable part of what was stored as an object's information. imInternal: it lies outside of that.
[[nodiscard]] ImRc imTakeDependentAttribs(const std::string& info, std::string& attributes);

// What an inactive version is for a file. The last ones of a file that is gone are kept by days of their own.
enum class ImRank { older, lastOfSeveral, only };
[[nodiscard]] ImRc imRankOf(tmTxnDesc* txn, const BackupObject& version, ImRank& rank);

// These change a version with its entry, and the row as it stands then. The entry of a deactivated one tells whether a
// newer one has taken its place.
[[nodiscard]] ImRc Deactivate(tmTxnDesc* txn, BackupObject& row, Date date, bool hasActive);
[[nodiscard]] ImRc ResetDeactivationDate(tmTxnDesc* txn, BackupObject& row, Date date);
[[nodiscard]] ImRc ExpireObject(tmTxnDesc* txn, BackupObject& row);
[[nodiscard]] ImRc RebindVersion(tmTxnDesc* txn, BackupObject& row, std::uint32_t managementClass);

// Each version takes a long name for itself, and gives it back for itself.
[[nodiscard]] ImRc RenameBackupVersion(tmTxnDesc* txn, BackupObject row, StoredNames names);

// A new version, whose texts are taken out of the insert, and its rows: as the version stands, active or not.
BackupObject imNewVersion(struct ImBackupInsert& backup, Date date);
[[nodiscard]] ImRc imInsertVersion(tmTxnDesc* txn, BackupObject& row, ImBackupInsert& backup);

// Null: policy has none for this class.
const CopyGroup* imBackupGroup(const struct ImRequester& requester, std::uint32_t managementClass);
// How many inactive versions a name may have; none: as many as there are.
using ImVersionLimit = std::optional<std::size_t>;
ImVersionLimit imVersionLimit(const CopyGroup& group, bool hasActive);
// For what clients change: none while an import fills the filespace, as the newer versions that it brings can go again.
// A session binds files by the policy that its client was told; the limit is that of the policy that is active now, if
// it still has the class.
ImVersionLimit imLimitNow(const CopyGroup& group, const BackupObject& name, bool hasActive);
// Gives the inactive versions of a name their class, if it is not 0, and marks the oldest ones above the limit.
[[nodiscard]] ImRc ProcessInactiveVersions(tmTxnDesc* txn, const BackupObject& name, ImVersionLimit limit,
                                           std::uint32_t rebindTo = 0);

// ---- Names and keys ------------------------------------------------------------------------------------------------

// A client's key as its column has it: enciphered by the node's id, behind the number of the cipher. 0, or it has been
// told.
[[nodiscard]] int imWrapEncryptionKey(std::uint32_t node, std::string_view key, std::string& wrapped);
[[nodiscard]] int imUnwrapEncryptionKey(std::uint32_t node, std::string_view wrapped, std::string& key);
