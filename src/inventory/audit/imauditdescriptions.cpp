// Audits the tables that sort archives by their descriptions.
#include "accounts/accounts.h"
#include "inventory/audit/imaudit_private.h"
#include "inventory/imaudit.h"
#include "inventory/imdescription.h"
#include "messages/command.h"
#include "messages/inventory.h"
#include "process/process.h"

// Compares the archives of each node with the tables that find them by description:
// archiveDescriptions, with a row of counts for each text and owner, and either describedObjects
// or describedArchives, with entries for single archives. auditNode() picks the entry table,
// clears the other one for that node, and starts the full correction by DescriptionAudit if
// differs() sees a difference; checkNextId() comes last because that correction can assign new
// ids. A row stored under the number 0 - node is a mark about the node, not data.
// imAuditDescriptions() covers all nodes of the directory, while imBeginDescriptionAudit() starts
// a process for one node, which works under a lock.
static constexpr std::uint16_t notLookedUp = 0xF0F0;

// Reports the archive by the two halves of its id. The result decides whether the caller may
// change a table, so every change in the node's audit is made only after a true result.
static bool isWrong(AuditControl& control, std::uint64_t archive)
{
    return control.found(IM_AUDIT_FIELDS_ARCHIVE, IM_AUDIT_FIELDS_ARCHIVE_FIX, highOf(archive), lowOf(archive));
}

namespace
{
using DescriptionKey = std::pair<std::string, std::string>; // the text and the owner
// What the archives say about one description. count() fills everything except the id, which
// chooseIds() sets afterwards.
struct Described {
    ArchiveDescription row{};  // the correct row
    std::uint64_t archive = 0; // one archive with this description, and its filespace
    std::uint32_t fs = 0;
    bool isStored = false;
};
using Descriptions = std::map<DescriptionKey, Described>;

// Corrects one node, with Entry selecting the table of entries. An object serves for one run()
// only, because the two maps are used up: whatever proves correct is taken out, and the rest is
// treated as surplus or missing.
template <typename Entry> class DescriptionAudit
{
public:
    DescriptionAudit(AuditControl& control, AuditTables& tables, const Table<Entry>& table, std::uint32_t node)
        : control(control), tables(tables), table(table), node(node)
    {
    }
    void run();

private:
    bool isSorted();
    template <typename Work> void eachArchive(Work work);
    void count();
    void chooseIds();
    void correctEntry(const ArchiveObject& archive);
    void correctDescriptions();
    bool isWrong(std::uint64_t archive) { return ::isWrong(control, archive); }

    AuditControl& control;
    AuditTables& tables;
    const Table<Entry>& table;
    const std::uint32_t node;
    bool hasAll = false; // false: only object sets have entries
    Descriptions descriptions{};
    // Loaded from the table by run(). correctEntry() takes out what is right or replaced, so what
    // is left at the end belongs to no archive or is a surplus entry of one.
    std::multimap<std::uint64_t, Entry> entries{}; // by archive
};
} // namespace

static DescriptionKey keyOf(const ArchiveObject& archive) { return {archive.description, archive.owner}; }

// The description compared here is the number of a description, not its text. The archive's id is
// not compared, so callers must match that themselves.
static bool hasSameKey(const DescribedArchive& a, const DescribedArchive& b)
{
    return a.description == b.description && a.fs == b.fs;
}
static bool hasSameKey(const DescribedObject& a, const DescribedObject& b)
{
    return std::tie(a.description, a.fs, a.type, a.high, a.low, a.copyGroup) ==
           std::tie(b.description, b.fs, b.type, b.high, b.low, b.copyGroup);
}
// The setType is not part of the key, so an entry that differs only there is wrong but is
// overwritten by a replacement instead of standing beside it.
static bool isSame(const DescribedArchive& a, const DescribedArchive& b)
{
    return hasSameKey(a, b) && a.setType == b.setType;
}
static bool isSame(const DescribedObject& a, const DescribedObject& b) { return hasSameKey(a, b); }

// ---- Expected entries ----------------------------------------------------------------------------------------------

template <typename Entry> template <typename Work> void DescriptionAudit<Entry>::eachArchive(Work work)
{
    if (hasAll)
        tables.each(archiveObjects, work, node);
    else
        tables.each(archiveObjects, work, node, imObjectSetFs);
}

// The counters start out empty and become numbers with the first archive that counts, so a
// description without object sets keeps an empty sets value. The earliest insertion date ends up
// in first, whatever the order of the archives.
static void add(ArchiveDescription& row, const ArchiveObject& archive)
{
    row.objects = row.objects.value_or(0) + 1;
    if (!archive.attribute) row.objectsWithoutAttribute = row.objectsWithoutAttribute.value_or(0) + 1;
    if (imIsObjectSet(archive.type)) row.sets = row.sets.value_or(0) + 1;
    if (!row.first || archive.inserted < *row.first) row.first = archive.inserted;
}

