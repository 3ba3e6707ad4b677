// The connection to the subagent. One thread registers this server, and asks from time to time whether the subagent
// still answers.
#include "peers/snmp.h"

#include <atomic>

#include "accounts/admin.h"
#include "accounts/settings.h"
#include "command/command.h"
#include "kernel/bytes.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/pkthread.h"
#include "messages/server.h"
#include "output/outmsg.h"
#include "output/receivers/receiver.h"
#include "output/receivers/record.h"
#include "output/stream.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/mutex.h"
#include "platform/point.h"
#include "platform/socket.h"
#include "session/methods/socketconnection.h"
#include "session/signon/smsignon.h"

// ---- Messages ------------------------------------------------------------------------------------------------------

namespace
{
// The number stands in bytes 8 to 11 of a message. messageOf() writes it there, and receive()
// compares the same bytes of an answer with the type it expects.
enum class SnmpType : std::uint32_t { // fixed: sent
    registration = 1,
    trapHeader = 2,
    trapEvent = 3,
    heartbeat = 4,
    deregistration = 5,
    registrationConfirm = 6,
    heartbeatConfirm = 7,
    portHeader = 8,
    portData = 9,
    portConfirm = 10,
};

using SnmpMessage = std::vector<std::byte>;

// What the header of a message type holds. messageOf() writes marker, purpose, type, size and
// index as five numbers of 4 bytes, and the tag from byte 20 on.
struct SnmpForm {
    SnmpType type;
    std::uint32_t marker, purpose;
    std::size_t size;
    std::string_view tag;
};
} // namespace

// A header is five numbers of 4 bytes and 8 bytes for the tag, 28 in all. 1180 is where the last
// text of a registration ends: 160 + 4 + 1016.
static constexpr std::size_t headerSize = 28, usualSize = 1180;
// The confirmations have no row, because this server receives them but does not make them.
static constexpr SnmpForm forms[] = {
    {SnmpType::registration, 1, 192, usualSize, "SNMP1"},
    {SnmpType::trapHeader, 1, 0, usualSize, "SNMP2"},
    {SnmpType::trapEvent, 1, 0, headerSize + sizeof(EventRecord), "SNMP7"},
    {SnmpType::heartbeat, 0, 0, usualSize, "SNMP3"},
    {SnmpType::deregistration, 1, 192, usualSize, "SNMP1"},
    {SnmpType::portHeader, 1, 0, usualSize, "SNMP8"},
    {SnmpType::portData, 1, 0, headerSize + 4, "SNMP9"},
};

// `index`: the number that the subagent has given to this server, or 0.
static SnmpMessage messageOf(SnmpType type, std::uint32_t index = 0)
{
    // The result of the search is used without a check, so a type that is passed to messageOf()
    // must have a row in forms.
    const SnmpForm& form =
        *std::find_if(std::begin(forms), std::end(forms), [type](const SnmpForm& row) { return row.type == type; });
    // The vector starts as zeros. The unused bytes after the tag and the zero bytes that end the
    // texts rely on this.
    SnmpMessage message(form.size);
    const std::uint32_t numbers[] = {form.marker, form.purpose, static_cast<std::uint32_t>(type),
                                     static_cast<std::uint32_t>(form.size), index};
    for (std::size_t i = 0; i < std::size(numbers); i++) putBe32(&message[4 * i], numbers[i]);
    std::memcpy(&message[20], form.tag.data(), form.tag.size());
    return message;
}

// Writes a text after its length, which counts the zero byte at the end.
static void putText(SnmpMessage& message, std::size_t offset, std::size_t room, std::string_view text)
{
    // One byte of the room stays free for the zero at the end, so a longer text is cut. With a
    // room of 64, a name of 70 characters becomes 63, and the length that is written is 64.
    text = text.substr(0, room - 1);
    putBe32(&message[offset], static_cast<std::uint32_t>(text.size() + 1));
    std::memcpy(&message[offset + 4], text.data(), text.size());
}

