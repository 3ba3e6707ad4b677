#include "session/signon/smguess.h"

#include <map>
#include <tuple>

#include "kernel/admavail.h"
#include "platform/clock.h"
#include "platform/socket.h"

static constexpr std::uint64_t secondNs = 1'000'000'000;
static constexpr unsigned slipsAllowed = 5;

namespace
{
struct Tries {
    unsigned wrong = 0;
    std::uint64_t nextTurnNs = 0; // or the last one, when no turns are needed
    bool hasProved = false;
};
using Guesser = std::pair<std::string, std::string>; // network and name
struct Pace {
    unsigned mostSeconds; // from one turn to the next, when there were many wrong ones
    unsigned places;      // for those who wait
};
} // namespace
static pkMutex mutex{"&guesses->mutex"};
static std::map<Guesser, Tries> guessers GUARDED_BY(mutex);

static std::string cut(std::string_view name) // no right one is longer
{
    constexpr std::size_t longest = 80;
    return std::string(name.substr(0, longest));
}

// By its digits: what an address is called, its owner decides.
static Guesser guesserOf(const SESSDESC& sess, std::string_view name)
{
    return {socketNetworkOf(sess.connection->peerDigits()), cut(name)};
}

static Guesser strangersTo(std::string_view name) { return {"*", cut(name)}; } // all of them together

static bool hasProved(const Guesser& guesser) REQUIRES(mutex)
{
    const auto known = guessers.find(guesser);
    return known != guessers.end() && known->second.hasProved;
}

// ---- Turns ---------------------------------------------------------------------------------------------------------

// When it may try; 0: too many wait already.
static std::uint64_t takeTurn(const Guesser& guesser, const Pace& pace)
{
    const std::uint64_t nowNs = clockMonotonicNs();
    const Locked locked(mutex);
    const auto known = guessers.find(guesser);
    if (known == guessers.end() || known->second.wrong < slipsAllowed) return nowNs;
    Tries& tries = known->second;
    const std::uint64_t turnNs = std::max(nowNs, tries.nextTurnNs);
    const std::uint64_t stepNs = std::min(tries.wrong - slipsAllowed + 1, pace.mostSeconds) * secondNs;
    if (turnNs > nowNs + pace.places * stepNs) return 0;
    tries.nextTurnNs = turnNs + stepNs;
    return turnNs;
}

static bool awaitTurn(SESSDESC& sess, const Guesser& guesser, const Pace& pace)
{
    constexpr std::uint32_t lookMs = 200;
    const std::uint64_t turnNs = takeTurn(guesser, pace);
    const SessState before = sess.state;
    sess.state = SessState::recvWait; // when there are too many strangers, it is one that can go
    while (clockMonotonicNs() < turnNs && !smHasEnded(sess) && !admWaitForHalt(lookMs)) continue;
    sess.state = before;
    return turnNs != 0 && !smHasEnded(sess);
}

// Where the owner has been, others may be who share his address, and he must not wait long behind them.
bool smAwaitTurn(SESSDESC& sess, std::string_view name)
{
    static constexpr Pace owners{1, 50}, strangers{10, 1}, allStrangers{1, 50};
    const Guesser guesser = guesserOf(sess, name);
    bool isOwners = false;
    {
        const Locked locked(mutex);
        isOwners = hasProved(guesser);
    }
    if (isOwners) return awaitTurn(sess, guesser, owners);
    return awaitTurn(sess, guesser, strangers) && awaitTurn(sess, strangersTo(name), allStrangers);
}

// ---- What came of them ---------------------------------------------------------------------------------------------

static void note(const Guesser& guesser, bool isRight) REQUIRES(mutex)
{
    constexpr std::size_t most = 10'000;
    const auto isLessNeeded = [](const auto& one, const auto& other) {
        return std::tie(one.second.hasProved, one.second.nextTurnNs) <
               std::tie(other.second.hasProved, other.second.nextTurnNs);
    };
    if (guessers.size() >= most && !guessers.contains(guesser))
        guessers.erase(std::min_element(guessers.begin(), guessers.end(), isLessNeeded));
    Tries& tries = guessers[guesser];
    tries.wrong = isRight ? 0 : tries.wrong + 1;
    tries.hasProved |= isRight;
    tries.nextTurnNs = std::max(tries.nextTurnNs, clockMonotonicNs());
}

void smNoteTry(const SESSDESC& sess, std::string_view name, bool isRight)
{
    const Guesser guesser = guesserOf(sess, name);
    const Locked locked(mutex);
    if (!hasProved(guesser)) note(strangersTo(name), isRight);
    note(guesser, isRight);
}