template <typename Entry> void DescriptionAudit<Entry>::count()
{
    // Each archive overwrites archive and fs, so the last one visited stands for the description
    // in messages and in the search for its filespace.
    eachArchive([this](const ArchiveObject& archive) {
        Described& description = descriptions[keyOf(archive)];
        description.row.node = node;
        description.row.text = archive.description;
        description.row.owner = archive.owner;
        description.archive = archive.id;
        description.fs = archive.fs;
        add(description.row, archive);
    });
}

// Whether the node's archives are sorted by descriptions.
template <typename Entry> bool DescriptionAudit<Entry>::isSorted()
{
    // The unsigned subtraction wraps around: the mark for node 5 is stored under 4294967291, where
    // it does not mix with the node's own rows.
    ArchiveDescription mark{0 - node};
    if (tables.find(archiveDescriptions, mark)) return true;
    std::uint64_t archives = 0, entered = 0;
    tables.each(
        archiveObjects,
        [&](const ArchiveObject& archive) {
            if (imIsObjectSet(archive.type)) return;
            archives++;
            entered += entries.contains(archive.id);
        },
        node);
    // Without a mark, the node counts as sorted only if every archive that is not an object set
    // has an entry: 10 of 10 will do, 9 of 10 will not. The first entry exists at this point,
    // since at least one archive was found in the map. If the correction is declined, no mark is
    // written and the answer stays false.
    if (!archives || entered != archives || !isWrong(entries.begin()->first)) return false;
    tables.insert(archiveDescriptions, mark);
    return true;
}

// ---- Ids of descriptions -------------------------------------------------------------------------------------------

