// The verbs by which a client describes a backup by a file server.
#include "inventory/imvfs.h"
#include "messages/admin.h"
#include "messages/node.h"
#include "node/smfilers.h"
#include "output/outmsg.h"

// Makes a filespace for a file system of the file server: name, type and sizes come from there,
// while info, delimiter and name code are taken from `like`, the filespace that had the name until
// now. The type is cut to the longest that a filespace can hold.
static int addFilespace(NodeSession& node, const FilerFileSystem& system, const Filespace& like, NasBackup& backup)
{
    Filespace fs{backup.node, 0, system.name, system.type.substr(0, imLongestFsType), like.info};
    fs.delimiter = like.delimiter;
    fs.nameCode = like.nameCode;
    fs.capacity = system.capacity;
    fs.occupancy = system.occupancy;
    const ImRc rc = imAddFs(*node.txn, fs);
    // Set even when adding failed. That does no harm, as addImage then drops its local `backup`.
    backup.fs = fs.id;
    return rc ? nodeReasonOf(node, rc) : int{nodeOk};
}

// Finds what the filespace's name means at the file server. If a file system and a virtual filespace have that name,
// the file system is backed up, and the virtual filespace is renamed.
static int findSource(NodeSession& node, const Filespace& fs, NasBackup& backup)
{
    const std::string& name = fs.name;
    NasPlace& place = backup.place;
    const NodeFilerWork& work = *node.filerWork;
    NasFiler filer;
    std::set<std::string> taken;
    std::string newName;
    const ImRc missing = nasFindPlace(*node.txn, work.node, name, place);
    // Without a virtual filespace of this name there can be no conflict, and the file server need
    // not be asked.
    if (missing) return missing == imNotFound ? int{nodeOk} : nodeReasonOf(node, missing);
    if (const int reason = nodeAskFiler(node, work.nodeName, filer)) return reason;
    const FilerFileSystem* const system = filer.find(name);
    // The name is just the virtual one's, so the place found above stays.
    if (!system) return nodeOk;
    // The new name must not meet another file system either, so the names of all of them are
    // handed on.
    for (const FilerFileSystem& one : filer.systems) taken.insert(one.name);
    outMsgf(ADM_VFS_NAME_CONFLICT_WARN, nodeSessionLabel(node), name);
    if (const ImRc rc = imAutoRenameVirtualFSMapping(work.node, name, taken, newName)) return nodeReasonOf(node, rc);
    outMsgf(NAS_VFS_RENAME_FS, nodeSessionLabel(node), name, work.nodeName, newName);
    // From here the name means the file system itself. The place found for the virtual filespace
    // is replaced, and addFilespace gives the backup another filespace id.
    place = {name};
    return addFilespace(node, *system, fs, backup);
}

namespace
{
// What both insert verbs have in common. One names the management class, the other gives its id.
// `className` is only a view into the verb, so an Image must not outlive the handler.
struct Image {
    std::uint8_t type = 0;
    std::uint64_t size = 0;
    std::uint32_t fs = 0;
    std::uint32_t classId = pmDefaultClass; // when the verb names no class
    std::string_view className{};
};
} // namespace

// Fills in where the backup goes. An empty class name and "DEFAULT" lead to the lookup by id,
// which for the verb with names is still pmDefaultClass.
static int findPolicy(const NodeSession& node, const Image& image, NasBackup& backup)
{
    const PolicyPointer policy = pmOpenDomain(backup.node);
    const bool isNamed = !image.className.empty() && image.className != "DEFAULT";
    const PolicyClass* const found = !policy   ? nullptr
                                     : isNamed ? policy->findClass(image.className)
                                               : policy->findClass(image.classId);
    if (!found || !found->backup) return nodeNoDestination;
    // The pool was settled when this work for the file server was set up; a class that leads to
    // another one cannot be used any more.
    if (found->backup->pool != node.filerWork->pool) return nodeOtherPool;
    backup.domain = policy->name;
    backup.className = found->name;
    backup.managementClass = found->id;
    backup.copyGroup = found->backup->id;
    backup.pool = found->backup->pool;
    backup.toc = node.filerWork->toc;
    // Without a wanted table of contents no destination is looked for.
    if (backup.toc == NasToc::no || tocFindDestination(backup.node, found->name, backup.contents) == TocPolicy::found)
        return nodeOk;
    // NasToc::yes demands the table, so a missing destination fails the backup. With the remaining
    // setting there is just a warning, and the backup goes on without a table.
    const bool isNeeded = backup.toc == NasToc::yes;
    outMsgf(isNeeded ? ADM_NO_TOCDEST_FAIL : ADM_NO_TOCDEST_WARN, nodeSessionLabel(node));
    backup.toc = NasToc::no;
    return isNeeded ? int{nodeNoTocPool} : int{nodeOk};
}

