#include "session/signon/smguess.h"

#include <map>

#include "db/db.h"
#include "db/table.h"
#include "kernel/admavail.h"
#include "output/dump.h"
#include "platform/clock.h"
#include "platform/socket.h"

static constexpr std::uint64_t secondNs = 1'000'000'000;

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

static constexpr std::string_view thisMachine = "local";

// The network by its digits: what an address is called, its owner decides.
static Guesser guesserOf(const SESSDESC& sess, std::string_view name)
{
    constexpr std::size_t longest = 80; // no right name is longer
    const smConnection& connection = *sess.connection;
    return {connection.isRemote() ? socketNetworkOf(connection.peerDigits()) : std::string(thisMachine),
            std::string(name.substr(0, longest))};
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

namespace
{
struct KnownNetworks {
    std::uint32_t kind = 103; // fixed: stored; tells these rows from others of the table
    std::string name{};
    std::string networks{}; // the newest first, each between spaces
};
} // namespace
static const Table<KnownNetworks> knownNetworks{"Extended.Attrs",
                                                2,
                                                {&KnownNetworks::kind, &KnownNetworks::name, &KnownNetworks::networks,
                                                 nullptr, nullptr, nullptr, nullptr, nullptr}};

static std::string markOf(const Guesser& guesser)
{
    return " " + hexDump(std::as_bytes(std::span(guesser.first)), dumpHex) + " ";
}

static bool isKnown(const Guesser& guesser) REQUIRES(mutex)
{
    return guesser.first == thisMachine || signOns.contains(guesser);
}

// A storage agent works for clients of its own machine, and keeps nothing.
static void recall(const Guesser& guesser)
{
    {
        const Locked locked(mutex);
        if (isKnown(guesser) || isStorageAgent()) return;
    }
    KnownNetworks row{.name = guesser.second};
    const tmTxn txn(HERE);
    if (!txn || knownNetworks.fetch(txn, row) || row.networks.find(markOf(guesser)) == std::string::npos) return;
    const Locked locked(mutex);
    setTime(signOns, guesser, clockMonotonicNs());
}

// What cannot be written now matters only after a restart, until the next sign-on.
static void record(const Guesser& guesser)
{
    constexpr std::size_t longest = 400; // a dozen networks
    if (isStorageAgent() || dbIsHeld()) return;
    KnownNetworks row{.name = guesser.second};
    tmTxn txn(HERE);
    if (!txn) return;
    const int found = knownNetworks.fetch(txn, row);
    if (found && found != tbNotFound) return;
    row.networks = markOf(guesser) + row.networks.substr(std::min<std::size_t>(row.networks.size(), 1));
    if (row.networks.size() > longest) row.networks.resize(row.networks.rfind(' ', longest) + 1);
    if ((found ? knownNetworks.insert(txn, row) : knownNetworks.update(txn, row, &KnownNetworks::networks)) == tbOk)
        (void)txn.end();
}

// ---- Debts ---------------------------------------------------------------------------------------------------------

static Guesser debtorOf(const Guesser& guesser) REQUIRES(mutex)
{
    return isKnown(guesser) ? guesser : Guesser{"", guesser.second};
}

static std::uint64_t priceOf(const Guesser& debtor) { return (debtor.first.empty() ? 4 : 1) * secondNs; }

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
    constexpr std::uint64_t mostOwedNs = 20 * secondNs;
    const std::uint64_t nowNs = clockMonotonicNs(), priceNs = priceOf(debtor);
    while (timeOf(debts, debtor) + priceNs <= nowNs + mostOwedNs) {
        Waiter* const next = nextOf(debtor);
        if (!next) return;
        next->hasTurn = true;
        charge(debtor, priceNs, nowNs);
        if (debtor != next->guesser) charge(next->guesser, priceNs, nowNs);
        changed.broadcast();
    }
}

static bool isInVain(const SESSDESC& sess) { return smHasEnded(sess) || admIsHalting() || !sess.connection->hasPeer(); }

static bool awaitTurn(const SESSDESC& sess, std::string_view name)
{
    constexpr std::uint64_t longestNs = 60 * secondNs;
    constexpr std::uint32_t lookMs = 200;
    const std::uint64_t endNs = clockMonotonicNs() + longestNs;
    const Guesser guesser = guesserOf(sess, name);
    recall(guesser);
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
    bool isNew = false;
    {
        const Locked locked(mutex);
        const Guesser debtor = debtorOf(guesser);
        const std::uint64_t priceNs = priceOf(debtor);
        isNew = debtor != guesser;
        giveBack(debtor, priceNs);
        if (isNew) giveBack(guesser, priceNs);
        setTime(signOns, guesser, clockMonotonicNs());
        giveTurns(debtor);
        if (isNew) giveTurns(guesser);
    }
    if (isNew) record(guesser);
}
