// Upgrades databases of older releases.
#include "inventory/imupgrade.h"

#include "accounts/accounts.h"
#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imgroups.h"
#include "inventory/imlongname.h"
#include "output/outmsg.h"
#include "output/trace.h"

// Brings the inventory of an older release to its present form: group tables are rewritten,
// filespace names entered in their own table, long names converted and the number of days that
// means no limit replaced. The larger steps read up to this many rows behind the last key, change
// them and commit, so an interruption costs one batch at most and a later run finds the finished
// work. Groups without a usable leader stay in the old tables until imRemoveOldGroups deletes them
// with their objects.
static constexpr std::size_t rowsAtOnce = 256;

// ---- The old tables ------------------------------------------------------------------------------------------------

namespace
{
struct BackupGroupRow {
    std::uint32_t node = 0, fs = 0; // filespace 0: unknown
    std::uint64_t leader = 0;
    std::uint64_t member = 0; // the leader also has a row with its own id
    std::array<TbColValue, 4> key() const { return {node, fs, leader, member}; }
    friend bool operator==(const BackupGroupRow&, const BackupGroupRow&) = default;
};
} // namespace
static const Table<BackupGroupRow> backupGroups{
    "Backup.Groups",
    4,
    {&BackupGroupRow::node, &BackupGroupRow::fs, &BackupGroupRow::leader, &BackupGroupRow::member},
    0,
    false};

namespace
{
struct GroupMemberRow {
    std::uint64_t leader = 0;
    std::uint64_t member = 0; // 0: the group is being deleted
    std::array<TbColValue, 2> key() const { return {leader, member}; }
    friend bool operator==(const GroupMemberRow&, const GroupMemberRow&) = default;
};
} // namespace
static const Table<GroupMemberRow> oldGroupMembers{
    "Group.Members", 2, {&GroupMemberRow::leader, &GroupMemberRow::member}, 0, false};

// Reads the next rows behind the key `last`.
template <typename Row>
static ImRc readRows(TmTxnDesc* txn, const Table<Row>& table, TbColumns last, std::vector<Row>& rows)
{
    rows.clear();
    TbRc rc;
    // The start key itself is excluded. The last row of a batch therefore continues behind it, and
    // a key of zeros begins at the front of the table.
    for (const Row& row : table.scanBetween(txn, rc, {.low = last, .lowExclusive = true})) {
        rows.push_back(row);
        if (rows.size() == rowsAtOnce) break;
    }
    // A missing table counts as an empty one, since removeGroups drops the old tables and later
    // upgrades must still succeed.
    return rc == tbNoTable ? imOk : imTableRc(HERE, rc);
}

// ---- Groups --------------------------------------------------------------------------------------------------------

enum class Fate { joins, becomesSingle, stays };
namespace
{
// Carries the decision about a group from row to row, so that the leader is read once per group
// and not once per member. It outlives the single transaction because a group can be split between
// two batches.
template <typename Row> struct OldGroup {
    Row rows{}; // the key of the group's rows, without the member
    Fate fate = Fate::stays;
    ImGroup type = ImGroup::delta;
    BackupObject leader{};
};
} // namespace

// Member 0 sorts before all others, so the mark of a group being deleted is its first row and
// leaves the fate at `stays`. Otherwise the leader's map decides: with a delta or peer bit the
// members join a new group, with neither they become single. If both bits are set, the delta bit
// wins.
static ImRc decide(TmTxnDesc*, const GroupMemberRow& first, OldGroup<GroupMemberRow>& group)
{
    const std::uint32_t map = group.leader.groupMap.value_or(0);
    group.type = map & imDeltaLeader ? ImGroup::delta : ImGroup::peer;
    if (first.member) group.fate = map & (imDeltaLeader | imPeerLeader) ? Fate::joins : Fate::becomesSingle;
    return imOk;
}

static ImRc decide(TmTxnDesc* txn, const BackupGroupRow& first, OldGroup<BackupGroupRow>& group)
{
    group.type = static_cast<ImGroup>(group.leader.groupMap.value_or(255));
    group.fate = Fate::joins;
    // Rows with a known node or filespace are converted as they are. Only those with zeros in both
    // need the lookup below.
    if (first.node || first.fs) return imOk;
    BackupGroupRow other;
    // Looks for the same leader under its real node and filespace. Rows with zeros sort first, so
    // (0, 0, 70, 71) is handled while (5, 2, 70, 71) is still in the table. Without such a row the
    // group is not converted.
    const TbRc rc = backupGroups.first(txn, other, group.leader.node, group.leader.fs, first.leader);
    if (rc == tbNotFound) group.fate = Fate::stays;
    return imTableRc(HERE, rc, imOk);
}

