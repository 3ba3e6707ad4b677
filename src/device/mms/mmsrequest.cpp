// Requests to the operator. The waiting thread itself sends the reminders and keeps the time limit.
#include "device/mms/mmsrequest.h"
#include "db/tmwaits.h"

#include <list>

#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"
#include "output/stream.h"
#include "platform/clock.h"
#include "platform/mutex.h"

// Keeps the open requests to operators in one list, where the waiting threads and the operators'
// commands meet. A request enters the list when it is constructed and leaves it when destroyed; in
// between its owner calls await() repeatedly and checks after each return whether the request is
// met. Commands never touch the waiting thread: they store a reply or an end code in the request
// under the mutex and broadcast, and await() picks it up. Reminders and the time limit are handled
// by the waiting thread in lookAfter().
static PkMutex mutex("requests to operators");
static PkCondition answered;
// Holds plain pointers, which are valid only under the mutex, since a destructor must take it to
// remove its request.
static std::list<OpRequest*> requests GUARDED_BY(mutex);

// ---- Texts of requests ---------------------------------------------------------------------------------------------

template <typename... I>
static void say(OutStreamDesc* out, Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    // Commands pass the stream of the operator who asked; reminders pass null and go out as mount
    // messages.
    if (out)
        outTextf(out, message, inserts...);
    else
        outMountMsgf(message, inserts...);
}

static void ask(OutStreamDesc* out, int number, const OpQuestion& of, int minutes)
{
    const char* const mode = of.writes ? "R/W" : "R/O";
    const int slot = static_cast<int>(of.slot);
    switch (of.what) {
    case OpAsk::mount:
        return say(out, OPER_MOUNT_VOLUME, number, of.deviceType, of.volume, mode, of.drive, of.library, minutes);
    case OpAsk::mountSide:
        return say(out, OPER_MOUNT_VOLUME_SIDE, number, of.isSideB ? "B" : "A", of.deviceType, of.volume, mode,
                   of.drive, of.library, minutes);
    case OpAsk::insertIntoSlot:
        return say(out, OPER_INSERT_VOLUME_INTO_SLOT, number, of.deviceType, of.volume, mode, slot, of.library,
                   minutes);
    case OpAsk::removeFromSlot:
        return say(out, OPER_REMOVE_VOLUME_FROM_SLOT, number, of.deviceType, of.volume, slot, of.library);
    case OpAsk::insertIntoPort:
        return say(out, OPER_INSERT_VOLUME_INTO_PORT, number, of.deviceType, of.volume, mode, of.library, minutes);
    case OpAsk::removeFromPort:
        return say(out, OPER_REMOVE_VOLUME_FROM_PORT, number, of.deviceType, of.volume, of.library);
    case OpAsk::insertIntoLibrary:
        return say(out, OPER_INSERT_VOLUME_INTO_LIB, number, of.deviceType, of.volume, mode, of.library, minutes);
    case OpAsk::fetch:
        // Without a known location the message that names none is used.
        if (of.location.empty())
            return say(out, OPER_FETCH_LIBVOLUME, number, of.deviceType, of.volume, of.library, minutes);
        return say(out, OPER_FETCH_LIBVOLUME_LOC, number, of.deviceType, of.volume, of.location, of.library, minutes);
    case OpAsk::exchangeInPort:
        return say(out, OPER_REMOVE_AND_INSERT_PORT, number, of.deviceType, of.volume, mode, of.library, minutes);
    case OpAsk::nameVolume:
        // Without a drive the cartridge is identified by its slot.
        if (of.drive.empty()) return say(out, OPER_PROMPT_LABEL, number, slot, of.library, minutes);
        return say(out, OPER_PROMPT_LABEL2, number, of.drive, of.library, minutes);
    case OpAsk::fillPorts:
        return say(out, OPER_INSERT_VOLS_INTO_BULK, number, of.library, of.deviceType, minutes);
    case OpAsk::emptyPorts:
        return say(out, OPER_EE_PORT_FULL, number, of.library);
    }
}

// ---- Waiting -------------------------------------------------------------------------------------------------------

static int nextNumber()
{
    static constexpr int most = 999;
    static int last GUARDED_BY(mutex) = 0;
    const Locked lock(mutex);
    // Runs from 1 to 999 and begins again: 999 % 999 + 1 is 1. It never gives 0, which stands for
    // all requests in commands.
    last = last % most + 1;
    return last;
}

OpRequest::OpRequest(OpQuestion question)
    : question(std::move(question)), number(nextNumber()), beganNs(clockMonotonicNs())
{
    const Locked lock(mutex);
    requests.push_back(this);
}

OpRequest::~OpRequest()
{
    const Locked lock(mutex);
    requests.remove(this);
}

int OpRequest::minutesLeft() const
{
    if (question.minutes == mmsNoTimeLimit) return 0;
    // Only full minutes are taken off: of 60 minutes, 59 are left after 90 seconds.
    return static_cast<int>(question.minutes) - static_cast<int>((clockMonotonicNs() - beganNs) / nsPerMinute);
}

// There is one function for each thread, so two OpNotice objects in the same thread must not
// overlap: the second replaces the first, and the end of either clears it.
static thread_local std::function<void()> notice;
OpNotice::OpNotice(std::function<void()> tell) { notice = std::move(tell); }
OpNotice::~OpNotice() { notice = nullptr; }