// The texts lie without gaps, each after a length of 4 bytes: 28 + 4 + 64 = 96, 96 + 4 + 60 = 160.
// Whoever changes a room must move the offsets behind it.
static SnmpMessage registrationOf()
{
    constexpr ClientLevel own = protocolGeneration;
    const std::string version = std::to_string(own.version) + '.' + std::to_string(own.release) + ' ' +
                                std::to_string(own.level) + '.' + std::to_string(own.sublevel);
    SnmpMessage message = messageOf(SnmpType::registration);
    putText(message, 28, 64, admGetServerName());
    putText(message, 96, 60, version);
    putText(message, 160, 1016, psGetInstancePath());
    return message;
}

// ---- The connection ------------------------------------------------------------------------------------------------

namespace
{
// The thread of run() signs on, sends heartbeats and is the one that receives, so answers have a
// single reader. Other threads send traps through the same socket. They work on a shared pointer
// from connection(), so a socket stays alive while it is in use, even if it is replaced meanwhile.
class SnmpInfo
{
public:
    void run();  // on a thread of its own
    void halt(); // ends the thread of run()
    bool trap(const EventRecord& record);
    void sendEvent(const Event& event); // on the receiver's thread

private:
    std::shared_ptr<Socket> connection();
    void exchangeConnection(const std::shared_ptr<Socket>& old, std::shared_ptr<Socket> other);
    bool send(std::initializer_list<SnmpMessage> pieces);
    bool receive(SnmpMessage& answer, SnmpType expected, Message<> otherwise);
    bool signOn();
    void signOff();
    bool beat();
    bool tellPort();
    bool retrySubAgent();
    void keepAlive();
    bool rest(std::uint64_t nanoseconds); // false: the server halts

    // Separate from the other mutex, so that a slow send does not block those who just want the
    // pointer or wait in rest().
    PkMutex sendMutex{"&infoP->snmpmutex"}; // held while messages that belong together are sent
    PkMutex mutex{"SNMP connection"};
    PkCondition changed;
    bool isHalting GUARDED_BY(mutex) = false, hasEnded GUARDED_BY(mutex) = false;
    std::shared_ptr<Socket> socket GUARDED_BY(mutex);
    // The number from the registration's confirmation; it goes into the headers of heartbeats,
    // traps and port messages.
    std::atomic<std::uint32_t> index{0};
    std::atomic<bool> isRegistered{false};
    // Counts failures since the last sign-on. A trap that succeeds in between does not reset it.
    std::atomic<unsigned> failedTraps{0};
};
} // namespace

std::shared_ptr<Socket> SnmpInfo::connection()
{
    const Locked lock(mutex);
    return socket;
}

// Replaces the connection only if it is still the one that the caller saw. A sender that failed on
// an old socket thus cannot drop a newer one. The old pointer leaves in the parameter, which is
// released after the lock.
void SnmpInfo::exchangeConnection(const std::shared_ptr<Socket>& old, std::shared_ptr<Socket> other)
{
    const Locked lock(mutex);
    if (socket == old) socket.swap(other);
}

static bool sendAll(Socket& to, std::initializer_list<SnmpMessage> pieces)
{
    // Stops at the first piece that fails, so the rest of a group is not sent after a gap.
    return std::all_of(pieces.begin(), pieces.end(), [&to](const SnmpMessage& one) { return to.send(one) == 0; });
}

// Sends messages that belong together. After a failure the connection is given up.
bool SnmpInfo::send(std::initializer_list<SnmpMessage> pieces)
{
    const std::shared_ptr<Socket> to = connection();
    if (to) {
        // The lock covers the whole group, so a heartbeat cannot come between the header of a trap
        // and its event. It ends before the failure is reported.
        const Locked lock(sendMutex);
        if (sendAll(*to, pieces)) return true;
    }
    exchangeConnection(to, nullptr);
    outMsgf(SNMP_SEND_FAILURE);
    return false;
}

