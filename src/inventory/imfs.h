// Filespaces: a node's file systems, under their names on this server. Most functions do not find a filespace that is
// being deleted.
#pragma once

#include <functional>
#include <span>
#include <string>

#include "inventory/im.h"

inline constexpr std::uint16_t imUnicodeFs = 0x7000;

// ---- Definition ----------------------------------------------------------------------------------------------------

// Defines a filespace and assigns its id. If the name exists already, `fs` gets the id of that filespace.
// imLockConflict: also if a filespace of this name is still being deleted.
[[nodiscard]] ImRc imAddFs(TmTxnDesc* txn, Filespace& fs);
// Insert and delete the rows of a filespace that the caller has locked. imExists: the name or id is taken.
[[nodiscard]] ImRc imInsertFs(TmTxnDesc* txn, const Filespace& fs);
[[nodiscard]] ImRc imRemoveFs(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);

// Renames a filespace, and the virtual filespace (see imvfs.h) that has the same name.
[[nodiscard]] ImRc imUpdateFsName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& newName);

// No change of a closed filespace begins, and no restore of it. A hidden one is closed, and queries do not find it.
// Each call is taken back by one of its counterpart.
void imCloseFs(std::uint32_t node, std::span<const std::uint32_t> ids);
void imOpenFs(std::uint32_t node, std::span<const std::uint32_t> ids);
void imHideFs(std::uint32_t node, std::uint32_t id);
void imShowFs(std::uint32_t node, std::uint32_t id);
bool imIsFsHidden(std::uint32_t node, std::uint32_t id);

// ---- One filespace -------------------------------------------------------------------------------------------------

[[nodiscard]] ImRc imGetFsId(TmTxnDesc* txn, std::uint32_t node, const std::string& name, std::uint32_t& id);
[[nodiscard]] ImRc imFsExists(std::uint32_t node, const std::string& name, bool& exists);
[[nodiscard]] ImRc imFsIsEmpty(std::uint32_t node, const std::string& name, bool& isEmpty); // true if undefined
// The filespace's name; $BACKUPSET$ for imObjectSetFs, which has no row.
[[nodiscard]] ImRc imGetFsName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::string& name);
// Whether the filespace is defined, which is assumed if it cannot be locked. False while a deletion runs there.
[[nodiscard]] bool imIsFsDefined(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imGetFsDirDelimiter(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, char& delimiter);
[[nodiscard]] ImRc imGetFsDefinition(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, Filespace& fs);
[[nodiscard]] ImRc imFetchFsRow(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id,
                                Filespace& fs); // takes no lock

struct ImFsPolicy {
    bool isLocal = true;         // this server's policy applies; false: another server stores its volumes here
    std::uint32_t graceDays = 0; // how long volumes stay that the other server has deleted
};
[[nodiscard]] ImRc imIsLocalPolicyUsed(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, ImFsPolicy& policy);

// ---- Changes -------------------------------------------------------------------------------------------------------

// Each of the following routines changes one value, and locks the filespace until the transaction ends.
[[nodiscard]] ImRc imUpdateFsType(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& type);
[[nodiscard]] ImRc imUpdateFsInfo(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, const std::string& info);
[[nodiscard]] ImRc imUpdateFsDirDelimiter(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, char delimiter);
[[nodiscard]] ImRc imUpdateFsCapacity(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint64_t bytes);
[[nodiscard]] ImRc imUpdateFsOccupancy(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint64_t bytes);
[[nodiscard]] ImRc imUpdateFsRenameNoPrompt(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imUpdateFsMaxPath(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint32_t bytes);
[[nodiscard]] ImRc imUpdateFsObjCount(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, std::uint32_t count);

// Record in the filespace that a backup begins or ends now. A backup during which active versions were deleted is not
// recorded as complete. An image backup gets the date saved at its beginning.
[[nodiscard]] ImRc imUpdateFsBackupStart(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imUpdateFsBackupComplete(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imSaveFsIncrImageDate(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imUpdateFsIncrImageDate(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);

[[nodiscard]] ImRc imSetFsDeleteOccurred(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imSetFsLongNames(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imSetFsEncrypted(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);

// ---- Many filespaces -----------------------------------------------------------------------------------------------

using ImPattern = std::optional<std::string>; // see encodePattern; null matches all names, "" only empty ones

// Calls `work`, without a lock on the node, for each matching filespace until it answers false.
[[nodiscard]] ImRc imForEachFs(TmTxnDesc* txn, std::uint32_t node, const ImPattern& pattern,
                               const std::function<bool(const Filespace&)>& work);

// Whether a filespace of the node has Unicode or long names. imNodeHasUnicodeFs: also true after a failure to read.
[[nodiscard]] bool imNodeHasUnicodeFs(TmTxnDesc* txn, std::uint32_t node);
[[nodiscard]] ImRc imNodeHasLongNameFs(TmTxnDesc* txn, std::uint32_t node, bool& has);

[[nodiscard]] ImRc imFsHasBackupObjects(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, bool& has);
[[nodiscard]] ImRc imFsHasArchiveObjects(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id, bool& has);
