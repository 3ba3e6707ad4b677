// What clients change in the inventory. The changes of a transaction are gathered while it runs, and made one after the
// other at its end:
//
//     ImChanges changes({node, owner, pmOpenDomain(node)});
//     changes.add(ImBackupInsert{...});             // once the object's data is stored
//     ImRc rc = changes.apply(txn);                 // then commit, or abort after a failure
//
// Filespaces are locked in the order of their ids before the first change, so that no two transactions wait for each
// other. Names can be long; see imlongname.h.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "inventory/im.h"
#include "policy/policy.h"

struct ImObjectDesc { // an object as its client names it; it has an id of its own for each version
    std::uint32_t node = 0, fs = 0;
    ImObject type = ImObject::any;
    std::string high{}, low{};
    std::uint32_t copyGroup = 0;
};

struct ImMembership { // of a new backup
    std::optional<ImGroup> type{};
    std::uint64_t leader = 0;     // itself, 0: it leads the group
    std::uint64_t peerLeader = 0; // of a delta that belongs to such a group, too
};

// ---- Backups -------------------------------------------------------------------------------------------------------

struct ImBackupInsert {
    ImObjectDesc object{};
    std::uint64_t id = 0;
    std::uint64_t size = 0; // stored bytes
    std::string owner{}, info{};
    std::uint32_t managementClass = 0;
    std::uint16_t headerSize = 0;
    std::uint8_t attribute = 0;
    ImMembership group{};
    std::string recognitionToken{};
    bool bypassesToken = false;
    std::optional<std::uint32_t> attributeSize{};
    std::optional<std::string> externalId{}, externalToken{};
    std::string clientKey{}; // with which the client has enciphered the object
};
struct ImImportedGroup { // that an imported backup leads or belongs to
    ImGroup type = ImGroup::peer;
    std::uint64_t leader = 0;             // 0: it has not been imported yet
    std::uint64_t sourceLeader = 0;       // its id on the other server
    std::vector<std::uint64_t> waiting{}; // the backup leads the group, and these members have come before it
};
struct ImBackupImport {      // of another server; it finds its place among the versions that are here
    ImBackupInsert backup{}; // without a group
    Date inserted{}, deactivated = foreverDate; // forever: it was active there
    std::string name{};                         // of the import, in which members wait for their leaders
    std::vector<ImImportedGroup> groups{};
    bool isMerged = true;                                // a version that is here already is left out, and limits hold
    bool onlyDeactivates = false;                        // it is here, and was active until now
    std::vector<std::uint64_t>* withoutActive = nullptr; // gets its id if imLimitGone has to look at it in the end
};
struct ImBackupRebind { // all versions of a name
    ImObjectDesc object{};
    std::uint32_t managementClass = 0;
};
struct ImBackupRename { // onto a name that has no versions
    ImObjectDesc object{};
    std::string high{}, low{};
};
struct ImBackupMerge { // onto one that can have some
    ImObjectDesc from{}, to{};
    bool isForced = false;
};
struct ImBackupDelete { // one version
    std::uint64_t id = 0;
};
struct ImBackupDeactivate { // the file is gone; without a type: file and directory
    ImObjectDesc object{};
};
struct ImBackupUpdate { // of the active version; what is not given stays
    ImObjectDesc object{};
    std::optional<std::string> owner{}, info{};
    std::optional<std::uint32_t> attributeSize{};
    std::optional<std::string> externalId{}, externalToken{};
};
struct ImGroupAssign { // or its end, for stored backups; without members: the group must be there for what follows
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
struct ImArchiveImport { // of another server
    ImArchiveInsert archive{};
    Date inserted{};
    std::optional<Date> retention{}; // when it began; none: it waits for its event
};
struct ImArchiveRename {
    std::uint64_t id = 0;
    ImObjectDesc to{};
};
struct ImArchiveDelete {
    std::uint64_t id = 0;
};
struct ImArchiveBeginRetention { // the event has come
    std::uint64_t id = 0;
};

// ---- Files that have migrated from their clients -------------------------------------------------------------------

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
struct ImSpaceMgImport { // of another server
    ImSpaceMgInsert file{};
    Date inserted{};
};
struct ImSpaceMgUpdate { // what is not given stays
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

struct ImRequester { // what others own is refused: imWrongOwner
    std::uint32_t node = 0;
    std::string owner{};    // empty: the node itself, which may change everything that it has
    PolicyPointer policy{}; // of the node's domain
    Date date{};            // with this the objects are stored and deactivated; none: that of the end, see imlock.h
    Date begun{};           // when its client began the transaction
};

[[nodiscard]] ImRc imCheckDate(); // whoever bears a wrong date is deleted too early or too late: imCancelled, told

class ImChanges
{
public:
    explicit ImChanges(ImRequester requester) : requester(std::move(requester)) {}
    void add(ImChange change) { changes.push_back(std::move(change)); }
    bool isEmpty() const { return changes.empty(); }
    // Stops at the first change that fails; then the transaction can only be aborted.
    [[nodiscard]] ImRc apply(tmTxnDesc* txn); // imUpdateInventory
    // The filespace of an object whose insert is waiting here. False: there is none.
    bool findInsert(std::uint64_t id, std::uint32_t& fs) const;

private:
    [[nodiscard]] ImRc lockFilespaces(tmTxnDesc* txn) const;

