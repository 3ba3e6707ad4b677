/*
 * Sends requests to the client module of the tape library and gathers their answers, which arrive
 * later and in parts. acsAsk opens an Exchange, which enters a sequence number in the table `all`,
 * then sends the call and collects parts until the last one. The waiting threads do the receiving
 * themselves: whoever polls takes the next answer for any request and queues it under its sequence
 * number, where the owner finds it. apiMutex guards the module and mutex the table; a thread that
 * needs both takes apiMutex first. Until acsLoad has succeeded, requests are refused with
 * acsNoProcess.
 */
#include "device/acsls/acsrequest.h"

#include <array>
#include <bit>
#include <cstring>
#include <deque>
#include <map>
#include <optional>
#include <utility>

#include "kernel/options.h"
#include "kernel/pkmodule.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/socket.h"

// ---- The client module ---------------------------------------------------------------------------------------------

static PkMutex apiMutex("&ResponseListP->single_api_mutex"); // held during every call of the client module
// Empty until acsLoad succeeds, and not emptied again here. Each use tests it under the lock.
static std::optional<AcsApi> api GUARDED_BY(apiMutex);

bool acsLoad()
{
    static constexpr const char* file = "libacs.so";
    static constexpr const char* names[] = {"acs_audit_acs", // in the order of AcsApi
                                            "acs_cancel",
                                            "acs_clear_lock_volume",
                                            "acs_dismount",
                                            "acs_eject",
                                            "acs_enter",
                                            "acs_lock_drive",
                                            "acs_mount",
                                            "acs_query_acs",
                                            "acs_query_cap",
                                            "acs_query_drive",
                                            "acs_query_lock_drive",
                                            "acs_query_lock_volume",
                                            "acs_query_server",
                                            "acs_query_volume",
                                            "acs_response",
                                            "acs_set_access",
                                            "acs_state",
                                            "acs_status",
                                            "acs_unlock_drive"};
    std::array<void*, std::size(names)> routines{};
    const Locked lock(apiMutex);
    if (api) return true;
    if (pkLoadModule(file, names, routines, ACS_LIB_LOAD_FAILED, ACS_LIB_LOADED)) return false;
    // The addresses become the members of AcsApi by position alone. A name in the wrong place
    // would still compile, but call a routine with the wrong arguments.
    api = std::bit_cast<AcsApi>(routines);
    return true;
}

std::string acsStatusText(int status)
{
    const Locked lock(apiMutex);
    const char* const text = api ? api->status(status) : nullptr;
    // The text is copied into the result while apiMutex is still held. Without the module or a
    // text, the result is empty.
    return text ? text : "";
}

template <typename Id> static Id idOf(const std::string& text)
{
    Id id{};
    // Longer text is cut without notice, and the last byte stays zero: a volume name keeps 6
    // characters, so "ABC1234" becomes "ABC123", and a user name keeps 63.
    text.copy(id.name, sizeof id.name - 1);
    return id;
}

AcsVolumeId acsVolume(const std::string& name) { return idOf<AcsVolumeId>(name); }

AcsUserId acsUser()
{
    const std::string given = platformOptions.acsAccessId.get();
    return idOf<AcsUserId>(given.empty() ? socketHostName() : given);
}

void acsSetAccess()
{
    const AcsUserId user = acsUser();
    // Stays the result if the module is not loaded. The lock below ends before the message,
    // because acsStatusText takes apiMutex itself.
    int status = acsNoAccess;
    {
        const Locked lock(apiMutex);
        if (api) status = api->setAccess(user.name);
    }
    TRACE(MMSACSLS, "acs_userid is %s, set_access rc = %d.", user.name, status);
    if (!platformOptions.acsAccessId.get().empty()) outMsgf(ACS_ACCESS_ID_SET, user.name, acsStatusText(status));
}

// ---- Requests that have not ended ----------------------------------------------------------------------------------

