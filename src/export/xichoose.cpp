/*
 * Chooses the files that an export sends and hands them out by their places on volumes. For each
 * filespace, a Choice scans the tables of backups, archives and space-managed files under a lock
 * and puts the wanted ones in an XiChosenFiles list, with a file's place as part of the key. The
 * list is then read in pieces, and each piece is sorted again so that a tape is read group by
 * group. open() comes first, then the choice, which ends with endOfChoice(), then next(). A
 * lasting list keeps its rows and marks in the database, so that a restart goes on with what is
 * left.
 */
#include "export/xichoose.h"

#include <algorithm>
#include <array>
#include <deque>
#include <map>
#include <tuple>

#include "bitfile/bforders.h"
#include "db/steps.h"
#include "export/xiobjects.h"
#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"
#include "messages/inventory.h"
#include "messages/output.h"
#include "output/outmsg.h"
#include "policy/pmtables.h"

// ---- The list ------------------------------------------------------------------------------------------------------

static constexpr std::uint32_t mostInTxn = 4000;

// Tells a table error with the caller's place and reduces it to xiInternal, so the caller sees no
// difference between a lack of space and other errors. Results that the caller does not count as
// errors, such as tbExists or tbNotFound, have to be sorted out before the call.
static XiRc tellTable(SourceLine place, TbRc rc)
{
    if (rc == tbOk) return xiOk;
    if (rc == tbNoDbSpace)
        outMsgf(DIAG_NO_DB_SPACE, place);
    else if (rc == tbNoLogSpace)
        outMsgf(DIAG_NO_LOG_SPACE, place);
    else
        tbTell(place, rc);
    return xiInternal;
}

XiChosenFiles::XiChosenFiles(std::string identifier, bool lasts) : identifier(std::move(identifier)), lasts(lasts) {}
XiChosenFiles::~XiChosenFiles() = default;

XiRc XiChosenFiles::open(bool isChosen)
{
    // The other key fields stay empty, so the first piece begins at the start of this identifier's
    // rows.
    last.identifier = identifier;
    if (!lasts) return tellTable(HERE, exportObjects.createTemporary(temporary));
    std::uint64_t deleted = 0;
    // A new choice first deletes the rows that an earlier export left under this identifier. After
    // a restart they stay, but `count` begins at 0 again, so size() counts what this object has
    // added.
    return isChosen ? xiOk : tellTable(HERE, xiDelExportObjects(identifier, deleted));
}

XiRc XiChosenFiles::endOfChoice()
{
    // Without an open transaction there is nothing to commit, as with a temporary list or a choice
    // that found no files. The last rows of a lasting list are committed here, so this has to come
    // before the first next().
    const TmRc rc = txn ? txn->end() : tmOk;
    txn.reset();
    return rc ? xiTxnFailed : xiOk;
}

XiRc XiChosenFiles::add(const ExportObject& file)
{
    ExportObject row = file;
    row.identifier = identifier;
    // A long choice is committed in parts: after 4000 new rows, the next file ends the transaction
    // and begins another with inTxn at 0.
    if (lasts && inTxn == mostInTxn)
        if (const XiRc rc = endOfChoice()) return rc;
    if (lasts && !txn) {
        inTxn = 0;
        txn = std::make_unique<TmTxn>(HERE);
    }
    const TbRc rc = lasts ? exportObjects.insert(*txn, row) : exportObjects.insert(*temporary, row);
    // A file that is there already counts neither for size() nor for the transaction.
    if (rc == tbExists) return xiOk;
    inTxn++;
    count++;
    return tellTable(HERE, rc);
}

