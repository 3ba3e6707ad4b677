// Handlers for the verbs of a storage agent. Each sends an answer to the agent; false: the answer could not
// be sent, and the session is over. All other failures are in the answer, and the session goes on.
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
std::uint32_t DoInventoryOp(SESSDESC& sess, const Verb& batch); // makes a batch of inventory changes; gives the result
bool DoGetServerOption(SESSDESC& sess, const Verb& verb);
bool SmDoAssignIds(SESSDESC& sess, const Verb& verb);
bool smServerGetLFAttrs(SESSDESC& sess, const Verb& verb);
bool DoSendConfigInfo(SESSDESC& sess, const Verb& verb);

void smOpenToAgents(const std::string& table); // lets storage agents use a table, and change all of it
void smEndAgentUses(const std::string& agent); // ends an absent agent's uses of nodes and administrators
