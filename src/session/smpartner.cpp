/*
 * Finds out whether the server behind a session still answers, by opening a separate session to it
 * and sending an identify verb. smIsPartnerThere does not wait for that: it returns what is known
 * and, when this is out of date, has a thread run `ask`, which stores the result for later calls.
 * Answers are kept by address and port under one mutex, so sessions with the same server share
 * them.
 */
#include "session/smpartner.h"

#include <map>

#include "accounts/accounts.h"
#include "kernel/options.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "session/signon/outbound.h"
#include "session/smview.h"
#include "session/verbs/verbs.h"

namespace
{
struct Answer {
    bool isAsked = false, isThere = true;
    std::uint64_t untilNs = 0;
    bool hasAnswered = false;
};
} // namespace
using Place = std::pair<std::string, std::string>; // address and port

static PkMutex mutex{"answers of partners"};
static std::map<Place, Answer> answers GUARDED_BY(mutex);

static std::uint64_t limitNs() { return static_cast<std::uint64_t>(options.commTimeoutSeconds) * 1'000'000'000; }

// An inbound session's place comes from the server directory; an unknown server gives an empty
// place.
static Place placeOf(const SmSession& sess)
{
    if (sess.isOutbound) return {sess.peer.address, sess.peer.port};
    const auto known = serverDirectory.find([&sess] {
        const Locked locked(sess.mutex);
        return sess.userId.empty() ? sess.id : sess.userId;
    }());
    return known ? Place{known->highAddress, known->lowAddress} : Place{};
}

static bool answersAt(const Place& place)
{
    const auto& [address, port] = place;
    const Session sess = smOpenSession(SessionKind::none, ClientType::server, address, address, port);
    if (!sess) return false;
    sess->inTxn = true; // it waits for an answer, and is not idle
    VerbBuilder question(VB_Identify), end(VB_SignOff);
    const bool answers = smSendVerb(*sess, question) && smRecvVerb(*sess);
    if (answers) (void)smSendVerb(*sess, end);
    smCloseSession(*sess);
    return answers;
}

// Repeats the question for as long as COMMTIMEOUT.
static int ask(const Place& place)
{
    // A quarter of the limit: 60 seconds give a pause of 15 between questions.
    const auto restMs = static_cast<std::uint32_t>(limitNs() / 4 / 1'000'000);
    const std::uint64_t until = clockMonotonicNs() + limitNs();
    bool isThere = false;
    while (!(isThere = answersAt(place)) && clockMonotonicNs() < until)
        if (pkDelayThread(restMs)) break;
    TRACE(SESSION, "server at %s:%s %s", place.first.c_str(), place.second.c_str(), isThere ? "answers" : "is silent");
    const Locked lock(mutex);
    Answer& last = answers[place];
    // Ends the asking and keeps the result for one more COMMTIMEOUT. That the server has ever
    // answered is not forgotten.
    last = {false, isThere, clockMonotonicNs() + limitNs(), last.hasAnswered || isThere};
    return 0;
}

// An import may wait four hours for the exporting server.
static bool mayBeSilent(const SmSession& sess, std::uint64_t nowNs)
{
    static constexpr std::uint64_t longestSeconds = 4 * 3600;
    const bool isImport = sess.kind == SessionKind::serverExport && !sess.isOutbound;
    return !isImport || smSecondsSince(sess.stateNs, nowNs) < longestSeconds;
}

bool smIsPartnerThere(const SmSession& sess, std::uint64_t nowNs)
{
    const Place place = placeOf(sess);
    if (!mayBeSilent(sess, nowNs)) return false;
    // With no port there is nobody to ask, and the partner counts as there.
    if (place.second.empty()) return true;
    const Locked lock(mutex);
    Answer& last = answers[place];
    if (!last.isAsked && clockMonotonicNs() >= last.untilNs) {
        // Counts as there until the thread has its answer. If no thread starts, isAsked stays
        // false and the next call tries again.
        last.isThere = true;
        last.isAsked = pkCreateThread("SmPartner", [place] { return ask(place); }) == 0;
    }
    // For an inbound session, silence counts against the partner only if that place has answered
    // before.
    return last.isThere || (!sess.isOutbound && !last.hasAnswered);
}
