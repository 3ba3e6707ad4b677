// Restores from backup sets, and the list of the filespaces in a set.
#include <set>

#include "accounts/node.h"
#include "bitfile/bfgenset.h"
#include "inventory/imarchivequery.h"
#include "inventory/imlock.h"
#include "inventory/imobjectset.h"
#include "kernel/options.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "kernel/unicode.h"
#include "messages/session.h"
#include "node/nqr.h"
#include "node/toc.h"
#include "output/outmsg.h"
#include "session/data/smdata.h"
#include "session/data/smobjset.h"

namespace
{
struct Wanted { // patterns for the names of wanted objects, encoded for matchPattern
    std::string filespace{}, high{}, low{};
    std::size_t size() const { return sizeof(Wanted) + filespace.size() + high.size() + low.size(); }
};
struct SetRestore {
    std::string node{}, name{};
    ImObject type = ImObject::objectSet;
    std::uint8_t data = 1; // see ArchiveObject::setData
    std::uint8_t objType = 0;
    bool withFoldersAbove = false;
    std::string owner{};        // a pattern, too; empty: any
    std::uint32_t contents = 0; // handle of the set's loaded table of contents; 0: the client has named the set
    std::uint32_t txnBytes = 0;
    std::vector<Wanted> wanted{};
    ArchiveObject set{};
    ImSetNames names{};
    ImSetVolumes volumes{};
};
} // namespace

enum : std::uint8_t { file = 1, directory = 2, both = 5, filespaceRecord = 8, any = 255 }; // fixed: sent

// ---- The request ---------------------------------------------------------------------------------------------------

static bool isKnown(const SetRestore& restore)
{
    static constexpr std::uint8_t types[] = {file, directory, both, filespaceRecord, any};
    return imIsObjectSet(restore.type) && std::count(std::begin(types), std::end(types), restore.objType);
}

static int read(NodeSession& session, Verb verb, SetRestore& restore)
{
    using namespace vb::ObjectNoQueryRestore;
    static constexpr std::size_t mostBytes = 1 << 20;
    const bool isNew = session.sess.funcMap.has(sendsSeveralSetRequests);
    restore.node = strUpper(verb[setNode]);
    restore.name = verb[setName];
    restore.objType = verb[objType];
    restore.withFoldersAbove = verb[subdirectories] != 0;
    restore.owner = verb[owner];
    restore.txnBytes = verb[txnByteLimit];
    restore.type = static_cast<ImObject>(smObjTypeFromWire(verb[setType]));
    if (isNew) {
        restore.data = smDataTypeFromWire(verb[dataType]);
        restore.contents = verb[tocSetToken];
    }
    SmRestore& state = smRestoreOf(session.sess);
    state = {};
    state.confirm = verb[confirmAll] == 1 ? ConfirmMode::everyObject : ConfirmMode::largeObjects;
    state.confirmSize = verb[confirmSize];
    for (std::size_t size = 0;;) {
        Wanted one{std::string(verb[filespace]), std::string(verb[hl]), std::string(verb[ll])};
        size += one.size();
        if (size <= mostBytes) restore.wanted.push_back(std::move(one));
        if (!isNew || verb[last]) return size <= mostBytes ? nodeOk : nodeTooMany;
        verb = smRecvVerb(session.sess);
        if (!verb) return nodeSessionLost;
        if (verb.code() != VB_ObjectNoQueryRestore) return nodeRefuse(session, verb);
    }
}

static int findByContents(NodeSession& session, SetRestore& restore)
{
    TocSets sets;
    const TocRc rc = tocGetBaseObjIds(restore.contents, session.sess.nodeId, sets);
    if (rc) return rc == tocNoSession ? int{nodeNoSet} : nodeReasonOfToc(session, rc);
    if (sets.size() != 1) return nodeInvalidVerb;
    ArchiveObject set;
    if (imGetArchiveRow(*session.txn, sets.begin()->first, set) != imOk) return nodeNoSet;
    restore.node = session.sess.id;
    restore.name = set.high;
    restore.type = set.type;
    restore.data = set.setData.value_or(1);
    restore.names = sets.begin()->second;
    return nodeOk;
}

