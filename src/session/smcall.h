// Sessions that this server begins with a client. The client then signs on as in a session that it has begun itself.
#pragma once

#include <functional>

#include "session/session.h"

using SessionGreeting = std::function<bool(SmSession& sess)>; // sends the session's first verb
// Runs the session with a node to its end. 0, or 3: the server halts, and there was no session.
int smCallClient(const Connection& connection, std::uint32_t node, const SessionGreeting& greet);
