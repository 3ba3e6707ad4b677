// The verbs for schedules.
#include "accounts/accounts.h"
#include "kernel/strings.h"
#include "messages/export.h"
#include "messages/schedule.h"
#include "messages/server.h"
#include "node/nodesession.h"
#include "output/format.h"
#include "output/outmsg.h"
#include "schedule/csprompter.h"
#include "schedule/cssession.h"
#include "schedule/cssettings.h"
#include "session/smaffinity.h"

// ---- Planned windows -----------------------------------------------------------------------------------------------

static void describe(VerbBuilder& answer, const PendingSchedule& next)
{
    namespace field = vb::CSQryPendResp;
    answer.set(field::schedule, next.schedule.name)
        .set(field::token, next.token)
        .set(field::minutesToStart, next.minutesToStart)
        .set(field::minutesToEnd, next.minutesToEnd)
        .set(field::action, static_cast<std::uint32_t>(next.schedule.action))
        .set(field::objects, next.schedule.objects)
        .set(field::options, next.schedule.options);
}

static bool isTooLarge(const NodeSession& session, const Schedule& schedule)
{
    static constexpr std::size_t fixedSize = 49, limit = 1168;
    const std::size_t sizes[] = {session.sess.id.size(), schedule.name.size(), schedule.options.size(),
                                 schedule.objects.size()};
    if (fixedSize + sizes[0] + sizes[1] + sizes[2] + sizes[3] < limit) return false;
    outDiagf(HERE, "SCHEDULE DATA NOT RETURNED: Schedule %s Response Data was too large (%zu,%zu,%zu,%zu)~",
             schedule.name.c_str(), sizes[0], sizes[1], sizes[2], sizes[3]);
    return true;
}

// Records where the client wants to be called. Returns the scheduling mode that the client is to use.
static SchedulingMode registerAddress(const NodeSession& session, const Verb& verb, SchedulingMode mode)
{
    static constexpr std::uint32_t tcpIp = 1;
    PromptAddress address{session.sess.nodeId, verb[vb::CSQryPending::addrType]};
    if (address.method > tcpIp) {
        outDiagf(HERE, "Cannot register client address type: %u communication protocol not supported on server~",
                 address.method);
        return mode == SchedulingMode::prompted ? SchedulingMode::promptedElsewhere : mode;
    }
    if (address.method) {
        address.address = verb[vb::CSQryPending::hlAddress];
        address.port = verb[vb::CSQryPending::llAddress];
        if (address.address.empty()) address.address = session.sess.peer.address;
    }
    if (const AdmAnswer answer = csRegisterNodeAddress(address))
        outDiagf(HERE, "The address of node %s cannot be kept, result %d.", session.sess.id.c_str(), answer);
    return mode;
}

static int doQueryPendingSched(NodeSession& session, const Verb& verb)
{
    const std::string name = strUpper(verb[vb::CSQryPending::node]);
    if (name != session.sess.id) {
        outMsgf(CS_NODE_MISMATCH_START, session.sess.id, name);
        smAbortSession(session.sess, TermReason::internal);
        return nodeSessionLost;
    }
    const SchedulerSettings settings = csGetSettings();
    PendingSchedule next;
    VerbBuilder answer(VB_CSQryPendResp);
    answer.set(vb::CSQryPendResp::node, session.sess.id);
    if (csGetPendingSchedule(session.sess.nodeId, next) == tbOk && !isTooLarge(session, next.schedule)) {
        describe(answer, next);
        const Locked locked(session.sess.mutex);
        session.sess.summarySchedule = next.schedule.name;
    }
    const SchedulingMode mode = registerAddress(session, verb, settings.mode);
    answer.set(vb::CSQryPendResp::maxCmdRetries, settings.retries)
        .set(vb::CSQryPendResp::retryPeriod, settings.retryMinutes)
        .set(vb::CSQryPendResp::querySchedPeriod, settings.queryHours)
        .set(vb::CSQryPendResp::schedMode, static_cast<std::uint32_t>(mode));
    return nodeSend(session, answer);
}

// ---- Begin and end -------------------------------------------------------------------------------------------------

static bool startOperation(NodeSession& session, const Verb& verb)
{
    const std::string name = strUpper(verb[vb::CSStartOp::node]), schedule = strUpper(verb[vb::CSStartOp::schedule]);
    const Date token = verb[vb::CSStartOp::token], now = latestDate();
    if (name != session.sess.id) {
        outMsgf(CS_NODE_MISMATCH_STARTED, session.sess.id, name);
        return false;
    }
    if (now < token) {
        outMsgf(CS_EVENT_TOKEN_FUTURE_START, name, schedule, dateTimeStr(token), dateTimeStr(now));
        return false;
    }
    if (csStartScheduledOp(session.sess, schedule, token) != tbOk) return false;
    {
        const Locked locked(session.sess.mutex);
        session.sess.schedule = session.sess.summarySchedule = schedule;
        session.sess.scheduleDate = token;
    }
    smShareSchedule(session.sess);
    return true;
}

static int confirm(NodeSession& session, bool isAccepted)
{
    VerbBuilder answer(VB_ConfirmResp);
    answer.set(vb::ConfirmResp::status, isAccepted ? 1 : 2);
    return nodeSend(session, answer);
}

static int doSchedOpBegin(NodeSession& session, const Verb& verb)
{
    return confirm(session, startOperation(session, verb));
}

