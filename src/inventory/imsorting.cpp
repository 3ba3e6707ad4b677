// Enters the archives of a node under their descriptions, in several transactions. The node counts as sorted only after
// the last transaction.
#include "inventory/imsorting.h"

#include "accounts/node.h"
#include "db/tmwaits.h"
#include "inventory/im_private.h"
#include "inventory/imdescription.h"
#include "kernel/serverstate.h"
#include "messages/inventory.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "process/process.h"

namespace
{
// Works with two transactions at a time: `reading` holds the node's lock and does the scans from
// start to end, while `steps` makes the changes and commits them in portions. The lock must
// outlast all portions, because between them the node is only partly sorted.
struct Sorter {
    TmTxnDesc* const reading; // has locked the node
    const std::uint32_t node;
    ProcStatus& status;
    std::uint32_t descriptions = 0, directories = 0, files = 0;
    const Date date = localDate();
    TmSteps steps{HERE, 200};

    ImRc run(ImSorting sorting);
    ImRc forgetMark();
    ImRc forgetArchives();
    template <typename Entry> ImRc forget(const Table<Entry>& table, const ArchiveDescription& description);
    ImRc enterArchives();
    template <typename Change> ImRc make(Change change);
};
} // namespace

// Makes one change in the open transaction.
template <typename Change> ImRc Sorter::make(Change change)
{
    // Asked before each change, so that a halt or cancellation takes effect between two changes
    // and not in the middle of one.
    if (pkIsHalting() || tmCanLeave()) return imCancelled;
    status.items++;
    // The transaction is asked for anew each time, since the step after the previous change may
    // have ended it.
    const ImRc rc = change(static_cast<TmTxnDesc*>(steps.txn()));
    return rc ? rc : imStep(HERE, steps);
}

// ---- Removing the old sorting --------------------------------------------------------------------------------------

ImRc Sorter::forgetMark()
{
    // The mark that the node is sorted is a row under the negated node number, which wraps round:
    // for node 5 it is 4294967291. A missing mark is no error. The removal is committed at once,
    // so that the node counts as unsorted if the run is interrupted later.
    const ImRc rc =
        make([this](TmTxnDesc* txn) { return imTableRc(HERE, archiveDescriptions.remove(txn, {0 - node}), imOk); });
    return rc ? rc : imCommit(HERE, steps);
}

template <typename Entry> ImRc Sorter::forget(const Table<Entry>& table, const ArchiveDescription& description)
{
    TbRc rc;
    for (const Entry& entry : table.scan(reading, rc, node, description.id.value_or(0))) {
        if (imIsOfSet(entry)) continue;
        const ImRc failed = make([&](TmTxnDesc* txn) { return imTableRc(HERE, table.remove(txn, entry)); });
        if (failed) return failed;
    }
    return imTableRc(HERE, rc);
}

// Removes the archives from a description's counts. If it has no object sets, deletes the description.
static ImRc keepSets(TmTxnDesc* txn, ArchiveDescription description)
{
    // With 7 objects of which 2 are sets, both counts become 2. Without sets the row would count
    // nothing, so it goes.
    if (!description.sets) return imTableRc(HERE, archiveDescriptions.remove(txn, description));
    description.objects = description.objectsWithoutAttribute = description.sets;
    const TbRc rc = archiveDescriptions.update(txn, description, &ArchiveDescription::objects,
                                               &ArchiveDescription::objectsWithoutAttribute);
    return imTableRc(HERE, rc);
}

ImRc Sorter::forgetArchives()
{
    TbRc rc;
    for (const ArchiveDescription& description : archiveDescriptions.scan(reading, rc, node)) {
        // Equal counts mean that only sets are left. As the counts are corrected after the entries
        // are removed, a description that was interrupted halfway still differs here and is done
        // again by the next run.
        if (description.objects == description.sets) continue;
        if (const ImRc failed = forget(describedArchives, description)) return failed;
        if (const ImRc failed = forget(describedObjects, description)) return failed;
        if (const ImRc failed = make([&](TmTxnDesc* txn) { return keepSets(txn, description); })) return failed;
    }
    return imTableRc(HERE, rc);
}

// ---- The archives --------------------------------------------------------------------------------------------------

ImRc Sorter::enterArchives()
{
    TbRc rc;
    for (const ArchiveObject& archive : archiveObjects.scan(reading, rc, node)) {
        // run() has handed the object sets to imSortSets already.
        if (imIsObjectSet(archive.type)) continue;
        const ImRc failed = make([&](TmTxnDesc* txn) { return imUpdateArchDescription(txn, archive, date); });
        if (failed) return failed;
        (archive.type == ImObject::directory ? directories : files)++;
    }
    return imTableRc(HERE, rc);
}

