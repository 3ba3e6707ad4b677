// The MOUNT protocol, by which clients get the first handle.
#include <algorithm>

#include "messages/nas.h"
#include "nas/nfs/imfsif.h"
#include "nas/nfs/nfs.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/mutex.h"

namespace
{
// Answers the calls by which a client turns a path into its first file handle, and keeps a table
// of who has mounted what. mountDispatch picks the work by procedure number. For a mount,
// openExport splits the path, checks the rights of the client's node, walks down to an object and
// records the mount; mountMnt then sends the handle. Calls run on many threads, so the table is
// reached under the mutex, and its readers work on a copy. No right is decided by the table.
enum MountStatus : std::uint32_t { // fixed: sent
    mountOk = 0,
    mountNoEntry = 2,
    mountNoAccess = 13,
    mountServerFault = 10006,
};
struct Mount {
    std::string client, path;
    unsigned uses = 0;
};
} // namespace
static constexpr std::string_view backupPath = "/kvs", archivePath = "/kvs-archive";

static PkMutex mutex{"&NFSV->mutex"};
static std::vector<Mount> mounts GUARDED_BY(mutex);

// ---- The table -----------------------------------------------------------------------------------------------------

static void insert_mount(const std::string& client, std::string_view path)
{
    constexpr std::size_t most = 1000;
    const Locked lock(mutex);
    for (Mount& mount : mounts)
        if (mount.client == client && mount.path == path) {
            mount.uses++;
            return;
        }
    // The oldest entry gives way, so clients that never unmount cannot make the table grow beyond
    // 1000.
    if (mounts.size() >= most) mounts.erase(mounts.begin());
    mounts.push_back({client, std::string(path), 1});
}

void mountForgetAll()
{
    const Locked lock(mutex);
    mounts.clear();
}

// An empty path drops the client's entries whatever their count. Otherwise one use is taken off,
// and the entry goes at zero: after two mounts of a path, the first unmount leaves uses at 1 and
// the second erases the entry.
static void mountRemove(const std::string& client, std::string_view path)
{
    const Locked lock(mutex);
    std::erase_if(mounts, [&](Mount& mount) {
        return mount.client == client && (path.empty() || (mount.path == path && --mount.uses == 0));
    });
}

static std::vector<Mount> allMounts()
{
    const Locked lock(mutex);
    return mounts;
}

void mountStatus(OutStreamDesc* out)
{
    const std::vector<Mount> all = allMounts();
    if (all.empty()) return outPrintf(out, "~** No active mounts found. **~~");
    outPrintf(out, "~%-5s %-20s %-40s~%-5s %-20s %-40s~", "REF", "MOUNT DIR", "CLIENT NAME", "---", "---------",
              "-----------");
    for (const Mount& mount : all)
        outPrintf(out, " %-5u %-20s %-40s~", mount.uses, mount.path.c_str(), mount.client.c_str());
    outPrintf(out, "== Number of active mounts: %zu ==~~", all.size());
}

// ---- Procedures ----------------------------------------------------------------------------------------------------

// Splits a path such as "/kvs/NODE1/filespace-1" into the root of its tree and the part in the tree.
static bool splitPath(std::string_view path, std::uint64_t& root, std::string_view& inside)
{
    // The longer root is tested first, because "/kvs-archive" also starts with "/kvs".
    const bool isArchive = path.starts_with(archivePath);
    if (!isArchive && !path.starts_with(backupPath)) return false;
    root = isArchive ? kvsArchiveRoot : kvsBackupRoot;
    path.remove_prefix(isArchive ? archivePath.size() : backupPath.size());
    // What follows the root must be nothing or a slash: "/kvsold" leaves "old" and is refused.
    if (!path.empty() && !path.starts_with('/')) return false;
    if (!path.empty()) path.remove_prefix(1);
    inside = path;
    return true;
}

static std::string_view nextFolder(std::string_view& path)
{
    const std::string_view next = path.substr(0, path.find('/'));
    // The slash goes too, but the last name has none behind it, and remove_prefix() must not pass
    // the end: "a/b" leaves "b", then "b" leaves nothing.
    path.remove_prefix(std::min(next.size() + 1, path.size()));
    return next;
}

static MountStatus openExport(const RpcCall& call, std::string_view path, std::uint64_t& object)
{
    constexpr std::size_t longestPath = 1024;
    std::string_view inside;
    if (path.size() > longestPath) return mountServerFault;
    if (!splitPath(path, object, inside)) return mountNoEntry;
    const std::string node(inside.substr(0, inside.find('/')));
    NfsRights rights;
    if (!nfsRightsOf(call.client, rights)) return mountServerFault;
    if (rights.node.empty()) return mountNoAccess;
    // A path to the root of a tree names no node, so the client needs rights to "*".
    if (!rights.covers(node.empty() ? "*" : node)) {
        outMsgf(ADM_NFS_MATCHING_EXPORT_NOT_FOUND, rights.node);
        return mountNoAccess;
    }
    while (!inside.empty()) {
        const std::string_view folder = nextFolder(inside);
        if (folder.empty()) continue;
        // The folder found becomes the parent for the next name. ".." is refused, so a path cannot
        // climb back up.
        if (folder == ".." || !lookupInParent(object, folder, object)) return mountNoEntry;
    }
    insert_mount(call.client, path);
    return mountOk;
}

static void mountMnt(RpcCall& call)
{
    constexpr std::uint32_t authUnix = 1, authNone = 0;
    std::uint64_t object = 0;
    const MountStatus status = openExport(call, call.arguments.text(), object);
    call.results.number(status);
    // The 2 counts the kinds of credentials that follow it.
    if (status == mountOk) call.results.text(nfsHandleOf(object)).number(2).number(authUnix).number(authNone);
}

static void mountDump(RpcCall& call)
{
    constexpr std::size_t roomLeft = 8192;
    for (const Mount& mount : allMounts()) {
        if (call.results.bytes.size() + mount.client.size() + mount.path.size() > roomLeft) break;
        call.results.number(true).text(mount.client).text(mount.path);
    }
    call.results.number(false);
}

static RpcResult mountDispatch(RpcCall& call)
{
    enum : std::uint32_t { null = 0, mnt = 1, dump = 2, unmount = 3, unmountAll = 4, exports = 5 };
    switch (call.procedure) {
    case null:
        return rpcDone;
    case mnt:
        mountMnt(call);
        break;
    case dump:
        mountDump(call);
        break;
    case unmount:
        // mountRemove() takes an empty path to mean every path of the client, so an unmount
        // without a path must not reach it.
        if (const std::string_view path = call.arguments.text(); !path.empty()) mountRemove(call.client, path);
        break;
    case unmountAll:
        mountRemove(call.client, {});
        break;
    case exports:
        // One export with one group, then the ends of the group list and of the export list. The
        // archive tree is not listed, though openExport() accepts it.
        call.results.number(true).text(backupPath).number(true).text("ro=*").number(false).number(false);
        break;
    default:
        return rpcNoProcedure;
    }
    return call.arguments.isComplete() ? rpcDone : rpcBadArguments;
}

const RpcProgram mountProgram{"MOUNT", 100005, 1, 3, mountDispatch};
