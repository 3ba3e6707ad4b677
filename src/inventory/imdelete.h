// The end of a stored object: all its rows, those that depend on it, and its data.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_set>

#include "db/steps.h"
#include "inventory/im.h"

enum BfRc : int;
class procStatus;

struct ImDeletion {
    std::uint64_t id = 0;
    bool isForced = false; // what is missing is no error, and whatever is left goes
    bool ignoresRetention = false;
    std::string setName{};               // of an object set, which others may be using
    std::optional<Date> deactivated{};   // of a backup: only the version that became an old one then; else imRetained
    const procStatus* process = nullptr; // that can be cancelled between the steps; imCancelled
    bool givesBack = false;              // of a backup: imGiveBack, also for its members
};
// Both count the object and everything that went with it. What they did until a failure must not be committed.
// imNotFound; imRetained; imSetInUse; imSetVolumes; imLockConflict, ...
[[nodiscard]] ImRc imDeleteObject(tmTxnDesc* txn, const ImDeletion& deletion, std::uint32_t& deleted);
// With the members of a backup's groups, and the groups whose member it is. It commits as often as that takes, and
// leaves the last changes to the caller. When it is interrupted, what is left of these groups is no longer there for
// clients, and goes with the next expiration.
[[nodiscard]] ImRc imDeleteWithDependents(tmSteps& steps, const ImDeletion& deletion, std::uint32_t& deleted);
// So what belongs to one user stays while somebody else has a backup in groups with it. `others` keeps what has been
// found, for who asks about many.
[[nodiscard]] ImRc imHangsOnOthers(tmTxnDesc* txn, const BackupObject& backup,
                                   std::unordered_set<std::uint64_t>& others, bool& does);

// Only the data. Forced: imNotFound when there is none; else that is an error.
[[nodiscard]] ImRc imDestroyBitfile(tmTxnDesc* txn, std::uint64_t id, bool isForced);
// For active-data pools, which have what active backups need: a backup has this state now, or is deleted while it is
// active. The base of an active difference counts as active, too.
[[nodiscard]] ImRc imChangeActiveData(tmTxnDesc* txn, const BackupObject& backup, ImState state);
[[nodiscard]] ImRc imGetActiveInactiveState(tmTxnDesc* txn, std::uint64_t id, ImState& state);

// The same answer of the other services. One that they do not have is an internal error there.
[[nodiscard]] ImRc imRcOf(BfRc rc);
[[nodiscard]] BfRc imBfRcOf(ImRc rc);

// ---- The rows of one object ----------------------------------------------------------------------------------------

// For who has locked it. They tell whether it has data, which the caller destroys. imNotFound: there was no row of it.
struct ImRowDeletion {
    bool isForced = false;
    bool isOfGroup = false; // the group that it belongs to is being deleted
    std::optional<Date> deactivated{};
    bool givesBack = false; // imGiveBack
};
[[nodiscard]] ImRc ImDeleteBackupObject(tmTxnDesc* txn, std::uint64_t id, const ImRowDeletion& deletion, bool& hasData);
// When the active version has been deleted, the newest one of the others is active again.
[[nodiscard]] ImRc imGiveBack(tmTxnDesc* txn, BackupObject deleted);
[[nodiscard]] ImRc ImDeleteArchiveObject(tmTxnDesc* txn, std::uint64_t id, bool isForced, bool& hasData); // and sets
[[nodiscard]] ImRc ImDeleteSpaceMgObject(tmTxnDesc* txn, std::uint64_t id, bool isForced, bool& hasData);
