// Keeps the tables that list a node's archives by description.
#include "inventory/imdescription.h"

#include "inventory/im_private.h"
#include "inventory/imfs.h"
#include "output/outmsg.h"

// Maintains, for each node, one row per description and owner with counts of its archives, and one
// entry per archive that refers to the description's id. Adding an archive finds or creates the
// description, counts, then writes the entry; deleting goes the same way back and drops a
// description whose count reaches 0. Entries are in one of two tables, with or without object
// names, and a mark row under the negated node number selects it. Each change of an entry reads
// that mark, so it must not change while entries are still in the old table.
static constexpr std::uint32_t highestId = INT32_MAX;
// Becomes the fsCode of a description when an object set is added, as no filespace row is read for
// sets.
static constexpr std::uint16_t notLookedUp = 0xF0F0;

// ---- Entries -------------------------------------------------------------------------------------------------------

ImRc imHaveEntriesNames(TmTxnDesc* txn, std::uint32_t node, bool& is)
{
    // The unsigned subtraction wraps, so node 5 has its mark under 4294967291, apart from its
    // entries. A missing mark is a valid answer: the entries have no names.
    DescribedObject mark{0 - node};
    const TbRc rc = describedObjects.fetch(txn, mark);
    is = rc == tbOk;
    return imTableRc(HERE, rc, imOk);
}

template <> DescribedArchive imDescribe(const ArchiveObject& archive, std::uint32_t description)
{
    DescribedArchive entry{archive.node, description, archive.fs, archive.id};
    // Stays unset for ordinary archives, so the short entry tells sets apart without the archive's
    // row.
    if (imIsObjectSet(archive.type)) entry.setType = archive.type;
    return entry;
}

// This form repeats the names, so it must be replaced when an archive is renamed; the short form
// need not be.
template <> DescribedObject imDescribe(const ArchiveObject& archive, std::uint32_t description)
{
    return {archive.node, description, archive.fs,        archive.type,
            archive.high, archive.low, archive.copyGroup, archive.id};
}

// To remove an entry, pass the archive as it was when the entry was made, with the same
// description id, since the entry is built anew from these fields.
static ImRc changeEntry(TmTxnDesc* txn, const ArchiveObject& archive, std::uint32_t description, bool isAdded)
{
    bool withNames;
    if (const ImRc rc = imHaveEntriesNames(txn, archive.node, withNames)) return rc;
    const auto change = [txn, isAdded](const auto& table, const auto& entry) {
        return imTableRc(HERE, isAdded ? table.insert(txn, entry) : table.remove(txn, entry));
    };
    return withNames ? change(describedObjects, imDescribe<DescribedObject>(archive, description))
                     : change(describedArchives, imDescribe<DescribedArchive>(archive, description));
}

// ---- Descriptions --------------------------------------------------------------------------------------------------

static void change(std::optional<std::uint32_t>& number, bool grows)
{
    const std::uint32_t before = number.value_or(0);
    // No value counts as 0, and 0 does not fall further: 3 becomes 2, while an empty count becomes
    // 0 instead of wrapping around.
    number = grows ? before + 1 : before - (before > 0);
}

static void countArchive(ArchiveDescription& description, const ArchiveObject& archive, bool isAdded)
{
    // Object sets count as objects, too. Ordinary archives are therefore the difference: 3 objects
    // with 1 set leave 2.
    change(description.objects, isAdded);
    if (!archive.attribute) change(description.objectsWithoutAttribute, isAdded);
    if (imIsObjectSet(archive.type)) change(description.sets, isAdded);
    // A count of sets that has fallen to 0 is stored as no value, as in a description that never
    // had a set.
    if (description.sets == 0u) description.sets.reset();
}

static ImRc writeCounts(TmTxnDesc* txn, const ArchiveDescription& description)
{
    // The last object takes the row with it. The caller's copy keeps the id, which leave() still
    // needs to remove the entry.
    if (description.objects == 0u) return imTableRc(HERE, archiveDescriptions.remove(txn, description));
    const TbRc rc = archiveDescriptions.update(txn, description, &ArchiveDescription::objects,
                                               &ArchiveDescription::objectsWithoutAttribute, &ArchiveDescription::sets,
                                               &ArchiveDescription::fsCode);
    return imTableRc(HERE, rc);
}