// Finds the set by its name, and locks it against deletion until the client's transaction ends.
static int find(NodeSession& session, SetRestore& restore)
{
    const auto owner = admGetNodeId(restore.node);
    if (!owner) return nodeNoSetNode;
    ImRc rc = imLockObjSet(*session.txn, restore.name, LockMode::shared);
    if (!rc) rc = imGetObjectSetAttrs(*session.txn, *owner, restore.type, restore.name, restore.data, restore.set);
    ImFoundArchive seen;
    if (!rc) rc = imTestArchiveObject(*session.txn, {session.sess.nodeId, session.sess.owner}, restore.set.id, seen);
    if (!rc) rc = imGetObjectSetVolumes(*session.txn, restore.set, restore.volumes);
    if (!rc && !restore.contents) rc = imGetObjectSetNames(*session.txn, restore.set, restore.names);
    if (rc == imLockConflict) return nodeFsLocked;
    if (rc != imNotFound) return nodeReasonOf(session, rc);
    outMsgf(SESS_OBJSET_NOT_FOUND, restore.node, restore.name, session.sess.sessNum, session.sess.id,
            imDataTypeName(restore.data));
    return nodeNoSet;
}

// ---- Choosing objects ----------------------------------------------------------------------------------------------

static bool isOfType(const Verb& object, std::uint8_t wanted)
{
    const bool isDirectory = object[vb::ObjectInsNorm::objType] == directory;
    return wanted == both || wanted == any || wanted == (isDirectory ? directory : file);
}

// Removes the Unicode tag from the pattern if the name has no such tag.
static std::string_view forNameLike(std::string_view name, std::string_view pattern)
{
    return hasUnicodeTag(name) ? pattern : withoutUnicodeTag(pattern);
}

static bool fits(const SetRestore& restore, const Wanted& wanted, const Verb& object)
{
    namespace V = vb::ObjectInsNorm;
    const std::string_view name = object[V::hl], low = object[V::ll], high = forNameLike(name, wanted.high);
    if (!matchPattern(object[V::filespace], wanted.filespace)) return false;
    if (matchPattern(name, high) && matchPattern(low, forNameLike(low, wanted.low)))
        return isOfType(object, restore.objType);
    if (!restore.withFoldersAbove || object[V::objType] != directory) return false;
    const auto delimiter = static_cast<char>(object[V::dirDelimiter]); // 0: unknown
    return delimiter ? matchUniPathPattern(name, low, high, delimiter) : matchPathPattern(name, low, high);
}

static bool isWanted(const NodeSession& session, const SetRestore& restore, const Verb& object, std::string& hlFilter)
{
    const std::string_view owner = object[vb::ObjectInsNorm::owner];
    const bool isOwn = (session.sess.owner.empty() || owner == session.sess.owner) &&
                       (restore.owner.empty() || matchPattern(owner, restore.owner));
    if (!isOwn) return false;
    for (const Wanted& one : restore.wanted) {
        if (!fits(restore, one, object)) continue;
        hlFilter = one.high;
        return true;
    }
    return false;
}

// Filespaces get their present names. One requested by its name in the set keeps that name if it is still free.
static void renameAsRequested(const SetRestore& restore, ImSetNames& names)
{
    const auto asksFor = [&restore](const std::string& name) {
        return std::any_of(restore.wanted.begin(), restore.wanted.end(),
                           [&name](const Wanted& one) { return matchPattern(name, one.filespace); });
    };
    std::set<std::string> taken;
    for (const auto& [then, today] : names) taken.insert(today);
    for (auto& [then, today] : names)
        if (!asksFor(today) && asksFor(then) && !taken.contains(then)) today = then;
}

// ---- The restore ---------------------------------------------------------------------------------------------------

static int reasonOf(SsRc rc)
{
    switch (rc) {
    case ssOk:
        return nodeOk;
    case ssReadFailed:
    case ssDamaged:
    case ssPastEnd:
        return nodeReadFailed;
    case ssNoMemory:
        return nodeNoMemory;
    default:
        return nodeDataUnavailable;
    }
}