// Reads an answer of exactly 1180 bytes, which can come in parts: after 1000 bytes, the next call
// asks for the other 180. A failure leaves the connection in place, unlike in send(); the next
// signOn() replaces it.
bool SnmpInfo::receive(SnmpMessage& answer, SnmpType expected, Message<> otherwise)
{
    const std::shared_ptr<Socket> from = connection();
    answer.assign(usualSize, std::byte{});
    // A call that yields no bytes counts as a failure; otherwise this loop would not end.
    for (std::size_t done = 0, got = 0; done < usualSize; done += got)
        if (!from || from->receive(std::span(answer).subspan(done), {}, got) != 0 || got == 0) {
            outMsgf(SNMP_RECV_FAILURE);
            return false;
        }
    if (be32(&answer[8]) == static_cast<std::uint32_t>(expected)) return true;
    outMsgf(otherwise);
    return false;
}

static std::shared_ptr<Socket> openSubAgentSession()
{
    const std::string host = platformOptions.snmpSubagentHost.get();
    const std::string port = std::to_string(platformOptions.snmpSubagentPort);
    const auto opened = std::make_shared<Socket>();
    // The steps run until the first error. The two timeouts keep the thread from waiting without
    // limit for a subagent that is silent.
    int error = socketConnect(host, port, commTimeoutMilliseconds(), *opened);
    if (!error) error = opened->setReceiveTimeout(commTimeoutMilliseconds());
    if (!error) error = opened->setSendTimeout(commTimeoutMilliseconds());
    if (error) {
        TRACE(SESSION, "Connect to SNMP subagent at %s lladdr %s failed, rc=%d", host.c_str(), port.c_str(), error);
        outMsgf(SNMP_SESSION_OPEN_FAILURE);
        return nullptr;
    }
    outMsgf(SNMP_CONNECTED_TO_SUBAGENT, host, port);
    return opened;
}

bool SnmpInfo::signOn()
{
    const std::shared_ptr<Socket> opened = openSubAgentSession();
    if (!opened) return false;
    // The socket must be in place before the registration, since send() and receive() take it from
    // connection().
    exchangeConnection(connection(), opened);
    SnmpMessage answer;
    if (!send({registrationOf()}) || !receive(answer, SnmpType::registrationConfirm, SNMP_REGISTER_CONFIRM_BAD))
        return false;
    // The index and the count are set before isRegistered, because sendEvent() begins to send
    // traps as soon as that is true.
    index = be32(&answer[16]);
    failedTraps = 0;
    isRegistered = true;
    TRACE(SESSION, "Succesful registation index is %u", index.load());
    (void)tellPort();
    // The registration counts even if the subagent did not confirm the port.
    return true;
}

void SnmpInfo::signOff()
{
    // The exchange makes sure that a registration is ended at most once, though both
    // retrySubAgent() and run() call this. From here on sendEvent() drops its events.
    if (isRegistered.exchange(false)) (void)send({messageOf(SnmpType::deregistration)});
}

// Tells the subagent the port at which it can sign on to run scripts.
bool SnmpInfo::tellPort()
{
    SnmpMessage port = messageOf(SnmpType::portData, index), answer;
    // The port for administrators goes first; if it is 0, the general TCP port is sent. The number
    // fills the 4 bytes after the header.
    putBe32(&port[headerSize], static_cast<std::uint32_t>(platformOptions.tcpAdminPort ? platformOptions.tcpAdminPort
                                                                                       : platformOptions.tcpPort));
    return send({messageOf(SnmpType::portHeader, index), port}) &&
           receive(answer, SnmpType::portConfirm, SNMP_PORTDATA_CONFIRM_BAD);
}

// Sends a heartbeat and waits for its confirmation. False means that either step failed, and
// keepAlive() then begins to sign on again.
bool SnmpInfo::beat()
{
    SnmpMessage answer;
    return send({messageOf(SnmpType::heartbeat, index)}) &&
           receive(answer, SnmpType::heartbeatConfirm, SNMP_HEARTBEAT_CONFIRM_BAD);
}

