// Sessions that this server begins with a client, which then signs on as if it had come by itself.
#pragma once

#include <functional>

#include "session/session.h"

// Runs the session with a node to its end. `greet` sends the first verb; false: it failed. 0, or 3: the server halts.
using SessionGreeting = std::function<bool(SESSDESC& sess)>;
int smCallClient(const Connection& connection, std::uint32_t node, const SessionGreeting& greet);
