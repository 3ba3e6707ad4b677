#include "session/signon/smguess.h"

#include <map>

#include "command/admtables.h"
#include "kernel/admavail.h"
#include "kernel/strings.h"
#include "platform/clock.h"
#include "platform/socket.h"

static constexpr std::uint64_t secondNs = 1'000'000'000, priceNs = 5 * secondNs;

using Guesser = std::pair<std::string, std::string>; // network and name; without a network: all strangers to the name
using Times = std::map<Guesser, std::uint64_t>;
static pkMutex mutex{"&guesses->mutex"};
static pkCondition changed{"&guesses->changed"};
static Times signOns GUARDED_BY(mutex); // the last right ones
static Times debts GUARDED_BY(mutex);   // when they are paid, or were: that tells who has tried last

namespace
{
class Waiter
{
public:
    explicit Waiter(Guesser guesser) REQUIRES(mutex);
    ~Waiter() REQUIRES(mutex);
    Waiter(const Waiter&) = delete;
    Waiter& operator=(const Waiter&) = delete;

    const Guesser guesser;
    bool hasTurn = false;
};
} // namespace
static std::vector<Waiter*> waiters GUARDED_BY(mutex); // the newest last

Waiter::Waiter(Guesser guesser) : guesser(std::move(guesser)) { waiters.push_back(this); }
Waiter::~Waiter() { std::erase(waiters, this); }

// The network by its digits: what an address is called, its owner decides.
static Guesser guesserOf(const SESSDESC& sess, std::string_view name)
{
    constexpr std::size_t longest = 80; // no right name is longer
    const std::string digits = sess.connection->peerDigits();
    return {digits.empty() ? "local" : socketNetworkOf(digits), std::string(name.substr(0, longest))};
}

// ---- Debts ---------------------------------------------------------------------------------------------------------

static std::uint64_t timeOf(const Times& times, const Guesser& guesser)
{
    const auto known = times.find(guesser);
    return known == times.end() ? 0 : known->second;
}

static void setTime(Times& times, const Guesser& guesser, std::uint64_t timeNs)
{
    constexpr std::size_t most = 10'000;
    const auto isOlder = [](const auto& one, const auto& other) { return one.second < other.second; };
    if (times.size() >= most && !times.contains(guesser))
        times.erase(std::min_element(times.begin(), times.end(), isOlder));
    times[guesser] = timeNs;
}

static Guesser debtorOf(const Guesser& guesser) REQUIRES(mutex)
{
    return signOns.contains(guesser) ? guesser : Guesser{"", guesser.second};
}

static std::uint64_t mostOwedNs(const Guesser& debtor) { return (debtor.first.empty() ? 5 : 20) * priceNs; }

static void charge(const Guesser& guesser, std::uint64_t nowNs) REQUIRES(mutex)
{
    setTime(debts, guesser, std::max(timeOf(debts, guesser), nowNs) + priceNs);
}

static void giveBack(const Guesser& guesser) REQUIRES(mutex)
{
    const auto debt = debts.find(guesser);
    if (debt != debts.end()) debt->second -= std::min(debt->second, priceNs);
}

// ---- Turns ---------------------------------------------------------------------------------------------------------

static Waiter* nextOf(const Guesser& debtor) REQUIRES(mutex)
{
    Waiter* next = nullptr;
    for (Waiter* const one : waiters) {
        if (one->hasTurn || debtorOf(one->guesser) != debtor) continue;
        if (!next || timeOf(debts, one->guesser) <= timeOf(debts, next->guesser)) next = one;
    }
    return next;
}

static void giveTurns(const Guesser& debtor) REQUIRES(mutex)
{
    const std::uint64_t nowNs = clockMonotonicNs();
    while (timeOf(debts, debtor) + priceNs <= nowNs + mostOwedNs(debtor)) {
        Waiter* const next = nextOf(debtor);
        if (!next) return;
        next->hasTurn = true;
        charge(debtor, nowNs);
        if (debtor != next->guesser) charge(next->guesser, nowNs);
        changed.broadcast();
    }
}

static bool isInVain(const SESSDESC& sess) { return smHasEnded(sess) || admIsHalting() || !sess.connection->hasPeer(); }

// Since the start the node may not have signed on yet.
static void recallNode(const Guesser& guesser)
{
    {
        const Locked locked(mutex);
        if (signOns.contains(guesser)) return;
    }
    NodeAddress last;
    last.node = strUpper(guesser.second);
    const tmTxn txn(HERE);
    if (!txn || nodeAddresses.fetch(txn, last) || socketNetworkOf(last.hostAddress) != guesser.first) return;
    const Locked locked(mutex);
    setTime(signOns, guesser, clockMonotonicNs());
}

static bool awaitTurn(const SESSDESC& sess, std::string_view name)
{
    constexpr std::uint64_t longestNs = 60 * secondNs;
    constexpr std::uint32_t lookMs = 200;
    const std::uint64_t endNs = clockMonotonicNs() + longestNs;
    const Guesser guesser = guesserOf(sess, name);
    if (!isStorageAgent()) recallNode(guesser);
    const Locked locked(mutex);
    Waiter me(guesser);
    for (;;) {
        giveTurns(debtorOf(me.guesser));
        if (me.hasTurn) return true;
        if (isInVain(sess) || clockMonotonicNs() >= endNs) return false;
        (void)changed.waitFor(mutex, lookMs);
    }
}

bool smAwaitTurn(SESSDESC& sess, std::string_view name)
{
    const SessState before = sess.state;
    sess.state = SessState::recvWait; // when there are too many strangers, it is one that can go
    const bool hasTurn = awaitTurn(sess, name);
    sess.state = before;
    return hasTurn;
}

void smNoteRight(const SESSDESC& sess, std::string_view name)
{
    const Guesser guesser = guesserOf(sess, name);
    const Locked locked(mutex);
    const Guesser debtor = debtorOf(guesser);
    giveBack(debtor);
    if (debtor != guesser) giveBack(guesser);
    setTime(signOns, guesser, clockMonotonicNs());
    giveTurns(debtor);
    if (debtor != guesser) giveTurns(guesser);
}