bool SnmpInfo::rest(std::uint64_t nanoseconds)
{
    // The end is fixed before the loop, so a wake-up that has nothing to do with a halt does not
    // lengthen the rest.
    const std::uint64_t until = clockMonotonicNs() + nanoseconds;
    const Locked lock(mutex);
    while (!isHalting && changed.waitUntil(mutex, until)) {
    }
    return !isHalting;
}

static std::uint64_t heartbeatNs()
{
    constexpr std::uint64_t briefly = 10'000'000;
    // Retries use this time too, even when heartbeats are turned off. The minimum of 1 keeps them
    // a minute apart when the option is 0.
    const std::int64_t minutes = std::max<std::int64_t>(platformOptions.snmpHeartbeatMinutes, 1);
    return POINT("snmp.rest") ? briefly : static_cast<std::uint64_t>(minutes) * nsPerMinute;
}

// Tries up to ten times to sign on, with a rest before each try. signOff() comes first, since
// after a failed heartbeat this server still counts as registered.
bool SnmpInfo::retrySubAgent()
{
    constexpr int rounds = 10;
    for (int i = 0; i < rounds && rest(heartbeatNs()); i++) {
        signOff();
        if (signOn()) return true;
        outMsgf(SNMP_REGISTRATION_FAIL_RETRY);
    }
    // A rest of 0 just asks whether the server halts. The message is for the case that all rounds
    // failed, not for a halt.
    if (rest(0)) outMsgf(SNMP_HEARTBEAT_GONE);
    return false;
}

void SnmpInfo::keepAlive()
{
    // Without heartbeats the thread still stays, and rests 365 days at a time, so that halt() can
    // wake it and run() can sign off.
    constexpr std::uint64_t yearNs = 31'536'000'000'000'000;
    const bool beats = platformOptions.snmpHeartbeatMinutes > 0;
    while (rest(beats ? heartbeatNs() : yearNs)) {
        if (!beats || beat()) continue;
        outMsgf(SNMP_HEARTBEAT_FAILURE);
        if (!retrySubAgent()) return;
        outMsgf(SNMP_HEARTBEAT_RESTARTED);
    }
}

// Signs on, keeps the connection until the server halts or the retries are used up, and signs off.
// hasEnded is set last, because halt() waits for it and then shuts the socket down.
void SnmpInfo::run()
{
    bool isKnown = signOn();
    if (!isKnown) {
        outMsgf(SNMP_REGISTRATION_FAIL);
        isKnown = retrySubAgent();
    }
    if (isKnown) keepAlive();
    signOff();
    const Locked lock(mutex);
    hasEnded = true;
    changed.broadcast();
}

// Lets the thread sign off from the subagent, but waits only two seconds for that.
void SnmpInfo::halt()
{
    constexpr std::uint64_t patienceNs = 2'000'000'000;
    const std::uint64_t until = clockMonotonicNs() + patienceNs;
    const Locked lock(mutex);
    isHalting = true;
    changed.broadcast();
    while (!hasEnded && changed.waitUntil(mutex, until)) {
    }
    // A thread that is still busy with the socket after the two seconds is cut off here. The wait
    // above releases the mutex, which rest() and run() need to see the halt and to report the end.
    if (socket) socket->shutdown();
}

// ---- Traps ---------------------------------------------------------------------------------------------------------

bool SnmpInfo::trap(const EventRecord& record)
{
    SnmpMessage event = messageOf(SnmpType::trapEvent, index);
    // The record follows the header as it is. Then two of its numbers, at 4 and 12, are written
    // again with the high byte first, at bytes 32 and 40 of the message.
    std::memcpy(&event[headerSize], record.data(), record.size());
    putBe16(&event[headerSize + 4], bytes::load<std::uint16_t>(&record[4])); // the severity
    putBe32(&event[headerSize + 12], bytes::load<std::uint32_t>(&record[12]));
    return send({messageOf(SnmpType::trapHeader, index), event});
}

