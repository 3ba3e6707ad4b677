// Whoever guesses passwords is slowed down. After some wrong ones for a name each further try has to wait for its turn:
// behind those from the same network if the name has signed on there before, else behind all strangers to that name.
#pragma once

#include <string_view>

#include "session/session.h"

[[nodiscard]] bool smAwaitTurn(SESSDESC& sess, std::string_view name); // false: too many wait already, or it has ended
void smNoteTry(const SESSDESC& sess, std::string_view name, bool isRight);
