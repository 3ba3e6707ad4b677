// Restores without a query: the client sends its selection once, and the server finds the objects. Several sessions can
// share the work.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <vector>

#include "inventory/im.h"

// ---- Known restores ------------------------------------------------------------------------------------------------

inline bool imIsRestoreRunning(const RestoreSession& row) { return row.number >= 0 || row.fromActive || row.sinkCount; }
// Replaces references in the row with the long patterns and options. imNotFound: the restore has ended meanwhile.
[[nodiscard]] ImRc imFetchRestoreTexts(TmTxnDesc* txn, RestoreSession& row);

// Cancels a restore; its sessions end when they need more objects.
[[nodiscard]] ImRc imCancelRestore(const RestoreSession& row);
// Cancels the restore of the client's node and user with this stamp, and with this number if one is given. Without a
// user the client has the restores of all. Without a number, a running restore of another selection goes on.
// imNotFound: the client has no restore with this number.
[[nodiscard]] ImRc imCancelRestoreVerb(const RestoreSession& wanted, std::optional<std::int32_t> number = {});

// Marks all restores as interrupted. Called at the start, when none is running.
[[nodiscard]] ImRc imResetRestoreSessions(TmTxnDesc* txn);
// Deletes interrupted restores that are older than RESTOREINTERVAL. Commits at once.
void imPurgeExpiredRestores();

// imLockConflict: an unfinished restore needs the filespace. With `names`, only the node's own restores that select
// this name count.
[[nodiscard]] ImRc imCheckRestores(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs,
                                   const StoredNames* names = nullptr);

// ---- A running restore ---------------------------------------------------------------------------------------------

struct ImRestoreObject {
    BackupObject backup{};  // with full names
    std::uint64_t base = 0; // the base file's id, if `backup` is a delta or the base file itself; else 0
    bool isBase = false;
};

class ImRestoreShare // a session's part in a restore
{
public:
    ImRestoreShare(std::shared_ptr<class ImRestore> restore, std::function<bool()> hasSessionEnded);
    ~ImRestoreShare();
    ImRestoreShare(const ImRestoreShare&) = delete;
    ImRestoreShare& operator=(const ImRestoreShare&) = delete;

    Date stamp() const;
    std::uint16_t takeNewVolumes(); // the number of sequential volumes not reported to the client yet
    // The next object, valid until the next call. Null: the next call may wait for other sessions, so the session must
    // commit what it has sent, and release its resources. imEnd: everything has been sent.
    [[nodiscard]] ImRc next(const ImRestoreObject*& object);

    // Records everything up to the last object as sent when the transaction commits; then hasCommitted() must follow.
    void recordIn(TmTxnDesc* txn);
    void hasCommitted();
    void forget(); // the restore need not be continued later

private:
    const std::shared_ptr<class ImRestore> restore;
    const std::function<bool()> hasSessionEnded;
    bool mayWait = false;
    std::vector<std::shared_ptr<struct ImRestoreBatch>> batches{}; // taken since the last commit
};
void imWakeRestores(); // called when a session has ended

struct ImRestoreRequest {
    RestoreSession restore{}; // with complete texts; the stamp names an existing restore, if any
    bool isShared = false;    // the client supports several sessions per restore
    std::function<bool()> hasSessionEnded{};
};
// Begins a restore, or joins or continues the client's restore of the same selection if it has this stamp.
// imRestoreRuns: it runs with another stamp.
[[nodiscard]] ImRc imRegisterRestore(ImRestoreRequest request, std::unique_ptr<ImRestoreShare>& share);
