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

static constexpr int mostStrangers = 500, placesOfKnown = 10;
static constexpr unsigned mostTold = 200, mostToldOfNetwork = 30; // of whom people read within a period
static constexpr std::uint64_t periodNs = 600'000'000'000;

namespace
{
struct Period {
    std::uint64_t beginNs = 0;
    unsigned told = 0, leftOut = 0;
    std::map<std::string, unsigned> toldOfNetwork;
    bool isCrowdTold = false;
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

static pkMutex mutex{"&strangers->mutex"};
static int strangers GUARDED_BY(mutex) = 0;                        // of the crowd: who has no place of his own
static std::map<std::string, int> strangersFrom GUARDED_BY(mutex); // by network
static std::map<ThreadIndex, std::string> networks GUARDED_BY(mutex);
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
    (hasOwnPlace ? knownAddresses[address].strangers : strangersFrom[network])++;
    strangers += !hasOwnPlace;
}

void Stranger::begin()
{
    const Locked locked(mutex);
    thread = pkGetThreadIndex();
    if (!hasOwnPlace) networks[thread] = network;
}

void Stranger::leave() REQUIRES(mutex)
{
    if (hasOwnPlace) {
        knownAddresses[address].strangers--;
        return;
    }
    strangers--;
    networks.erase(thread);
    const auto from = strangersFrom.find(network);
    if (--from->second == 0) strangersFrom.erase(from);
}

Stranger::~Stranger()
{
    if (isKnown) return;
    const Locked locked(mutex);
    leave();
    if (voice == Voice::waits) period.leftOut++;
}

void Stranger::raiseVoice()
{
    smTellLeftOut(clockMonotonicNs());
    voice = Voice::waits;
    const Locked locked(mutex);
    if (period.told == mostTold) return;
    unsigned& toldOfNetwork = period.toldOfNetwork[network];
    if (toldOfNetwork == mostToldOfNetwork) return;
    voice = Voice::heard;
    period.told++;
    toldOfNetwork++;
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
    const auto told = period.toldOfNetwork.find(network);
    if (told == period.toldOfNetwork.end()) return; // of the period before
    period.told--;
    if (--told->second == 0) period.toldOfNetwork.erase(told);
}

// The one that has been silent for longest is forgotten when there are too many.
static void noteKnown(const std::string& address) REQUIRES(mutex)
{
    constexpr std::size_t most = 1000;
    if (knownAddresses.size() >= most && !knownAddresses.contains(address))
        knownAddresses.erase(
            std::min_element(knownAddresses.begin(), knownAddresses.end(), [](const auto& one, const auto& other) {
                return std::pair(one.second.strangers, one.second.welcomedNs) <
                       std::pair(other.second.strangers, other.second.welcomedNs);
            }));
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

static unsigned beginPeriod(std::uint64_t nowNs) REQUIRES(mutex)
{
    if (nowNs < period.beginNs + periodNs) return 0;
    const unsigned leftOut = period.leftOut;
    period = {};
    period.beginNs = nowNs;
    return leftOut;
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

static int countFrom(const std::string& network) REQUIRES(mutex)
{
    const auto from = strangersFrom.find(network);
    return from == strangersFrom.end() ? 0 : from->second;
}

static bool isInCrowd(const SESSDESC& sess, int size)
{
    const Locked locked(mutex);
    const auto network = networks.find(sess.threadIndex);
    return network != networks.end() && countFrom(network->second) >= size;
}

static void sendOldestAway(int most)
{
    for (const Session& sess : smSessions()) // in the order in which they came
        if (keepsServerWaiting(*sess) && isInCrowd(*sess, most))
            return (void)SmAbortSession(*sess, TermReason::severed);
}

void smMeetStranger(const std::string& address) { lastMet = address; }

// How many come from where most do, which loses one for the stranger whom this thread has just met; 0: he is sent away
// himself. Where most come from, those who come back at once would keep the server busy with exchanging them.
static int whoMakesRoom() REQUIRES(mutex)
{
    constexpr std::uint64_t restNs = 1'000'000;
    static std::uint64_t lastExchangeNs = 0;
    const auto most = std::max_element(strangersFrom.begin(), strangersFrom.end(),
                                       [](const auto& one, const auto& other) { return one.second < other.second; });
    if (strangers >= 2 * mostStrangers) return 0; // those who were sent away take a moment to go
    if (countFrom(socketNetworkOf(lastMet)) < most->second) return most->second;
    const std::uint64_t now = clockMonotonicNs();
    if (now < lastExchangeNs + restNs) return 0;
    lastExchangeNs = now;
    return most->second;
}

bool smHasRoomForStranger()
{
    int most;
    bool isCrowdTold;
    {
        const Locked locked(mutex);
        if (strangers < mostStrangers || hasPlaceLeft(lastMet)) return true;
        most = whoMakesRoom();
        isCrowdTold = std::exchange(period.isCrowdTold, true);
    }
    if (!isCrowdTold) outMsgf(SESS_TOO_MANY_STRANGERS, mostStrangers);
    if (most) sendOldestAway(most);
    return most != 0;
}
