// Compares the entries for expiration with their objects, without locks. If an entry seems wrong, it is checked again
// under a lock.
#include "inventory/imexptable.h"

#include <array>
#include <set>

#include "accounts/node.h"
#include "db/audit.h"
#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imqualify.h"
#include "kernel/atend.h"
#include "kernel/bytes.h"
#include "kernel/pkthread.h"
#include "kernel/serverstate.h"
#include "messages/inventory.h"
#include "output/stream.h"
#include "process/process.h"

namespace
{
// ---- An entry and its object ---------------------------------------------------------------------------------------

struct KnownObject {
    // Empty if storedObjects has no row for the object; `backup` and `archive` are then empty too,
    // because the kind of copy is unknown.
    std::optional<StoredObject> stored{};
    // At most one of `backup` and `archive` is set, depending on the kind of copy in `stored`.
    std::optional<BackupObject> backup{};
    std::optional<ArchiveObject> archive{};
    bool hasRow() const { return backup || archive; }
};

ImRc unlessNotFound(ImRc rc) { return rc == imNotFound ? imOk : rc; }

// Looks up the kind of copy in storedObjects, then fetches the row from the table of that kind. A
// missing row gives imOk and an empty member, so callers must test the members and not just the
// result.
ImRc readObject(TmTxnDesc* txn, std::uint64_t id, KnownObject& object)
{
    // Callers reuse one object for many entries; without this, the previous entry's rows would
    // remain after an early return.
    object = {};
    StoredObject stored;
    if (const ImRc rc = imGetObject(txn, id, stored)) return unlessNotFound(rc);
    object.stored = stored;
    BackupObject backup;
    ArchiveObject archive;
    const bool isBackup = stored.copy == ImCopy::backup;
    if (!isBackup && stored.copy != ImCopy::archive && stored.copy != ImCopy::objectSet) return imOk;
    const ImRc rc = isBackup ? imGetBackupRow(txn, id, backup) : imGetArchiveRow(txn, id, archive);
    if (!rc && isBackup) object.backup = backup;
    if (!rc && !isBackup) object.archive = archive;
    return unlessNotFound(rc);
}

// An object's correct entry, if it needs one. `unknownBegin`: the start of retention for archives whose row lacks it.
std::optional<ExpiringObject> entryOf(const BackupObject& row)
{
    if (row.state == ImState::active || !imHasExpiringEntry(row)) return {};
    return imExpiringEntry(row);
}
std::optional<ExpiringObject> entryOf(const ArchiveObject& row, const std::optional<Date>& unknownBegin)
{
    const bool isSet = imIsObjectSet(row.type), isKnown = !isSet && !row.retention.isNull();
    // An archive inserted on 1 March with a recorded date of 5 March starts on 5 March; without
    // that date it starts at `unknownBegin`. An object set inserted on 1 March starts on 1 March.
    const std::optional<Date> since = isSet ? row.inserted : isKnown ? row.retention.date() : unknownBegin;
    if (!since) return {};
    // The kind depends on the filespace, whereas the date above depends on the type.
    const ImCopy copy = row.fs == imObjectSetFs ? ImCopy::objectSet : ImCopy::archive;
    return ExpiringObject{row.node, row.fs, copy, row.copyGroup, row.managementClass, *since, row.id};
}
std::optional<ExpiringObject> entryOf(const KnownObject& object, const Date& unknownBegin)
{
    if (object.backup) return entryOf(*object.backup);
    return object.archive ? entryOf(*object.archive, unknownBegin) : std::nullopt;
}

// `active` is set by findFault alone; the others come from faultOf, where the first fault found
// hides later ones. An entry with both a wrong kind and a wrong node counts as `kind`.
enum class Fault { none, noId, kind, place, date, row, active };
Fault faultOf(const ExpiringObject& entry, const KnownObject& object)
{
    if (!object.stored) return Fault::noId;
    // The entry's own date stands in for a date that the archive lacks, so such an archive does
    // not make its entry wrong. ExpirationRepair::lacksDate looks for this case separately.
    const auto right = entryOf(object, entry.since);
    if (object.stored->copy != entry.copy) return Fault::kind;
    if (object.stored->node != entry.node || object.stored->fs != entry.fs) return Fault::place;
    if (!isValidDate(entry.since, true)) return Fault::date;
    // `right` is empty if the object has no row or needs no entry, as with an active version; that
    // is Fault::row too.
    return right && imIsSameGroup(*right, entry) && right->since == entry.since ? Fault::none : Fault::row;
}

// Finds what is wrong with an entry. Fault::active: the entry says that the file has an active version, although the
// file was deleted.
ImRc findFault(TmTxnDesc* txn, const ExpiringObject& entry, const KnownObject& object, Fault& fault)
{
    fault = faultOf(entry, object);
    // An entry with another fault keeps that fault. The search for the active version starts from
    // the backup row, so it needs one.
    if (fault != Fault::none || entry.hasActive != 1 || !object.backup) return imOk;
    BackupObject active;
    const ImRc rc = imFindActive(txn, *object.backup, active);
    if (rc == imNoActive) fault = Fault::active;
    return rc == imNoActive ? imOk : rc;
}

// An entry that already exists counts as success, since the right entry may be there beside the
// wrong one.
ImRc insertEntry(TmTxnDesc* txn, const ExpiringObject& entry)
{
    const TbRc rc = expiringObjects.insert(txn, entry);
    return rc == tbExists ? imOk : imTableRc(HERE, rc);
}

// A bound of one column, the node, so the scan is not limited by filespace or kind of copy.
std::array<TbColValue, 1> bound(const std::uint32_t& node) { return {TbColValue(node)}; }

// ---- CLEANUP EXPTABLE ----------------------------------------------------------------------------------------------

constexpr const char* cleanupName = "CLEANUP EXPTABLE";

// Walks the entries of a range of nodes without locks and hands the suspicious ones to repair,
// which works in a transaction of its own. Nothing resets the counters, so an instance serves for
// one run.
class TableCleanup
{
public:
    ImRc run(std::uint32_t firstNode, std::uint32_t lastNode);
    void tell() const;

private:
    [[nodiscard]] ImRc repair(const ExpiringObject& entry);
    [[nodiscard]] ImRc isInUse(TmTxnDesc* txn, const ExpiringObject& entry, bool& is);
    [[nodiscard]] ImRc removeRest(TmTxnDesc* txn, const ExpiringObject& entry, const KnownObject& object);
    void count(Fault fault, const ExpiringObject& entry, ImCopy copy, bool isWhole);