// Builds the backup in a local variable and hands it to node.filerWork at the very end. After a
// refusal on the way, work.backup is still empty and isComplete is not set.
static int addImage(NodeSession& node, const Image& image)
{
    NodeFilerWork& work = *node.filerWork;
    const auto type = static_cast<ImObject>(smObjTypeFromWire(image.type));
    if (type != ImObject::imageBase && type != ImObject::imageDelta) return nodeBadRequest;
    if (image.size == 0) return nodeNoData;
    NasBackup backup;
    backup.node = work.node;
    backup.nodeName = backup.mover = work.nodeName;
    backup.administrator = node.sess.userId;
    backup.fs = image.fs;
    backup.isFull = type == ImObject::imageBase;
    backup.occupancy = image.size;
    Filespace fs;
    if (const ImRc rc = imGetFsDefinition(*node.txn, backup.node, backup.fs, fs)) return nodeReasonOf(node, rc);
    backup.filespace = fs.name;
    // Has to come before the start is noted and the policy is looked up, since it can replace
    // backup.fs by the id of a new filespace.
    if (const int reason = findSource(node, fs, backup)) return reason;
    if (const ImRc rc = imUpdateFsBackupStart(*node.txn, backup.node, backup.fs)) return nodeReasonOf(node, rc);
    if (const int reason = findPolicy(node, image, backup)) return reason;
    work.backup = std::move(backup);
    work.isComplete = true;
    return nodeOk;
}

static int insertByNames(NodeSession& node, const Verb& verb)
{
    using namespace vb::BackInsNormEnhanced;
    // One piece of work holds one backup. A second insert, or an insert while a restore is
    // described, ends the session. node.filerWork is there, as serve() looks for forFilerWork
    // verbs only then.
    if (!node.filerWork->isBackup || node.filerWork->backup) return nodeRefuse(node, verb);
    Image image{verb[objType], verb[size]};
    image.className = verb[mgmtClass];
    const ImRc rc = imGetFsId(*node.txn, node.filerWork->node, std::string(verb[filespace]), image.fs);
    return rc ? nodeReasonOf(node, rc) : addImage(node, image);
}

static int insertByIds(NodeSession& node, const Verb& verb)
{
    using namespace vb::BackInsEnhanced;
    if (!node.filerWork->isBackup || node.filerWork->backup) return nodeRefuse(node, verb);
    return addImage(node, {verb[objType], verb[size], verb[fsId], verb[mgmtClassId]});
}

static int doFilerReference(NodeSession& node, const Verb& verb) // does nothing: the server already knows the reference
{
    // Outside such work the verb is out of sequence and ends the session.
    return node.filerWork ? int{nodeOk} : nodeRefuse(node, verb);
}

// forFilerWork gives these codes a second entry, which serve() prefers while node.filerWork is
// set. The rule is uncounted and not insert, because no data follows: with insert, serveInTxn
// would try to drop the object's data after a refusal.
static const NodeVerbs verbs{{VB_BackInsNormEnhanced | forFilerWork, NodeRule::uncounted, insertByNames},
                             {VB_BackInsEnhanced | forFilerWork, NodeRule::uncounted, insertByIds},
                             {VB_RemoteRefNDMPBck, NodeRule::uncounted, doFilerReference}};
