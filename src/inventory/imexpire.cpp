// Expiration reads the entries of expiring objects without locks. When it finds an expired one, it takes a lock briefly
// and deletes this and the following expired objects in one transaction.
#include "inventory/imexpire.h"

#include <array>

#include "accounts/actsummary.h"
#include "accounts/node.h"
#include "accounts/serverdate.h"
#include "command/outcome.h"
#include "db/buf.h"
#include "db/db.h"
#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imexpirehistory.h"
#include "inventory/imexpirevolumes.h"
#include "inventory/imfs.h"
#include "inventory/imgroups.h"
#include "inventory/imimport.h"
#include "inventory/imlongname.h"
#include "inventory/imqualify.h"
#include "inventory/imresolve.h"
#include "inventory/imrestore.h"
#include "kernel/atend.h"
#include "kernel/bytes.h"
#include "kernel/options.h"
#include "kernel/pkthread.h"
#include "log/log.h"
#include "messages/command.h"
#include "messages/inventory.h"
#include "output/displayname.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "process/process.h"

// Deletes expired objects, filespace by filespace. A run lists the filespaces that have entries
// and hands them to up to four threads. Each thread alternates between find(), which looks for an
// expired object, and removeFrom(), which locks, deletes a batch and commits. A Place carries the
// scan position from one to the other, and the mutex of the run guards what the threads share. A
// full run stores its position together with the deletions, so that a later run can go on there.
// Around this are the server process, which only one caller can claim at a time, and the thread
// that repeats it.
static constexpr std::uint64_t longestBatchNs = nsPerSecond / 20;
static constexpr std::uint32_t largestBatch = 10000;
// The most group members deleted along with one object in one batch. When they use up this room,
// the object itself stays for a later batch.
static constexpr std::uint32_t membersAtOnce = 1000;
// Limits both the attempts to get a lock and the wait for room in the log.
static constexpr std::uint64_t patienceNs = 10 * nsPerSecond;
static constexpr std::uint32_t pauseMs = 10;

