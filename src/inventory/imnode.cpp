// The inventory's rows for a node, from its registration to its removal.
#include "inventory/im_private.h"
#include "output/trace.h"

// Registers and removes nodes, and tells whether the inventory has any objects. A node counts as
// registered through its row in nodeCounters. Adding and removing first lock the inventory with
// intent and then the node exclusively. Removal refuses while the node has object sets or
// filespaces, then deletes what depends on the node, and the counter row last.
static ImRc lockAlone(TmTxnDesc* txn, std::uint32_t node)
{
    if (imLockOnlyInventory(txn, LockMode::intentExclusive) != imOk) return imLockConflict;
    return imLockOnlyNode(txn, node, LockMode::exclusive);
}

ImRc imAddNodeIdAssignment(TmTxnDesc* txn, std::uint32_t node)
{
    if (lockAlone(txn, node) != imOk) return imLockConflict;
    const TbRc rc = nodeCounters.insert(txn, {node});
    return rc == tbExists ? imNodeExists : imTableRc(HERE, rc);
}

// Returns `answer` if the table has a row whose key begins with these columns.
template <typename Row, typename... Key>
static ImRc refuseIfFound(TmTxnDesc* txn, const Table<Row>& table, ImRc answer, const Key&... key)
{
    Row row;
    // With fewer key columns the search is wider, and with none it covers the whole table. Errors
    // are returned as such, so they cannot pass for an unused node.
    const TbRc rc = table.first(txn, row, key...);
    if (rc == tbNotFound) return imOk;
    if (rc) return imTableRc(HERE, rc);
    TRACE(IMDEL, "A row of %s keeps the node.", table.name);
    return answer;
}

static ImRc refuseIfUsed(TmTxnDesc* txn, std::uint32_t node)
{
    for (const ImObject type : {ImObject::objectSet, ImObject::objectSetDifference})
        if (const ImRc rc = refuseIfFound(txn, archiveObjects, imHasSets, node, imObjectSetFs, type)) return rc;
    if (const ImRc rc = refuseIfFound(txn, filespaces, imHasFilespaces, node)) return rc;
    return refuseIfFound(txn, virtualFilespaces, imHasFilespaces, node);
}

// Deletes the node's archive descriptions and their lists, in separate transactions.
static ImRc forgetDescriptions(std::uint32_t node)
{
    // Rows are stored under the node and also under its negative, which wraps: for node 5 that is
    // 4294967291.
    for (const std::uint32_t id : {node, 0 - node}) {
        ImRc rc = imRemoveAll(archiveDescriptions, id);
        if (!rc) rc = imRemoveAll(describedArchives, id);
        if (!rc) rc = imRemoveAll(describedObjects, id);
        if (rc) return rc;
    }
    return imOk;
}

ImRc imDeleteNodeId(TmTxnDesc* txn, std::uint32_t node)
{
    if (lockAlone(txn, node) != imOk) return imLockConflict;
    // This check must come before forgetDescriptions, whose deletions do not belong to `txn` and
    // would stay if the caller rolled back.
    if (const ImRc rc = refuseIfUsed(txn, node)) return rc;
    if (const ImRc rc = forgetDescriptions(node)) return rc;
    AccessRule rule;
    TbRc rc;
    // Removing a rule makes the next one the first. A failed removal must leave the loop, or the
    // same rule would be found again.
    while (!(rc = accessRules.first(txn, rule, node)))
        if (const ImRc failed = imRemoveAuthRule(txn, rule)) return failed;
    if (rc != tbNotFound) return imTableRc(HERE, rc);
    rc = nodeCounters.remove(txn, {node});
    return imTableRc(HERE, rc, imNoNode);
}

ImRc imIsAnyDataStored(TmTxnDesc* txn, bool& isStored)
{
    isStored = false;
    // The exclusive lock keeps out those who lock the inventory with intent, as lockAlone does,
    // while the three tables are searched.
    if (imLockOnlyInventory(txn, LockMode::exclusive) != imOk) return imLockConflict;
    ImRc rc = refuseIfFound(txn, backupObjects, imExists);
    if (!rc) rc = refuseIfFound(txn, archiveObjects, imExists);
    if (!rc) rc = refuseIfFound(txn, spaceManagedObjects, imExists);
    // imExists is the sign of a find here, not a failure, so it becomes imOk with `isStored` set.
    isStored = rc == imExists;
    return isStored ? imOk : rc;
}
