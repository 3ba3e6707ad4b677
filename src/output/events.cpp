// Which receivers are active, and what each gets. Calls that could issue a message are made without the mutex.
#include "output/events.h"

#include <algorithm>
#include <atomic>

#include "kernel/options.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "output/outmsg.h"
#include "output/repository.h"
#include "platform/mutex.h"

// These receivers are active from construction on, with no call of outElSetActive.
static constexpr ReceiverSet withoutBegin = 1 << receiverConsole | 1 << receiverAdmin | 1 << receiverActlog;

namespace
{
struct EventRules {
    // Usable before the message texts are loaded: with an empty error vector the system log gets
    // nothing until outElInit sets the rules again.
    EventRules() { setDefaults({}); }
    void setDefaults(const EventVector& errors);
    void rebuildUnion() REQUIRES(mutex);

    PkMutex mutex{"&EVENTLOGV->mutex", LockRank::events};
    ReceiverSet active GUARDED_BY(mutex) = withoutBegin | 1 << receiverAny;
    EventVector vectors[receiverCount] GUARDED_BY(mutex);
};
} // namespace

static EventRules& rules = *new EventRules; // never destroyed: threads may issue messages until the process is gone

void EventRules::setDefaults(const EventVector& errors)
{
    const Locked lock(mutex);
    for (EventVector& vector : vectors) vector.reset();
    // receiverAny must hold the union of the other vectors; as some of them have every bit set, so
    // has it.
    for (const int receiver : {receiverConsole, receiverAdmin, receiverActlog, receiverEventServer, receiverAny})
        vectors[receiver].set();
    vectors[receiverSyslog] = errors;
}

void EventRules::rebuildUnion()
{
    // Built anew from all receivers, active or not, because a bit removed from one may still be
    // set in another. A message disabled for the console but enabled for the file stays in the
    // union.
    vectors[receiverAny].reset();
    for (int receiver = 0; receiver < receiverAny; receiver++) vectors[receiverAny] |= vectors[receiver];
}

// The vector is complete before setDefaults takes the mutex, so the severities are looked up
// without it.
void outElInit() { rules.setDefaults(outElSeverityVector("ES")); }

static bool isReceiver(int receiver) { return receiver >= 0 && receiver < receiverCount; }
static bool isMessage(int number) { return number >= 0 && number < static_cast<int>(EventVector().size()); }

static bool isEndOfLogging(int number)
{
    return number == EVENTLOG_ENDED.number || number == EVENTLOG_ENDED_ALL.number;
}

ReceiverSet outGetEventReceivers(int number)
{
    // The end of logging goes to all twelve bits, whatever the rules and the active set say. The
    // callers get 0xFFF.
    if (isEndOfLogging(number)) return (1 << receiverCount) - 1;
    if (!isMessage(number)) return 0;
    const Locked lock(rules.mutex);
    // The activity log counts as active even if it was set inactive, but its own vector can still
    // exclude the message.
    ReceiverSet receivers = rules.active | 1 << receiverActlog;
    // With console, file and any active (0x809) and a message enabled for the console only, the
    // file and activity log bits are cleared. Any stays, as the union has the message: 0x801.
    for (int receiver = 0; receiver < receiverCount; receiver++)
        if (!rules.vectors[receiver][static_cast<std::size_t>(number)]) receivers &= ~(1u << receiver);
    return receivers;
}

ReceiverSet outGetActiveReceivers()
{
    const Locked lock(rules.mutex);
    return rules.active;
}

void outElSetActive(int receiver, bool active)
{
    if (!isReceiver(receiver)) return;
    const Locked lock(rules.mutex);
    const ReceiverSet one = 1u << receiver, any = 1u << receiverAny;
    rules.active = active ? rules.active | one : rules.active & ~one;
    // Keeps the any bit in step with the others. Ending the file as the last active receiver turns
    // 0x808 into 0x800; no other bit is left, so the set becomes 0.
    if (receiver != receiverAny) rules.active = rules.active & ~any ? rules.active | any : 0;
}