namespace
{
// The fixed properties of one kind of request. The `code` is only shown by acsShowRequests;
// `seconds` is multiplied by acsTimeoutFactor.
struct Action {
    const char *name, *shown;
    int code;
    std::uint64_t seconds; // until the request is given up
    std::uint32_t pauseMs; // between two looks for an answer
    bool canBeCancelled = false;
};
// Two results must be kept apart: `status` tells whether receiving worked, and is judged in take,
// while data.status is the library's result for the request, which acsAsk reads.
struct Answer {
    int status = acsSuccess; // returned by acs_response
    AcsPart part = AcsPart::none;
    std::uint16_t request = 0;
    AcsAnswer data{};
};
// What `all` keeps for a request from the constructor of its Exchange to the destructor. Any
// polling thread can add to `answers`; only the owner takes from it.
struct Pending {
    const Action* action;
    std::uint64_t beganNs = clockMonotonicNs();
    std::uint16_t request = 0; // the request's id, once it is acknowledged
    bool isAcknowledged = false;
    std::deque<Answer> answers{};
    unsigned byOthers = 0; // answers to this request that other threads have received
};
} // namespace

// acsAsk uses the AcsAction value as the index, so the order must match that enumeration. Entries
// without a last value cannot be cancelled; when their time is over, the waiting just stops.
static constexpr Action actions[] = {{"acs_audit_acs", "ACS_AUDIT", 0, 1800, 1000, true},
                                     {"acs_clear_lock_volume", "ACS_CLRVOLLOCK", 6, 600, 100},
                                     {"acs_dismount", "ACS_DISMOUNT", 9, 600, 1000},
                                     {"acs_eject", "ACS_EJECT_VOL", 10, 1800, 1000, true},
                                     {"acs_enter", "ACS_ENTER_VOL", 11, 1800, 100, true},
                                     {"acs_lock_drive", "ACS_DRVLOCK", 13, 600, 100, true},
                                     {"acs_mount", "ACS_MOUNT", 15, 600, 1000},
                                     {"acs_query_acs", "ACS_QUERY_ACS", 17, 60, 100},
                                     {"acs_query_drive", "ACS_QUERY_DRV", 20, 600, 100},
                                     {"acs_query_lock_drive", "ACS_QUDRVLOCK", 21, 600, 100, true},
                                     {"acs_query_lock_volume", "ACS_QUVOLLOCK", 22, 600, 100, true},
                                     {"acs_query_cap", "ACS_QUERY_CAP", 23, 600, 100},
                                     {"acs_query_server", "ACS_QUERY_SERVER", 30, 60, 100},
                                     {"acs_query_volume", "ACS_QUERY_VOL", 31, 600, 100},
                                     {"acs_unlock_drive", "ACS_DRVUNLOCK", 37, 600, 100}};

// The constructor of Exchange leaves this number out, so answers to cancel requests find no entry
// in keep and are dropped after a trace.
static constexpr AcsSequence ofCancels = 65000;     // the sequence number of all cancel requests
static PkMutex mutex("&ResponseListP->resp_mutex"); // taken after apiMutex
static PkCondition arrived;
static std::map<AcsSequence, Pending> all GUARDED_BY(mutex);

namespace
{
class Exchange // one request and the answers to it
{
public:
    explicit Exchange(const Action& action);
    ~Exchange();
    Exchange(const Exchange&) = delete;
    Exchange& operator=(const Exchange&) = delete;

    // Waits for the next part of the answer. acsBroken: no part will come.
    [[nodiscard]] int await(Answer& answer);
    AcsSequence sequence = 0; // 0: too many requests are open

private:
    bool take(Answer& answer, int& status);
    void cancel() const;
    const Action& action;
    const std::uint64_t endsNs;
};
} // namespace

Exchange::Exchange(const Action& action)
    : action(action), endsNs(clockMonotonicNs() + action.seconds * nsPerSecond *
                                                      static_cast<std::uint64_t>(platformOptions.acsTimeoutFactor))
{
    static constexpr std::size_t most = 199;
    static AcsSequence last GUARDED_BY(mutex) = 0;
    const Locked lock(mutex);
    // The sequence stays 0 here, and acsAsk then reports acsNoProcess without calling the module.
    if (all.size() >= most) return;
    // The 16-bit counter wraps, so 65535 is followed by 1, and 64999 by 65001. Numbers in use are
    // skipped too; as fewer than 199 are taken, the loop finds a free one.
    do last++;
    while (!last || last == ofCancels || all.contains(last));
    sequence = last;
    // Entered before the request is sent, so that even an immediate answer finds its owner.
    all.emplace(sequence, Pending{&action});
}

