// MOVE NODEDATA: moves the data of nodes or filespaces within a pool or to another one.
#include "admin/fsnames.h"
#include "admin/storage/storagecommands.h"
#include "command/names.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "movement/nodemove.h"
#include "output/displayname.h"

namespace
{
struct MoveOperands {
    std::vector<std::string> nodes{};
    std::string group{};
    std::string filespaces{}, unicodeFilespaces{}, ids{};
    ImCopy copy = ImCopy::any;
    std::optional<bool> rebuilds{};
    bool hasFilespaces() const { return !filespaces.empty() || !unicodeFilespaces.empty() || !ids.empty(); }
};
} // namespace

// ---- Nodes and filespaces ------------------------------------------------------------------------------------------

static AdmRc addFilespaces(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Node& node, AdmFsNames names, ImCopy wanted,
                           std::set<std::uint32_t>& groups)
{
    if (const AdmRc rc = admReadFsNames(cmd, names)) return rc;
    const ImRc rc = admForEachFs(txn, node.id, names, [&](const Filespace& fs) {
        for (const ImCopy copy : {ImCopy::backup, ImCopy::archive, ImCopy::spaceManaged})
            if (wanted == ImCopy::any || wanted == copy) groups.insert(imGroupOf(copy, fs.id));
        outMsgf(ADM_MOVENODE_FILESPACE, cmd.name, node.name, outDisplayName(fs.name), fs.id);
        return true;
    });
    return admReplyIm(cmd, rc);
}

// "*" stands for all filespaces, or all with Unicode names. It is neither such a name nor an id.
static AdmFsNames namesOf(std::string_view item, FsNameType type)
{
    if (item != "*") return {std::string(item), type};
    return {"*", FsNameType::server, type == FsNameType::unicode ? FsCodeType::unicode : FsCodeType::both};
}

// Adds the node to the request, with the groups (see imGroupOf) of the data that moves. No groups: all its data moves.
static AdmRc addNode(const AdmCmdDesc& cmd, TmTxnDesc* txn, const Node& node, const MoveOperands& operands,
                     NodeMoveRequest& request)
{
    if (!operands.hasFilespaces() && operands.copy == ImCopy::any) {
        outMsgf(ADM_MOVENODE_ALL_FILESPACE, cmd.name, node.name);
        request.nodes[node.id];
        return RC_OK;
    }
    std::set<std::uint32_t> groups;
    const auto add = [&](const std::string& list, FsNameType type) -> AdmRc {
        if (type == FsNameType::id)
            return list.empty() ? RC_OK : addFilespaces(cmd, txn, node, namesOf(list, type), operands.copy, groups);
        std::string_view rest(list);
        for (std::string_view item; psNextListItem(rest, item);)
            if (const AdmRc rc = addFilespaces(cmd, txn, node, namesOf(item, type), operands.copy, groups)) return rc;
        return RC_OK;
    };
    if (const AdmRc rc = add(operands.hasFilespaces() ? operands.filespaces : "*", FsNameType::server)) return rc;
    if (const AdmRc rc = add(operands.unicodeFilespaces, FsNameType::unicode)) return rc;
    if (const AdmRc rc = add(operands.ids, FsNameType::id)) return rc;
    if (!groups.empty()) request.nodes[node.id] = std::move(groups);
    return RC_OK;
}

static AdmRc addNodes(const AdmCmdDesc& cmd, TmTxnDesc* txn, const MoveOperands& operands, NodeMoveRequest& request)
{
    std::vector<std::string> names;
    if (const AdmRc rc = operands.group.empty() ? admFindNodes(cmd, operands.nodes, names)
                                                : ssFindGroupMembers(cmd, txn, operands.group, names))
        return rc;
    if (operands.hasFilespaces() && (names.size() > 1 || !operands.group.empty()))
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "FILESPACE");
    for (const std::string& name : names)
        if (const auto node = nodeDirectory.find(name))
            if (const AdmRc rc = addNode(cmd, txn, *node, operands, request)) return rc;
    return request.nodes.empty() ? admNothingFits(cmd) : RC_OK;
}

// ---- Pools ---------------------------------------------------------------------------------------------------------

