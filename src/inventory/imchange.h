// Changes of the inventory by clients. They are collected during a transaction and made in order at its end:
//
//     ImChanges changes({node, owner, pmOpenDomain(node)});
//     changes.add(ImBackupInsert{...});             // once the object's data is stored
//     ImRc rc = changes.apply(txn);                 // then commit, or abort after a failure
//
// Filespaces are locked by ascending id, to avoid deadlocks. Names may be long; see imlongname.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "inventory/im.h"
#include "policy/policy.h"

struct ImObjectDesc { // an object as named by its client
    std::uint32_t node = 0, fs = 0;
    ImObject type = ImObject::any;
    std::string high{}, low{};
    std::uint32_t copyGroup = 0;
};

struct ImMembership { // of a new backup
    std::optional<ImGroup> type{};
    std::uint64_t leader = 0;     // the backup's own id or 0: it leads the group
    std::uint64_t peerLeader = 0; // for type delta: the leader of a peer group to which the backup also belongs
};

// ---- Backups -------------------------------------------------------------------------------------------------------

struct ImBackupInsert {
    ImObjectDesc object{};
    std::uint64_t id = 0;
    std::uint64_t size = 0; // on the server
    std::string owner{}, info{};
    std::uint32_t managementClass = 0;
    std::uint16_t headerSize = 0;
    std::uint8_t attribute = 0;
    ImMembership group{};
    std::string recognitionToken{};
    bool bypassesToken = false;
    std::optional<std::uint32_t> attributeSize{};
    std::optional<std::string> externalId{}, externalToken{};
    std::string clientKey{}; // the key with which the client has encrypted the object
};
struct ImImportedGroup { // a group to which an imported backup belongs
    ImGroup type = ImGroup::peer;
    std::uint64_t leader = 0;             // 0: not imported yet
    std::uint64_t sourceLeader = 0;       // the leader's id on the other server
    std::vector<std::uint64_t> waiting{}; // members imported before this backup, which is their leader
};
struct ImBackupImport {      // a version from another server
    ImBackupInsert backup{}; // `group` is not used
    Date inserted{}, deactivated = foreverDate;
    bool wasActive() const { return deactivated.isForever(); } // on that server
    bool hadExpired() const { return deactivated.isNone(); }
    std::string name{}; // the import's name, under which members wait for leaders
    std::vector<ImImportedGroup> groups{};
    bool isMerged = true;                                // version limits apply
    std::uint64_t known = 0;                             // the id of this version if it is here: then it only ends
    std::vector<std::uint64_t>* withoutActive = nullptr; // collects the ids for imLimitGone
};
struct ImBackupRebind { // all versions of a name
    ImObjectDesc object{};
    std::uint32_t managementClass = 0;
};
struct ImBackupRename { // the new name must not have versions
    ImObjectDesc object{};
    std::string high{}, low{};
};
struct ImBackupMerge { // the new name may have versions
    ImObjectDesc from{}, to{};
    bool isForced = false;
};
struct ImBackupDelete { // a single version
    std::uint64_t id = 0;
};
struct ImBackupDeactivate { // the client has deleted the object; type any: a file or directory
    ImObjectDesc object{};
};
struct ImBackupUpdate { // for the active version; fields without a value are not changed
    ImObjectDesc object{};
    std::optional<std::string> owner{}, info{};
    std::optional<std::uint32_t> attributeSize{};
    std::optional<std::string> externalId{}, externalToken{};
};
struct ImGroupAssign { // adds or removes members; without members only checks that the group exists
    std::string owner{};
    ImGroup type = ImGroup::peer;
    std::uint64_t leader = 0;
    std::vector<std::uint64_t> members{};
    bool removes = false;
};

// ---- Archives ------------------------------------------------------------------------------------------------------

struct ImArchiveInsert {
    ImObjectDesc object{};
    std::uint64_t id = 0;
    std::uint32_t domain = 0;
    std::uint64_t size = 0;
    std::string owner{}, description{}, info{};
    std::uint32_t managementClass = 0;
    std::uint16_t headerSize = 0;
    std::uint8_t attribute = 0;
    std::string clientKey{};
};
struct ImArchiveImport {
    ImArchiveInsert archive{};
    Date inserted{};
    std::optional<Date> retention{}; // begin of the retention; null: waits for its event
};
struct ImArchiveRename {
    std::uint64_t id = 0;
    ImObjectDesc to{};
};
struct ImArchiveDelete {
    std::uint64_t id = 0;
};
struct ImArchiveBeginRetention { // when the event has occurred
    std::uint64_t id = 0;
};

// ---- Space-managed files -------------------------------------------------------------------------------------------