// The mark goes first and comes back last, after the archives have been entered. byNames ends
// after the removal, which is why sortAndTell can also use it to undo a failed run.
ImRc Sorter::run(ImSorting sorting)
{
    if (const ImRc rc = forgetMark()) return rc;
    if (const ImRc rc = forgetArchives()) return rc;
    if (sorting == ImSorting::byNames) return imCommit(HERE, steps);
    const bool withNames = sorting == ImSorting::byDescriptionsAndNames;
    if (const ImRc rc = make([&](TmTxnDesc* txn) { return imSortSets(txn, node, withNames); })) return rc;
    if (const ImRc rc = enterArchives()) return rc;
    if (const ImRc rc =
            make([this](TmTxnDesc* txn) { return imTableRc(HERE, archiveDescriptions.insert(txn, {0 - node})); }))
        return rc;
    if (const ImRc rc = imCommit(HERE, steps)) return rc;
    TbRc rc;
    // The mark stands under another node number, so it is not counted as a description.
    for ([[maybe_unused]] const ArchiveDescription& each : archiveDescriptions.scan(reading, rc, node)) descriptions++;
    return imTableRc(HERE, rc);
}

// ---- Starting ------------------------------------------------------------------------------------------------------

std::string imCauseOf(ImRc rc)
{
    const std::string code = "(" + std::to_string(rc) + ")";
    switch (rc) {
    case imNoLogSpace:
        return code + " no log space";
    case imNoDbSpace:
        return code + " no database space";
    case imCancelled:
        return code + " cancelled";
    default:
        return code;
    }
}

static ImRc sortAndTell(TmTxnDesc* holder, std::uint32_t node, ImSorting sorting, ProcStatus& status)
{
    OutStreamDesc* const out = procListener();
    ImTxn* const part = imParticipate(holder);
    if (!part) return imNoMemory;
    part->archiveNode = 0; // areSorted must be determined again
    Sorter sorter{holder, node, status};
    const std::string name = admNodeNameForId(node);
    const ImRc rc = sorter.run(sorting);
    if (rc && sorting != ImSorting::byNames) { // what it has written takes room that clients need
        // The open portion is dropped first, then a second run removes what was already committed.
        // Its result is ignored: `rc` keeps the first failure, which the message and the caller
        // report.
        sorter.steps.abort();
        const TmStep step;
        (void)sorter.run(ImSorting::byNames);
    }
    if (rc)
        outTextLogf(out, sorting == ImSorting::byNames ? IM_ARCH_UNDO_NOTDONE : IM_ARCH_CONVERT_NOTDONE, name,
                    imCauseOf(rc));
    else if (sorting == ImSorting::byNames)
        outTextLogf(out, IM_ARCH_UNDO_END, name);
    else
        outTextLogf(out, IM_ARCH_CONVERT_END, name, sorter.descriptions, sorter.directories, sorter.files, 0u);
    return rc;
}

static ImRc holdNode(TmTxnDesc* txn, std::uint32_t node)
{
    if (const ImRc rc = imLockNodeOrFs(txn, node, 0, true, LockMode::exclusive)) return rc;
    return admNodeNameForId(node).empty() ? imNoNode : imOk; // it can have been removed meanwhile
}

ImRc imSortArchives(std::uint32_t node, ImSorting sorting, ProcStatus& status)
{
    TmTxn txn(HERE);
    const ImRc rc = holdNode(txn, node);
    return rc ? rc : sortAndTell(txn, node, sorting, status);
}

ImRc imSortByDescriptions(std::uint32_t node)
{
    TmTxn txn(HERE);
    bool isSorted;
    if (const ImRc rc = holdNode(txn, node)) return rc;
    // Checked under the exclusive lock, so two callers cannot both find the node unsorted and sort
    // it one after the other.
    ImRc rc = imAreArchivesSorted(txn, node, isSorted);
    if (rc || isSorted) return rc;
    const OutStream nobody = outOpenStream({}, catchNothing, StreamType::command);
    outCancelStream(*nobody); // messages only go to the activity log
    // The work refers to `txn` and `rc` of this function, so it must be over when procBeginProcess
    // returns. The process gets true for success, the caller gets `rc`.
    const auto work = [&](ProcStatus& status) {
        return !(rc = sortAndTell(txn, node, ImSorting::byDescriptionsAndNames, status));
    };
    (void)procBeginProcess("CONVERT ARCHIVE", std::make_shared<ProcStatus>(), work, nullptr, nobody.get());
    outCloseStream(nobody);
    return rc;
}
