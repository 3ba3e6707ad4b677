// Whoever guesses passwords is slowed down. Each try for a name costs some seconds, which the right password gives
// back, and who owes for twenty seconds waits. This machine, and each network in which the name has signed on, owe for
// themselves, a second a try. All others owe together, four seconds a try. Of those who wait the one goes next whose
// network has not tried for longest, and of its own the newest. So wrong tries from elsewhere, and crowds that only
// wait, keep out nobody who comes from where he has been. More than one wrong try a second from his own network or
// machine can.
#pragma once

#include <string_view>

#include "command/admaes.h"
#include "session/session.h"

// False: the session has ended, or has waited too long.
[[nodiscard]] bool smAwaitTurn(SESSDESC& sess, AdmParty party, std::string_view name);
// It has signed on, and gives the turn back that it has had.
void smNoteRight(const SESSDESC& sess, AdmParty party, std::string_view name, bool hadTurn = true);
