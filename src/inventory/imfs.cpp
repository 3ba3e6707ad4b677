// Definition and changes of single filespaces. Their names have a table of their own; both rows are changed together.
#include "inventory/imfs.h"

#include "accounts/accounts.h"
#include "inventory/im_private.h"
#include "inventory/imvfs.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "session/volumes/volumesession.h"

static constexpr std::uint32_t highestId = imObjectSetFs - 1;

// ---- Definition ----------------------------------------------------------------------------------------------------

ImRc imInsertFs(TmTxnDesc* txn, const Filespace& fs)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    part->addsFs = true;
    TbRc rc = filespaceNames.insert(txn, {fs.node, fs.name, fs.id});
    if (rc == tbExists) return imExists;
    if (!rc) rc = filespaces.insert(txn, fs);
    return rc == tbExists ? imExists : imTableRc(HERE, rc);
}

// Deletes the filespace's name row, unless it belongs to another filespace: older releases allowed equal names.
static TbRc removeName(TmTxnDesc* txn, const Filespace& fs)
{
    FilespaceName name{fs.node, fs.name};
    if (const TbRc rc = filespaceNames.fetch(txn, name)) return rc == tbNotFound ? tbOk : rc;
    return name.id == fs.id ? filespaceNames.remove(txn, name) : tbOk;
}

static std::uint64_t packed(std::uint32_t node, std::uint32_t id) { return std::uint64_t{node} << 32 | id; }

static std::atomic<std::uint64_t>& placeOf(std::uint64_t key)
{
    return IMV->definedFs[(key * 0x9E3779B97F4A7C15) >> 52];
}

ImRc imRemoveFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    Filespace fs{node, id};
    std::uint64_t key = packed(node, id);
    placeOf(key).compare_exchange_strong(key, 0);
    TbRc rc = filespaces.fetch(txn, fs);
    if (rc == tbNotFound) return imNoFs;
    if (!rc) rc = removeName(txn, fs);
    if (!rc) rc = filespaces.remove(txn, fs);
    return imTableRc(HERE, rc, imNoFs);
}

static ImRc imAssignFsId(TmTxnDesc* txn, std::uint32_t node, std::uint32_t& id)
{
    NodeCounters counters{node};
    if (const TbRc rc = nodeCounters.fetch(txn, counters)) return imTableRc(HERE, rc);
    if (counters.nextFs > highestId) {
        outMsgf(IMFS_INVALID_FSID, counters.nextFs);
        return imInternal;
    }
    id = counters.nextFs++;
    return imTableRc(HERE, nodeCounters.update(txn, counters, &NodeCounters::nextFs));
}

static ImRc lockNames(TmTxnDesc* txn, std::uint32_t node)
{
    if (imLockOnlyInventory(txn, LockMode::intentExclusive) != imOk) return imLockConflict;
    return imLockOnlyNode(txn, node, LockMode::exclusiveIntentExclusive);
}

static ImRc checkName(std::uint32_t node, const std::string& name)
{
    if (name.empty()) {
        outMsgf(IMFS_INVALID_FSNAME, "", 0, admNodeNameForId(node));
        return imNoName;
    }
    return name.size() > imLongestFsName ? imNameTooLong : imOk;
}

ImRc imFindFsName(TmTxnDesc* txn, std::uint32_t node, const std::string& name, std::uint32_t& id)
{
    FilespaceName row{node, name};
    const TbRc rc = filespaceNames.fetch(txn, row);
    id = row.id;
    return imTableRc(HERE, rc, imNoFs);
}

static bool isClosed(const FsKey& fs)
{
    const Locked lock(IMV->mutex);
    return IMV->hiddenFs.contains(fs) || IMV->closedFs.contains(fs);
}

ImRc imAddFs(TmTxnDesc* txn, Filespace& fs)
{
    if (const ImRc rc = checkName(fs.node, fs.name)) return rc;
    if (fs.info.size() > imLongestFsInfo || fs.type.size() > imLongestFsType) return imNameTooLong;
    if (lockNames(txn, fs.node) != imOk) return imLockConflict;
    const ImRc missing = imFindFsName(txn, fs.node, fs.name, fs.id);
    if (!missing && isClosed({fs.node, fs.id})) return imLockConflict; // nothing can be stored there yet
    if (missing != imNoFs) return missing;

    if (const ImRc rc = imAssignFsId(txn, fs.node, fs.id)) return rc;
    if (imLockOnlyFs(txn, fs.node, fs.id, LockMode::exclusive) != imOk) return imLockConflict;
    return imInsertFs(txn, fs);
}

// ---- Deletion ------------------------------------------------------------------------------------------------------

void imCloseFs(std::uint32_t node, std::span<const std::uint32_t> ids)
{
    const Locked lock(IMV->mutex);
    for (const std::uint32_t id : ids) IMV->closedFs.insert({node, id});
}

void imOpenFs(std::uint32_t node, std::span<const std::uint32_t> ids)
{
    const Locked lock(IMV->mutex);
    for (const std::uint32_t id : ids) IMV->closedFs.extract({node, id}); // one entry: others may have closed it, too
}

