// Loaded tables of contents, in temporary tables with the columns of the backup tables: the same queries read both.
#include "inventory/imtoc.h"

#include <array>

#include "inventory/im_private.h"
#include "inventory/imbackuprows.h"
#include "inventory/imchange.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "inventory/imlonginfo.h"
#include "inventory/imlongname.h"

// The key is the first column, `id`, so an object has one position row at a time. These rows are
// read with imGetObjectPosition; imShowTables leaves the table out.
static const Table<ObjectPosition> positions{
    "Object.Position",
    1,
    {&ObjectPosition::id, &ObjectPosition::set, &ObjectPosition::stamp, &ObjectPosition::order1,
     &ObjectPosition::orders2And3, &ObjectPosition::orders4And5, &ObjectPosition::volume, &ObjectPosition::place},
    0,
    false};

// A second view of the rows in `tables.backupObjects`, which is created from `backupObjects`. The
// order must match that table's columns: nullptr holds the place of a column without a field here,
// and dropping one would shift the fields after it. The first eight columns, `node` to `id`, are
// the key.
static const Table<ImTocObject> tocObjects{"Backup.Objects",
                                           8,
                                           {&ImTocObject::node,
                                            &ImTocObject::fs,
                                            &ImTocObject::state,
                                            &ImTocObject::type,
                                            &ImTocObject::high,
                                            &ImTocObject::low,
                                            &ImTocObject::copyGroup,
                                            &ImTocObject::id,
                                            &ImTocObject::inserted,
                                            &ImTocObject::deactivated,
                                            &ImTocObject::info,
                                            &ImTocObject::owner,
                                            &ImTocObject::hasTokens,
                                            nullptr,
                                            &ImTocObject::place1,
                                            &ImTocObject::place2,
                                            nullptr,
                                            &ImTocObject::image,
                                            nullptr,
                                            nullptr,
                                            nullptr,
                                            nullptr},
                                           0,
                                           false};

// After the first failure the remaining calls do nothing, so the caller gets the first error.
// Tables created until then stay in `tables` and go with their handles.
ImRc imCreateTocTempTables(ImTocTables& tables)
{
    ImRc result = imOk;
    const auto create = [&result](const auto& like, std::unique_ptr<TbHandle>& table) {
        if (!result) result = imTableRc(HERE, like.createTemporary(table));
    };
    create(backupObjects, tables.backupObjects);
    create(storedObjects, tables.storedObjects);
    create(filespaces, tables.filespaces);
    create(groupMembers, tables.groupMembers);
    create(groupLeaders, tables.groupLeaders);
    create(positions, tables.positions);
    create(nameParts, tables.nameParts);
    create(namePartsById, tables.namePartsById);
    return result;
}

// Looks the filespace up by node and id. A row that is already there stays as it is, even if `fs`
// has another name.
ImRc imInsertTempFs(TbHandle& table, const Filespace& fs)
{
    Filespace known{fs.node, fs.id};
    const TbRc rc = filespaces.fetch(table, known);
    if (rc != tbNotFound) return imTableRc(HERE, rc);
    return imTableRc(HERE, filespaces.insert(table, fs));
}

ImRc imInsertTempObjectPosition(TbHandle& table, const ObjectPosition& position)
{
    // `id` is the whole key, so the old row has to go before the new one fits. Having nothing to
    // remove is no error: the third argument is the result for tbNotFound.
    if (const ImRc rc = imTableRc(HERE, positions.remove(table, position), imOk)) return rc;
    return imTableRc(HERE, positions.insert(table, position));
}

ImRc imGetObjectPosition(TbHandle& table, std::uint64_t id, ObjectPosition& position)
{
    position.id = id;
    return imTableRc(HERE, positions.fetch(table, position), imNotFound);
}

// ---- Versions ------------------------------------------------------------------------------------------------------

static ImRc shortenName(ImTocTables& tables, std::uint32_t node, std::uint32_t fs, std::string& high, std::string& low)
{
    // Both names come back as the tables hold them, so callers do this before they look up or
    // insert a row by name.
    return imInsertLongNameTemp({tables.nameParts.get(), tables.namePartsById.get(), node, fs}, high, low);
}