int outEndReceiver(int receiver)
{
    const std::string_view name = outElReceiverName(receiver);
    // Issued while the receiver is still active. A number without a name gets no message and
    // returns -1, but is still set inactive if it is in range.
    if (!name.empty()) outMsgf(EVENTLOG_ENDED, name);
    outElSetActive(receiver, false);
    if (name.empty()) return -1;
    outEndEventReceiver(receiver);
    return 0;
}

// ---- The start -----------------------------------------------------------------------------------------------------

void outElBeginAtStart(int receiver)
{
    if (outStartEventReceiver(receiver, true) != 0) return;
    // Active before the message, so that the receiver can get the notice of its own start if its
    // vector includes it.
    outElSetActive(receiver, true);
    outMsgf(EVENTLOG_STARTED, outElReceiverName(receiver));
}

// Sets a receiver up from its option. "file" and "YES file" also start it; "NO file" leaves it to BEGIN EVENTLOGGING.
static void setUp(int receiver, const std::string& option)
{
    std::string_view target = option;
    const std::string word = strUpper(strNextWord(target));
    target = strTrim(target);
    // "YES events.log" sets events.log and starts it, "NO events.log" only sets it. Without a
    // second word the whole option is the target, so a lone "YES" is taken as a name.
    const bool isMarked = !target.empty() && (word == "YES" || word == "NO");
    outSetEventReceiver(receiver, isMarked ? std::string(target) : option);
    if (!isMarked || word == "YES") outElBeginAtStart(receiver);
}

void outElStartReceivers()
{
    // Clears bits 3 to 10 only; console, administrators and activity log keep their state.
    for (int receiver = receiverFile; receiver < receiverAny; receiver++) outElSetActive(receiver, false);
    setUp(receiverFile, platformOptions.fileExit.get());
    setUp(receiverFileText, platformOptions.fileTextExit.get());
    setUp(receiverUserExit, platformOptions.userExit.get());
    if (platformOptions.systemLogEvents) outElBeginAtStart(receiverSyslog);
    // Set active directly, so a start of the event server logs no EVENTLOG_STARTED here.
    if (platformOptions.eventServerAllowed && outStartEventReceiver(receiverEventServer, true) == 0)
        outElSetActive(receiverEventServer, true);
}

EventVector outElSeverityVector(std::string_view letters)
{
    EventVector events;
    // Tests all 10000 numbers, so the result is a snapshot of the severities at the time of the
    // call.
    for (std::size_t number = 0; number < events.size(); number++)
        events[number] = letters.find(outMsgSeverity(static_cast<std::uint16_t>(number))) != std::string_view::npos;
    return events;
}

void outElEnableVector(int receiver, const EventVector& events)
{
    if (!isReceiver(receiver)) return;
    const Locked lock(rules.mutex);
    rules.vectors[receiver] |= events;
    // Under the same lock as the change, so that no reader sees a vector without its union.
    // Changes to receiverAny itself do not last, since its vector is rebuilt here.
    rules.rebuildUnion();
}

void outElDisableVector(int receiver, const EventVector& events)
{
    if (!isReceiver(receiver)) return;
    const Locked lock(rules.mutex);
    rules.vectors[receiver] &= ~events;
    rules.rebuildUnion();
}

std::string outElInOneLine(std::string text)
{
    // The byte is taken as unsigned so that those from 128 up, as in UTF-8, are kept. Each control
    // byte becomes one blank, so the length stays: "a\r\nb" gets two blanks.
    std::replace_if(
        text.begin(), text.end(), [](unsigned char byte) { return byte < ' ' || byte == 127; }, ' ');
    return text;
}

static std::atomic<std::vector<std::byte> (*)(std::string_view)> clientVector;

void outElOnClientVector(std::vector<std::byte> (*routine)(std::string_view node)) { clientVector = routine; }

std::vector<std::byte> outElClientVector(std::string_view node)
{
    // Loaded once, so that the test and the call use the same routine even if another is
    // registered meanwhile. Without a routine the vector is empty.
    const auto routine = clientVector.load();
    return routine ? routine(node) : std::vector<std::byte>();
}
