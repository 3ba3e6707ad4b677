// Tables of contents: the files of an image, which are stored as a backup of their own, an attribute of the image. Who
// reads some gets temporary tables, with the files of images beside the backups of their filespace, and looks there for
// what is to be restored. Names can be long.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "inventory/im.h"

class tbHandle;
struct ImBackupInsert;
struct ImGroupRole;
struct ImRequester;

// With its data, in place of an older one of the same name. Its group is that of its image, or of its object set.
[[nodiscard]] ImRc imInsertBackupToc(tmTxnDesc* txn, const ImRequester& requester, ImBackupInsert contents,
                                     std::uint64_t entries);

// ---- Temporary tables ----------------------------------------------------------------------------------------------

struct ObjectPosition {   // where in an object set an object lies
    std::uint64_t id = 0; // the key
    std::uint64_t set = 0;
    Date stamp{};
    std::uint32_t order1 = 0;
    std::uint64_t orders2And3 = 0, orders4And5 = 0;
    std::uint32_t volume = 0;
    std::string place{};
};
struct ImTocTables { // gone with it
    std::unique_ptr<tbHandle> backupObjects{}, storedObjects{}, filespaces{}, groupMembers{}, groupLeaders{};
    std::unique_ptr<tbHandle> positions{}, nameParts{}, namePartsById{};
};
[[nodiscard]] ImRc imCreateTocTempTables(ImTocTables& tables);
[[nodiscard]] ImRc imInsertTempFs(tbHandle& table, const Filespace& fs);                        // unless it is there
[[nodiscard]] ImRc imInsertTempObjectPosition(tbHandle& table, const ObjectPosition& position); // in place of another
[[nodiscard]] ImRc imGetObjectPosition(tbHandle& table, std::uint64_t id, ObjectPosition& position);

// Information that is too long for a row needs a transaction that sees these tables: see imShowTables.

// All backups of a filespace, which has this number in the tables. One that does not exist has none.
[[nodiscard]] ImRc imPrimeBackupTemp(tmTxnDesc* txn, ImTocTables& tables, std::uint32_t node, const std::string& fsName,
                                     std::uint32_t shownFs, tmTxnDesc* shown = nullptr);
// One of them, with the groups that it leads and belongs to. Of the versions of a name the one that was stored last is
// active there; of two that were stored at the same time the second is left out, and so is whatever is there already.
[[nodiscard]] ImRc InsertTempBackup(ImTocTables& tables, BackupObject backup, const std::vector<ImGroupRole>& groups,
                                    const ObjectPosition* position = nullptr, tmTxnDesc* shown = nullptr);

struct ImTocObject {                // a file in an image
    std::uint32_t node = 0, fs = 0; // the key, up to the id
    ImState state = ImState::active;
    ImObject type = ImObject::file;
    std::string high{}, low{};
    std::uint32_t copyGroup = 17; // no other objects have this one
    std::uint64_t id = 0;         // only in these tables
    Date inserted{};
    std::optional<Date> deactivated{};
    std::string info{}, owner{};
    std::uint32_t hasTokens = 0;
    std::uint64_t place1 = 0, place2 = 0; // where its reader finds it
    std::uint64_t image = 0;
};
// Gives it the next id. The tokens are names by which the reader of the image knows it; both or none.
[[nodiscard]] ImRc InsertTempTocObject(ImTocTables& tables, ImTocObject file, const StoredNames& tokens,
                                       std::uint64_t& lastId);
[[nodiscard]] ImRc imGetBackupObjectTemp(ImTocTables& tables, ImTocObject& file, StoredNames& tokens); // imNotFound
