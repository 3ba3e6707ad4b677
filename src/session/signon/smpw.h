// Peers that change their password, and nodes that register themselves.
#pragma once

#include <cstdint>
#include <string_view>

#include "session/session.h"

// A whole session that changes the password of whoever has signed on; `current` is the one until now. RequestRc.
[[nodiscard]] int SmPwUpdateSession(SESSDESC& sess, std::string_view current);

// The same for clients of the former level.
[[nodiscard]] int TolvPasswordExchange(SESSDESC& sess, std::string_view current);

void SmOpenRegSession(SESSDESC& sess); // registers the session's node
