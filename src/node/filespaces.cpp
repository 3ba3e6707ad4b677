// The filespaces of a client, which usually has one for each of its file systems.
#include "accounts/accounts.h"
#include "inventory/imfs.h"
#include "inventory/imfsverb.h"
#include "inventory/imrestore.h"
#include "kernel/pattern.h"
#include "kernel/unicode.h"
#include "messages/inventory.h"
#include "messages/session.h"
#include "node/askednode.h"
#include "node/toc.h"
#include "output/displayname.h"
#include "output/outmsg.h"

// ---- Defining and changing -----------------------------------------------------------------------------------------

static int doFSAdd(NodeSession& session, const Verb& verb)
{
    using namespace vb::FSAdd;
    Filespace fs;
    fs.node = session.sess.nodeId;
    fs.name = verb[name];
    fs.type = verb[fsType];
    fs.info = nodeTextOf(verb, fsInfo);
    fs.delimiter = verb[dirDelimiter];
    fs.nameCode = verb[codePage];
    fs.occupancy = verb[occupancy];
    fs.capacity = verb[capacity];
    fs.localPolicy = session.sess.clientType != ClientType::serverNode; // other servers delete their files themselves
    fs.renamePrompt = !hasUnicodeTag(fs.name);
    const ImRc rc = imAddFs(*session.txn, fs);
    if (rc != imNoName && rc != imNameTooLong) return rc ? nodeReasonOf(session, rc) : nodeOk;
    outMsgf(IMFS_INVALID_FSNAME, outDisplayName(fs.name), fs.name.size(), session.sess.id);
    return nodeInvalidVerb;
}

namespace
{
struct Change { // a change of a filespace, and the flag that requests it
    std::uint16_t flag;
    ImRc (*make)(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, const Verb& verb);
};
} // namespace

// Change a filespace: `now` needs no value, `set` takes one from the verb. FSUpdEx begins with the fields of FSUpd.
template <auto update> static ImRc now(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, const Verb&)
{
    return update(txn, node, fs);
}
template <auto update, auto field>
static ImRc set(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, const Verb& verb)
{
    if constexpr (requires { verb[field].size(); })
        return update(txn, node, fs, std::string(verb[VerbText{field.offset}]));
    else
        return update(txn, node, fs, verb[field]);
}

static constexpr std::uint16_t nameFlag = 1, firstFlagOfLongVerb = 0x800;
static constexpr std::uint16_t sizes = 0x20 | 0x40 | 0x800 | 0x1000; // the flags that a session of one user may set
static constexpr Change changes[] = {
    // The changes are made in this order.
    {nameFlag, set<imUpdateFsName, vb::FSUpd::name>},
    {0x2, set<imUpdateFsType, vb::FSUpd::fsType>},
    {0x4, set<imUpdateFsInfo, vb::FSUpd::fsInfo>},
    {0x8, now<imUpdateFsBackupStart>},
    {0x10, now<imUpdateFsBackupComplete>},
    {0x20, set<imUpdateFsOccupancy, vb::FSUpd::occupancy>},
    {0x40, set<imUpdateFsCapacity, vb::FSUpd::capacity>},
    {0x80, set<imUpdateFsDirDelimiter, vb::FSUpd::dirDelimiter>},
    {0x400, now<imSaveFsIncrImageDate>},
    {0x100, now<imUpdateFsIncrImageDate>},
    {0x200, now<imUpdateFsRenameNoPrompt>},
    {firstFlagOfLongVerb, set<imUpdateFsMaxPath, vb::FSUpdEx::maxPath>},
    {0x1000, set<imUpdateFsObjCount, vb::FSUpdEx::objCount>},
};

static int reasonOf(const NodeSession& session, ImRc rc)
{
    if (rc == imNameTaken) return nodeExists;
    if (rc == imUnicodeDiffers) nodeTell(session, SESS_FS_DOWNLEVEL);
    if (rc == imUnicodeDiffers || rc == imNoName) return nodeFsDiffers;
    return rc == imNoFs ? nodeNoFs : nodeReasonOf(session, rc);
}

static int doFSUpd(NodeSession& session, const Verb& verb)
{
    std::uint16_t flags = verb[vb::FSUpd::updateFlags];
    if (verb.code() == VB_FSUpd) flags %= firstFlagOfLongVerb;
    const bool isOneUser = !session.sess.owner.empty() && session.sess.clientType != ClientType::serverNode;
    if (isOneUser) { // the filespace's dates must stay, since backups by the node's other users rely on them
        if (flags & nameFlag) return nodeNotAuthorized;
        flags &= sizes;
    }
    for (const Change& change : changes) {
        if (!(flags & change.flag)) continue;
        if (const ImRc rc = change.make(*session.txn, session.sess.nodeId, verb[vb::FSUpd::fsId], verb))
            return reasonOf(session, rc);
    }
    return nodeOk;
}