namespace
{
struct Counts {
    std::uint64_t examined = 0, backups = 0, archives = 0;
    std::uint32_t errors = 0, dbBackups = 0, plans = 0;
};

// The counters are atomic because all threads of the run add to them while text() reads them. The
// numbers of one text may therefore come from slightly different moments.
struct ExpirationStatus : ProcStatus {
    ExpirationStatus() { countsItems = true; }
    std::string text() override
    {
        const std::string text = outGetMsgText(IMEXP_STATUS, outFmtNumber64(examined), backups.load(), archives.load(),
                                               dbBackups.load(), plans.load(), errors.load());
        return isOver ? text + " " + outGetMsgText(IMEXP_END_IN_PROGRESS) : text;
    }
    void add(const Counts& counts)
    {
        examined += counts.examined;
        backups += counts.backups;
        archives += counts.archives;
        errors += counts.errors;
        dbBackups += counts.dbBackups;
        plans += counts.plans;
        // Only deletions are items: 5 examined objects with 3 backups deleted and 1 error add 3.
        items += counts.backups + counts.archives + counts.dbBackups + counts.plans;
    }
    std::atomic<std::uint64_t> examined{0}, backups{0}, archives{0};
    std::atomic<std::uint32_t> errors{0}, dbBackups{0}, plans{0};
    std::atomic<bool> isOver{false}; // the time limit is reached
};

// ---- Position of a run ---------------------------------------------------------------------------------------------

enum Behind : std::size_t { nothing = 0, node = 1, filespace = 2, group = 5, entry = 7 }; // what to skip (key columns)
// With columns 0, `last` has no meaning and a scan starts at the beginning of its range. With
// columns 2, only the node and filespace of `last` count, and the scan goes on with the next
// filespace.
struct Place { // a scan position, behind all entries that have the first `columns` key columns of `last`
    ExpiringObject last{};
    std::size_t columns = Behind::nothing;
};

using Key = std::array<TbColValue, Behind::entry>;
// The order of the columns gives the values of Behind their meaning: the first two are the
// filespace, the first five a group under one policy, and all seven a single entry.
Key keyOf(const ExpiringObject& row) // the key is valid as long as the row
{
    return {row.node, row.fs, tbfield::get(row.copy), row.copyGroup, row.managementClass, TbColValue(row.since),
            row.id};
}

// The fields take 4, 4, 2, 4, 4, 8 and 8 bytes, with bytes 10 and 11 unused and zero. The date has
// to fit into bytes 20 to 27, as the id follows at 28. A change of this layout would make stored
// positions unreadable.
constexpr std::size_t positionSize = 36; // fixed: stored
std::string encodePosition(const ExpiringObject& row)
{
    std::string position(positionSize, '\0');
    char* const to = position.data();
    putLe32(to, row.node);
    putLe32(to + 4, row.fs);
    putLe16(to + 8, static_cast<std::uint16_t>(row.copy));
    putLe32(to + 12, row.copyGroup);
    putLe32(to + 16, row.managementClass);
    std::memcpy(to + 20, &row.since, sizeof row.since);
    putLe64(to + 28, row.id);
    return position;
}

Place decodePosition(const std::string& position)
{
    // A position of another size or with node 0 gives an empty Place, and the run starts from the
    // beginning.
    if (position.size() != positionSize || !le32(position.data())) return {};
    const char* const from = position.data();
    Place place{{le32(from), le32(from + 4), static_cast<ImCopy>(le16(from + 8)), le32(from + 12), le32(from + 16)},
                Behind::entry};
    std::memcpy(&place.last.since, from + 20, sizeof place.last.since);
    place.last.id = le64(from + 28);
    return place;
}

ImRc keepPosition(TmTxnDesc* txn, const std::optional<std::string>& position)
{
    const ExpirationRestart row{ExpirationRestart().key, position};
    // Clearing the position needs no row, so a missing one is inserted only when there is a
    // position to store.
    TbRc rc = expirationRestarts.update(txn, row, &ExpirationRestart::position);
    if (rc == tbNotFound && position) rc = expirationRestarts.insert(txn, row);
    return imTableRc(HERE, rc, imOk);
}

// Calls `work` for the entries after `place`, as long as their keys begin with `within`. `work` returns what to skip
// before the next call: at least `entry`. If it returns `nothing`, the loop stops, and the entry is not skipped.
template <typename Work> [[nodiscard]] ImRc forEach(TmTxnDesc* txn, Place& place, TbColumns within, Work work)
{
    TbRc rc;
    Key key = keyOf(place.last);
    // The lower bound moves with `place`, while the upper one stays `within`. Once there is a
    // position, the scan starts behind it, not at it.
    const auto rest = [&] {
        const bool isInside = place.columns > 0;
        return TbBounds{isInside ? TbColumns(key).first(place.columns) : within, within, isInside};
    };
    TableScan<ExpiringObject> scan = expiringObjects.scanBetween(txn, rc, rest());
    for (auto at = scan.begin(); at != scan.end();) {
        const std::size_t columns = work(*at);
        // `place` still points before this entry, so the next scan from `place` meets it again. In
        // this way find() hands an expired entry over to fill().
        if (!columns) break;
        // The row is copied before the scan moves, because `key` is only valid as long as the row
        // it was made from.
        place = {*at, columns};
        if (columns == Behind::entry) {
            ++at;
            continue;
        }
        // Skipping more than one entry restarts the scan instead of reading on: after `group`, the
        // new start is behind all entries with the same first five columns, however many there
        // are.
        key = keyOf(place.last);
        scan.restart(rest());
        at = scan.begin();
    }
    return imTableRc(HERE, rc);
}

// ---- Shared by the threads of a run --------------------------------------------------------------------------------

class ExpirationRun
{
public:
    ExpirationRun(const ImExpiration& wanted, ExpirationStatus& status, Date now)
        : wanted(wanted), status(status), now(now)
    {
    }
    [[nodiscard]] ImRc run();

    struct Turn { // the work on one filespace
        std::size_t number = 0;
        FsKey fs{};
        Place place{};
    };
    bool next(Turn& turn);
    void leave(const Turn& turn);
    bool keepsPosition(const Turn& turn);
    bool mustEnd();
    void note(const ImForeignFs& fs);

    // Only references are kept, so the caller's request and status must outlive the run.
    const ImExpiration& wanted;
    ExpirationStatus& status;
    // One date for the whole run, so that all threads judge by the same moment.
    const Date now;

private:
    // A run over a range of nodes neither reads nor stores nor clears the restart position, which
    // belongs to full runs.
    bool isPartial() const { return wanted.lastNode != 0; }
    [[nodiscard]] ImRc readPosition();
    [[nodiscard]] ImRc findFilespaces();
    [[nodiscard]] ImRc removeForeign();
    int work();
    void workTogether();

    const std::uint64_t startedNs = clockMonotonicNs();
    Place place{};
    // Filled before the threads start and only read afterwards, so it needs no mutex.
    std::vector<FsKey> filespaces{};

    PkMutex mutex{"expiration"};
    // The index of the next filespace to hand out.
    std::size_t begun GUARDED_BY(mutex) = 0;
    std::set<std::size_t> open GUARDED_BY(mutex); // filespaces begun and not finished, by index
    std::vector<ImForeignFs> foreign GUARDED_BY(mutex);
    // The failure of one thread stops the others too, through mustEnd().
    std::atomic<ImRc> result{imOk};
};

// ---- Work of one thread --------------------------------------------------------------------------------------------

class ExpirationThread
{
public:
    explicit ExpirationThread(ExpirationRun& run) : run(run), wanted(run.wanted), status(run.status)
    {
        retention.skipsDirectories = wanted.skipsDirectories;
    }
    [[nodiscard]] ImRc expire(const ExpirationRun::Turn& next);

private:
    [[nodiscard]] ImRc find(std::optional<ExpiringObject>& found);
    std::size_t enter(TmTxnDesc* txn, const ExpiringObject& row);
    std::size_t examine(TmTxnDesc* txn, const ExpiringObject& row, Counts& counts);
    void report(TmTxnDesc* txn, const ExpiringObject& row);