static bool takeResults(NodeSession& session, const Verb& verb)
{
    namespace field = vb::CSResults;
    const std::string name = strUpper(verb[field::node]);
    ScheduleResult result{session.sess.nodeId, strUpper(verb[field::schedule]), verb[field::token],
                          verb[field::success] != 0, static_cast<std::int32_t>(verb[field::rc])};
    const Date now = latestDate();
    if (name != session.sess.id) {
        const auto agent = nodeDirectory.find(name);
        if (!agent || name != session.sess.signedOnAs) {
            outMsgf(CS_NODE_MISMATCH_ENDED, session.sess.id, name);
            return false;
        }
        result.node = agent->id;
    }
    if (now < result.token) {
        outMsgf(CS_EVENT_TOKEN_FUTURE_END, name,
                outGetMsgText(result.isSuccess ? RESP_PROC_SUCCESS : RESP_PROC_FAILURE), result.rc, result.schedule,
                dateTimeStr(result.token), dateTimeStr(now));
        return false;
    }
    if (!result.isSuccess) session.sess.scheduleRc = result.rc;
    {
        const Locked locked(session.sess.mutex);
        if (session.sess.summarySchedule.empty()) session.sess.summarySchedule = result.schedule;
    }
    return csReportResults(result) == tbOk;
}

static int doSchedResults(NodeSession& session, const Verb& verb)
{
    if (takeResults(session, verb)) return confirm(session, true);
    smAbortSession(session.sess, TermReason::internal);
    return nodeSessionLost;
}

// ---- All schedules of a node ---------------------------------------------------------------------------------------

// Enters the fields with which both forms of the answer begin.
static void describe(VerbBuilder& answer, const NodeSession& session, const PendingEntry& entry,
                     const Schedule& schedule)
{
    namespace field = vb::CSQrySchedResp;
    const Date now = localDate();
    const std::int64_t seconds = now < entry.start ? secondsBetween(entry.start, now) : 0;
    answer.set(field::node, session.sess.id)
        .set(field::schedule, schedule.name)
        .set(field::description, schedule.description)
        .set(field::minutesToStart, static_cast<std::uint32_t>(seconds / 60))
        .set(field::action, static_cast<std::uint32_t>(schedule.action))
        .set(field::options, schedule.options)
        .set(field::objects, schedule.objects)
        .set(field::priority, schedule.priority)
        .set(field::duration, schedule.duration)
        .set(field::durationUnits, static_cast<std::uint32_t>(schedule.durationUnits));
}

static int sendSchedule(NodeSession& session, const PendingEntry& entry, const Schedule& schedule)
{
    namespace field = vb::CSQrySchedResp;
    VerbBuilder answer(VB_CSQrySchedResp);
    describe(answer, session, entry, schedule);
    answer.set(field::period, schedule.period)
        .set(field::periodUnits, static_cast<std::uint32_t>(schedule.periodUnits))
        .set(field::dayOfWeek, schedule.dayOfWeek)
        .set(field::start, schedule.start);
    return nodeSend(session, answer);
}

static int sendScheduleWithSets(NodeSession& session, const PendingEntry& entry, const Schedule& schedule)
{
    namespace field = vb::CSQrySchedRespEnh;
    VerbBuilder answer(VB_CSQrySchedRespEnh);
    describe(answer, session, entry, schedule);
    answer.set(field::start, schedule.start)
        .set(field::style, schedule.isEnhanced())
        .set(field::period, schedule.period)
        .set(field::periodUnits, static_cast<std::uint32_t>(schedule.periodUnits))
        .set(field::dayOfWeek, schedule.dayOfWeek);
    if (schedule.isEnhanced())
        answer.set(field::months, std::as_bytes(std::span(schedule.months)))
            .set(field::daysOfMonth, std::as_bytes(std::span(schedule.daysOfMonth)))
            .set(field::weeksOfMonth, std::as_bytes(std::span(schedule.weeksOfMonth)))
            .set(field::daysOfWeek, std::as_bytes(std::span(schedule.daysOfWeek)));
    return nodeSend(session, answer);
}

static int doCSQrySchedules(NodeSession& session, const Verb& verb)
{
    if (strUpper(verb[vb::CSQrySchedules::node]) != session.sess.id) return nodeInternal;
    const auto send = session.sess.funcMap.has(canDaySets) ? sendScheduleWithSets : sendSchedule;
    TbRc rc;
    unsigned count = 0;
    for (const PendingEntry& entry : pendingEntries.scan(*session.txn, rc, session.sess.nodeId)) {
        Schedule schedule{entry.domain, entry.schedule};
        if (schedules.fetch(*session.txn, schedule) != tbOk) continue;
        if (const int reason = send(session, entry, schedule)) return reason;
        count++;
    }
    return rc ? nodeReasonOf(session, admAnswerOfTable(rc)) : count ? int{nodeOk} : int{nodeNotFound};
}

// ---- Clients that the server has called ----------------------------------------------------------------------------

static int doOpenClientSession(NodeSession& session, const Verb&)
{
    return session.sess.isServerInitiated && csCallAgain(session.sess.nodeId) ? nodeOk : nodeSessionLost;
}

static int doEndSchedPing(NodeSession&, const Verb&) { return nodeSessionLost; }

static const NodeVerbs verbs{
    {VB_OpenClientSession, NodeRule::idle, doOpenClientSession},
    {VB_CSEndSchedPing, NodeRule::idle, doEndSchedPing},
    {VB_CSQryPending, NodeRule::always, doQueryPendingSched, VB_CSQryPendResp},
    {VB_CSStartOp, NodeRule::always, doSchedOpBegin, VB_ConfirmResp},
    {VB_CSResults, NodeRule::idle, doSchedResults, VB_ConfirmResp},
    {VB_CSQrySchedules, NodeRule::query, doCSQrySchedules},
};
