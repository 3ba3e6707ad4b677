// Sends and receives verbs.
#include "session/verbs/smtrans_private.h"

#include <utility>

#include "kernel/crc.h"
#include "kernel/options.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "session/smunauthenticated.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/smstream.h"
#include "session/verbs/verbcheck.h"
#include "session/verbs/verbinfo.h"
#include "session/verbs/verbs.h"

// Moves whole verbs between a session and its connection. A sent verb passes sendVerb, which
// checks its length and names, and then smSendParts, which puts a checksum verb before it if the
// session uses them. A received one passes smReceiveHeader, which takes in checksum verbs, and
// smReceiveVerb, which checks and deciphers the rest. Their bytes go through transfer, which keeps
// the session's state, waiting times and termination reason. The buffers live in the session's
// SmTransport, made on first use, so a Verb from smRecvVerb is a view that holds only until the
// next receive.
SmTransport& smTransportOf(SmSession& sess)
{
    if (!sess.transport) sess.transport = std::make_shared<SmTransport>();
    return *sess.transport;
}

// ---- Bytes ---------------------------------------------------------------------------------------------------------

// Long transfers are made in pieces, so that the session's state shows the progress of a slow peer.
static constexpr std::size_t transferPiece = 256 * 1024;

// Carries the part below a millisecond over to the next wait, so that many short waits still add
// up. With 700,000 ns left over and a wait of 600,000 ns, the total grows by 1 ms and 300,000 ns
// remain.
static void countWait(std::atomic<std::uint64_t>& totalMs, std::uint64_t& restNs, std::uint64_t ns)
{
    static constexpr std::uint64_t millisecond = 1'000'000;
    restNs += ns;
    if (restNs < millisecond) return;
    totalMs += restNs / millisecond;
    restNs %= millisecond;
}

// The exchange succeeds only while there is no reason yet, so an earlier reason survives the
// failed call that follows it.
static void noteSevered(SmSession& sess)
{
    TermReason none = TermReason::none;
    sess.termReason.compare_exchange_strong(none, TermReason::severed);
}

// Runs a call that may wait for the peer. Meanwhile the session is in `state`, and the waiting time is counted.
template <typename Call> static bool transfer(SmSession& sess, SessState state, const Call& call)
{
    if (smHasEnded(sess)) return false;
    const SessState before = sess.state;
    const std::uint64_t startNs = clockMonotonicNs();
    sess.stateNs = startNs;
    sess.state = state;
    const bool done = call(*sess.connection);
    const std::uint64_t endNs = clockMonotonicNs();
    sess.stateNs = endNs;
    // The former state returns even after a failure, so a wait state never outlasts its call.
    sess.state = before;

    SmTransport& transport = smTransportOf(sess);
    if (state != SessState::sendWait) {
        sess.receiveWaitNs += endNs - startNs;
        sess.receiveWaits++;
    }
    if (state == SessState::idleWait)
        countWait(sess.idleWaitMs, transport.idleWaitNs, endNs - startNs);
    else
        countWait(sess.commWaitMs, transport.commWaitNs, endNs - startNs);
    if (!done) noteSevered(sess);
    // The session gives the answer, not `done`: if it was ended during the wait, the transfer
    // counts as failed even though the bytes went through.
    return !smHasEnded(sess);
}

bool smSendBytes(SmSession& sess, std::span<const std::byte> data)
{
    // 600 KiB go out as pieces of 256, 256 and 88 KiB. Empty data succeeds without a look at the
    // session, which smSendParts relies on when the whole verb is in its header argument.
    while (!data.empty()) {
        const std::span<const std::byte> piece = data.first(std::min(data.size(), transferPiece));
        if (!transfer(sess, SessState::sendWait, [piece](SmConnection& to) { return to.send(piece); })) return false;
        sess.bytesSent += piece.size();
        data = data.subspan(piece.size());
    }
    return true;
}

// Hands all pieces to the connection in one transfer, unlike smSendBytes, and counts their bytes
// only once the whole call has succeeded.
bool smSendPieces(SmSession& sess, std::span<const std::span<const std::byte>> pieces)
{
    if (!transfer(sess, SessState::sendWait, [pieces](SmConnection& to) { return to.sendAll(pieces); })) return false;
    for (const std::span<const std::byte> piece : pieces) sess.bytesSent += piece.size();
    return true;
}

