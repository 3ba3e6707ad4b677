// How this server answers the verbs of a storage agent. Each handler gives the agent its answer; false: that could not
// be sent, and the session is over. Whatever else goes wrong is in the answer, and the session goes on.
#pragma once

#include "session/session.h"
#include "session/verbs/verbs.h"

using AgentVerbHandler = bool (*)(SESSDESC& sess, const Verb& verb);

bool DoBeginTransaction(SESSDESC& sess, const Verb& verb);
bool DoEndTransaction(SESSDESC& sess, const Verb& verb);
bool DoTmLock(SESSDESC& sess, const Verb& verb);
bool DoTmUnLock(SESSDESC& sess, const Verb& verb);
bool DoTableOperation(SESSDESC& sess, const Verb& verb);
bool DoDatabaseBatch(SESSDESC& sess, const Verb& verb);
std::uint32_t DoInventoryOp(SESSDESC& sess, const Verb& batch); // a batch of the other type; what the answer says
bool DoGetServerOption(SESSDESC& sess, const Verb& verb);
bool SmDoAssignIds(SESSDESC& sess, const Verb& verb);
bool smServerGetLFAttrs(SESSDESC& sess, const Verb& verb);
bool DoSendConfigInfo(SESSDESC& sess, const Verb& verb);

void smOpenToAgents(const std::string& table); // a table for agents, which may change all of it
void smEndAgentUses(const std::string& agent); // of nodes and administrators; the agent is gone
