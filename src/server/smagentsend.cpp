#include "server/smagentsend.h"

#include "command/admres.h"
#include "device/pvrlanfree.h"
#include "server/smagent.h"
#include "session/verbs/verbs.h"
#include "storage/sequential/asshared.h"

static bool findForAgent(const SESSDESC& sess, AgentVolume& volume) // false: it does not reach the volume
{
    const DevClassPointer devClass = pvrFindDevClass(volume.classId);
    return devClass && pvrTestLanFreePath(sess.agentName, *devClass, &volume.name);
}

static bool order(SESSDESC& sess, const AgentSend& how, const BfPlace& place, const std::vector<AgentSegment>& segments,
                  const std::vector<AgentVolume>& volumes)
{
    for (const AgentVolume& volume : volumes) {
        VerbBuilder verb = agentMediaVerb(AgentMedia::useVolume);
        agentPutVolume(verb, volume);
        if (SmSendVerb(sess, verb) != 0) return false;
    }
    VerbBuilder verb = agentMediaVerb(AgentMedia::sendData);
    verb.set(vb::LFStoreMgr::bfId, place.bitfile);
    agentPutSegments(verb, segments);
    agentPutAmounts(verb, {.kind = how.isPartial ? std::uint8_t{VB_PartialObjData} : std::uint8_t{0},
                           .first = place.offset,
                           .second = place.length,
                           .count = how.confirmAt,
                           .format = static_cast<std::uint32_t>(place.stored.format)});
    return SmSendVerb(sess, verb) == 0;
}

static BfRc awaitEnd(SESSDESC& sess, std::uint64_t& sent)
{
    for (;;) {
        const Verb verb = SmRecvVerb(sess);
        if (!verb) return bfSinkFailed;
        admResUpdateSess(sess.sessNum, sess.id);
        if (verb.code() == VB_LFPing) { // it is still at it
            if (smAnswerPing(sess) != 0) return bfSinkFailed;
            continue;
        }
        AgentAmounts amounts;
        const bool isEnd = verb.code() == VB_LFStoreMgr && agentReadAmounts(verb, amounts);
        if (!isEnd) {
            smOutOfSequence(sess, verb);
            return bfSinkFailed;
        }
        sent += amounts.first;
        sess.objectBytes += amounts.first;
        return static_cast<BfRc>(verb[vb::LFStoreMgr::rc]);
    }
}

std::optional<BfRc> smSendByAgent(SESSDESC& sess, const AgentSend& how, const BfPlace& place, std::uint64_t& sent)
{
    constexpr std::uint64_t worthTheQuestion = 32 * 1024;
    std::vector<AgentSegment> segments;
    std::vector<AgentVolume> volumes;
    if (place.length < worthTheQuestion) return {};
    if (asDescribeShared(place.txn, place.stored, segments, volumes)) return {};
    for (AgentVolume& volume : volumes)
        if (!findForAgent(sess, volume)) return {};
    return order(sess, how, place, segments, volumes) ? awaitEnd(sess, sent) : bfSinkFailed;
}