void imHideFs(std::uint32_t node, std::uint32_t id)
{
    const Locked lock(IMV->mutex);
    IMV->hiddenFs.insert({node, id});
}

void imShowFs(std::uint32_t node, std::uint32_t id)
{
    const Locked lock(IMV->mutex);
    IMV->hiddenFs.extract({node, id});
}

bool imIsFsHidden(std::uint32_t node, std::uint32_t id)
{
    if (!IMV) return false; // in storage agents
    const Locked lock(IMV->mutex);
    return IMV->hiddenFs.contains({node, id});
}

// ---- One filespace -------------------------------------------------------------------------------------------------

ImRc imFetchFsRow(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, Filespace& fs)
{
    if (imIsFsHidden(node, id)) return imNoFs;
    fs.node = node;
    fs.id = id;
    return imTableRc(HERE, filespaces.fetch(txn, fs), imNoFs);
}

ImRc imGetFsDefinition(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, Filespace& fs)
{
    const ImFsLocked locked(txn, node, id);
    return locked ? imFetchFsRow(txn, node, id, fs) : imLockConflict;
}

ImRc imGetFsName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::string& name)
{
    Filespace fs;
    const ImRc rc = id == imObjectSetFs ? imOk : imGetFsDefinition(txn, node, id, fs);
    name = id == imObjectSetFs ? "$BACKUPSET$" : std::move(fs.name);
    return rc;
}

ImRc imGetFsDirDelimiter(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, char& delimiter)
{
    Filespace fs;
    const ImRc rc = imGetFsDefinition(txn, node, id, fs);
    delimiter = static_cast<char>(fs.delimiter.value_or(0));
    return rc;
}

ImRc imGetFsId(TmTxnDesc* txn, std::uint32_t node, const std::string& name, std::uint32_t& id)
{
    for (;;) {
        if (const ImRc rc = imFindFsName(txn, node, name, id)) return rc;
        const ImFsLocked locked(txn, node, id);
        if (!locked) return imLockConflict;
        std::uint32_t now; // a transaction for which this one had to wait may have changed the name
        if (const ImRc rc = imFindFsName(txn, node, name, now)) return rc;
        if (now == id) return imIsFsHidden(node, id) ? imNoFs : imOk;
    }
}

ImRc imFsExists(std::uint32_t node, const std::string& name, bool& exists)
{
    TmTxn txn(HERE);
    std::uint32_t id;
    const ImRc rc = imGetFsId(txn, node, name, id);
    exists = rc == imOk;
    return rc == imNoFs ? imOk : rc;
}

static bool addsFilespaces(const TmTxnDesc* txn)
{
    const auto* const part = static_cast<const ImTxn*>(tmGetAnchor(tmPartIm, txn));
    return part && part->addsFs;
}

bool imIsFsDefined(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    const ImFsLocked locked(txn, node, id);
    if (isClosed({node, id})) return false;
    if (!locked) {
        TRACE(IMFS, "Can't lock filespace %u of node %u. Assume it exists.", id, node);
        return true;
    }
    const std::uint64_t key = packed(node, id);
    std::atomic<std::uint64_t>& place = placeOf(key);
    if (place == key) return true;
    Filespace fs;
    if (imFetchFsRow(txn, node, id, fs) != imOk) return false;
    if (!addsFilespaces(txn)) place = key; // not cached if the definition may be undone
    return true;
}

// ---- Retention policy ----------------------------------------------------------------------------------------------

static bool isServer(std::uint32_t node)
{
    const auto entry = nodeDirectory.find(node);
    return entry && entry->type == NodeType::server;
}

// Reads what another server has stored with its filespace: a version, and the days.
static bool readServerInfo(std::string_view info, std::uint32_t& graceDays)
{
    static constexpr char version = 1;
    if (info.size() != 5 || info[0] != version) return false;
    graceDays = be32(&info[1]);
    return true;
}

ImRc imIsLocalPolicyUsed(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, ImFsPolicy& policy)
{
    policy = {};
    if (id == imObjectSetFs) return imOk;
    Filespace fs{node, id};
    // Also if the filespace is being deleted.
    if (const ImRc rc = imTableRc(HERE, filespaces.fetch(txn, fs), imNoFs)) return rc;
    const bool isOfServer = fs.localPolicy && fs.type == imServerFsType && isServer(node);
    policy.isLocal = fs.localPolicy.value_or(1) == 1 && !isOfServer;
    if (policy.isLocal || readServerInfo(fs.info, policy.graceDays)) return imOk;
    outDiagf(HERE, "Filespace %u of node %u does not say how long its objects are kept.", id, node);
    return imInternal;
}

// ---- Changes -------------------------------------------------------------------------------------------------------

template <typename... Field> static ImRc write(TmTxnDesc* txn, const Filespace& fs, Field Filespace::*... fields)
{
    return imTableRc(HERE, filespaces.update(txn, fs, fields...), imNoFs);
}

static ImRc lockForChange(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    if (imLockFs(txn, node, id, LockMode::exclusiveIntentExclusive) != imOk) return imLockConflict;
    return isClosed({node, id}) ? imNoFs : imOk;
}