    std::uint64_t checked = 0;
    // A finding raises one of these six: the first three tell which row is missing, the others why
    // the entry is wrong.
    unsigned noId = 0, noArchive = 0, noBackup = 0, wrongKind = 0, wrongActive = 0, others = 0;
    // The first three count what was deleted; `left` counts the entries whose check or repair
    // failed.
    unsigned entries = 0, ids = 0, bitfiles = 0, left = 0;

    FsKey searched{};                    // the filespace that `withoutId` is about
    std::set<std::uint64_t> withoutId{}; // objects whose row in storedObjects is missing
};

// Collects the ids of rows in one filespace that have no counterpart in storedObjects. This takes
// a lookup for each row, so isInUse keeps the result.
template <typename Row>
ImRc findWithoutId(TmTxnDesc* txn, const Table<Row>& table, const FsKey& in, std::set<std::uint64_t>& found)
{
    TbRc rc;
    StoredObject object;
    for (const Row& row : table.scan(txn, rc, in.node, in.fs)) {
        const ImRc failed = imGetObject(txn, row.id, object);
        if (failed == imNotFound) found.insert(row.id);
        if (failed && failed != imNotFound) return failed;
    }
    return imTableRc(HERE, rc);
}

// Whether an object that storedObjects lacks still has its row in backupObjects or archiveObjects.
ImRc TableCleanup::isInUse(TmTxnDesc* txn, const ExpiringObject& entry, bool& is)
{
    const FsKey in{entry.node, entry.fs};
    // Successive questions about the same filespace share one search. The set shows the state at
    // the time of that search.
    if (searched != in) {
        withoutId.clear();
        if (const ImRc rc = findWithoutId(txn, backupObjects, in, withoutId)) return rc;
        if (const ImRc rc = findWithoutId(txn, archiveObjects, in, withoutId)) return rc;
        searched = in;
    }
    is = withoutId.contains(entry.id);
    return imOk;
}

// Clears up after an object without a backup or archive row: its row in storedObjects, if there is
// one, and its bitfile. The caller commits.
ImRc TableCleanup::removeRest(TmTxnDesc* txn, const ExpiringObject& entry, const KnownObject& object)
{
    if (object.stored) {
        if (const TbRc rc = storedObjects.remove(txn, *object.stored)) return imTableRc(HERE, rc);
        ids++;
    }
    const ImRc rc = imDestroyBitfile(txn, entry.id, true);
    bitfiles += !rc;
    return unlessNotFound(rc);
}

void TableCleanup::count(Fault fault, const ExpiringObject& entry, ImCopy copy, bool isWhole)
{
    const bool isBackup = copy == ImCopy::backup;
    // A missing backup or archive row outranks the fault: Fault::noId for a backup without its row
    // raises noBackup, not noId. Faults of place, date and row go to `others`.
    unsigned& number = !isWhole && isBackup     ? noBackup
                       : !isWhole               ? noArchive
                       : fault == Fault::noId   ? noId
                       : fault == Fault::kind   ? wrongKind
                       : fault == Fault::active ? wrongActive
                                                : others;
    number++;
    // Compares the counters' addresses, not their values, so the text follows the counter chosen
    // above even if several counts are equal.
    outPrintf(nullptr, "%s:  !!!! %s: objId=%s, nodeName=%s, fsId=%u !!!!~", cleanupName,
              &number == &noBackup      ? "missing bkRow"
              : &number == &noArchive   ? "missing arRow"
              : &number == &noId        ? "missing oiRow"
              : &number == &wrongKind   ? "wrong copyType"
              : &number == &wrongActive ? "wrong HasActive"
                                        : "wrong exRow",
              smFormatId(entry.id).c_str(), admNodeNameForId(entry.node).c_str(), entry.fs);
}

// Repeats the check that run made without a lock, since the entry or its object may have changed
// meanwhile. The removal of the wrong entry, the new entry and the removal of the object's rest
// share one commit.
ImRc TableCleanup::repair(const ExpiringObject& entry)
{
    TmTxn txn(HERE);
    if (const ImRc rc = lockForExpiration(txn, entry)) return rc;
    ExpiringObject now = entry;
    const TbRc missing = expiringObjects.fetch(txn, now);
    if (missing) return imTableRc(HERE, missing, imOk);
    KnownObject object;
    Fault fault;
    if (const ImRc rc = readObject(txn, entry.id, object)) return rc;
    if (const ImRc rc = findFault(txn, now, object, fault)) return rc;
    if (fault == Fault::none) return imOk;
    // For Fault::noId, readObject stops before it looks for a backup or archive row, so hasRow is
    // false in any case and isInUse must decide. Otherwise the bitfile of an object that merely
    // lacks its row in storedObjects would be destroyed.
    bool isWhole = object.hasRow();
    if (fault == Fault::noId)
        if (const ImRc rc = isInUse(txn, entry, isWhole)) return rc;
    count(fault, entry, object.stored ? object.stored->copy : entry.copy, isWhole);
    if (fault == Fault::noId && isWhole) return imOk; // the entry stays until an audit has restored the missing row

    ImRc rc = imTableRc(HERE, expiringObjects.remove(txn, entry), imOk);
    // If the object needs no entry, the wrong one is just removed. An archive without a recorded
    // date gets a new entry with the old entry's date.
    const auto right = entryOf(object, entry.since);
    if (!rc && right) rc = insertEntry(txn, *right);
    if (!rc && !isWhole) rc = removeRest(txn, entry, object);
    if (!rc) rc = imCommit(HERE, txn);
    entries += !rc;
    return rc;
}

ImRc TableCleanup::run(std::uint32_t firstNode, std::uint32_t lastNode)
{
    TmTxn txn(HERE);
    TbRc rc;
    KnownObject object;
    Fault fault = Fault::none;
    const auto low = bound(firstNode), high = bound(lastNode);
    for (const ExpiringObject& entry : expiringObjects.scanBetween(txn, rc, {low, high})) {
        if (pkIsHalting()) return imCancelled;
        checked++;
        ImRc failed = readObject(txn, entry.id, object);
        if (!failed) failed = findFault(txn, entry, object, fault);
        if (!failed && fault != Fault::none) failed = repair(entry);
        if (failed) left++;
        // After other failures the scan goes on with the next entry. A lack of memory, log space
        // or database space would be likely to hit the next repairs as well.
        if (failed == imNoMemory || failed == imNoLogSpace || failed == imNoDbSpace) return failed;
    }
    return imTableRc(HERE, rc);
}

void TableCleanup::tell() const
{
    outPrintf(nullptr,
              "%s completed after checking %llu entries~%s found:~     %u missing oiRow,~     %u missing arRow,~"
              "     %u missing bkRow,~     %u bad copyType~     %u bad HasActive~     %u other wrong exRow~",
              cleanupName, static_cast<unsigned long long>(checked), cleanupName, noId, noArchive, noBackup, wrongKind,
              wrongActive, others);
    outPrintf(nullptr, "%s deleted:~     %u exRow,~     %u oiRow,~     %u bitfiles~     %u could not be repaired~",
              cleanupName, entries, ids, bitfiles, left);
}
} // namespace

