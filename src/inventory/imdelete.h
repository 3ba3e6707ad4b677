// The end of a stored object: all its rows, those that depend on it, and its data.
#pragma once

#include <cstdint>
#include <string>

#include "inventory/im.h"

struct ImDeletion {
    std::uint64_t id = 0;
    bool isForced = false; // what is missing is no error, and whatever is left goes
    bool ignoresRetention = false;
    bool takesDependents = false; // the members of its groups, and the groups whose member it is
    std::string setName{};        // of an object set, which others may be using
};
// Counts the object and everything that went with it. What it did until a failure must not be committed. imNotFound;
// imRetained; imSetInUse; imSetVolumes; imLockConflict, ...
[[nodiscard]] ImRc imDeleteObject(tmTxnDesc* txn, const ImDeletion& deletion, std::uint32_t& deleted);

// Only the data. Forced: imNotFound when there is none; else that is an error.
[[nodiscard]] ImRc imDestroyBitfile(tmTxnDesc* txn, std::uint64_t id, bool isForced);

// ---- The rows of one object ----------------------------------------------------------------------------------------

// For who has locked it. They tell whether it has data, which the caller destroys. imNotFound: there was no row of it.
struct ImRowDeletion {
    bool isForced = false;
    bool isOfGroup = false; // the group that it belongs to is being deleted
};
[[nodiscard]] ImRc ImDeleteBackupObject(tmTxnDesc* txn, std::uint64_t id, const ImRowDeletion& deletion, bool& hasData);
[[nodiscard]] ImRc ImDeleteArchiveObject(tmTxnDesc* txn, std::uint64_t id, bool isForced, bool& hasData); // and sets
[[nodiscard]] ImRc ImDeleteSpaceMgObject(tmTxnDesc* txn, std::uint64_t id, bool isForced, bool& hasData);
