// The audit of filespaces and of other information about nodes.
#include "accounts/accounts.h"
#include "accounts/node.h"
#include "inventory/audit/imaudit_private.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"

namespace
{
// Repairs the filespace rows that objects still refer to, then the tables that depend on them:
// names, access rules, virtual filespaces and counters. run() loads all filespaces into a map,
// restores or drops rows there and in the table together, and then uses the map as the reference
// for the remaining checks. The set of used keys comes from the caller and only suggests where
// objects are; isUsed() looks again in the object tables before anything relies on it. Changes are
// made only where found() allows them.
class FilespaceAudit
{
public:
    FilespaceAudit(AuditControl& control, AuditTables& tables, const std::set<FsKey>& used)
        : control(control), tables(tables), used(used)
    {
    }
    void run();

private:
    bool isUsed(const FsKey& key);
    bool isWrong(const FsKey& key)
    {
        return control.found(IM_AUDIT_FILESPACE_NOT_FOUND, IM_AUDIT_FILESPACE_NOT_FOUND_FIX, key.fs,
                             admNodeNameForId(key.node));
    }
    bool hasFiles(std::uint32_t node)
    {
        // The bounds 0 and UINT32_MAX enclose every filespace number of the node, since the keys
        // are searched by node and then by filespace.
        return std::any_of(used.lower_bound({node, 0}), used.upper_bound({node, UINT32_MAX}),
                           [this](const FsKey& key) { return isUsed(key); });
    }
    bool isOfNobody(std::uint32_t node)
    {
        // The report comes last in the condition, so it is made only for a node that is unknown
        // and has no files. True therefore also means that the caller may remove the row.
        return !nodeDirectory.find(node) && !hasFiles(node) && control.found(IM_AUDIT_NODE, IM_AUDIT_NODE_FIX, node);
    }
    void restore(const FsKey& key);
    std::string newName(std::uint32_t node);
    void checkNames();
    void checkCounters();
    void checkNodes();

    AuditControl& control;
    AuditTables& tables;
    const std::set<FsKey>& used;
    // The working copy of the table; whoever inserts or removes a filespace row must change both.
    std::map<FsKey, Filespace> all{};
};
} // namespace

// ---- Filespaces ----------------------------------------------------------------------------------------------------

// Whether the filespace still has objects.
bool FilespaceAudit::isUsed(const FsKey& key)
{
    BackupObject backup;
    ArchiveObject archive;
    SpaceManagedObject migrated;
    return used.contains(key) && (tables.findFirst(backupObjects, backup, key.node, key.fs) ||
                                  tables.findFirst(archiveObjects, archive, key.node, key.fs) ||
                                  tables.findFirst(spaceManagedObjects, migrated, key.node, key.fs));
}

std::string FilespaceAudit::newName(std::uint32_t node)
{
    std::string name = "UNKNOWN";
    FilespaceName row{node, name};
    for (int number = 0; tables.find(filespaceNames, row); number++) {
        const std::string digits = std::to_string(number);
        // The number replaces the end of the word to keep seven characters: 0 gives UNKNOW0 and 12
        // gives UNKNO12. At least the U remains, so only numbers of seven or more digits make the
        // name longer.
        name = std::string("UNKNOWN").substr(0, 7 - std::min<std::size_t>(digits.size(), 6)) + digits;
        row = {node, name};
    }
    return name;
}

void FilespaceAudit::restore(const FsKey& key)
{
    if (!isWrong(key)) return;
    Filespace fs{key.node, key.fs};
    // The table of names may still know what the filespace was called; a made-up name is used only
    // if it does not.
    for (const FilespaceName& row : tables.all(filespaceNames, key.node))
        if (row.id == key.fs) fs.name = row.name;
    if (fs.name.empty()) fs.name = newName(key.node);
    fs.type = " ";
    fs.delimiter = '/';
    if (hasUnicodeTag(fs.name)) fs.nameCode = 0x7000;
    // the filespace's row may be stored under a wrong key
    const auto moved = std::find_if(all.begin(), all.end(), [&](const auto& other) {
        const bool isNear = other.first.node == key.node || other.first.fs == key.fs;
        // A row counts as misplaced if it has the same name, shares the node or the filespace
        // number, and has no objects of its own. If 5/3 has objects but no row, an unused 5/8 with
        // the same name is moved to 5/3.
        return isNear && other.second.name == fs.name && !isUsed(other.first);
    });
    if (moved != all.end()) {
        tables.remove(filespaces, moved->second);
        // Taking over the old row keeps its type, delimiter and other values in place of the
        // defaults set above. It must be copied before the erase, which ends the iterator.
        fs = moved->second;
        fs.node = key.node;
        fs.id = key.fs;
        all.erase(moved);
    }
    tables.insert(filespaces, fs);
    all[key] = fs;
}

