// Clients that reach this server through a storage agent. The agent hands on what they say, and writes and reads their
// data itself where server and agent reach the same volumes. Then each object begins with the server's decision.
#pragma once

#include <memory>

#include "session/session.h"

class BfAgent;

enum class AgentOp : std::uint16_t { byAgent = 1, byServer = 2, refused = 3 }; // fixed: sent
// Of an object that the agent does not write; the reason is for one that nobody writes. 0, or -1: the session is over.
[[nodiscard]] int smReportAgentOperation(SESSDESC& sess, AgentOp operation, int reason = 0);
bool smAwaitsAgentOp(const Verb& insert); // of an object without data the agent expects no decision

// An agent that got to none of its volumes gets none for some minutes, or until it has ended.
void smEndAgentRest(const std::string& agent);

std::shared_ptr<BfAgent> smMakeAgent(SESSDESC& sess); // as long as the session
[[nodiscard]] int smAnswerPing(SESSDESC& sess);       // the agent's; 0, or -1: the session is over
