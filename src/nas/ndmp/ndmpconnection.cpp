// Connections with file servers. A message has a header of six numbers: sequence number, time, request or answer,
// message type, the number of the request that it answers, and an error if the request was not understood.
#include "nas/ndmp/ndmpconnection.h"
#include "db/tmwaits.h"
#include "kernel/options.h"
#include "nas/rpc.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/crypto.h"

// Runs the control connection with a file server: it sends requests as records, pairs answers with
// them, and sorts out the notices that come in between. open() connects, waits for the greeting
// that tells the server's highest version, and negotiates. call() and await() both read through
// receive(), and a message that answers no request goes to takeNotice(). Both wait in slices of
// 250 ms, so that goesOn can end a wait early. If the stream breaks off or makes no sense, lose()
// drops the socket, and calls then return ndmpNotConnected until the next open().
static constexpr std::size_t longestMessage = 16 << 20;
static constexpr std::uint32_t isRequest = 0, isAnswer = 1;
static constexpr std::uint32_t shortWhileMs = 250;
static constexpr std::int64_t windSeconds = 900;

// Several errors share one result. An error without a row becomes ndmpFailed, for example
// illegalState (19).
static NdmpRc rcOf(NdmpError error)
{
    struct Row {
        NdmpError error;
        NdmpRc rc;
    };
    static constexpr Row rows[] = {{NdmpError::none, ndmpOk},
                                   {NdmpError::notSupported, ndmpNotSupported},
                                   {NdmpError::classNotSupported, ndmpNotSupported},
                                   {NdmpError::notAuthorized, ndmpNotAuthorized},
                                   {NdmpError::permission, ndmpNotAuthorized},
                                   {NdmpError::noDevice, ndmpNoDevice},
                                   {NdmpError::noBus, ndmpNoDevice},
                                   {NdmpError::deviceBusy, ndmpDeviceBusy},
                                   {NdmpError::deviceOpened, ndmpDeviceBusy},
                                   {NdmpError::noTapeLoaded, ndmpNoTape},
                                   {NdmpError::writeProtected, ndmpWriteProtected},
                                   {NdmpError::endOfFile, ndmpTapeMark},
                                   {NdmpError::endOfMedium, ndmpEndOfTape},
                                   {NdmpError::inputOutput, ndmpIoError},
                                   {NdmpError::noMemory, ndmpNoMemory}};
    for (const Row& row : rows)
        if (row.error == error) return row.rc;
    return ndmpFailed;
}

// ---- Messages ------------------------------------------------------------------------------------------------------

NdmpRc NdmpConnection::lose(const char* why)
{
    TRACE(SPI, "Connection with file server %s is lost: %s.", name.c_str(), why);
    socket = {};
    return ndmpNotConnected;
}

NdmpRc NdmpConnection::receive(Heard& heard)
{
    NdmpReply& reply = heard.reply;
    if (!rpcReceiveRecord(socket, longestMessage, reply.bytes)) return lose("it does not answer");
    // The reader is made only after the record has filled the bytes that it reads.
    reply.body = XdrReader(reply.bytes);
    (void)reply.body.number64(); // the message's number, and the time
    const std::uint32_t kind = reply.body.number();
    heard.message = static_cast<NdmpMessage>(reply.body.number());
    heard.answers = reply.body.number();
    reply.error = static_cast<NdmpError>(reply.body.number());
    // Fewer than the 24 bytes of a header, or a kind other than 0 and 1, mean that the position in
    // the stream is worthless, so the connection is given up.
    if (!reply.body.isComplete() || kind > isAnswer) return lose("it speaks something else");
    // A request from the file server is a notice. Its number field is cleared whatever it held, or
    // call() could take it for the answer to a request of that number.
    if (kind == isRequest) heard.answers = 0;
    TRACE(SPID, "File server %s says 0x%x, %zu bytes, error %u.", name.c_str(), static_cast<unsigned>(heard.message),
          reply.bytes.size(), static_cast<unsigned>(reply.error));
    return ndmpOk;
}

