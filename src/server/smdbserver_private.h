// Handlers for the verbs of a storage agent. False: the session is over.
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
std::uint32_t DoInventoryOp(SESSDESC& sess, const Verb& batch); // returns the answer's rc
bool DoGetServerOption(SESSDESC& sess, const Verb& verb);
bool SmDoAssignIds(SESSDESC& sess, const Verb& verb);
bool smServerGetLFAttrs(SESSDESC& sess, const Verb& verb);
bool DoSendConfigInfo(SESSDESC& sess, const Verb& verb);

void smOpenToAgents(const std::string& table); // lets agents change all of the table, for tests
void smEndAgentUses(const std::string& agent); // nodes and administrators no longer count as in use at the agent
