// Repairs groups of backups: restores relationships that have lost one of their two rows, adds missing roles to the
// backups' own rows, and deletes members without a leader.
#include "inventory/im_private.h"
#include "inventory/imgroups.h"
#include "kernel/options.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "process/process.h"

namespace
{
// Runs a background process that repairs group relationships in two passes, the first over the
// rows by leader and the second over the rows by member. A pass works in batches, each in its own
// transaction and under an exclusive lock of one filespace. The place reached is saved in the same
// transaction as the repairs, so a cancelled or failed run can be continued from there. If a batch
// fails, it is repeated row by row until the failing row is found and its object skipped. Both
// passes add to the counters of one status object, which also supplies the text shown for the
// process.
struct CleanupStatus : ProcStatus {
    std::string tell(const char* state) const
    {
        return outGetMsgText(IM_CLNPBKPGRP_SUMMARY, items.load(), errors.load(), deleted.load(), state);
    }
    std::string text() override { return tell(isCancelled() ? "is being cancelled" : "is running"); }
    std::atomic<std::uint32_t> errors{0}, deleted{0};
};

// At least 1. With 0, read() would never meet its count and would take all remaining rows, and the
// deletion of dependents would have no room for a single step.
std::uint32_t stepsAtOnce() { return std::max<std::uint32_t>(options.groupTxnForDelete, 1); }

// What one batch has done. It is added to the status only after the commit, so a batch that is
// rolled back and repeated is not counted twice.
struct Counts {
    std::uint32_t examined = 0, errors = 0, deleted = 0;
};

// One pass reads the relationships by leader, and one by member.
GroupLeader relationshipOf(const GroupMember& row) { return {row.node, row.fs, row.member, row.type, row.leader}; }
GroupLeader relationshipOf(const GroupLeader& row) { return row; }
// First and second are the key columns before and after the type: leader and member in one table,
// member and leader in the other. This lets the same code scan both.
std::uint64_t firstOf(const GroupMember& row) { return row.leader; }
std::uint64_t firstOf(const GroupLeader& row) { return row.member; }
std::uint64_t secondOf(const GroupMember& row) { return row.member; }
std::uint64_t secondOf(const GroupLeader& row) { return row.leader; }

template <typename Row> class GroupRepair
{
public:
    GroupRepair(const Table<Row>& table, std::uint8_t pass, CleanupStatus& status)
        : table(table), pass(pass), status(status)
    {
    }
    ImRc run(const GroupCleanup& from);

private:
    // Coarser than a row's key: type and second object are left out, so continuing from here reads
    // all rows of the first object.
    struct Place {
        std::uint32_t node = 0, fs = 0;
        std::uint64_t first = 0;
    };
    ImRc read(TmTxnDesc* txn, std::size_t count, bool inFs, std::vector<Row>& rows) const;
    ImRc repairBatch(std::size_t size);
    ImRc repair(TmTxnDesc* txn, const Row& row);
    ImRc complete(TmTxnDesc* txn, const GroupLeader& relationship, bool& isGone);
    ImRc leave(TmTxnDesc* txn, const GroupLeader& relationship);
    ImRc repairLeader(TmTxnDesc* txn, const GroupLeader& relationship);
    ImRc repairMember(TmTxnDesc* txn, const GroupLeader& relationship);
    ImRc keepPlace(TmTxnDesc* txn) const;
    void skip(ImRc rc);

    const Table<Row>& table;
    const std::uint8_t pass;
    CleanupStatus& status;
    // The last row of the last batch that was committed. The next scan begins after it.
    std::optional<Row> last{};
    Place place{}; // where to continue if `last` is not set
    bool isAtEnd = false;
    Counts counts{};
    std::uint64_t checked = 0; // the leader that was counted last in the batch
};

// ---- Rows ----------------------------------------------------------------------------------------------------------

template <typename Row>
ImRc GroupRepair<Row>::read(TmTxnDesc* txn, std::size_t count, bool inFs, std::vector<Row>& rows) const
{
    // The scan starts at `place` inclusively, or after `last` if that is set. An empty upper bound
    // leaves the end of the table open.
    std::vector<TbColValue> low{place.node, place.fs, place.first}, high;
    if (last) low = {last->node, last->fs, firstOf(*last), static_cast<std::uint8_t>(last->type), secondOf(*last)};
    // The filespace comes from the lower bound, so `place` or `last` must already be in the
    // filespace that is wanted.
    if (inFs) high = {low[0], low[1]};
    TbRc rc;
    rows.clear();
    for (const Row& row : table.scanBetween(txn, rc, {low, high, last.has_value()})) {
        rows.push_back(row);
        if (rows.size() == count) break;
    }
    return imTableRc(HERE, rc);
}

// ---- One relationship ----------------------------------------------------------------------------------------------

template <typename Row> ImRc GroupRepair<Row>::leave(TmTxnDesc* txn, const GroupLeader& relationship)
{
    counts.errors++;
    counts.deleted++;
    return imLeaveGroup(txn, relationship);
}

// Repairs a relationship that has lost one of its two rows, or deletes it if it cannot be valid.
template <typename Row> ImRc GroupRepair<Row>::complete(TmTxnDesc* txn, const GroupLeader& relationship, bool& isGone)
{
    // The same relationship under its key in both tables, so that each row can be looked up by
    // itself.
    GroupLeader byMember = relationship;
    GroupMember byLeader{relationship.node, relationship.fs, relationship.leader, relationship.type,
                         relationship.member};
    const TbRc noLeaderRow = groupLeaders.fetch(txn, byMember), noMemberRow = groupMembers.fetch(txn, byLeader);
    if (noLeaderRow && noLeaderRow != tbNotFound) return imTableRc(HERE, noLeaderRow);
    if (noMemberRow && noMemberRow != tbNotFound) return imTableRc(HERE, noMemberRow);
    // Tells repair() that nothing is left whose roles would need a check.
    isGone = true;
    if (noLeaderRow && noMemberRow) return imOk; // deleted earlier in this batch
    // An object cannot be in its own group.
    if (relationship.leader == relationship.member) return leave(txn, relationship);
    isGone = false;
    if (!noLeaderRow && !noMemberRow) return imOk;

    BackupObject leader, member;
    ImRc rc = imGetBackupRow(txn, relationship.leader, leader);
    if (!rc) rc = imGetBackupRow(txn, relationship.member, member);
    // Reached only if one of the two rows is missing. A relationship with both rows but without a
    // backup is left to repairLeader() and repairMember().
    isGone = rc == imNotFound;
    if (rc) return isGone ? leave(txn, relationship) : rc;
    counts.errors++;
    // The other table does not hold the member's type, so it has to come from the backup.
    byLeader.memberType = member.type;
    return noLeaderRow ? imTableRc(HERE, groupLeaders.insert(txn, relationship))
                       : imTableRc(HERE, groupMembers.insert(txn, byLeader));
}

ImRc addRole(TmTxnDesc* txn, BackupObject& row, std::uint32_t role)
{
    const std::uint32_t map = imGetGroupMap(row);
    if ((map & role) || imHasExpired(row)) return imOk; // expired: no longer kept by groups
    return imSetGroupMap(txn, row, map | role);
}

template <typename Row> ImRc GroupRepair<Row>::repairLeader(TmTxnDesc* txn, const GroupLeader& relationship)
{
    BackupObject leader;
    const ImRc rc = imGetBackupRow(txn, relationship.leader, leader);
    // The rows come sorted by leader, so comparing with the previous one is enough: leaders 5, 5,
    // 5, 8 count as two. A leader whose rows are spread over two batches is counted in both.
    if (checked != relationship.leader) counts.examined++;
    checked = relationship.leader;
    // A leader's role is the matching member's role shifted by 16 bits: 0x1 becomes 0x10000.
    if (!rc) return addRole(txn, leader, imMemberRole(relationship.type) << 16);
    if (rc != imNotFound) return rc;
    counts.errors++;
    // The deletion may stop when the room is used up. The following rows of the same leader then
    // continue it, while complete() recognizes those that are already gone.
    std::uint32_t deleted = 0, room = stepsAtOnce();
    const ImRc failed =
        imDeleteDependents(txn, {relationship.node, relationship.fs, relationship.leader}, true, deleted, room);
    counts.deleted += deleted;
    return failed;
}

template <typename Row> ImRc GroupRepair<Row>::repairMember(TmTxnDesc* txn, const GroupLeader& relationship)
{
    BackupObject member;
    const ImRc rc = imGetBackupRow(txn, relationship.member, member);
    counts.examined++;
    if (rc) return rc == imNotFound ? leave(txn, relationship) : rc;
    // A group id that is already set is kept, as a member can be in several groups but its row
    // names just one.
    if (!member.groupId.value_or(0)) member.groupId = relationship.leader;
    return addRole(txn, member, imMemberRole(relationship.type));
}

template <typename Row> ImRc GroupRepair<Row>::repair(TmTxnDesc* txn, const Row& row)
{
    const GroupLeader relationship = relationshipOf(row);
    bool isGone = false;
    // Must come first: the roles are only worth checking once both rows exist.
    const ImRc rc = complete(txn, relationship, isGone);
    if (rc || isGone) return rc;
    // The first pass checks the leaders' roles and the second the members', so both ends of a
    // relationship are covered.
    if constexpr (std::is_same_v<Row, GroupMember>) return repairLeader(txn, relationship);
    return repairMember(txn, relationship);
}

// ---- Batches -------------------------------------------------------------------------------------------------------

template <typename Row> ImRc GroupRepair<Row>::keepPlace(TmTxnDesc* txn) const
{
    // The default key is the one used for reading and removing too, so the table holds a single
    // place. Rows of the same first object are read again after a restart, which does no harm,
    // since a repaired relationship is left as it is.
    const GroupCleanup row{GroupCleanup().key, pass, last->node, last->fs, firstOf(*last)};
    TbRc rc =
        groupCleanups.update(txn, row, &GroupCleanup::pass, &GroupCleanup::node, &GroupCleanup::fs, &GroupCleanup::id);
    // No place has been saved before.
    if (rc == tbNotFound) rc = groupCleanups.insert(txn, row);
    return imTableRc(HERE, rc);
}

// All rows of a batch are in one filespace, which is locked.
template <typename Row> ImRc GroupRepair<Row>::repairBatch(std::size_t size)
{
    TmTxn txn(HERE);
    std::vector<Row> rows;
    counts = {};
    checked = 0;
    // Finds the next filespace without a lock. The rows are read again once it is locked, because
    // they can change until then.
    if (const ImRc rc = read(txn, 1, false, rows)) return rc;
    isAtEnd = rows.empty();
    if (isAtEnd) return imOk;
    // In a new filespace the scan must start from its first row: from `last`, the second read
    // would be bounded by the old filespace and find nothing.
    if (!last || last->node != rows[0].node || last->fs != rows[0].fs) {
        place = {rows[0].node, rows[0].fs, firstOf(rows[0])};
        last.reset();
    }
    if (const ImRc rc = imLockFs(txn, rows[0].node, rows[0].fs, LockMode::exclusive)) return rc;
    if (const ImRc rc = read(txn, size, true, rows)) return rc;
    if (rows.empty()) return imOk; // deleted meanwhile
    for (const Row& row : rows)
        if (const ImRc rc = repair(txn, row)) return rc;
    // keepPlace() saves what is in `last`, so it must be advanced first. If saving or committing
    // fails, the old value returns and the batch is repeated from the same row.
    const std::optional<Row> before = std::exchange(last, rows.back());
    ImRc rc = keepPlace(txn);
    if (!rc) rc = imCommit(HERE, txn);
    if (rc) last = before;
    return rc;
}

// Skips the first object that is not repaired yet.
template <typename Row> void GroupRepair<Row>::skip(ImRc rc)
{
    TmTxn txn(HERE);
    std::vector<Row> rows;
    // A failed read also ends the pass, as there is no row to step over.
    isAtEnd = read(txn, 1, false, rows) != imOk || rows.empty();
    if (isAtEnd) return;
    status.errors++;
    outDiagf(HERE,
             "Error %d with the group relationships of object %s (node %u, filespace %u). They are skipped: run "
             "CLEANUP BACKUPGROUPS again later.",
             rc, smFormatId(firstOf(rows[0])).c_str(), rows[0].node, rows[0].fs);
    // Passes over all remaining rows of this object, not just one: after an error with object 70,
    // the pass continues at 71. This place is only saved with the next batch that succeeds.
    place = {rows[0].node, rows[0].fs, firstOf(rows[0]) + 1};
    last.reset();
}

// These errors concern the server's resources and not a single relationship. Going on would skip
// objects that could be repaired later.
bool endsAll(ImRc rc) { return rc == imNoMemory || rc == imNoLogSpace || rc == imNoDbSpace; }

template <typename Row> ImRc GroupRepair<Row>::run(const GroupCleanup& from)
{
    // A place only has meaning in its own pass. When the second pass follows the first, it starts
    // at the beginning.
    if (from.pass == pass) place = {from.node, from.fs, from.id};
    std::size_t size = stepsAtOnce();
    while (!isAtEnd && !status.isCancelled()) {
        const ImRc rc = repairBatch(size);
        if (endsAll(rc)) return rc;
        if (!rc) {
            status.items += counts.examined;
            status.errors += counts.errors;
            status.deleted += counts.deleted;
        } else if (size > 1) {
            // The size stays at 1 over the good rows before the failing one, which are committed
            // one by one, and is restored after the skip.
            size = 1; // finds the relationship that fails
        } else {
            skip(rc);
            size = stepsAtOnce();
        }
    }
    return imOk;
}
} // namespace