    // What one transaction has done. The counts reach the status only after the commit, so a batch
    // that is rolled back adds nothing.
    struct Batch {
        Counts counts{};
        std::uint32_t tried = 0;
        ExpiringObject last{};
        std::optional<ExpiringObject> done{}; // the last object deleted
        bool isGroupLeft = false;             // `last` still has group members
    };
    [[nodiscard]] ImRc lock(TmTxnDesc* txn, const ExpiringObject& row) const;
    [[nodiscard]] ImRc findGroups(TmTxnDesc* txn, const ExpiringObject& in);
    [[nodiscard]] ImRc fill(TmTxnDesc* txn, const ExpiringObject& first, Batch& batch);
    [[nodiscard]] ImRc remove(TmTxnDesc* txn, const ExpiringObject& row, Batch& batch) const;
    [[nodiscard]] ImRc removeFrom(const ExpiringObject& first);
    [[nodiscard]] ImRc repair(ImRc failed, const Batch& batch);
    void passOver(const ExpiringObject& row);
    void makeLogRoom();

    ExpirationRun& run;
    const ImExpiration& wanted;
    ExpirationStatus& status;
    ExpirationRun::Turn turn{};
    Place place{};
    // `limit` holds for the next batch and returns to `largest` after a success. `largest` itself
    // shrinks when space or memory runs out, and stays smaller for the later filespaces of this
    // thread.
    std::uint32_t largest = largestBatch, limit = largestBatch;
    // find() clears `entered` each time, so that the policy is read again. `told` survives, so
    // that the retention is not announced again for the same group.
    std::optional<ExpiringObject> entered{}, reported{}, told{};
    ImGroupRetention retention{run.now};
    bool hasGroups = true; // the locked filespace has groups of backups
};

// ---- Finding expired objects ---------------------------------------------------------------------------------------

void ExpirationThread::report(TmTxnDesc* txn, const ExpiringObject& row)
{
    // The entries come in key order, so comparing with the last reported one is enough to report
    // each combination of node, filespace and copy type once in a turn.
    const bool isKnown = reported && reported->node == row.node && reported->fs == row.fs && reported->copy == row.copy;
    if (wanted.isQuiet || isKnown) return;
    reported = row;
    if (row.copy == ImCopy::objectSet) return outMsgf(IM_EXP_WHERE_AM_I2, admNodeNameForId(row.node), row.node);
    const ImPolicyNames names = imResolveMsgNames(txn, row.node, row.fs, row.managementClass);
    outMsgf(IM_EXP_WHERE_AM_I, names.node, names.filespace, row.fs, names.domain, names.managementClass,
            row.copy == ImCopy::backup ? "BACKUP" : "ARCHIVE", row.node);
}

// Reads the policy for a new group of entries. Returns `nothing`, or what to skip if the group cannot expire here.
std::size_t ExpirationThread::enter(TmTxnDesc* txn, const ExpiringObject& row)
{
    if (imIsFsHidden(row.node, row.fs)) return Behind::filespace;
    ImFsPolicy policy;
    // A policy that cannot be read costs one error and the filespace, but the run goes on.
    if (imIsLocalPolicyUsed(txn, row.node, row.fs, policy) != imOk) {
        status.errors++;
        return Behind::filespace;
    }
    if (!policy.isLocal) {
        // Such filespaces are left to removeForeign(), after all threads have ended. As the rest
        // of the filespace is skipped, it is noted only once.
        run.note({row.node, row.fs, policy.graceDays});
        return Behind::filespace;
    }
    report(txn, row);
    const bool isTold = wanted.isQuiet || (told && imIsSameGroup(*told, row));
    if (retention.getExpirationRetention(txn, row, isTold) != imOk) {
        status.errors++;
        return Behind::group;
    }
    entered = told = row;
    return Behind::nothing;
}

std::size_t ExpirationThread::examine(TmTxnDesc* txn, const ExpiringObject& row, Counts& counts)
{
    ImVerdict verdict;
    const ImRc rc = retention.qualifiesForExpiration(txn, row, verdict);
    // An expired object is not counted here, since remove() counts it when it is gone. Otherwise
    // it would count twice, as both find() and fill() examine it.
    if (!rc && verdict == ImVerdict::expired) return Behind::nothing;
    counts.examined++;
    if (rc == imNotFound) return Behind::entry; // deleted meanwhile
    // A verdict other than kept or expired holds for the whole group, so its remaining entries
    // need not be read.
    if (!rc) return verdict == ImVerdict::kept ? Behind::entry : Behind::group;
    counts.errors++;
    outDiagf(HERE, "Object %s stays: error %d finding out whether it has expired.", smFormatId(row.id).c_str(), rc);
    return Behind::entry;
}

ImRc ExpirationThread::find(std::optional<ExpiringObject>& found)
{
    found.reset();
    entered.reset(); // the policy may have changed
    retention.isLocked = false;
    TmTxn txn(HERE);
    const std::array within{TbColValue(turn.fs.node), TbColValue(turn.fs.fs)};
    return forEach(txn, place, within, [&](const ExpiringObject& row) -> std::size_t {
        // Stopping leaves `found` empty, which also ends the loop in expire().
        if (run.mustEnd()) return Behind::nothing;
        // The policy is read once per group, at its first entry. A result other than `nothing`
        // skips that group or its filespace.
        if (!entered || !imIsSameGroup(*entered, row))
            if (const std::size_t columns = enter(txn, row)) return columns;
        Counts counts;
        const std::size_t columns = examine(txn, row, counts);
        status.add(counts);
        if (!columns) found = row;
        return columns;
    });
}

// ---- Deleting ------------------------------------------------------------------------------------------------------

// Tries the lock repeatedly without queuing for it, so that other sessions do not have to wait behind the expiration.
// Object sets are deleted by one thread at a time, since a set of several nodes has one name, and thus one lock.
ImRc ExpirationThread::lock(TmTxnDesc* txn, const ExpiringObject& row) const
{
    if (row.copy == ImCopy::objectSet && imLockOnlyFs(txn, 0, imObjectSetFs, LockMode::exclusive) != imOk)
        return imLockConflict;
    // With a pause of 10 ms and a patience of 10 s, this makes about 1000 attempts at most. A
    // cancelled process gives up after the current one.
    const std::uint64_t until = clockMonotonicNs() + patienceNs;
    for (;;) {
        const ImRc rc = lockForExpiration(txn, row, false);
        if (rc != imLockConflict || status.isCancelled() || clockMonotonicNs() > until) return rc;
        pkDelayThread(pauseMs);
    }
}

ImRc ExpirationThread::findGroups(TmTxnDesc* txn, const ExpiringObject& in)
{
    GroupMember byLeader;
    GroupLeader byMember;
    // One row in either table is enough to know that there are groups. Without any, remove() can
    // take the short way for each backup of the batch.
    TbRc rc = groupMembers.first(txn, byLeader, in.node, in.fs);
    if (rc == tbNotFound) rc = groupLeaders.first(txn, byMember, in.node, in.fs);
    hasGroups = rc != tbNotFound;
    return hasGroups ? imTableRc(HERE, rc) : imOk;
}

static ImRc removeAlone(TmTxnDesc* txn, const ExpiringObject& row)
{
    bool hasData = false;
    const ImRc rc = imDeleteBackupObject(txn, row.id, {.deactivated = row.since}, hasData);
    // Only a backup with data has a bitfile to destroy.
    return rc || !hasData ? rc : imDestroyBitfile(txn, row.id, false);
}

// Deletes the members of the object's groups, and then the object, unless the members fill the transaction.
ImRc ExpirationThread::remove(TmTxnDesc* txn, const ExpiringObject& row, Batch& batch) const
{
    // The retention need not be checked again, because fill() calls examine() under the lock just
    // before.
    ImDeletion deletion{.id = row.id, .ignoresRetention = true};
    std::uint32_t members = 0, deleted = 0, room = membersAtOnce;
    // Noted before anything can fail, so that repair() knows how many objects the batch has tried
    // and which was the last.
    batch.tried++;
    batch.last = row;
    if (row.copy == ImCopy::backup && !hasGroups) {
        if (const ImRc rc = removeAlone(txn, row)) return rc;
        batch.done = row;
        batch.counts.examined++;
        batch.counts.backups++;
        return imOk;
    }
    if (row.copy == ImCopy::backup) {
        deletion.deactivated = row.since;
        const ImGroupMember backup{row.node, row.fs, row.id};
        if (const ImRc rc = imBreakGroups(txn, backup)) return rc;
        // Members are deleted before the object they depend on. With more than 1000 of them, the
        // room runs out and the object waits for a later batch.
        if (const ImRc rc = imDeleteDependents(txn, backup, false, members, room)) return rc;
    }
    StoredObject set;
    // The name is read now because the deletion below needs it and removes the object.
    if (row.copy == ImCopy::objectSet && imGetObject(txn, row.id, set) == imOk) deletion.setName = set.high;
    batch.isGroupLeft = !room;
    if (room) {
        if (const ImRc rc = imDeleteObject(txn, deletion, deleted)) return rc;
        batch.done = row;
        // An object whose members take several batches counts as examined once, in the batch that
        // deletes it. The members count as backups in each of them.
        batch.counts.examined++;
    }
    (row.copy == ImCopy::backup ? batch.counts.backups : batch.counts.archives) += members + deleted;
    return imOk;
}

// Deletes expired objects from `first` on, as many as fit into one batch.
ImRc ExpirationThread::fill(TmTxnDesc* txn, const ExpiringObject& first, Batch& batch)
{
    // The batch stays within the group of `first`, for which find() has already read the policy.
    const Key group = keyOf(first);
    const std::uint64_t until = clockMonotonicNs() + longestBatchNs;
    ImRc failed = imOk;
    const ImRc rc =
        forEach(txn, place, TbColumns(group).first(Behind::group), [&](const ExpiringObject& row) -> std::size_t {
            const bool isOver = batch.tried == limit || clockMonotonicNs() > until || status.isCancelled();
            // The first entry is worked on even if the time is already over, so each batch makes
            // progress and the loop in expire() cannot stand still.
            if (isOver && batch.counts.examined + batch.tried) return Behind::nothing;
            if (const std::size_t columns = examine(txn, row, batch.counts)) return columns;
            failed = remove(txn, row, batch);
            // If the deletion failed or left members behind, `done` is not this object. The scan
            // then stops at the entry instead of passing it.
            const bool isGone = batch.done && batch.done->id == row.id;
            return isGone ? Behind::entry : Behind::nothing;
        });
    return rc ? rc : failed;
}

ImRc ExpirationThread::removeFrom(const ExpiringObject& first)
{
    // After an abort the deleted entries are back, so the position must return to where the batch
    // began.
    const Place before = place;
    Batch batch;
    TmTxn txn(HERE);
    if (const ImRc rc = lock(txn, first)) {
        // A conflict or a hidden filespace costs only this filespace. Other errors end the run.
        if (rc != imLockConflict && rc != imNoFs) return rc;
        if (rc == imLockConflict && !status.isCancelled())
            outMsgf(IM_OP_LOCK_CONFLICT, "Expiration", admNodeNameForId(first.node));
        place = {first, Behind::filespace}; // left to a later run
        return imOk;
    }
    retention.isLocked = true;
    ImRc rc = imCheckRestores(txn, first.node, first.fs);
    // Deleting now could take objects that a restore still needs, so the filespace is passed over.
    if (rc == imLockConflict) {
        std::string fs;
        (void)imGetFsName(txn, first.node, first.fs, fs);
        outMsgf(IMEXP_FS_RESTORED, outDisplayName(fs), admNodeNameForId(first.node));
        place = {first, Behind::filespace};
        return imOk;
    }
    if (!rc) rc = findGroups(txn, first);
    if (!rc) rc = fill(txn, first, batch);
    // Stored in the same transaction as the deletions: either both are committed or neither, and a
    // later run cannot start behind objects that still exist.
    if (!rc && batch.done && run.keepsPosition(turn)) rc = keepPosition(txn, encodePosition(*batch.done));
    if (!rc) rc = imCommit(HERE, txn);
    if (rc) {
        txn.abort();
        retention.forgetTrees();
        place = before;
        return repair(rc, batch);
    }
    if (batch.isGroupLeft) { // go on at the object, whose entry now has the date noDate
        place = {batch.last, Behind::entry};
        place.last.since = noDate;
        // A scan starts behind its place. For object 500, the place is behind id 499, so the next
        // entry is that of object 500 itself, and its remaining members follow.
        place.last.id--;
    }
    status.add(batch.counts);
    limit = largest;
    return imOk;
}

// After a failure, tries smaller batches.
ImRc ExpirationThread::repair(ImRc failed, const Batch& batch)
{
    TRACE(IMEXP, "Error %d deleting object %s, the last one of %u.", failed, smFormatId(batch.last.id).c_str(),
          batch.tried);
    const bool isFull = failed == imNoLogSpace || failed == imNoDbSpace || failed == imNoMemory;
    // Without an object tried, the failure has another cause, such as the group lookup. If a
    // single object already needs too much space, a smaller batch cannot help either. Both end the
    // run.
    if (!batch.tried || (batch.tried == 1 && isFull)) return failed;
    // Suppose the ninth object fails. The next batch stops after 4 and is committed, and the limit
    // is reset. The object then fails as the fifth, the third and the second, each time with a
    // smaller limit, and at last alone. Then 1 / 2 gives 0, and it is passed over.
    limit = batch.tried / 2;
    // At least 2 objects were tried here, so `largest` never becomes 0.
    if (isFull) largest = limit;
    if (limit) return imOk;
    limit = largest;
    passOver(batch.last);
    return imOk;
}

void ExpirationThread::passOver(const ExpiringObject& row)
{
    // The object stays, and this run does not try it again. The error counted here also makes the
    // summary show the run as failed.
    place = {row, Behind::entry};
    status.add({.examined = 1, .errors = 1});
    TmTxn txn(HERE);
    StoredObject object;
    std::string fs;
    if (wanted.isQuiet || imGetObject(txn, row.id, object) != imOk || imGetFsName(txn, row.node, row.fs, fs) != imOk)
        return;
    if (imFetchLongName(txn, row.node, row.fs, object.high, object.low) == imOk)
        outMsgf(IMEXP_DEL_FAILED_SKIP, admNodeNameForId(row.node), outDisplayName(fs), outDisplayName(object.high),
                outDisplayName(object.low));
}

// Frees space in the recovery log, since all changes become slower when it is almost full.
void ExpirationThread::makeLogRoom()
{
    static constexpr std::uint64_t mostPercent = 70;
    const std::uint64_t until = clockMonotonicNs() + patienceNs;
    const auto isFull = [] {
        const LogSpace space = logQuerySpace();
        // Multiplying avoids the rounding of a division: of 1000 usable pages, 700 in use are
        // still accepted and 701 are too many.
        return std::uint64_t{space.pagesInUse} * 100 > space.usablePages * mostPercent;
    };
    while (isFull() && clockMonotonicNs() < until && !run.mustEnd()) dbCheckpointAndWait();
}

ImRc ExpirationThread::expire(const ExpirationRun::Turn& next)
{
    turn = next;
    // Empty except for the filespace where the last run stopped, so the scan normally covers the
    // whole filespace.
    place = next.place;
    std::optional<ExpiringObject> first;
    ImRc rc = find(first);
    while (!rc && first) {
        // Done between two transactions, when this thread holds no lock that others would have to
        // wait for.
        makeLogRoom();
        rc = removeFrom(*first);
        if (!rc) rc = find(first);
    }
    return rc;
}

// ---- The filespaces of a run ---------------------------------------------------------------------------------------

bool ExpirationRun::mustEnd()
{
    // Without a limit in minutes, the run never ends for lack of time.
    if (wanted.minutes && clockMonotonicNs() - startedNs > *wanted.minutes * nsPerMinute) status.isOver = true;
    return status.isOver || status.isCancelled() || result != imOk;
}

ImRc ExpirationRun::readPosition()
{
    if (isPartial()) {
        // Starts behind the node before the first one wanted: for node 5, behind all entries of
        // node 4. The upper bound is set in findFilespaces().
        place = {{wanted.firstNode - 1}, Behind::node};
        return imOk;
    }
    TmTxn txn(HERE);
    ExpirationRestart row;
    const TbRc rc = expirationRestarts.fetch(txn, row);
    if (!rc) place = decodePosition(row.position.value_or(""));
    return imTableRc(HERE, rc, imOk);
}

ImRc forgetPosition()
{
    TmTxn txn(HERE);
    const ImRc rc = keepPosition(txn, std::nullopt);
    return rc ? rc : imCommit(HERE, txn);
}

ImRc ExpirationRun::findFilespaces()
{
    TmTxn txn(HERE);
    Place at = place;
    // This filespace must have index 0, since next() gives the stored position to the first one.
    // The scan starts behind that position and might find no more entries there.
    if (at.columns == Behind::entry) filespaces.push_back({at.last.node, at.last.fs}); // partly done by the last run
    const std::array last{TbColValue(wanted.lastNode)};
    // The bool serves as the number of columns: 1 ends the scan after the last wanted node, 0
    // leaves it without an upper bound.
    return forEach(txn, at, TbColumns(last).first(isPartial()), [&](const ExpiringObject& row) -> std::size_t {
        const FsKey fs{row.node, row.fs};
        if (filespaces.empty() || filespaces.back() != fs) filespaces.push_back(fs);
        // Jumping to the next filespace means that only one entry is read for each.
        return mustEnd() ? Behind::nothing : Behind::filespace;
    });
}

bool ExpirationRun::next(Turn& turn)
{
    const Locked lock(mutex);
    if (begun == filespaces.size()) return false;
    turn = {begun, filespaces[begun]};
    if (begun == 0 && place.columns == Behind::entry) turn.place = place;
    open.insert(begun++);
    return true;
}

void ExpirationRun::leave(const Turn& turn)
{
    const Locked lock(mutex);
    open.erase(turn.number);
}

bool ExpirationRun::keepsPosition(const Turn& turn)
{
    const Locked lock(mutex);
    // A later run goes on behind the stored position and would miss filespaces before it that are
    // still open. So if 1 and 2 are open, only the thread working on 1 stores its position. `open`
    // cannot be empty, as the caller's own turn is in it until leave().
    return !isPartial() && *open.begin() == turn.number;
}

void ExpirationRun::note(const ImForeignFs& fs)
{
    const Locked lock(mutex);
    foreign.push_back(fs);
}

// The work of one thread. An interrupted filespace stays in `open`, so that no position behind it is stored.
int ExpirationRun::work()
{
    ExpirationThread thread(*this);
    for (Turn turn; next(turn);) {
        if (const ImRc rc = thread.expire(turn)) result = rc;
        if (mustEnd()) return 0;
        leave(turn);
    }
    return 0;
}

void ExpirationRun::workTogether()
{
    static constexpr std::size_t most = 4;
    // A single filespace is done by the calling thread, without starting another one.
    const std::size_t count = std::min(filespaces.size(), most);
    std::vector<ThreadIndex> threads;
    threads.reserve(count);
    // The new threads take over the process of the caller, so that their work belongs to the same
    // process.
    const auto help = [this, process = pkGetThreadContext().process] {
        pkSetThreadProcess(process);
        return work();
    };
    // If a thread cannot be started, those already running take over all filespaces. If there are
    // none, the caller does the work.
    for (ThreadIndex thread = -1; count > 1 && threads.size() < count; threads.push_back(thread))
        if (pkCreateThread("DeleteFilesThread", help, &thread)) break;
    if (threads.empty()) (void)work();
    for (const ThreadIndex thread : threads)
        if (pkJoinThread(thread)) result = imInternal;
}

ImRc ExpirationRun::removeForeign()
{
    std::vector<ImForeignFs> all;
    {
        const Locked lock(mutex);
        all = foreign;
    }
    for (const ImForeignFs& fs : all) {
        ImForeignCounts counts;
        const ImRc rc = expireVirtualVolumeData(fs, now, status, counts);
        // Added before the error is checked, so that deletions made before a failure are counted
        // too. They count as archives.
        status.add({counts.examined, 0, counts.deleted, counts.errors});
        if (rc) return rc;
    }
    return imOk;
}

ImRc ExpirationRun::run()
{
    ImRc rc = readPosition();
    if (!rc) rc = findFilespaces();
    if (!rc) workTogether();
    if (!rc) rc = result;
    // Decided before removeForeign(), whose duration may exceed the time limit although all
    // filespaces have been handled. Only a full run that got this far clears the position;
    // otherwise the next one goes on from it.
    const bool isAtEnd = !rc && !mustEnd();
    if (!rc) rc = removeForeign(); // also when the time is over: the next run begins behind these filespaces
    return isAtEnd && !rc && !isPartial() ? forgetPosition() : rc;
}
} // namespace

