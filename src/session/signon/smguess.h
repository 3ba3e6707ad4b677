// Guesses of passwords are slowed down. A try charges the name one second at a known address, or four seconds at all
// other addresses together; a try that would bring the charge above 20 seconds waits.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "command/admaes.h"
#include "session/session.h"

// A try of a password, and the name and addresses that it is charged to.
struct SmTurn {
    std::string address; // empty: all addresses that are not known
    AdmParty party;
    std::string name;
    bool isToken = false; // a sign-on token is tried, not the password
    auto operator<=>(const SmTurn&) const = default;
};
// Waits until the name may try a password or token. None: it has waited too long, or the session is over. Tokens count
// separately.
[[nodiscard]] std::optional<SmTurn> smAwaitTurn(SESSDESC& sess, AdmParty party, std::string_view name,
                                                bool isToken = false);
// The password or the token was right: the turn costs nothing, and the session's address is known from now on.
void smNoteRight(const SESSDESC& sess, AdmParty party, std::string_view name, const std::optional<SmTurn>& turn);