bool smReceiveBytes(SmSession& sess, std::span<std::byte> data)
{
    // Outside a transaction the wait counts as idle time, inside one as communication time.
    const SessState state = sess.inTxn ? SessState::recvWait : SessState::idleWait;
    while (!data.empty()) {
        const std::span<std::byte> piece = data.first(std::min(data.size(), transferPiece));
        if (!transfer(sess, state, [piece](SmConnection& from) { return from.receive(piece); })) return false;
        sess.bytesReceived += piece.size();
        data = data.subspan(piece.size());
    }
    return true;
}

bool smFlushVerb(SmSession& sess)
{
    return transfer(sess, SessState::sendWait, [](SmConnection& to) { return to.flush(); });
}

// ---- Sending -------------------------------------------------------------------------------------------------------

bool smSendParts(SmSession& sess, std::span<std::byte> header, std::span<const std::byte> body)
{
    const Verb verb(header);
    sess.lastVerb = verb.code();
    sess.lastVerbReceived = false;
    // The checksum covers the bytes as they are sent, thus the ciphertext of an enciphered verb.
    // Its own verb goes straight to smSendBytes, so it gets no checksum and does not become
    // lastVerb.
    if (smSendsCrc(sess, verb.code())) {
        const std::uint32_t crc = crc32Update(crc32Update(0, header), body);
        if (!smSendBytes(sess, smCrcVerb(sess, verb.code(), crc).finish())) return false;
    }
    return smSendBytes(sess, header) && smSendBytes(sess, body);
}

// Refuses a verb with a name longer than the client can take: 512 bytes with canLongNames,
// otherwise 256. Unlike refuseToSend it leaves the session running, so a false from smSendVerb
// does not prove that the session has ended. Verbs missing from the catalogue pass.
static bool canTakeNames(const SmSession& sess, const Verb& verb)
{
    const std::size_t longest = sess.funcMap.has(canLongNames) ? 512 : 256;
    const VerbInfo* const info = verbFind(verb.code());
    if (!info) return true;
    for (const VerbFieldInfo& field : verbFieldsOf(*info)) {
        if (field.longest != verbLongName || verb[VerbText{field.offset}].size() <= longest) continue;
        outMsgf(SESS_LONG_LL_NOT_SUPPORTED, sess.sessNum, sess.id, verb.name());
        return false;
    }
    return true;
}

static std::size_t longestVerb(std::uint32_t code) { return verbIsLong(code) ? longVerbLimit : shortVerbLimit; }

static bool refuseToSend(SmSession& sess, const Verb& verb, std::size_t size)
{
    outDiagf(HERE, "Session %u cannot send a verb %s of %zu bytes.", sess.sessNum, verb.name(), size);
    smAbortSession(sess, TermReason::internal);
    return false;
}

static bool sendEnciphered(SmSession& sess, const Verb& verb)
{
    std::vector<std::byte>& body = smTransportOf(sess).cipherText;
    const std::size_t headerSize = verbHeaderSize(verb.code());
    // There is no enciphered size to report yet, hence the 0.
    if (!smEncrypt(sess.key, verb.bytes().subspan(headerSize), body)) return refuseToSend(sess, verb, 0);
    const std::size_t size = headerSize + body.size();
    // The body's size may have changed with encryption, so the limit that sendVerb tested is
    // tested again.
    if (size > longestVerb(verb.code())) return refuseToSend(sess, verb, size);
    // The header is built apart, because its size is that of the ciphertext and the caller's verb
    // must keep its own.
    std::array<std::byte, longVerbHeader> header{};
    verbWriteHeader(header.data(), verb.code(), size);
    return smSendParts(sess, std::span(header).first(headerSize), body);
}

static bool sendVerb(SmSession& sess, std::span<std::byte> bytes)
{
    const Verb verb(bytes);
    // A Verb ends where its header says. A header of 40 bytes in a buffer of 48 gives a view of
    // 40, and the verb is refused instead of leaving 8 stray bytes in the stream.
    if (verb.bytes().size() != bytes.size() || bytes.size() > longestVerb(verb.code()))
        return refuseToSend(sess, verb, bytes.size());
    if (!canTakeNames(sess, verb) || smHasEnded(sess)) return false;
    smTraceVerb(sess, verb, VerbWay::sent);
    // A verb without a body goes out in clear, and smDecipherVerb likewise accepts an empty body
    // as it is.
    const bool hasBody = bytes.size() > verbHeaderSize(verb.code());
    if (hasBody && smIsEnciphered(sess, verb.code())) return sendEnciphered(sess, verb);
    return smSendParts(sess, bytes, {});
}

