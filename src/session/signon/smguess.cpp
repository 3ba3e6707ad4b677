#include "session/signon/smguess.h"

#include <map>

#include "kernel/admavail.h"
#include "platform/clock.h"

static constexpr std::uint64_t secondNs = 1'000'000'000;
static constexpr unsigned slipsAllowed = 5;

namespace
{
struct Tries {
    unsigned wrong = 0;
    std::uint64_t nextTurnNs = 0; // or the last one, when no turns are needed
    bool hasProved = false;
};
using Guesser = std::pair<std::string, std::string>; // address and name
} // namespace
static pkMutex mutex{"&guesses->mutex"};
static std::map<Guesser, Tries> guessers GUARDED_BY(mutex);

static Guesser guesserOf(const SESSDESC& sess, std::string_view name) { return {sess.peer.address, std::string(name)}; }

// When it may try; 0: that is too far away.
static std::uint64_t takeTurn(const Guesser& guesser, std::uint64_t nowNs)
{
    constexpr std::uint64_t longestWaitNs = 30 * secondNs;
    constexpr unsigned mostSeconds = 10;
    const Locked locked(mutex);
    const auto known = guessers.find(guesser);
    if (known == guessers.end() || known->second.wrong < slipsAllowed) return nowNs;
    Tries& tries = known->second;
    const std::uint64_t turnNs = std::max(nowNs, tries.nextTurnNs);
    if (turnNs > nowNs + longestWaitNs) return 0;
    tries.nextTurnNs = turnNs + std::min(tries.wrong - slipsAllowed + 1, mostSeconds) * secondNs;
    return turnNs;
}

bool smAwaitTurn(SESSDESC& sess, std::string_view name)
{
    constexpr std::uint32_t lookMs = 200;
    const std::uint64_t turnNs = takeTurn(guesserOf(sess, name), clockMonotonicNs());
    const SessState before = sess.state;
    sess.state = SessState::recvWait; // when there are too many strangers, it is one that can go
    while (clockMonotonicNs() < turnNs && !smHasEnded(sess) && !admWaitForHalt(lookMs)) continue;
    sess.state = before;
    return turnNs != 0 && !smHasEnded(sess);
}

void smNoteTry(const SESSDESC& sess, std::string_view name, bool isRight)
{
    constexpr std::size_t most = 10'000;
    const Guesser guesser = guesserOf(sess, name);
    const Locked locked(mutex);
    if (guessers.size() >= most && !guessers.contains(guesser))
        guessers.erase(std::min_element(guessers.begin(), guessers.end(), [](const auto& one, const auto& other) {
            return one.second.nextTurnNs < other.second.nextTurnNs;
        }));
    Tries& tries = guessers[guesser];
    tries.wrong = isRight ? 0 : tries.wrong + 1;
    tries.hasProved |= isRight;
    tries.nextTurnNs = std::max(tries.nextTurnNs, clockMonotonicNs());
}

bool smHasProvedThere(const SESSDESC& sess, std::string_view name)
{
    const Locked locked(mutex);
    const auto known = guessers.find(guesserOf(sess, name));
    return known != guessers.end() && known->second.hasProved;
}