// ---- Deletion ------------------------------------------------------------------------------------------------------

static int checkDeletion(const NodeSession& session, ImFsDeletion& deletion)
{
    const auto attributes = nodeDirectory.find(session.sess.id);
    TmTxnDesc* const txn = *session.txn;
    if (!attributes) return nodeInternal;
    std::string name;
    bool hasBackups = false, hasArchives = false;
    ImRc rc = imGetFsName(txn, deletion.node, deletion.ids[0], name);
    if (!rc && deletion.backups) rc = imFsHasBackupObjects(txn, deletion.node, deletion.ids[0], hasBackups);
    if (!rc && deletion.archives) rc = imFsHasArchiveObjects(txn, deletion.node, deletion.ids[0], hasArchives);
    if (rc) return reasonOf(session, rc);
    deletion.shownName = outDisplayName(name) + " (fsId=" + std::to_string(deletion.ids[0]) + ")";
    deletion.backups = deletion.backups && attributes->mayDeleteBackups; // more may be stored before the deletion
    deletion.archives = deletion.archives && attributes->mayDeleteArchives;
    const bool mayDelete = (!hasBackups || deletion.backups) && (!hasArchives || deletion.archives);
    return mayDelete ? nodeOk : nodeMayNotDelete;
}

// Refuses the deletion while a restore needs the backups.
static int checkRestores(const NodeSession& session, const ImFsDeletion& deletion)
{
    if (!deletion.backups) return nodeOk;
    const ImRc rc = imCheckRestores(*session.txn, deletion.node, deletion.ids[0]);
    if (rc != imLockConflict) return nodeReasonOf(session, rc);
    outMsgf(IMFS_DEL_TXNABORT_PENDING_RESTORE, deletion.shownName, deletion.nodeName);
    return nodeRestoreRuns;
}

// Deletes a filespace's backups, archives or both. Files that have migrated from the client stay.
static int doFSDel(NodeSession& session, const Verb& verb)
{
    constexpr std::uint8_t archives = 10, backups = 11;
    const std::uint8_t wanted = verb[vb::FSDel::repository];
    ImFsDeletion deletion{session.sess.nodeId, session.sess.id};
    deletion.ids = {verb[vb::FSDel::fsId]};
    deletion.owner = session.sess.owner;
    deletion.backups = wanted != archives;
    deletion.archives = wanted != backups;
    deletion.spaceManaged = false;
    int reason = checkDeletion(session, deletion);
    if (!reason) reason = checkRestores(session, deletion);
    if (!reason) session.deletions.push_back(std::move(deletion));
    return reason;
}

// ---- Queries -------------------------------------------------------------------------------------------------------

static int sendFs(NodeSession& session, const Filespace& fs)
{
    VerbBuilder verb = imDescribeFilespace(fs, session.sess.funcMap.has(canUserId));
    return nodeSend(session, verb);
}

// Reads a pattern for names. A pattern for all names also fits names in Unicode.
static ImPattern patternOf(std::string_view text)
{
    const bool isAll = withoutUnicodeTag(text) == std::string_view(&anyCharacters, 1);
    return isAll ? ImPattern() : ImPattern(text);
}

static int queryFilespaces(NodeSession& session, std::string_view nodeName, std::string_view pattern,
                           std::uint32_t contents = 0)
{
    AskedNode asked;
    if (const int reason = nodeFindAsked(session, nodeName, asked)) return reason;
    if (contents)
        if (const int reason = nodeShowContents(session, contents)) return reason;
    int reason = nodeNotFound;
    const ImRc rc = imForEachFs(*session.txn, asked.id, patternOf(pattern), [&](const Filespace& fs) {
        if (!asked.shows(fs.id) || (fs.isUnicode() && !session.sess.funcMap.has(canLanguages))) return true;
        reason = sendFs(session, fs);
        return reason == nodeOk;
    });
    return rc ? nodeReasonOf(session, rc) : reason;
}

static int doFSQry(NodeSession& session, const Verb& verb)
{
    return queryFilespaces(session, verb[vb::FSQry::node], verb[vb::FSQry::name]);
}

static int doFSQryEnhanced(NodeSession& session, const Verb& verb)
{
    using namespace vb::FSQryEnhanced;
    return queryFilespaces(session, verb[vb::FSQryEnhanced::node], verb[name], verb[tocHandle]);
}

static const NodeVerbs verbs{
    {VB_FSAdd, NodeRule::filespace, doFSAdd},   {VB_FSUpd, NodeRule::filespace, doFSUpd},
    {VB_FSUpdEx, NodeRule::filespace, doFSUpd}, {VB_FSDel, NodeRule::filespace, doFSDel},
    {VB_FSQry, NodeRule::query, doFSQry},       {VB_FSQryEnhanced, NodeRule::query, doFSQryEnhanced},
};
