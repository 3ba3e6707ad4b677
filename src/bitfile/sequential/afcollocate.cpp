// Collocation: what a sequential pool keeps together, and which volumes have some of it.
#include "bitfile/bf_private.h"
#include "bitfile/bfcollgrp.h"
#include "bitfile/bfcopy.h"
#include "storage/sequential/as.h"

static std::uint32_t groupOf(TmTxnDesc* txn, std::uint32_t node) // 0: in no group
{
    CollocatedNode member{node};
    return bfFetch(txn, collocatedNodes, member) != bfOk ? 0 : member.group;
}

static bool hasFilespace(TmTxnDesc* txn, std::uint32_t volume, const BfCluster& in)
{
    VolumeCluster row{volume, in.node, in.group};
    return bfFetch(txn, volumeClusters, row) == bfOk;
}

static bool hasNode(TmTxnDesc* txn, std::uint32_t volume, std::uint32_t node)
{
    VolumeCluster row;
    // Only the leading part of the key is given, so a row of the node for whichever filespace will
    // do.
    return volumeClusters.first(txn, row, volume, node) == tbOk;
}

static bool hasGroup(TmTxnDesc* txn, std::uint32_t volume, std::uint32_t group)
{
    TbRc rc;
    for (const VolumeCluster& one : volumeClusters.scan(txn, rc, volume))
        if (groupOf(txn, one.node) == group) return true;
    return false;
}

static std::uint32_t lastVolumeOf(TmTxnDesc* txn, const BfCluster& in)
{
    SequentialCluster row{in.pool, in.node, in.group};
    return bfFetch(txn, sequentialClusters, row) != bfOk ? 0 : row.lastVolume;
}

// Makes one number of what is kept together. Group 5 gives 2^63 + 5; node 3 with filespace 7 gives
// 3 * 2^32 + 7 = 12884901895, and without filespaces 12884901888. The top bit keeps groups apart
// from nodes as long as node numbers stay below 2^31.
static std::uint64_t numberOf(TmTxnDesc* txn, Collocation how, std::uint32_t node, std::uint32_t filespace)
{
    static constexpr std::uint64_t isGroup = std::uint64_t{1} << 63;
    if (how == Collocation::none) return 0;
    if (const std::uint32_t group = how == Collocation::group ? groupOf(txn, node) : 0) return isGroup + group;
    return (std::uint64_t{node} << 32) + (how == Collocation::filespace ? filespace : 0);
}

// Here in.group is the filespace, not the collocation group, which is looked up from the node. The
// functions returned keep the bare txn pointer, so they may be called only while that transaction
// exists.
static AsCluster clusterOf(TmTxnDesc* txn, Collocation how, const BfCluster& in)
{
    if (how == Collocation::none) return {};
    const std::uint64_t number = numberOf(txn, how, in.node, in.group);
    const std::uint32_t last = lastVolumeOf(txn, in);
    if (how == Collocation::filespace)
        return {number, last, [=](std::uint32_t volume) { return hasFilespace(txn, volume, in); }};
    // A node in no group falls through to the node's own test, just as numberOf falls back to the
    // node's number; the two choices must stay alike.
    if (const std::uint32_t group = how == Collocation::group ? groupOf(txn, in.node) : 0)
        return {number, last, [=](std::uint32_t volume) { return hasGroup(txn, volume, group); }};
    return {number, last, [txn, id = in.node](std::uint32_t volume) { return hasNode(txn, volume, id); }};
}

BfClusters::BfClusters(TmTxnDesc* txn, std::int32_t id)
{
    StoragePool pool;
    if (ssFindPool(txn, id, pool) == ssOk && pool.strategy == Strategy::sequential) how = pool.collocation;
}

std::uint64_t BfClusters::of(TmTxnDesc* txn, std::uint32_t node, std::uint32_t group)
{
    // A number is worked out once per pair and then kept, so a node that changes its group later
    // keeps its old number in this object.
    const auto [one, isNew] = known.emplace(std::pair(node, group), 0);
    if (isNew) one->second = numberOf(txn, how, node, group);
    return one->second;
}

std::uint64_t BfClusters::ofNode(TmTxnDesc* txn, std::uint32_t node) const
{
    // Filespace and no collocation both count as by node here, so the result tells nodes apart
    // even where of() gives 0.
    return numberOf(txn, how == Collocation::group ? how : Collocation::node, node, 0);
}

void bfCollocate(TmTxnDesc* txn, const StoragePool& pool, const BfCluster& in)
{
    if (pool.strategy == Strategy::sequential) asKeepTogether(txn, pool.id, clusterOf(txn, pool.collocation, in));
}
