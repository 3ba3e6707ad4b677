// The verbs by which a client describes a backup by a file server.
#include "inventory/imvfs.h"
#include "messages/admin.h"
#include "messages/node.h"
#include "node/fileservers.h"
#include "output/outmsg.h"

// Defines a filespace for the file system itself. Name, type and sizes come from the file server;
// info, delimiter and name code are copied from the filespace that the client named.
static int addFilespace(NodeSession& session, const FilerFileSystem& system, const Filespace& like, NasBackup& backup)
{
    Filespace fs{backup.node, 0, system.name, system.type.substr(0, imLongestFsType), like.info};
    fs.delimiter = like.delimiter;
    fs.nameCode = like.nameCode;
    fs.capacity = system.capacity;
    fs.occupancy = system.occupancy;
    const ImRc rc = imAddFs(*session.txn, fs);
    // The id starts at 0 and is read back after imAddFs. From here on the backup belongs to the
    // new filespace and no longer to the virtual one.
    backup.fs = fs.id;
    return rc ? nodeReasonOf(session, rc) : int{nodeOk};
}

// Finds what the filespace's name means at the file server. If a file system and a virtual filespace have that name,
// the file system is backed up, and the virtual filespace is renamed.
static int findSource(NodeSession& session, const Filespace& fs, NasBackup& backup)
{
    const std::string& name = fs.name;
    NasPlace& place = backup.place;
    const NodeFilerWork& work = *session.filerWork;
    NasFiler filer;
    std::set<std::string> taken;
    std::string newName;
    const ImRc missing = nasFindPlace(*session.txn, work.node, name, place);
    // imNotFound is the ordinary case: the name is no virtual filespace, so it cannot conflict,
    // and the file server need not be asked.
    if (missing) return missing == imNotFound ? int{nodeOk} : nodeReasonOf(session, missing);
    if (const int reason = nodeAskFiler(session, work.nodeName, filer)) return reason;
    const FilerFileSystem* const system = filer.find(name);
    if (!system) return nodeOk;
    // All names at the file server count as taken, so that the new name of the virtual filespace
    // does not run into another file system.
    for (const FilerFileSystem& one : filer.systems) taken.insert(one.name);
    outMsgf(ADM_VFS_NAME_CONFLICT_WARN, nodeSessionLabel(session), name);
    if (const ImRc rc = imAutoRenameVirtualFSMapping(work.node, name, taken, newName)) return nodeReasonOf(session, rc);
    outMsgf(NAS_VFS_RENAME_FS, nodeSessionLabel(session), name, work.nodeName, newName);
    // nasFindPlace had filled the place with the target of the virtual filespace. It is reset
    // because the name now means the file system.
    place = {name};
    return addFilespace(session, *system, fs, backup);
}

namespace
{
struct Image {
    std::uint8_t type = 0;
    std::uint64_t size = 0;
    std::uint32_t fs = 0;
    std::uint32_t classId = pmDefaultClass; // when the verb names no class
    std::string_view className{};
};
} // namespace

static int findPolicy(const NodeSession& session, const Image& image, NasBackup& backup)
{
    const PolicyPointer policy = pmOpenDomain(backup.node);
    // An empty name and DEFAULT both lead to the lookup by id. insertByNames leaves that id at
    // pmDefaultClass, so the default class is found.
    const bool isNamed = !image.className.empty() && image.className != "DEFAULT";
    const PolicyClass* const found = !policy   ? nullptr
                                     : isNamed ? policy->findClass(image.className)
                                               : policy->findClass(image.classId);
    if (!found || !found->backup) return nodeNoDestination;
    // The file server work is already bound to a pool, so a class that would store the image in
    // another one is refused.
    if (found->backup->pool != session.filerWork->pool) return nodeOtherPool;
    backup.domain = policy->name;
    backup.className = found->name;
    backup.managementClass = found->id;
    backup.copyGroup = found->backup->id;
    backup.pool = found->backup->pool;
    backup.toc = session.filerWork->toc;
    // Without a wanted table of contents the destination is not even looked up. If it is wanted
    // but has no destination, NasToc::yes fails the backup, while the remaining setting continues
    // with a warning and without a table of contents.
    if (backup.toc == NasToc::no || tocFindDestination(backup.node, found->name, backup.contents) == TocPolicy::found)
        return nodeOk;
    const bool isNeeded = backup.toc == NasToc::yes;
    outMsgf(isNeeded ? ADM_NO_TOCDEST_FAIL : ADM_NO_TOCDEST_WARN, nodeSessionLabel(session));
    backup.toc = NasToc::no;
    return isNeeded ? int{nodeNoTocPool} : int{nodeOk};
}

// Gathers everything in a local NasBackup and moves it into the session's work after the last
// check. A failure on the way leaves work.backup unset, so the client can send another insert
// without being refused for having one already.
static int addImage(NodeSession& session, const Image& image)
{
    NodeFilerWork& work = *session.filerWork;
    const auto type = static_cast<ImObject>(smObjTypeFromWire(image.type));
    if (type != ImObject::imageBase && type != ImObject::imageDelta) return nodeBadRequest;
    if (image.size == 0) return nodeNoData;
    NasBackup backup;
    backup.node = work.node;
    backup.nodeName = backup.mover = work.nodeName;
    backup.administrator = session.sess.userId;
    backup.fs = image.fs;
    backup.isFull = type == ImObject::imageBase;
    backup.occupancy = image.size;
    Filespace fs;
    if (const ImRc rc = imGetFsDefinition(*session.txn, backup.node, backup.fs, fs)) return nodeReasonOf(session, rc);
    backup.filespace = fs.name;
    // This step may change backup.fs to a newly added filespace. It therefore has to precede the
    // update of the backup's start, which must go to the filespace that is really used.
    if (const int reason = findSource(session, fs, backup)) return reason;
    if (const ImRc rc = imUpdateFsBackupStart(*session.txn, backup.node, backup.fs)) return nodeReasonOf(session, rc);
    if (const int reason = findPolicy(session, image, backup)) return reason;
    work.backup = std::move(backup);
    work.isComplete = true;
    return nodeOk;
}

static int insertByNames(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackInsNormEnhanced;
    // One piece of file server work holds one backup, so a second insert is refused.
    if (!session.filerWork->isBackup || session.filerWork->backup) return nodeRefuse(session, verb);
    Image image{verb[objType], verb[size]};
    image.className = verb[mgmtClass];
    const ImRc rc = imGetFsId(*session.txn, session.filerWork->node, std::string(verb[filespace]), image.fs);
    return rc ? nodeReasonOf(session, rc) : addImage(session, image);
}

static int insertByIds(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackInsEnhanced;
    if (!session.filerWork->isBackup || session.filerWork->backup) return nodeRefuse(session, verb);
    // The class name stays empty here, which makes findPolicy go by the id.
    return addImage(session, {verb[objType], verb[size], verb[fsId], verb[mgmtClassId]});
}

// Does nothing: the server already knows the reference.
static int doFilerReference(NodeSession& session, const Verb& verb)
{
    return session.filerWork ? int{nodeOk} : nodeRefuse(session, verb);
}

static const NodeVerbs verbs{{VB_BackInsNormEnhanced | forFilerWork, NodeRule::uncounted, insertByNames},
                             {VB_BackInsEnhanced | forFilerWork, NodeRule::uncounted, insertByIds},
                             {VB_RemoteRefNDMPBck, NodeRule::uncounted, doFilerReference}};
