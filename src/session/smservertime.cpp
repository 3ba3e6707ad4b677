// A storage agent follows its server's clock.
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "session/signon/outbound.h"
#include "session/verbs/verbs.h"

namespace
{
// How far the server's clock is ahead of this machine's; negative if it is behind.
struct ClockDistance { // in seconds
    std::int64_t local = 0, gmt = 0;
};
} // namespace

static ServRc askTime(SmServSess& server, ClockDistance& found)
{
    const Date local = localDate(), gmt = gmtDate();
    VerbBuilder question(VB_TimeQry);
    if (!server.send(question)) return servFailed;
    const Verb answer = server.receive(VB_TimeQryResp);
    if (!answer) return servFailed;
    // The whole round trip is subtracted. Asked at 12:00:00 and answered at 12:00:02 with a server
    // time of 12:00:10, the distance is 10 - 2 = 8.
    const std::int64_t onTheWay = secondsFromTo(local, localDate());
    found.local = secondsFromTo(local, answer[vb::TimeQryResp::localDate]) - onTheWay;
    found.gmt = secondsFromTo(gmt, answer[vb::TimeQryResp::gmtDate]) - onTheWay;
    return servOk;
}

bool smSendTime(SmSession& sess)
{
    namespace resp = vb::TimeQryResp;
    const Date local = localDate(), gmt = gmtDate();
    VerbBuilder answer(VB_TimeQryResp);
    answer.set(resp::localDate, local).set(resp::gmtDate, gmt);
    if (sess.clientType == ClientType::server) { // storage agents expect years less 1900
        // Written after the dates, at the same offsets, so that each year replaces the first two
        // bytes of its date.
        answer.set(VerbNumber<std::uint16_t>{resp::localDate.offset}, local.year);
        answer.set(VerbNumber<std::uint16_t>{resp::gmtDate.offset}, gmt.year);
    }
    return smSendVerb(sess, answer);
}

ServRc smSyncServerTime(SmServSess& server)
{
    constexpr int rounds = 3;
    ClockDistance sum, found;
    ServRc rc = askTime(server, found); // the first question is slow, and its result does not count
    for (int i = 0; i < rounds && !rc; i++) {
        rc = askTime(server, found);
        sum.local += found.local;
        sum.gmt += found.gmt;
    }
    if (rc) {
        outMsgf(DBCLIENT_COMM_FAILURE);
        return rc;
    }
    // The clock moves only after all rounds have succeeded. The division drops fractions:
    // distances of 7, 8 and 8 give 23 / 3 = 7.
    moveServerTime(sum.local / rounds, sum.gmt / rounds);
    return servOk;
}
