// Peers that change their password, and nodes that register themselves.
#pragma once

#include <string_view>

#include "session/session.h"

enum RequestRc : int;

// Runs a session that changes the peer's password; `current` is the password so far.
[[nodiscard]] RequestRc smPwUpdateSession(SmSession& sess, std::string_view current);

// Does the same for clients of the former protocol level.
[[nodiscard]] RequestRc tolvPasswordExchange(SmSession& sess, std::string_view current);

void smOpenRegSession(SmSession& sess); // registers the session's node