static ImRc imAssignArchDescrId(TmTxnDesc* txn, std::uint32_t node, std::uint32_t& id)
{
    NodeCounters counters{node};
    if (const ImRc rc = imTableRc(HERE, nodeCounters.fetch(txn, counters))) return rc;
    // A node without a counter starts at 1 and stores 2. The counter only moves forward here, so
    // the id of a removed description is not given out again.
    id = counters.nextDescription.value_or(1);
    // The last id given out is 2147483646; INT32_MAX itself is refused.
    if (id >= highestId) {
        outDiagf(HERE, "Maximum archive description id exceeded.");
        return imInternal;
    }
    counters.nextDescription = id + 1;
    return imTableRc(HERE, nodeCounters.update(txn, counters, &NodeCounters::nextDescription));
}

static ImRc findNameCode(TmTxnDesc* txn, const ArchiveObject& archive, std::uint16_t& code)
{
    code = notLookedUp;
    if (imIsObjectSet(archive.type)) return imOk;
    Filespace fs;
    const ImRc rc = imFetchFsRow(txn, archive.node, archive.fs, fs);
    code = fs.nameCode.value_or(0);
    return rc;
}

ImRc imUpdateArchDescription(TmTxnDesc* txn, const ArchiveObject& archive, const Date& date)
{
    ArchiveDescription description{archive.node, archive.description, archive.owner};
    const TbRc missing = archiveDescriptions.fetch(txn, description);
    if (missing && missing != tbNotFound) return imTableRc(HERE, missing);
    std::uint16_t code;
    if (const ImRc rc = findNameCode(txn, archive, code)) return rc;
    // The latest addition wins, so a set added after ordinary archives replaces their code.
    description.fsCode = code;
    countArchive(description, archive, true);
    // Only a new description gets an id and a first date; later archives leave both as they are.
    if (missing) {
        std::uint32_t id;
        if (const ImRc rc = imAssignArchDescrId(txn, archive.node, id)) return rc;
        description.id = id;
        description.first = date;
        // countArchive leaves this empty if the first archive has an attribute. A new row stores 0
        // instead.
        if (!description.objectsWithoutAttribute) description.objectsWithoutAttribute = 0;
    }
    const ImRc rc =
        missing ? imTableRc(HERE, archiveDescriptions.insert(txn, description)) : writeCounts(txn, description);
    // The entry comes last because it needs the id, which a new description has only now.
    return rc ? rc : changeEntry(txn, archive, description.id.value_or(0), true);
}

// ---- Deleting entries ----------------------------------------------------------------------------------------------

static ImRc leave(TmTxnDesc* txn, const ArchiveObject& archive, ArchiveDescription& description)
{
    description = {archive.node, archive.description, archive.owner};
    // Without the description's row, neither counts nor entry are touched, as the entry's id is
    // unknown.
    if (const TbRc missing = archiveDescriptions.fetch(txn, description)) return imTableRc(HERE, missing);
    countArchive(description, archive, false);
    if (const ImRc rc = writeCounts(txn, description)) return rc;
    return changeEntry(txn, archive, description.id.value_or(0), false);
}

// Ends the sorting of a node once none of its descriptions has ordinary archives; object sets
// alone do not keep it.
static ImRc forgetSorting(TmTxnDesc* txn, std::uint32_t node)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    TbRc rc;
    for (const ArchiveDescription& each : archiveDescriptions.scan(txn, rc, node))
        if (each.objects.value_or(0) > each.sets.value_or(0)) return imOk;
    if (rc) return imTableRc(HERE, rc);
    // Otherwise this transaction would go on with the answer it read before the mark was removed.
    part->archiveNode = 0; // areSorted must be determined again
    rc = archiveDescriptions.remove(txn, {0 - node});
    return imTableRc(HERE, rc, imOk);
}

