// The verbs by which a client describes a restore from a file server's images.
#include "inventory/imbackupquery.h"
#include "inventory/imgroups.h"
#include "inventory/imtoc.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/node.h"
#include "node/fileservers.h"
#include "node/toc.h"
#include "output/outmsg.h"

// ---- Single files --------------------------------------------------------------------------------------------------

// Adds a file unless it is in another image than the wanted one; 0: in any.
static int addFile(const NodeSession& session, std::uint32_t contents, ImTocObject& shown, std::uint64_t wanted = 0)
{
    TocFile file;
    if (const TocRc rc = tocGetObjInfo(contents, session.sess.nodeId, shown, file)) return nodeReasonOfToc(session, rc);
    // The image is known after the lookup above. A file from another image is skipped without an
    // error, which lets addBase offer every version of a folder and keep those of the base.
    if (wanted && shown.image != wanted) return nodeOk;
    session.filerWork->restore.chosen[shown.image].push_back(
        {file.path + file.name, file.isDirectory, file.number, file.position});
    return nodeOk;
}

// A differential image has only the changed files of a folder. So the folder is also restored from the image's base.
static int addBase(const NodeSession& session, std::uint32_t contents, const ImTocObject& folder)
{
    std::uint64_t base, delta;
    ImRc rc = imResolveDeltaBase(*session.txn, folder.image, base, delta);
    // Without a delta the image stands alone, and there is no base to add.
    if (rc || !delta) return nodeReasonOf(session, rc);
    // The table of contents is shown in a transaction of its own, and the query below reads from
    // that one, not from the session's.
    TmTxn loaded(HERE);
    if (!loaded) return nodeNoMemory;
    if (const TocRc failed = tocShowSet(contents, session.sess.nodeId, loaded)) return nodeReasonOfToc(session, failed);
    ImBackupsWanted wanted{.node = folder.node, .fs = folder.fs};
    wanted.types = static_cast<ImBackupTypes>(ImObject::directory);
    wanted.high = folder.high;
    wanted.low = folder.low;
    ImBackupQuery query(loaded, {folder.node}, std::move(wanted));
    while (!(rc = query.next())) {
        const BackupObject& row = query.row();
        ImTocObject version{row.node, row.fs, row.state, row.type, row.high, row.low, row.copyGroup, row.id};
        if (const int reason = addFile(session, contents, version, base)) return reason;
    }
    // The loop ends on the first nonzero code. imEnd means that all versions were seen; anything
    // else is a failure.
    return rc == imEnd ? int{nodeOk} : nodeReasonOf(session, rc);
}

// Replaces a pattern for everything in a folder by the folder itself.
static void nameFolder(ImTocObject& shown)
{
    if (!shown.low.starts_with(anyCharacters)) return;
    const std::string tag(unicodeTag), path(withoutUnicodeTag(shown.high));
    // Splits the path at its last component, ignoring slashes at the end. For "/home/docs/", end
    // is 9 and slash is 5, so high becomes "/home/" and low "docs", each with the tag added again.
    // The root "/" has no last component and stays a pattern.
    const std::size_t end = path.find_last_not_of('/');
    const std::size_t slash = path.rfind('/', end);
    if (end == path.npos || slash == path.npos) return;
    shown.high = path.substr(0, slash + 1) + tag;
    shown.low = path.substr(slash + 1, end - slash) + tag;
}

static int doImageObjRtrv(NodeSession& session, const Verb& verb)
{
    using namespace vb::ImageObjRtrv;
    if (!session.filerWork || session.filerWork->isBackup) return nodeRefuse(session, verb);
    NasRestore& restore = session.filerWork->restore;
    restore.node = session.filerWork->node;
    const std::uint32_t contents = verb[tocSetToken];
    // The first verb sets the filespace of the restore, and later verbs must name the same one.
    if (contents == 0 || (restore.fs && restore.fs != verb[fsId])) return nodeBadRequest;
    restore.fs = verb[fsId];
    ImTocObject shown{restore.node, restore.fs, static_cast<ImState>(verb[state]),
                      static_cast<ImObject>(smObjTypeFromWire(verb[objType]))};
    shown.high = verb[hl];
    shown.low = verb[ll];
    shown.id = verb[objId];
    // The folder has to be named before addFile looks it up, because the lookup is for a single
    // object and not for a pattern.
    nameFolder(shown);
    if (const int reason = addFile(session, contents, shown)) return reason;
    // addBase relies on shown.image, which is not set in this function. So addFile, which passes
    // the object by reference to the lookup, has to come first.
    return shown.type == ImObject::directory ? addBase(session, contents, shown) : int{nodeOk};
}

