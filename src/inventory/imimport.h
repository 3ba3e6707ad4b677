// Filespaces that come from elsewhere with ids of their own kind: clients that name filespaces by numbers keep some
// bytes of these for themselves.
#pragma once

#include <cstdint>

#include "inventory/im.h"

std::uint32_t imSkipReservedFsIdBytes(std::uint32_t id); // itself, or the next one that is free of them
// The next of the node's filespace ids that such a client can take.
[[nodiscard]] ImRc imAssignImportFsId(tmTxnDesc* txn, std::uint32_t node, std::uint32_t& id);
[[nodiscard]] ImRc imImportFs(tmTxnDesc* txn, Filespace fs); // with that id, name, type and information; imExists

// Whether the same object is here already, stored at the same time, so that an import leaves it out. The names are
// whole, and of an archive all counts that its row has between the key and the class, but not its information.
[[nodiscard]] ImRc imArchiveObjectExists(tmTxnDesc* txn, ArchiveObject like, bool& exists);
struct ImImportDuplicate {
    bool exists = false, isActive = false;
};
[[nodiscard]] ImRc FindImportDuplicate(tmTxnDesc* txn, BackupObject like, ImImportDuplicate& duplicate);

// An object with the names and the rest of the key that the row holds, and with an id that ends with these 32 bits.
[[nodiscard]] ImRc imFindImportArchive(tmTxnDesc* txn, const ArchiveObject& like, std::uint32_t lowId,
                                       std::uint64_t& id);
[[nodiscard]] ImRc imFindImportBackup(tmTxnDesc* txn, const BackupObject& like, std::uint32_t lowId, std::uint64_t& id);
