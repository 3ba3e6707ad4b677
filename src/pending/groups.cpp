// Groups are not built yet. Until then nobody makes any, so these find none; one that is there makes them fail.
#include "inventory/im_private.h"
#include "inventory/imgroups.h"
#include "pending/pending.h"

// Reached from failIfGrouped() when a row exists. The diagnostic names this function, not the one
// that was called.
PENDING(ImRc, deletionOfGroups, (), imInternal)
PENDING(ImRc, imDeleteArchDescriptionEntries, (tmTxnDesc*, const ArchiveObject&, bool), imInternal)

template <typename Row> static ImRc failIfGrouped(tmTxnDesc* txn, const Table<Row>& table, const ImGroupMember& object)
{
    // Looks for a first row with the object's node, file space and id. No row gives imOk, a table
    // error gives its own code, and a row that is found gives imInternal.
    Row row;
    const int rc = table.first(txn, row, object.node, object.fs, object.id);
    return rc == tbNotFound ? imOk : rc ? imTableRc(HERE, rc, DIAG_TB_FETCH, table) : deletionOfGroups();
}

// For the two deletions of a member: imOk, which means no row, becomes imNotFound. Errors pass
// unchanged.
static ImRc notFound(ImRc rc) { return rc ? rc : imNotFound; }

ImRc ImDeleteGroupMember(tmTxnDesc* txn, const ImGroupMember& member)
{
    return notFound(failIfGrouped(txn, groupLeaders, member));
}
ImRc ImGetPeerLeaders(tmTxnDesc* txn, const ImGroupMember& member, std::vector<std::uint64_t>& leaders)
{
    // Emptied first, so the caller does not take old entries for leaders.
    leaders.clear();
    return failIfGrouped(txn, groupLeaders, member);
}
ImRc ImDeleteDependents(tmTxnDesc* txn, const ImGroupMember& leader, bool, std::uint32_t&)
{
    return failIfGrouped(txn, groupMembers, leader);
}
ImRc ImDeleteObjectGroupMember(tmTxnDesc* txn, const ImGroupMember& member)
{
    return notFound(failIfGrouped(txn, mixedGroupLeaders, member));
}
ImRc ImDeleteObjectGroupDependents(tmTxnDesc* txn, const ImGroupMember& leader, bool, std::uint32_t&)
{
    return failIfGrouped(txn, mixedGroupMembers, leader);
}