static int imVerifyExpTabThread(std::uint32_t firstNode, std::uint32_t lastNode)
{
    // Gives back the claim that imVerifyExpirationTable made, on whichever path the thread ends.
    const AtEnd release(imReleaseExpiration);
    outPrintf(nullptr, "%s:  BEGINNODEID=%u ENDNODEID=%u~", cleanupName, firstNode, lastNode);
    TableCleanup cleanup;
    const ImRc rc = cleanup.run(firstNode, lastNode);
    if (rc) outPrintf(nullptr, "%s ended early: error %d~", cleanupName, rc);
    // The counts are told after an early end too, since the repairs made until then are already
    // committed.
    cleanup.tell();
    return rc;
}

ImExpirationRc imVerifyExpirationTable(std::uint32_t firstNode, std::uint32_t lastNode)
{
    if (!imClaimExpiration()) return ImExpirationRc::runsAlready;
    // The lambda copies the node numbers, because the thread may outlive this call. From here on
    // the thread holds the claim.
    if (pkCreateThread("ImVerifyExpTabThread", [=] { return imVerifyExpTabThread(firstNode, lastNode); }) == 0)
        return ImExpirationRc::ok;
    // There is no thread that could give back the claim.
    imReleaseExpiration();
    return ImExpirationRc::noThread;
}

