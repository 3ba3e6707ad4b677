#include "session/signon/smguess.h"

#include <map>

#include "command/admtables.h"
#include "db/db.h"
#include "kernel/admavail.h"
#include "kernel/numbers.h"
#include "output/dump.h"
#include "platform/clock.h"
#include "platform/socket.h"

static constexpr std::uint64_t secondNs = 1'000'000'000;

using Times = std::map<Guesser, std::uint64_t>;
static pkMutex mutex{"guesses of passwords"};
static pkCondition changed;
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
    std::optional<SmTurn> turn;
};
} // namespace
static std::vector<Waiter*> waiters GUARDED_BY(mutex); // the newest last

Waiter::Waiter(Guesser guesser) : guesser(std::move(guesser)) { waiters.push_back(this); }
Waiter::~Waiter() { std::erase(waiters, this); }

static constexpr std::string_view thisMachine = "local";

// The network by its digits: what an address is called, its owner decides.
static Guesser guesserOf(const SESSDESC& sess, AdmParty party, std::string_view name)
{
    constexpr std::size_t longest = 80; // no right name is longer
    const smConnection& connection = *sess.connection;
    return {connection.isRemote() ? socketNetworkOf(connection.peerDigits()) : std::string(thisMachine), party,
            std::string(name.substr(0, longest))};
}

// The same by its address, which in some networks is one of many.
static Guesser atAddress(const SESSDESC& sess, Guesser guesser)
{
    if (sess.connection->isRemote()) guesser.network = sess.connection->peerDigits();
    return guesser;
}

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

// ---- Networks in which a name has signed on ------------------------------------------------------------------------

static std::string markOf(const Guesser& guesser)
{
    return " " + hexDump(std::as_bytes(std::span(guesser.network)), dumpHex) + " ";
}

static bool isKnown(const Guesser& guesser) REQUIRES(mutex)
{
    return guesser.network == thisMachine || signOns.contains(guesser);
}

// A node's last address is kept for itself, and was so before the others were.
static bool isStored(const Guesser& guesser)
{
    KnownNetworks row(guesser.party, guesser.name);
    NodeAddress last{.node = guesser.name};
    const tmTxn txn(HERE);
    if (!txn) return false;
    if (!knownNetworks.fetch(txn, row) && row.networks.find(markOf(guesser)) != std::string::npos) return true;
    return guesser.party == AdmParty::node && !nodeAddresses.fetch(txn, last) &&
           socketNetworkOf(last.hostAddress) == guesser.network;
}

// A storage agent works for clients of its own machine, and keeps nothing.
static void recall(const Guesser& guesser)
{
    {
        const Locked locked(mutex);
        if (isKnown(guesser) || isStorageAgent()) return;
    }
    if (!isStored(guesser)) return;
    const Locked locked(mutex);
    setTime(signOns, guesser, clockMonotonicNs());
}

// What cannot be written now matters only after a restart, until the next sign-on. Networks that are in use stay in
// front, without a change at each sign-on.
static void record(const Guesser& guesser)
{
    constexpr std::size_t longest = 1600; // fifty networks
    if (guesser.network == thisMachine || isStorageAgent() || dbIsHeld()) return;
    KnownNetworks row(guesser.party, guesser.name);
    tmTxn txn(HERE);
    if (!txn) return;
    const int found = knownNetworks.fetch(txn, row);
    if (found && found != tbNotFound) return;
    const std::string mark = markOf(guesser);
    const std::size_t place = row.networks.find(mark);
    if (place < longest / 2) return;
    if (place != std::string::npos) row.networks.erase(place, mark.size() - 1);
    row.networks = mark + row.networks.substr(std::min<std::size_t>(row.networks.size(), 1));
    if (row.networks.size() > longest) row.networks.resize(row.networks.rfind(' ', longest) + 1);
    if ((found ? knownNetworks.insert(txn, row) : knownNetworks.update(txn, row, &KnownNetworks::networks)) == tbOk)
        (void)txn.end();
}

// ---- Debts ---------------------------------------------------------------------------------------------------------

static Guesser debtorOf(const Guesser& guesser) REQUIRES(mutex)
{
    return isKnown(guesser) ? guesser : Guesser{"", guesser.party, guesser.name};
}