Exchange::~Exchange()
{
    const Locked lock(mutex);
    // For a refused Exchange this erases key 0, which is never in the table. Answers that come
    // later are dropped by keep.
    all.erase(sequence);
}

static void keep(AcsSequence sequence, Answer answer, AcsSequence taker)
{
    const Locked lock(mutex);
    const auto owner = all.find(sequence);
    // Normal for a request that was given up or has ended, and for the answers to cancel requests.
    if (owner == all.end()) {
        TRACE(MMSACSLS, "Unable to match response SEQ %d reqId = %d, respType = %d.", sequence, answer.request,
              static_cast<int>(answer.part));
        return;
    }
    if (sequence != taker) owner->second.byOthers++;
    owner->second.answers.push_back(std::move(answer));
    // All waiting threads share one condition, so each is woken and looks into its own queue.
    arrived.broadcast();
}

// Receives the next answer to any request, and hands it to that request. apiMutex keeps the answers in their order.
// False: no answer has arrived.
static bool poll(AcsSequence taker, int& error)
{
    // The module gets the full answer size to write into, although only the AcsAnswer at its
    // start, 3704 of 4096 bytes, is copied.
    alignas(AcsAnswer) std::array<std::byte, acsAnswerSize> buffer{};
    AcsSequence sequence = 0;
    Answer answer;
    const Locked lock(apiMutex);
    if (!api) return false;
    // Waits 0 seconds, because apiMutex is held and other threads could not send meanwhile. The
    // pause between two looks is made in await, without this lock.
    answer.status = api->response(0, &sequence, &answer.request, &answer.part, buffer.data());
    // Pending is no failure; left as it is, take would turn the part into acsBroken.
    if (answer.status == acsPending) answer.status = acsSuccess;
    if (answer.status) TRACE(MMSACSLS, "Response completed with unexpected error = %d.", answer.status);
    error = answer.status;
    // Sequence 0 means that no answer came. The error has been passed on already, so await can
    // still report a failed network.
    if (!sequence) return false;
    std::memcpy(&answer.data, buffer.data(), sizeof answer.data);
    // Keeps the copy in acsAsk within the array: a count of 50 becomes 42.
    answer.data.count = std::min<std::uint32_t>(answer.data.count, acsMostItems);
    keep(sequence, std::move(answer), taker);
    return true;
}

// Takes the next part of the answer to this request. False: no part has arrived, or only the acknowledgement.
bool Exchange::take(Answer& answer, int& status)
{
    const Locked lock(mutex);
    Pending& mine = all.at(sequence);
    if (mine.answers.empty()) return false;
    answer = std::move(mine.answers.front());
    mine.answers.pop_front();
    TRACE(MMSACSLS, "Response for seq %d, resp_type=%d, req_id=%d , ACS return code = %d.", sequence,
          static_cast<int>(answer.part), answer.request, answer.status);
    // The first acknowledgement is accepted once, an intermediate part only after it, and the end
    // at any time. Anything else, such as a second acknowledgement, gives acsBroken.
    const bool isFirst = answer.part == AcsPart::acknowledgement && !mine.isAcknowledged;
    const bool isInOrder =
        isFirst || answer.part == AcsPart::end || (answer.part == AcsPart::intermediate && mine.isAcknowledged);
    status = answer.status || !isInOrder ? acsBroken : acsSuccess;
    // The acknowledgement carries no items, so it is used up here and await goes on waiting. Its
    // request id is kept for cancel.
    if (status || !isFirst) return true;
    mine.isAcknowledged = true;
    mine.request = answer.request;
    return false;
}