// Orders a piece of an export's files so that each tape is mounted once. A transaction takes files of one filespace and
// kind, so these come together, and the piece costs a pass over the tape for each such group. The group with the tape's
// last file comes last: that file can go on on the next tape.
static XiRc orderByPlace(std::vector<ExportObject>& files)
{
    const TmTxn reads(HERE);
    BfOrders orders;
    // The key has the volume, the last position of the file's group there, node, filespace, kind
    // and the file's position. The last two numbers come from orders.find() and order the files
    // that have data but no volume.
    std::vector<std::pair<std::array<std::uint64_t, 8>, ExportObject>> placed;
    std::map<std::array<std::uint64_t, 4>, std::uint64_t> ends; // the last position by volume, node, filespace and kind
    for (const ExportObject& file : files) {
        BfOrder order;
        std::uint32_t node = 0, fs = 0;
        if (file.volume) (void)imResolveObjectFs(reads, file.id, node, fs); // it may be deleted
        const BfRc rc = file.volume || !file.size ? bfOk : orders.find(reads, file.id, order);
        if (rc && rc != bfNotFound) return xiInternal;
        placed.push_back(
            {{file.volume, 0, node, fs, file.copyType, file.position, order.position, order.offset}, file});
        ends[{file.volume, node, fs, file.copyType}] = file.position; // `files` come by volume and position
    }
    // Example: on volume 7, group A has positions 10 and 30, and group B has 20. Their ends are 30
    // and 20, so B is read first, then A with the tape's last file.
    for (auto& [place, file] : placed) place[1] = ends[{place[0], place[2], place[3], place[4]}];
    // The keys alone are compared. Files with equal keys keep the order in which the table gave
    // them.
    std::stable_sort(placed.begin(), placed.end(), [](const auto& a, const auto& b) { return a.first < b.first; });
    for (std::size_t i = 0; i < files.size(); i++) files[i] = std::move(placed[i].second);
    return xiOk;
}

XiRc XiChosenFiles::readPiece()
{
    static constexpr std::size_t pieceSize = 8192;
    const std::array low{tbfield::get(last.identifier), tbfield::get(last.volume), tbfield::get(last.position),
                         tbfield::get(last.id)};
    // The upper bound names the identifier alone and leaves volume, position and id open, so the
    // scan can run to the end of this list and not into another one.
    const std::array high{tbfield::get(identifier)};
    const TbBounds bounds{low, high, true};
    std::vector<ExportObject> found;
    TbRc rc = tbOk;
    // The scan puts its result in `rc`, so the end counts as reached only if the rows ran out
    // without an error. A list of exactly 8192 files fills its piece and leaves isAtEnd false; the
    // next call finds no rows and sets it.
    const auto take = [&](TableScan<ExportObject>&& rows) {
        for (const ExportObject& row : rows) {
            found.push_back(row);
            if (found.size() == pieceSize) return;
        }
        isAtEnd = rc == tbOk;
    };
    if (lasts) {
        // The transaction lasts for one piece, so it is not open while the caller works on the
        // files.
        const TmTxn reads(HERE);
        take(exportObjects.scanBetween(reads, rc, bounds));
    } else
        take(exportObjects.scanBetween(*temporary, rc, bounds));
    piece = std::move(found);
    given = 0;
    // Taken before orderByPlace() changes the order: the next piece has to begin behind the
    // greatest key read, not behind the file that is handed out last. Otherwise files would be
    // skipped or read twice.
    if (!piece.empty()) last = piece.back();
    return rc ? tellTable(HERE, rc) : orderByPlace(piece);
}

bool XiChosenFiles::next(ExportObject& file, XiRc& failure)
{
    failure = xiOk;
    // A piece can consist entirely of files that an earlier run has marked, so this reads on until
    // it finds an unmarked file, the end or an error.
    for (;;) {
        while (given < piece.size()) {
            file = piece[given++];
            if (!file.isExported) return true;
        }
        if (isAtEnd || (failure = readPiece())) return false;
    }
}

XiRc XiChosenFiles::noteExported(const std::vector<ExportObject>& files)
{
    // A temporary list is not there for a restart, so it needs no marks.
    if (!lasts) return xiOk;
    TmTxn marks(HERE);
    for (ExportObject file : files) {
        if (file.isGrouped) continue;
        file.isExported = true;
        const TbRc rc = exportObjects.update(marks, file, &ExportObject::isExported);
        // A row that is gone needs no mark either.
        if (rc && rc != tbNotFound) return tellTable(HERE, rc);
    }
    return marks.end() == tmOk ? xiOk : xiTxnFailed;
}

XiRc XiChosenFiles::exportAgain(std::set<std::pair<std::uint32_t, std::uint32_t>>& from)
{
    TbRc rc;
    std::set<std::pair<std::uint32_t, std::uint32_t>> found;
    // The scan has a transaction of its own, so that `steps` can commit changes in between without
    // ending it.
    const TmTxn reads(HERE);
    TmSteps steps(HERE, mostInTxn);
    for (ExportObject file : exportObjects.scan(reads, rc, identifier)) {
        std::uint32_t node = 0, fs = 0;
        // A file whose filespace can no longer be found keeps its mark and is not sent again.
        if (!file.isExported || imResolveObjectFs(reads, file.id, node, fs) != imOk || !from.contains({node, fs}))
            continue;
        file.isExported = false;
        found.emplace(node, fs);
        const TbRc failed = exportObjects.update(steps.txn(), file, &ExportObject::isExported);
        if (failed) return tellTable(HERE, failed);
        if (steps.changed() && steps.end() != tmOk) return xiTxnFailed;
    }
    if (rc) return tellTable(HERE, rc);
    // The loop tests against the old set, so the new one takes its place after the scan. The last
    // changes are committed after this, so `from` is to be used only with xiOk.
    from = std::move(found);
    return steps.end() == tmOk ? xiOk : xiTxnFailed;
}