    ImRequester requester;
    std::vector<ImChange> changes;
};

// ---- How each change is made ---------------------------------------------------------------------------------------

// Their filespaces are locked. Names that were long are references to the name tree by now, but for those of imports
// and the new ones of a rename, which each version takes for itself.
[[nodiscard]] ImRc imInsertBackup(tmTxnDesc* txn, const ImRequester& requester, ImBackupInsert backup);
[[nodiscard]] ImRc imImportBackup(tmTxnDesc* txn, const ImRequester& requester, ImBackupImport change);
[[nodiscard]] ImRc imRebindBackup(tmTxnDesc* txn, const ImRequester& requester, const ImBackupRebind& change);
[[nodiscard]] ImRc imRenameBackupObject(tmTxnDesc* txn, const ImRequester& requester, const ImBackupRename& change);
[[nodiscard]] ImRc imRenameBackup(tmTxnDesc* txn, const ImRequester& requester, const ImBackupMerge& change);
[[nodiscard]] ImRc imDeleteBackup(tmTxnDesc* txn, const ImRequester& requester, std::uint64_t id);
[[nodiscard]] ImRc imDeactivateBackup(tmTxnDesc* txn, const ImRequester& requester, const ImObjectDesc& object);
[[nodiscard]] ImRc imUpdateBackupAttributes(tmTxnDesc* txn, const ImBackupUpdate& change);
[[nodiscard]] ImRc imAssignGroupMembers(tmTxnDesc* txn, const ImRequester& requester, const ImGroupAssign& change);
[[nodiscard]] ImRc imRemoveGroupMembers(tmTxnDesc* txn, const ImRequester& requester, const ImGroupAssign& change);

[[nodiscard]] ImRc imInsertArchive(tmTxnDesc* txn, const ImRequester& requester, const ImArchiveInsert& archive);
[[nodiscard]] ImRc imImportArchive(tmTxnDesc* txn, const ImRequester& requester, const ImArchiveImport& change);
[[nodiscard]] ImRc imRenameArchive(tmTxnDesc* txn, const ImRequester& requester, const ImArchiveRename& change);
[[nodiscard]] ImRc imDeleteArchive(tmTxnDesc* txn, const ImRequester& requester, std::uint64_t id);
[[nodiscard]] ImRc imUpdateArchiveRetInit(tmTxnDesc* txn, const ImRequester& requester, std::uint64_t id);

[[nodiscard]] ImRc imInsertSpaceMg(tmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgInsert& file);
// imNameHasVersions: one with that external id is here, whoever has it.
[[nodiscard]] ImRc imImportSpaceMg(tmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgImport& change);
[[nodiscard]] ImRc imUpdateSpaceMg(tmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgUpdate& change);
[[nodiscard]] ImRc imDeleteSpaceMg(tmTxnDesc* txn, const ImRequester& requester, const ImSpaceMgKey& file);
