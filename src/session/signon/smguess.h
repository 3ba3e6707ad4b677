// Whoever guesses passwords is slowed down. After some wrong ones for a name from one address each further try from
// there has to wait for its turn, and the turns come less and less often. Nobody else waits.
#pragma once

#include <string_view>

#include "session/session.h"

[[nodiscard]] bool smAwaitTurn(SESSDESC& sess, std::string_view name); // false: too many wait already, or it has ended
void smNoteTry(const SESSDESC& sess, std::string_view name, bool isRight);
// From the session's address, since the server has started and as far as it remembers.
bool smHasProvedThere(const SESSDESC& sess, std::string_view name);
