// The archives of a node by their descriptions. They are compared with what the archives say themselves; a node where
// that differs is entered anew, with the ids that its descriptions have.
#include "command/admdirectory.h"
#include "inventory/audit/imaudit_private.h"
#include "messages/inventory.h"

static constexpr std::uint16_t notLookedUp = 0xF0F0;

namespace
{
using DescriptionKey = std::pair<std::string, std::string>; // text and owner
struct Described {
    ArchiveDescription row{};  // as it should be
    std::uint64_t archive = 0; // one of them, and where it is
    std::uint32_t fs = 0;
    bool isStored = false;
};
using Descriptions = std::map<DescriptionKey, Described>;

class DescriptionAudit // of one node
{
public:
    DescriptionAudit(AuditControl& control, AuditTables& tables, std::uint32_t node)
        : control(control), tables(tables), node(node)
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
    bool isWrong(std::uint64_t archive)
    {
        return control.found(IM_AUDIT_FIELDS_ARCHIVE, IM_AUDIT_FIELDS_ARCHIVE_FIX, highOf(archive), lowOf(archive));
    }

    AuditControl& control;
    AuditTables& tables;
    const std::uint32_t node;
    bool hasAll = false; // not only object sets
    Descriptions descriptions{};
    std::multimap<std::uint64_t, DescribedArchive> entries{}; // by archive
};
} // namespace

static DescriptionKey keyOf(const ArchiveObject& archive) { return {archive.description, archive.owner}; }

static DescribedArchive entryOf(const ArchiveObject& archive, std::uint32_t description)
{
    DescribedArchive entry{archive.node, description, archive.fs, archive.id};
    if (imIsObjectSet(archive.type)) entry.setType = archive.type;
    return entry;
}

static bool isSame(const DescribedArchive& a, const DescribedArchive& b)
{
    return a.description == b.description && a.fs == b.fs && a.setType == b.setType;
}

// ---- What should be there ------------------------------------------------------------------------------------------

template <typename Work> void DescriptionAudit::eachArchive(Work work)
{
    if (hasAll)
        tables.each(archiveObjects, work, node);
    else
        tables.each(archiveObjects, work, node, imObjectSetFs);
}

static void add(ArchiveDescription& row, const ArchiveObject& archive)
{
    row.objects = row.objects.value_or(0) + 1;
    if (!archive.attribute) row.objectsWithoutAttribute = row.objectsWithoutAttribute.value_or(0) + 1;
    if (imIsObjectSet(archive.type)) row.sets = row.sets.value_or(0) + 1;
    if (!row.first || archive.inserted < *row.first) row.first = archive.inserted;
}

