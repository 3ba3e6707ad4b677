// The limits for peers that have not signed on. Each is known to the thread that works for it, and to nobody else.
#include "session/smstranger.h"

#include <algorithm>
#include <map>
#include <new>
#include <utility>

#include "messages/session.h"
#include "platform/clock.h"
#include "platform/socket.h"
#include "session/session.h"
#include "session/smplaces.h"

static constexpr int placesOfKnown = 10;
static constexpr unsigned mostTold = 200, mostToldOfNetwork = 30; // of whom people read within a period
static constexpr unsigned toldAgain = 20; // where there are more, the next period tells one for this many
static constexpr std::uint64_t periodNs = 600'000'000'000;

namespace
{
struct Told {
    unsigned most, count = 0; // also of those who were left out
    bool isFull() const { return count >= most; }
};

struct Period {
    std::uint64_t beginNs = 0;
    unsigned leftOut = 0, withoutPlace = 0;
    Told all{mostTold};
    std::map<std::string, Told> ofNetwork{};
    bool isCrowdTold = false;
};

struct Crowd { // from one network
    int size = 0;
    std::map<std::string, int> sizeFrom; // by address
};

struct Known { // an address from which somebody has signed on
    int strangers = 0;
    std::uint64_t welcomedNs = 0; // the last one
};

class Stranger
{
public:
    explicit Stranger(std::string address);
    ~Stranger();
    void begin(); // in the thread that works for it
    bool mayTell();
    void tellLater(std::function<void()> tell);
    void findNoPlace();
    void welcome();

private:
    enum class Voice { none, heard, waits };
    void raiseVoice();
    void leave();

    const std::string address, network;
    bool hasOwnPlace = false; // is none of the crowd
    ThreadIndex thread = -1;
    bool isKnown = false; // has signed on
    Voice voice = Voice::none;
    std::vector<std::function<void()>> waiting;
};
} // namespace

static pkMutex mutex{"strangers"};
static int strangers GUARDED_BY(mutex) = 0;                   // of all crowds: who has no place of his own
static std::map<std::string, Crowd> crowds GUARDED_BY(mutex); // by network
static std::map<ThreadIndex, std::string> addresses GUARDED_BY(mutex);
static std::map<std::string, Known> knownAddresses GUARDED_BY(mutex);
static Period period GUARDED_BY(mutex);
static thread_local std::string lastMet; // the address, by an accepting thread
static thread_local Stranger* mine;

// ---- One of them ---------------------------------------------------------------------------------------------------

static bool hasPlaceLeft(const std::string& address) REQUIRES(mutex)
{
    const auto known = knownAddresses.find(address);
    return known != knownAddresses.end() && known->second.strangers < placesOfKnown;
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
    if (--crowd.sizeFrom[address] == 0) crowd.sizeFrom.erase(address);
    if (--crowd.size == 0) crowds.erase(network);
}

static Told* toldOf(const std::string& network) REQUIRES(mutex)
{
    const auto told = period.ofNetwork.find(network);
    return told == period.ofNetwork.end() ? nullptr : &told->second;
}

// Where one network alone goes on, the others may tell as much as ever.
static void leaveOut(const std::string& network) REQUIRES(mutex)
{
    period.leftOut++;
    Told* const ofNetwork = toldOf(network);
    if (!ofNetwork || !ofNetwork->isFull()) period.all.count++;
    if (ofNetwork) ofNetwork->count++;
}

Stranger::~Stranger()
{
    if (isKnown) return;
    const Locked locked(mutex);
    leave();
    if (voice == Voice::waits) leaveOut(network);
}

void Stranger::raiseVoice()
{
    smTellLeftOut(clockMonotonicNs());
    voice = Voice::waits;
    const Locked locked(mutex);
    if (period.all.isFull()) return;
    Told& ofNetwork = period.ofNetwork.try_emplace(network, Told{mostToldOfNetwork}).first->second;
    if (ofNetwork.isFull()) return;
    voice = Voice::heard;
    period.all.count++;
    ofNetwork.count++;
}

bool Stranger::mayTell()
{
    if (isKnown) return true;
    if (voice == Voice::none) raiseVoice();
    return voice == Voice::heard;
}

void Stranger::tellLater(std::function<void()> tell)
{
    constexpr std::size_t most = 10;
    if (waiting.size() < most) waiting.push_back(std::move(tell));
}

static void forgetTold(const std::string& network) REQUIRES(mutex)
{
    Told* const ofNetwork = toldOf(network);
    if (!ofNetwork || ofNetwork->count == 0) return; // of the period before
    if (period.all.count) period.all.count--;
    ofNetwork->count--;
}

void Stranger::findNoPlace()
{
    const Locked locked(mutex);
    if (isKnown || voice != Voice::heard || period.withoutPlace == mostTold) return;
    period.withoutPlace++;
    forgetTold(network);
}

