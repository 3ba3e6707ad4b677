// Filespaces that come from elsewhere with ids of their own kind: clients that name filespaces by numbers keep some
// bytes of these for themselves.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <string>
#include <utility>
#include <vector>

#include "inventory/im.h"

std::uint32_t imSkipReservedFsIdBytes(std::uint32_t id); // itself, or the next one that is free of them
// The next of the node's filespace ids that such a client can take.
[[nodiscard]] ImRc imAssignImportFsId(tmTxnDesc* txn, std::uint32_t node, std::uint32_t& id);
// The node's next new filespace gets this id, or a higher one if there is one with that id.
[[nodiscard]] ImRc imSetNextFsId(tmTxnDesc* txn, std::uint32_t node, std::uint32_t id);
[[nodiscard]] ImRc imImportFs(tmTxnDesc* txn, Filespace fs); // with that id, name, type and information; imExists

// Whether the same object is here already, stored at the same time, so that an import leaves it out. The names are
// whole, and of an archive all counts that its row has between the key and the class, but not its information. Clients
// store a file twice within a second: what has come with the same import is another version, and so is one with other
// data or information.
using ImIsOwn = std::function<bool(std::uint64_t id)>; // whether it has come with this import
[[nodiscard]] ImRc imArchiveObjectExists(tmTxnDesc* txn, ArchiveObject like, const ImIsOwn& isOwn, bool& exists);
struct ImImportDuplicate {
    bool exists = false, isActive = false;
    std::uint64_t id = 0;
};
// Without a size the data and information are not compared.
[[nodiscard]] ImRc FindImportDuplicate(tmTxnDesc* txn, BackupObject like, std::optional<std::uint64_t> size,
                                       const ImIsOwn& isOwn, ImImportDuplicate& duplicate);

// An object with the names and the rest of the key that the row holds, and with an id that ends with these 32 bits.
[[nodiscard]] ImRc imFindImportArchive(tmTxnDesc* txn, const ArchiveObject& like, std::uint32_t lowId,
                                       std::uint64_t& id);
[[nodiscard]] ImRc imFindImportBackup(tmTxnDesc* txn, const BackupObject& like, std::uint32_t lowId, std::uint64_t& id);

// After the import, when it is known whether the version's group stays and an active version has come: its file keeps
// as many as policy allows. Incomplete: the active version can have been left out.
[[nodiscard]] ImRc imLimitGone(std::uint64_t id, bool isComplete);

// ---- Groups --------------------------------------------------------------------------------------------------------

struct ImSourceGroup { // as the exporting server knows a group that a backup leads or belongs to
    ImGroup type = ImGroup::peer;
    std::uint64_t leader = 0;
    std::uint32_t members = 0; // of the one that it leads, itself included
};
struct ImImportedGroup;

// The groups of one import. Their members come in any order, and all have other ids here. A group that has not become
// complete is deleted in the end, and what it has replaced is active again.
class ImImportGroups
{
public:
    ImImportGroups();
    ~ImImportGroups(); // gives its filespaces back
    ImImportGroups(const ImImportGroups&) = delete;
    ImImportGroups& operator=(const ImImportGroups&) = delete;

    const std::string& name() const { return import; }
    // Before the import looks at what a filespace has. The import has it for itself until this object is gone: no other
    // import comes there, and no backup expires. What a killed import has left is gone by then.
    // imLockConflict: another import has had it for COMMTIMEOUT, as when two wait for each other; imCancelled.
    [[nodiscard]] ImRc fill(std::uint32_t node, std::uint32_t fs, const std::function<bool()>& isOver);
    // What the import of the backup has to know of its groups. `isNew`: it is being stored in this transaction; else it
    // was here before: members that have waited for it are joined behind the transaction, itself, as a peer, in the
    // end.
    [[nodiscard]] ImRc resolve(tmTxnDesc* txn, std::uint64_t sourceId, std::uint64_t id, bool isNew,
                               const std::vector<ImSourceGroup>& groups, std::vector<ImImportedGroup>& resolved);
    void endTxn(bool hasLasted); // else what it has resolved has not come
    // After the last transaction. Complete: the other server has sent all that it has, and everything is here. False:
    // an incomplete group could not be deleted yet, so that no version may be marked for one that is newer.
    [[nodiscard]] bool end(bool isComplete);

private:
    struct Group {
        std::uint64_t leader = 0; // here; 0: it has not come
        std::uint32_t members = 0, arrived = 0;
        bool isNoted = false;
        std::vector<std::uint64_t> waiting{}; // members that do not belong to it yet, whoever has brought them
        std::vector<std::uint64_t> known{};   // peers that were here before
    };
    [[nodiscard]] ImRc noteLeader(tmTxnDesc* txn, const ImSourceGroup& source, Group& group);
    void joinWaiting(const std::pair<std::uint64_t, ImGroup>& key, Group& group);
    const std::string import;
    std::map<std::pair<std::uint64_t, ImGroup>, Group> groups;
    std::map<std::pair<std::uint64_t, ImGroup>, Group> before; // the open transaction, of those in it
};

// The members that have waited for the leader of this group.
[[nodiscard]] ImRc imJoinWaiting(tmTxnDesc* txn, const std::string& import, const ImImportedGroup& group);

// Whether an import fills the filespace, or a killed import has left incomplete groups there. No backup expires there
// meanwhile: the newer versions that the import has brought may still be deleted.
bool imIsBeingFilled(std::uint32_t node, std::uint32_t fs);

// Ends the groups that imports have left, in a process; when the server starts, and before anything expires.
void imCleanUpImports();
