// Queries of backups, by many conditions or by group.
#include "node/backupquery.h"

#include "accounts/accounts.h"
#include "inventory/imgroupquery.h"
#include "messages/session.h"
#include "node/askednode.h"
#include "node/place.h"
#include "node/queryend.h"
#include "node/toc.h"
#include "output/outmsg.h"

// ---- The queried node ----------------------------------------------------------------------------------------------

int nodeRefuseOldClient(const NodeSession& session)
{
    nodeTell(session, SESS_RTRV_DLCLIENT);
    return nodeClientTooOld;
}

int nodeFindBackups(NodeSession& session, std::string_view name, std::uint32_t& id)
{
    AskedNode asked;
    if (const int rc = nodeFindAsked(session, name, asked)) return rc;
    id = asked.id;
    const FunctionMap& functions = session.sess.funcMap;
    if (!asked.isOwn && !functions.has(canSubfiles)) {
        const auto other = nodeDirectory.find(name);
        if (other && other->hasSubfiles) return nodeRefuseOldClient(session);
    }
    bool hasLongPaths = false;
    if (const ImRc rc = imNodeHasLongNameFs(*session.txn, id, hasLongPaths)) return nodeEndQuery(session, rc, false);
    return hasLongPaths && !functions.has(takesLongPaths) ? nodeRefuseOldClient(session) : nodeOk;
}

// ---- Answers -------------------------------------------------------------------------------------------------------

namespace
{
class Answers
{
public:
    // `inSets`: the places of objects in backup sets.
    Answers(NodeSession& session, bool hasOrder, bool hasAllGroups, TbHandle* inSets)
        : session(session), place(hasOrder, inSets), hasAllGroups(hasAllGroups)
    {
    }
    [[nodiscard]] int send(const BackupObject& backup);

private:
    VerbBuilder begin(VerbCode code, const BackupObject& backup) const;
    [[nodiscard]] int sendShort(const BackupObject& backup);
    [[nodiscard]] int sendLong(const BackupObject& backup, const ImBackupGroups& groups);

    NodeSession& session;
    ObjectPlace place;
    const bool hasAllGroups;
    BfOrder baseOrder;
    std::uint64_t baseWithOrder = 0;
};
} // namespace

// The fields that all forms of the answer have, in the same places.
VerbBuilder Answers::begin(VerbCode code, const BackupObject& backup) const
{
    using namespace vb::BackQryRespEnhanced3;
    VerbBuilder answer(code);
    answer.set(fsId, backup.fs)
        .set(objType, smObjTypeToWire(static_cast<std::uint8_t>(backup.type)))
        .set(hl, backup.high)
        .set(ll, backup.low)
        .set(copyGroupId, backup.copyGroup)
        .set(mgmtClassId, backup.managementClass)
        .set(vb::BackQryRespEnhanced3::owner, backup.owner)
        .set(objId, backup.id);
    return answer;
}

int Answers::sendShort(const BackupObject& backup)
{
    using namespace vb::BackQryResp;
    VerbBuilder answer = begin(VB_BackQryResp, backup);
    answer.set(retrieveOrder, place.packedOrder())
        .set(mediaClass, place.mediaClass())
        .set(state, static_cast<std::uint8_t>(backup.state))
        .set(insertDate, backup.inserted)
        .set(deactivateDate, backup.deactivated.value_or(foreverDate))
        .set(constant61, 1)
        .set(objInfo, std::as_bytes(std::span(backup.info)));
    return nodeSend(session, answer);
}

static std::string groupBytes(const BackupObject& backup, const ImBackupGroups& groups)
{
    static constexpr std::size_t groupSize = 9, mostGroups = 3200 / groupSize;
    std::string all;
    for (const auto& [type, leader] : groups.all) {
        if (all.size() == mostGroups * groupSize) break;
        const std::uint64_t shown = bytes::big(leader == backup.id ? 0 : leader);
        all += static_cast<char>(smGroupTypeToWire(static_cast<std::uint8_t>(type)));
        all.append(reinterpret_cast<const char*>(&shown), sizeof shown);
    }
    return all;
}

