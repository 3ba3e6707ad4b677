// Tells the audit of stored files which objects exist, and where they belong.
#include <unordered_set>

#include "bitfile/bfinventory.h"
#include "bitfile/bftables.h"
#include "inventory/audit/imaudit_private.h"
#include "inventory/imaudit.h"

namespace
{
// Answers whether a stored file still has an object, and to which node and group it belongs. An id
// is first looked up in the table by id; if that fails, the tables by name are read for the given
// node and group, so an object that has lost one of its rows still counts. These ids are kept for
// the last node and group only, so questions are cheapest when asked group by group.
class InventoryOwners final : public AuditOwners
{
public:
    explicit InventoryOwners(AuditTables& tables) : tables(tables) {}
    bool has(std::uint64_t id, std::uint32_t node, std::uint32_t group) override;
    bool findCluster(std::uint64_t bitfile, std::uint32_t& node, std::uint32_t& group) override;

private:
    void readCluster(std::uint32_t node, std::uint32_t group);

    AuditTables& tables;
    std::uint32_t lastNode = 0, lastGroup = 0;
    std::unordered_set<std::uint64_t> ofLast{}; // the objects of lastNode in lastGroup
};
} // namespace

// The result keeps a reference to tables, which must outlive it.
std::unique_ptr<AuditOwners> imAuditOwners(AuditTables& tables) { return std::make_unique<InventoryOwners>(tables); }

// Reads the ids of a node's objects that are in the group; see imGroupOf.
void InventoryOwners::readCluster(std::uint32_t node, std::uint32_t group)
{
    lastNode = node;
    lastGroup = group;
    ofLast.clear();
    const auto keep = [this](const auto& object) { ofLast.insert(object.id); };
    static constexpr std::uint32_t archives = 0x4000'0000, spaceManaged = 0x8000'0000;
    // This bit must be tested first, because a negated filespace id can have the archive bit too:
    // filespace 3 gives 0xFFFFFFFD, and subtracting that from 0 gives 3 again. An archive group
    // for filespace 3 is 0x40000003.
    if (group & spaceManaged)
        tables.each(
            spaceManagedObjects,
            [&](const SpaceManagedObject& object) {
                if (object.fs == 0 - group) keep(object);
            },
            node);
    else if (group == 0)
        tables.each(backupObjects, keep, node, imObjectSetFs); // tables of contents
    else if (group & archives)
        tables.each(archiveObjects, keep, node, group & ~archives);
    else
        tables.each(backupObjects, keep, node, group);
}

bool InventoryOwners::has(std::uint64_t id, std::uint32_t node, std::uint32_t group)
{
    StoredObject object{id};
    // A failed table must not make a file look as if it had no owner.
    if (tables.find(storedObjects, object) || tables.hasFailed()) return true;
    if (node != lastNode || group != lastGroup) readCluster(node, group);
    return ofLast.contains(id);
}

bool InventoryOwners::findCluster(std::uint64_t bitfile, std::uint32_t& node, std::uint32_t& group)
{
    std::vector<std::uint64_t> ids{bitfile};
    // The file may be an aggregate, whose objects are known under the ids of its members. The
    // first id with a stored row decides for the whole file.
    for (const AggregateMember& member : tables.all(aggregateMembers, bitfile)) ids.push_back(member.file);
    for (const std::uint64_t id : ids) {
        StoredObject object{id};
        if (!tables.find(storedObjects, object)) continue;
        node = object.node;
        group = object.fs < imObjectSetFs ? imGroupOf(object.copy, object.fs) : 0;
        return true;
    }
    return false;
}
