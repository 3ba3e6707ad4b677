// Cleans up a node's archives. They are read backwards: a directory's newest archive is found first.
#include "inventory/imarchiveclean.h"

#include <map>

#include "inventory/im_private.h"
#include "inventory/imdelete.h"
#include "inventory/imdescription.h"
#include "inventory/imfs.h"
#include "inventory/imqualify.h"
#include "inventory/imretention.h"
#include "inventory/imsorting.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "process/process.h"

// ---- The work ------------------------------------------------------------------------------------------------------

namespace
{
// Walks a node's archives backwards in one transaction and changes them in another, which is
// committed in steps. Rows are sent to a branch for directories or for files, and the chosen
// action decides there whether to count, delete or update. Equal archives of a directory follow
// one another in the scan, so it is enough to remember the last directory and the newest archives
// seen for it. Before a change the node is locked and the row read again. The surrounding process
// first restores the order by names, and finally reports the counts, even when cancelled.
struct Counts {
    std::uint32_t filespaces = 0, directories = 0, unique = 0, deleted = 0, unreferenced = 0, files = 0;
};

// One object serves one run, as its counts and remembered rows are not reset. It keeps references
// to the work and the status, which must outlive it.
class Cleanup
{
public:
    Cleanup(const ImCleanupWork& work, ProcStatus& status) : work(work), status(status) {}
    ImRc run();

    Counts counts;

private:
    ImRc visit(TmTxnDesc* reads, const ArchiveObject& row);
    ImRc visitDirectory(TmTxnDesc* reads, ArchiveObject directory);
    ImRc visitFile(ArchiveObject file);
    ImRc examine(TmTxnDesc* reads, const ArchiveObject& directory);
    ImRc lock(ArchiveObject& row);
    bool isNewest(const ArchiveObject& directory);
    ImRc remove(const ArchiveObject& directory);
    ImRc resetDescription(const ArchiveObject& archive);
    template <typename Field>
    ImRc update(const ArchiveObject& before, const ArchiveObject& after, Field ArchiveObject::*field);

    const ImCleanupWork& work;
    ProcStatus& status;
    // The transaction for locks and changes. It is asked for with steps.txn() at each use, because
    // imStep can end the current one between two rows.
    TmSteps steps{HERE};
    ArchiveObject last;                                                  // the last directory
    std::map<std::pair<std::string, std::string>, std::uint64_t> newest; // archives of `last`, by owner and description
    std::uint32_t lastFs = 0;
};
} // namespace

// Leaves out owner and description, which form the key of `newest`, and the node, which is the
// same throughout the scan.
static bool isSameName(const ArchiveObject& a, const ArchiveObject& b)
{
    return a.fs == b.fs && a.type == b.type && a.high == b.high && a.low == b.low && a.copyGroup == b.copyGroup;
}

// Locks the archive's node and reads the row again. imNotFound: it was deleted.
ImRc Cleanup::lock(ArchiveObject& row)
{
    if (const ImRc rc = imLockNodeOrFs(steps.txn(), work.node, 0, true, LockMode::exclusive)) return rc;
    // The scan read its copy in another transaction and before this lock, so the row may have been
    // changed or deleted since.
    const TbRc rc = archiveObjects.fetch(steps.txn(), row);
    if (rc == tbNotFound || (!rc && imIsArchiveDateNone(row))) return imNotFound;
    return imTableRc(HERE, rc);
}

ImRc Cleanup::remove(const ArchiveObject& directory)
{
    // A directory that must still be retained stays. That is no failure, so the cleanup goes on,
    // and it is not counted as deleted.
    if (const ImRc failed = imCheckRetention(steps.txn(), directory.id)) return failed == imRetained ? imOk : failed;
    bool hasData = false;
    ImRc rc = imDeleteArchiveObject(steps.txn(), directory.id, false, hasData);
    if (!rc && hasData) rc = imDestroyBitfile(steps.txn(), directory.id, false);
    counts.deleted++;
    return rc;
}

// An empty description needs no write. This also makes a repeated cleanup cheap for archives that
// are already reset.
ImRc Cleanup::resetDescription(const ArchiveObject& archive)
{
    if (archive.description.empty()) return imOk;
    ArchiveObject after = archive;
    after.description.clear();
    IMV->archiveChangesIn(after.node, after.fs)++;
    return update(archive, after, &ArchiveObject::description);
}

