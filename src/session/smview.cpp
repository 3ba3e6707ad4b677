// Copies what other threads may know of a session.
#include "session/smview.h"

#include <algorithm>

#include "messages/output.h"
#include "messages/session.h"
#include "platform/clock.h"

// ---- The session's peer --------------------------------------------------------------------------------------------

static std::string nameOf(const SmSession& sess)
{
    // A server appears under its user ID, if it has one. Otherwise a session with id A that has
    // signed on as B appears as "A (B)".
    if (sess.clientType == ClientType::server && !sess.userId.empty()) return sess.userId;
    return sess.signedOnAs.empty() ? sess.id : sess.id + " (" + sess.signedOnAs + ")";
}

SessionWho smGetWho(const SmSession& sess)
{
    // Held until the result is built, since `client` refers to a string inside the session.
    const LockedUnlessHeld locked(sess.mutex);
    const std::string& client = sess.signedOnAs.empty() ? sess.id : sess.signedOnAs;
    // The values must follow the order of the fields in SessionWho. Most are strings, so the
    // compiler would not notice two that are swapped.
    return {sess.kind, sess.clientType, nameOf(sess), sess.id, sess.owner, sess.platform, sess.agentName, client};
}

StateWord smWordFor(ClientType type)
{
    if (type == ClientType::admin) return {RESP_ADMIN, 5};
    return type == ClientType::server ? StateWord{RESP_NODETYPE_SERVER, 6} : StateWord{RESP_NODE, 4};
}

// ---- Load and state ------------------------------------------------------------------------------------------------

static StateWord wordFor(SessState state)
{
    switch (state) {
    case SessState::start:
        return {RESP_START, 1};
    case SessState::end:
        return {RESP_END, 2};
    case SessState::run:
        return {RESP_RUNNING, 3};
    case SessState::idleWait:
        return {RESP_IDLEWAIT, 4};
    case SessState::sendWait:
        return {RESP_SENDWAIT, 5};
    case SessState::recvWait:
        return {RESP_RECVWAIT, 6};
    }
    return {RESP_UNKNOWN, -9999};
}

std::uint64_t smSecondsSince(std::uint64_t thenNs, std::uint64_t nowNs)
{
    // The times are unsigned, so a later `thenNs` would wrap to a huge number. Parts of a second
    // are cut off: 7.9 s give 7.
    return nowNs < thenNs ? 0 : (nowNs - thenNs) / nsPerSecond;
}

SessionLoad smGetLoad(const SmSession& sess)
{
    // Read once, so that the test for zero and the subtraction use the same value.
    const std::int64_t begin = sess.firstDataTime;
    if (begin == 0) return {};
    const auto mediaSeconds = static_cast<std::int64_t>(mediaWaitedMs({.session = sess.sessNum}) / 1000);
    const std::int64_t seconds = serverSeconds() - begin - mediaSeconds;
    // Also keeps the division below from dividing by zero. With 100 s since the first data, 40 s
    // of them waiting for media, and 120 MB moved, the result is 60 s and 122880 / 60 = 2048 KB/s.
    if (seconds <= 0) return {};
    const auto kilobytes = static_cast<std::int64_t>((sess.bytesSent + sess.bytesReceived) / 1024);
    return {seconds, kilobytes / seconds};
}

SessionView smGetView(const SmSession& sess, std::uint64_t nowNs)
{
    // Copied once, as the state may change meanwhile: the word and the waiting time must belong to
    // the same state.
    const SessState state = sess.state;
    const bool waitsForPeer =
        state == SessState::idleWait || state == SessState::sendWait || state == SessState::recvWait;
    SessionView view;
    view.number = sess.sessNum;
    view.startDate = sess.startDate;
    view.method = sess.methodName;
    view.who = smGetWho(sess);
    view.state = wordFor(state);
    view.waitSeconds = waitsForPeer ? smSecondsSince(sess.stateNs, nowNs) : 0;
    view.bytesSent = sess.bytesSent;
    view.bytesReceived = sess.bytesReceived;
    view.firstDataTime = sess.firstDataTime;
    view.lastVerb = sess.lastVerb;
    view.lastVerbReceived = sess.lastVerbReceived;
    view.media = mediaOf({.session = sess.sessNum});
    view.nowNs = nowNs;
    // A wait for media takes precedence over the session's own state, and the longest wait counts:
    // 3 s for the peer and 40 s for a volume show as a media wait of 40 s.
    for (const Media& entry : view.media) {
        if (!entry.isWait()) continue;
        view.state = {RESP_MEDIAWAIT, 7};
        view.waitSeconds = std::max(view.waitSeconds, smSecondsSince(entry.sinceNs, nowNs));
    }
    return view;
}

std::vector<std::string> smMediaNames(const Media& entry, const char* scratch)
{
    // `scratch` stands in for an empty name and must not be null then, as a string is made from
    // it.
    std::vector<std::string> names{entry.name.empty() ? scratch : entry.name};
    if (!entry.other.empty()) names.push_back(entry.other);
    return names;
}