struct ImSpaceMgKey {
    std::uint32_t node = 0, fs = 0;
    std::string externalId{};
};
struct ImSpaceMgInsert {
    ImSpaceMgKey file{};
    std::uint64_t id = 0;
    std::uint32_t domain = 0;
    std::uint64_t size = 0;
    std::string info{}, name{};
    std::uint32_t managementClass = 0;
    std::uint16_t headerSize = 0;
};
struct ImSpaceMgImport {
    ImSpaceMgInsert file{};
    Date inserted{};
};
struct ImSpaceMgUpdate { // fields without a value are not changed
    ImSpaceMgKey file{};
    std::uint32_t domain = 0;
    std::optional<std::uint32_t> managementClass{};
    std::optional<std::string> info{}, name{};
};
struct ImSpaceMgDelete {
    ImSpaceMgKey file{};
};

using ImChange = std::variant<ImBackupInsert, ImBackupImport, ImBackupRebind, ImBackupRename, ImBackupMerge,
                              ImBackupDelete, ImBackupDeactivate, ImBackupUpdate, ImGroupAssign, ImArchiveInsert,
                              ImArchiveImport, ImArchiveRename, ImArchiveDelete, ImArchiveBeginRetention,
                              ImSpaceMgInsert, ImSpaceMgImport, ImSpaceMgUpdate, ImSpaceMgDelete>;

struct ImRequester { // the client for which changes are made
    std::uint32_t node = 0;
    std::string owner{}; // empty: the node itself, which may change all its objects
    PolicyPointer policy{};
    Date date{};  // of storing and deactivating; none: set by apply()
    Date begun{}; // when the client began the transaction
};

[[nodiscard]] ImRc imCheckDate(); // imCancelled, after a message: the clock is not plausible

class ImChanges
{
public:
    explicit ImChanges(ImRequester requester) : requester(std::move(requester)) {}
    void add(ImChange change) { changes.push_back(std::move(change)); }
    bool isEmpty() const { return changes.empty(); }
    // Stops at the first failure, after which the transaction can only be aborted.
    [[nodiscard]] ImRc apply(TmTxnDesc* txn);
    // Finds the filespace of a backup that these changes insert.
    bool findInsert(std::uint64_t id, std::uint32_t& fs) const;

private:
    [[nodiscard]] ImRc lockFilespaces(TmTxnDesc* txn) const;

    ImRequester requester;
    std::vector<ImChange> changes;
};

// ---- Single changes ------------------------------------------------------------------------------------------------

// The caller has locked the filespaces. Long names of backups are given as references to the name tree. Only imported
// backups have complete names, and renames have complete new names.
[[nodiscard]] ImRc imInsertBackup(TmTxnDesc* txn, const ImRequester& requester, ImBackupInsert backup);
[[nodiscard]] ImRc imImportBackup(TmTxnDesc* txn, const ImRequester& requester, ImBackupImport change);
[[nodiscard]] ImRc imRebindBackup(TmTxnDesc* txn, const ImRequester& requester, const ImBackupRebind& change);
[[nodiscard]] ImRc imRenameBackupObject(TmTxnDesc* txn, const ImRequester& requester, const ImBackupRename& change);
[[nodiscard]] ImRc imRenameBackup(TmTxnDesc* txn, const ImRequester& requester, const ImBackupMerge& change);
[[nodiscard]] ImRc imDeleteBackup(TmTxnDesc* txn, const ImRequester& requester, std::uint64_t id);
[[nodiscard]] ImRc imDeactivateBackup(TmTxnDesc* txn, const ImRequester& requester, const ImObjectDesc& object);
[[nodiscard]] ImRc imUpdateBackupAttributes(TmTxnDesc* txn, const ImBackupUpdate& change);
[[nodiscard]] ImRc imAssignGroupMembers(TmTxnDesc* txn, const ImRequester& requester, const ImGroupAssign& change);
[[nodiscard]] ImRc imRemoveGroupMembers(TmTxnDesc* txn, const ImRequester& requester, const ImGroupAssign& change);

[[nodiscard]] ImRc imInsertArchive(TmTxnDesc* txn, const ImRequester& requester, const ImArchiveInsert& archive);
[[nodiscard]] ImRc imImportArchive(TmTxnDesc* txn, const ImRequester& requester, const ImArchiveImport& change);
[[nodiscard]] ImRc imRenameArchive(TmTxnDesc* txn, const ImRequester& requester, const ImArchiveRename& change);
[[nodiscard]] ImRc imDeleteArchive(TmTxnDesc* txn, const ImRequester& requester, std::uint64_t id);
[[nodiscard]] ImRc imUpdateArchiveRetInit(TmTxnDesc* txn, const ImRequester& requester, std::uint64_t id);

[[nodiscard]] ImRc imInsertSpaceMg(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgInsert& file);
// imNameHasVersions: the external id is in use.
[[nodiscard]] ImRc imImportSpaceMg(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgImport& change);
[[nodiscard]] ImRc imUpdateSpaceMg(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgUpdate& change);
[[nodiscard]] ImRc imDeleteSpaceMg(TmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgKey& file);