ImRc imDeleteArchDescriptionEntries(TmTxnDesc* txn, const ArchiveObject& archive, bool isForced)
{
    ArchiveDescription description;
    const ImRc rc = leave(txn, archive, description);
    // When forced, a damaged or missing description does not stop the deletion, and the check for
    // remaining archives still runs.
    if (rc && !(rc == imInternal && isForced)) return rc;
    // If this description still has ordinary archives, the scan of all the node's descriptions is
    // spared.
    const bool hasArchives = description.objects.value_or(0) > description.sets.value_or(0);
    return hasArchives ? imOk : forgetSorting(txn, archive.node);
}

// ---- Changing entries ----------------------------------------------------------------------------------------------

ImRc imRenameDescribed(TmTxnDesc* txn, const ArchiveObject& before, const ArchiveObject& after)
{
    bool withNames;
    const ImRc failed = imHaveEntriesNames(txn, before.node, withNames);
    if (failed || !withNames) return failed;
    // Counts stay as they are and both entries get the same id, so `before` and `after` must agree
    // in node, description and owner. Use imMoveDescribed for other changes.
    ArchiveDescription description{before.node, before.description, before.owner};
    if (const TbRc missing = archiveDescriptions.fetch(txn, description)) return imTableRc(HERE, missing);
    const std::uint32_t id = description.id.value_or(0);
    const ImRc rc = changeEntry(txn, before, id, false);
    return rc ? rc : changeEntry(txn, after, id, true);
}

ImRc imMoveDescribed(TmTxnDesc* txn, const ArchiveObject& before, const ArchiveObject& after, const Date& date)
{
    ArchiveDescription description;
    // If this was the only archive of its description, the row is removed. Should `after` lead to
    // a description that does not exist, it gets a new id and `date` as its first date.
    const ImRc rc = leave(txn, before, description);
    return rc ? rc : imUpdateArchDescription(txn, after, date);
}

// ---- Sorting object sets anew --------------------------------------------------------------------------------------

static ImRc findSets(TmTxnDesc* txn, std::uint32_t node, std::vector<std::pair<ArchiveObject, std::uint32_t>>& sets)
{
    TbRc rc;
    for (const ArchiveObject& set : archiveObjects.scan(txn, rc, node, imObjectSetFs)) {
        ArchiveDescription description{node, set.description, set.owner};
        // The id is collected along with the set, since the entry can neither be removed nor
        // written again without it.
        if (const TbRc missing = archiveDescriptions.fetch(txn, description)) return imTableRc(HERE, missing);
        sets.emplace_back(set, description.id.value_or(0));
    }
    return imTableRc(HERE, rc);
}

// Moves the entries of object sets to the other table. Entries of ordinary archives are not moved.
ImRc imSortSets(TmTxnDesc* txn, std::uint32_t node, bool withNames)
{
    bool hadNames;
    std::vector<std::pair<ArchiveObject, std::uint32_t>> sets;
    if (const ImRc rc = imHaveEntriesNames(txn, node, hadNames)) return rc;
    if (withNames == hadNames) return imOk;
    if (const ImRc rc = findSets(txn, node, sets)) return rc;
    // All old entries must go before the mark changes, because changeEntry would then look for
    // them in the other table. The new ones follow after the mark for the same reason.
    for (const auto& [set, description] : sets)
        if (const ImRc rc = changeEntry(txn, set, description, false)) return rc;
    const DescribedObject mark{0 - node};
    const TbRc rc = withNames ? describedObjects.insert(txn, mark) : describedObjects.remove(txn, mark);
    if (rc) return imTableRc(HERE, rc);
    for (const auto& [set, description] : sets)
        if (const ImRc failed = changeEntry(txn, set, description, true)) return failed;
    return imOk;
}

ImRc imAreArchivesSorted(TmTxnDesc* txn, std::uint32_t node, bool& is)
{
    ImTxn* const part = imParticipate(txn);
    if (!part) return imNoMemory;
    // The answer is kept in the transaction's part and `is` is set from it even after a failure,
    // so it counts only with imOk.
    const ImRc rc = imReadArchivesSorted(*part, node);
    is = part->areSorted;
    return rc;
}