// ---- The choice ----------------------------------------------------------------------------------------------------

namespace
{
// from() sets the node, the filespace and the start time and clears `grouped`; the other methods
// rely on these. `kinds` goes on across filespaces, so that its numbers stay distinct in the whole
// list.
class Choice
{
public:
    Choice(const XiExport& run, XiChosenFiles& files, const XiReplaced* replaced)
        : parms(run.parms), files(files), replaced(replaced)
    {
    }
    XiRc from(std::uint32_t node, std::uint32_t fs, const std::string& nodeName);

private:
    XiRc chooseBackups(TmTxnDesc* txn);
    XiRc chooseArchives(TmTxnDesc* txn);
    XiRc chooseSpaceManaged(TmTxnDesc* txn);
    template <typename Row, typename Take> XiRc forEach(TableScan<Row>&& rows, Take take);
    XiRc takeBackup(TmTxnDesc* txn, const BackupObject& row);
    XiRc isInRange(TmTxnDesc* txn, const BackupObject& row, bool& is) const;
    XiRc takeGroups(TmTxnDesc* txn, std::deque<std::uint64_t> pending);
    template <typename Row> XiRc add(TmTxnDesc* txn, const Row& row, ImCopy copy, bool isGrouped = false);
    template <typename Row> bool isWanted(const Row& row) const
    {
        return !replaced || (row.inserted >= replaced->since && !replaced->sent.contains(row.id));
    }
    // Whether the next export has what happened then: a second that is not over could still get versions. This one has
    // an older version, unless the file keeps none (VEREXISTS=1).
    bool isLater(const BackupObject& row, Date at) const
    {
        return at > parms.to || (!onlyActive && at >= begun && at <= latestDate() && imLimitNow({}, row, true) != 0);
    }

    const XiParms& parms;
    XiChosenFiles& files;
    const XiReplaced* const replaced;
    // Relies on the order of XiFileData, where the values from activeBackup on stand for active
    // files. It also has to stay below `parms` and `replaced`, as members are initialized in the
    // order of their declaration.
    const bool onlyActive = replaced || parms.fileData >= XiFileData::activeBackup;
    std::uint32_t node = 0, fs = 0;
    Date begun{}; // the choice from this filespace
    // The scans leave their error here, and forEach() looks at it after the last row.
    TbRc tableRc = tbOk;
    BfOrders orders;
    std::unordered_set<std::uint64_t> grouped; // ids in this filespace that takeGroups() has dealt with
    // Numbers that files on disk get as positions, so that files of one filespace, kind and class are read together.
    std::map<std::tuple<std::uint32_t, std::uint32_t, ImCopy, std::uint32_t>, std::uint32_t> kinds;
};
} // namespace

// A row can go away between the scan and a lookup. That counts as success, so the file is left out
// and the choice goes on.
static XiRc answerOf(ImRc rc)
{
    switch (rc) {
    case imOk:
    case imNotFound:
    case imNoFs: // deleted meanwhile
        return xiOk;
    case imNoMemory:
        return xiNoMemory;
    case imLockConflict:
        return xiTxnFailed;
    default:
        return xiInternal;
    }
}

