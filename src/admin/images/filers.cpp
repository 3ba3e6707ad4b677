/*
 * Shared steps for commands that work on a file server's images. A command opens the node and
 * checks the administrator's rights, then asks the file server through its data mover, and can
 * store the answer in the node's row inside a transaction that the caller supplies. Each step
 * reports its own errors except the storing one, which hands its answer back for the caller to
 * report. Results of background work are translated to messages and return codes in one switch.
 */
#include "admin/images/filers.h"

#include "accounts/accounts.h"
#include "messages/admin.h"
#include "messages/bitfile.h"
#include "messages/command.h"
#include "messages/nas.h"
#include "output/displayname.h"

AdmRc admOpenFilerNode(const AdmCmdDesc& cmd, const std::string& name, AdmFilerNode& node)
{
    node.name = name;
    if (const AdmAnswer answer = node.use.begin(name, node.open))
        return admReply(cmd, answer,
                        {{admNoNode, ADM_NODE_NOT_DEFINED, RC_SYNTAX}, {admNodeLocked, ADM_NODE_IS_LOCKED, RC_SYNTAX}},
                        name);
    if (node.open.type != NodeType::nas) return admRefuse(cmd, RC_SYNTAX, ADM_NODE_BAD_TYPE, name);
    // The server console passes without a check of rights; other administrators need owner
    // authority over this node.
    return cmd.administrator == serverConsole ? RC_OK : admReply(cmd, admAuthOwner(cmd.administrator, name));
}

AdmRc admAskFiler(const AdmCmdDesc& cmd, const std::string& node, NasFiler& filer)
{
    MoverPointer mover;
    const NaRc missing = naObtainDmAttr(node, mover);
    if (missing == naNoMover) return admTell(cmd, RC_NOTFOUND, ADM_DATAMOVER_NOT_DEFINED, node);
    if (missing) return admRefuse(cmd, RC_ERROR, ADM_CMD_FAILED);
    // An offline mover is refused here, before the file server is contacted.
    if (!mover->isOnline) return admTell(cmd, RC_INVALIDUSE, SPI_NAS_MOVER_OFFLINE, mover->name);
    const NdmpRc rc = nasAskFiler(mover, filer);
    if (!rc) return RC_OK;
    if (rc == ndmpNoMemory) return admReply(cmd, admNoMemory);
    // These three codes concern opening the session and get their own report. Other failures are
    // reported as a file server without file systems, with the mover's address.
    if (rc == ndmpNotAuthorized || rc == ndmpNotConnected || rc == ndmpBadLevel)
        ndmpTellOpen(cmd.out, *mover, rc);
    else
        outTextf(cmd.out, SPI_NAS_NO_FILE_SYSTEMS, mover->highAddress);
    return rc == ndmpNotAuthorized ? RC_NOAUTH : RC_ERROR;
}

AdmAnswer admNoteFiler(TmTxnDesc* txn, const std::string& name, const NasFiler& filer)
{
    static constexpr std::size_t longestPlatform = 16;
    Node node;
    // The row is locked and read first, because the update below works from this copy of the node.
    if (const AdmAnswer answer = admLockNode(txn, name, node)) return answer;
    // A platform of 20 characters is cut to its first 16, and an empty one is stored as two
    // question marks.
    node.platform = filer.info.platform.empty() ? "??" : filer.info.platform.substr(0, longestPlatform);
    node.osLevel = filer.osLevel();
    node.clientType = "NDMP";
    return admUpdateNode(txn, node, &Node::platform, &Node::osLevel, &Node::clientType);
}

AdmValue aMirrorType(bool& isSnapMirror)
{
    return aWord<bool>(isSnapMirror, {{"BACKUPIMAGE", 7, false}, {"SNAPMIRROR", 5, true}});
}

AdmRc admTellImage(const AdmCmdDesc& cmd, BfRc rc, const NasWork& work, const std::string& pool)
{
    const std::string path = outDisplayName(work.filespace);
    switch (rc) {
    case bfOk:
        return RC_OK;
    case bfUnavailable:
    case bfReadFailed:
        return admRefuse(cmd, RC_NOSTORAGE, ADM_CMD_FAILED_MEDIA, work.nodeName, path);
    case bfNoMountPoint:
    case bfNoDrive:
        return admRefuse(cmd, RC_NOSTORAGE, ADM_CMD_FAILED_MOUNT, work.nodeName, path);
    case bfNoSpace:
    case bfTooLarge:
    case bfNotWritable:
    case bfNoPool:
        return admRefuse(cmd, RC_NOSTORAGE, ADM_CMD_FAILED_STGPOOL, work.nodeName, path, pool);
    case bfLockConflict:
        // The refusal that follows only points to the previous message, so the details must be
        // written first.
        outTextLogf(cmd.out, BF_CLUSTER_IN_USE, work.nodeName, outDisplayName(work.place.path()));
        return admRefuse(cmd, RC_INUSE, ADM_CMD_FAILED_SEE_PREV);
    case bfNoMemory:
        return admReply(cmd, admNoMemory);
    case bfNoThread:
        return admRefuse(cmd, RC_NOTHREAD, ADM_NO_THREAD);
    case bfNoLogSpace:
        return admReply(cmd, admNoLogSpace);
    case bfNoDbSpace:
        return admReply(cmd, admNoDbSpace);
    case bfCancelled:
        return admRefuse(cmd, RC_CANCELED, ADM_CMD_FAILED_SEE_PREV);
    default:
        return admRefuse(cmd, rc == bfNotSupported ? RC_INVALIDUSE : RC_ERROR, ADM_CMD_FAILED_SEE_PREV);
    }
}