// Makes the row the active version if it is the latest of its name.
template <typename Row> static ImRc chooseState(TbHandle& handle, const Table<Row>& table, Row& row, Date& activeSince)
{
    // The lookup gives the key up to the names and leaves copy group and id open, so it finds the
    // active version whatever its id.
    Row active;
    TbRc rc = table.first(handle, active, row.node, row.fs, ImState::active, row.type, row.high, row.low);
    // The state that the row came with is overwritten. If its name has no active version yet, the
    // row becomes active and `activeSince` stays noDate.
    row.state = ImState::active;
    activeSince = noDate;
    if (rc) return imTableRc(HERE, rc, imOk);
    activeSince = active.inserted;
    // With an active version of day 5, a row of day 3 becomes inactive and one of day 7 active. On
    // a tie the version already there stays active.
    if (row.inserted <= active.inserted) {
        row.state = ImState::inactive;
        return imOk;
    }
    // The state is part of the key, so the old version is removed and inserted again. The caller
    // inserts `row` afterwards; until then the name has no active version.
    if ((rc = table.remove(handle, active))) return imTableRc(HERE, rc);
    active.state = ImState::inactive;
    return imTableRc(HERE, table.insert(handle, active));
}

// Replaces the date of expired versions (noDate), since queries would not show them.
static void showDate(std::optional<Date>& deactivated)
{
    // A date of forever becomes an empty value, as in a row without a deactivation date.
    if (deactivated && deactivated->isForever()) deactivated.reset();
    if (deactivated && deactivated->isNone()) deactivated = Date{1, 1, 1, 1, 1, 1};
}

// ---- Backups -------------------------------------------------------------------------------------------------------

static std::optional<std::uint32_t> mapOf(const BackupObject& backup, const std::vector<ImGroupRole>& groups)
{
    // Roles in groups that the backup leads go into the upper 16 bits, roles as a member into the
    // lower ones. If imMemberRole gives 1 for a group that it leads and 2 for one that it belongs
    // to, the map is 0x10002. A map of zero is stored as an empty value.
    std::uint32_t map = 0;
    for (const ImGroupRole& group : groups) {
        const std::uint32_t role = imMemberRole(group.type);
        map |= group.leader == backup.id ? role << 16 : role;
    }
    return map ? std::optional(map) : std::nullopt;
}

static ImRc insertGroups(ImTocTables& tables, const BackupObject& backup, const std::vector<ImGroupRole>& groups)
{
    for (const ImGroupRole& group : groups) {
        // Skipped because the row would make the backup a member of itself. The members of its
        // group add their own rows.
        if (group.leader == backup.id) continue;
        // A membership is stored twice: groupMembers leads from the leader to its members,
        // groupLeaders from a member to its leaders. An existing row is accepted, since the same
        // backup can come again with groups that are partly known.
        TbRc rc = groupMembers.insert(*tables.groupMembers,
                                      {backup.node, backup.fs, group.leader, group.type, backup.id, backup.type});
        if (rc && rc != tbExists) return imTableRc(HERE, rc);
        rc = groupLeaders.insert(*tables.groupLeaders, {backup.node, backup.fs, backup.id, group.type, group.leader});
        if (rc && rc != tbExists) return imTableRc(HERE, rc);
    }
    return imOk;
}

