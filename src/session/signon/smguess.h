// Limits how fast passwords can be guessed. A name may try a password once a second from each known address, and once
// every four seconds from all other addresses together. Up to 20 seconds' worth of tries may come at once.
#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "accounts/aes.h"
#include "session/session.h"

// A try of a password, with the name and the address that it counts for.
struct SmTurn {
    std::string address; // empty: all unknown addresses
    AdmParty party;
    std::string name;
    bool isToken = false; // a sign-on token is tried, not the password
    auto operator<=>(const SmTurn&) const = default;
};
// Waits until the name may try a password or token. None: the wait took too long, or the session is over. Tokens count
// separately.
[[nodiscard]] std::optional<SmTurn> smAwaitTurn(SmSession& sess, AdmParty party, std::string_view name,
                                                bool isToken = false);
// Notes that the password or token was right. The try no longer counts, and the session's address is known from now on.
void smNoteRight(const SmSession& sess, AdmParty party, std::string_view name, const std::optional<SmTurn>& turn);