template <typename Row> static ImRc openGroup(TmTxnDesc* txn, const Row& first, OldGroup<Row>& group)
{
    const ImRc rc = imGetBackupRow(txn, first.leader, group.leader);
    group.fate = Fate::stays;
    // A leader that no longer exists is no failure: the fate remains `stays` and the rows wait for
    // imRemoveOldGroups.
    if (rc && rc != imNotFound) return rc;
    if (!rc)
        if (const ImRc failed = decide(txn, first, group)) return failed;
    if (group.fate == Fate::stays)
        outDiagf(HERE, "The group of %s is not converted but deleted.", smFormatId(first.leader).c_str());
    if (group.fate == Fate::becomesSingle)
        outDiagf(HERE, "%s leads no group. Its members stay without one.", smFormatId(first.leader).c_str());
    return imOk;
}

// Stores a membership twice, once to be found by leader and once by member. An entry that exists
// already is accepted, because two old rows, one with and one without a known filespace, can
// describe the same membership.
static ImRc imInsertGroupEntry(TmTxnDesc* txn, const GroupMember& entry)
{
    TbRc rc = groupMembers.insert(txn, entry);
    if (rc && rc != tbExists) return imTableRc(HERE, rc);
    rc = groupLeaders.insert(txn, {entry.node, entry.fs, entry.member, entry.type, entry.leader});
    return rc == tbExists ? imOk : imTableRc(HERE, rc);
}

template <typename Row>
static ImRc convertRow(TmTxnDesc* txn, const Table<Row>& table, const Row& row, const OldGroup<Row>& group)
{
    // These rows are left in the old table on purpose: they are the list from which
    // imRemoveOldGroups works.
    if (group.fate == Fate::stays) return imOk;
    if (const ImRc rc = imTableRc(HERE, table.remove(txn, row))) return rc;
    // The old row is removed in either case. The leader's row with its own id only marked the
    // group and has no counterpart in the new tables.
    if (group.fate == Fate::becomesSingle || row.member == row.leader) return imOk;
    return imInsertGroupEntry(txn,
                              {group.leader.node, group.leader.fs, row.leader, group.type, row.member, ImObject::any});
}

template <typename Row> static ImRc imConvertGroups(const Table<Row>& table)
{
    OldGroup<Row> group;
    std::vector<Row> rows;
    // `last` moves on even over rows that stay, otherwise a full batch of them would be read
    // forever. A new run starts at the front again, where only unconverted rows are left.
    for (Row last;; last = rows.back()) {
        TmTxn txn(HERE);
        if (const ImRc rc = readRows(txn, table, last.key(), rows)) return rc;
        if (rows.empty()) return imOk;
        for (const Row& row : rows) {
            Row key = row;
            key.member = 0;
            // Rows are sorted by member last, so a change in the other key columns means that a
            // new group begins.
            if (key != group.rows) {
                group.rows = key;
                if (const ImRc rc = openGroup(txn, row, group)) return rc;
            }
            if (const ImRc rc = convertRow(txn, table, row, group)) return rc;
        }
        if (const ImRc rc = imCommit(HERE, txn)) return rc;
        TRACE(GROUP, "%zu more rows of %s are converted", rows.size(), table.name);
    }
}

// ---- Groups that cannot be converted -------------------------------------------------------------------------------

template <typename Row>
static ImRc isInNewGroup(TmTxnDesc* txn, const Table<Row>& table, const StoredObject& object, bool& isInGroup)
{
    Row row;
    const TbRc rc = table.first(txn, row, object.node, object.fs, object.id);
    isInGroup |= rc == tbOk;
    return imTableRc(HERE, rc, imOk);
}

