// Transfers the data of images. The control connection is read meanwhile: unread file history stops the file server.
#include "nas/ndmp/ndmpdata.h"

#include <algorithm>
#include <atomic>
#include <charconv>

#include "kernel/options.h"
#include "messages/nas.h"
#include "output/displayname.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/clock.h"
#include "platform/point.h"

// Moves images between this program and a file server, or has the file server move them to and
// from its own tape. Requests go out through the control connection, and its notices come back to
// hear(), which mostly just records them: halts, pauses, read requests, the time of the last sign
// of life. The waiting methods run the control connection and watch these fields. A data path is
// set up first, by connect() or a tape method; then startBackup() or startRecover() begins the
// work, awaitEnd() or awaitTape() follows it, and stop() ends both services and detaches the
// callbacks.
static constexpr std::uint32_t overTcp = 1, wasSuccessful = 1; // fixed: sent

// Both callbacks hold this object's address, and goesOn refers to the caller's progress function
// without a copy. So neither may move or go away before stop() has cleared them.
NdmpData::NdmpData(NdmpSession& session, const std::string& address, const std::function<bool(std::uint64_t)>& progress)
    : peer(session.connection()), address(address)
{
    static constexpr std::uint64_t tellAfterNs = 200'000'000;
    peer.hear = [this](NdmpMessage message, XdrReader& body) { return hear(message, body); };
    peer.goesOn = [this, &progress] {
        const std::uint64_t now = clockMonotonicNs();
        // The question comes with each wait, which may be very often while data flows. Progress is
        // told at most every 200 ms; in between the answer is to go on.
        if (!progress || now - toldNs < tellAfterNs) return true;
        toldNs = now;
        return progress(moved);
    };
}

// Ends the data and the tape connection.
void NdmpData::stop()
{
    // One limit of 30 s for both services together, so a slow end of the data leaves less time for
    // the tape.
    static constexpr std::uint64_t longestNs = 30'000'000'000;
    const std::uint64_t end = clockMonotonicNs() + longestNs;
    // The flags come by reference: hear() sets hasEnded while await() runs, and a copy would never
    // change. The exchange makes a second stop() do nothing.
    const auto finish = [&](bool& isActive, const bool& hasEnded, NdmpMessage abort, NdmpMessage stop) {
        if (!std::exchange(isActive, false)) return;
        if (!hasEnded && peer.call(abort) != ndmpOk) return;
        // The stop request follows the notice of the halt. That notice is awaited only if a
        // transfer has begun.
        while (hasBegun && !hasEnded && clockMonotonicNs() < end && peer.await() == ndmpOk) {
        }
        (void)peer.call(stop);
    };
    // A progress function that has said no would otherwise cancel the calls that clean up.
    peer.goesOn = nullptr;
    data = {};
    finish(isRunning, hasHalted, NdmpMessage::dataAbort, NdmpMessage::dataStop);
    finish(hasMover, hasMoverHalted, NdmpMessage::moverAbort, NdmpMessage::moverStop);
    // Not earlier, as the waits above need hear() for the halts.
    peer.hear = nullptr;
}

// ---- Notices of the file server ------------------------------------------------------------------------------------

// The most messages of each kind that are passed on for a transfer.
static constexpr std::size_t mostSaid = 100;

void NdmpData::say(std::string_view text)
{
    static constexpr std::size_t longest = 400;
    // Counts empty texts, too. After 100 messages the rest are dropped, so a talkative file server
    // cannot flood the output.
    if (++said > mostSaid) return;
    std::string shown(text.substr(0, longest));
    // The character is taken as unsigned, because bytes from 0x80 on, as in UTF-8, could otherwise
    // be negative and be replaced as control characters.
    std::replace_if(
        shown.begin(), shown.end(), [](unsigned char c) { return c < ' ' || c == 0x7F; }, ' ');
    while (shown.ends_with(' ')) shown.pop_back();
    if (!shown.empty()) outMsgf(SPI_NAS_SAYS, address, shown);
}

