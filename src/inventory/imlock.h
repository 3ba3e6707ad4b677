// The locks of the inventory: on all of it, a node, a filespace or the name of a virtual filespace. A lock requires
// intent locks on the levels above.
#pragma once

#include <cstdint>
#include <string_view>

#include "db/tm.h"
#include "inventory/im.h"

// Lock a single level, not those above it. imLockConflict: the lock is refused or, without `waits`, not available at
// once.
[[nodiscard]] ImRc imLockOnlyInventory(TmTxnDesc* txn, LockMode mode, bool waits = true);
[[nodiscard]] ImRc imLockOnlyNode(TmTxnDesc* txn, std::uint32_t node, LockMode mode, bool waits = true);
[[nodiscard]] ImRc imLockOnlyFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode, bool waits = true);

// These lock the levels above, too.
[[nodiscard]] ImRc imLockFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode access, bool waits = true);
[[nodiscard]] ImRc imLockNodeOrFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, bool nodeOnly, LockMode mode,
                                  bool waits = true);
[[nodiscard]] ImRc imLockVfs(TmTxnDesc* txn, std::uint32_t node, std::string_view name, LockMode access);
void imUnlockVfs(TmTxnDesc* txn, std::uint32_t node, std::string_view name);

[[nodiscard]] ImRc imLockGlobalAttributes(TmTxnDesc* txn, LockMode mode);
[[nodiscard]] ImRc imLockObjSet(TmTxnDesc* txn, std::string_view name, LockMode mode, bool waits = true);

// A client's session takes the date of new objects, except images, after it has locked the filespace or node, and keeps
// the lock until the transaction ends. So dates ascend in the order in which objects become visible:
//
//     const Date since = latestDate();
//     if (const ImRc rc = imAwaitOlderTxns(txn, node, fs)) return rc;
//     // objects with an earlier date can be seen now; objects that appear later have this date or a later one
[[nodiscard]] ImRc imAwaitOlderTxns(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs);

// Holds a lock for a scope, for transactions that need not keep it until their end.
class ImNodeLocked
{
public:
    ImNodeLocked(TmTxnDesc* txn, std::uint32_t node, LockMode mode = LockMode::intentShared);
    ~ImNodeLocked();
    ImNodeLocked(const ImNodeLocked&) = delete;
    ImNodeLocked& operator=(const ImNodeLocked&) = delete;
    explicit operator bool() const { return held; }

private:
    TmTxnDesc* const txn;
    const std::uint32_t node;
    const bool held;
};
class ImFsLocked
{
public:
    ImFsLocked(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode = LockMode::intentShared);
    ~ImFsLocked();
    ImFsLocked(const ImFsLocked&) = delete;
    ImFsLocked& operator=(const ImFsLocked&) = delete;
    explicit operator bool() const { return held; }

private:
    TmTxnDesc* const txn;
    const std::uint32_t node, fs;
    const bool held;
};
