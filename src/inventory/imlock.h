// Locks of the inventory. They lie one in the other: the inventory, a node, a filespace or a virtual filespace name of
// it; who locks one holds those around it with the intent. They are taken in that order, and end with the transaction.
#pragma once

#include <cstdint>
#include <string_view>

#include "db/tm.h"
#include "inventory/im.h"

// All of these answer imLockConflict when the lock cannot be had, or not at once for one who does not wait.
[[nodiscard]] ImRc ImLockInventory(tmTxnDesc* txn, LockMode mode, bool waits = true);
[[nodiscard]] ImRc ImLockNode(tmTxnDesc* txn, std::uint32_t node, LockMode mode,
                              bool waits = true); // these two alone: mind the order
[[nodiscard]] ImRc ImLockFilespace(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode,
                                   bool waits = true);
void ImUnlockInventory(tmTxnDesc* txn);
void ImUnlockNode(tmTxnDesc* txn, std::uint32_t node);

[[nodiscard]] ImRc imLockFs(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode access, bool waits = true);
void imUnlockFs(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs);
[[nodiscard]] ImRc imLockNodeOrFs(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, bool nodeOnly, LockMode mode,
                                  bool waits = true);

// Names that no virtual filespace can have need no lock.
[[nodiscard]] ImRc imLockVfs(tmTxnDesc* txn, std::uint32_t node, std::string_view name, LockMode access);
void imUnlockVfs(tmTxnDesc* txn, std::uint32_t node, std::string_view name);

// Outside of that order.
[[nodiscard]] ImRc ImLockGlobalAttributes(tmTxnDesc* txn, LockMode mode);
[[nodiscard]] ImRc ImLockObjSet(tmTxnDesc* txn, std::string_view name, LockMode mode, bool waits = true);

// Who stores in a filespace takes the date of his files when he has locked it, and keeps the lock to his end. So dates
// ascend there as others come to see things, and what has come since a moment can be found by its date:
//
//     const Date since = LatestDate();                  // noted by a backup set, an export, ...
//     if (const ImRc rc = imAwaitOlder(txn, node, fs))  // everything with an earlier date can be seen now. What cannot
//     ...                                               // be seen yet will have this date or a later one
[[nodiscard]] ImRc imAwaitOlder(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs);

// For a scope, when the transaction need not keep it. Reading with the intent waits for nobody who stores objects: only
// for those who add, rename or delete the thing itself, and who hold it alone.
class ImNodeLocked
{
public:
    ImNodeLocked(tmTxnDesc* txn, std::uint32_t node, LockMode mode = LockMode::intentShared);
    ~ImNodeLocked();
    ImNodeLocked(const ImNodeLocked&) = delete;
    ImNodeLocked& operator=(const ImNodeLocked&) = delete;
    explicit operator bool() const { return held; }

private:
    tmTxnDesc* const txn;
    const std::uint32_t node;
    const bool held;
};
class ImFsLocked
{
public:
    ImFsLocked(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode = LockMode::intentShared);
    ~ImFsLocked();
    ImFsLocked(const ImFsLocked&) = delete;
    ImFsLocked& operator=(const ImFsLocked&) = delete;
    explicit operator bool() const { return held; }

private:
    tmTxnDesc* const txn;
    const std::uint32_t node, fs;
    const bool held;
};