void DescriptionAudit::count()
{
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

// The mark tells that a node is sorted; without it, that all its archives have entries. Some have them when a
// conversion did not come to its end, and the next one begins anew.
bool DescriptionAudit::isSorted()
{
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
    if (!archives || entered != archives || !isWrong(entries.begin()->first)) return false;
    tables.insert(archiveDescriptions, mark);
    return true;
}

// ---- Ids of descriptions -------------------------------------------------------------------------------------------

// That of its row, unless the entries of its archives agree on another one.
void DescriptionAudit::chooseIds()
{
    std::map<DescriptionKey, std::map<std::uint32_t, std::size_t>> told;
    eachArchive([&](const ArchiveObject& archive) {
        const auto [begin, end] = entries.equal_range(archive.id);
        for (auto at = begin; at != end; ++at) told[keyOf(archive)][at->second.description]++;
    });
    std::set<std::uint32_t> taken;
    std::uint32_t highest = 0;
    const auto take = [&](Described& description, std::uint32_t id) {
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
        if (description.isStored) ids[row.id.value_or(0)]++;
        const auto best =
            std::max_element(ids.begin(), ids.end(), [](const auto& a, const auto& b) { return a.second < b.second; });
        if (best == ids.end() || !take(description, best->first)) without.push_back(&description);
    }
    for (Described* const description : without) take(*description, highest + 1);
}

// ---- The rows ------------------------------------------------------------------------------------------------------

void DescriptionAudit::correctEntry(const ArchiveObject& archive)
{
    const DescribedArchive right = entryOf(archive, descriptions[keyOf(archive)].row.id.value_or(0));
    const auto [begin, end] = entries.equal_range(archive.id);
    const auto same = std::find_if(begin, end, [&right](const auto& entry) { return isSame(entry.second, right); });
    if (same != end)
        entries.erase(same);
    else if (isWrong(archive.id))
        tables.replace(describedArchives, right);
    if (same != end || !control.fix) return;
    DescribedArchive other = right; // of which only a value was wrong
    std::erase_if(entries, [&other](const auto& entry) {
        return entry.first == other.id && entry.second.description == other.description && entry.second.fs == other.fs;
    });
}

static bool hasSameCounts(const ArchiveDescription& a, const ArchiveDescription& b)
{
    return a.id == b.id && a.objects == b.objects && a.sets.value_or(0) == b.sets.value_or(0) &&
           a.objectsWithoutAttribute.value_or(0) == b.objectsWithoutAttribute.value_or(0);
}

void DescriptionAudit::correctDescriptions()
{
    for (const ArchiveDescription& row : tables.all(archiveDescriptions, node)) {
        const auto at = descriptions.find({row.text, row.owner});
        if (at == descriptions.end()) {
            if (isWrong(row.id.value_or(0))) tables.remove(archiveDescriptions, row);
            continue;
        }
        ArchiveDescription right = at->second.row;
        right.first = row.first;
        right.fsCode = row.fsCode;
        if (!hasSameCounts(row, right) && isWrong(at->second.archive)) tables.replace(archiveDescriptions, right);
        descriptions.erase(at);
    }
    for (auto& [key, description] : descriptions) {
        Filespace fs{node, description.fs};
        description.row.fsCode = tables.find(filespaces, fs) ? fs.nameCode.value_or(0) : notLookedUp;
        if (!description.row.objectsWithoutAttribute) description.row.objectsWithoutAttribute = 0;
        if (isWrong(description.archive)) tables.insert(archiveDescriptions, description.row);
    }
}

void DescriptionAudit::run()
{
    tables.each(
        describedArchives, [this](const DescribedArchive& entry) { entries.emplace(entry.id, entry); }, node);
    hasAll = isSorted();
    const bool isUnfinished =
        !hasAll && std::any_of(entries.begin(), entries.end(), [](const auto& entry) { return !entry.second.setType; });
    if (isUnfinished || tables.hasFailed()) return;
    count();
    chooseIds();
    eachArchive([this](const ArchiveObject& archive) { correctEntry(archive); });
    for (const auto& [archive, entry] : entries)
        if (isWrong(archive)) tables.remove(describedArchives, entry);
    correctDescriptions();
}

// ---- All nodes -----------------------------------------------------------------------------------------------------

static std::uint64_t printOf(const DescribedArchive& entry)
{
    return AuditSums::printOf(entry.id, entry.description, entry.fs, entry.setType.value_or(ImObject::any));
}

// Whether the node's entries must be looked at one by one.
static bool differs(AuditTables& tables, std::uint32_t node)
{
    std::uint64_t sum = 0;
    std::map<DescriptionKey, ArchiveDescription> rows, counted;
    for (const ArchiveDescription& row : tables.all(archiveDescriptions, node)) rows[{row.text, row.owner}] = row;
    ArchiveDescription mark{0 - node};
    const bool hasAll = tables.find(archiveDescriptions, mark);
    const auto count = [&](const ArchiveObject& archive) {
        ArchiveDescription& description = counted[keyOf(archive)];
        add(description, archive);
        sum += printOf(entryOf(archive, rows[keyOf(archive)].id.value_or(0)));
    };
    if (hasAll)
        tables.each(archiveObjects, count, node);
    else
        tables.each(archiveObjects, count, node, imObjectSetFs);
    tables.each(
        describedArchives, [&sum](const DescribedArchive& entry) { sum -= printOf(entry); }, node);
    for (auto& [key, row] : rows) {
        counted[key].id = row.id;
        if (!hasSameCounts(row, counted[key])) return true;
    }
    return sum != 0;
}

void imAuditDescriptions(AuditControl& control, AuditTables& tables)
{
    std::set<std::uint32_t> nodes; // that have any
    for (const auto& node : nodeDirectory.all()) {
        ArchiveDescription description, mark{0 - node->id};
        DescribedArchive entry;
        ArchiveObject ofSet;
        DescribedObject older{0 - node->id}; // they have them in another table
        if (tables.find(describedObjects, older)) continue;
        if (tables.findFirst(archiveDescriptions, description, node->id) || tables.find(archiveDescriptions, mark) ||
            tables.findFirst(describedArchives, entry, node->id) ||
            tables.findFirst(archiveObjects, ofSet, node->id, imObjectSetFs))
            nodes.insert(node->id);
    }
    for (const std::uint32_t node : nodes)
        if (!tables.hasFailed() && differs(tables, node)) DescriptionAudit(control, tables, node).run();
    const auto isOfNobody = [&](std::uint32_t node) {
        ArchiveObject archive;
        return !nodeDirectory.find(node) && !tables.findFirst(archiveObjects, archive, node);
    };
    const auto isExtra = [&](std::uint32_t node) {
        return control.found(IM_AUDIT_NODE, IM_AUDIT_NODE_FIX, static_cast<int>(node));
    };
    tables.each(archiveDescriptions, [&](const ArchiveDescription& row) {
        if (isOfNobody(row.node) && isOfNobody(0 - row.node) && isExtra(row.node))
            tables.remove(archiveDescriptions, row);
    });
    std::uint32_t last = 0;
    bool isExtraNode = false;
    tables.each(describedArchives, [&](const DescribedArchive& row) {
        if (row.node != last) isExtraNode = isOfNobody(row.node);
        last = row.node;
        if (isExtraNode && isExtra(row.node)) tables.remove(describedArchives, row);
    });
}
