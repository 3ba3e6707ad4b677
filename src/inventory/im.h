// The inventory: the objects that nodes have stored, by filespace, and their attributes.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "inventory/imtables.h"

class OutStreamDesc;
class TmTxnDesc;

enum ImRc : int { // fixed: storage agents and clients get these numbers
    imOk = 0,
    imEnd = 1,         // no more rows
    imNoRetention = 2, // the policy does not provide for the object
    imNodeExists = 3,
    imNoNode = 4,
    imHasFilespaces = 5,
    imExists = 6,
    imNoFs = 7, // the filespace is undefined or being deleted
    imNotFound = 8,
    imRestoreRuns = 9, // another restore has the same selection
    imFileExists = 9,  // the external id is in use
    imNoActive = 11,
    imRuleExists = 12,
    imNotAuthorized = 13,
    imNoMemory = 14,
    imNoLogSpace = 15,
    imNoDbSpace = 16,
    imLockConflict = 17,
    imSetInUse = 18,
    imInternal = 19,
    imAborted = 21,
    imNameHasVersions = 22,
    imWrongOwner = 23,
    imCancelled = 24,
    imIsSet = 25,
    imFixedName = 25, // the object cannot be changed like this
    imHasSets = 26,
    imMergeRefused = 28, // the versions of both names cannot be merged
    imSetVolumes = 30,   // volumes of an object set could not be deleted
    imUnicodeDiffers = 32,
    imIsGrouped = 33, // the object's role in a group forbids the change
    imNameTooLong = 34,
    imNoName = 35,
    imStoreConflict = 36, // imLockConflict while a backup or archive is being stored
    imHeldAlready = 39,
    imRetained = 40,  // the object may not be deleted now
    imNoBackups = 41, // the server only accepts archives
    imNameTaken = 43,
    imMappingExists = 44, // a virtual filespace has this path
    imHasFs = 45,         // the virtual filespace has a filespace with its backups
    imNoMapping = 46,
    imIsLeader = 22,
    imNoBase = 27,
    imNotEligible = 28, // the object cannot be a member of this group
};

// ---- Start ---------------------------------------------------------------------------------------------------------

// Called at the start, after the database was opened. `isUtility`: there are no clients.
int imInit(bool isUtility = false);
void imHalt();

void imShowGlobalVars(OutStreamDesc* out);

// ---- All objects ---------------------------------------------------------------------------------------------------

// The range set by SET OBJECTRANGE. imNotFound: no range is set, or it is invalid.
[[nodiscard]] ImRc imGetObjectRange(OutStreamDesc* out, ObjectRange& range);

// ---- Nodes ---------------------------------------------------------------------------------------------------------

// Creates the node's counters, in the transaction that registers the node.
[[nodiscard]] ImRc imAddNodeIdAssignment(TmTxnDesc* txn, std::uint32_t node);
// Deletes the inventory's rows for a node.
[[nodiscard]] ImRc imDeleteNodeId(TmTxnDesc* txn, std::uint32_t node);
// Whether any node has stored objects. No session can store any until the transaction ends.
[[nodiscard]] ImRc imIsAnyDataStored(TmTxnDesc* txn, bool& isStored);

// ---- Objects by their id -------------------------------------------------------------------------------------------

struct StoredNames {
    std::string high{}, low{};
};
// Read an object's rows, or set the size of its header. imNotFound: there is no such object, or it is of another kind.
[[nodiscard]] ImRc imGetObject(TmTxnDesc* txn, std::uint64_t id, StoredObject& object);
[[nodiscard]] ImRc imGetBackupRow(TmTxnDesc* txn, std::uint64_t id, BackupObject& row, StoredObject* object = nullptr);
[[nodiscard]] ImRc imGetArchiveRow(TmTxnDesc* txn, std::uint64_t id, ArchiveObject& row,
                                   StoredObject* object = nullptr); // also for object sets
[[nodiscard]] ImRc imGetSpaceMgRow(TmTxnDesc* txn, std::uint64_t id, SpaceManagedObject& row,
                                   StoredObject* object = nullptr);
[[nodiscard]] ImRc imSetHeaderSize(TmTxnDesc* txn, std::uint64_t id, std::uint16_t size);
// The group under which pools keep a node's data of one kind and filespace. The number is fixed, since it is stored.
std::uint32_t imGroupOf(ImCopy copy, std::uint32_t fs);
// Fills in an object's node and filespace if they are 0. imNoFs: the filespace is being deleted.
[[nodiscard]] ImRc imResolveObjectFs(TmTxnDesc* txn, std::uint64_t id, std::uint32_t& node, std::uint32_t& fs);

// Finds the active version of the name in `row`.
[[nodiscard]] ImRc imGetActiveBackupRow(TmTxnDesc* txn, BackupObject& row);
// The same for images of either type: full and differential ones replace each other.
[[nodiscard]] ImRc imFindActive(TmTxnDesc* txn, const BackupObject& name, BackupObject& active);
// The allowed number of inactive versions when a client changes a file; null: any number, also while an import fills
// the filespace. `group` counts if the policy has none for the file's class now.
using ImVersionLimit = std::optional<std::size_t>;
ImVersionLimit imLimitNow(const struct CopyGroup& group, const BackupObject& name, bool hasActive);
// The archive's entry for expiration.
[[nodiscard]] ImRc imGetArchExpObjRow(TmTxnDesc* txn, const ArchiveObject& archive, ExpiringObject& row);
bool imIsArchiveDateNone(const ArchiveObject& archive); // the client has deleted the archive

// ---- Attributes of one object --------------------------------------------------------------------------------------

[[nodiscard]] ImRc imGetTocObjectInfo(TmTxnDesc* txn, std::uint64_t id, std::uint64_t& entries);
// The variable part of the client's information about the object.
[[nodiscard]] ImRc imGetDependentAttribs(TmTxnDesc* txn, std::uint64_t id, std::string& attributes);
[[nodiscard]] ImRc imGetBackupDates(TmTxnDesc* txn, std::uint64_t id, Date& inserted,
                                    Date& deactivated); // forever: the version is active
// The client's key for the object; empty: there is none. The caller must wipe it.
[[nodiscard]] ImRc imGetObjectEncryptionKey(TmTxnDesc* txn, std::uint64_t id, std::string& key);

// ---- Display of objects --------------------------------------------------------------------------------------------

std::string imDataTypeName(std::uint8_t setData); // of an object set
// An object's high-level and low-level name as one text of at most `longest` bytes. If longer, the middle of the path
// is left out, and the text begins with `prefix`. Without a transaction, references to long names are not replaced.
[[nodiscard]] ImRc setDisplayName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, StoredNames names,
                                  std::size_t longest, std::string_view prefix, std::string& shown);