// Sends the chosen objects. After damaged data it continues with the next object that can be read.
static int sendAll(NodeSession& session, const SetRestore& restore, BfSetInput& input, ObjectSetSend& send)
{
    std::vector<std::byte> verb;
    SsRc missing = ssOk;
    SsRc rc = input.find(imStreamOf(restore.set).part, verb);
    while (!rc) {
        const int failed = smSendObject(session.sess, send, verb);
        if (failed == objectSetEnd) break;
        if (failed)
            return smHasEnded(session.sess) ? int{nodeSessionLost} : send.status ? int{send.status} : int{nodeByClient};
        BfSetDamage spot;
        rc = input.nextOfPart(verb, spot);
        const bool isSkipped = smRestoreOf(session.sess).state == NqrState::skipped;
        if (spot == BfSetDamage::ofObjects || (spot == BfSetDamage::inObject && !isSkipped)) missing = ssDamaged;
    }
    if (!rc && send.isInTxn)
        if (const int reason = nodeEndRestored(session)) return reason;
    if (!rc) rc = missing;
    if (rc)
        outMsgf(SESS_OBJSET_SEND_FAILED, rc, restore.node, restore.name, session.sess.sessNum, session.sess.id,
                imDataTypeName(restore.data));
    return reasonOf(rc);
}

static void count(SmSession& sess, const ObjectSetSend& sent)
{
    const Locked lock(sess.mutex);
    sess.backup.out += sent.restoredObjects;
    sess.backup.bytesOut += sent.restoredBytes;
}

static int run(NodeSession& session, const SetRestore& restore, ObjectSetMode mode)
{
    const auto number = static_cast<int>(session.sess.sessNum);
    if (!session.sess.funcMap.has(canObjectSets)) {
        nodeTell(session, SESS_RTRV_DLCLIENT);
        return nodeNoData;
    }
    const DevClassPointer devClass = pvrFindDevClass(restore.volumes.deviceClass);
    BfSetInput input(devClass, restore.volumes.names, imStreamOf(restore.set).set);
    const BfSetPlace begin = bfTakeSetPlace(imStreamOf(restore.set).place);
    if (const SsRc rc = devClass ? input.open(begin) : ssNoClass) {
        outMsgf(SESS_OBJSET_OPEN_FAILED, rc, restore.node, restore.name, number, session.sess.id,
                imDataTypeName(restore.data));
        return reasonOf(rc);
    }
    int rc = nodeOk;
    ObjectSetSend send;
    send.filespaceNames = restore.names;
    renameAsRequested(restore, send.filespaceNames);
    send.mode = mode;
    send.filespacePattern = restore.wanted[0].filespace;
    send.setNode = restore.node;
    send.setName = restore.name;
    send.groupObjects = session.sess.txnGroupMax;
    send.groupBytes = restore.txnBytes;
    send.isWanted = [&](const Verb& object, std::string& filter) { return isWanted(session, restore, object, filter); };
    send.beginTxn = [] { return 0; };
    send.endTxn = [&](std::uint8_t) { return rc = nodeEndRestored(session); };
    const int reason = sendAll(session, restore, input, send);
    count(session.sess, send);
    if (rc) return rc;
    return !reason && !send.sentObjects ? int{nodeNotFound} : reason;
}

static void report(const NodeSession& session, const SetRestore& restore)
{
    const auto number = static_cast<int>(session.sess.sessNum);
    if (!options.reportRetrieve) return;
    if (session.sess.userId.empty())
        outMsgf(SESS_RETR_OBJSET, number, session.sess.id, restore.node, restore.name);
    else
        outMsgf(SESS_RETR_OBJSET_ADMIN, number, session.sess.userId, session.sess.id, restore.node, restore.name);
}

static int doObjectNoQueryRestore(NodeSession& session, const Verb& verb)
{
    SetRestore restore;
    int reason = read(session, verb, restore);
    if (!reason && restore.contents) reason = findByContents(session, restore);
    if (!reason && !isKnown(restore)) reason = nodeInvalidVerb;
    if (!reason) reason = find(session, restore);
    if (!reason) report(session, restore);
    if (!reason) reason = run(session, restore, ObjectSetMode::restore);
    smRestoreOf(session.sess) = {};
    return reason;
}

static int doFSObjectSetQry(NodeSession& session, const Verb& verb)
{
    namespace V = vb::FSObjectSetQry;
    SetRestore restore;
    restore.node = strUpper(verb[V::node]);
    restore.name = verb[V::setName];
    restore.wanted.push_back({std::string(verb[V::filespace])});
    if (session.sess.funcMap.has(sendsSeveralSetRequests)) restore.data = smDataTypeFromWire(verb[V::dataType]);
    const int reason = find(session, restore);
    return reason ? reason : run(session, restore, ObjectSetMode::filespaceQuery);
}

static const NodeVerbs verbs{{VB_FSObjectSetQry, NodeRule::query, doFSObjectSetQry},
                             {VB_ObjectNoQueryRestore, NodeRule::restore, doObjectNoQueryRestore}};
