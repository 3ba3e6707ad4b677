// What the files of the inventory share: the state of the process, and what the inventory keeps for a transaction.
#pragma once

#include <array>
#include <atomic>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "inventory/im.h"
#include "inventory/imlock.h"
#include "kernel/latch.h"
#include "messages/output.h"
#include "platform/mutex.h"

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

std::string imFormatId(std::uint64_t id); // "0.17"

// ---- The state of the process --------------------------------------------------------------------------------------

struct ImVars {
    explicit ImVars(bool isUtility) : isUtility(isUtility) {}
    const bool isUtility; // the process repairs or moves the database, and serves nobody

    // Who changes object ids or the mark for compression holds the latch, and the mutex only to take it and to write
    // the result. The mutex is never held across table work.
    pkMutex mutex{"&IMV->mutex"};
    XLatch idLatch;

    // Ids are given out from memory, up to the mark that stands in the table.
    std::uint64_t lastId GUARDED_BY(mutex) = 0, highId GUARDED_BY(mutex) = 0;
    std::uint64_t compressionHigh GUARDED_BY(mutex) = 0; // 0: no mark is set
    bool compressionIsKnown GUARDED_BY(mutex) = false;
    bool retentionIsVerified GUARDED_BY(mutex) = false;
    ObjectRange range GUARDED_BY(mutex);              // see imGetObjectRange
    std::multiset<FsKey> deletedFs GUARDED_BY(mutex); // once for each deletion that works on it

    bool expirationRuns GUARDED_BY(mutex) = false;        // whoever asked for it
    bool expirationThreadLives GUARDED_BY(mutex) = false; // the one that runs it every so many hours
    bool unresolvedAreDeleted GUARDED_BY(mutex) = false;  // after an import; the next one waits

    // Filespaces that are known to be defined: each in the place that its key gives, until another one comes there.
    std::array<std::atomic<std::uint64_t>, 4096> definedFs{};
};
extern std::unique_ptr<ImVars> IMV; // from the start step to its halt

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
    std::set<FsKey> deletedFrom{}, longNamesIn{};
    std::function<bool(ImTxn&)> restoreStep{}; // of a restore that can be taken up again; false: must not commit

    std::vector<ImAuthInfo> definedRules{}, deletedRules{}; // told when it has committed

    bool addsFs = false; // what it sees of filespaces may never be true for others
    std::uint32_t lanFree = 0;
    FsKey delimiterOf{}; // the last filespace whose names were taken apart
    char delimiter = ' ';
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

// Finds also one that is being deleted. The caller holds the names of the node.
[[nodiscard]] ImRc imFindFsName(tmTxnDesc* txn, std::uint32_t node, const std::string& name, std::uint32_t& id);

// An access rule as it stands in its row, with its long pattern. Nobody is told.
[[nodiscard]] ImRc imRemoveAuthRule(tmTxnDesc* txn, const AccessRule& row);

// Deletes the wanted objects of a filespace, in transactions of its own; counts them. imRetained: all but those that
// must be kept; imCancelled, imAborted, ...
[[nodiscard]] ImRc ImDeleteFsObjects(const struct ImFsDeletion& deletion, std::uint32_t fs, class procStatus& status);

// ---- Names and keys ------------------------------------------------------------------------------------------------

// A client's key as its column has it: enciphered by the node's id, behind the number of the cipher. 0, or it has been
// told.
[[nodiscard]] int imWrapEncryptionKey(std::uint32_t node, std::string_view key, std::string& wrapped);
[[nodiscard]] int imUnwrapEncryptionKey(std::uint32_t node, std::string_view wrapped, std::string& key);
