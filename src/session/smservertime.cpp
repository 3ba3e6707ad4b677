// A storage agent follows its server's clock.
#include "messages/lanfree.h"
#include "output/outmsg.h"
#include "session/signon/outbound.h"
#include "session/verbs/verbs.h"

struct ClockDistance { // in seconds
    std::int64_t local = 0, gmt = 0;
};

static int askTime(SmServSess& server, ClockDistance& found)
{
    const Date local = LocalDate(), gmt = GmtDate();
    VerbBuilder question(VB_TimeQry);
    if (!server.send(question)) return servFailed;
    const Verb answer = server.receive(VB_TimeQryResp);
    if (!answer) return servFailed;
    const std::int64_t onTheWay = SecondsFromTo(local, LocalDate());
    found.local = SecondsFromTo(local, answer[vb::TimeQryResp::localDate]) - onTheWay;
    found.gmt = SecondsFromTo(gmt, answer[vb::TimeQryResp::gmtDate]) - onTheWay;
    return servOk;
}

int smSendTime(SESSDESC& sess)
{
    using namespace vb::TimeQryResp;
    const Date local = LocalDate(), gmt = GmtDate();
    VerbBuilder answer(VB_TimeQryResp);
    answer.set(localDate, local).set(gmtDate, gmt);
    if (sess.clientType == ClientType::server) { // storage agents expect years less 1900
        answer.set(VerbNumber<std::uint16_t>{localDate.offset}, local.year);
        answer.set(VerbNumber<std::uint16_t>{gmtDate.offset}, gmt.year);
    }
    return SmSendVerb(sess, answer);
}

int smSyncServerTime(SmServSess& server)
{
    constexpr int rounds = 3;
    ClockDistance sum, found;
    int rc = askTime(server, found); // the first question is slow, and its result does not count
    for (int i = 0; i < rounds && !rc; i++) {
        rc = askTime(server, found);
        sum.local += found.local;
        sum.gmt += found.gmt;
    }
    if (rc) {
        outMsgf(DBCLIENT_COMM_FAILURE);
        return rc;
    }
    MoveServerTime(sum.local / rounds, sum.gmt / rounds);
    return servOk;
}
