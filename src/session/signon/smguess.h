// Guesses of passwords are slowed down. Each try charges its name one second at an address from which that name has
// signed on, and four seconds at all other addresses together; the right password cancels the charge. A try that would
// bring the charge above 20 seconds waits, for at most a minute. So a thousand addresses guess no faster than one, and
// do not delay sign-ons from the usual address.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "command/admaes.h"
#include "session/session.h"

// A try of a password, and the name and addresses that it is charged to.
struct SmTurn {
    std::string address; // empty: all addresses from which the name has not signed on
    AdmParty party;
    std::string name;
    bool isToken = false; // a sign-on token is tried, not the password
    auto operator<=>(const SmTurn&) const = default;
};
// Waits until the name may try a password or token, right or wrong. None: the session has ended or waited too long.
// Tokens count separately: foreign web pages can make a browser send wrong ones, which must not delay sign-ons.
[[nodiscard]] std::optional<SmTurn> smAwaitTurn(SESSDESC& sess, AdmParty party, std::string_view name,
                                                bool isToken = false);
// The password or the token was right: the turn costs nothing, and the session's address is known from now on.
void smNoteRight(const SESSDESC& sess, AdmParty party, std::string_view name, const std::optional<SmTurn>& turn);