// ---- Whole images --------------------------------------------------------------------------------------------------

// Finds the image that the client wants as a whole. The image must belong to the file server that is to restore it.
static int restoreImage(NodeSession& session, const Verb& verb)
{
    NasRestore& restore = session.filerWork->restore;
    const std::span<std::byte> ids = verb[vb::ObjRtrv::objIds];
    StoredObject image;
    if (session.filerWork->isBackup) return nodeRefuse(session, verb);
    // An id takes eight bytes. The first id in the list is used, and further ones are ignored.
    if (ids.size() < 8) return nodeNoData;
    ImRc rc = imGetObject(*session.txn, be64(&ids[0]), image);
    // An image of another node is treated as one that does not exist, so the client gets
    // nodeNoBase in both cases. The later steps run only while rc is 0.
    if (!rc && image.node != session.filerWork->node) rc = imNotFound;
    if (!rc) rc = imResolveDeltaBase(*session.txn, image.id, restore.base, restore.delta);
    restore.fs = image.fs;
    return rc == imNotFound ? int{nodeNoBase} : nodeReasonOf(session, rc);
}

// ---- The destination -----------------------------------------------------------------------------------------------

static int findDestination(const NodeSession& session, const std::string& name, NasPlace& place)
{
    NasFiler filer;
    const ImRc rc = nasFindPlace(*session.txn, session.filerWork->node, name, place);
    if (rc) return rc == imNotFound ? int{nodeOk} : nodeReasonOf(session, rc);
    if (const int reason = nodeAskFiler(session, session.filerWork->nodeName, filer)) return reason;
    // A name that is both a virtual filespace and a file system is ambiguous. A backup solves this
    // by renaming the virtual filespace, but a restore is refused, since it could write to the
    // wrong place.
    if (!filer.find(name)) return nodeOk;
    outMsgf(ADM_VFS_NAME_CONFLICT_FAIL, nodeSessionLabel(session), name);
    return nodeBadRequest;
}

// Completes the description that the other verbs began: it reads the filespace, the base and the
// chosen files that they left in the work. It therefore has to come after them.
static int doRemoteRefNDMPRst(NodeSession& session, const Verb& verb)
{
    if (!session.filerWork || session.filerWork->isBackup) return nodeRefuse(session, verb);
    NodeFilerWork& work = *session.filerWork;
    NasRestore& restore = work.restore;
    std::string destination(verb[vb::RemoteRefNDMPRst::dstFilespace]);
    restore.node = work.node;
    restore.nodeName = restore.mover = work.nodeName;
    restore.administrator = session.sess.userId;
    ImRc rc = imGetFsName(*session.txn, restore.node, restore.fs, restore.filespace);
    if (!rc) rc = nasFindPlace(*session.txn, restore.node, restore.filespace, restore.source);
    // imNotFound is accepted because a filespace need not have a mapping to a place.
    if (rc && rc != imNotFound) return nodeReasonOf(session, rc);
    // Without a destination the data goes back to the filespace it came from.
    if (destination.empty()) destination = restore.filespace;
    if (const int reason = findDestination(session, destination, restore.place)) return reason;
    // The work is ready once there is a whole image or at least one chosen file. Otherwise the
    // verb still returns nodeOk, but the work stays incomplete.
    work.isComplete = restore.base || !restore.chosen.empty();
    return nodeOk;
}

static const NodeVerbs verbs{{VB_ObjRtrv | forFilerWork, NodeRule::uncounted, restoreImage},
                             {VB_ImageObjRtrv, NodeRule::uncounted, doImageObjRtrv},
                             {VB_RemoteRefNDMPRst, NodeRule::uncounted, doRemoteRefNDMPRst}};
