// Start and halt of the NFS service, its exports, and the command NFS.
#include <algorithm>
#include <map>

#include "command/change.h"
#include "command/names.h"
#include "kernel/options.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/nas.h"
#include "nas/nfs/imfsif.h"
#include "nas/nfs/nfs.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "platform/mutex.h"

// Runs the NFS service and decides which nodes' objects a client's machine may read. A client's
// address leads to a node, and the rows of the export table for that node and for "*" give its
// rights, which are kept for a few seconds under a mutex. Starting registers two RPC programs and
// always halts a running service first; halting also empties the caches of the mounts, the folder
// tree and the rights. The command NFS controls all this and changes the exports, after which the
// kept rights are forgotten.
NfsPorts nfsPorts;

// ---- Exports -------------------------------------------------------------------------------------------------------

namespace
{
struct ExportedPath { // `node` may read the objects of the node `path`; "*": all nodes
    std::string node{}, path{};
};
} // namespace
static const Table<ExportedPath> exportedPaths{"NFSExport", 2, {&ExportedPath::node, &ExportedPath::path}};

bool NfsRights::covers(const std::string& path) const
{
    // An export of "*" covers any name. Asked for "*" itself, the answer is true only if such an
    // export exists, which coversNode uses.
    return std::any_of(paths.begin(), paths.end(), [&](const std::string& one) { return one == "*" || one == path; });
}

bool NfsRights::coversNode(std::uint32_t id) const
{
    if (covers("*")) return true;
    // Number 0 and unknown nodes have no owner, so they are covered only by "*" above.
    const auto owner = id ? nodeDirectory.find(id) : nullptr;
    return owner && covers(owner->name);
}

// Of the nodes with this address, the one that was used last.
static std::string admNFSFindNodeByAddr(TmTxnDesc* txn, const std::string& client)
{
    TbRc rc;
    std::shared_ptr<const Node> last;
    for (const NodeAddress& row : nodeAddresses.scan(txn, rc, ExtendedKind::nodeAddress)) {
        // Addresses are compared as texts, so `client` must be written just as the table has it.
        // On equal access times the node found first stays.
        if (row.hostAddress != client) continue;
        const auto node = nodeDirectory.find(row.node);
        if (node && (!last || last->lastAccess < node->lastAccess)) last = node;
    }
    return last ? last->name : std::string();
}

// Appends to `rights.paths`, so the caller passes empty rights. A client without a node gets tbOk
// and no paths: that is a valid answer, which is kept like others, and not a failure to read.
static TbRc readRights(const std::string& client, NfsRights& rights)
{
    const TmTxn txn(HERE);
    if (!txn) return tbNotAvailable;
    rights.node = admNFSFindNodeByAddr(txn, client);
    TbRc rc = tbOk;
    if (rights.node.empty()) return rc;
    // Exports for the node and those for everyone add up. The same path may appear twice, which
    // does no harm to covers().
    for (const std::string& node : {rights.node, std::string("*")}) {
        for (const ExportedPath& row : exportedPaths.scan(txn, rc, node)) rights.paths.push_back(row.path);
        if (rc) return rc;
    }
    return rc;
}

namespace
{
struct KnownRights {
    NfsRights rights;
    std::uint64_t untilNs = 0;
};
} // namespace
static PkMutex mutex{"NFS clients' rights"};
static std::map<std::string, KnownRights> known GUARDED_BY(mutex); // by client

static void forgetRights()
{
    const Locked lock(mutex);
    known.clear();
}