void Exchange::cancel() const
{
    static constexpr std::uint64_t minute = 60, hour = 3600;
    std::uint16_t request = 0;
    std::uint64_t seconds = 0;
    {
        // The values are copied and the lock released, because apiMutex is taken next and must not
        // be taken while mutex is held.
        const Locked lock(mutex);
        request = all.at(sequence).request;
        seconds = (clockMonotonicNs() - all.at(sequence).beganNs) / nsPerSecond;
    }
    // Before the acknowledgement the id is 0, and there is nothing by which the module could
    // cancel. The message below is written in any case.
    if (request && action.canBeCancelled) {
        const Locked lock(apiMutex);
        if (api) (void)api->cancel(ofCancels, request);
    }
    // The elapsed time is split up: 3725 seconds are shown as 1 hour, 2 minutes and 5 seconds.
    outMsgf(ACS_REQUEST_EXPIRED, int{sequence}, int{request}, static_cast<int>(seconds / hour),
            static_cast<int>(seconds / minute % minute), static_cast<int>(seconds % minute));
}

int Exchange::await(Answer& answer)
{
    bool isTold = false;
    for (int status = acsSuccess, error = acsSuccess;;) {
        // The own queue comes first, since another thread may have received the answer. After a
        // successful poll it is read again, because the new answer can belong to any request.
        if (take(answer, status)) return status;
        if (poll(sequence, error)) continue;
        // A failed network is reported once per call, and the waiting goes on, as the connection
        // may return before the time is over.
        if (error == acsNetworkFailed && !std::exchange(isTold, true))
            outMsgf(ACS_UNEXPECTED_STATUS, "STATUS_NI_FAILURE");
        if (clockMonotonicNs() > endsNs) {
            cancel();
            return acsBroken;
        }
        const Locked lock(mutex);
        // Looks again under the lock: an answer queued since take has already sent its broadcast,
        // and the thread would sleep the whole pause. The wait is limited because somebody has to
        // poll for new answers.
        if (all.at(sequence).answers.empty()) (void)arrived.waitFor(mutex, action.pauseMs);
    }
}

// ---- Whole requests ------------------------------------------------------------------------------------------------

static int send(AcsSequence sequence, const AcsCall& call)
{
    const Locked lock(apiMutex);
    return api ? call(*api, sequence) : int{acsNoProcess};
}

bool acsAsk(AcsAction what, AcsReply& reply, const AcsCall& call)
{
    const Action& action = actions[static_cast<std::size_t>(what)];
    reply = {};
    Exchange exchange(action);
    // A value other than 0 means that the request was not accepted, so no answer is awaited.
    reply.status = exchange.sequence ? send(exchange.sequence, call) : int{acsNoProcess};
    if (reply.status) {
        outMsgf(ACS_REQUEST_REFUSED, action.name, acsStatusText(reply.status));
        return false;
    }
    Answer answer;
    do {
        reply.status = exchange.await(answer);
        if (reply.status) break;
        // Each part overwrites the status, so the last one decides. The items add up: 100 volumes
        // need at least three parts, for example 42, 42 and 16. After a failure, the items
        // received so far stay in the reply.
        reply.status = answer.data.status;
        reply.items.insert(reply.items.end(), answer.data.items, answer.data.items + answer.data.count);
    } while (answer.part != AcsPart::end);
    if (!reply.status) return true;
    outMsgf(ACS_REQUEST_FAILED, action.name, acsStatusText(reply.status));
    return false;
}

void acsShowRequests(OutStreamDesc* out)
{
    std::map<AcsSequence, Pending> now;
    {
        const Locked lock(mutex);
        // Copied so that the output runs without the mutex and does not hold up the threads that
        // queue answers. The action pointers stay valid, as they lead into a constant table.
        now = all;
    }
    if (!now.empty()) outPrintf(out, "  Pending ACSAPI responses:~");
    for (const auto& [sequence, one] : now) {
        outPrintf(out, "   %s api call is pending. ~", one.action->shown);
        outPrintf(out, "    seqn=%d, api=%d, req_id=%d, elapsed_time=%d seconds~", sequence, one.action->code,
                  one.request, static_cast<int>((clockMonotonicNs() - one.beganNs) / nsPerSecond));
        outPrintf(out, "    seqn=%d,  ack = %d, by peer = %u, queued = %zu.~", sequence, one.isAcknowledged,
                  one.byOthers, one.answers.size());
    }
}
