// Commands on virtual filespaces.
#include "admin/admquery.h"
#include "admin/fsnames.h"
#include "admin/images/filers.h"
#include "command/change.h"
#include "command/names.h"
#include "inventory/imvfs.h"
#include "kernel/convert.h"
#include "kernel/pattern.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/output.h"

// The callers' fields hold the default, which applies when NAMETYPE is left out.
static AdmValue aPathType(ImPath& type)
{
    return aWord<ImPath>(type, {{"SERVER", 1, ImPath::text}, {"HEXADECIMAL", 1, ImPath::hexadecimal}});
}

// Turns the digits of a hexadecimal path into the bytes that they stand for.
static AdmRc decodePath(const AdmCmdDesc& cmd, ImPath type, std::string& path)
{
    // The digits are read from a copy, because the result is written to the same string. For
    // example, "2F766F6C" becomes "/vol". Paths given as text are left as they are.
    if (type == ImPath::text || strFromHex(std::string(path), path)) return RC_OK;
    return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG, path);
}

// Runs inside the change and gives the binding answer on the node: it exists, is of the right type
// and is open to the administrator.
static AdmRc lockNode(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::string& name, Node& node)
{
    if (const AdmAnswer answer = admLockNode(txn, name, node))
        return admReply(cmd, answer, {{admNoNode, ADM_NODE_NOT_DEFINED, RC_NOTFOUND}}, name);
    if (node.type != NodeType::nas) return admRefuse(cmd, RC_SYNTAX, ADM_NODE_BAD_TYPE, name);
    return admDemandNode(cmd, node);
}

// Checks that the file system exists, if the node's data mover is defined.
static AdmRc demandFileSystem(const AdmCmdDesc& cmd, const std::string& nodeName, const std::string& fileSystem)
{
    // Runs before the change begins, so that the node's row isn't locked while the file server is
    // asked. The lookup here takes no lock, which is why lockNode() checks the node again.
    const auto node = nodeDirectory.find(nodeName);
    MoverPointer mover;
    NasFiler filer;
    if (!node || node->type != NodeType::nas) return RC_OK; // lockNode() reports this
    if (const AdmRc rc = admDemandNode(cmd, *node)) return rc;
    // Mappings may be defined before the data mover is, and then the name goes unchecked. Other
    // errors pass through to admAskFiler(), which looks up the mover again and reports them.
    if (naObtainDmAttr(nodeName, mover) == naNoMover) return RC_OK;
    if (const AdmRc rc = admAskFiler(cmd, nodeName, filer)) return rc;
    if (filer.find(fileSystem)) return RC_OK;
    return admRefuse(cmd, RC_NOTFOUND, ADM_VFS_BACKUP_FSNOTDEFINED, fileSystem, nodeName);
}

// Common frame of the three changing commands. The work gets the transaction and the id of the
// locked node, and returns an inventory code that is reported here, so the callers need no error
// handling of their own.
template <typename Work>
static AdmRc changeVfs(const AdmCmdDesc& cmd, const std::string& nodeName, const std::string& name,
                       Message<Text, Text> done, Work work)
{
    return admChange(cmd, [&](AdmChange& change) {
        Node node;
        if (const AdmRc rc = lockNode(cmd, change, nodeName, node)) return rc;
        change.tell(done, name, nodeName);
        // One table serves all three commands, so it also lists codes that a given command may not
        // produce. The name of the mapping is the argument of these messages.
        return admReplyIm(cmd, work(change, node.id),
                          {{imNameTaken, ADM_VFS_NAME_TAKEN, RC_EXISTS},
                           {imMappingExists, ADM_VFS_PATH_MAPPED, RC_EXISTS},
                           {imNoMapping, ADM_VFS_NOT_DEFINED, RC_NOTFOUND},
                           {imHasFs, ADM_VFS_HAS_FILESPACE, RC_ISREFERENCED},
                           {imNoName, ADM_INV_ARG, RC_SYNTAX},
                           {imNameTooLong, ADM_INV_ARG, RC_SYNTAX}},
                          name);
    });
}

static AdmRc define(AdmCmdDesc& cmd)
{
    std::string node;
    VirtualFilespace vfs;
    ImPath type = ImPath::text;
    if (const AdmRc rc = admOperands(cmd, 4,
                                     {aName(node), aText(vfs.name, imLongestVfsName), aText(vfs.fsName, imLongestPath),
                                      aText(vfs.path, SIZE_MAX)},
                                     {{"NAMETYPE", aPathType(type)}}))
        return rc;
    // Bad digits are refused before the file server is contacted.
    if (const AdmRc rc = decodePath(cmd, type, vfs.path)) return rc;
    // The path is stored as bytes, and the type records how it was typed, so that the query can
    // show it in the same form.
    vfs.pathType = type;
    if (const AdmRc rc = demandFileSystem(cmd, node, vfs.fsName)) return rc;
    return changeVfs(cmd, node, vfs.name, ADM_VFS_DEFINED, [&](TmTxnDesc* txn, std::uint32_t id) {
        // The id is known only once the node has been locked, so it is filled in here and not with
        // the other fields.
        vfs.node = id;
        return imDefineVirtualFSMapping(txn, vfs);
    });
}