// Runs inside peer.call() and peer.await(). It must not make a call itself, as that would read
// messages while the outer call still waits for its answer; read requests are therefore queued for
// later.
NdmpRc NdmpData::hear(NdmpMessage message, XdrReader& body)
{
    enum : std::uint32_t { saysError = 2, saysWarning = 3, tapeFailed = 5 }; // fixed: sent
    static constexpr std::size_t mostWishes = 1000;
    // Each notice counts as a sign of life for the limit on silence in await().
    lastNs = clockMonotonicNs();
    switch (message) {
    case NdmpMessage::historyFile:
    case NdmpMessage::historyFolder:
    case NdmpMessage::historyNode:
        return history.take(message, body) ? ndmpOk : ndmpCancelled;
    case NdmpMessage::notifyDataHalted:
        haltReason = body.number();
        hasHalted = true;
        // In version 3 a text follows the reason. It is shown only if the transfer did not
        // succeed.
        if (peer.version() == 3 && haltReason != wasSuccessful) say(body.text());
        TRACE(SPI, "File server %s has halted: %u.", address.c_str(), haltReason);
        return ndmpOk;
    case NdmpMessage::notifyMoverHalted: {
        const std::uint32_t reason = body.number();
        hasMoverHalted = true;
        // Recorded as a pause as well, so that awaitTape() returns with this reason instead of
        // waiting on for the data service.
        if (reason == tapeFailed) pause = Pause::mediumError;
        TRACE(SPI, "The tape of file server %s has halted: %u.", address.c_str(), reason);
        return ndmpOk;
    }
    case NdmpMessage::notifyMoverPaused:
        pause = static_cast<Pause>(body.number());
        pausedAt = body.number64();
        TRACE(SPI, "The tape of file server %s pauses: %u.", address.c_str(), static_cast<unsigned>(pause));
        return ndmpOk;
    case NdmpMessage::notifyDataRead: {
        const std::uint64_t offset = body.number64(), length = body.number64();
        if (body.isComplete()) wishes.push_back({offset, length});
        // Fails once 1000 requests are waiting, which bounds the queue if nobody takes them out.
        return wishes.size() < mostWishes ? ndmpOk : ndmpFailed;
    }
    case NdmpMessage::logFile: { // the result for a file that was to be restored
        const std::string_view file = body.text();
        const std::uint32_t status = body.number();
        // A status of 0 is a restored file and needs no message.
        if (!status || !body.isComplete()) return ndmpOk;
        lost++;
        // The count goes on behind the hundredth file; only the messages stop.
        if (lost <= mostSaid) outMsgf(SPI_NAS_FILE_LOST, address, outDisplayName(file), status);
        return ndmpOk;
    }
    case NdmpMessage::logMessage: {
        const std::uint32_t kind = body.number();
        (void)body.number();
        const std::string_view text = body.text();
        // The text is a view without a closing null, so its length has to be given.
        TRACE(SPI, "File server %s says: %.*s", address.c_str(), static_cast<int>(text.size()), text.data());
        if (kind == saysError || kind == saysWarning) say(text);
        return ndmpOk;
    }
    default:
        return ndmpOk;
    }
}

// ---- The connection for the data -----------------------------------------------------------------------------------

static bool readAddress(std::string_view text, std::uint32_t& number) // "10.0.0.1"
{
    number = 0;
    for (int part = 0; part < 4; part++) {
        unsigned value = 256;
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        // An empty part, a sign or a blank is refused by from_chars for an unsigned value, so an
        // empty text fails here, too.
        if (error != std::errc() || value > 255) return false;
        text.remove_prefix(static_cast<std::size_t>(end - text.data()));
        // The first three parts need a dot behind them, and the fourth must end the text: "10.0.0"
        // and "10.0.0.1.2" both fail.
        if (part < 3 ? !text.starts_with('.') : !text.empty()) return false;
        if (part < 3) text.remove_prefix(1);
        number = number << 8 | value;
    }
    return true;
}

