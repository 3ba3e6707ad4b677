// Changes of the inventory that storage agents pass on. For each change, the agent sends its client's verb, and an
// entry of its own.
#include "node/nodesession.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "peers/agentdatabase_private.h"
#include "peers/agenttxns.h"
#include "session/verbs/verbcheck.h"

namespace Entry = vb::InvOpEntry;

enum Present : std::uint16_t { // fixed: sent; which fields of an entry count
    hasDomain = 0x4000,
    hasId = 0x2000,
    hasGroup = 0x1000,
    hasSize = 0x800,
    hasAttributeSize = 0x100,
    hasExternalId = 0x80,
    hasExternalToken = 0x40,
    hasOwner = 0x20,
};

namespace
{
struct PassedOn {
    Verb verb, entry;

    bool has(Present field) const { return (entry[Entry::flags1] << 8 | entry[Entry::flags2]) & field; }
    template <typename Field> std::string text(Field block) const { return std::string(verb[VerbText{block.offset}]); }
};
} // namespace

static ImObjectDesc objectOf(const PassedOn& change, const NodeObjectFields& fields = {})
{
    return nodeObjectOf(change.entry[Entry::nodeId], change.verb, fields);
}

static ImObjectDesc objectInGroup(const PassedOn& change)
{
    return nodeObjectInGroup(change.entry[Entry::nodeId], change.verb);
}

// ---- Changes -------------------------------------------------------------------------------------------------------

static ImChange insertBackup(const PassedOn& change)
{
    using namespace vb::BackInsEnhanced; // VB_BackIns has the same first fields
    const Verb &verb = change.verb, &entry = change.entry;
    ImBackupInsert insert{objectInGroup(change), entry[Entry::objId]};
    if (change.has(hasSize)) insert.size = entry[Entry::size];
    insert.owner = verb[owner];
    insert.info = change.text(objInfo);
    insert.managementClass = verb[mgmtClassId];
    insert.headerSize = entry[Entry::headerSize];
    insert.attribute = entry[Entry::backAttr];
    if (change.has(hasAttributeSize)) insert.attributeSize = entry[Entry::attrLength];
    if (change.has(hasExternalId)) insert.externalId = std::string(entry[VerbText{Entry::extObjId.offset}]);
    if (change.has(hasExternalToken)) insert.externalToken = std::string(entry[VerbText{Entry::extToken.offset}]);
    if (verb.code() == VB_BackIns) return insert;
    if (change.has(hasGroup))
        insert.group = {static_cast<ImGroup>(smGroupTypeFromWire(entry[Entry::groupType])),
                        entry[Entry::groupLeaderId]};
    else
        insert.recognitionToken = change.text(token);
    if (insert.object.type == ImObject::fileBase) insert.object.type = ImObject::file;
    return insert;
}

static ImChange rebind(const PassedOn& change)
{
    return ImBackupRebind{objectInGroup(change), change.verb[vb::BackRebind::mgmtClassId]};
}

static ImChange rename(const PassedOn& change)
{
    const Verb& verb = change.verb;
    if (verb.code() == VB_BackRename)
        return ImBackupRename{objectOf(change), std::string(verb[vb::BackRename::newHl]),
                              std::string(verb[vb::BackRename::newLl])};
    using namespace vb::BackRenameEnhanced;
    return ImBackupRename{objectOf(change, {fsId, objType, hl, ll}), std::string(verb[newHl]),
                          std::string(verb[newLl])};
}

static ImChange merge(const PassedOn& change)
{
    using namespace vb::BackRenameEnhanced;
    ImBackupMerge wanted{objectOf(change, {fsId, objType, hl, ll}), {}, change.verb[forceMerge] == 1};
    wanted.to = wanted.from;
    wanted.to.high = change.verb[newHl];
    wanted.to.low = change.verb[newLl];
    return wanted;
}

static ImChange deleteBackup(const PassedOn& change) { return ImBackupDelete{change.entry[Entry::objId]}; }
static ImChange deactivate(const PassedOn& change) { return ImBackupDeactivate{objectInGroup(change)}; }

static ImChange updateOwner(const PassedOn& change)
{
    ImBackupUpdate update{objectInGroup(change)};
    update.owner = change.verb[vb::BackUpd::owner];
    return update;
}

static ImChange updateInfo(const PassedOn& change)
{
    ImBackupUpdate update{objectInGroup(change)};
    update.info = change.text(vb::BackUpd::objInfo);
    return update;
}