int Answers::sendLong(const BackupObject& backup, const ImBackupGroups& groups)
{
    using namespace vb::BackQryRespEnhanced3;
    const bool hasGroups = session.sess.funcMap.has(canSubfiles);
    VerbBuilder answer = begin(hasGroups ? VB_BackQryRespEnhanced3 : VB_BackQryRespEnhanced2, backup);
    answer.set(retrieveOrder0, place.order.volume)
        .set(retrieveOrder1, place.order.position)
        .set(retrieveOrder2, place.order.offset)
        .set(mediaClass, place.mediaClass())
        .set(state, static_cast<std::uint8_t>(backup.state))
        .set(insertDate, backup.inserted)
        .set(deactivateDate, backup.deactivated.value_or(foreverDate))
        .set(constant73, 1)
        .set(objInfo, std::as_bytes(std::span(backup.info)));
    if (!hasGroups || !groups.type) return nodeSend(session, answer);

    if (groups.isDelta && backup.type == ImObject::file)
        answer.set(objType, smObjTypeToWire(static_cast<std::uint8_t>(ImObject::fileDelta)));
    answer.set(groupType, smGroupTypeToWire(static_cast<std::uint8_t>(*groups.type)))
        .set(baseObjId, groups.base)
        .set(baseOrder0, baseOrder.volume)
        .set(baseOrder1, baseOrder.position)
        .set(baseOrder2, baseOrder.offset)
        .set(baseObjInfo, std::as_bytes(std::span(groups.baseInfo)))
        .set(isLeader, groups.isLeader)
        .set(tocFlags, static_cast<std::uint8_t>((groups.hasContents ? 1 : 0) | (groups.baseHasContents ? 2 : 0)));
    const std::string all = hasAllGroups ? groupBytes(backup, groups) : "";
    answer.set(vb::BackQryRespEnhanced3::groups, std::as_bytes(std::span(all)));
    return nodeSend(session, answer);
}

int Answers::send(const BackupObject& backup)
{
    ImBackupGroups groups;
    if (const ImRc rc = imGetBackupGroups(*session.txn, backup, groups)) return nodeReasonOf(session, rc);
    const FunctionMap& functions = session.sess.funcMap;
    if (groups.isDelta && !functions.has(canSubfiles)) return nodeRefuseOldClient(session);
    if (const int failed = place.find(session, backup.id)) return failed;
    if (place.hasOrder && groups.isDelta && groups.base != baseWithOrder) { // deltas in a row often have the same base
        if (const ImRc rc = imGetRtrvOrder(*session.txn, groups.base, baseOrder)) return nodeReasonOf(session, rc);
        baseWithOrder = groups.base;
    }
    return functions.has(canSubfiles) || functions.has(takesWholeOrder) ? sendLong(backup, groups) : sendShort(backup);
}

// ---- By conditions -------------------------------------------------------------------------------------------------

static std::optional<ImState> stateOf(std::uint8_t state)
{
    if (state != 1 && state != 2) return {};
    return static_cast<ImState>(state);
}

namespace
{
struct Question { // where a question's fields are in the verb
    VerbText node, high, low, owner;
    VerbNumber<std::uint32_t> fs, copyGroup, managementClass;
    VerbNumber<std::uint8_t> type, state, wantsOrder;
    VerbDate pointInTime;
};
} // namespace

