// Clients that reach this server through a storage agent. The agent passes their verbs on, and itself writes and reads
// their data on volumes that it shares with the server.
#pragma once

#include <memory>

#include "session/session.h"

class BfAgent;

enum class AgentOp : std::uint16_t { byAgent = 1, byServer = 2, refused = 3 }; // fixed: sent
// Tells the agent that this server writes the object itself, or refuses it for this reason. A reason with byServer
// makes the agent leave its volume, as this server waits for a drive. -1: the session is over.
[[nodiscard]] int nodeReportAgentOperation(SmSession& sess, AgentOp operation, int reason = 0);
bool nodeAwaitsAgentOp(const Verb& insert);

// Lets an agent use volumes again. An agent that cannot open volumes gets none for five minutes.
void nodeEndAgentRest(const std::string& agent);

std::shared_ptr<BfAgent> nodeMakeAgent(SmSession& sess); // valid as long as the session
[[nodiscard]] int nodeAnswerPing(SmSession& sess);       // answers the agent's ping; -1: the session is over