static ImChange updateAttributes(const PassedOn& change)
{
    return nodeAttributeUpdateOf(change.entry[Entry::nodeId], change.verb);
}

static ImChange insertArchive(const PassedOn& change)
{
    using namespace vb::ArchIns;
    const Verb &verb = change.verb, &entry = change.entry;
    ImArchiveInsert insert{objectInGroup(change), entry[Entry::objId]};
    if (change.has(hasSize)) insert.size = entry[Entry::size];
    insert.owner = verb[owner];
    insert.description = verb[description];
    insert.info = change.text(objInfo);
    insert.managementClass = verb[mgmtClassId];
    insert.headerSize = entry[Entry::headerSize];
    insert.attribute = entry[Entry::archAttr];
    return insert;
}

static ImChange renameArchive(const PassedOn& change)
{
    using namespace vb::ArchRename;
    return ImArchiveRename{change.verb[objId], objectOf(change, {fsId, objType, newHl, newLl})};
}

static ImChange deleteArchive(const PassedOn& change)
{
    const Verb& verb = change.verb;
    return ImArchiveDelete{verb.code() == VB_ObjectDel ? verb[vb::ObjectDel::objId] : verb[vb::ArchDel::objId]};
}

static ImChange beginRetention(const PassedOn& change)
{
    return ImArchiveBeginRetention{change.verb[vb::ArchUpd::objId]};
}

static ImChange changeGroup(const PassedOn& change)
{
    using namespace vb::GroupHandler;
    constexpr std::size_t idSize = 8;
    const Verb& verb = change.verb;
    const std::span<const std::byte> ids = verb[members];
    ImGroupAssign group{.type = static_cast<ImGroup>(smGroupTypeFromWire(verb[groupType]))};
    if (change.has(hasOwner)) group.owner = change.entry[Entry::owner];
    group.leader = verb[groupLeaderId];
    const std::size_t count = std::min<std::size_t>(verb[memberCount], ids.size() / idSize);
    for (std::size_t i = 0; i < count; i++) group.members.push_back(be64(&ids[i * idSize]));
    return group;
}

static ImChange leaveGroup(const PassedOn& change)
{
    ImChange group = changeGroup(change);
    std::get<ImGroupAssign>(group).removes = true;
    return group;
}

namespace
{
struct ChangeKind {
    std::uint32_t number; // fixed: sent
    std::uint32_t verbs[2];
    int fields; // flags of the fields that the entry must have
    ImChange (*read)(const PassedOn& change);
};
} // namespace
static constexpr ChangeKind changeKinds[] = {
    {1, {VB_BackIns, VB_BackInsEnhanced}, hasDomain | hasId, insertBackup},
    {2, {VB_BackRebind}, hasDomain, rebind},
    {3, {VB_BackRename, VB_BackRenameEnhanced}, hasOwner, rename},
    {4, {VB_BackRenameEnhanced}, hasDomain | hasOwner, merge},
    {5, {VB_ObjectDel}, hasDomain | hasId | hasOwner, deleteBackup},
    {6, {VB_BackDel}, hasDomain, deactivate},
    {7, {VB_BackUpd}, 0, updateOwner},
    {8, {VB_BackUpd}, 0, updateInfo},
    {9, {VB_BackUpdAttr}, 0, updateAttributes},
    {10, {VB_ArchIns}, hasDomain | hasId, insertArchive},
    {11, {VB_ArchRename}, hasOwner, renameArchive},
    {12, {VB_ArchDel, VB_ObjectDel}, hasDomain | hasOwner, deleteArchive},
    {13, {VB_ArchUpd}, hasOwner, beginRetention},
    {19, {VB_GroupHandler}, 0, changeGroup},
    {20, {VB_GroupHandler}, 0, leaveGroup},
};

// ---- The batch -----------------------------------------------------------------------------------------------------

static NodeReason answerFor(ImRc rc)
{
    static constexpr std::pair<ImRc, NodeReason> answers[] = {{imOk, nodeOk},
                                                              {imNoRetention, nodeNoDestination},
                                                              {imNoFs, nodeNoFs},
                                                              {imNotFound, nodeNotFound},
                                                              {imFileExists, nodeExists},
                                                              {imNoActive, nodeNoActive},
                                                              {imNoLogSpace, nodeNoLogSpace},
                                                              {imNoDbSpace, nodeNoDbSpace},
                                                              {imNameHasVersions, nodeDuplicate},
                                                              {imNoBase, nodeNoBase},
                                                              {imMergeRefused, nodeNoMerge},
                                                              {imIsGrouped, nodeBadGroup},
                                                              {imStoreConflict, nodeWriteFailed}};
    for (const auto& [inventory, answer] : answers)
        if (inventory == rc) return answer;
    return nodeInternal;
}

