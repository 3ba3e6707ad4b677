// Tables of contents list the files in an image or object set. To restore single files, they are loaded into temporary
// tables.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "inventory/im.h"

class TbHandle;
struct ImBackupInsert;
struct ImGroupRole;
struct ImRequester;

// Inserts a table of contents, and deactivates one of the same name. `contents` has the image or set as group leader.
[[nodiscard]] ImRc imInsertBackupToc(TmTxnDesc* txn, const ImRequester& requester, ImBackupInsert contents,
                                     std::uint64_t entries);

// ---- Temporary tables ----------------------------------------------------------------------------------------------

struct ObjectPosition {   // an object's place in an object set
    std::uint64_t id = 0; // the key
    std::uint64_t set = 0;
    Date stamp{};
    std::uint32_t order1 = 0;
    std::uint64_t orders2And3 = 0, orders4And5 = 0;
    std::uint32_t volume = 0;
    std::string place{};
};
struct ImTocTables { // each table is deleted with its handle
    std::unique_ptr<TbHandle> backupObjects{}, storedObjects{}, filespaces{}, groupMembers{}, groupLeaders{};
    std::unique_ptr<TbHandle> positions{}, nameParts{}, namePartsById{};
};
[[nodiscard]] ImRc imCreateTocTempTables(ImTocTables& tables);
[[nodiscard]] ImRc imInsertTempFs(TbHandle& table, const Filespace& fs);                        // unless it exists
[[nodiscard]] ImRc imInsertTempObjectPosition(TbHandle& table, const ObjectPosition& position); // replaces an older one
[[nodiscard]] ImRc imGetObjectPosition(TbHandle& table, std::uint64_t id, ObjectPosition& position);

// Below, `shown` is a transaction that reads these tables (see imShowTables). Long client information needs it.

// Adds all backups in a filespace, which gets the id `shownFs` in the tables.
[[nodiscard]] ImRc imPrimeBackupTemp(TmTxnDesc* txn, ImTocTables& tables, std::uint32_t node, const std::string& fsName,
                                     std::uint32_t shownFs, TmTxnDesc* shown = nullptr);
// Adds a backup, with the groups that it leads and belongs to.
[[nodiscard]] ImRc insertTempBackup(ImTocTables& tables, BackupObject backup, const std::vector<ImGroupRole>& groups,
                                    const ObjectPosition* position = nullptr, TmTxnDesc* shown = nullptr);

struct ImTocObject {                // a file in an image
    std::uint32_t node = 0, fs = 0; // key: the columns up to `id`
    ImState state = ImState::active;
    ImObject type = ImObject::file;
    std::string high{}, low{};
    std::uint32_t copyGroup = 17; // no policy has this copy group
    std::uint64_t id = 0;         // only valid in these tables
    Date inserted{};
    std::optional<Date> deactivated{};
    std::string info{}, owner{};
    std::uint32_t hasTokens = 0;
    std::uint64_t place1 = 0, place2 = 0; // where the image's reader finds the file
    std::uint64_t image = 0;
};
// Adds a file with the next id. `tokens` are the names by which the image's reader knows the file; both may be empty.
[[nodiscard]] ImRc insertTempTocObject(ImTocTables& tables, ImTocObject file, const StoredNames& tokens,
                                       std::uint64_t& lastId);
[[nodiscard]] ImRc imGetBackupObjectTemp(ImTocTables& tables, ImTocObject& file, StoredNames& tokens); // by its key
