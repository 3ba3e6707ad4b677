// Handlers for the verbs of a storage agent. False: the session is over.
#pragma once

#include "session/session.h"
#include "session/verbs/verbs.h"

using AgentVerbHandler = bool (*)(SESSDESC& sess, const Verb& verb);

bool doBeginTransaction(SESSDESC& sess, const Verb& verb);
bool doEndTransaction(SESSDESC& sess, const Verb& verb);
bool doTmLock(SESSDESC& sess, const Verb& verb);
bool doTmUnLock(SESSDESC& sess, const Verb& verb);
bool doTableOperation(SESSDESC& sess, const Verb& verb);
bool doDatabaseBatch(SESSDESC& sess, const Verb& verb);
std::uint32_t doInventoryOp(SESSDESC& sess, const Verb& batch); // returns the answer's rc
bool doGetServerOption(SESSDESC& sess, const Verb& verb);
bool smDoAssignIds(SESSDESC& sess, const Verb& verb);
bool smServerGetLFAttrs(SESSDESC& sess, const Verb& verb);
bool doSendConfigInfo(SESSDESC& sess, const Verb& verb);

void smOpenToAgents(const std::string& table); // lets agents change all of the table, for tests
void smEndAgentUses(const std::string& agent); // nodes and administrators no longer count as in use at the agent