bool smSendVerb(SmSession& sess, VerbBuilder& verb) { return sendVerb(sess, verb.finish()); }

bool smSendVerb(SmSession& sess, std::span<std::byte> verb)
{
    // Callers may pass bytes without the magic. A span too short for a header is left alone here,
    // since writing to it would pass its end.
    if (verb.size() >= shortVerbHeader) verb[3] = verbMagic;
    return sendVerb(sess, verb);
}

// ---- Receiving -----------------------------------------------------------------------------------------------------

void smRefuseLength(SmSession& sess)
{
    smTell(SESS_PROTO_BADLEN, sess.sessNum, sess.id, sess.platform);
    smAbortSession(sess, TermReason::protocol);
}

static bool isSound(SmSession& sess, const VerbHeader& header)
{
    // Without the magic the length means nothing, so this test comes first.
    if (!header.hasMagic) {
        smTell(SESS_PROTO_BADHDR, sess.sessNum, sess.id, sess.platform);
        smAbortSession(sess, TermReason::protocol);
        return false;
    }
    const std::size_t longest = std::min(sess.longestVerb, longestVerb(header.code));
    // A size below that of the header would break the arithmetic of receiveBody and
    // smDecipherVerb, which take the header's size off.
    if (header.size >= header.headerSize && header.size <= longest) return true;
    smRefuseLength(sess);
    return false;
}

static bool receiveOneHeader(SmSession& sess, SmTransport& transport, VerbHeader& header)
{
    const std::span<std::byte> bytes(transport.header);
    // A long verb's first reading looks at code and size bytes that have not arrived yet. Clearing
    // them keeps the last verb's values out; only headerSize counts until the second reading.
    std::fill(bytes.begin(), bytes.end(), std::byte{0});
    if (!smReceiveBytes(sess, bytes.first(shortVerbHeader))) return false;
    header = verbReadHeader(bytes.data());
    if (header.headerSize == longVerbHeader) {
        if (!smReceiveBytes(sess, bytes.subspan(shortVerbHeader))) return false;
        header = verbReadHeader(bytes.data());
    }
    return isSound(sess, header);
}

bool smReceiveHeader(SmSession& sess, SmTransport& transport, VerbHeader& header)
{
    transport.announced.reset();
    // Checksum verbs are taken in here and never reach the caller. What they announce stays in the
    // transport until the verb they belong to is checked.
    for (;;) {
        if (!receiveOneHeader(sess, transport, header)) return false;
        if (header.code != VB_CRCVerb) break;
        if (!smReceiveCrc(sess, transport, header)) return false;
    }
    sess.lastVerb = header.code;
    sess.lastVerbReceived = true;
    return smCheckAnnounced(sess, transport, header);
}

// Receives a verb's body. The buffer grows with the arriving bytes, so that a large length alone takes no memory.
static bool receiveBody(SmSession& sess, const VerbHeader& header, std::vector<std::byte>& buffer)
{
    constexpr std::size_t firstPiece = 32768, growth = 4;
    for (std::size_t got = header.headerSize; got < header.size;) {
        // With an empty buffer, a verb of 1,000,000 bytes is read up to 32,768, 131,072, 524,288
        // and then 1,000,000. A buffer that is already large enough takes the rest at once.
        const std::size_t next = std::min(header.size, std::max({buffer.size(), firstPiece, got * growth}));
        if (buffer.size() < next) buffer.resize(next);
        if (!smReceiveBytes(sess, std::span(buffer).first(next).subspan(got))) return false;
        got = next;
    }
    return true;
}

bool smReceiveVerb(SmSession& sess, SmTransport& transport, const VerbHeader& header, std::vector<std::byte>& buffer)
{
    if (buffer.size() < header.headerSize) buffer.resize(header.headerSize);
    if (!receiveBody(sess, header, buffer)) return false;
    const std::span<std::byte> verb = std::span(buffer).first(header.size);
    // receiveBody leaves the header's place free. It is filled before the checksum, which covers
    // the header too.
    std::copy_n(transport.header.begin(), header.headerSize, verb.begin());
    // This must come before deciphering, because the sender computed the checksum over the
    // ciphertext.
    if (transport.announced && !smCheckCrc(sess, transport, crc32Update(0, verb))) return false;
    return !smIsEnciphered(sess, header.code) || smDecipherVerb(sess, transport, verb);
}