template <typename Field, typename Value>
static ImRc change(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, Field Filespace::*field, const Value& value)
{
    if (const ImRc rc = lockForChange(txn, node, id)) return rc;
    Filespace fs{node, id};
    fs.*field = value;
    return write(txn, fs, field);
}

ImRc imUpdateFsType(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& type)
{
    return type.size() > imLongestFsType ? imNameTooLong : change(txn, node, id, &Filespace::type, type);
}

ImRc imUpdateFsInfo(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& info)
{
    return info.size() > imLongestFsInfo ? imNameTooLong : change(txn, node, id, &Filespace::info, info);
}

ImRc imUpdateFsDirDelimiter(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, char delimiter)
{
    return change(txn, node, id, &Filespace::delimiter, static_cast<std::uint8_t>(delimiter));
}

ImRc imUpdateFsCapacity(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint64_t bytes)
{
    return change(txn, node, id, &Filespace::capacity, bytes);
}

ImRc imUpdateFsOccupancy(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint64_t bytes)
{
    return change(txn, node, id, &Filespace::occupancy, bytes);
}

ImRc imUpdateFsRenameNoPrompt(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    return change(txn, node, id, &Filespace::renamePrompt, 0);
}

ImRc imUpdateFsMaxPath(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint32_t bytes)
{
    return change(txn, node, id, &Filespace::longestPath, bytes);
}

ImRc imUpdateFsObjCount(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint32_t count)
{
    return change(txn, node, id, &Filespace::objectCount, count);
}

ImRc imUpdateFsBackupStart(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    return change(txn, node, id, &Filespace::backupStart, localDate());
}

ImRc imSaveFsIncrImageDate(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    return change(txn, node, id, &Filespace::savedImageDate, localDate());
}

ImRc imUpdateFsBackupComplete(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    if (const ImRc rc = lockForChange(txn, node, id)) return rc;
    Filespace fs;
    if (const ImRc rc = imFetchFsRow(txn, node, id, fs)) return rc;
    if (fs.backupStart && fs.deletionDate && *fs.backupStart <= *fs.deletionDate) {
        outMsgf(IM_FS_DEL_MID_BACKUP, admNodeNameForId(node), node, outDisplayName(fs.name), id);
        return imOk;
    }
    fs.backupEnd = localDate();
    return write(txn, fs, &Filespace::backupEnd);
}

ImRc imUpdateFsIncrImageDate(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    if (const ImRc rc = lockForChange(txn, node, id)) return rc;
    Filespace fs;
    if (const ImRc rc = imFetchFsRow(txn, node, id, fs)) return rc;
    fs.imageDate = fs.savedImageDate.value_or(localDate());
    fs.savedImageDate.reset();
    return write(txn, fs, &Filespace::imageDate, &Filespace::savedImageDate);
}

ImRc imSetFsDeleteOccurred(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    Filespace fs{node, id};
    fs.deletionDate = latestDate();
    return write(txn, fs, &Filespace::deletionDate);
}

ImRc imSetFsLongNames(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    Filespace fs{node, id};
    fs.longNames = 1;
    return write(txn, fs, &Filespace::longNames);
}

ImRc imSetFsEncrypted(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    Filespace fs{node, id};
    fs.encrypted = 1;
    return write(txn, fs, &Filespace::encrypted);
}

// ---- Names ---------------------------------------------------------------------------------------------------------

static ImRc moveName(TmTxnDesc* txn, const Filespace& fs, const std::string& newName)
{
    TbRc rc = filespaceNames.insert(txn, {fs.node, newName, fs.id});
    if (rc == tbExists) return imNameTaken;
    if (!rc) rc = removeName(txn, fs);
    return imTableRc(HERE, rc);
}

ImRc imUpdateFsName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& newName)
{
    if (const ImRc rc = checkName(node, newName)) return rc;
    if (lockNames(txn, node) != imOk || imLockOnlyFs(txn, node, id, LockMode::exclusive) != imOk) {
        outMsgf(IM_OP_LOCK_CONFLICT, "Update File space", admNodeNameForId(node));
        return imLockConflict;
    }
    Filespace fs;
    if (const ImRc rc = imFetchFsRow(txn, node, id, fs)) return rc;
    if (hasUnicodeTag(newName) != hasUnicodeTag(fs.name)) return imUnicodeDiffers;
    if (newName == fs.name) return imOk;
    if (VirtualFilespace other; getVFSEntry(txn, node, newName, other) == imOk) return imNameTaken;
    const ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;

    if (const ImRc rc = moveName(txn, fs, newName)) return rc;
    const std::string oldName = std::exchange(fs.name, newName);
    if (part->recordsDeletions) fs.deletionDate = latestDate(); // nothing is left under the old name
    if (const ImRc rc = write(txn, fs, &Filespace::name, &Filespace::deletionDate)) return rc;
    if (hasUnicodeTag(oldName)) return imOk; // virtual filespaces have no names in Unicode
    const ImRc rc = renameVFSName(txn, node, oldName, newName);
    return rc == imNoMapping ? imOk : rc;
}