// The failure of a trap is reported as an event, so after some failures no more traps are sent.
void SnmpInfo::sendEvent(const Event& event)
{
    constexpr unsigned mostFailures = 10;
    if (!isRegistered || failedTraps >= mostFailures) return;
    // The event is copied because its text is replaced by the result of eventText() before the
    // record is made from it.
    Event told = event;
    told.text = eventText(event);
    // The comparison with == reports the end of the traps once, at the tenth failure. They resume
    // when signOn() sets the count back to 0.
    if (!trap(eventRecord(told)) && ++failedTraps == mostFailures) outMsgf(SNMP_TRAPS_DISABLED);
}

// ---- Start and halt ------------------------------------------------------------------------------------------------

static PkMutex mutex{"SNMP subagent"};
// Empty unless a subagent thread was started and not yet halted. Users take a copy through
// current(), which keeps the object alive after exchange() has removed it.
static std::shared_ptr<SnmpInfo> subagent GUARDED_BY(mutex);

static std::shared_ptr<SnmpInfo> current()
{
    const Locked lock(mutex);
    return subagent;
}

static void exchange(std::shared_ptr<SnmpInfo> other)
{
    const Locked lock(mutex);
    subagent.swap(other);
}

int peerSnmpStart()
{
    const std::vector<std::string> methods = platformOptions.commMethods.get();
    if (std::find(methods.begin(), methods.end(), "SNMP") == methods.end()) return 0;
    const auto info = std::make_shared<SnmpInfo>();
    // The thread holds a share of the object, so it can finish even when halt() has stopped
    // waiting and the other shares are gone.
    const auto work = [info] {
        info->run();
        return 0;
    };
    if (pkCreateThread("CommunicatorThread", work) != 0) {
        outMsgf(SNMP_INITTHREAD_CREATION);
        return 0; // the server works without a subagent
    }
    // Must come before the receiver begins, since the function given to serveReceiver() yields no
    // writer while current() is empty.
    exchange(info);
    outElBeginAtStart(receiverSnmp);
    return 0;
}

void peerSnmpHalt()
{
    // The receiver is halted first, while the subagent is still there. The pointer is then taken
    // out, and halt() waits without holding the mutex that current() needs.
    outElHalt(1u << receiverSnmp);
    const std::shared_ptr<SnmpInfo> info = current();
    exchange(nullptr);
    if (info) info->halt();
}

namespace
{
// Asks for the subagent at each event instead of keeping a pointer, so events that come after the
// halt are dropped.
class SnmpReceiver : public EventWriter
{
    std::string write(const Event& event) override
    {
        if (const std::shared_ptr<SnmpInfo> info = current()) info->sendEvent(event);
        return {};
    }
};
} // namespace

// Runs when the program's static objects are set up. The function itself is called later, and
// gives no writer if there is no subagent.
static const bool isServed = serveReceiver(receiverSnmp, [](const std::string&, std::string&) {
    return current() ? std::unique_ptr<EventWriter>(std::make_unique<SnmpReceiver>()) : nullptr;
});

// ---- SHOW SNMPTRAP -------------------------------------------------------------------------------------------------

static AdmRc sendTestTrap(AdmCmdDesc& cmd)
{
    if (const AdmRc rc = admDemand(cmd, admAuthSystem)) return rc;
    Event event;
    event.severity = 4;
    event.text = "KVQ9999E Test SNMP trap. This trap was designed to be longer that 64 characters.  "
                 "As it turns out, it is 120 bytes long.";
    // Calls trap() directly, not sendEvent(), so a test is tried even after ten failures have
    // ended the normal traps.
    const std::shared_ptr<SnmpInfo> info = current();
    const bool isSent = info && info->trap(eventRecord(event));
    outPrintf(cmd.out, isSent ? "Test SNMP trap issued.~" : "Call to  snmpTrap failed.~");
    return isSent ? RC_OK : RC_ERROR;
}

static const AdmCommands commands{{"SHOW SNMPTRAP", sendTestTrap}};
