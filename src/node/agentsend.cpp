#include "node/agentsend.h"

#include "device/pvr.h"
#include "device/pvrlanfree.h"
#include "node/agent.h"
#include "node/nodesession.h"
#include "session/data/smdata.h"
#include "session/resourcewait.h"
#include "session/verbs/verbs.h"
#include "storage/sequential/asshared.h"

// Whether the agent has a path to the volume, and the data is worth a request. `volume` gets the agent's name for it.
static bool findForAgent(const NodeSession& session, const AgentSend& how, std::uint64_t length, AgentVolume& volume)
{
    constexpr std::uint64_t worthTheQuestion = 32 * 1024;
    const DevClassPointer devClass = pvrFindDevClass(volume.classId);
    const bool isLarge = length >= worthTheQuestion || (devClass && devClass->type != DeviceType::file);
    const bool isWorthIt = how.isOnlyWay || (isLarge && volume.id != session.closedToAgent);
    return devClass && isWorthIt && pvrTestLanFreePath(session.sess.agentName, *devClass, &volume.name);
}

static bool order(SmSession& sess, const AgentSend& how, const BfPlace& place,
                  const std::vector<AgentSegment>& segments, const std::vector<AgentVolume>& volumes)
{
    for (const AgentVolume& volume : volumes) {
        VerbBuilder verb = agentMediaVerb(AgentMedia::useVolume);
        agentPutVolume(verb, volume);
        if (!smSendVerb(sess, verb)) return false;
    }
    VerbBuilder verb = agentMediaVerb(AgentMedia::sendData);
    verb.set(vb::LFStoreMgr::bfId, place.stored.writtenAs.value_or(place.bitfile))
        .set(vb::LFStoreMgr::bfCount, how.headerSize)
        .set(vb::LFStoreMgr::lockMode, how.sendsHeader);
    agentPutSegments(verb, segments);
    agentPutAmounts(verb, {.kind = how.isPartial ? std::uint8_t{VB_PartialObjData} : std::uint8_t{0},
                           .first = place.offset,
                           .second = place.length,
                           .count = how.confirmAt,
                           .format = static_cast<std::uint32_t>(place.stored.format)});
    return smSendVerb(sess, verb);
}

static BfRc awaitEnd(SmSession& sess, std::uint64_t& sent)
{
    for (;;) {
        const Verb verb = smRecvVerb(sess);
        if (!verb) return bfSinkFailed;
        smResUpdateSess(sess.sessNum, sess.id);
        if (verb.code() == VB_LFPing) {
            if (nodeAnswerPing(sess) != 0) return bfSinkFailed;
            continue;
        }
        AgentAmounts amounts;
        const bool isEnd = verb.code() == VB_LFStoreMgr && agentReadAmounts(verb, amounts);
        if (!isEnd) {
            smOutOfSequence(sess, verb);
            return bfSinkFailed;
        }
        sent += amounts.first;
        sess.objectBytes += amounts.second;
        return static_cast<BfRc>(verb[vb::LFStoreMgr::rc]);
    }
}

int nodeEndSendByAgent(SmSession& sess)
{
    VerbBuilder nothing = agentMediaVerb(AgentMedia::sendData);
    std::uint64_t sent = 0;
    return smSendVerb(sess, nothing) && awaitEnd(sess, sent) != bfSinkFailed ? 0 : -1;
}

std::optional<BfRc> nodeSendByAgent(NodeSession& session, const AgentSend& how, const BfPlace& place,
                                    std::uint64_t& sent)
{
    SmSession& sess = session.sess;
    std::vector<AgentSegment> segments;
    std::vector<AgentVolume> volumes;
    if (asDescribeShared(place.txn, place.stored, segments, volumes) != ssOk || segments.size() > agentMostSegments)
        return {};
    for (AgentVolume& volume : volumes)
        if (!findForAgent(session, how, place.length, volume)) return {};
    PvrKeep::giveUp(); // the agent may need the drive
    if (!order(sess, how, place, segments, volumes)) return bfSinkFailed;
    const std::uint64_t before = sent;
    const BfRc rc = awaitEnd(sess, sent);
    if (sent != before)
        smBeginDataSend(sess, {.isPartial = how.isPartial, .confirmAt = how.confirmAt, .isBegun = true});
    if (rc == bfUnavailable) session.closedToAgent = volumes.back().id;
    const bool isUnreadable = rc == bfDamaged || rc == bfReadFailed;
    return rc == bfUnavailable || (isUnreadable && !how.isOnlyWay) ? std::nullopt : std::optional(rc);
}