static std::uint64_t priceOf(const Guesser& debtor) { return (debtor.network.empty() ? 4 : 1) * secondNs; }

static void charge(const Guesser& guesser, std::uint64_t priceNs, std::uint64_t nowNs) REQUIRES(mutex)
{
    setTime(debts, guesser, std::max(timeOf(debts, guesser), nowNs) + priceNs);
}

static void giveBack(const Guesser& guesser, std::uint64_t priceNs) REQUIRES(mutex)
{
    const auto debt = debts.find(guesser);
    if (debt != debts.end()) debt->second -= std::min(debt->second, priceNs);
}

// ---- Turns ---------------------------------------------------------------------------------------------------------

// Of one network it is the newest, but one time in three the one who has waited longest: those who wait in great
// numbers keep out nobody who comes, and those who come back all the time nobody who waits.
static Waiter* nextOf(const Guesser& debtor) REQUIRES(mutex)
{
    static auto seed = static_cast<std::int32_t>(clockMonotonicNs() % secondNs + 1);
    const bool isOldestNext = RandInt(seed) % 3 == 0;
    Waiter* next = nullptr;
    std::uint64_t nextNs = 0;
    for (Waiter* const one : waiters) {
        if (one->turn || debtorOf(one->guesser) != debtor) continue;
        const std::uint64_t triedNs = timeOf(debts, one->guesser);
        if (next && (triedNs > nextNs || (triedNs == nextNs && isOldestNext))) continue;
        next = one;
        nextNs = triedNs;
    }
    return next;
}

static void giveTurns(const Guesser& debtor) REQUIRES(mutex)
{
    constexpr std::uint64_t mostOwedNs = 20 * secondNs;
    const std::uint64_t nowNs = clockMonotonicNs(), priceNs = priceOf(debtor);
    while (timeOf(debts, debtor) + priceNs <= nowNs + mostOwedNs) {
        Waiter* const next = nextOf(debtor);
        if (!next) return;
        next->turn = {{debtor, next->guesser}, priceNs};
        for (const Guesser& payer : next->turn->payers) charge(payer, priceNs, nowNs);
        changed.broadcast();
    }
}

static bool isInVain(const SESSDESC& sess) { return smHasEnded(sess) || admIsHalting() || !sess.connection->hasPeer(); }

static std::optional<SmTurn> awaitTurn(const SESSDESC& sess, const Guesser& guesser)
{
    constexpr std::uint64_t longestNs = 60 * secondNs;
    constexpr std::uint32_t lookMs = 200;
    const std::uint64_t endNs = clockMonotonicNs() + longestNs;
    recall(guesser);
    const Locked locked(mutex);
    const Guesser neighbour = atAddress(sess, guesser);
    Waiter me(isKnown(neighbour) ? neighbour : guesser);
    for (;;) {
        giveTurns(debtorOf(me.guesser));
        if (me.turn || isInVain(sess) || clockMonotonicNs() >= endNs) return me.turn;
        (void)changed.waitFor(mutex, lookMs);
    }
}

std::optional<SmTurn> smAwaitTurn(SESSDESC& sess, AdmParty party, std::string_view name)
{
    if (sess.isOutbound) return SmTurn(); // nobody guesses who waits for a call
    const SessState before = sess.state;
    sess.state = SessState::recvWait; // when there are too many strangers, it is one that can go
    const std::optional<SmTurn> turn = awaitTurn(sess, guesserOf(sess, party, name));
    sess.state = before;
    return turn;
}

void smNoteRight(const SESSDESC& sess, AdmParty party, std::string_view name, const std::optional<SmTurn>& turn)
{
    if (sess.isOutbound) return;
    const Guesser network = guesserOf(sess, party, name);
    const std::set<Guesser> payers = turn ? turn->payers : std::set<Guesser>();
    {
        const Locked locked(mutex);
        for (const Guesser& payer : payers) giveBack(payer, turn->priceNs);
        for (const Guesser& known : {network, atAddress(sess, network)}) setTime(signOns, known, clockMonotonicNs());
        for (const Guesser& payer : payers) giveTurns(payer);
    }
    record(network);
}
