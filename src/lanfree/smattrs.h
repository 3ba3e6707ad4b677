#pragma once

#include <string_view>

class SecretKey;

// Who signs on at this agent is asked of the server and told to it, and whose session is cancelled.
void smUseServersAccounts(bool isUsed);

// By which an administrator enciphers his commands who has just proved himself to the server, through this agent.
[[nodiscard]] bool smAskSessionKey(std::string_view administrator, SecretKey& key);