NdmpRc NdmpConnection::takeNotice(Heard& heard)
{
    // The status of the connection is handled here. Other notices go to the owner, and are dropped
    // if there is none.
    if (heard.message != NdmpMessage::notifyConnectionStatus)
        return hear ? hear(heard.message, heard.reply.body) : ndmpOk;
    greetingReason = heard.reply.body.number();
    greetingVersion = static_cast<int>(heard.reply.body.number());
    return greetingReason == 0 ? ndmpOk : lose("it is going down, or takes no more connections");
}

NdmpRc NdmpConnection::await(std::span<SocketEvent> others)
{
    if (!isOpen()) return ndmpNotConnected;
    // The caller's events are waited for together with the control socket, which comes last. The
    // results are copied back afterwards, as the caller looks at its own array.
    std::vector<SocketEvent> events(others.begin(), others.end());
    events.push_back({&socket});
    socketAwait(events, shortWhileMs);
    std::copy_n(events.begin(), others.size(), others.begin());
    if (events.back().hasCome) {
        Heard heard;
        if (const NdmpRc rc = receive(heard)) return rc;
        // No request is pending here, so an answer can only be a late one, such as that to a
        // cancelled call. It is read and dropped.
        if (const NdmpRc rc = heard.answers ? ndmpOk : takeNotice(heard)) return rc;
    }
    return !goesOn || goesOn() ? ndmpOk : ndmpCancelled;
}

// The time limit for an answer.
static std::uint64_t patienceNs(NdmpMessage message)
{
    static constexpr NdmpMessage ends[] = {NdmpMessage::dataAbort, NdmpMessage::dataStop, NdmpMessage::moverAbort,
                                           NdmpMessage::moverStop};
    // The high byte is the group: dataAbort, 0x403, is in group 4, which is not a quick one, and
    // so needs its place in the list.
    const auto group = static_cast<std::uint32_t>(message) >> 8;
    const bool isQuick = group == 1 || group == 2 || group == 9 ||
                         std::find(std::begin(ends), std::end(ends), message) != std::end(ends) || tmIsUnwanted();
    // Tested after isQuick, so tapeClose gets the short limit, too, when tmIsUnwanted() holds.
    const bool winds = message == NdmpMessage::tapeOpen || message == NdmpMessage::tapeClose;
    const std::int64_t seconds = isQuick ? options.commTimeoutSeconds.load()
                                 : winds ? windSeconds
                                         : 60 * options.ndmpConnectionTimeoutMinutes;
    // An option of 0 means no limit: UINT64_MAX is never exceeded by the time that has passed.
    return seconds ? static_cast<std::uint64_t>(seconds) * 1'000'000'000 : UINT64_MAX;
}

bool NdmpConnection::send(NdmpMessage message, std::span<const std::byte> arguments)
{
    static constexpr std::size_t headerSize = 24;
    XdrWriter request;
    // The whole size is reserved at once. If the buffer grew, the old one would stay behind in
    // memory with the sign-on data, out of reach of the wipe below.
    request.bytes.reserve(headerSize + arguments.size());
    // The number grows before it is used, so the first request has number 1, and 0 is left to mark
    // notices.
    request.number(++sequence).number(static_cast<std::uint32_t>(clockSeconds())).number(isRequest);
    request.number(static_cast<std::uint32_t>(message)).number(0).number(0);
    request.bytes.insert(request.bytes.end(), arguments.begin(), arguments.end());
    const bool isSent = rpcSendRecord(socket, request.bytes);
    if (message == NdmpMessage::connectClientAuth) wipeMemory(request.bytes);
    return isSent;
}