static AdmRc checkPools(const AdmCmdDesc& cmd, const StoragePool& from, const StoragePool& to, ImCopy copy)
{
    const PoolType type = poolTypeOf(from.id);
    if (from.strategy != Strategy::sequential)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_SEQUENTIALPOOL, from.name);
    for (const StoragePool* const pool : {&from, &to})
        if (!ssIsNative(*pool)) return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_NATIVE, pool->name);
    if (const AdmRc rc = ssCheckFormats(cmd, from, to)) return rc;
    if (type == PoolType::primary && poolTypeOf(to.id) != type)
        return admRefuse(cmd, RC_SYNTAX, ADM_STGPOOL_NOT_PRIMARYPOOL, to.name);
    if (type != PoolType::primary && from.id != to.id)
        return admTell(cmd, RC_SYNTAX, ADM_TARGET_STGPOOL_INVALID_2, to.name);
    const bool isOfBackups = copy == ImCopy::any || copy == ImCopy::backup;
    return type == PoolType::activeData && !isOfBackups ? admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG_TYPE) : RC_OK;
}

static AdmRc readPools(const AdmCmdDesc& cmd, TmTxnDesc* txn, const MoveOperands& operands, NodeMoveRequest& request)
{
    StoragePool from{request.pool}, to{request.target};
    for (const StoragePool* const pool : {&from, &to})
        if (const AdmRc rc = admDemandStorage(cmd, pool->name)) return rc;
    for (StoragePool* const pool : {&from, &to})
        if (const AdmRc rc = ssFindPool(cmd, txn, *pool)) return rc;
    if (const AdmRc rc = checkPools(cmd, from, to, operands.copy)) return rc;
    if (operands.rebuilds == true && to.strategy == Strategy::disk)
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_RECONSTRUCT);
    request.rebuilds = operands.rebuilds.value_or(true);
    return RC_OK;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc answer(const AdmCmdDesc& cmd, BfRc rc, const NodeMoveRequest& request)
{
    switch (rc) {
    case bfMovingNodes:
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_MOVENODE_INPROG, request.pool);
    case bfRestoring:
        return admRefuse(cmd, RC_NOTAVAILABLE, ADM_STGPOOL_RESTORE_INPROG, request.pool);
    default:
        return bfReplyToRun(cmd, rc, request);
    }
}

static AdmRc moveNodeData(AdmCmdDesc& cmd)
{
    MoveOperands operands;
    NodeMoveRequest request;
    if (const AdmRc rc =
            admOperands(cmd, 0, {aPatternList(operands.nodes)},
                        {{"COLLOCGROUP", aName(operands.group, ssLongestName), ADM_INV_COLLOCGRP_NAME},
                         {"FROMSTGPOOL", aName(request.pool, ssLongestName), ADM_INV_STGPOOL_NAME},
                         {"TOSTGPOOL", aName(request.target, ssLongestName), ADM_INV_STGPOOL_NAME},
                         {"FILESPACE", aText(operands.filespaces, 1024)},
                         {"UNIFILESPACE", aText(operands.unicodeFilespaces, 1024)},
                         {"FSID", aText(operands.ids, SIZE_MAX)},
                         {"TYPE", aWord<ImCopy>(operands.copy, {{"ANY", 3, ImCopy::any},
                                                                {"BACKUP", 1, ImCopy::backup},
                                                                {"ARCHIVE", 2, ImCopy::archive},
                                                                {"SPACEMANAGED", 2, ImCopy::spaceManaged}})},
                         {"MAXPROCESS", aNumber(request.processes, 1, 999)},
                         {"WAIT", aYesNo(request.waits)},
                         {"RECONSTRUCT", aYesNo(operands.rebuilds)}}))
        return rc;
    if (!operands.nodes.empty() && !operands.group.empty())
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, "COLLOCGROUP");
    if (operands.nodes.empty() && operands.group.empty()) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    if (const AdmRc rc = admNeed(cmd, {{!request.pool.empty(), "FROMSTGPOOL"}})) return rc;
    if (request.target.empty()) request.target = request.pool;
    if (const AdmRc rc = admMayWait(cmd, request.waits)) return rc;
    {
        TmTxn txn(HERE);
        if (const AdmRc rc = readPools(cmd, txn, operands, request)) return rc;
        const AdmRc failed = request.pool == request.target
                                 ? admConfirm(cmd, ADM_MOVENODE_CONF_SAMEPOOL, cmd.name, request.pool)
                                 : admConfirm(cmd, ADM_MOVENODE_CONF_INTERPOOL, cmd.name, request.pool, request.target);
        if (failed) return failed;
        if (const AdmRc rc = addNodes(cmd, txn, operands, request)) return rc;
    }
    request.command = cmd.name;
    request.out = cmd.out;
    return answer(cmd, bfBeginMoveNodeData(request), request);
}

static const AdmCommands commands{{"MOVE NODEDATA", moveNodeData}};
