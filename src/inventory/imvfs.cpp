// Virtual filespaces. Changes lock the node until the transaction ends.
#include "inventory/imvfs.h"

#include "accounts/node.h"
#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"
#include "output/outmsg.h"

// Defines, changes, renames, deletes and lists virtual filespaces. Each change first locks the
// inventory, the node and the name, in this order; the node's lock keeps other changes to the node
// out until the transaction ends, so what is checked stays true until the row is written. Virtual
// and ordinary filespaces share their names: a new name must be missing in both tables, and a
// virtual filespace cannot be deleted while a filespace has its name.
static ImRc lockForChange(TmTxnDesc* txn, std::uint32_t node, const std::string& name)
{
    if (imLockOnlyInventory(txn, LockMode::intentExclusive) != imOk) return imLockConflict;
    if (imLockOnlyNode(txn, node, LockMode::exclusiveIntentExclusive) != imOk) return imLockConflict;
    return imLockVfs(txn, node, name, LockMode::exclusive);
}

static ImRc fetch(TmTxnDesc* txn, VirtualFilespace& vfs)
{
    // A missing row becomes imNoMapping, which the callers tell apart from real failures.
    return imTableRc(HERE, virtualFilespaces.fetch(txn, vfs), imNoMapping);
}

static ImRc insert(TmTxnDesc* txn, const VirtualFilespace& vfs)
{
    constexpr std::size_t mostBytes = 1900;
    // Strings that keep their own limits can still be too long together: 64 + 1024 + 1024 is 2112
    // bytes, more than the 1900 allowed here.
    if (vfs.name.size() + vfs.fsName.size() + vfs.path.size() > mostBytes) return imNameTooLong;
    const TbRc rc = virtualFilespaces.insert(txn, vfs);
    return rc == tbExists ? imNameTaken : imTableRc(HERE, rc);
}

static ImRc remove(TmTxnDesc* txn, const VirtualFilespace& vfs)
{
    return imTableRc(HERE, virtualFilespaces.remove(txn, vfs), imNoMapping);
}

static ImRc findPath(TmTxnDesc* txn, const VirtualFilespace& wanted)
{
    TbRc rc;
    // The scan covers the whole node, including the row that a caller is about to change.
    for (const VirtualFilespace& each : virtualFilespaces.scan(txn, rc, wanted.node))
        if (each.fsName == wanted.fsName && each.path == wanted.path) return imMappingExists;
    return imTableRc(HERE, rc);
}

// ---- Definition ----------------------------------------------------------------------------------------------------

ImRc imDefineVirtualFSMapping(TmTxnDesc* txn, const VirtualFilespace& vfs)
{
    if (vfs.name.empty()) {
        outMsgf(IMFS_INVALID_FSNAME, "", 0, admNodeNameForId(vfs.node));
        return imNoName;
    }
    if (vfs.name.size() > imLongestVfsName || vfs.fsName.size() > imLongestPath || vfs.path.size() > imLongestPath)
        return imNameTooLong;
    if (lockForChange(txn, vfs.node, vfs.name) != imOk) return imLockConflict;

    VirtualFilespace other{vfs.node, vfs.name};
    std::uint32_t id;
    ImRc rc = fetch(txn, other);
    // Two misses are wanted: imNoMapping from the virtual filespaces, then imNoFs from the
    // filespaces. If either lookup finds the name, rc is imOk here and becomes imNameTaken.
    if (rc == imNoMapping) rc = imFindFsName(txn, vfs.node, vfs.name, id);
    if (rc != imNoFs) return rc ? rc : imNameTaken;
    rc = findPath(txn, vfs);
    return rc ? rc : insert(txn, vfs);
}

// Makes the next image of the filespace a whole one: none builds on an image without a token.
static ImRc forgetTokens(TmTxnDesc* txn, std::uint32_t node, const std::string& name)
{
    std::uint32_t fs;
    // Without a filespace there are no backups yet, and nothing to forget.
    if (const ImRc rc = imFindFsName(txn, node, name, fs)) return rc == imNoFs ? imOk : rc;
    std::vector<BackupObject> images;
    TbRc rc = backupObjects.list(txn, images, node, fs);
    for (BackupObject& one : images) {
        one.recognitionToken.reset();
        // After the first failure the loop only runs out, and that first code is returned.
        if (!rc) rc = backupObjects.update(txn, one, &BackupObject::recognitionToken);
    }
    return imTableRc(HERE, rc);
}

ImRc imUpdateVirtualFSMapping(TmTxnDesc* txn, std::uint32_t node, const std::string& name, const ImVfsChange& change)
{
    if (change.fsName.value_or("").size() > imLongestPath || change.path.value_or("").size() > imLongestPath)
        return imNameTooLong;
    if (lockForChange(txn, node, name) != imOk) return imLockConflict;
    VirtualFilespace vfs{node, name};
    if (const ImRc rc = fetch(txn, vfs)) return rc;
    if (change.fsName) vfs.fsName = *change.fsName;
    // The path type is taken only along with a path. Without one, change.pathType is ignored.
    if (change.path) {
        vfs.path = *change.path;
        vfs.pathType = change.pathType;
    }
    // The old row is still stored, so a change that leaves both strings as they were, such as one
    // of the path type alone, ends with imMappingExists.
    if (const ImRc rc = findPath(txn, vfs)) return rc;
    // Remove and insert instead of an update, so that insert checks the total length again. If it
    // refuses, the old row is already gone in this transaction, which must then not be committed.
    if (const ImRc rc = remove(txn, vfs)) return rc;
    if (const ImRc rc = insert(txn, vfs)) return rc;
    return forgetTokens(txn, node, name);
}