ImRc lockForExpiration(TmTxnDesc* txn, const ExpiringObject& entry, bool waits)
{
    if (!imParticipateNoDeleteDate(txn)) return imNoMemory;
    if (imIsFsHidden(entry.node, entry.fs)) return imNoFs;
    // Object sets are locked like archives.
    const ImCopy copy = entry.copy == ImCopy::backup ? ImCopy::backup : ImCopy::archive;
    return imLockToDelete(txn, copy, entry.node, entry.fs, waits);
}

// ---- The process ---------------------------------------------------------------------------------------------------

bool imClaimExpiration()
{
    const Locked lock(IMV->mutex);
    // True only for the caller that changes the flag from false. That caller owes a call of
    // imReleaseExpiration().
    return !std::exchange(IMV->expirationRuns, true);
}

void imReleaseExpiration()
{
    const Locked lock(IMV->mutex);
    IMV->expirationRuns = false;
    // Zero means that no process can be cancelled. It stays so from the next claim until
    // showProcess().
    IMV->expirationProcess = 0;
    IMV->expirationChanges.broadcast();
}

static void showProcess()
{
    const Locked lock(IMV->mutex);
    IMV->expirationProcess = pkGetThreadContext().process;
}

static void tellEnd(const ExpirationStatus& status, ImRc rc)
{
    // A failure takes precedence over a cancellation in the final message.
    const auto message = rc ? IMEXP_TERMINATED : status.isCancelled() ? IMEXP_CANCELED : IMEXP_COMPLETED;
    outTextLogf(procListener(), message, pkGetThreadContext().process, outFmtNumber64(status.examined),
                status.backups.load(), status.archives.load(), status.dbBackups.load(), status.plans.load(),
                status.errors.load());
}

