// The rows of collocation groups.
#include "bitfile/bfcollgrp.h"

#include "bitfile/bf_private.h"

// Defines the tables of collocation groups and the operations on them that need locks. Groups are
// stored by name and again by id, memberships by node and again by group and node, so a change
// must keep both tables of a pair in step. One more row holds the last id given out, which has a
// lock of its own.
const Table<CollocationGroup> collocationGroups{
    "Collocation.Groups",
    1,
    {&CollocationGroup::name, &CollocationGroup::id, &CollocationGroup::description, &CollocationGroup::changed,
     &CollocationGroup::changedBy, nullptr, nullptr, nullptr, nullptr, nullptr}};
const Table<CollocationGroupName> collocationGroupNames{
    "Collocation.Group.Ids", 1, {&CollocationGroupName::id, &CollocationGroupName::name}};
const Table<CollocatedNode> collocatedNodes{"Collocation.Group.Member",
                                            1,
                                            {&CollocatedNode::node, &CollocatedNode::group, &CollocatedNode::joined,
                                             &CollocatedNode::changedBy, nullptr, nullptr, nullptr, nullptr, nullptr}};
const Table<CollocationMember> collocationMembers{
    "Collocation.Group.Member.Ids", 2, {&CollocationMember::group, &CollocationMember::node, nullptr, nullptr}};

const Table<LastCollocationGroup> lastCollocationGroups{"BF.Attributes",
                                                        1,
                                                        {&LastCollocationGroup::key, nullptr, nullptr, nullptr, nullptr,
                                                         nullptr, nullptr, nullptr, &LastCollocationGroup::id}};

static BfRc lock(TmTxnDesc* txn, LockType type, LockMode mode)
{
    return tmLock(HERE, txn, type, 0, {}, mode) != lockGranted ? bfLockConflict : bfOk;
}

BfRc bfLockCollGrpUniverse(TmTxnDesc* txn, LockMode mode) { return lock(txn, LockType::collocationGroups, mode); }

// Assigns the id of a new group, in a transaction of its own.
BfRc bfAssignCollGrpId(std::uint32_t& id)
{
    TmTxn txn(HERE);
    // Two callers that read the same last id would give it to two groups, so the lock comes before
    // the read.
    if (const BfRc rc = lock(txn, LockType::lastCollocationGroup, LockMode::exclusive)) return rc;
    LastCollocationGroup last;
    const BfRc missing = bfFetch(txn, lastCollocationGroups, last);
    if (missing && missing != bfNotFound) return missing;
    // Without a row last.id is 0, so the first group gets id 1 and the row is inserted instead of
    // updated.
    id = ++last.id;
    const BfRc rc = missing ? bfInsert(txn, lastCollocationGroups, last)
                            : bfTableRc(HERE, lastCollocationGroups.update(txn, last, &LastCollocationGroup::id));
    if (rc) return rc;
    // If the commit fails, `id` is already set but must not be used.
    return txn.end() == tmOk ? bfOk : bfAborted;
}

BfRc bfRemoveNodeFromCollGrp(TmTxnDesc* txn, std::uint32_t node)
{
    if (const BfRc rc = bfLockCollGrpUniverse(txn, LockMode::exclusive)) return rc;
    CollocatedNode member{node};
    // The fetched row also supplies the group, which the key in collocationMembers begins with.
    if (const BfRc rc = bfFetch(txn, collocatedNodes, member)) return rc == bfNotFound ? bfOk : rc;
    if (const BfRc rc = bfRemove(txn, collocatedNodes, member)) return rc;
    return bfRemove(txn, collocationMembers, {member.group, node});
}
