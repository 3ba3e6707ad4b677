// Restores without a query: a client says once what it wants back, and the server finds the objects. Several sessions
// of the client can share the work. How far it is lasts with the transactions in which objects are sent, so that a
// restore can go on after an interruption. Until then, or until it is older than its option allows, its filespace keeps
// what it has.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "inventory/im.h"

// ---- Known restores ------------------------------------------------------------------------------------------------

// Each has a row: a running one with the number of its session, an interrupted one with a negative number. Patterns and
// options that are too long for the row stand elsewhere.
inline bool imIsRestoreRunning(const RestoreSession& row) { return row.number >= 0 || row.fromActive || row.sinkCount; }
// Puts them in place of their references. imNotFound: the restore has ended since the row was read.
[[nodiscard]] ImRc imFetchRestoreTexts(tmTxnDesc* txn, RestoreSession& row);

struct ImRestoreClient { // a session's node, and its user; empty: all of them
    std::uint32_t node = 0;
    std::string owner{};
    bool owns(const RestoreSession& row) const
    {
        return row.sessionNode == node && (owner.empty() || row.sessionOwner == owner);
    }
};

// These end a restore for good: a running one soon, by itself. imNotFound: it is somebody else's, or none has the
// number.
[[nodiscard]] ImRc imCancelRestore(const RestoreSession& row);
[[nodiscard]] ImRc imCancelRestoreVerb(const ImRestoreClient& client, Date stamp,
                                       std::optional<std::int32_t> number = {});

// At the start: none is running.
[[nodiscard]] ImRc imResetRestoreSessions(tmTxnDesc* txn);
// Forgets those that are older than their option says, in a transaction of its own.
void imPurgeExpiredRestores();

// Before anything in a filespace expires, moves or is deleted with it. imLockConflict: a restore, by whichever node,
// runs there or can be taken up again, and has not sent everything yet. A caller that replaces a backup, or
// makes it inactive, gives its names: then only the node's own restores count, and only those that bring it.
[[nodiscard]] ImRc imCheckRestores(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs,
                                   const StoredNames* names = nullptr);

// ---- A running restore ---------------------------------------------------------------------------------------------

struct ImRestoreObject {
    BackupObject backup{};  // with its full names
    std::uint64_t base = 0; // of a delta, and of its base, which comes right before it; 0: neither
    bool isBase = false;
};

class ImRestoreShare // of one session in the work; its end hands back what has not been sent
{
public:
    ImRestoreShare(std::shared_ptr<class ImRestore> restore, std::function<bool()> hasSessionEnded);
    ~ImRestoreShare();
    ImRestoreShare(const ImRestoreShare&) = delete;
    ImRestoreShare& operator=(const ImRestoreShare&) = delete;

    Date stamp() const;
    std::uint16_t takeNewVolumes(); // sequential ones that it needs, and of which no session's client knows
    // The object stays until the next call. Null: the next call waits for what others may leave to it, so that the
    // session commits what it has sent, and lays down what others may wait for. imEnd: all is sent, by whomever;
    // imCancelled.
    [[nodiscard]] ImRc next(const ImRestoreObject*& object);

    // When the transaction commits, everything up to the last object is sent; the second one says that it has.
    void recordIn(tmTxnDesc* txn);
    void hasCommitted();
    void forget(); // nobody needs to take the restore up again

private:
    const std::shared_ptr<class ImRestore> restore;
    const std::function<bool()> hasSessionEnded;
    bool mayWait = false;
    std::vector<std::shared_ptr<struct ImRestoreBatch>> batches{}; // since the last commit
};
void imWakeRestores(); // after a session has ended

struct ImRestoreRequest {
    RestoreSession restore{}; // with its texts in full; a stamp names one that runs or was interrupted
    bool isShared = false;    // the client knows restores with several sessions
    std::function<bool()> hasSessionEnded{};
};
// Begins a restore, or takes up again or joins the one that the stamp names. imNotFound: that is somebody else's;
// imRestoreRuns: another one brings the same.
[[nodiscard]] ImRc imRegisterRestore(ImRestoreRequest request, std::unique_ptr<ImRestoreShare>& share);