// Updates an archive, and its entry under its description.
template <typename Field>
ImRc Cleanup::update(const ArchiveObject& before, const ArchiveObject& after, Field ArchiveObject::*field)
{
    if (const TbRc rc = archiveObjects.update(steps.txn(), after, field)) return imTableRc(HERE, rc);
    bool isSorted;
    // Asked again for the changed archive, not taken over from undoSorting. With sorted archives
    // the entry must move from the old description to the new one, for which both versions are
    // needed.
    const ImRc failed = imAreArchivesSorted(steps.txn(), after.node, isSorted);
    return failed || !isSorted ? failed : imMoveDescribed(steps.txn(), before, after, localDate());
}

// Whether this is the newest of a directory's equal archives.
bool Cleanup::isNewest(const ArchiveObject& directory)
{
    // After a reset the descriptions are equal, so archives that differ only in these already
    // count as duplicates, and the key gets an empty description.
    const bool anyDescription = work.action == ImCleanup::resetDescriptions;
    // Keeps the first archive seen for a key. With ids 9 and then 7 for the same owner and
    // description, 9 is entered and kept; 7 finds 9 and is reported as older.
    const auto [found, isFirst] =
        newest.try_emplace({directory.owner, anyDescription ? "" : directory.description}, directory.id);
    ArchiveObject row;
    counts.unique += isFirst;
    // If the remembered archive has gone or been hidden meanwhile, the present one takes its
    // place. Otherwise the last remaining copy would be deleted as a duplicate.
    if (!isFirst && imGetArchiveRow(steps.txn(), found->second, row) == imOk && !imIsArchiveDateNone(row)) return false;
    found->second = directory.id;
    return true;
}

// Called for the first row of a directory's name, so `unique` counts names here, whereas isNewest
// counts by owner and description.
ImRc Cleanup::examine(TmTxnDesc* reads, const ArchiveObject& directory)
{
    bool isReferenced;
    counts.unique++;
    const ImRc rc = ImArchivedTrees().hasFiles(reads, directory, false, isReferenced);
    counts.unreferenced += !rc && !isReferenced;
    return rc;
}

ImRc Cleanup::visitDirectory(TmTxnDesc* reads, ArchiveObject directory)
{
    const bool isOther = !isSameName(directory, last);
    counts.directories++;
    // Must happen before isNewest is asked, or archives of the previous directory would pass for
    // duplicates of this one.
    if (isOther) newest.clear();
    if (isOther) last = directory;
    if (work.action == ImCleanup::showStatistics) return isOther ? examine(reads, directory) : imOk;
    if (const ImRc rc = lock(directory)) return rc == imNotFound ? imOk : rc;
    // With deleteDirectories isNewest is not called, so `unique` stays 0; the message for that
    // action does not show it.
    if (work.action == ImCleanup::deleteDirectories || !isNewest(directory)) return remove(directory);
    return work.action == ImCleanup::resetDescriptions ? resetDescription(directory) : imOk;
}

ImRc Cleanup::visitFile(ArchiveObject file)
{
    const bool resets = work.action == ImCleanup::resetDescriptions;
    if (work.action == ImCleanup::removeDuplicates) return imOk;
    // For this action a file matters only if it has an attribute, which is cleared below. Files
    // without one are not counted either.
    if (work.action == ImCleanup::deleteDirectories && !file.attribute) return imOk;
    counts.files++;
    // Counted but not locked: statistics change nothing, and an empty description needs no reset.
    if (work.action == ImCleanup::showStatistics || (resets && file.description.empty())) return imOk;
    if (const ImRc rc = lock(file)) return rc == imNotFound ? imOk : rc;
    if (resets) return resetDescription(file);
    ArchiveObject after = file;
    after.attribute.reset();
    return update(file, after, &ArchiveObject::attribute);
}

ImRc Cleanup::visit(TmTxnDesc* reads, const ArchiveObject& row)
{
    if (imIsArchiveDateNone(row) || row.fs == imObjectSetFs || imIsFsHidden(row.node, row.fs)) return imOk;
    // Compares the previous filespace with this one while storing the new value. Rows in
    // filespaces 3, 3, 2 count two: 0 to 3 and 3 to 2. Skipped rows do not reach this line.
    if (std::exchange(lastFs, row.fs) != row.fs) counts.filespaces++;
    if (row.type == ImObject::directory) return visitDirectory(reads, row);
    return row.type == ImObject::file ? visitFile(row) : imOk;
}