// Compares the table of filespace names with the filespaces.
void FilespaceAudit::checkNames()
{
    const auto hasName = [this](const FilespaceName& row) {
        const auto fs = all.find({row.node, row.id});
        return fs != all.end() && fs->second.name == row.name;
    };
    for (const auto& [key, fs] : all) {
        const FilespaceName right{key.node, fs.name, key.fs};
        FilespaceName row = right;
        const bool isFound = tables.find(filespaceNames, row);
        // A row that leads to another filespace with the same name is accepted. If 3 and 4 share a
        // name, one row serves both, and demanding its own id for each would make them overwrite
        // each other.
        if (!(isFound && hasName(row)) && isWrong(key)) tables.replace(filespaceNames, right);
    }
    // Runs after the loop above, which gives rows with a wrong id the right one under the same
    // name. What still does not match a filespace has no use.
    tables.each(filespaceNames, [&](const FilespaceName& row) {
        if (!hasName(row) && isWrong({row.node, row.id})) tables.remove(filespaceNames, row);
    });
}

// ---- Numbers -------------------------------------------------------------------------------------------------------

void FilespaceAudit::checkCounters()
{
    std::map<std::uint32_t, NodeCounters> highest;
    // The next number is one above the highest in use: filespaces 2 and 7 give 8.
    for (const auto& [key, fs] : all) highest[key.node].nextFs = std::max(highest[key.node].nextFs, key.fs + 1);
    tables.each(accessRules, [&](const AccessRule& row) {
        highest[row.node].nextRule = std::max(highest[row.node].nextRule, row.number + 1);
    });
    tables.each(archiveDescriptions, [&](const ArchiveDescription& row) {
        std::optional<std::uint32_t>& next = highest[row.node].nextDescription;
        next = std::max(next.value_or(1), row.id.value_or(0) + 1);
    });
    for (const auto& node : nodeDirectory.all()) {
        const auto id = static_cast<int>(node->id);
        NodeCounters right = highest[node->id], row{node->id};
        // The map creates an empty element for a node without filespaces, rules or descriptions,
        // so the node number has to be set here.
        right.node = node->id;
        if (!tables.find(nodeCounters, row)) {
            if (control.found(IM_AUDIT_ASSIGNMENT, IM_AUDIT_ASSIGNMENT_FIX, id)) tables.insert(nodeCounters, right);
            continue;
        }
        const NodeCounters before = row;
        // Counters are only ever raised, since a higher one merely skips numbers. The counter for
        // descriptions is used only when a whole row is missing and is not compared here.
        if (row.nextFs < right.nextFs && control.found(IM_AUDIT_FS_HWM, IM_AUDIT_FS_HWM_FIX, id))
            row.nextFs = right.nextFs;
        if (row.nextRule < right.nextRule && control.found(IM_AUDIT_AUTH_HWM, IM_AUDIT_AUTH_HWM_FIX, id))
            row.nextRule = right.nextRule;
        const auto values = [](const NodeCounters& of) { return std::tie(of.nextFs, of.nextRule); };
        if (values(row) != values(before)) tables.replace(nodeCounters, row);
    }
}

// ---- Rows without a node -------------------------------------------------------------------------------------------

void FilespaceAudit::checkNodes()
{
    tables.each(nodeCounters, [this](const NodeCounters& row) {
        if (isOfNobody(row.node)) tables.remove(nodeCounters, row);
    });
    tables.each(virtualFilespaces, [this](const VirtualFilespace& row) {
        if (isOfNobody(row.node)) tables.remove(virtualFilespaces, row);
    });
    // files of an unknown node are kept
    for (auto at = used.begin(); at != used.end(); at = used.upper_bound({at->node, UINT32_MAX}))
        if (!nodeDirectory.find(at->node) && hasFiles(at->node)) control.found(IM_AUDIT_NODE, at->node);
    tables.each(accessRules, [this](const AccessRule& row) {
        // A rule with filespace 0 needs only a known node; any other must name a filespace that is
        // in the map after the repairs.
        const bool isGood = nodeDirectory.find(row.node) && (!row.fs || all.contains({row.node, row.fs}));
        if (!isGood && control.found(IM_AUDIT_AUTH_RULE, IM_AUDIT_AUTH_RULE_FIX, row.node, row.fs))
            tables.write([&row](TmTxnDesc* txn) { return imRemoveAuthRule(txn, row); });
    });
}

void FilespaceAudit::run()
{
    control.tell(IM_AUDITFS_BEGIN);
    tables.each(filespaces, [this](const Filespace& row) { all[{row.node, row.id}] = row; });
    // Restoring comes before the removal below, because a misplaced row may lie under an unknown
    // node, and removing it first would lose the values that restore() takes over.
    for (const FsKey& key : used)
        if (!all.contains(key) && nodeDirectory.find(key.node) && isUsed(key)) restore(key);
    for (auto at = all.begin(); at != all.end();) {
        // An unused filespace of a known node is kept; only those of nodes that are unknown and
        // have no files are dropped.
        const bool isExtra = !isUsed(at->first) && isOfNobody(at->first.node);
        if (isExtra) tables.remove(filespaces, at->second);
        at = isExtra ? all.erase(at) : std::next(at);
    }
    // The map is changed without asking whether the write succeeded, so after a failure it may not
    // match the table and must not serve as the reference.
    if (tables.hasFailed()) return;
    checkNames();
    checkNodes();
    checkCounters();
}

void imAuditFilespaces(AuditControl& control, AuditTables& tables, const std::set<FsKey>& used)
{
    FilespaceAudit(control, tables, used).run();
}