template <typename Row> XiRc Choice::add(TmTxnDesc* txn, const Row& row, ImCopy copy, bool isGrouped)
{
    StoredObject stored;
    if (const ImRc rc = imGetObject(txn, row.id, stored)) return answerOf(rc);
    if (xiGoesWithoutData(parms, row)) stored.size = 0; // so it comes before files on sequential volumes
    BfOrder order;
    const BfRc rc = stored.size ? orders.find(txn, row.id, order) : bfOk;
    if (rc && rc != bfNotFound) return xiInternal;
    // The list keeps the upper 32 bits of the position: 0x500000010 becomes 5. Files that agree in
    // these bits are read from the list in the order of their ids.
    ExportObject file{.volume = order.volume,
                      .position = static_cast<std::uint32_t>(order.position >> 32),
                      .id = row.id,
                      .copyType = static_cast<std::uint16_t>(copy),
                      .size = stored.size,
                      .isGrouped = isGrouped};
    if constexpr (std::is_same_v<Row, BackupObject>)
        file.wasActive = row.state == ImState::active || (row.deactivated && isLater(row, *row.deactivated));
    // The first combination gets 1 and the next new one 2. A combination seen before keeps its
    // number, as try_emplace() leaves an existing entry alone.
    if (!file.volume)
        file.position =
            kinds.try_emplace({node, fs, copy, row.managementClass}, static_cast<std::uint32_t>(kinds.size()) + 1)
                .first->second;
    return files.add(file);
}

template <typename Row, typename Take> XiRc Choice::forEach(TableScan<Row>&& rows, Take take)
{
    for (const Row& row : rows) {
        if (const XiRc rc = parms.whyStop()) return rc;
        if (const XiRc rc = take(row)) return rc;
    }
    if (tableRc) tbTell(HERE, tableRc);
    return tableRc ? xiInternal : xiOk;
}

// ---- Backups -------------------------------------------------------------------------------------------------------

static bool isMarked(const BackupObject& row) // has expired, or was imported without its group's leader
{
    return imGetGroupMap(row) == imWasGrouped || (row.deactivated && row.deactivated->isNone());
}

bool xiGoesWithoutData(const XiParms& parms, const BackupObject& backup)
{
    // Directories and files in groups keep their data at any age: isInRange() takes directories
    // without regard to FROMDATE, and other files may need those in groups to be restored.
    return backup.inserted < parms.from && backup.type != ImObject::directory && !imGetGroupMap(backup);
}

// Whether the export's date range includes a backup. It includes directories, and older files deleted since FROMDATE.
XiRc Choice::isInRange(TmTxnDesc* txn, const BackupObject& row, bool& is) const
{
    const bool isDirectory = row.type == ImObject::directory;
    is = isWanted(row) && (isDirectory || !isLater(row, row.inserted));
    // FROMDATE itself is in the range. An older file goes on to the test for a deletion since
    // then.
    if (!is || isDirectory || row.inserted >= parms.from) return xiOk;
    is = row.deactivated && *row.deactivated >= parms.from;
    if (!is || imGetGroupMap(row)) return xiOk;
    // A deactivated file may have been replaced, not deleted. With FROMDATE 10 May, a file stored
    // on 1 May and deactivated on 12 May is taken if it has no active version now; if it has one,
    // it is left out.
    BackupObject active = row;
    const ImRc rc = imGetActiveBackupRow(txn, active);
    is = rc == imNoActive;
    return is ? xiOk : answerOf(rc);
}

// Takes the files with these ids, and the other files and groups without which they cannot be restored.
XiRc Choice::takeGroups(TmTxnDesc* txn, std::deque<std::uint64_t> pending)
{
    for (; !pending.empty(); pending.pop_front()) {
        BackupObject one;
        if (replaced && replaced->bases.contains(pending.front())) continue;
        // Each id is dealt with once per filespace, so groups that share files or refer to each
        // other in a circle do not keep the loop going.
        if (!grouped.insert(pending.front()).second) continue;
        const ImRc missing = imGetBackupRow(txn, pending.front(), one);
        // An expired file is normally left out, but the base of a delta is taken even then,
        // because the delta cannot be restored without it.
        const bool isNeeded = imGetGroupMap(one) & imDeltaLeader; // the base of a delta
        if (missing == imNotFound || (!missing && !isNeeded && isMarked(one))) continue;
        if (missing) return answerOf(missing);
        if (const XiRc rc = add(txn, one, ImCopy::backup, true)) return rc;

        TbRc rc;
        // The search goes from a delta to its base and not back. If 12 is a delta of 10, taking 12
        // adds 10, while taking 10 does not add 12.
        for (const GroupMember& member : groupMembers.scan(txn, rc, node, fs, one.id))
            if (member.type != ImGroup::delta) pending.push_back(member.member);
        if (!rc)
            for (const GroupLeader& leader : groupLeaders.scan(txn, rc, node, fs, one.id, ImGroup::delta))
                pending.push_back(leader.leader);
        if (rc) {
            tbTell(HERE, rc);
            return xiInternal;
        }
    }
    return xiOk;
}