// Reminds the operators when that is due. Any result but mmsOk ends the wait.
MmsRc OpRequest::lookAfter()
{
    if (tmIsUnwanted()) return mmsCancelled;
    const std::uint64_t now = clockMonotonicNs();
    // Applies to mmsNoTimeLimit as well: its 10,000 minutes end after 6 days, 22 hours and 40
    // minutes.
    if (now - beganNs >= question.minutes * nsPerMinute) {
        outMountMsgf(OPER_TIMED_OUT, number, question.volume);
        return mmsTold;
    }
    const auto interval = static_cast<std::uint64_t>(platformOptions.messageIntervalMinutes);
    // isReminderDue is true at first, so the first call announces the request. remindedNs outlasts
    // each await(), so reminders keep their interval although the caller returns every few
    // seconds.
    if (!isReminderDue && now - remindedNs < interval * nsPerMinute) return mmsOk;
    isReminderDue = false;
    remindedNs = now;
    ask(nullptr, number, question, minutesLeft());
    if (notice) notice();
    return mmsOk;
}

MmsRc OpRequest::await()
{
    static constexpr std::uint64_t intervalNs = 8'000'000'000;
    static constexpr std::uint32_t lookAfterMs = 500;
    // After 8 seconds the wait ends with mmsOk even if nothing came, so that the caller can look
    // whether the volume has arrived.
    const std::uint64_t untilNs = clockMonotonicNs() + intervalNs;
    {
        const Locked lock(mutex);
        isWaiting = true;
    }
    for (;;) {
        // Called without the mutex, as it writes messages and calls the notice. The half-second
        // waits below bring it round often enough to see a cancellation soon.
        if (const MmsRc rc = lookAfter()) return rc;
        const Locked lock(mutex);
        // Checked before waiting: a reply or cancellation may have come between two calls, and its
        // broadcast is over.
        if (!given && !ended) (void)answered.waitFor(mutex, lookAfterMs);
        if (!given && !ended && clockMonotonicNs() < untilNs) continue;
        isWaiting = false;
        // Moves the reply out, so it is delivered once; without a new one, reply() gives null.
        itsReply = std::exchange(given, std::nullopt);
        // Still mmsOk unless the request was cancelled, and a cancellation wins over a reply that
        // came with it.
        return ended;
    }
}

// ---- Commands of operators -----------------------------------------------------------------------------------------

bool mmsHasOpRequests()
{
    const Locked lock(mutex);
    return !requests.empty();
}

int mmsQueryOpRequests(OutStreamDesc* out, int number)
{
    struct Open {
        int number, minutes;
        OpQuestion question;
    };
    std::vector<Open> all;
    {
        const Locked lock(mutex);
        // Copies what is to be shown, since a request may be destroyed as soon as the mutex is
        // free, and the output then runs without holding up the waiting threads.
        for (const OpRequest* const one : requests)
            if (one->isWaiting && !one->ended && (!number || one->number == number))
                all.push_back({one->number, one->minutesLeft(), one->question});
    }
    if (!all.empty()) outTextf(out, OPER_REQ_HEADING);
    for (const Open& one : all) ask(out, one.number, one.question, one.minutes);
    return static_cast<int>(all.size());
}

int mmsShowOpRequests(OutStreamDesc* out, int number)
{
    std::vector<std::string> all;
    {
        const Locked lock(mutex);
        for (const OpRequest* const one : requests) {
            // Unlike mmsQueryOpRequests(), this also shows requests that are ended or that nobody
            // waits for at the moment.
            if (number && one->number != number) continue;
            const OpQuestion& of = one->question;
            // For example, 3725 seconds are shown as 01:02:05.
            const std::uint64_t seconds = (clockMonotonicNs() - one->beganNs) / nsPerSecond;
            all.push_back(strFormat("OpRequest for %s volume %s:\n  reqNum=%03d, type=%d, mode=%s,\n"
                                    "  complete=%d, replied=%d, rc=%d,\n  mountWait=%u, elapsed time=%02u:%02u:%02u\n",
                                    of.deviceType.c_str(), of.volume.c_str(), one->number, static_cast<int>(of.what),
                                    of.writes ? "R/W" : "R/O", !one->isWaiting, one->given.has_value(), one->ended,
                                    of.minutes, static_cast<unsigned>(seconds / 3600),
                                    static_cast<unsigned>(seconds / 60 % 60), static_cast<unsigned>(seconds % 60)));
        }
    }
    for (const std::string& text : all) outWriteText(out, text);
    return static_cast<int>(all.size());
}

bool mmsReplyOpRequest(int number, const std::string& label)
{
    const Locked lock(mutex);
    for (OpRequest* const one : requests) {
        if (one->number != number) continue;
        // Replaces an earlier reply that await() has not picked up yet. The request need not be
        // waiting; its next await() then returns without delay.
        one->given = label;
        answered.broadcast();
        return true;
    }
    return false;
}

bool OpRequest::canBeCancelled() const
{
    return question.minutes != mmsNoTimeLimit || question.what == OpAsk::emptyPorts;
}

std::vector<OpCancelled> mmsCancelOpRequest(int number, bool isPermanent)
{
    std::vector<OpCancelled> all;
    const Locked lock(mutex);
    for (OpRequest* const one : requests) {
        // A request that is already ended keeps its first result and is not reported again.
        if (one->ended || (number && one->number != number)) continue;
        // Refused requests are listed too, so the command can name them, but they go on unchanged.
        all.push_back({one->number, one->question.volume, !one->canBeCancelled()});
        if (!all.back().isRefused) one->ended = isPermanent ? mmsTold : mmsCancelled;
    }
    answered.broadcast();
    return all;
}
