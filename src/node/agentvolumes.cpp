// Storage agents that write to volumes of this server. An agent asks for volumes and reports whether it could open
// them, then what it has written.
#include <map>

#include "bitfile/bfagent.h"
#include "db/db.h"
#include "device/pvrlanfree.h"
#include "messages/lanfree.h"
#include "node/agent.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "session/resourcewait.h"
#include "session/verbs/verbs.h"
#include "storage/sequential/aslfstore.h"

using namespace vb::LFStoreMgr;

// ---- Short exchanges -----------------------------------------------------------------------------------------------

static int send(SmSession& sess, VerbBuilder& verb) { return smSendVerb(sess, verb) && smFlushVerb(sess) ? 0 : -1; }

int nodeAnswerPing(SmSession& sess)
{
    enum : std::uint16_t { alive = 2, notKnown = 3 };
    VerbBuilder answer(VB_LFPing);
    answer.set(vb::LFPing::version, smResUpdateSess(sess.sessNum) ? alive : notKnown);
    return send(sess, answer);
}

static VerbBuilder decision(AgentOp operation, int reason = 0)
{
    VerbBuilder verb(VB_LFAgentOp);
    verb.set(vb::LFAgentOp::version, 1)
        .set(vb::LFAgentOp::rc, static_cast<std::uint32_t>(reason))
        .set(vb::LFAgentOp::operation, static_cast<std::uint16_t>(operation));
    return verb;
}

int nodeReportAgentOperation(SmSession& sess, AgentOp operation, int reason)
{
    VerbBuilder verb = decision(operation, reason);
    return send(sess, verb);
}

bool nodeAwaitsAgentOp(const Verb& insert)
{
    struct Row {
        VerbCode code;
        VerbNumber<std::uint64_t> size;
    };
    static constexpr Row rows[] = {
        {VB_MigrIns, vb::MigrIns::size},         {VB_ArchIns, vb::ArchIns::size},
        {VB_BackIns, vb::BackIns::size},         {VB_BackInsNorm, vb::BackInsNorm::size},
        {VB_ArchInsNorm, vb::ArchInsNorm::size}, {VB_BackInsNormEnhanced, vb::BackInsNormEnhanced::size},
        {VB_MigrInsNorm, vb::MigrInsNorm::size}, {VB_BackInsEnhanced, vb::BackInsEnhanced::size},
    };
    return std::any_of(std::begin(rows), std::end(rows),
                       [&insert](const Row& row) { return row.code == insert.code() && insert[row.size] != 0; });
}

// ---- The agent at work ---------------------------------------------------------------------------------------------

// An agent that cannot open volumes gets none for some minutes.
static PkMutex restMutex{"agents that rest"};
static std::map<std::string, std::uint64_t> restsUntilNs GUARDED_BY(restMutex); // by the agents' names

static void rest(const std::string& agent)
{
    static constexpr std::uint64_t restNs = 300 * nsPerSecond;
    const Locked lock(restMutex);
    restsUntilNs[agent] = clockMonotonicNs() + restNs;
}

void nodeEndAgentRest(const std::string& agent)
{
    const Locked lock(restMutex);
    restsUntilNs.erase(agent);
}

static bool isResting(const std::string& agent)
{
    const Locked lock(restMutex);
    const auto at = restsUntilNs.find(agent);
    return at != restsUntilNs.end() && clockMonotonicNs() < at->second;
}

namespace
{
enum class BitfileStep : std::uint16_t { alone = 1, begin = 2, add = 3, close = 4 }; // fixed: sent

class Agent final : public BfAgent
{
public:
    explicit Agent(SmSession& sess) : sess(sess) {}
    const std::string& name() const override { return sess.agentName; }
    bool canWrite() const override { return unopened < mostUnopened && !isResting(sess.agentName); }
    BfRc store(AsAgentStore& store, const BfAgentObject& object, std::uint64_t& bytes) override;
    BfRc close(AsAgentStore& store, std::uint64_t bytes, SsStored& stored) override;

private:
    bool answer(const Verb& verb, AsAgentStore& store); // false: the session is over
    SsRc findVolume(bool waits, AsAgentStore& store, AgentVolume& volume) const;
    bool lendVolume(const Verb& question, AsAgentStore& store);
    bool noteOpened(const Verb& report, AsAgentStore& store);
    Verb await(VerbBuilder& order, AsAgentStore& store);

    static constexpr int mostUnopened = 3;
    SmSession& sess;
    int unopened = 0; // volumes in a row that the agent could not open
    std::string lent; // the volume that the agent got last
};
} // namespace

// The next volume to which the agent has a path, with its name at the agent.
SsRc Agent::findVolume(bool waits, AsAgentStore& store, AgentVolume& volume) const
{
    for (;;) {
        if (const SsRc rc = unopened < mostUnopened ? store.lend(waits, volume) : ssUnavailable) return rc;
        const DevClassPointer devClass = pvrFindDevClass(volume.classId);
        if (!devClass || pvrTestLanFreePath(name(), *devClass, &volume.name)) return ssOk;
        if (const SsRc rc = store.noteOpened(volume, pvrUnreachable)) return rc;
    }
}

