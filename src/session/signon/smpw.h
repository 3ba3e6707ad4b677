// Peers that change their password, and nodes that register themselves.
#pragma once

#include "session/session.h"

enum RequestRc : int;

// Lets the peer replace its password. With endsSession, it can only sign off afterwards.
[[nodiscard]] RequestRc smPwUpdateSession(SmSession& sess, bool endsSession);

// Does the same for clients of the former protocol level.
[[nodiscard]] RequestRc tolvPasswordExchange(SmSession& sess);

void smOpenRegSession(SmSession& sess); // registers the session's node
