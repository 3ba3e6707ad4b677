// Handlers for the verbs of a storage agent. False: the session is over.
#pragma once

#include "session/session.h"
#include "session/verbs/verbs.h"

using AgentVerbHandler = bool (*)(SmSession& sess, const Verb& verb);

bool doBeginTransaction(SmSession& sess, const Verb& verb);
bool doEndTransaction(SmSession& sess, const Verb& verb);
bool doTmLock(SmSession& sess, const Verb& verb);
bool doTmUnLock(SmSession& sess, const Verb& verb);
bool doTableOperation(SmSession& sess, const Verb& verb);
bool doDatabaseBatch(SmSession& sess, const Verb& verb);
std::uint32_t doInventoryOp(SmSession& sess, const Verb& batch); // returns the answer's rc
bool doGetServerOption(SmSession& sess, const Verb& verb);
bool peerDoAssignIds(SmSession& sess, const Verb& verb);
bool peerServerGetLFAttrs(SmSession& sess, const Verb& verb);
bool doSendConfigInfo(SmSession& sess, const Verb& verb);

void peerOpenToAgents(const std::string& table); // lets agents change all of the table, for tests
void peerEndAgentUses(const std::string& agent); // nodes and administrators no longer count as in use at the agent
