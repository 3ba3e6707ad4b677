// Deletes stored objects, with all their rows, dependent objects and data.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <unordered_set>

#include "db/steps.h"
#include "inventory/im.h"

enum BfRc : int;
class ProcStatus;

struct ImDeletion {
    std::uint64_t id = 0;
    bool isForced = false; // ignores missing rows and deletes what is left
    bool ignoresRetention = false;
    std::string setName{};               // the name of an object set; imSetInUse: the set is in use
    std::optional<Date> deactivated{};   // deletes a backup only if it was deactivated at this date; else imRetained
    const ProcStatus* process = nullptr; // when cancelled, ends the deletion between two steps: imCancelled
    std::optional<bool> givesBack{};     // for backups: see imDeleteDependents
};
// Deletes an object. Here and in imDeleteWithDependents, `deleted` includes dependent objects, and the last changes
// must not be committed after a failure.
[[nodiscard]] ImRc imDeleteObject(TmTxnDesc* txn, const ImDeletion& deletion, std::uint32_t& deleted);
// Deletes an object, with the members of a backup's groups and the groups to which it belongs. Older versions of active
// ones become active, as imDeleteDependents says. Commits as needed, and leaves the last changes to the caller.
[[nodiscard]] ImRc imDeleteWithDependents(TmSteps& steps, const ImDeletion& deletion, std::uint32_t& deleted);
// Whether the backup is in a group with backups of other owners. `others` caches results for further calls.
[[nodiscard]] ImRc imIsGroupedWithOthers(TmTxnDesc* txn, const BackupObject& backup,
                                         std::unordered_set<std::uint64_t>& others, bool& isGrouped);

// Deletes only the object's data. If there are no data, returns imNotFound when forced, else reports imInternal.
[[nodiscard]] ImRc imDestroyBitfile(TmTxnDesc* txn, std::uint64_t id, bool isForced);
// Informs active-data pools that a backup has a new state, or that an active one is being deleted.
[[nodiscard]] ImRc imChangeActiveData(TmTxnDesc* txn, const BackupObject& backup, ImState state);
[[nodiscard]] ImRc imGetActiveInactiveState(TmTxnDesc* txn, std::uint64_t id, ImState& state);

// Convert result codes between the inventory and the storage of the objects' data.
[[nodiscard]] ImRc imRcOf(BfRc rc);
[[nodiscard]] BfRc imBfRcOf(ImRc rc);

// ---- The rows of one object ----------------------------------------------------------------------------------------

// ImDelete...Object delete the rows of one object, which the caller has locked. `hasData`: the caller must delete its
// data. imNotFound: there was no row.
struct ImRowDeletion {
    bool isForced = false;
    bool isOfGroup = false; // the object's group is being deleted
    std::optional<Date> deactivated{};
    bool givesBack = false; // see imReactivatePrevious
};
[[nodiscard]] ImRc imDeleteBackupObject(TmTxnDesc* txn, std::uint64_t id, const ImRowDeletion& deletion, bool& hasData);
// After the deletion of an active version, makes the newest inactive one active again.
[[nodiscard]] ImRc imReactivatePrevious(TmTxnDesc* txn, BackupObject deleted);
[[nodiscard]] ImRc imDeleteArchiveObject(TmTxnDesc* txn, std::uint64_t id, bool isForced, bool& hasData); // sets, too
[[nodiscard]] ImRc imDeleteSpaceMgObject(TmTxnDesc* txn, std::uint64_t id, bool isForced, bool& hasData);
