// Administrators with system authority at a storage agent. It is not told their passwords: what such a one proves goes
// on to its server, in a session that is his there, too. That stays for the commands that he gives at the agent and
// that run on the server.
#pragma once

#include <memory>

#include "session/signon/outbound.h"

// AuthRc. Whoever is refused has been told.
[[nodiscard]] int smProveAtServer(SESSDESC& client);
// Lets him in and tells him, whatever he wants, why the agent cannot work yet.
void smTellWhyNotYet(SESSDESC& client, const std::string& reason);
std::shared_ptr<SmServSess> smSessionAtServer(std::uint32_t client); // of an administrator's session here; null: none
