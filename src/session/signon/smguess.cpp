#include "session/signon/smguess.h"

#include <map>

#include "accounts/tables.h"
#include "kernel/serverstate.h"
#include "platform/clock.h"

using Times = std::map<SmTurn, std::uint64_t>;
static PkMutex mutex{"guesses of passwords"};
static Times signOns GUARDED_BY(mutex); // times of the last successful sign-ons, by address and name
static Times debts GUARDED_BY(mutex);   // a try moves its time ahead of the clock, and must wait if this is too far

static constexpr std::string_view thisMachine = "local";

// The session's try of a password. It counts for the numeric address, since a peer can choose its own host name.
static SmTurn turnOf(const SmSession& sess, AdmParty party, std::string_view name, bool isToken = false)
{
    constexpr std::size_t longest = 80; // no valid name is longer
    const SmConnection& connection = *sess.connection;
    return {connection.isRemote() ? connection.peerDigits() : std::string(thisMachine), party,
            std::string(name.substr(0, longest)), isToken};
}

static std::uint64_t priceOf(const SmTurn& turn) { return (turn.address.empty() ? 4 : 1) * nsPerSecond; }

static void setTime(Times& times, const SmTurn& turn, std::uint64_t timeNs)
{
    constexpr std::size_t most = 10'000;
    const auto isOlder = [](const auto& one, const auto& other) { return one.second < other.second; };
    if (times.size() >= most && !times.contains(turn))
        times.erase(std::min_element(times.begin(), times.end(), isOlder));
    times[turn] = timeNs;
}

// Whether the address is this machine's, or one from which the name has signed on.
static bool isKnown(SmTurn turn)
{
    turn.isToken = false;
    {
        const Locked locked(mutex);
        if (turn.address == thisMachine || signOns.contains(turn)) return true;
    }
    if (turn.party != AdmParty::node || isStorageAgent()) return false;
    NodeAddress last{.node = turn.name};
    const TmTxn txn(HERE);
    return txn && nodeAddresses.fetch(txn, last) == tbOk && last.hostAddress == turn.address;
}

static bool takeTurn(const SmTurn& turn)
{
    constexpr std::uint64_t mostOwedNs = 20 * nsPerSecond;
    const std::uint64_t nowNs = clockMonotonicNs();
    const Locked locked(mutex);
    const auto debt = debts.find(turn);
    const std::uint64_t paidNs = std::max(debt == debts.end() ? 0 : debt->second, nowNs) + priceOf(turn);
    if (paidNs > nowNs + mostOwedNs) return false;
    setTime(debts, turn, paidNs);
    return true;
}

static std::optional<SmTurn> awaitTurn(const SmSession& sess, SmTurn turn)
{
    constexpr std::uint64_t longestNs = 60 * nsPerSecond;
    constexpr std::uint32_t lookMs = 200;
    const std::uint64_t endNs = clockMonotonicNs() + longestNs;
    if (!isKnown(turn)) turn.address.clear();
    while (!takeTurn(turn)) {
        const bool isInVain = pkDelayThread(lookMs) || smHasEnded(sess) || !sess.connection->hasPeer();
        if (isInVain || clockMonotonicNs() >= endNs) return std::nullopt;
    }
    return turn;
}

std::optional<SmTurn> smAwaitTurn(SmSession& sess, AdmParty party, std::string_view name, bool isToken)
{
    if (sess.isOutbound) return SmTurn();
    const SessState before = sess.state;
    sess.state = SessState::recvWait; // lets smHasRoomForPeer() end this session to make room
    const std::optional<SmTurn> turn = awaitTurn(sess, turnOf(sess, party, name, isToken));
    sess.state = before;
    return turn;
}

void smNoteRight(const SmSession& sess, AdmParty party, std::string_view name, const std::optional<SmTurn>& turn)
{
    if (sess.isOutbound) return;
    const Locked locked(mutex);
    setTime(signOns, turnOf(sess, party, name), clockMonotonicNs());
    const auto debt = turn ? debts.find(*turn) : debts.end();
    if (debt != debts.end()) debt->second -= std::min(debt->second, priceOf(*turn));
}