// ---- REPAIR EXPIRATION ---------------------------------------------------------------------------------------------

namespace
{
struct RepairStatus : ProcStatus {
    RepairStatus() { countsItems = true; }
    std::string text() override
    {
        return "Saw " + std::to_string(items) + " records. Faults: " + std::to_string(faults) + ".";
    }
    // Atomic, so that text() can read it on another thread while the repair counts.
    std::atomic<int> faults{0};
};

// Holds references to its arguments, which must outlive it. `check` serves both entries and
// objects; the row's type selects the overloads of isRight and correct.
class ExpirationRepair
{
public:
    ExpirationRepair(const ImExpirationRepair& wanted, AuditControl& control, RepairStatus& status)
        : wanted(wanted), control(control), status(status)
    {
    }
    ImRc run();

private:
    template <typename Row> ImRc checkAll(const Table<Row>& table);
    template <typename Row> ImRc checkAll(const Table<Row>& table, TbColumns node);
    template <typename Row> ImRc check(TmTxnDesc* txn, const Table<Row>& table, const Row& seen);

    // For an entry: whether it matches its object. For an object: whether it has the entry that it needs.
    ImRc isRight(TmTxnDesc* txn, const ExpiringObject& entry, bool& is);
    template <typename Row> ImRc isRight(TmTxnDesc* txn, const Row& row, bool& is);
    ImRc correct(TmTxnDesc* txn, const ExpiringObject& entry);
    ImRc correct(TmTxnDesc* txn, const BackupObject& row);
    ImRc correct(TmTxnDesc* txn, const ArchiveObject& row);