static void summarize(const ImExpiration& wanted, const ExpirationStatus& status, Date started, bool hasFailed)
{
    ActivitySummary summary;
    summary.start = started;
    summary.number = pkGetThreadContext().process;
    summary.activity = "EXPIRATION";
    summary.entity = wanted.administrator;
    summary.examined = status.examined;
    summary.affected = status.items;
    summary.failed = status.errors;
    summary.hasFailed = hasFailed;
    admInsertActivitySummary(std::move(summary));
}

static bool expire(const ImExpiration& wanted, ExpirationStatus& status)
{
    OutStreamDesc* const out = procListener();
    outTextLogf(out, IMEXP_STARTED, pkGetThreadContext().process);
    // Expiration compares dates, so with a wrong server date it could delete objects too early.
    // Nothing has been done yet, and no summary is written.
    if (!admCheckServerDate()) {
        outTextLogf(out, ADM_BAD_DATE, admBothDates());
        return false;
    }
    const Date started = localDate();
    imPurgeExpiredRestores();
    imCleanUpImports(); // otherwise no backup expires where imports have left rows
    if (options.selfTuneBufPoolSize) bufResetStats();
    ImRc rc = ExpirationRun(wanted, status, started).run();
    ImHistoryCounts history;
    // The volume history is handled even if the run has failed or was cut short. Its error is
    // reported only if the run had none.
    const ImRc ofHistory = expireVolumeHistory(started, status, out, history);
    status.add(
        {.examined = history.examined, .errors = history.errors, .dbBackups = history.backups, .plans = history.plans});
    if (!rc) rc = ofHistory;
    // isOver is set only when there is a limit, so `minutes` has a value here.
    if (status.isOver) outTextLogf(out, IMEXP_DURATION_EXPIRED, *wanted.minutes);
    tellEnd(status, rc);
    if (!rc && !status.isCancelled()) bufAdjustBufPoolSize();
    // Single objects that failed do not change the final message, but the run does not count as
    // done.
    const bool isDone = !rc && !status.isCancelled() && !status.errors;
    summarize(wanted, status, started, !isDone);
    return isDone;
}