// Deletes an object of an old group unless a new group has it. The id is looked up as a leader in
// groupMembers and as a member in groupLeaders, so either role saves it. An object already gone
// counts as deleted, which lets a repeated run pass.
static ImRc deleteUnlessGrouped(TmTxnDesc* txn, std::uint64_t id)
{
    StoredObject object;
    bool isInGroup = false;
    ImRc rc = imGetObject(txn, id, object);
    if (!rc) rc = isInNewGroup(txn, groupMembers, object, isInGroup);
    if (!rc) rc = isInNewGroup(txn, groupLeaders, object, isInGroup);
    if ((rc && rc != imNotFound) || isInGroup) return rc;
    std::uint32_t deleted;
    rc = imDeleteObject(txn, {.id = id, .isForced = true, .ignoresRetention = true}, deleted);
    return rc == imNotFound ? imOk : rc;
}

static ImRc drop(TmTxnDesc* txn, const TableBase& table)
{
    const TbRc rc = tbDrop(txn, table.name).of(DIAG_TB_DELETE, table.name);
    return rc == tbNoTable ? imOk : imTableRc(HERE, rc);
}

// Each round reads from the front, since the rows of the round before are removed. Objects and
// their rows go in one transaction, so a row disappears only together with the objects it names.
template <typename Row> static ImRc removeGroups(const Table<Row>& table)
{
    std::vector<Row> rows;
    do {
        TmTxn txn(HERE);
        ImRc rc = readRows(txn, table, {}, rows);
        std::uint64_t leader = 0;
        for (const Row& row : rows) {
            // Asks once for consecutive rows of a leader. If the next batch begins within the same
            // group, the leader is asked about again and found missing, which is harmless.
            if (!rc && row.leader != leader) rc = deleteUnlessGrouped(txn, leader = row.leader);
            // Member 0 marks a group being deleted and is no object.
            if (!rc && row.member) rc = deleteUnlessGrouped(txn, row.member);
            if (!rc) rc = imTableRc(HERE, table.remove(txn, row));
        }
        // The table is dropped only in the round that finds it empty.
        if (!rc && rows.empty()) rc = drop(txn, table);
        if (!rc) rc = imCommit(HERE, txn);
        if (rc) return rc;
    } while (!rows.empty());
    return imOk;
}

// May run only after imUpgrade has succeeded. It deletes whatever the old tables still contain, so
// groups not yet converted would lose their objects.
ImRc imRemoveOldGroups()
{
    ImRc rc = removeGroups(oldGroupMembers);
    if (!rc) rc = removeGroups(backupGroups);
    if (rc) outDiagf(HERE, "Groups of an older release are not all deleted: %d. The next start goes on.", rc);
    return rc;
}

// ---- Filespaces ----------------------------------------------------------------------------------------------------

static ImRc enterName(TmTxnDesc* txn, const Filespace& fs)
{
    const TbRc rc = filespaceNames.insert(txn, {fs.node, fs.name, fs.id});
    if (rc != tbExists) return imTableRc(HERE, rc);
    // The name is taken, either by this filespace from an earlier run or by another one of the
    // node. The second case is only logged, because a failure would stop every upgrade at this
    // row.
    FilespaceName other{fs.node, fs.name};
    if (const ImRc failed = imTableRc(HERE, filespaceNames.fetch(txn, other))) return failed;
    if (other.id != fs.id)
        outDiagf(HERE, "Filespace %u of node %u has the name of filespace %u and is found only by its id.", fs.id,
                 fs.node, other.id);
    return imOk;
}

// Whether all names are entered. They are entered in the order of the filespaces, so only the last one is checked.
static ImRc areNamesEntered(bool& areEntered)
{
    TmTxn txn(HERE);
    TbRc rc;
    areEntered = true;
    // The body returns in its first pass, so one row is read. Without any filespace the loop is
    // skipped and the names count as entered.
    for (const Filespace& last : filespaces.scanBackwards(txn, rc)) {
        std::uint32_t id;
        const ImRc missing = imFindFsName(txn, last.node, last.name, id);
        areEntered = missing != imNoFs;
        return areEntered ? missing : imOk;
    }
    return imTableRc(HERE, rc);
}

static ImRc enterFsNames()
{
    bool areEntered;
    if (const ImRc rc = areNamesEntered(areEntered)) return rc;
    std::vector<Filespace> rows;
    // A batch that is not full is the last one: 600 filespaces are read as 256, 256 and 88, while
    // 512 need a third, empty batch.
    for (Filespace last; !areEntered; areEntered = rows.size() < rowsAtOnce) {
        TmTxn txn(HERE);
        const std::array<TbColValue, 2> key{last.node, last.id};
        if (const ImRc rc = readRows(txn, filespaces, key, rows)) return rc;
        for (const Filespace& fs : rows)
            if (const ImRc rc = enterName(txn, fs)) return rc;
        if (const ImRc rc = imCommit(HERE, txn)) return rc;
        if (!rows.empty()) last = rows.back();
    }
    return imOk;
}