// Gives each description the id that most of its entries have, unless another description has taken that id.
template <typename Entry> void DescriptionAudit<Entry>::chooseIds()
{
    // Counts votes: for each description, how many entries of its archives carry which id.
    std::map<DescriptionKey, std::map<std::uint32_t, std::size_t>> told;
    eachArchive([&](const ArchiveObject& archive) {
        const auto [begin, end] = entries.equal_range(archive.id);
        for (auto at = begin; at != end; ++at) told[keyOf(archive)][at->second.description]++;
    });
    std::set<std::uint32_t> taken;
    std::uint32_t highest = 0;
    const auto take = [&](Described& description, std::uint32_t id) {
        // Zero stands for no id and is refused, as is an id that another description already
        // holds. Descriptions are served in the order of text and owner, so the earlier one keeps
        // a disputed id.
        if (!id || !taken.insert(id).second) return false;
        description.row.id = id;
        highest = std::max(highest, id);
        return true;
    };
    std::vector<Described*> without;
    for (auto& [key, description] : descriptions) {
        ArchiveDescription row{node, key.first, key.second};
        description.isStored = tables.find(archiveDescriptions, row);
        auto& ids = told[key];
        // A stored row has one vote, just like an entry. If two entries say 7 and the row says 9,
        // the description gets 7. In a tie the smaller id wins, because the map is sorted and
        // max_element returns the first maximum.
        if (description.isStored) ids[row.id.value_or(0)]++;
        const auto best =
            std::max_element(ids.begin(), ids.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
        if (best == ids.end() || !take(description, best->first)) without.push_back(&description);
    }
    // New ids are given only after all existing ones are taken, otherwise a new id could collide
    // with one that a later description already uses. With 3 and 8 taken, the next two become 9
    // and 10. The pointers stay valid because the map does not change in between.
    for (Described* const description : without) take(*description, highest + 1);
}

// ---- The rows ------------------------------------------------------------------------------------------------------

template <typename Entry> void DescriptionAudit<Entry>::correctEntry(const ArchiveObject& archive)
{
    const Entry right = imDescribe<Entry>(archive, descriptions[keyOf(archive)].row.id.value_or(0));
    const auto [begin, end] = entries.equal_range(archive.id);
    const auto same = std::find_if(begin, end, [&right](const auto& entry) { return isSame(entry.second, right); });
    if (same != end)
        entries.erase(same);
    else if (isWrong(archive.id))
        tables.replace(table, right);
    if (same != end || !control.fix) return;
    // run() removes from the table whatever is still in this map. An old entry with the key of the
    // new row must therefore go, or the removal would hit the row just written. Entries under
    // another key stay and are removed there.
    std::erase_if(entries, [&right](const auto& entry) { // replaced above, under the same key
        return entry.first == right.id && hasSameKey(entry.second, right);
    });
}

static bool hasSameCounts(const ArchiveDescription& a, const ArchiveDescription& b)
{
    // Empty and zero mean the same for sets and objectsWithoutAttribute, but not for objects: a
    // description without a count of objects differs from one that has any count, even 0.
    return a.id == b.id && a.objects == b.objects && a.sets.value_or(0) == b.sets.value_or(0) &&
           a.objectsWithoutAttribute.value_or(0) == b.objectsWithoutAttribute.value_or(0);
}

template <typename Entry> void DescriptionAudit<Entry>::correctDescriptions()
{
    for (const ArchiveDescription& row : tables.all(archiveDescriptions, node)) {
        const auto at = descriptions.find({row.text, row.owner});
        if (at == descriptions.end()) {
            if (isWrong(row.id.value_or(0))) tables.remove(archiveDescriptions, row);
            continue;
        }
        ArchiveDescription right = at->second.row;
        // The date and the code of the stored row are carried over, so a difference in them is
        // neither reported nor changed.
        right.first = row.first;
        right.fsCode = row.fsCode;
        if (!hasSameCounts(row, right) && isWrong(at->second.archive)) tables.replace(archiveDescriptions, right);
        // What remains in the map after this loop are the descriptions without a stored row, which
        // the next loop inserts.
        descriptions.erase(at);
    }
    for (auto& [key, description] : descriptions) {
        Filespace fs{node, description.fs};
        // A missing filespace gives the special value, while a filespace that exists but has no
        // name code gives 0.
        description.row.fsCode = tables.find(filespaces, fs) ? fs.nameCode.value_or(0) : notLookedUp;
        if (!description.row.objectsWithoutAttribute) description.row.objectsWithoutAttribute = 0;
        if (isWrong(description.archive)) tables.insert(archiveDescriptions, description.row);
    }
}

template <typename Entry> void DescriptionAudit<Entry>::run()
{
    tables.each(
        table, [this](const Entry& entry) { entries.emplace(entry.id, entry); }, node);
    hasAll = isSorted();
    // Entries for ordinary archives in a node that is not fully sorted mean that the sorting is
    // incomplete. Such a node is left as it is, since only the object sets would be counted and
    // the other entries would be taken for surplus.
    const bool isUnfinished = !hasAll && std::any_of(entries.begin(), entries.end(),
                                                     [](const auto& entry) { return !imIsOfSet(entry.second); });
    if (isUnfinished || tables.hasFailed()) return;
    // The order matters: the ids need the counted descriptions, the entries need the ids, and only
    // after all archives have claimed their entries are the remaining ones known to be surplus.
    count();
    chooseIds();
    eachArchive([this](const ArchiveObject& archive) { correctEntry(archive); });
    for (const auto& [archive, entry] : entries)
        if (isWrong(archive)) tables.remove(table, entry);
    correctDescriptions();
}

// ---- One node ------------------------------------------------------------------------------------------------------

static std::uint64_t printOf(const DescribedArchive& entry)
{
    return AuditSums::printOf(entry.id, entry.description, entry.fs, entry.setType.value_or(ImObject::any));
}
static std::uint64_t printOf(const DescribedObject& entry)
{
    return AuditSums::printOf(entry.id, entry.description, entry.fs, entry.type, entry.high, entry.low,
                              entry.copyGroup);
}

// Whether the node's entries differ from its archives.
template <typename Entry> static bool differs(AuditTables& tables, const Table<Entry>& table, std::uint32_t node)
{
    // Expected entries are added and stored ones subtracted, with wraparound, so the order of
    // reading does not matter and equal contents end at 0.
    std::uint64_t sum = 0;
    std::map<DescriptionKey, ArchiveDescription> rows, counted;
    for (const ArchiveDescription& row : tables.all(archiveDescriptions, node)) rows[{row.text, row.owner}] = row;
    ArchiveDescription mark{0 - node};
    const bool hasAll = tables.find(archiveDescriptions, mark);
    const auto count = [&](const ArchiveObject& archive) {
        ArchiveDescription& description = counted[keyOf(archive)];
        add(description, archive);
        // The lookup creates an empty row for a description that has none. The loop below then
        // notices it, because its objects value is empty while the archives counted at least 1.
        sum += printOf(imDescribe<Entry>(archive, rows[keyOf(archive)].id.value_or(0)));
    };
    if (hasAll)
        tables.each(archiveObjects, count, node);
    else
        tables.each(archiveObjects, count, node, imObjectSetFs);
    tables.each(
        table, [&sum](const Entry& entry) { sum -= printOf(entry); }, node);
    for (auto& [key, row] : rows) {
        // The ids are made equal so that only the counts are compared here; wrong ids in entries
        // show up in the sum instead.
        counted[key].id = row.id;
        if (!hasSameCounts(row, counted[key])) return true;
    }
    return sum != 0;
}

// Whether the node uses the older table, which also has the archives' names.
static bool hasNames(AuditControl& control, AuditTables& tables, std::uint32_t node)
{
    DescribedObject mark{0 - node}, named;
    DescribedArchive entry;
    if (tables.find(describedObjects, mark)) return true;
    // Without a mark, the older table is used only if it alone has entries for the node. If both
    // or neither have some, describedArchives is used, and auditNode() then treats the entries in
    // the older table as wrong.
    if (!tables.findFirst(describedObjects, named, node) || tables.findFirst(describedArchives, entry, node))
        return false;
    if (isWrong(control, named.id)) tables.insert(describedObjects, mark);
    return true;
}

static void checkNextId(AuditControl& control, AuditTables& tables, std::uint32_t node)
{
    std::uint32_t highest = 0;
    const auto compare = [&](const ArchiveDescription& row) { highest = std::max(highest, row.id.value_or(0)); };
    tables.each(archiveDescriptions, compare, node);
    NodeCounters counters{node};
    // The next id must be above every id in use. With a highest id of 12, a counter of 9 is raised
    // to 13, while 20 is left alone. A node without a row of counters is skipped.
    if (!tables.find(nodeCounters, counters) || counters.nextDescription.value_or(1) > highest) return;
    if (!control.found(IM_AUDIT_FS_HWM, IM_AUDIT_FS_HWM_FIX, node)) return;
    counters.nextDescription = highest + 1;
    tables.write([&](TmTxnDesc* txn) { return nodeCounters.update(txn, counters, &NodeCounters::nextDescription); });
}

template <typename Entry, typename Other>
static void auditNode(AuditControl& control, AuditTables& tables, std::uint32_t node, const Table<Entry>& table,
                      const Table<Other>& unused)
{
    const auto remove = [&](const Other& entry) {
        if (isWrong(control, entry.id)) tables.remove(unused, entry);
    };
    tables.each(unused, remove, node);
    if (differs(tables, table, node)) DescriptionAudit<Entry>(control, tables, table, node).run();
    checkNextId(control, tables, node);
}

static void auditNode(AuditControl& control, AuditTables& tables, std::uint32_t node)
{
    if (hasNames(control, tables, node))
        auditNode(control, tables, node, describedObjects, describedArchives);
    else
        auditNode(control, tables, node, describedArchives, describedObjects);
}

// Audits a node while the server is running.
static bool auditHeld(std::uint32_t node, bool fixes, ProcStatus& status)
{
    AuditControl control{.name = "AUDITARCHD", .fix = fixes};
    // The lock on the whole node is taken with this transaction, which is declared first and so
    // outlives the tables used inside. Corrections need it exclusively; a mere check shares it. If
    // the lock is refused, nothing is audited and the error message is given.
    TmTxn holder(HERE);
    outMsgf(AUDIT_DB_BEGIN, control.name);
    const LockMode mode = fixes ? LockMode::exclusive : LockMode::shared;
    const bool isHeld = imLockNodeOrFs(holder, node, 0, true, mode) == imOk;
    const bool isGood = isHeld && auditUntilSound(control, [&] {
                            AuditTables tables(&status);
                            auditNode(control, tables, node);
                            return tables.end() == 0;
                        });
    outMsgf(isGood ? AUDIT_DB_END : AUDIT_DB_END_ERROR, control.name);
    return isGood;
}

ProcRc imBeginDescriptionAudit(std::uint32_t node, bool fixes, ProcessNumber& process)
{
    const auto work = [node, fixes](ProcStatus& status) { return auditHeld(node, fixes, status); };
    return procBeginProcess("AUDIT ARCHDESCRIPTIONS", std::make_shared<ProcStatus>(), work, &process);
}

// ---- All nodes -----------------------------------------------------------------------------------------------------

template <typename Row>
static void removeOfMissingNodes(AuditControl& control, AuditTables& tables, const Table<Row>& table)
{
    const auto isOfNobody = [&](std::uint32_t node) {
        ArchiveObject archive;
        return !nodeDirectory.find(node) && !tables.findFirst(archiveObjects, archive, node);
    };
    std::uint32_t last = 0;
    bool isExtra = false;
    tables.each(table, [&](const Row& row) {
        // The verdict is kept while the node number stays the same, which saves lookups. Both
        // signs are tried because of the marks: a row under 4294967291 is kept as long as node 5
        // exists or still has archives.
        if (row.node != last) isExtra = isOfNobody(row.node) && isOfNobody(0 - row.node);
        last = row.node;
        if (isExtra && control.found(IM_AUDIT_NODE, IM_AUDIT_NODE_FIX, row.node)) tables.remove(table, row);
    });
}

void imAuditDescriptions(AuditControl& control, AuditTables& tables)
{
    for (const auto& node : nodeDirectory.all())
        if (!tables.hasFailed()) auditNode(control, tables, node->id);
    removeOfMissingNodes(control, tables, archiveDescriptions);
    removeOfMissingNodes(control, tables, describedArchives);
    removeOfMissingNodes(control, tables, describedObjects);
}
