// The inventory's locks. Their types and keys are fixed: storage agents ask their server for the same ones.
#include "inventory/imlock.h"

#include "output/trace.h"

static constexpr std::size_t longestVfsName = 64;

static std::string keyOf(std::uint32_t node) { return std::to_string(static_cast<std::int32_t>(node)); }
static std::string keyOf(std::uint32_t node, std::uint32_t fs) { return keyOf(node) + "." + keyOf(fs); }
static std::string keyOf(std::uint32_t node, std::string_view name) { return (keyOf(node) + ".").append(name); }

static ImRc lock(TmTxnDesc* txn, LockType type, std::string_view key, LockMode mode, bool waits = true)
{
    TRACE(IMLOCK, "Acquiring %s \"%.*s\" (%s).", tmLockTypeName(type), static_cast<int>(key.size()), key.data(),
          tmLockModeName(mode));
    const LockRc rc = tmLock(HERE, txn, type, 0, key, mode, waits);
    if (rc == lockGranted) return imOk;
    TRACE(IMLOCK, "Lock acquisition (%s) failed with %d.", tmLockModeName(mode), rc);
    return imLockConflict;
}

static LockMode intentOf(LockMode access)
{
    const bool onlyReads = access == LockMode::intentShared || access == LockMode::shared;
    return onlyReads ? LockMode::intentShared : LockMode::intentExclusive;
}

// ---- Single locks --------------------------------------------------------------------------------------------------

ImRc imLockOnlyInventory(TmTxnDesc* txn, LockMode mode, bool waits)
{
    return lock(txn, LockType::inventory, {}, mode, waits);
}
ImRc imLockOnlyNode(TmTxnDesc* txn, std::uint32_t node, LockMode mode, bool waits)
{
    return lock(txn, LockType::inventoryNode, keyOf(node), mode, waits);
}
ImRc imLockOnlyFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode, bool waits)
{
    return lock(txn, LockType::filespace, keyOf(node, fs), mode, waits);
}
static void unlockOnlyInventory(TmTxnDesc* txn) { tmUnlock(txn, LockType::inventory, 0, {}); }
static void unlockOnlyNode(TmTxnDesc* txn, std::uint32_t node)
{
    tmUnlock(txn, LockType::inventoryNode, 0, keyOf(node));
}

ImRc imLockGlobalAttributes(TmTxnDesc* txn, LockMode mode) { return lock(txn, LockType::inventorySettings, {}, mode); }
ImRc imLockObjSet(TmTxnDesc* txn, std::string_view name, LockMode mode, bool waits)
{
    return lock(txn, LockType::objectSet, name, mode, waits);
}

// ---- Locks with their levels above ---------------------------------------------------------------------------------

// Locks the inventory and then the node: both or neither.
static ImRc lockNodeWithin(TmTxnDesc* txn, std::uint32_t node, LockMode inventory, LockMode mode, bool waits = true)
{
    if (imLockOnlyInventory(txn, inventory, waits) != imOk) return imLockConflict;
    if (imLockOnlyNode(txn, node, mode, waits) == imOk) return imOk;
    unlockOnlyInventory(txn);
    return imLockConflict;
}

static void unlockNodeWithin(TmTxnDesc* txn, std::uint32_t node)
{
    unlockOnlyNode(txn, node);
    unlockOnlyInventory(txn);
}

ImRc imLockFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode access, bool waits)
{
    if (access == LockMode::none) return imOk;
    if (lockNodeWithin(txn, node, intentOf(access), intentOf(access), waits) != imOk) return imLockConflict;
    if (imLockOnlyFs(txn, node, fs, access, waits) == imOk) return imOk;
    unlockNodeWithin(txn, node);
    return imLockConflict;
}

static void unlockFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs)
{
    tmUnlock(txn, LockType::filespace, 0, keyOf(node, fs));
    unlockNodeWithin(txn, node);
}

ImRc imLockNodeOrFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, bool nodeOnly, LockMode mode, bool waits)
{
    return nodeOnly ? lockNodeWithin(txn, node, intentOf(mode), mode, waits) : imLockFs(txn, node, fs, mode, waits);
}

ImRc imLockVfs(TmTxnDesc* txn, std::uint32_t node, std::string_view name, LockMode access)
{
    if (access == LockMode::none) return imOk;
    if (lockNodeWithin(txn, node, intentOf(access), intentOf(access)) != imOk) return imLockConflict;
    if (name.size() > longestVfsName || lock(txn, LockType::vfsName, keyOf(node, name), access) == imOk) return imOk;
    unlockNodeWithin(txn, node);
    return imLockConflict;
}

void imUnlockVfs(TmTxnDesc* txn, std::uint32_t node, std::string_view name)
{
    if (name.size() <= longestVfsName) tmUnlock(txn, LockType::vfsName, 0, keyOf(node, name));
    unlockNodeWithin(txn, node);
}

// ---- Locks for a scope ---------------------------------------------------------------------------------------------

ImNodeLocked::ImNodeLocked(TmTxnDesc* txn, std::uint32_t node, LockMode mode)
    : txn(txn), node(node), held(lockNodeWithin(txn, node, intentOf(mode), mode) == imOk)
{
}
ImNodeLocked::~ImNodeLocked()
{
    if (held) unlockNodeWithin(txn, node);
}

ImFsLocked::ImFsLocked(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, LockMode mode)
    : txn(txn), node(node), fs(fs), held(imLockFs(txn, node, fs, mode) == imOk)
{
}
ImFsLocked::~ImFsLocked()
{
    if (held) unlockFs(txn, node, fs);
}

ImRc imAwaitOlderTxns(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs)
{
    // the node, too: changes of archives that are sorted by descriptions lock no filespace
    if (!ImNodeLocked(txn, node, LockMode::exclusiveIntentExclusive)) return imLockConflict;
    return ImFsLocked(txn, node, fs, LockMode::shared) ? imOk : imLockConflict;
}