ImRc insertTempBackup(ImTocTables& tables, BackupObject backup, const std::vector<ImGroupRole>& groups,
                      const ObjectPosition* position, TmTxnDesc* shown)
{
    StoredObject object{backup.id};
    if (!backup.id) return imInternal;
    // The row in storedObjects marks an id as added. If it is found, the version, its names and
    // its position stay as they are, and just the groups are completed.
    const TbRc missing = storedObjects.fetch(*tables.storedObjects, object);
    if (!missing) return insertGroups(tables, backup, groups); // those that it joined between two sets
    if (missing != tbNotFound) return imTableRc(HERE, missing);
    if (const ImRc rc = shortenName(tables, backup.node, backup.fs, backup.high, backup.low)) return rc;
    if (shown)
        if (const ImRc rc = imStoreInfo(shown, backup)) return rc;
    // The type is part of the key and of the lookup in chooseState. With one type, deltas, bases
    // and whole files of the same name compete for the one active version, so this must come
    // before that call.
    if (backup.type == ImObject::fileDelta || backup.type == ImObject::fileBase) backup.type = ImObject::file;
    showDate(backup.deactivated);
    backup.groupMap = mapOf(backup, groups);
    Date activeSince;
    if (const ImRc rc = chooseState(*tables.backupObjects, backupObjects, backup, activeSince)) return rc;
    // The active version has the same name and date, so this one is dropped as a duplicate, along
    // with its groups and position. Its id is not stored either.
    if (activeSince == backup.inserted) return imOk;

    if (const TbRc rc = backupObjects.insert(*tables.backupObjects, backup)) return imTableRc(HERE, rc);
    // Leads from the id alone to the columns that find the backup row, so it takes the changed
    // names and type, not those passed in.
    object = {backup.id,   ImCopy::backup, backup.node, backup.fs,
              backup.type, backup.high,    backup.low,  backup.copyGroup};
    if (const TbRc rc = storedObjects.insert(*tables.storedObjects, object)) return imTableRc(HERE, rc);
    if (const ImRc failed = insertGroups(tables, backup, groups)) return failed;
    return position ? imInsertTempObjectPosition(*tables.positions, *position) : imOk;
}

static ImRc copyBackups(TmTxnDesc* txn, ImTocTables& tables, ImBackupRows& rows, std::uint32_t shownFs,
                        TmTxnDesc* shown)
{
    ImRc rc;
    const BackupObject* row;
    while (!(rc = rows.next(row))) {
        std::vector<ImGroupRole> groups;
        // Memberships are read through `txn` under the filespace's own id, so this must precede
        // the change to `shownFs`. Rows without a group map save the query.
        if (imGetGroupMap(*row)) rc = imGetAllGroupMemberships(txn, {row->node, row->fs, row->id}, groups);
        if (rc) return rc;
        BackupObject backup = *row;
        backup.fs = shownFs;
        if ((rc = insertTempBackup(tables, std::move(backup), groups, nullptr, shown))) return rc;
    }
    return rc == imEnd ? imOk : rc;
}

ImRc imPrimeBackupTemp(TmTxnDesc* txn, ImTocTables& tables, std::uint32_t node, const std::string& fsName,
                       std::uint32_t shownFs, TmTxnDesc* shown)
{
    std::uint32_t fs;
    // A node without this filespace has no backups to add, which counts as success.
    if (const ImRc rc = imGetFsId(txn, node, fsName, fs)) return rc == imNoFs ? imOk : rc;
    const ImFsLocked locked(txn, node, fs, LockMode::shared);
    if (!locked) return imLockConflict;
    ImBackupRows rows;
    // Active versions go first, so that older ones are simply inserted as inactive. The other way
    // round, versions would be made active and then replaced by later ones.
    for (const ImState state : {ImState::active, ImState::inactive}) {
        // The same three columns serve as lower and upper bound, which selects the rows that begin
        // with them.
        const std::array<TbColValue, 3> key{node, fs, tbfield::get(state)};
        if (const ImRc rc = rows.open(txn, {key, key})) return rc;
        if (const ImRc rc = copyBackups(txn, tables, rows, shownFs, shown)) return rc;
    }
    return imOk;
}

// ---- Files of images -----------------------------------------------------------------------------------------------

ImRc insertTempTocObject(ImTocTables& tables, ImTocObject file, const StoredNames& tokens, std::uint64_t& lastId)
{
    Date activeSince;
    // Raised before use: a `lastId` of 0 gives the first file id 1. The caller must keep the
    // counter between calls, because the tokens are found by this id. An id is used up even if a
    // later step fails.
    file.id = ++lastId;
    // Tokens count as a pair. If one of them is empty, neither is stored.
    file.hasTokens = !tokens.high.empty() && !tokens.low.empty();
    showDate(file.deactivated);
    if (const ImRc rc = shortenName(tables, file.node, file.fs, file.high, file.low)) return rc;
    // Unlike in insertTempBackup, a file with the date of the active version is kept, as an
    // inactive one. The id in the key keeps the two rows apart.
    if (const ImRc rc = chooseState(*tables.backupObjects, tocObjects, file, activeSince)) return rc;
    const TbRc rc = tocObjects.insert(*tables.backupObjects, file);
    if (rc || !file.hasTokens) return imTableRc(HERE, rc);
    // The name fields of this row carry the tokens, not the file's names, which are in the row
    // above.
    StoredObject object{file.id};
    object.high = tokens.high;
    object.low = tokens.low;
    return imTableRc(HERE, storedObjects.insert(*tables.storedObjects, object));
}

