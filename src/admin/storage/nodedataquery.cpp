// QUERY NODEDATA: the sequential volumes that have data of given nodes.
#include <algorithm>

#include "admin/admquery.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfcollgrp.h"
#include "bitfile/bfquery.h"
#include "command/names.h"
#include "kernel/pattern.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/output.h"

namespace
{
struct Wanted {
    std::vector<std::string> nodes{};
    std::string group{}, pool = "*", volume = "*";
};
struct Share {
    std::string node{}, volume{}, pool{};
    std::uint64_t bytes = 0;
};
} // namespace

static constexpr AdmColumn<Share> columns[] = {
    {{HD_NODE_NAME, 16}, inAll, [](const Share& s) -> Cell { return s.node; }},
    {{HD_VOL_NAME, 30}, inAll, [](const Share& s) -> Cell { return s.volume; }},
    {{HD_STGPOOL_NAME, 16}, inAll, [](const Share& s) -> Cell { return s.pool; }},
    {{HD_OCCUPIED_MB, 8, alignCentre},
     inAll,
     [](const Share& s) { return Cell(static_cast<double>(s.bytes) / (1 << 20), 2); }},
};

static AdmRc checkPool(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name)
{
    StoragePool pool{name};
    if (textHasWildcards(name)) return RC_OK;
    if (const AdmRc rc = ssFindPool(cmd, txn, pool)) return rc;
    if (pool.strategy == Strategy::sequential) return RC_OK;
    return admRefuse(cmd, RC_NOTFOUND, ADM_STGPOOL_NOT_SEQUENTIALPOOL, name);
}

AdmRc ssFindGroupMembers(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name,
                         std::vector<std::string>& found)
{
    CollocationGroup group{name};
    if (const BfRc rc = bfLockCollGrpUniverse(txn, LockMode::shared)) return admBitfileReply(cmd, rc);
    TbRc rc = collocationGroups.fetch(txn, group);
    if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, ADM_COLLOCGRP_NOT_DEFINED, name);
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    for (const CollocationMember& row : collocationMembers.scan(txn, rc, group.id))
        if (const auto node = nodeDirectory.find(row.node)) found.push_back(node->name);
    std::sort(found.begin(), found.end());
    return admReply(cmd, admAnswerOfTable(rc));
}

static AdmRc showVolumes(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name,
                         const std::vector<VolumeView>& volumes, AdmTable<Share>& table)
{
    const auto node = nodeDirectory.find(name);
    for (const VolumeView& volume : volumes) {
        if (!node || volume.strategy != Strategy::sequential) continue;
        Share share{name, volume.name, volume.poolName};
        TbRc rc;
        for (const VolumeCluster& row : volumeClusters.scan(txn, rc, volume.id, node->id)) share.bytes += row.bytes;
        if (rc) return admReply(cmd, admAnswerOfTable(rc));
        if (share.bytes) table.put(share);
    }
    return RC_OK;
}

static AdmRc queryNodeData(AdmCmdDesc& cmd)
{
    Wanted wanted;
    if (const AdmRc rc = admOperands(cmd, 0, {aPatternList(wanted.nodes)},
                                     {{"COLLOCGROUP", aName(wanted.group, ssLongestName), ADM_INV_COLLOCGRP_NAME},
                                      {"STGPOOL", aPattern(wanted.pool)},
                                      {"VOLUME", aText(wanted.volume, SIZE_MAX)}}))
        return rc;
    if (wanted.nodes.empty() == wanted.group.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_INV_NODE_COLLGRP);
    TmTxn txn(HERE);
    std::vector<std::string> names;
    std::vector<VolumeView> volumes;
    if (const AdmRc rc = checkPool(cmd, txn, wanted.pool)) return rc;
    if (const AdmRc rc = wanted.group.empty() ? admFindKnownNodes(cmd, wanted.nodes, names)
                                              : ssFindGroupMembers(cmd, txn, wanted.group, names))
        return rc;
    VolumeFilter filter;
    filter.pool = wanted.pool;
    if (const AdmRc rc = ssFindVolumes(cmd, wanted.volume, filter, volumes)) return rc;
    AdmTable<Share> table(cmd, columns, AdmFormat::standard);
    for (const std::string& name : names)
        if (const AdmRc rc = showVolumes(cmd, txn, name, volumes, table)) return rc;
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{{"QUERY NODEDATA", queryNodeData}};
