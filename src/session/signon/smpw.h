// Peers that change their password, and nodes that register themselves.
#pragma once

#include "session/session.h"

enum RequestRc : int;

// Runs a session that changes the peer's password.
[[nodiscard]] RequestRc smPwUpdateSession(SmSession& sess);

// Does the same for clients of the former protocol level.
[[nodiscard]] RequestRc tolvPasswordExchange(SmSession& sess);

void smOpenRegSession(SmSession& sess); // registers the session's node