ProcRc imBeginExpiration(const ImExpiration& wanted, ProcessNumber& process, OutStreamDesc* out, bool waits)
{
    while (!imClaimExpiration()) {
        if (admAwaitTurn(out, waits)) continue;
        outTextLogf(out, IM_EXPIRE_RUNNING);
        return procFailed;
    }
    // The request is copied, since the process can outlive this call. The cast below is valid
    // because the status passed to procBeginProcess() is an ExpirationStatus.
    const ProcWork work = [wanted](ProcStatus& status) {
        const AtEnd release(imReleaseExpiration);
        showProcess();
        return expire(wanted, static_cast<ExpirationStatus&>(status));
    };
    const auto status = std::make_shared<ExpirationStatus>();
    const ProcRc rc = procBeginProcess(outGetMsgText(RESP_EXPIRATION), status, work, &process, waits ? out : nullptr);
    // Once the work runs, it releases the claim itself at its end. Without a thread it never runs,
    // and the claim would block all later expirations.
    if (rc != procNoThread) return rc;
    imReleaseExpiration();
    outMsgf(IMEXP_RETRY_FAILED);
    return rc;
}

ImExpirationRc imCancelExpiration()
{
    ProcessNumber process;
    {
        const Locked lock(IMV->mutex);
        if (!IMV->expirationRuns) return ImExpirationRc::notRunning;
        process = IMV->expirationProcess;
    }
    // The process is cancelled outside the mutex, which it needs itself to release its claim. A
    // process number of 0 means that the expiration is claimed but has not yet shown its process.
    return process && procCancelProcess(process) != procNotFound ? ImExpirationRc::ok : ImExpirationRc::isStarting;
}