// The verbs of the batch. Empty: the batch is damaged.
static std::vector<Verb> takeVerbs(SmSession& sess, const Verb& batch)
{
    std::vector<Verb> verbs;
    std::span<std::byte> rest = batch[vb::TbBatchOp::verbs];
    for (int left = batch[vb::TbBatchOp::count]; left > 0; left--) {
        constexpr std::size_t shortestHeader = 4, longestHeader = 12;
        if (rest.size() < shortestHeader) return {};
        std::byte header[longestHeader]{};
        std::copy_n(rest.begin(), std::min(rest.size(), longestHeader), header);
        const std::size_t size = verbReadHeader(header).size;
        if (size < shortestHeader || size > rest.size()) return {};
        verbs.emplace_back(rest.first(size));
        rest = rest.subspan(size);
        if (!smIsValidVerbEx(sess, verbs.back(), false)) return {};
    }
    return rest.empty() ? verbs : std::vector<Verb>();
}

static const ChangeKind* kindOf(const PassedOn& change)
{
    constexpr std::uint16_t version = 2;
    const std::uint32_t number = change.entry[Entry::operation];
    const auto* const kind = std::find_if(std::begin(changeKinds), std::end(changeKinds),
                                          [number](const ChangeKind& each) { return each.number == number; });
    if (kind == std::end(changeKinds)) {
        outDiagf(HERE, "Unsupported operation type %u.", number);
        return nullptr;
    }
    const int fields = change.entry[Entry::flags1] << 8 | change.entry[Entry::flags2];
    const bool isKnown = change.verb.code() == kind->verbs[0] || change.verb.code() == kind->verbs[1];
    return isKnown && change.entry[Entry::version] == version && (fields & kind->fields) == kind->fields ? kind
                                                                                                         : nullptr;
}

// Reads the changes of a batch, which must all belong to one node and one transaction.
static bool readChanges(const std::vector<Verb>& verbs, std::uint64_t& txnIndex, std::optional<ImChanges>& changes)
{
    const std::size_t count = verbs.size() / 2;
    if (verbs[count].code() == VB_InvOpEntry) txnIndex = verbs[count][Entry::txnIndex];
    std::vector<ImChange> all;
    ImRequester requester;
    for (std::size_t i = 0; i < count; i++) {
        const PassedOn change{verbs[i], verbs[count + i]};
        if (change.verb.code() == VB_InvOpEntry || change.entry.code() != VB_InvOpEntry) return false;
        const ChangeKind* const kind = kindOf(change);
        if (!kind) return false;
        const std::uint32_t node = change.entry[Entry::nodeId];
        if (change.entry[Entry::txnIndex] != txnIndex || (i && node != requester.node)) return false;
        requester.node = node;
        if (change.has(hasOwner)) requester.owner = change.entry[Entry::owner];
        if (change.has(hasDomain) && !requester.policy) {
            requester.policy = pmOpenDomain(change.entry[Entry::domain]);
            if (!requester.policy) return false;
        }
        all.push_back(kind->read(change));
    }
    changes.emplace(std::move(requester));
    for (ImChange& change : all) changes->add(std::move(change));
    return true;
}

std::uint32_t doInventoryOp(SmSession& sess, const Verb& batch)
{
    std::uint64_t txnIndex = 0;
    std::optional<ImChanges> changes;
    const std::vector<Verb> verbs = takeVerbs(sess, batch);
    if (verbs.empty() || verbs.size() % 2) return nodeInternal;
    const bool isSound = readChanges(verbs, txnIndex, changes);
    const StaTxn txn(sess.id, txnIndex);
    if (!txn) return nodeInternal;
    const StaTables turn(txn); // other verbs that use the transaction's tables wait
    const std::uint32_t answer = isSound ? answerFor(changes->apply(txn)) : nodeInternal;
    TRACE(DBNETDB, "%zu changes of the inventory by %s: %u.", verbs.size() / 2, sess.id.c_str(), answer);
    if (answer) tmCondemn(txn); // the agent must not commit only some of the changes
    return answer;
}