// The one that has been silent for longest is forgotten when there are too many, but none that has strangers.
static void noteKnown(const std::string& address) REQUIRES(mutex)
{
    constexpr std::size_t most = 1000;
    if (knownAddresses.size() >= most && !knownAddresses.contains(address)) {
        const auto least =
            std::min_element(knownAddresses.begin(), knownAddresses.end(), [](const auto& one, const auto& other) {
                return std::pair(one.second.strangers, one.second.welcomedNs) <
                       std::pair(other.second.strangers, other.second.welcomedNs);
            });
        if (least->second.strangers) return;
        knownAddresses.erase(least);
    }
    knownAddresses[address].welcomedNs = clockMonotonicNs();
}

void Stranger::welcome()
{
    if (std::exchange(isKnown, true)) return;
    {
        const Locked locked(mutex);
        leave();
        noteKnown(address);
        if (voice == Voice::heard) forgetTold(network);
    }
    for (const std::function<void()>& tell : std::exchange(waiting, {})) tell();
}

std::function<int()> smAsStranger(std::function<int()> runSession)
{
    return [stranger = std::make_shared<Stranger>(lastMet), runSession = std::move(runSession)] {
        mine = stranger.get();
        mine->begin();
        return runSession();
    };
}

void smWelcomeStranger()
{
    if (mine) mine->welcome();
}

// ---- Messages ------------------------------------------------------------------------------------------------------

bool smMayTell() { return !mine || mine->mayTell(); }

void smTellLater(std::function<void()> tell) { mine->tellLater(std::move(tell)); }

void smNoteNoPlace()
{
    if (mine) mine->findNoPlace();
}

static unsigned beginPeriod(std::uint64_t nowNs) REQUIRES(mutex)
{
    if (nowNs < period.beginNs + periodNs) return 0;
    const Period before = std::exchange(period, {.beginNs = nowNs});
    if (before.all.count >= mostTold) period.all.most = mostTold / toldAgain;
    for (const auto& [network, told] : before.ofNetwork)
        if (told.count >= mostToldOfNetwork) period.ofNetwork[network] = {mostToldOfNetwork / toldAgain};
    return before.leftOut;
}

void smTellLeftOut(std::uint64_t monotonicNs)
{
    unsigned leftOut;
    {
        const Locked locked(mutex);
        leftOut = beginPeriod(monotonicNs);
    }
    if (leftOut) outMsgf(SESS_STRANGERS_LEFT_OUT, leftOut);
}

// ---- Room ----------------------------------------------------------------------------------------------------------

static bool keepsServerWaiting(const SESSDESC& sess)
{
    const SessState state = sess.state;
    const bool isWaiting = state == SessState::recvWait || state == SessState::sendWait || state == SessState::idleWait;
    return isWaiting && !sess.isSignedOn && !sess.isOutbound && !smHasEnded(sess);
}

using CrowdSize = std::pair<int, int>; // from a network, and from one address there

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

static bool isInCrowd(const SESSDESC& sess, const CrowdSize& size)
{
    const Locked locked(mutex);
    const auto address = addresses.find(sess.threadIndex);
    return address != addresses.end() && crowdAt(address->second) >= size;
}

static void sendOldestAway(const CrowdSize& most)
{
    for (const Session& sess : smSessions()) // in the order in which they came
        if (keepsServerWaiting(*sess) && isInCrowd(*sess, most))
            return (void)SmAbortSession(*sess, TermReason::severed);
}

void smMeetStranger(const std::string& address) { lastMet = address; }

// The crowd that loses one for the stranger whom this thread has just met; none: he is sent away himself. Where most
// come from, those who come back at once would keep the server busy with exchanging them.
static CrowdSize whoMakesRoom() REQUIRES(mutex)
{
    constexpr std::uint64_t restNs = 1'000'000;
    static std::uint64_t lastExchangeNs = 0;
    if (strangers >= 2 * smMostStrangers()) return {}; // those who were sent away take a moment to go
    const CrowdSize most = largestCrowd();
    if (crowdAt(lastMet) < most) return most;
    const std::uint64_t now = clockMonotonicNs();
    if (now < lastExchangeNs + restNs) return {};
    lastExchangeNs = now;
    return most;
}

bool smHasRoomForStranger()
{
    CrowdSize most;
    bool isCrowdTold;
    {
        const Locked locked(mutex);
        if (strangers < smMostStrangers() || hasPlaceLeft(lastMet)) return true;
        most = whoMakesRoom();
        isCrowdTold = std::exchange(period.isCrowdTold, true);
    }
    if (!isCrowdTold) outMsgf(SESS_TOO_MANY_STRANGERS, smMostStrangers());
    if (most.first) sendOldestAway(most);
    return most.first != 0;
}