    bool tell(Fault fault, const ExpiringObject& entry);
    bool lacksDate() const; // the archive must get the date of its entry
    std::optional<ExpiringObject> neededBy(const BackupObject& row) const { return entryOf(row); }
    std::optional<ExpiringObject> neededBy(const ArchiveObject& row) const;
    ImRc noteVerified() const;

    const ImExpirationRepair& wanted;
    AuditControl& control;
    RepairStatus& status;
    // isRight sets `object` and `fault` for an entry and correct uses them, so correct must
    // directly follow isRight for the same entry.
    KnownObject object{};
    Fault fault = Fault::none;
};

// ---- Entries -------------------------------------------------------------------------------------------------------

bool ExpirationRepair::lacksDate() const
{
    const bool isRestored = wanted.events == ImEventDates::restored && object.archive;
    // Object sets are left out, because their entries start at the insertion date.
    return isRestored && !imIsObjectSet(object.archive->type) && object.archive->retention.isNull();
}

ImRc ExpirationRepair::isRight(TmTxnDesc* txn, const ExpiringObject& entry, bool& is)
{
    is = (entry.copy == ImCopy::backup) == wanted.isOfArchives; // entries that are not wanted count as right
    // `object` and `fault` are not set here, which is enough because correct is not called for a
    // right entry.
    if (is) return imOk;
    ImRc rc = readObject(txn, entry.id, object);
    if (!rc) rc = findFault(txn, entry, object, fault);
    is = !rc && fault == Fault::none && !lacksDate();
    return rc;
}

// The result says whether the fault is to be corrected. The messages take the object's id in two
// halves.
bool ExpirationRepair::tell(Fault fault, const ExpiringObject& entry)
{
    const auto high = highOf(entry.id), low = lowOf(entry.id);
    switch (fault) {
    case Fault::noId:
        return control.found(IM_AUDIT_OBJECT_EXPIRE, IM_AUDIT_OBJECT_EXPIRE_FIX, high, low);
    case Fault::kind:
        return control.found(IM_AUDIT_COPYTYPE, IM_AUDIT_COPYTYPE_FIX, high, low);
    case Fault::place:
        return control.found(IM_AUDIT_EXP_MATCH, IM_AUDIT_EXP_MATCH_FIX, entry.node, entry.fs, high, low);
    case Fault::date:
        return control.found(IM_AUDIT_EXP_DATE, IM_AUDIT_EXP_DATE_FIX, high, low);
    case Fault::active:
        return control.found(IM_AUDIT_HASACTIVE, IM_AUDIT_HASACTIVE_FIX, high, low);
    // Fault::row is reported as a missing archive or backup, depending on the kind that is being
    // repaired.
    default:
        return wanted.isOfArchives ? control.found(IM_AUDIT_ARCHIVE_MISSING, IM_AUDIT_ARCHIVE_MISSING_FIX, high, low)
                                   : control.found(IM_AUDIT_BACKUP_MISSING, IM_AUDIT_BACKUP_MISSING_FIX, high, low);
    }
}

static ImRc noteRetention(TmTxnDesc* txn, ArchiveObject archive, const Date& since)
{
    // `archive` is a copy, so the caller's row keeps its old date. The update names the one column
    // to write.
    archive.retention = since;
    return imTableRc(HERE, archiveObjects.update(txn, archive, &ArchiveObject::retention));
}

ImRc ExpirationRepair::correct(TmTxnDesc* txn, const ExpiringObject& entry)
{
    if (fault != Fault::none) {
        if (!tell(fault, entry)) return imOk;
        const ImRc rc = imTableRc(HERE, expiringObjects.remove(txn, entry), imOk);
        // Only an entry with a wrong HasActive is replaced at once. Other faulty entries are just
        // removed, and the second pass of run adds an entry for an object that needs one.
        return rc || fault != Fault::active ? rc : insertEntry(txn, imExpiringEntry(*object.backup));
    }
    // Fault::none means that lacksDate alone made the entry count as wrong: the entry stays and
    // the archive gets its date.
    return noteRetention(txn, *object.archive, entry.since);
}

// ---- Objects -------------------------------------------------------------------------------------------------------

std::optional<ExpiringObject> ExpirationRepair::neededBy(const ArchiveObject& row) const
{
    // If events are unused, an archive inserted on 1 March without a recorded date needs an entry
    // of 1 March. Otherwise its date is unknown, no entry is demanded, and the archive counts as
    // right.
    return entryOf(row, wanted.events == ImEventDates::unused ? std::optional(row.inserted) : std::nullopt);
}

template <typename Row> ImRc ExpirationRepair::isRight(TmTxnDesc* txn, const Row& row, bool& is)
{
    auto entry = neededBy(row);
    const TbRc rc = entry ? expiringObjects.fetch(txn, *entry) : tbOk;
    is = rc == tbOk;
    // A missing entry is told by `is` and is not an error.
    return imTableRc(HERE, rc, imOk);
}

ImRc ExpirationRepair::correct(TmTxnDesc* txn, const BackupObject& row)
{
    const bool isCorrected =
        control.found(IM_AUDIT_EXPIRING_BACKUP, IM_AUDIT_EXPIRING_BACKUP_FIX, highOf(row.id), lowOf(row.id));
    // neededBy has a value here, since isRight finds an object wrong only if it needs an entry.
    return isCorrected ? insertEntry(txn, *neededBy(row)) : imOk;
}

// Adds an archive's missing entry, and records its date in the archive, since a deletion finds the entry by the date.
ImRc ExpirationRepair::correct(TmTxnDesc* txn, const ArchiveObject& row)
{
    const bool isCorrected =
        control.found(IM_AUDIT_EXPIRING_ARCHIVE, IM_AUDIT_EXPIRING_ARCHIVE_FIX, highOf(row.id), lowOf(row.id));
    if (!isCorrected) return imOk;
    const ExpiringObject entry = *neededBy(row);
    const ImRc rc = insertEntry(txn, entry);
    return rc || imIsObjectSet(row.type) ? rc : noteRetention(txn, row, entry.since);
}

// ---- All rows ------------------------------------------------------------------------------------------------------

template <typename Row> ImRc ExpirationRepair::check(TmTxnDesc* txn, const Table<Row>& table, const Row& seen)
{
    bool isGood = false;
    ImRc rc = isRight(txn, seen, isGood);
    if (rc || isGood) return rc;
    // A second transaction, so that a correction can be committed while the scan goes on in the
    // first.
    TmTxn change(HERE);
    rc = lockForExpiration(change, {seen.node, seen.fs, wanted.isOfArchives ? ImCopy::archive : ImCopy::backup});
    // A filespace that is gone needs no repair.
    if (rc) return rc == imNoFs ? imOk : rc;
    Row row = seen;
    if (const TbRc missing = table.fetch(change, row)) return imTableRc(HERE, missing, imOk);
    // For an entry, this also renews `object` and `fault` from data read under the lock, which
    // correct then uses.
    rc = isRight(change, row, isGood);
    if (rc || isGood) return rc;
    rc = correct(change, row);
    // Counts the fault even if it is only reported or its correction failed.
    status.faults++;
    return rc || !control.fix ? rc : imCommit(HERE, change);
}

// An empty `node` sets no bounds, so the whole table is scanned. The first failure ends the scan.
template <typename Row> ImRc ExpirationRepair::checkAll(const Table<Row>& table, TbColumns node)
{
    TmTxn txn(HERE);
    TbRc rc;
    for (const Row& row : table.scanBetween(txn, rc, {node, node})) {
        if (status.isCancelled()) return imCancelled;
        if (const ImRc failed = check(txn, table, row)) return failed;
        status.items++;
    }
    return imTableRc(HERE, rc);
}

template <typename Row> ImRc ExpirationRepair::checkAll(const Table<Row>& table)
{
    if (wanted.nodes.empty()) return checkAll(table, {});
    ImRc first = imOk;
    for (const std::uint32_t node : wanted.nodes) {
        const std::array bound{TbColValue(node)};
        const ImRc rc = checkAll(table, bound);
        // With nodes 3 and 5, an error at node 3 does not keep node 5 from being checked, but it
        // remains the result.
        if (!first) first = rc;
        if (rc == imCancelled || rc == imNoLogSpace) break;
    }
    return first;
}

ImRc ExpirationRepair::noteVerified() const
{
    {
        TmTxn txn(HERE);
        const TbRc rc = retentionVerified.insert(txn, {});
        // tbExists means that the fact is already recorded, which is as good as a new row.
        if (rc && rc != tbExists) return imTableRc(HERE, rc);
        if (const ImRc failed = imCommit(HERE, txn)) return failed;
    }
    // Comes after the commit, so the flag in memory is not set if the database could not record
    // the fact.
    const Locked lock(IMV->mutex);
    IMV->retentionIsVerified = true;
    return imOk;
}

// The entries must come first: their pass removes faulty ones, and the pass over the objects then
// finds those entries missing and adds the right ones.
ImRc ExpirationRepair::run()
{
    const ImRc first = checkAll(expiringObjects);
    // After other failures the second pass still runs, and the first error is returned at the end.
    if (first == imCancelled || first == imNoLogSpace) return first;
    const bool isVerified = !first && wanted.nodes.empty() && wanted.events == ImEventDates::restored;
    const ImRc second = wanted.isOfArchives ? checkAll(archiveObjects) : checkAll(backupObjects);
    if (first || second) return first ? first : second;
    return isVerified ? noteVerified() : imOk;
}
} // namespace

ProcRc imRepairExpiration(const ImExpirationRepair& wanted, ProcessNumber& process)
{
    // Static, because the work refers to the name after this function has returned. `isOfArchives`
    // is the index: false gives BACKUP, true gives ARCHIVE.
    static const std::string names[] = {"REPAIR EXPIRATION TYPE=BACKUP", "REPAIR EXPIRATION TYPE=ARCHIVE"};
    const std::string& name = names[wanted.isOfArchives];
    const ProcWork work = [wanted, &name](ProcStatus& status) {
        AuditControl control{.name = name.c_str(), .fix = wanted.fix};
        outMsgf(IM_AUDIT_BEGIN, control.name);
        // The cast relies on the RepairStatus that is passed to procBeginProcess below; the two
        // types must stay the same.
        return ExpirationRepair(wanted, control, static_cast<RepairStatus&>(status)).run() == imOk;
    };
    return procBeginProcess(name, std::make_shared<RepairStatus>(), work, &process);
}
