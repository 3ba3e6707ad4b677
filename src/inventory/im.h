// The inventory: which objects the nodes have stored, in which filespaces, and what is known of them. All its services
// work in the caller's transaction, and take the locks that they need with it.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

#include "inventory/imtables.h"
#include "kernel/message.h"

class outStreamDesc;
class tmTxnDesc;

enum ImRc : int { // fixed: storage agents and clients get these numbers
    imOk = 0,
    imEnd = 1,         // of a query
    imNoRetention = 2, // policy knows none
    imNodeExists = 3,  // the node has its counters already
    imNoNode = 4,      // it has none
    imHasFilespaces = 5,
    imExists = 6,
    imNoFs = 7, // not defined, or being deleted
    imNotFound = 8,
    imRestoreRuns = 9, // and cannot be shared
    imFileExists = 9,  // one has migrated with that external id already
    imNoActive = 11,   // no active version
    imRuleExists = 12,
    imNotAuthorized = 13, // no rule allows it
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
    imFixedName = 25, // objects of this type are not renamed
    imHasSets = 26,
    imMergeRefused = 28, // both names have versions that do not fit together
    imSetVolumes = 30,   // of an object set could not be deleted
    imUnicodeDiffers = 32,
    imIsGrouped = 33, // the object goes with its group
    imNameTooLong = 34,
    imNoName = 35,        // it is empty
    imStoreConflict = 36, // as imLockConflict, while an object was being stored
    imStillActive = 37,   // elsewhere
    imHeldAlready = 39,
    imRetained = 40,  // its retention or a hold forbids it
    imNoBackups = 41, // the server protects archives, and takes nothing else
    imNameTaken = 43,
    imMappingExists = 44, // of the same path
    imHasFs = 45,         // of that name
    imNoMapping = 46,
    imIsLeader = 22,    // it leads the group, and is no member of it
    imNoBase = 27,      // against which a difference could be stored
    imNotEligible = 28, // for this group
};

// ---- Start ---------------------------------------------------------------------------------------------------------

// Start step, after the database. 0, or the cause has been told.
int imInit(bool isUtility = false);
void imHalt();

void imShowGlobalVars(outStreamDesc* out);

// ---- What concerns all objects -------------------------------------------------------------------------------------

// The objects that SET OBJECTRANGE has chosen. imNotFound: none, or the range makes no sense, which is told.
[[nodiscard]] ImRc imGetObjectRange(outStreamDesc* out, ObjectRange& range);

// ---- Nodes ---------------------------------------------------------------------------------------------------------

// With the node itself, in the same transaction. imNodeExists, imLockConflict, ...
[[nodiscard]] ImRc imAddNodeIdAssignment(tmTxnDesc* txn, std::uint32_t node);
// Refuses while the node has data: imHasSets, imHasFilespaces. imNoNode: it had no counters.
[[nodiscard]] ImRc imDeleteNodeId(tmTxnDesc* txn, std::uint32_t node);
// Until the transaction ends, nobody can store anything.
[[nodiscard]] ImRc imIsAnyDataStored(tmTxnDesc* txn, bool& isStored);

// ---- Objects by their id -------------------------------------------------------------------------------------------

struct StoredNames {
    std::string high{}, low{};
};
// All of these answer imNotFound when there is none, or when it is of another kind.
[[nodiscard]] ImRc imGetObject(tmTxnDesc* txn, std::uint64_t id, StoredObject& object);
[[nodiscard]] ImRc ImGetBackupRow(tmTxnDesc* txn, std::uint64_t id, BackupObject& row, StoredObject* object = nullptr);
[[nodiscard]] ImRc ImGetArchiveRow(tmTxnDesc* txn, std::uint64_t id, ArchiveObject& row,
                                   StoredObject* object = nullptr); // also of an object set
[[nodiscard]] ImRc ImGetSpaceMgRow(tmTxnDesc* txn, std::uint64_t id, SpaceManagedObject& row,
                                   StoredObject* object = nullptr);
[[nodiscard]] ImRc imSetHeaderSize(tmTxnDesc* txn, std::uint64_t id, std::uint16_t size);
// A pool keeps together what a node has stored of one kind in one filespace; the number of that group is fixed.
std::uint32_t bfGroupOf(ImCopy copy, std::uint32_t fs);
// Node and filespace of an object where they are not given, 0. imNoFs: the filespace is being deleted.
[[nodiscard]] ImRc imResolveObjectFs(tmTxnDesc* txn, std::uint64_t id, std::uint32_t& node, std::uint32_t& fs);

// The active version of a name, which the row's key holds without state and id. imNoActive.
[[nodiscard]] ImRc imGetActiveBackupRow(tmTxnDesc* txn, BackupObject& row);
// imNotFound: the archive's retention has not begun.
[[nodiscard]] ImRc ImGetArchExpObjRow(tmTxnDesc* txn, const ArchiveObject& archive, ExpiringObject& row);
bool imIsArchiveDateNone(const ArchiveObject& archive); // deleted by its client

// ---- What others ask of one object ---------------------------------------------------------------------------------

[[nodiscard]] ImRc imGetTocObjectInfo(tmTxnDesc* txn, std::uint64_t id, std::uint64_t& entries);
// The variable part of what the client sent with an object. imInternal: it lies outside of that.
[[nodiscard]] ImRc imGetDependentAttribs(tmTxnDesc* txn, std::uint64_t id, std::string& attributes);
[[nodiscard]] ImRc imGetBackupDates(tmTxnDesc* txn, std::uint64_t id, Date& inserted,
                                    Date& deactivated); // forever: it is active
// Empty: it was stored without one. The caller wipes it.
[[nodiscard]] ImRc imGetObjectEncryptionKey(tmTxnDesc* txn, std::uint64_t id, std::string& key);

// ---- How objects are shown -----------------------------------------------------------------------------------------

std::string imDataTypeName(std::uint8_t setData); // of an object set
// Both names in one. One that is too long loses the middle of its path, and has the prefix before it. Without a
// transaction the names are taken as they are.
[[nodiscard]] ImRc SetDisplayName(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, StoredNames names,
                                  std::size_t longest, std::string_view prefix, std::string& shown);