ImRc imGetBackupObjectTemp(ImTocTables& tables, ImTocObject& file, StoredNames& tokens)
{
    tokens = {};
    // The fetch needs the names as stored and may leave them in `file`, so the caller's names are
    // put back afterwards, even if no row was found.
    const StoredNames names{file.high, file.low};
    if (const ImRc rc = shortenName(tables, file.node, file.fs, file.high, file.low)) return rc;
    TbRc rc = tocObjects.fetch(*tables.backupObjects, file);
    file.high = names.high;
    file.low = names.low;
    if (rc) return imTableRc(HERE, rc, imNotFound);
    if (!file.hasTokens) return imOk;
    StoredObject object{file.id};
    // `hasTokens` promises this row, so its absence is not reported as imNotFound, unlike that of
    // the file itself.
    rc = storedObjects.fetch(*tables.storedObjects, object);
    tokens = {object.high, object.low};
    return imTableRc(HERE, rc);
}

// ---- The table of contents itself ----------------------------------------------------------------------------------

static ImRc lockPlace(TmTxnDesc* txn, const ImObjectDesc& contents)
{
    constexpr LockMode changes = LockMode::exclusiveIntentExclusive;
    // Tables of contents of sets share one filespace id, so the lock is on the node with filespace
    // 0, as in imForgetContents. Those of images are locked in their own filespace.
    if (contents.fs == imObjectSetFs) return imLockNodeOrFs(txn, contents.node, 0, true, changes);
    ImTxn* part;
    return imPrepareUpdate(txn, part, ImCopy::backup, contents.node, contents.fs, 0, changes);
}

static ImRc replaceActive(TmTxnDesc* txn, const BackupObject& contents)
{
    BackupObject active = contents;
    // The first version of a name has nothing to replace.
    if (const ImRc rc = imGetActiveBackupRow(txn, active)) return rc == imNoActive ? imOk : rc;
    // The old version gets the management class of the new one and ends on the date when that was
    // inserted.
    active.managementClass = contents.managementClass;
    return imDeactivate(txn, active, contents.inserted, true);
}

ImRc imInsertBackupToc(TmTxnDesc* txn, const ImRequester& requester, ImBackupInsert contents, std::uint64_t entries)
{
    ImObjectDesc& object = contents.object;
    // Takes the leader out and leaves the group empty, so that the calls below get a version
    // without a group. The membership is written separately at the end, when the row exists.
    const std::uint64_t leader = std::exchange(contents.group, {}).leader;
    const bool isOfSet = object.fs == imObjectSetFs;
    if (const ImRc rc = lockPlace(txn, object)) return rc;
    if (!isOfSet)
        if (const ImRc rc = imLinkObjAttrPair(txn, {object.node, object.fs, leader})) return rc;
    if (const ImRc rc = imInsertLongName(txn, object.node, object.fs, object.high, object.low)) return rc;

    BackupObject row = imNewVersion(contents, requester.date);
    // The number of entries is kept in the column for external tokens.
    row.externalToken = entries;
    // An image is a backup too, so the row itself can name it as group leader. A set is not, and
    // its link is just in the mixed group tables.
    if (!isOfSet) {
        row.groupMap = imAttributeMember;
        row.groupId = leader;
    }
    // Must come before the insert: afterwards, the search for the active version could find the
    // new row.
    if (const ImRc rc = replaceActive(txn, row)) return rc;
    if (const ImRc rc = imInsertVersion(txn, row, contents)) return rc;
    if (!isOfSet) return imSetGroupMembers(txn, {row.node, row.fs, row.id}, row.type, leader, ImGroup::attribute);
    return imSetObjectGroupMembers(
        txn, {row.node, row.fs, leader, ImGroup::attribute, row.id, row.type, ImCopy::objectSet, ImCopy::backup});
}
