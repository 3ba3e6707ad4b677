// The sign-on of administrators with system authority at a storage agent. The agent passes the proof of the password on
// to its server, in a session that stays open for commands.
#pragma once

#include <memory>

#include "session/signon/outbound.h"

// Has the administrator prove the password to the agent's server. AuthRc; a refused client already has its answer.
[[nodiscard]] int smProveAtServer(SmSession& client);
// Signs the administrator on, and answers every command with the reason why the agent cannot work yet.
void smAnswerAgentNotReady(SmSession& client, const std::string& reason);
// The session at the server that was opened for an administrator's session with this agent; null: none.
std::shared_ptr<SmServSess> smSessionAtServer(std::uint32_t client);