// ---- The process ---------------------------------------------------------------------------------------------------

static ImRc readPlace(GroupCleanup& from)
{
    TmTxn txn(HERE);
    // Without a saved place this succeeds and leaves the defaults in `from`.
    return imTableRc(HERE, groupCleanups.fetch(txn, from), imOk);
}

static ImRc forgetPlace()
{
    TmTxn txn(HERE);
    if (const ImRc rc = imTableRc(HERE, groupCleanups.remove(txn, {}), imOk)) return rc;
    return imCommit(HERE, txn);
}

static bool cleanUp(CleanupStatus& status)
{
    GroupCleanup from;
    ImRc rc = readPlace(from);
    // A place saved in pass 2 means that the first pass is complete, so it is not run again.
    if (!rc && from.pass == 1) rc = GroupRepair<GroupMember>(groupMembers, 1, status).run(from);
    if (!rc) rc = GroupRepair<GroupLeader>(groupLeaders, 2, status).run(from);
    // Only a complete run forgets its place. After a cancellation or an error it is kept for the
    // next run.
    if (!rc && !status.isCancelled()) rc = forgetPlace();
    outMsgf(IM_CLNPBKPGRP_SUMMARY, status.items.load(), status.errors.load(), status.deleted.load(),
            rc                     ? "has failed"
            : status.isCancelled() ? "was cancelled"
                                   : "has finished");
    return !rc && !status.isCancelled();
}

ProcRc imBeginGroupCleanup(ProcessNumber& process)
{
    // The cast relies on the status that is created in the next line being a CleanupStatus.
    const auto work = [](ProcStatus& status) { return cleanUp(static_cast<CleanupStatus&>(status)); };
    return procBeginProcess("CLEANUP BACKUPGROUPS", std::make_shared<CleanupStatus>(), work, &process);
}
