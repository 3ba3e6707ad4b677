// Whoever guesses passwords is slowed down. Each try for a name costs some seconds, which the right password gives
// back, and who owes for twenty seconds waits. This machine, each network in which the name has signed on, and of
// networks with many addresses each of those, owe for themselves, a second a try. All others owe together, four seconds
// a try. Of those who wait the one goes next whose network has not tried for longest. So wrong tries from elsewhere,
// and crowds that only wait, keep out nobody who comes from where he has been. At his own address he waits among those
// who guess there. To let right passwords in without a turn would not do: whoever gets no answer at once would know
// that he was wrong, and could try thousands a second.
#pragma once

#include <optional>
#include <set>
#include <string_view>

#include "command/admaes.h"
#include "session/session.h"

struct Guesser {
    std::string network; // empty: all strangers to the name
    AdmParty party;
    std::string name;
    auto operator<=>(const Guesser&) const = default;
};
struct SmTurn { // what it has cost, and whom
    std::set<Guesser> payers{};
    std::uint64_t priceNs = 0;
};
// None: the session has ended, or has waited too long.
[[nodiscard]] std::optional<SmTurn> smAwaitTurn(SESSDESC& sess, AdmParty party, std::string_view name);
// It has signed on, and who has paid for its turn gets that back.
void smNoteRight(const SESSDESC& sess, AdmParty party, std::string_view name, const std::optional<SmTurn>& turn);
