// Routines of the inventory for imports.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "inventory/im.h"

// Returns the id, or a higher one without reserved bytes: '*', '?', 0xFA and 0xFE, and 0 as the lowest byte.
std::uint32_t imSkipReservedFsIdBytes(std::uint32_t id);
// Assigns the node's next filespace id without reserved bytes.
[[nodiscard]] ImRc imAssignImportFsId(TmTxnDesc* txn, std::uint32_t node, std::uint32_t& id);
// Sets the id of the node's next filespace, unless that is higher already.
[[nodiscard]] ImRc imSetNextFsId(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imImportFs(TmTxnDesc* txn, Filespace fs); // with the id in `fs`

// Whether an object already exists with the same time of storage, so an import can omit it. `like` has full names, and
// becomes the row that exists.
using ImIsOwn = std::function<bool(std::uint64_t id)>; // whether this import has stored the object
[[nodiscard]] ImRc imArchiveObjectExists(TmTxnDesc* txn, ArchiveObject& like, const ImIsOwn& isOwn, bool& exists);
[[nodiscard]] ImRc imBackupObjectExists(TmTxnDesc* txn, BackupObject& like, const ImIsOwn& isOwn, bool& exists);

// Finds an object by the names and other key columns in `like`, and the lower 32 bits of its id.
[[nodiscard]] ImRc imFindImportArchive(TmTxnDesc* txn, const ArchiveObject& like, std::uint32_t lowId,
                                       std::uint64_t& id);
[[nodiscard]] ImRc imFindImportBackup(TmTxnDesc* txn, const BackupObject& like, std::uint32_t lowId, std::uint64_t& id);

// Applies the version limit to the file of the imported version `id`, after the import. `isComplete` false: a file
// without an active version keeps all, since its active one may not have arrived.
[[nodiscard]] ImRc imLimitGone(std::uint64_t id, bool isComplete);

// ---- Groups --------------------------------------------------------------------------------------------------------

struct ImSourceGroup { // a group to which a backup belongs, as recorded by the exporting server
    ImGroup type = ImGroup::peer;
    std::uint64_t leader = 0;
    std::uint32_t members = 0; // size of the group if the backup leads it; else 0
};
struct ImImportedGroup;

// The groups in an import. Their members arrive in any order, and get new ids. At the end, incomplete groups are
// deleted, unless the import is complete and the group's leader is active.
class ImImportGroups
{
public:
    ImImportGroups();
    ~ImImportGroups();
    ImImportGroups(const ImImportGroups&) = delete;
    ImImportGroups& operator=(const ImImportGroups&) = delete;

    const std::string& name() const { return import; }
    // Reserves a filespace until ~ImImportGroups. Call it before reading the filespace. Other imports wait, and no
    // backup in the filespace expires. imAborted: an interrupted import has left objects that cannot be deleted;
    // imLockConflict: another import has held the filespace for COMMTIMEOUT.
    [[nodiscard]] ImRc fill(std::uint32_t node, std::uint32_t fs, const std::function<bool()>& isOver);
    // Finds the groups of an imported backup. `isNew`: the backup was stored in this transaction. An existing backup
    // joins its peer groups at the end of the import.
    [[nodiscard]] ImRc resolve(TmTxnDesc* txn, std::uint64_t sourceId, std::uint64_t id, bool isNew,
                               const std::vector<ImSourceGroup>& groups, std::vector<ImImportedGroup>& resolved);
    void endTxn(bool hasLasted); // false: undoes what resolve() has recorded
    // Called after the last transaction. `isComplete`: the other server has sent everything, and it has been stored.
    // Answers false if incomplete groups are left; then the version limit must not be applied yet.
    [[nodiscard]] bool end(bool isComplete);

private:
    struct Group {
        std::uint64_t leader = 0; // the leader's id on this server; 0: not imported yet
        std::uint32_t members = 0, arrived = 0;
        bool isNoted = false;
        std::vector<std::uint64_t> waiting{}; // members that came before their leader
        std::vector<std::uint64_t> known{};   // members that existed before the import
    };
    [[nodiscard]] ImRc noteLeader(TmTxnDesc* txn, const ImSourceGroup& source, Group& group);
    void joinWaiting(const std::pair<std::uint64_t, ImGroup>& key, Group& group);
    const std::string import;
    std::map<std::pair<std::uint64_t, ImGroup>, Group> groups;
    std::map<std::pair<std::uint64_t, ImGroup>, Group> before; // the state before the open transaction
};

// Adds the members that have waited for the group's leader.
[[nodiscard]] ImRc imJoinWaiting(TmTxnDesc* txn, const std::string& import, const ImImportedGroup& group);

// Whether an import is filling the filespace, or an interrupted one has left incomplete groups.
bool imIsBeingFilled(std::uint32_t node, std::uint32_t fs);

// Deletes incomplete groups of ended imports, in a process.
void imCleanUpImports();
