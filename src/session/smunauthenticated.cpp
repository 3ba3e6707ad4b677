// The limits for peers that have not signed on.
#include "session/smunauthenticated.h"

#include <algorithm>
#include <map>
#include <utility>

#include "messages/session.h"
#include "platform/clock.h"
#include "platform/socket.h"
#include "session/session.h"
#include "session/smplaces.h"

// Counts the peers that have not signed on, holds their messages back and makes room when too many
// are connected. The accepting thread must call smNotePeer first, because smHasRoomForPeer and
// smAsUnauthenticated read the address from a variable of that thread. The routine that
// smAsUnauthenticated returns owns a Stranger; once it runs, `mine` leads messages and the sign-on
// to that object. A Stranger is counted from its construction until it signs on or is destroyed,
// whichever comes first. The mutex guards the counts, the maps and the period, and is released
// before messages are issued or sessions aborted.
static constexpr int placesOfKnownAddress = 10;

namespace
{
struct Period {
    std::uint64_t endNs = 0;
    unsigned told = 0, leftOut = 0; // peers that left without signing on; `leftOut`: their messages were not logged
    bool isCrowdTold = false;
};

struct Crowd { // the strangers from one network
    int size = 0;
    std::map<std::string, int> sizeFrom;
};

struct Known { // an address from which a peer has signed on
    int strangers = 0;
    std::uint64_t welcomedNs = 0;
};

class Stranger
{
public:
    explicit Stranger(std::string address);
    ~Stranger();
    void begin(); // called by the thread that works for the peer
    void tell(std::function<void()> message);
    void welcome();
    void part(); // called when the peer's session ends

private:
    void leave();
    void tellAll();

    const std::string address, network;
    // Decided once, in the constructor, since leave() must undo the same count. Such a stranger is
    // in no crowd and not in `addresses`, so it is not disconnected to make room.
    bool hasOwnPlace = false; // uses one of the places for a known address
    ThreadIndex thread = -1;
    bool isKnown = false; // has signed on
    // Needs no lock: it is reached through `mine`, thus by the peer's own thread.
    std::vector<std::function<void()>> messages;
};
} // namespace

static PkMutex mutex{"strangers"};
static int strangers GUARDED_BY(mutex) = 0;                   // in all crowds
static std::map<std::string, Crowd> crowds GUARDED_BY(mutex); // by network
static std::map<ThreadIndex, std::string> addresses GUARDED_BY(mutex);
static std::map<std::string, Known> knownAddresses GUARDED_BY(mutex);
static Period period GUARDED_BY(mutex);
static thread_local std::string lastAcceptedAddress;
static thread_local Stranger* mine;

// ---- A stranger ----------------------------------------------------------------------------------------------------

static bool hasPlaceLeft(const std::string& address) REQUIRES(mutex)
{
    // Uses find, as operator[] would make an entry for an address from which nobody has signed on.
    const auto known = knownAddresses.find(address);
    return known != knownAddresses.end() && known->second.strangers < placesOfKnownAddress;
}

Stranger::Stranger(std::string from) : address(std::move(from)), network(socketNetworkOf(address))
{
    const Locked locked(mutex);
    hasOwnPlace = hasPlaceLeft(address);
    if (hasOwnPlace) {
        knownAddresses[address].strangers++;
        return;
    }
    strangers++;
    crowds[network].size++;
    crowds[network].sizeFrom[address]++;
}

void Stranger::begin()
{
    // The constructor ran in the accepting thread, so the peer's thread is not known before this
    // point.
    mine = this;
    const Locked locked(mutex);
    thread = pkGetThreadIndex();
    if (!hasOwnPlace) addresses[thread] = address;
}

void Stranger::leave() REQUIRES(mutex)
{
    if (hasOwnPlace) {
        knownAddresses[address].strangers--;
        return;
    }
    strangers--;
    addresses.erase(thread);
    Crowd& crowd = crowds[network];
    // Entries that reach zero are removed, or the maps would keep every address that ever
    // connected.
    if (--crowd.sizeFrom[address] == 0) crowd.sizeFrom.erase(address);
    if (--crowd.size == 0) crowds.erase(network);
}

Stranger::~Stranger()
{
    // welcome() has already called leave(); a second call would count the peer down twice.
    if (isKnown) return;
    const Locked locked(mutex);
    leave();
}

void Stranger::tell(std::function<void()> message)
{
    constexpr std::size_t most = 10;
    // After sign-on a message is issued at once. Before, the first ten are kept and further ones
    // dropped.
    if (isKnown) return message();
    if (messages.size() < most) messages.push_back(std::move(message));
}

void Stranger::tellAll()
{
    for (const std::function<void()>& message : std::exchange(messages, {})) message();
}

static bool mayLogStranger()
{
    // Counts peers, not messages: one with ten kept messages uses up one of the 200, and the 201st
    // peer of a period goes to `leftOut`.
    constexpr unsigned most = 200;
    const Locked locked(mutex);
    const bool may = period.told < most;
    (may ? period.told : period.leftOut)++;
    return may;
}

void Stranger::part()
{
    // The order matters: a peer without messages must not use up a part of the limit.
    if (!messages.empty() && mayLogStranger()) tellAll();
}