ImRc imDeleteVirtualFsMapping(TmTxnDesc* txn, std::uint32_t node, const std::string& name)
{
    if (lockForChange(txn, node, name) != imOk) return imLockConflict;
    std::uint32_t id;
    const ImRc rc = imFindFsName(txn, node, name, id);
    // Only imNoFs lets the deletion go on. A filespace that is found gives imOk, reported as
    // imHasFs.
    if (rc != imNoFs) return rc ? rc : imHasFs;
    return remove(txn, {node, name});
}

// ---- Renaming ------------------------------------------------------------------------------------------------------

ImRc renameVFSName(TmTxnDesc* txn, std::uint32_t node, const std::string& name, const std::string& newName)
{
    if (lockForChange(txn, node, name) != imOk) return imLockConflict;
    VirtualFilespace vfs{node, name};
    if (const ImRc rc = fetch(txn, vfs)) return rc;
    if (newName.size() > imLongestVfsName) return imNameTooLong;
    if (const ImRc rc = remove(txn, vfs)) return rc;
    vfs.name = newName;
    return insert(txn, vfs);
}

// Appends the number with three digits: "data" and 7 give "data007". A name of 64 bytes is cut to
// 61 to make room, or further if the cut would split a character. The number must not exceed 999,
// or the count of zeros would wrap around.
static std::string numbered(std::string_view name, int number)
{
    constexpr std::size_t digits = 3;
    std::size_t size = std::min(name.size(), imLongestVfsName - digits);
    while (size && size < name.size() && isInsideCharacter(name[size])) size--;
    const std::string text = std::to_string(number);
    return std::string(name.substr(0, size)).append(digits - text.size(), '0') + text;
}

// A name is free if both lookups miss. A name in use is no failure: the result is imOk with `free`
// false.
static ImRc isFree(TmTxnDesc* txn, std::uint32_t node, const std::string& name, bool& free)
{
    VirtualFilespace vfs{node, name};
    std::uint32_t id;
    ImRc rc = fetch(txn, vfs);
    if (rc == imNoMapping) rc = imFindFsName(txn, node, name, id);
    free = rc == imNoFs;
    return rc == imNoFs ? imOk : rc;
}

static ImRc findFree(TmTxnDesc* txn, std::uint32_t node, const std::string& name, const std::set<std::string>& avoided,
                     std::string& found)
{
    for (int number = 1; number <= 99; number++) {
        found = numbered(name, number);
        bool free = false;
        // An avoided name uses up its number, so the 99 attempts include these.
        if (avoided.contains(found)) continue;
        if (const ImRc rc = isFree(txn, node, found, free)) return rc;
        if (free) return imOk;
    }
    return imInternal;
}

ImRc imAutoRenameVirtualFSMapping(std::uint32_t node, const std::string& name, const std::set<std::string>& avoided,
                                  std::string& newName)
{
    TmTxn txn(HERE);
    if (lockForChange(txn, node, name) != imOk) return imLockConflict;
    std::string found;
    if (const ImRc rc = findFree(txn, node, name, avoided, found)) return rc;
    std::uint32_t id;
    ImRc rc = imGetFsId(txn, node, name, id);
    // Without a filespace only the virtual filespace is renamed. Otherwise imUpdateFsName takes
    // care of both, and a failed lookup is passed on.
    rc = rc == imNoFs ? renameVFSName(txn, node, name, found) : rc ? rc : imUpdateFsName(txn, node, id, found);
    if (!rc) rc = imCommit(HERE, txn);
    // Set only after the commit, so the caller never gets a name that was rolled back.
    if (!rc) newName = found;
    return rc;
}

// ---- Queries -------------------------------------------------------------------------------------------------------

ImRc getVFSEntry(TmTxnDesc* txn, std::uint32_t node, const std::string& name, VirtualFilespace& vfs)
{
    if (imLockVfs(txn, node, name, LockMode::intentShared) != imOk) return imLockConflict;
    vfs.node = node;
    vfs.name = name;
    const ImRc rc = fetch(txn, vfs);
    // The lock is returned at once, not at the transaction's end, so the entry may be outdated by
    // the time the caller uses it.
    imUnlockVfs(txn, node, name);
    return rc == imNoMapping ? imNotFound : rc;
}

ImRc imGetVfsList(TmTxnDesc* txn, std::uint32_t node, const ImPattern& pattern, std::vector<VirtualFilespace>& list)
{
    const ImNodeLocked locked(txn, node);
    if (!locked) return imLockConflict;
    TbRc rc;
    // Matches are appended, and what the list already contains stays. Without a pattern every
    // entry matches.
    for (const VirtualFilespace& vfs : virtualFilespaces.scan(txn, rc, node))
        if (!pattern || matchPattern(vfs.name, *pattern)) list.push_back(vfs);
    return imTableRc(HERE, rc);
}