static bool isChecked(std::uint32_t code)
{
    const VerbInfo* const verb = options.verbCheck ? nullptr : verbFind(code);
    return options.verbCheck || (verb && verb->isAlwaysChecked);
}

// Traces the verb before checking it, so that a refused one appears in the trace as well. A verb
// that fails the check ends the session, and the caller gets an empty Verb.
static Verb handOut(SmSession& sess, SmTransport& transport, VerbWay way)
{
    const Verb verb(transport.received);
    smTraceVerb(sess, verb, way);
    return !isChecked(verb.code()) || smIsValidVerbEx(sess, verb, true) ? verb : Verb();
}

bool smAnswerConfirm(SmSession& sess, SmTransport& transport, const VerbHeader& header, bool wantsMore)
{
    // Nothing in the question is used, but its rest must be read so that the stream stands at the
    // next header. This overwrites transport.received.
    if (!smReceiveVerb(sess, transport, header, transport.received)) return false;
    VerbBuilder answer(VB_ConfirmResp);
    answer.set(vb::ConfirmResp::status, wantsMore ? 1 : 2);
    return smSendVerb(sess, answer);
}

Verb smRecvVerb(SmSession& sess)
{
    SmTransport& transport = smTransportOf(sess);
    if (smHasEnded(sess)) return {};
    // Within an object the next bytes belong to its data and would be misread as a header.
    if (transport.isInObject) {
        outDiagf(HERE, "Data still pending for session %u.", sess.sessNum);
        smAbortSession(sess, TermReason::internal);
        return {};
    }
    // The flag is cleared at once, so the pushed verb is handed out a single time. The swap lets
    // both buffers keep their memory.
    if (std::exchange(transport.hasPushed, false)) {
        transport.received.swap(transport.pushed);
        sess.lastVerb = Verb(transport.received).code();
        sess.lastVerbReceived = true;
        return handOut(sess, transport, VerbWay::handedOutAgain);
    }
    VerbHeader header;
    for (;;) {
        if (!smReceiveHeader(sess, transport, header)) return {};
        const bool isQuestion = header.code == VB_Confirm && sess.clientType == ClientType::serverNode;
        if (!isQuestion) break; // else the peer asks whether this server is still there
        if (!smAnswerConfirm(sess, transport, header, true)) return {};
    }
    if (!smReceiveVerb(sess, transport, header, transport.received)) return {};
    return handOut(sess, transport, VerbWay::received);
}

// ---- Questions and answers -----------------------------------------------------------------------------------------

// Reads the client's answer, which may also change how its restore goes on.
static int takeWishes(SmRestore& restore, const Verb& answer)
{
    enum { endRestore = 2, skipObject = 3, confirmLargeOnly = 4 };
    // The interval is taken over whatever the status says, also when the restore ends.
    restore.confirmInterval = answer[vb::ConfirmRespNum::confirmInterval];
    switch (answer[vb::ConfirmRespNum::status]) {
    case endRestore:
        restore.state = NqrState::ended;
        return -1;
    case skipObject:
        restore.state = NqrState::skipped;
        // After a skip, a restore that confirmed large objects only goes on in nextObject mode;
        // other modes stay.
        if (restore.confirm == ConfirmMode::largeObjects) restore.confirm = ConfirmMode::nextObject;
        return -1;
    case confirmLargeOnly:
        restore.confirm = ConfirmMode::largeObjects;
        return 0;
    default:
        return 0;
    }
}

// Asks the peer whether to go on: 0 means yes, -1 means stop, which also covers a failed send and
// an unexpected verb. No flush is needed, because the receive that follows sends what waits in the
// buffer.
int smSendConfirm(SmSession& sess)
{
    VerbBuilder question(VB_Confirm);
    if (!smSendVerb(sess, question)) return -1;
    const Verb answer = smRecvVerb(sess);
    if (answer.code() == VB_ConfirmResp) return answer[vb::ConfirmResp::status] == 1 ? 0 : -1;
    if (answer.code() == VB_ConfirmRespNum) return takeWishes(smTransportOf(sess).restore, answer);
    return -1;
}