static AdmRc update(AdmCmdDesc& cmd)
{
    std::string node, name;
    // A file system or path that isn't given stays unset, which keeps it apart from one given as
    // empty text.
    ImVfsChange change;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(node), aText(name, imLongestVfsName)},
                                     {{"FILESYSTEM", aText(change.fsName, imLongestPath)},
                                      {"PATH", aText(change.path, SIZE_MAX)},
                                      {"NAMETYPE", aPathType(change.pathType)}}))
        return rc;
    // NAMETYPE only says how PATH is to be read, so on its own it isn't an update.
    if (!change.fsName && !change.path) return admRefuse(cmd, RC_SYNTAX, ADM_NO_UPDATE_ATTR);
    if (change.path)
        if (const AdmRc rc = decodePath(cmd, change.pathType, *change.path)) return rc;
    // The file server is asked only if the file system changes. A new path alone can be stored
    // while the data mover is offline.
    if (change.fsName)
        if (const AdmRc rc = demandFileSystem(cmd, node, *change.fsName)) return rc;
    return changeVfs(cmd, node, name, ADM_VFS_UPDATED,
                     [&](TmTxnDesc* txn, std::uint32_t id) { return imUpdateVirtualFSMapping(txn, id, name, change); });
}

// The file server isn't asked at all, so a mapping can be deleted even if its file system or data
// mover is gone.
static AdmRc remove(AdmCmdDesc& cmd)
{
    std::string node, name;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(node), aText(name, imLongestVfsName)})) return rc;
    return changeVfs(cmd, node, name, ADM_VFS_DELETED,
                     [&](TmTxnDesc* txn, std::uint32_t id) { return imDeleteVirtualFsMapping(txn, id, name); });
}

// ---- QUERY ---------------------------------------------------------------------------------------------------------

namespace
{
// Holds references only, so a view must not outlive the node and the list entry it was made from.
// query() makes one for each row and passes it straight to the table.
struct VfsView {
    const Node& node;
    const VirtualFilespace& vfs;
};
} // namespace

static bool isHexadecimal(const VfsView& view) { return view.vfs.pathType == ImPath::hexadecimal; }

using View = const VfsView&;
// A hexadecimal path is turned back into digits for display, so the bytes of "/vol" appear as
// 2F766F6C, and the last column tells the reader which form is shown.
static constexpr AdmColumn<VfsView> columns[] = {
    {{HD_NODE_NAME, 15, alignLeft, 700}, inAll, [](View v) -> Cell { return v.node.name; }},
    {{HD_VIRTUAL_FS_NAME, 15}, inAll, [](View v) -> Cell { return v.vfs.name; }},
    {{HD_FILESPACE_NAME, 15, alignLeft, 200}, inAll, [](View v) -> Cell { return v.vfs.fsName; }},
    {{HD_PATH, 24}, inAll, [](View v) -> Cell { return isHexadecimal(v) ? strToHex(v.vfs.path) : v.vfs.path; }},
    {{HD_HEXADECIMAL, 4}, inAll, [](View v) { return admYesNo(isHexadecimal(v)); }},
};

static AdmRc query(AdmCmdDesc& cmd)
{
    // Both operands are optional, and without them the mappings of all nodes are listed.
    std::string nodes = "*", pattern = "*";
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(nodes), aText(pattern, SIZE_MAX)})) return rc;
    TmTxn txn(HERE);
    AdmTable<VfsView> table(cmd, columns, AdmFormat::standard);
    ImRc rc = imOk;
    const AdmNames wanted = admNames(nodes);
    admForEach(nodeDirectory, wanted, [&](const Node& node) {
        std::vector<VirtualFilespace> list;
        // The code is kept outside the lambda, since the lambda can only say whether to go on. An
        // error stops the walk and is reported after it.
        rc = imGetVfsList(txn, node.id, encodePattern(pattern), list);
        // A full stop by the table also ends the walk, but leaves rc at imOk, so it isn't reported
        // as an error.
        for (const VirtualFilespace& vfs : list)
            if (!table.put({node, vfs})) return false;
        return !rc;
    });
    if (rc) return admReplyIm(cmd, rc);
    return table.isEmpty() ? admNothingFits(cmd) : RC_OK;
}

static const AdmCommands commands{
    {"DEFINE VIRTUALFSMAPPING", define},
    {"UPDATE VIRTUALFSMAPPING", update},
    {"DELETE VIRTUALFSMAPPING", remove},
    {"QUERY VIRTUALFSMAPPING", query},
};
