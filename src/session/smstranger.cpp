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
    Stranger();
    ~Stranger();
    bool mayTell();
    void tellLater(std::function<void()> tell);
    void meet(const std::string& from);
    void welcome();

private:
    enum class Voice { none, heard, waits };
    void raiseVoice();

    bool isKnown = false; // has signed on
    std::string address;
    Voice voice = Voice::none;
    std::vector<std::function<void()>> waiting;
};
} // namespace

static pkMutex mutex{"&strangers->mutex"};
static int strangers GUARDED_BY(mutex) = 0;
static Period period GUARDED_BY(mutex);
static thread_local Stranger* mine;

// ---- One of them ---------------------------------------------------------------------------------------------------

Stranger::Stranger()
{
    const Locked locked(mutex);
    strangers++;
}

Stranger::~Stranger()
{
    if (isKnown) return;
    const Locked locked(mutex);
    strangers--;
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

void Stranger::meet(const std::string& from)
{
    if (voice == Voice::none) address = from;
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
        strangers--;
        if (voice == Voice::heard) forgetTold(address);
    }
    for (const std::function<void()>& tell : std::exchange(waiting, {})) tell();
}

std::function<int()> smAsStranger(std::function<int()> runSession)
{
    return [stranger = std::make_shared<Stranger>(), runSession = std::move(runSession)] {
        mine = stranger.get();
        return runSession();
    };
}

void smMeetStranger(const std::string& address)
{
    if (mine) mine->meet(address);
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

static void sendSomeAway()
try {
    constexpr std::size_t mostAtOnce = mostStrangers / 10;
    std::vector<Session> waiting; // in the order in which they came
    std::map<std::string, int> ofAddress;
    for (const Session& sess : smSessions()) {
        if (!keepsServerWaiting(*sess)) continue;
        waiting.push_back(sess);
        ofAddress[sess->peer.address]++;
    }
    std::stable_sort(waiting.begin(), waiting.end(), [&ofAddress](const Session& one, const Session& other) {
        return ofAddress[one->peer.address] > ofAddress[other->peer.address];
    });
    waiting.resize(std::min(waiting.size(), mostAtOnce));
    for (const Session& sess : waiting) SmAbortSession(*sess, TermReason::severed);
} catch (const std::bad_alloc&) { // it is tried again in a moment
}

bool smHasRoomForStranger()
{
    bool isCrowdTold;
    {
        const Locked locked(mutex);
        if (strangers < mostStrangers) return true;
        isCrowdTold = std::exchange(period.isCrowdTold, true);
    }
    if (!isCrowdTold) outMsgf(SESS_TOO_MANY_STRANGERS, mostStrangers);
    sendSomeAway();
    return false;
}