// Takes the ports of the range in turn.
static int listenInRange(Socket& socket)
{
    // Shared by all transfers of the process, and atomic as they may run at the same time. Each
    // begins behind the port that was tried last.
    static std::atomic<std::uint32_t> turn{0};
    const auto low = static_cast<std::uint32_t>(options.ndmpPortRangeLow),
               high = static_cast<std::uint32_t>(options.ndmpPortRangeHigh);
    // Without a usable range the system picks the port.
    if (!low || high < low) return socket.listen(0);
    int error = 0;
    // Both ends belong to the range: 10000 to 10002 gives three tries, and a turn of 4 leads to
    // 10000 + 4 % 3 = 10001.
    for (std::uint32_t tries = 0; tries <= high - low; tries++)
        if ((error = socket.listen(static_cast<std::uint16_t>(low + turn++ % (high - low + 1)))) == 0) break;
    return error;
}

NdmpRc NdmpData::connect()
{
    static constexpr std::uint64_t longestNs = 60'000'000'000;
    std::uint32_t ownAddress;
    // The option goes first. Otherwise the data takes the address that the control connection
    // already uses on this side.
    if (!readAddress(options.ndmpPreferredDataInterface.get(), ownAddress) &&
        !readAddress(peer.ownAddress(), ownAddress)) {
        TRACE(SPI, "File server %s: there is no address of IPv4 for its data.", address.c_str());
        return ndmpNotSupported;
    }
    Socket listening;
    const std::uint64_t end = clockMonotonicNs() + longestNs;
    while (const int error = listenInRange(listening)) { // a port is free again when its file server has connected
        (void)POINT("ndmp.noPort");
        // Sets the pace of the tries, and keeps reading the control connection meanwhile.
        if (const NdmpRc rc = peer.await()) return rc;
        if (clockMonotonicNs() < end) continue;
        outDiagf(HERE, "There is no free port for the data of file server %s: error %d.", address.c_str(), error);
        return ndmpFailed;
    }
    XdrWriter place;
    place.number(overTcp);
    // Version 4 sends a list of addresses, here with one entry, and a list of values for it, here
    // empty. Version 3 has neither count.
    if (peer.version() >= 4) place.number(1);
    place.number(ownAddress).number(listening.port());
    if (peer.version() >= 4) place.number(0);
    // The file server may connect before it answers. That works without accept(), as the system
    // completes connections to a listening socket by itself.
    if (const NdmpRc rc = peer.call(NdmpMessage::dataConnect, place)) return rc;
    // Set before the connection is accepted, so that stop() also ends the data service if one of
    // the next steps fails.
    isRunning = true;
    SocketEvent event{&listening};
    socketAwait({&event, 1}, 10'000);
    if (!event.hasCome || listening.accept(data)) return ndmpFailed;
    // Looks without waiting for a second connection. With two there is no telling which one is the
    // file server's, so the transfer is given up.
    socketAwait({&event, 1}, 0);
    if (event.hasCome) {
        outDiagf(HERE, "Somebody else has connected for the data of file server %s, too.", address.c_str());
        return ndmpFailed;
    }
    TRACE(SPI, "File server %s has connected for its data from %s.", address.c_str(), socketPeer(data).address.c_str());
    return ndmpOk;
}

// ---- Begin and end -------------------------------------------------------------------------------------------------

static void put(XdrWriter& to, const NdmpData::Values& values)
{
    // The count goes first, as XDR wants it for a list, then each name with its value.
    to.number(static_cast<std::uint32_t>(values.size()));
    for (const auto& [name, value] : values) to.text(name).text(value);
}

NdmpRc NdmpData::startBackup(const std::string& type, const Values& values, NdmpHistory* wanted)
{
    // Before the request, as file history can arrive while the call still waits for its answer.
    history.begin(wanted);
    XdrWriter request;
    put(request.text(type), values);
    lastNs = clockMonotonicNs();
    const NdmpRc rc = peer.call(NdmpMessage::dataStartBackup, request);
    // Tells stop() whether a notice of the halt can be expected.
    hasBegun = !rc;
    return rc;
}

// Writes a file's name in the image, and its destination. In version 3 the file server itself adds the whole name to
// the target.
static void put(XdrWriter& to, const NdmpName& name, const std::string& target, int version)
{
    // For "home/a.txt" and version 4 the destination is the target with "/home" behind it, and the
    // new name is "a.txt". Version 3 gets the bare target. Without a slash, npos + 1 is 0, so the
    // whole name is kept.
    const std::size_t slash = name.name.rfind('/');
    const std::string folder = slash == std::string::npos ? "" : "/" + name.name.substr(0, slash);
    to.text("/" + name.name);
    if (version < 4)
        to.text(target).text("").text("");
    else
        to.text(target + folder).text(name.name.substr(slash + 1)).text("");
    to.number64(name.node).number64(name.hasPosition ? name.position : ndmpUnknown);
}

NdmpRc NdmpData::startRecover(const std::string& type, const Values& values, const std::vector<NdmpName>& names,
                              const std::string& target)
{
    XdrWriter request;
    put(request, values);
    // The count must match the entries written below. Without names there is still one, the root
    // "/", which stands for the whole image.
    request.number(static_cast<std::uint32_t>(std::max<std::size_t>(names.size(), 1)));
    for (const NdmpName& name : names) put(request, name, target, peer.version());
    if (names.empty()) request.text("/").text(target).text("").text("").number64(ndmpUnknown).number64(ndmpUnknown);
    lastNs = clockMonotonicNs();
    // The type goes last here, but first in a request for a backup.
    const NdmpRc rc = peer.call(NdmpMessage::dataStartRecover, request.text(type));
    hasBegun = !rc;
    return rc;
}

NdmpRc NdmpData::getValues(Values& values)
{
    NdmpReply reply;
    if (const NdmpRc rc = peer.call(NdmpMessage::dataGetEnv, {}, reply)) return rc;
    // The count comes from the file server. The loop also ends when the answer runs out, so too
    // high a number does no harm.
    for (std::uint32_t count = reply.body.number(); count && reply.body.isComplete(); count--) {
        // Read in a statement of its own: the order in which arguments are evaluated is not fixed,
        // and name and value could change places.
        const std::string name(reply.body.text());
        values.emplace_back(name, reply.body.text());
    }
    return ndmpOk;
}

NdmpRc NdmpData::await(SocketEvent* event)
{
    // This limits silence, not the whole transfer: data on the socket and notices both move lastNs
    // forward. With 0 minutes there is no limit.
    const std::uint64_t minutes = static_cast<std::uint64_t>(options.ndmpConnectionTimeoutMinutes);
    if (const NdmpRc rc = event ? peer.await({event, 1}) : peer.await()) return rc;
    const std::uint64_t now = clockMonotonicNs();
    if (event && event->hasCome) lastNs = now;
    if (minutes && now - lastNs > minutes * 60'000'000'000) {
        TRACE(SPI, "File server %s has been silent for too long.", address.c_str());
        return ndmpNotConnected;
    }
    return ndmpOk;
}

NdmpRc NdmpData::awaitEnd()
{
    if (!isRunning) return ndmpOk; // a copy from tape to tape has no data service to wait for
    // hear() sets the flag during the waits, also during earlier ones, so there may be nothing
    // left to wait for.
    while (!hasHalted)
        if (const NdmpRc rc = await(nullptr)) return rc;
    if (haltReason != wasSuccessful) return ndmpFailed;
    return history.finish() ? ndmpOk : ndmpCancelled;
}

// ---- Data ----------------------------------------------------------------------------------------------------------

NdmpRc NdmpData::receive(std::span<std::byte> buffer, std::size_t& got)
{
    for (SocketEvent event{&data};;) {
        if (const NdmpRc rc = await(&event)) return rc;
        // A wait also ends after a short time or with a notice; then the loop goes round again,
        // and the limits are checked anew.
        if (!event.hasCome) continue;
        if (data.receive(buffer, {}, got)) return ndmpNotConnected;
        moved += got;
        return ndmpOk;
    }
}

NdmpRc NdmpData::send(std::span<const std::byte> piece)
{
    for (SocketEvent event{&data, true}; !piece.empty();) {
        if (const NdmpRc rc = await(&event)) return rc;
        // Once the file server has halted it reads no more, so the rest of the piece has nowhere
        // to go.
        if (hasHalted) return ndmpNotConnected;
        std::size_t sent = 0;
        if (event.hasCome && data.sendSome(piece, sent)) return ndmpNotConnected;
        // The socket may take only a part. The rest is offered again after the next wait, and
        // nothing is cut off if the socket was not ready.
        piece = piece.subspan(sent);
        moved += sent;
    }
    return ndmpOk;
}

NdmpRc NdmpData::awaitReadRequest(NdmpRange& wish, bool& hasEnded)
{
    while (wishes.empty() && !hasHalted)
        if (const NdmpRc rc = await(nullptr)) return rc;
    // A halt goes before requests that are still queued. The caller then gets hasEnded, and wish
    // is left unchanged.
    hasEnded = hasHalted;
    if (hasHalted) return ndmpOk;
    wish = wishes.front();
    wishes.pop_front();
    return ndmpOk;
}

// ---- Tapes ---------------------------------------------------------------------------------------------------------

NdmpRc NdmpData::setWindow(const NdmpRange& window)
{
    return peer.call(NdmpMessage::moverSetWindow, XdrWriter().number64(window.offset).number64(window.length));
}

// Opens the tape's data connection by `message`. Some file servers accept a window only before it, others only after.
NdmpRc NdmpData::openMover(const NdmpRange& window, NdmpMessage message, const XdrWriter& arguments, NdmpReply& reply)
{
    static constexpr std::uint32_t recordSize = 65536;
    lastNs = clockMonotonicNs();
    if (const NdmpRc rc = peer.call(NdmpMessage::moverSetRecordSize, XdrWriter().number(recordSize))) return rc;
    // A refusal is only remembered here. The window is sent again when the tape's connection is
    // open, and that second result counts.
    const bool isSet = setWindow(window) == ndmpOk;
    if (const NdmpRc rc = peer.call(message, arguments, reply)) return rc;
    // From here on stop() has to end the tape's service, even if the window fails afterwards.
    hasMover = true;
    return isSet ? ndmpOk : setWindow(window);
}

enum : std::uint32_t { toTape = 0, fromTape = 1, withinFiler = 0 }; // fixed: sent

NdmpRc NdmpData::connectTape(bool isWritten, const NdmpRange& window)
{
    NdmpReply reply;
    const XdrWriter where = XdrWriter().number(isWritten ? toTape : fromTape).number(withinFiler);
    // The tape's side must listen before the data service can connect to it. Both are in the same
    // file server, so no address is sent.
    if (const NdmpRc rc = openMover(window, NdmpMessage::moverListen, where, reply)) return rc;
    const NdmpRc rc = peer.call(NdmpMessage::dataConnect, XdrWriter().number(withinFiler));
    isRunning = !rc;
    return rc;
}

NdmpRc NdmpData::listenForTape(const NdmpRange& window, std::vector<std::byte>& place)
{
    static constexpr std::size_t placeAt = 28; // behind the header and the error
    NdmpReply reply;
    const XdrWriter where = XdrWriter().number(toTape).number(overTcp);
    if (const NdmpRc rc = openMover(window, NdmpMessage::moverListen, where, reply)) return rc;
    // 24 bytes of header and 4 of the error make 28. call() succeeds only if it could read both,
    // so the offset lies within the bytes. The rest is kept as it came, for sendTape() to pass on.
    place.assign(reply.bytes.begin() + placeAt, reply.bytes.end());
    return ndmpOk;
}

NdmpRc NdmpData::sendTape(const NdmpRange& window, std::span<const std::byte> place)
{
    NdmpReply reply;
    XdrWriter where = XdrWriter().number(fromTape);
    where.bytes.insert(where.bytes.end(), place.begin(), place.end());
    if (const NdmpRc rc = openMover(window, NdmpMessage::moverConnect, where, reply)) return rc;
    // Asks for everything from offset 0: ndmpUnknown as a length means up to the end.
    return peer.call(NdmpMessage::moverRead, XdrWriter().number64(0).number64(ndmpUnknown));
}

NdmpRc NdmpData::pollTape(Pause& why)
{
    // One short wait, not a loop, so the caller can look after something else in turn. The reason
    // is handed out even if the wait failed.
    const NdmpRc rc = peer.await();
    why = pause;
    return rc ? rc : hasMoverHalted ? ndmpFailed : ndmpOk;
}

NdmpRc NdmpData::continueTape(const NdmpRange& window)
{
    // Before the calls, because the next pause can be told while they wait for their answers.
    // Cleared later, it would be lost, and awaitTape() would wait for it in vain.
    pause = Pause::none;
    if (const NdmpRc rc = setWindow(window)) return rc;
    return peer.call(NdmpMessage::moverContinue);
}

NdmpRc NdmpData::endTape()
{
    // An old reason would make a following awaitTape() return at once.
    pause = Pause::none;
    return peer.call(NdmpMessage::moverClose);
}

NdmpRc NdmpData::countRecords(std::uint64_t& bytes)
{
    NdmpReply reply;
    if (const NdmpRc rc = peer.call(NdmpMessage::moverGetState, {}, reply)) return rc;
    // Version 4 has four numbers before the record size, version 3 has three, as it lacks the
    // mode.
    for (int i = peer.version() >= 4 ? 0 : 1; i < 4; i++) (void)reply.body.number(); // mode, state and reasons
    const std::uint64_t size = reply.body.number(), count = reply.body.number();
    // 100 records of 65536 bytes give 6,553,600. The data does not pass through this program here,
    // so this is how progress learns of it.
    moved = bytes = size * count;
    return reply.body.isComplete() ? ndmpOk : ndmpFailed;
}

// Waits for the tape, and has it read the parts of the image that the file server asks for.
NdmpRc NdmpData::awaitTape(Pause& why, std::uint64_t& position)
{
    static constexpr std::uint64_t countAfterNs = 2'000'000'000;
    std::uint64_t countedNs = clockMonotonicNs();
    // Ends with a pause, or when both sides have halted. Without a data service of its own, the
    // tape's halt is enough.
    while (pause == Pause::none && !((hasHalted || !isRunning) && hasMoverHalted)) {
        if (const NdmpRc rc = await(nullptr)) return rc;
        for (; !wishes.empty(); wishes.pop_front()) {
            const XdrWriter wish = XdrWriter().number64(wishes.front().offset).number64(wishes.front().length);
            // The calls are made here and not in hear(), which may be running inside another call.
            // Requests that arrive meanwhile join the end of the queue, and this loop takes them,
            // too.
            if (const NdmpRc rc = peer.call(NdmpMessage::moverRead, wish)) return rc;
        }
        // Asks for the count at most every 2 s, to spare the control connection.
        if (clockMonotonicNs() - countedNs < countAfterNs) continue;
        lastNs = countedNs = clockMonotonicNs(); // a drive that winds its tape can be silent for long
        if (const NdmpRc rc = countRecords(moved)) return rc;
    }
    // If both have halted without a pause, the reason is Pause::none, and the position says
    // nothing new.
    why = pause;
    position = pausedAt;
    return ndmpOk;
}