bool Agent::lendVolume(const Verb& question, AsAgentStore& store)
{
    const bool waits = question[wait] && sess.waitsForMounts;
    AgentVolume volume;
    SsRc rc = findVolume(waits, store, volume);
    if (rc && unopened) {
        rc = ssUnavailable; // the pool's next pools may have space
        unopened = mostUnopened;
        outMsgf(AGENT_LACKS_VOLUMES, name(), lent, sess.sessNum);
        rest(name());
    }
    VerbBuilder answer = agentMediaVerb(AgentMedia::useVolume, rc);
    if (!rc) {
        answer.set(serverId, dbGetInstallId()); // the agent writes this id into the blocks of tapes
        agentPutVolume(answer, volume);
        lent = volume.isNewScratch ? "*SCRATCH*" : volume.name;
        PvrKeep::giveUp(); // the agent may need the drive
    }
    return send(sess, answer) == 0;
}

// Notes whether the agent could open a volume. The agent writes only after the answer.
bool Agent::noteOpened(const Verb& report, AsAgentStore& store)
{
    AgentVolume volume;
    const auto failed = static_cast<PvrRc>(report[vb::LFStoreMgr::rc]);
    const SsRc rc = agentReadVolume(report, volume) ? store.noteOpened(volume, failed) : ssInternal;
    unopened = failed ? unopened + 1 : 0;
    VerbBuilder noted = agentMediaVerb(AgentMedia::mountNoted, rc);
    return send(sess, noted) == 0;
}

static bool noteFull(const Verb& report, AsAgentStore& store)
{
    AgentVolume volume;
    return agentReadVolume(report, volume) && store.noteFull(volume.id, volume.position) == ssOk;
}

static AgentMedia mediaOf(const Verb& verb)
{
    const bool isKnown = verb.code() == VB_LFStoreMgr && verb[vb::LFStoreMgr::version] <= 1;
    return isKnown ? static_cast<AgentMedia>(verb[action]) : AgentMedia{};
}

bool Agent::answer(const Verb& verb, AsAgentStore& store)
{
    if (verb.code() == VB_LFPing) return nodeAnswerPing(sess) == 0;
    if (mediaOf(verb) == AgentMedia::needVolume) return lendVolume(verb, store);
    if (mediaOf(verb) == AgentMedia::mounted) return noteOpened(verb, store);
    if (mediaOf(verb) == AgentMedia::volumeFull && noteFull(verb, store)) return true;
    return smOutOfSequence(sess, verb);
}

// Sends the order, and serves the agent until it reports the end. None: the session is over.
Verb Agent::await(VerbBuilder& order, AsAgentStore& store)
{
    if (send(sess, order)) return {};
    Verb verb = smRecvVerb(sess);
    while (verb && mediaOf(verb) != AgentMedia::endOfData) {
        smResUpdateSess(sess.sessNum);
        verb = answer(verb, store) ? smRecvVerb(sess) : Verb();
    }
    return verb;
}

static BfRc resultOf(const Verb& report, AsAgentStore& store)
{
    if (!report) return bfSourceFailed;
    const auto rc = static_cast<BfRc>(report[vb::LFStoreMgr::rc]);
    if (rc == bfWriteFailed) store.noteError();
    return rc;
}

BfRc Agent::store(AsAgentStore& store, const BfAgentObject& object, std::uint64_t& bytes)
{
    using namespace vb::LFAgentOp;
    const BitfileStep step = !object.isFirst ? BitfileStep::add
                             : object.isLast ? BitfileStep::alone
                                             : BitfileStep::begin;
    const StoragePool& into = store.destination();
    VerbBuilder order = decision(AgentOp::byAgent);
    order.set(objId, object.bitfile)
        .set(ck1, object.node)
        .set(ck2, object.group)
        .set(pool, into.name)
        .set(vb::LFAgentOp::poolId, static_cast<std::uint32_t>(into.id))
        .set(devClassId, into.classId)
        .set(value71, store.current())
        .set(storeAction, static_cast<std::uint16_t>(step))
        .set(headerVerb, object.header);
    const Verb report = await(order, store);
    if (const BfRc failed = resultOf(report, store)) return failed;
    AgentAmounts amounts;
    if (!agentReadAmounts(report, amounts) || amounts.second < object.header.size()) return bfInternal;
    bytes = amounts.second;
    sess.objectBytes += amounts.second - object.header.size();
    store.count(bytes);
    return bfOk;
}

BfRc Agent::close(AsAgentStore& store, std::uint64_t bytes, SsStored& stored)
{
    VerbBuilder order = decision(AgentOp::byAgent);
    order.set(vb::LFAgentOp::storeAction, static_cast<std::uint16_t>(BitfileStep::close));
    const Verb report = await(order, store);
    if (const BfRc failed = resultOf(report, store)) return failed;
    std::vector<AgentSegment> parts;
    AgentVolume last;
    const bool isComplete = agentReadSegments(report, parts) && agentReadVolume(report, last);
    if (isComplete && store.close(parts, last.position, bytes, stored) == ssOk) return bfOk;
    outDiagf(HERE, "Storage agent %s reports a bitfile that does not fit to its volumes.", name().c_str());
    return bfWriteFailed;
}

std::shared_ptr<BfAgent> nodeMakeAgent(SmSession& sess) { return std::make_shared<Agent>(sess); }