static int answerBackups(NodeSession& session, const Verb& verb, const Question& asked, std::uint32_t contents = 0)
{
    const auto pattern = [&verb](VerbText field) { return std::string(verb[field]); };
    ImBackupsWanted wanted{.fs = verb[asked.fs]};
    if (const int rc = nodeFindBackups(session, verb[asked.node], wanted.node)) return rc;
    wanted.types = static_cast<ImBackupTypes>(smObjTypeFromWire(verb[asked.type]));
    wanted.high = pattern(asked.high);
    wanted.low = pattern(asked.low);
    wanted.copyGroup = verb[asked.copyGroup];
    wanted.managementClass = verb[asked.managementClass];
    wanted.state = stateOf(verb[asked.state]);
    wanted.owner = pattern(asked.owner);
    // Older clients do not set the point in time.
    if (session.sess.funcMap.has(canEnhancedSignOn)) wanted.pointInTime = verb[asked.pointInTime];
    std::unique_ptr<TbHandle> inSets;
    if (contents)
        if (const int rc = nodeShowContents(session, contents, &inSets)) return rc;
    ImBackupQuery query(*session.txn, {session.sess.nodeId, session.sess.owner}, std::move(wanted));
    Answers answers(session, verb[asked.wantsOrder] == 1, true, inSets.get());
    return nodeAnswerAll(session, query, true, [&](const auto& found) { return answers.send(found); });
}

static int doBackQry(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackQry;
    static constexpr Question asked{vb::BackQry::node, hl,      ll,    owner,     fsId,   copyGroupId,
                                    mgmtClassId,       objType, state, wantOrder, pitDate};
    return answerBackups(session, verb, asked);
}

// ---- By groups -----------------------------------------------------------------------------------------------------

namespace
{
struct MembersQuestion {
    std::string_view node{};
    std::uint8_t groupType = 0;
    ImMembersWanted wanted{};
    std::uint32_t contents = 0;
    bool wantsOrder = false, wantsAllGroups = false;
};
} // namespace

static int answerMembers(NodeSession& session, MembersQuestion asked)
{
    ImMembersWanted& wanted = asked.wanted;
    std::unique_ptr<TbHandle> inSets;
    if (const int rc = nodeFindBackups(session, asked.node, wanted.node)) return rc;
    if (asked.contents)
        if (const int rc = nodeShowContents(session, asked.contents, &inSets)) return rc;
    Answers answers(session, asked.wantsOrder, asked.wantsAllGroups, inSets.get());
    if (smGroupTypeFromWire(asked.groupType) != static_cast<std::uint8_t>(ImGroup::peer)) {
        outDiagf(HERE, "Invalid group type on query.~");
        return nodeInternal;
    }
    ImGroupMemberQuery query(*session.txn, {session.sess.nodeId, session.sess.owner}, std::move(wanted));
    return nodeAnswerAll(session, query, false, [&](const auto& found) { return answers.send(found); });
}

static int doBackQryEnhanced3(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackQryEnhanced3;
    static constexpr std::uint8_t groupMembersWanted = 12;
    if (verb[objType] == groupMembersWanted)
        return answerMembers(session, {verb[vb::BackQryEnhanced3::node],
                                       verb[groupType],
                                       {.fs = verb[fsId], .leader = verb[groupLeaderId]},
                                       verb[tocHandle],
                                       verb[wantOrder] == 1});
    static constexpr Question asked{
        vb::BackQryEnhanced3::node, hl, ll, owner, fsId, copyGroupId, mgmtClassId, objType, state, wantOrder, pitDate};
    return answerBackups(session, verb, asked, verb[tocHandle]);
}

static int doBackQryGroups(NodeSession& session, const Verb& verb)
{
    using namespace vb::BackQryGroups;
    ImMembersWanted wanted{.fs = verb[fsId], .leader = verb[groupLeaderId]};
    if (verb[objType]) wanted.types = static_cast<ImBackupTypes>(smObjTypeFromWire(verb[objType]));
    if (!verb[hl].empty()) wanted.high = std::string(verb[hl]);
    wanted.state = stateOf(verb[state]);
    const std::uint32_t contents = verb[version] >= 2 ? verb[tocHandle] : 0;
    return answerMembers(session,
                         {verb[vb::BackQryGroups::node], verb[groupType], std::move(wanted), contents, false, true});
}

static const NodeVerbs verbs{{VB_BackQry, NodeRule::query, doBackQry},
                             {VB_BackQryEnhanced3, NodeRule::query, doBackQryEnhanced3},
                             {VB_BackQryGroups, NodeRule::query, doBackQryGroups}};