// ---- Long names ----------------------------------------------------------------------------------------------------

static char delimiterOf(TmTxnDesc* txn, std::uint32_t node, std::uint32_t id)
{
    Filespace fs{node, id};
    const bool isKnown = filespaces.fetch(txn, fs) == tbOk && fs.delimiter.value_or(0);
    return isKnown ? static_cast<char>(*fs.delimiter) : '/';
}

static ImRc convertNames(TmTxnDesc* txn, const std::vector<NamePartById>& parts)
{
    ImNameTree tree;
    char delimiter = '/';
    for (const NamePartById& part : parts) {
        // Parts arrive sorted by node and filespace, so the tree and the delimiter are fetched
        // once for each filespace in a batch.
        if (part.node != tree.node || part.fs != tree.fs) {
            if (const ImRc rc = imOpenNameTree(txn, part.node, part.fs, tree)) return rc;
            delimiter = delimiterOf(txn, part.node, part.fs);
        }
        if (const ImRc rc = imConvertNamePart(tree, part.id, delimiter)) return rc;
    }
    return imOk;
}

static ImRc convertLongNames()
{
    std::vector<NamePartById> parts;
    for (NamePartById last;; last = parts.back()) {
        TmTxn txn(HERE);
        LongNamesInPieces all;
        const TbRc failed = longNamesInPieces.fetch(txn, all);
        // The row in longNamesInPieces marks the conversion as complete. If it is found, `failed`
        // is tbOk and the function returns imOk.
        if (failed != tbNotFound) return imTableRc(HERE, failed);
        const std::array<TbColValue, 3> key{last.node, last.fs, last.id};
        if (const ImRc rc = readRows(txn, namePartsById, key, parts)) return rc;
        if (const ImRc rc = convertNames(txn, parts)) return rc;
        // The mark is written in the transaction that finds no further part, thus after all
        // batches are committed. An interrupted run leaves no mark and starts again with the first
        // part.
        if (parts.empty())
            if (const TbRc rc = longNamesInPieces.insert(txn, all)) return imTableRc(HERE, rc);
        if (const ImRc rc = imCommit(HERE, txn)) return rc;
        if (parts.empty()) return imOk;
    }
}

// ---- Object sets ---------------------------------------------------------------------------------------------------

static constexpr std::uint32_t foreverOnce = 10000, forever = 32767; // number of days for no limit, formerly and now

static ImRc convertBkSetRetention()
{
    TmTxn txn(HERE);
    ImAttributes attributes;
    if (const ImRc rc = imTableRc(HERE, imAttributes.fetch(txn, attributes))) return rc;
    if (attributes.setsConverted == 1) return imOk;

    TbRc rc;
    // Sets are collected first and updated afterwards, so no row changes under the scan that reads
    // it.
    std::vector<ArchiveObject> sets;
    for (const auto& node : nodeDirectory.all()) {
        for (const ArchiveObject& set : archiveObjects.scan(txn, rc, node->id, imObjectSetFs))
            if (set.setDays == foreverOnce) sets.push_back(set);
        if (rc) return imTableRc(HERE, rc);
    }
    for (ArchiveObject& set : sets) {
        set.setDays = forever;
        rc = archiveObjects.update(txn, set, &ArchiveObject::setDays);
        if (rc) return imTableRc(HERE, rc);
    }
    // The flag commits together with the sets. Without it, a set given exactly 10000 days later on
    // would be changed to 32767, that is to no limit, by the next upgrade.
    attributes.setsConverted = 1;
    rc = imAttributes.update(txn, attributes, &ImAttributes::setsConverted);
    return rc ? imTableRc(HERE, rc) : imCommit(HERE, txn);
}

// Stops at the first step that fails. The next run repeats the steps before it, which then find
// little or nothing to do.
ImRc imUpgrade()
{
    if (const ImRc rc = imConvertGroups(backupGroups)) return rc;
    if (const ImRc rc = imConvertGroups(oldGroupMembers)) return rc;
    if (const ImRc rc = enterFsNames()) return rc;
    if (const ImRc rc = convertLongNames()) return rc;
    return convertBkSetRetention();
}