NdmpRc NdmpConnection::call(NdmpMessage message, const XdrWriter& arguments, NdmpReply& reply, std::uint32_t seconds)
{
    if (!isOpen()) return ndmpNotConnected;
    if (!send(message, arguments.bytes)) return lose("it has closed it");
    const std::uint64_t begin = clockMonotonicNs();
    for (;;) {
        // The limit and goesOn are looked at only when a slice passes without a message. Notices
        // do not restart the limit, as begin stays the same.
        SocketEvent event{&socket};
        socketAwait({&event, 1}, shortWhileMs);
        if (!event.hasCome) {
            if (clockMonotonicNs() - begin > (seconds ? seconds * std::uint64_t{1'000'000'000} : patienceNs(message)))
                return lose("it does not answer in time");
            // The connection stays open after a cancelled call. If request 7 was cancelled, its
            // answer may come while request 8 waits, and is skipped there because the numbers
            // differ.
            if (goesOn && !goesOn()) return ndmpCancelled;
            continue;
        }
        Heard heard;
        if (const NdmpRc rc = receive(heard)) return rc;
        if (!heard.answers)
            if (const NdmpRc rc = takeNotice(heard)) return rc;
        if (heard.answers != sequence || heard.message != message) continue; // a notice, or a late answer
        // Moving the vector hands over its buffer, so a reader that points into it stays valid.
        reply = std::move(heard.reply);
        // An error in the header means that the request was not understood. Otherwise the answer
        // begins with its own error, and the caller's reading starts behind it.
        if (reply.error == NdmpError::none) reply.error = static_cast<NdmpError>(reply.body.number());
        if (!reply.body.isComplete()) return lose("it speaks something else");
        const NdmpRc rc = rcOf(reply.error);
        TRACE(SPI, "File server %s answers 0x%x: error %u, rc=%d.", name.c_str(), static_cast<unsigned>(message),
              static_cast<unsigned>(reply.error), rc);
        return rc;
    }
}

NdmpRc NdmpConnection::call(NdmpMessage message, const XdrWriter& arguments)
{
    // For requests of which only the result matters; the rest of the answer is dropped.
    NdmpReply reply;
    return call(message, arguments, reply);
}

// ---- The begin and the end -----------------------------------------------------------------------------------------

NdmpRc NdmpConnection::negotiate()
{
    static constexpr int lowest = 3, highest = 4;
    if (greetingVersion < lowest) return ndmpBadLevel;
    // Begins with the highest version that both sides know: a greeting of 6 leads to tries with 4,
    // then 3. A refusal leads to the next lower version, but a lost connection ends the loop.
    for (int wanted = options.ndmpForceVersion3 ? lowest : std::min(greetingVersion, highest); wanted >= lowest;
         wanted--) {
        const NdmpRc rc = call(NdmpMessage::connectOpen, XdrWriter().number(static_cast<std::uint32_t>(wanted)));
        if (!isOpen()) return rc;
        itsVersion = wanted;
        if (!rc) return ndmpOk;
    }
    return ndmpBadLevel;
}

NdmpRc NdmpConnection::open(const std::string& address, std::uint32_t port)
{
    // At most an hour, so that the milliseconds fit in 32 bits: 3600 s are 3,600,000 ms.
    const auto seconds = static_cast<std::uint32_t>(std::min<std::int64_t>(options.commTimeoutSeconds, 3600));
    name = address;
    // The loop below waits for this to change, so the version of an earlier connection must not
    // remain.
    greetingVersion = 0;
    if (const int error = socketConnect(address, std::to_string(port), seconds * 1000, socket)) {
        TRACE(SPI, "File server %s cannot be reached at port %u: error %d.", address.c_str(), port, error);
        return ndmpNotConnected;
    }
    (void)socket.setNoDelay();
    (void)socket.setKeepAlive(60);
    (void)socket.setReceiveTimeout(seconds * 1000);
    const std::uint64_t end = clockMonotonicNs() + std::uint64_t{seconds} * 1'000'000'000;
    while (!greetingVersion) { // the file server sends the first message
        // The greeting is a notice of the connection's status; takeNotice() stores the version
        // from it while await() runs.
        if (const NdmpRc rc = await()) return rc;
        if (clockMonotonicNs() > end) return lose("it does not say its version");
    }
    return negotiate();
}

void NdmpConnection::close()
{
    // Can be called again, or after a loss: without a socket nothing is sent.
    if (isOpen()) (void)send(NdmpMessage::connectClose, {}); // this message has no answer
    socket = {};
}
