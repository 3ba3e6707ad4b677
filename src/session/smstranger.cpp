// The limits for peers that have not signed on. Each is known to the thread that works for it, and to nobody else.
#include "session/smstranger.h"

#include <algorithm>
#include <map>
#include <new>
#include <utility>

#include "messages/session.h"
#include "platform/clock.h"
#include "session/session.h"

static constexpr int mostStrangers = 500;
static constexpr unsigned mostTold = 200, mostToldOfAddress = 30; // of whom people read within a period
static constexpr std::uint64_t periodNs = 600'000'000'000;

namespace
{
struct Period {
    std::uint64_t beginNs = 0;
    unsigned told = 0, leftOut = 0;
    std::map<std::string, unsigned> toldOfAddress;
    bool isCrowdTold = false;
};

class Stranger
{
public:
    explicit Stranger(std::string address);
    ~Stranger();
    bool mayTell();
    void tellLater(std::function<void()> tell);
    void welcome();

private:
    enum class Voice { none, heard, waits };
    void raiseVoice();

    const std::string address;
    bool isKnown = false; // has signed on
    Voice voice = Voice::none;
    std::vector<std::function<void()>> waiting;
};
} // namespace

static pkMutex mutex{"&strangers->mutex"};
static int strangers GUARDED_BY(mutex) = 0;
static std::map<std::string, int> strangersFrom GUARDED_BY(mutex); // by address
static Period period GUARDED_BY(mutex);
static thread_local std::string lastMet; // by an accepting thread
static thread_local Stranger* mine;

// ---- One of them ---------------------------------------------------------------------------------------------------

Stranger::Stranger(std::string from) : address(std::move(from))
{
    const Locked locked(mutex);
    strangersFrom[address]++;
    strangers++;
}

static void leave(const std::string& address) REQUIRES(mutex)
{
    strangers--;
    const auto from = strangersFrom.find(address);
    if (--from->second == 0) strangersFrom.erase(from);
}

Stranger::~Stranger()
{
    if (isKnown) return;
    const Locked locked(mutex);
    leave(address);
    if (voice == Voice::waits) period.leftOut++;
}

void Stranger::raiseVoice()
{
    smTellLeftOut(clockMonotonicNs());
    voice = Voice::waits;
    const Locked locked(mutex);
    if (period.told == mostTold) return;
    unsigned& toldOfAddress = period.toldOfAddress[address];
    if (toldOfAddress == mostToldOfAddress) return;
    voice = Voice::heard;
    period.told++;
    toldOfAddress++;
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

static void forgetTold(const std::string& address) REQUIRES(mutex)
{
    const auto told = period.toldOfAddress.find(address);
    if (told == period.toldOfAddress.end()) return; // of the period before
    period.told--;
    if (--told->second == 0) period.toldOfAddress.erase(told);
}

void Stranger::welcome()
{
    if (std::exchange(isKnown, true)) return;
    {
        const Locked locked(mutex);
        leave(address);
        if (voice == Voice::heard) forgetTold(address);
    }
    for (const std::function<void()>& tell : std::exchange(waiting, {})) tell();
}

std::function<int()> smAsStranger(std::function<int()> runSession)
{
    return [stranger = std::make_shared<Stranger>(lastMet), runSession = std::move(runSession)] {
        mine = stranger.get();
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

static void sendOldestAway(const std::string& address)
{
    for (const Session& sess : smSessions()) // in the order in which they came
        if (sess->peer.address == address && keepsServerWaiting(*sess))
            return (void)SmAbortSession(*sess, TermReason::severed);
}

void smMeetStranger(const std::string& address) { lastMet = address; }

// The address that loses a stranger for the one whom this thread has just met; none: he is sent away himself. Where
// most come from, those who come back at once would keep the server busy with exchanging them.
static std::optional<std::string> whoMakesRoom() REQUIRES(mutex)
{
    constexpr std::uint64_t restNs = 1'000'000;
    static std::uint64_t lastExchangeNs = 0;
    const auto most = std::max_element(strangersFrom.begin(), strangersFrom.end(),
                                       [](const auto& one, const auto& other) { return one.second < other.second; });
    if (strangers >= 2 * mostStrangers) return {}; // those who were sent away take a moment to go
    if (lastMet != most->first) return most->first;
    const std::uint64_t now = clockMonotonicNs();
    if (now < lastExchangeNs + restNs) return {};
    lastExchangeNs = now;
    return most->first;
}

bool smHasRoomForStranger()
{
    std::optional<std::string> address;
    bool isCrowdTold;
    {
        const Locked locked(mutex);
        if (strangers < mostStrangers) return true;
        address = whoMakesRoom();
        isCrowdTold = std::exchange(period.isCrowdTold, true);
    }
    if (!isCrowdTold) outMsgf(SESS_TOO_MANY_STRANGERS, mostStrangers);
    if (address) sendOldestAway(*address);
    return address.has_value();
}