static void noteKnown(const std::string& address) REQUIRES(mutex)
{
    constexpr std::size_t most = 1000;
    if (knownAddresses.size() >= most && !knownAddresses.contains(address)) {
        const auto least =
            std::min_element(knownAddresses.begin(), knownAddresses.end(), [](const auto& one, const auto& other) {
                // Fewest strangers first, then the earliest sign-on: (0, 50) is less than (0, 90),
                // and that is less than (2, 10).
                return std::pair(one.second.strangers, one.second.welcomedNs) <
                       std::pair(other.second.strangers, other.second.welcomedNs);
            });
        // An entry with strangers must stay, because leave() will count it down. If even the least
        // has some, the new address is not noted.
        if (least->second.strangers) return;
        knownAddresses.erase(least);
    }
    knownAddresses[address].welcomedNs = clockMonotonicNs();
}

void Stranger::welcome()
{
    // A repeated sign-on changes nothing.
    if (std::exchange(isKnown, true)) return;
    {
        const Locked locked(mutex);
        leave();
        noteKnown(address);
    }
    tellAll();
}

std::function<int()> smAsUnauthenticated(std::function<int()> runSession)
{
    // std::function needs a routine that can be copied; through the shared pointer all copies hold
    // one Stranger, which is counted once.
    return [stranger = std::make_shared<Stranger>(lastAcceptedAddress), runSession = std::move(runSession)] {
        stranger->begin();
        return runSession();
    };
}

void smNoteAuthenticated()
{
    if (mine) mine->welcome();
}

// ---- Messages ------------------------------------------------------------------------------------------------------

static void part(SmSession& sess)
{
    if (mine && !sess.isOutbound) mine->part();
}

// Registers part() while the program's static variables are initialized; the value itself has no
// meaning.
static const bool isWatching = (smAtSessionEnd(part), true);

void smTellOfPeer(std::function<void()> tell) { mine ? mine->tell(std::move(tell)) : tell(); }

void smReportOmitted(std::uint64_t monotonicNs)
{
    constexpr std::uint64_t periodNs = 600'000'000'000;
    Period before;
    {
        const Locked locked(mutex);
        if (monotonicNs < period.endNs) return;
        // Replaces all counters together. The first period has endNs 0, so the first call starts a
        // new one.
        before = std::exchange(period, {.endNs = monotonicNs + periodNs});
    }
    if (before.leftOut) outMsgf(SESS_STRANGERS_LEFT_OUT, before.leftOut);
}

// ---- Room ----------------------------------------------------------------------------------------------------------

static bool isWaitingStranger(const SmSession& sess)
{
    const SessState state = sess.state;
    const bool isWaiting = state == SessState::recvWait || state == SessState::sendWait || state == SessState::idleWait;
    return isWaiting && !sess.isSignedOn && !sess.isOutbound && !smHasEnded(sess);
}

using CrowdSize = std::pair<int, int>; // the number of strangers from a network, and from one address in it

// Pairs compare by network first: (30, 2) is larger than (20, 15). An address without strangers in
// the crowds yields a size of zero.
static CrowdSize crowdAt(const std::string& address) REQUIRES(mutex)
{
    const auto crowd = crowds.find(socketNetworkOf(address));
    if (crowd == crowds.end()) return {};
    const auto from = crowd->second.sizeFrom.find(address);
    return {crowd->second.size, from == crowd->second.sizeFrom.end() ? 0 : from->second};
}

static CrowdSize largestCrowd() REQUIRES(mutex)
{
    CrowdSize largest{};
    for (const auto& [network, crowd] : crowds)
        for (const auto& [address, size] : crowd.sizeFrom) largest = std::max(largest, CrowdSize(crowd.size, size));
    return largest;
}

static bool isInCrowd(const SmSession& sess, const CrowdSize& size)
{
    // Locks for one session at a time, so that smAbortSession runs without the mutex.
    const Locked locked(mutex);
    const auto address = addresses.find(sess.threadIndex);
    return address != addresses.end() && crowdAt(address->second) >= size;
}

static void disconnectOldestStranger(const CrowdSize& most) // from a crowd of at least this size
{
    for (const Session& sess : smSessions()) // in the order in which they came
        if (isWaitingStranger(*sess) && isInCrowd(*sess, most)) return (void)smAbortSession(*sess, TermReason::severed);
}

void smNotePeer(const std::string& address) { lastAcceptedAddress = address; }

bool smHasRoomForPeer()
{
    constexpr std::uint64_t restNs = 1'000'000; // the largest crowd gets one place a ms: it needs time to sign on
    static std::uint64_t lastExchangeNs = 0;
    CrowdSize largest;
    bool isCrowdTold, isRefused;
    {
        const Locked locked(mutex);
        if (strangers < smMostStrangers() || hasPlaceLeft(lastAcceptedAddress)) return true;
        const std::uint64_t nowNs = clockMonotonicNs();
        largest = largestCrowd();
        // A newcomer from the largest crowd is refused when the last exchange was 0.4 ms ago, and
        // admitted after 1 ms. One from a smaller crowd does not wait.
        isRefused = crowdAt(lastAcceptedAddress) >= largest && nowNs < lastExchangeNs + restNs;
        // A refusal must not restart the pause, or steady attempts would prolong it without end.
        if (!isRefused) lastExchangeNs = nowNs;
        isCrowdTold = std::exchange(period.isCrowdTold, true);
    }
    if (!isCrowdTold) outMsgf(SESS_TOO_MANY_STRANGERS, smMostStrangers());
    if (!isRefused) disconnectOldestStranger(largest);
    return !isRefused;
}