XiRc Choice::takeBackup(TmTxnDesc* txn, const BackupObject& row)
{
    bool isWanted = false;
    if (isMarked(row)) return xiOk;
    if (const XiRc rc = isInRange(txn, row, isWanted); rc || !isWanted) return rc;
    const std::uint32_t map = imGetGroupMap(row);
    if (!map) return add(txn, row, ImCopy::backup);
    std::vector<std::uint64_t> wanted;
    // The leaders of its peer groups go in with the file, and takeGroups() then finds the other
    // members through them.
    if (map & imPeerMember)
        if (const ImRc rc = imGetPeerLeaders(txn, {node, fs, row.id}, wanted)) return answerOf(rc);
    wanted.push_back(row.id);
    return takeGroups(txn, {wanted.begin(), wanted.end()});
}

XiRc Choice::chooseBackups(TmTxnDesc* txn)
{
    return forEach(onlyActive ? backupObjects.scan(txn, tableRc, node, fs, ImState::active)
                              : backupObjects.scan(txn, tableRc, node, fs),
                   [&](const BackupObject& row) { return takeBackup(txn, row); });
}

// ---- Other files ---------------------------------------------------------------------------------------------------

static bool isDeleted(const ArchiveObject& archive) // by its client
{
    return imIsArchiveDateNone(archive) || (!archive.retention.isNull() && archive.retention.date().isNone());
}

// Older archives go over, too, if they are on hold or have had their event since: their copies there take that over.
XiRc Choice::chooseArchives(TmTxnDesc* txn)
{
    // Older archives are of use only where they meet copies sent before, so other exports leave
    // them out even if they are on hold.
    const bool joinsCopies = parms.mergeFilespaces || parms.volumes.devClass;
    return forEach(archiveObjects.scan(txn, tableRc, node, fs), [&](const ArchiveObject& row) {
        const bool hasNews = row.hold.value_or(0) || row.retention.date() >= parms.from;
        if (isDeleted(row) || imIsObjectSet(row.type) || row.inserted > parms.to) return xiOk;
        return row.inserted >= parms.from || (joinsCopies && hasNews) ? add(txn, row, ImCopy::archive) : xiOk;
    });
}

XiRc Choice::chooseSpaceManaged(TmTxnDesc* txn)
{
    return forEach(spaceManagedObjects.scan(txn, tableRc, node, fs, ImState::active),
                   [&](const SpaceManagedObject& row) {
                       const bool isBetween = row.inserted >= parms.from && row.inserted <= parms.to;
                       if (row.inserted.isNone() || !isWanted(row) || !isBetween) return xiOk;
                       return add(txn, row, ImCopy::spaceManaged);
                   });
}

// ---- The whole choice ----------------------------------------------------------------------------------------------

XiRc Choice::from(std::uint32_t owner, std::uint32_t filespace, const std::string& nodeName)
{
    node = owner;
    fs = filespace;
    // Ids are noted for one filespace at a time. The start time is taken before the wait for older
    // transactions, so that isLater() also covers what happens during that wait.
    grouped.clear();
    begun = latestDate();
    const TmTxn txn(HERE);
    const bool isComplete =
        imAwaitOlderTxns(txn, node, fs) == imOk; // else a file with an older date could still be committed
    // The lock is held until this filespace is done and is released before the transaction ends,
    // as it was declared after it.
    const ImFsLocked locked(txn, node, fs);
    if (!isComplete || !locked) {
        outMsgf(IM_OP_LOCK_CONFLICT, parms.command, nodeName);
        return xiTxnFailed;
    }
    XiRc rc = xiTakes(parms.fileData, ImCopy::backup) ? chooseBackups(txn) : xiOk;
    if (!rc && !replaced && xiTakes(parms.fileData, ImCopy::archive)) rc = chooseArchives(txn);
    if (!rc && xiTakes(parms.fileData, ImCopy::spaceManaged)) rc = chooseSpaceManaged(txn);
    return rc;
}

XiRc xiChooseFiles(const XiExport& run, XiChosenFiles& files, const XiReplaced* replaced)
{
    // If the choice fails, batches that add() has committed stay in a lasting list. open() deletes
    // them when the files are chosen anew.
    Choice choice(run, files, replaced);
    for (const auto& [ids, names] : run.filespaces)
        if (const XiRc rc = choice.from(ids.first, ids.second, names.node)) return rc;
    return files.endOfChoice();
}