ImRc Cleanup::run()
{
    const TmTxn reads(HERE);
    TbRc failed;
    for (const ArchiveObject& row : archiveObjects.scanBackwards(reads, failed, work.node)) {
        // Leaves the loop instead of returning, so that the changes made so far are still
        // committed below.
        if (status.isCancelled()) break;
        if (const ImRc rc = visit(reads, row)) return rc;
        if (const ImRc rc = imStep(HERE, steps)) return rc; // also without changes, to release the lock
        status.items = counts.directories + counts.files;
    }
    // The scan reports its failure through `failed` after the loop, where it would otherwise look
    // like the normal end.
    if (const ImRc rc = imTableRc(HERE, failed)) return rc;
    const ImRc rc = imCommit(HERE, steps);
    // A failed commit takes precedence over the cancellation.
    return !rc && status.isCancelled() ? imCancelled : rc;
}

// ---- The process ---------------------------------------------------------------------------------------------------

static void tellCounts(OutStreamDesc* out, const ImCleanupWork& work, const Counts& counts, bool isSorted)
{
    switch (work.action) {
    case ImCleanup::removeDuplicates:
        return outTextLogf(out, IM_ARCHDIRCLEAN_DELETEDUPS, work.nodeName, counts.filespaces, work.text, counts.unique,
                           counts.deleted);
    case ImCleanup::resetDescriptions:
        return outTextLogf(out, IM_UPDATEARCH_RESETDESCR, work.nodeName, counts.filespaces, work.text, counts.unique,
                           counts.files, counts.deleted);
    case ImCleanup::deleteDirectories:
        return outTextLogf(out, IM_UPDATEARCH_DELETEDIRS, work.nodeName, counts.filespaces, work.text, counts.deleted,
                           counts.files);
    case ImCleanup::showStatistics:
        return outTextLogf(out, IM_UPDATEARCH_NODE_STATS, work.nodeName, counts.filespaces, counts.directories,
                           counts.files, counts.unique, counts.unreferenced,
                           outGetMsgText(isSorted ? RESP_YES : RESP_NO));
    }
}

// If the node's archives are sorted by descriptions, sorts them by names again.
static ImRc undoSorting(const ImCleanupWork& work, ProcStatus& status, bool& isSorted)
{
    // `isSorted` keeps the state found here, even after the sorting is undone. Only the statistics
    // report it, and they leave the sorting as it is.
    if (const ImRc rc = imAreArchivesSorted(TmTxn(HERE), work.node, isSorted)) return rc;
    if (!isSorted || work.action == ImCleanup::showStatistics) return imOk;
    outTextLogf(procListener(), IM_UPDATEARCH_UNDO, work.nodeName);
    return imSortArchives(work.node, ImSorting::byNames, status);
}

static bool cleanUp(const ImCleanupWork& work, ProcStatus& status)
{
    OutStreamDesc* const out = procListener();
    Cleanup cleanup(work, status);
    bool isSorted = false;
    ImRc rc = undoSorting(work, status, isSorted);
    if (!rc) rc = cleanup.run();
    // Cancelled work is reported with its counts because the finished part has been committed.
    if (!rc || rc == imCancelled) tellCounts(out, work, cleanup.counts, isSorted);
    if (rc == imCancelled)
        outTextLogf(out, IM_UPDATEARCH_CANCELLED, work.text, work.nodeName);
    else if (rc)
        outTextLogf(out, IM_UPDATEARCH_NOTDONE, work.text, work.nodeName, imCauseOf(rc));
    else
        outTextLogf(out, IM_UPDATEARCH_ENDED, work.text, work.nodeName);
    return !rc;
}

ProcRc imBeginArchiveCleanup(const ImCleanupWork& work, OutStreamDesc* out, bool waits)
{
    ProcessNumber number = 0;
    // The work is copied, since without `waits` the process can outlast the caller's object.
    const auto run = [work](ProcStatus& status) { return cleanUp(work, status); };
    const ProcRc rc = procBeginProcess(work.text, std::make_shared<ProcStatus>(), run, &number, waits ? out : nullptr);
    // The number stays 0 if no process was begun, and then no start is reported.
    if (number) outTextf(out, IM_UPDATEARCH_STARTED_NOWAIT, work.text, work.nodeName, number);
    return rc;
}
