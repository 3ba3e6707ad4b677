// Filespaces: what the file systems of a node's machine are called here. Every object lies in one. A name is any bytes,
// up to 1024 of them, and no two filespaces of a node have the same one. While a filespace is being deleted, nobody
// finds it any more: imNoFs.
#pragma once

#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "inventory/im.h"

inline constexpr std::uint16_t imUnicodeFs = 0x7000; // the name code of filespaces with names in Unicode

// ---- Definition ----------------------------------------------------------------------------------------------------

// A filespace with all its fields but the id, which it gets; that of the old one when there is one with the name.
// imNoName, imNameTooLong, imLockConflict: the old one is being deleted, ...
[[nodiscard]] ImRc imAddFs(tmTxnDesc* txn, Filespace& fs);
[[nodiscard]] ImRc imAssignFsId(tmTxnDesc* txn, std::uint32_t node, std::uint32_t& id);
// The row itself with its name's. Whoever calls these has locked the filespace or its node. imExists.
[[nodiscard]] ImRc imInsertFs(tmTxnDesc* txn, const Filespace& fs);
[[nodiscard]] ImRc imRemoveFs(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);

// The node's virtual filespace of that name goes along. imNameTaken, imUnicodeDiffers: both names must be in Unicode,
// or none; imNoName, imNameTooLong: also for that virtual filespace.
[[nodiscard]] ImRc imUpdateFsName(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& newName);

// From the first to the second, others find it being deleted; with several deletions until the last one has ended.
// imLockConflict, ...
[[nodiscard]] ImRc ImRegisterFsDeletion(std::uint32_t node, std::uint32_t id);
void ImUnregisterFsDeletion(std::uint32_t node, std::uint32_t id);
bool imIsFsBeingDeleted(std::uint32_t node, std::uint32_t id);

// ---- One filespace -------------------------------------------------------------------------------------------------

[[nodiscard]] ImRc imGetFsId(tmTxnDesc* txn, std::uint32_t node, const std::string& name, std::uint32_t& id);
[[nodiscard]] ImRc imFsExists(std::uint32_t node, const std::string& name, bool& exists);
[[nodiscard]] ImRc imFsIsEmpty(std::uint32_t node, const std::string& name, bool& isEmpty); // or does not exist
[[nodiscard]] ImRc imGetFsName(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::string& name); // also of sets
// When it cannot be locked, it is taken for defined.
[[nodiscard]] bool imIsFsDefined(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imGetFsDirDelimiter(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, char& delimiter);
[[nodiscard]] ImRc imGetFsDefinition(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, Filespace& fs);
[[nodiscard]] ImRc imFetchFsRow(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id,
                                Filespace& fs); // for one who has locked it

struct ImFsPolicy {
    bool isLocal = true;         // its objects are kept as the policy here says
    std::uint32_t graceDays = 0; // else: they are another server's, which deletes them
};
[[nodiscard]] ImRc ImIsLocalPolicyUsed(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, ImFsPolicy& policy);

// ---- Changes -------------------------------------------------------------------------------------------------------

// Each changes what its name says, and locks the filespace until the transaction ends.
[[nodiscard]] ImRc imUpdateFsType(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& type);
[[nodiscard]] ImRc imUpdateFsInfo(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& info);
[[nodiscard]] ImRc imUpdateFsDirDelimiter(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, char delimiter);
[[nodiscard]] ImRc imUpdateFsCapacity(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint64_t bytes);
[[nodiscard]] ImRc imUpdateFsOccupancy(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint64_t bytes);
[[nodiscard]] ImRc imUpdateFsRenameNoPrompt(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint8_t value);
[[nodiscard]] ImRc imUpdateFsMaxPath(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint32_t bytes);
[[nodiscard]] ImRc imUpdateFsObjCount(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint32_t count);

// The dates of backups, which are now. A backup during which objects were deleted does not count as complete; that is
// told. The date of an image is the one that was saved when it began, if there is one.
[[nodiscard]] ImRc imUpdateFsBackupStart(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imUpdateFsBackupComplete(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imSaveFsIncrImageDate(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imUpdateFsIncrImageDate(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);

// For the end of a transaction, which has its locks.
[[nodiscard]] ImRc imSetFsDeleteOccurred(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imSetFsLongNames(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imSetFsEncrypted(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);

// ---- Many filespaces -----------------------------------------------------------------------------------------------

using ImPattern = std::optional<std::string>; // encoded; none: all names fit, while nothing fits an empty one

// Gives the work each filespace of a node whose name fits, until it answers false. They are read in pieces, and the
// node is free while the work goes on.
[[nodiscard]] ImRc imForEachFs(tmTxnDesc* txn, std::uint32_t node, const ImPattern& pattern,
                               const std::function<bool(const Filespace&)>& work);

// Whether one of the node's filespaces is like that; also when they cannot be read.
[[nodiscard]] bool imNodeHasUnicodeFs(tmTxnDesc* txn, std::uint32_t node);
[[nodiscard]] ImRc imNodeHasLongNameFs(tmTxnDesc* txn, std::uint32_t node, bool& has);

[[nodiscard]] ImRc imFsHasBackupObjects(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, bool& has);
[[nodiscard]] ImRc imFsHasArchiveObjects(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id, bool& has);
