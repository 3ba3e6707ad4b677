// Whoever guesses passwords is slowed down. Each try for a name costs some seconds, which the right password gives
// back, and who owes for twenty seconds waits. This machine, and each network in which the name has signed on, owe for
// themselves, a second a try. All others owe together, four seconds a try. Of those who wait the one goes next whose
// network has not tried for longest, and of its own the newest: so neither wrong tries nor crowds that only wait keep
// out whoever knows the password.
#pragma once

#include <string_view>

#include "session/session.h"

[[nodiscard]] bool smAwaitTurn(SESSDESC& sess, std::string_view name); // false: it has ended, or has waited too long
void smNoteRight(const SESSDESC& sess, std::string_view name);         // after its turn
