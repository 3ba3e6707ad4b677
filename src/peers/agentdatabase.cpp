// Sessions of storage agents that work in this server's database.
#include <map>

#include "command/operands.h"
#include "device/pvrmanager.h"
#include "kernel/atend.h"
#include "messages/lanfree.h"
#include "node/agent.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "peers/agentdatabase_private.h"
#include "peers/agenttxns.h"
#include "peers/policyload.h"
#include "peers/sessions.h"
#include "session/resourcewait.h"
#include "session/signon/outbound.h"
#include "session/smcancel.h"

// ---- Short exchanges -----------------------------------------------------------------------------------------------

static bool doPing(SmSession& sess, const Verb&)
{
    smResUpdateSess(sess.sessNum, sess.id);
    return smSendVerb(sess, VerbBuilder(VB_Ping).finish());
}

static bool doTime(SmSession& sess, const Verb&) { return smSendTime(sess); }

// ---- The agent's next start ----------------------------------------------------------------------------------------

// Whether the session is the agent's own, or one that it runs for a client.
static bool isOf(SmSession& sess, const std::string& agent)
{
    const Locked locked(sess.mutex);
    return sess.agentName == agent || (sess.clientType == ClientType::server && sess.id == agent);
}

// Ends the sessions and transactions that an earlier run of the agent has left, and frees its drives.
static bool doCancelOldSess(SmSession& sess, const Verb& verb)
{
    const std::string_view name = verb[vb::CancelOldSessions::stAgentName];
    const Date start = verb[vb::CancelOldSessions::startTime];
    if (!name.empty() && name != sess.id) {
        outDiagf(HERE, "Storage agent %s must not end the sessions of %s.", sess.id.c_str(), std::string(name).c_str());
        return true;
    }
    for (const Session& other : smSessions())
        if (other->sessNum != sess.sessNum && other->startDate < start && isOf(*other, sess.id))
            (void)smCancelSessionByNum(other->sessNum);
    peerAbortStaTxns(sess.id, start);
    peerEndAgentUses(sess.id);
    pvrFreeAllSharedDrives(sess.id);
    return true;
}

// ---- Verbs ---------------------------------------------------------------------------------------------------------

namespace
{
struct AgentVerb {
    VerbCode code;
    AgentVerbHandler serve;
};
} // namespace
static constexpr AgentVerb agentVerbs[] = {
    {VB_TbOp, doTableOperation},
    {VB_TbBatchOp, doDatabaseBatch},
    {VB_BeginTxn, doBeginTransaction},
    {VB_TmEnd, doEndTransaction},
    {VB_TmLock, doTmLock},
    {VB_TmUnLock, doTmUnLock},
    {VB_Ping, doPing},
    {VB_TimeQry, doTime},
    {VB_CancelOldSessions, doCancelOldSess},
    {VB_QueryServerOption, doGetServerOption},
    {VB_AssignIDRequest, peerDoAssignIds},
    {VB_LFAttrMgr, peerServerGetLFAttrs},
    {VB_LFConfigMgr, doSendConfigInfo},
    {VB_PmLoadDomain, doLoadDomain},
    {VB_PmUnLoadDomain, doUnLoadDomain},
};

// Whether the verb begins work for an agent that has lost its last path since its sign-on. If so, ends all its work.
static bool hasLostLastPath(SmSession& sess, const Verb& verb)
{
    const bool beginsWork = verb.code() == VB_BeginTxn || verb.code() == VB_LFAttrMgr;
    if (!beginsWork || smIsAgent(sess.id)) return false;
    outMsgf(SM_STA_NO_PATH, sess.sessNum, sess.id);
    peerAbortStaTxns(sess.id);
    peerEndAgentUses(sess.id);
    return true;
}

static bool serve(SmSession& sess, const Verb& verb)
{
    if (hasLostLastPath(sess, verb)) return false;
    for (const AgentVerb& row : agentVerbs)
        if (row.code == verb.code()) return row.serve(sess, verb);
    return smOutOfSequence(sess, verb);
}

// ---- The session ---------------------------------------------------------------------------------------------------

static PkMutex mutex{"sessions of agents"};
static std::map<std::string, int> sessionCounts GUARDED_BY(mutex);

static void endAgentSession(const SmSession& sess)
{
    {
        const Locked lock(mutex);
        if (--sessionCounts[sess.id]) return;
    }
    nodeEndAgentRest(sess.id);
    if (sess.termReason != TermReason::severed) return; // the agent's transactions can go on in another session
    peerAbortStaTxns(sess.id);
    peerEndAgentUses(sess.id);
}

void peerDatabaseServerSession(SmSession& sess, SignOn&)
{
    {
        const Locked lock(mutex);
        sessionCounts[sess.id]++;
    }
    const AtEnd end([&sess] { endAgentSession(sess); });
    Verb verb;
    do {
        verb = smRecvVerb(sess);
    } while (verb && verb.code() != VB_SignOff && serve(sess, verb));
    if (!verb) sess.inTxn = true; // so that a broken session is reported
}

// ---- Display -------------------------------------------------------------------------------------------------------

static AdmRc showAgents(AdmCmdDesc& cmd)
{
    bool areForgotten = false;
    if (const AdmRc rc = admOperands(cmd, 0, {aWord<bool>(areForgotten, {{"CLEARLIST", 9, true}})})) return rc;
    std::map<std::string, int> agents;
    {
        const Locked lock(mutex);
        if (areForgotten) std::erase_if(sessionCounts, [](const auto& one) { return one.second == 0; });
        agents = sessionCounts;
    }
    if (areForgotten) return RC_OK;
    outPrintf(cmd.out, "List of storage agents that have connected to this server:~");
    for (const auto& [name, sessions] : agents) outPrintf(cmd.out, "    %s~", name.c_str());
    if (agents.empty()) outPrintf(cmd.out, "    *NONE*~");
    return RC_OK;
}

static const AdmCommands commands{{"SHOW STALIST", showAgents}};