bool nfsRightsOf(const std::string& client, NfsRights& rights)
{
    constexpr std::uint64_t momentNs = 5'000'000'000;
    constexpr std::size_t most = 1000;
    const std::uint64_t nowNs = clockMonotonicNs();
    {
        const Locked lock(mutex);
        const auto found = known.find(client);
        // Rights are used for 5 seconds after they were asked for, which spares most requests the
        // scan over the node addresses.
        if (found != known.end() && found->second.untilNs > nowNs) {
            rights = found->second.rights;
            return true;
        }
        // Bounds the memory simply: a miss that finds more than 1000 clients empties the whole
        // map, and clients are then read again as they come.
        if (known.size() > most) known.clear();
    }
    // Read without the mutex, so that a slow table does not hold up other clients. A failure is
    // not kept, and the next request tries again.
    if (readRights(client, rights) != tbOk) return false;
    const Locked lock(mutex);
    known[client] = {rights, nowNs + momentNs};
    return true;
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

static bool nfsServiceStart(OutStreamDesc* out)
{
    // Makes START on a running service a restart with empty caches, and frees the ports before
    // they are registered again.
    nfsServiceHalt();
    if (rpcRegisterService(nfsProgram, nfsPorts.nfs) != 0 || rpcRegisterService(mountProgram, nfsPorts.mount) != 0) {
        // Also takes back the first program if only the second failed, so the service runs with
        // both or not at all.
        rpcHalt();
        return false;
    }
    outTextLogf(out, NFS_STARTED);
    return true;
}

void nfsServiceHalt()
{
    // Requests have to stop first; one that still came in would fill the caches that are emptied
    // below.
    rpcHalt();
    mountForgetAll();
    imfsifHalt();
    forgetRights();
}

int nfsStart()
{
    if (!options.nearlineNfsServer) return 0;
    ExportedPath row;
    // With no export, or if the table cannot be read, the service stays off. This step returns 0
    // in these cases and after a failed start too, so NFS does not stop the server from starting;
    // START can be used later.
    if (exportedPaths.first(TmTxn(HERE), row) != tbOk) return 0;
    (void)nfsServiceStart(nullptr);
    return 0;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc showStatus(AdmCmdDesc& cmd)
{
    outPrintf(cmd.out, "  NFS Service Version 1.1 Active.~");
    mountStatus(cmd.out);
    rpcStatus(cmd.out);
    return RC_OK;
}

static AdmRc showStatistics(AdmCmdDesc& cmd)
{
    imfsifShowStatistics(cmd.out);
    return RC_OK;
}

static AdmRc startService(AdmCmdDesc& cmd) { return nfsServiceStart(cmd.out) ? RC_OK : RC_ERROR; }

static AdmRc haltService(AdmCmdDesc& cmd)
{
    nfsServiceHalt();
    outTextLogf(cmd.out, NFS_ENDED);
    return RC_OK;
}

static AdmRc showExports(AdmCmdDesc& cmd)
{
    bool isAny = false;
    TbRc rc;
    const TmTxn txn(HERE);
    if (!txn) return admReply(cmd, admServerAway);
    for (const ExportedPath& row : exportedPaths.scan(txn, rc)) {
        outPrintf(cmd.out, "%-64s %s~", row.node.c_str(), row.path.c_str());
        isAny = true;
    }
    // Tested before `isAny`, as a scan that failed at once would otherwise look like an empty
    // table.
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    return isAny ? RC_OK : admNothingFits(cmd);
}

static AdmRc changeExport(AdmCmdDesc& cmd, const ExportedPath& row, bool adds)
{
    // Names are checked only when an export is added. One whose node has since been removed can
    // thus still be deleted.
    for (const std::string& node : {row.node, row.path})
        if (adds && node != "*" && !nodeDirectory.find(node))
            return admRefuse(cmd, RC_NOTFOUND, ADM_NODE_NOT_DEFINED, node);
    const AdmRc result = admChange(cmd, [&](AdmChange& change) {
        const TbRc rc = adds ? exportedPaths.insert(change, row) : exportedPaths.remove(change, row);
        if (rc == tbNotFound) return admRefuse(cmd, RC_NOTFOUND, NFS_EXPORT_NOT_DEFINED, row.node + " " + row.path);
        change.tell(adds ? NFS_EXPORT_DEFINED : NFS_EXPORT_DELETED, row.node, row.path);
        // Adding an export that exists counts as success, so the command can be repeated.
        return admReply(cmd, rc == tbExists ? admOk : admAnswerOfTable(rc));
    });
    // Comes after the change, so that clients do not wait up to 5 seconds for it to take effect.
    forgetRights();
    return result;
}

static AdmRc nfsCommand(AdmCmdDesc& cmd)
{
    static constexpr struct {
        const char* name;
        AdmRc (*run)(AdmCmdDesc& cmd);
    } words[] = {{"STATUS", showStatus},
                 {"STATISTICS", showStatistics},
                 {"HALT", haltService},
                 {"START", startService},
                 {"EXPORTS", showExports}};
    // NFS without operands shows the status.
    std::string word = "STATUS";
    ExportedPath row;
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(word), aPattern(row.node), aPattern(row.path)})) return rc;
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    const bool adds = word == "EXPORT";
    // EXPORT and UNEXPORT need both a node and a path. With less they fall through to the refusal
    // at the end, since the table of words does not have them.
    if ((adds || word == "UNEXPORT") && !row.path.empty()) return changeExport(cmd, row, adds);
    for (const auto& known : words)
        if (word == known.name && row.node.empty()) return known.run(cmd);
    return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, word);
}

static const AdmCommands commands{{"NFS", nfsCommand}};