// ---- Periodic runs -------------------------------------------------------------------------------------------------

static std::uint64_t intervalNs()
{
    return static_cast<std::uint64_t>(options.expirationIntervalHours) * 3600 * nsPerSecond;
}

// Waits for the next run. False: the thread must end.
static bool waitForNextRun()
{
    const std::uint64_t since = clockMonotonicNs();
    const Locked lock(IMV->mutex);
    // The interval is read again after each wake-up but always counts from `since`. If it changes
    // from 24 to 12 hours after 13 hours, the next run starts at once.
    while (intervalNs() && !IMV->isHalting)
        if (!IMV->expirationChanges.waitUntil(IMV->mutex, since + intervalNs())) return true;
    // Cleared under the same lock as the test above. So imStartExpiration() either finds a thread
    // that will still see the new interval, or starts a new one.
    IMV->expirationThreadLives = false;
    IMV->expirationChanges.broadcast();
    return false;
}

static int imExpirationThread()
{
    ProcessNumber process = 0;
    // The first run starts immediately, before any waiting. If it is refused because another one
    // is running, the next attempt follows after the interval.
    do (void)imBeginExpiration({.isQuiet = options.expirationQuiet}, process);
    while (waitForNextRun());
    return 0;
}

int imStartExpiration()
{
    {
        const Locked lock(IMV->mutex);
        // Wakes a waiting thread so that it notices a changed interval. With an interval of 0 it
        // ends by itself.
        IMV->expirationChanges.broadcast();
        if (!options.expirationIntervalHours || std::exchange(IMV->expirationThreadLives, true)) return 0;
    }
    if (pkCreateThread("ImExpirationThread", imExpirationThread) == 0) return 0;
    outDiagf(HERE, "The periodic expiration cannot start.");
    const Locked lock(IMV->mutex);
    // Without this, later calls would not start a thread, and imEndExpiration() would wait
    // forever.
    IMV->expirationThreadLives = false;
    return -1;
}

void imEndExpiration()
{
    const Locked lock(IMV->mutex);
    // Makes the periodic thread leave its wait. This call returns only when both that thread and
    // any claimed expiration have ended, each of which broadcasts when it clears its flag.
    IMV->isHalting = true;
    IMV->expirationChanges.broadcast();
    while (IMV->expirationThreadLives || IMV->expirationRuns) IMV->expirationChanges.wait(IMV->mutex);
}
