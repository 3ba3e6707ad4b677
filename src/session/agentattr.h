// Records in the answers to a storage agent's questions that are about no table. Their texts lie behind the fixed part,
// described by their place there and their length.
#pragma once

#include "session/verbs/verb.h"

enum class AgentQuestion : std::uint16_t { settings = 1, sessionCancelled = 29 }; // fixed: sent
inline constexpr std::uint16_t answerTo(AgentQuestion question) // the kind of the answer: the next one with a record
{
    return static_cast<std::uint16_t>(question) + (question == AgentQuestion::settings ? 1 : 0);
}

// Where the record lies in the verb.
inline constexpr VerbBlock agentRecord{93};

namespace AgentSettings // settings of the server that hold for its storage agents
{
inline constexpr std::size_t authentication = 0, accounting = 2, subfile = 4; // flags of two bytes
inline constexpr std::size_t serverName = 6, webAuthTimeoutMinutes = 10, fixedSize = 34;
} // namespace AgentSettings
