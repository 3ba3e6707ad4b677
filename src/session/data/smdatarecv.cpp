// Receives objects that a client stores. The verb that ends an object is kept for the next smRecvVerb.

#include "kernel/crc.h"
#include "output/outmsg.h"
#include "session/verbs/smtrans_private.h"
#include "session/verbs/verbcheck.h"
#include "session/verbs/verbs.h"

// Receives an object as a run of data verbs and hands it on as one stream of bytes that begins
// with the stored header. smBeginDataRecv must come first; then smRecvNextData fills one buffer
// per call, or smAbsorbData reads the rest and drops it. Between calls the transport keeps how
// much of the header was taken, how much of the current verb is left and its checksum so far. The
// first verb that is neither data nor a confirm ends the object and stays in `pushed`; no new
// object can begin while hasPushed is set.
int smBeginDataRecv(SmSession& sess, std::span<const std::byte> header)
{
    SmTransport& transport = smTransportOf(sess);
    if (smHasEnded(sess)) return -1;
    if (transport.hasPushed || transport.isInObject) {
        outDiagf(HERE, "Session %u cannot receive an object: %s is still pending.", sess.sessNum,
                 transport.hasPushed ? "a verb" : "data");
        smAbortSession(sess, TermReason::internal);
        return -1;
    }
    transport.storedHeader.assign(header.begin(), header.end());
    transport.storedHeaderTaken = 0;
    transport.dataLeft = 0;
    transport.isInObject = true;
    if (sess.firstDataTime == 0) sess.firstDataTime = serverSeconds();
    return 0;
}

// ---- Data verbs ----------------------------------------------------------------------------------------------------

namespace
{
enum class Next { data, end, failed };
}

static Next endObject(SmSession& sess, SmTransport& transport, const VerbHeader& header)
{
    // isInObject is cleared only after the whole verb has come, so a failure here does not look
    // like a finished object.
    if (!smReceiveVerb(sess, transport, header, transport.pushed)) return Next::failed;
    transport.hasPushed = true;
    transport.isInObject = false;
    return Next::end;
}

// Receives the header of the next data verb, or the verb that ends the object.
static Next nextDataVerb(SmSession& sess, SmTransport& transport, bool wantsMore)
{
    VerbHeader header;
    // Confirm verbs may stand between data verbs. They are answered here, with wantsMore false
    // when the object is being dropped, and the loop goes on to the next header.
    for (;;) {
        if (!smReceiveHeader(sess, transport, header)) return Next::failed;
        if (header.code != VB_Confirm) break;
        if (!smAnswerConfirm(sess, transport, header, wantsMore)) return Next::failed;
    }
    if (header.code != VB_Data && header.code != VB_ExtendedData) return endObject(sess, transport, header);
    const std::span<std::byte> bytes = std::span(transport.header).first(header.headerSize);
    smTraceVerb(sess, Verb(bytes), VerbWay::received);
    transport.dataLeft = header.size - header.headerSize;
    // Each data verb has its own checksum, which starts with the verb's header and is continued
    // over its data.
    if (transport.announced) transport.dataCrc = crc32Update(0, bytes);
    return Next::data;
}

// Receives data. Its checksum is computed in pieces, while these are in the processor's cache.
static bool receiveData(SmSession& sess, SmTransport& transport, std::span<std::byte> place)
{
    static constexpr std::size_t cachePiece = 128 * 1024;
    while (!place.empty()) {
        // With a checksum, a place of 300 KiB is read as 128, 128 and 44 KiB; without one it is
        // read at once.
        const std::span<std::byte> piece =
            transport.announced ? place.first(std::min(place.size(), cachePiece)) : place;
        if (!smReceiveBytes(sess, piece)) return false;
        if (transport.announced) transport.dataCrc = crc32Update(transport.dataCrc, piece);
        transport.dataLeft -= piece.size();
        place = place.subspan(piece.size());
    }
    // The checksum can be compared only when the verb's last byte is in. Until then dataCrc waits
    // in the transport for the next call.
    return transport.dataLeft > 0 || !transport.announced || smCheckCrc(sess, transport, transport.dataCrc);
}

// ---- The storage's source ------------------------------------------------------------------------------------------

static std::size_t takeHeader(SmTransport& transport, std::span<std::byte> buffer)
{
    const std::size_t count = std::min(buffer.size(), transport.storedHeader.size() - transport.storedHeaderTaken);
    std::copy_n(transport.storedHeader.data() + transport.storedHeaderTaken, count, buffer.data());
    transport.storedHeaderTaken += count;
    return count;
}

int smRecvNextData(SmSession& sess, std::span<std::byte> buffer, std::size_t& received)
{
    received = 0;
    SmTransport& transport = smTransportOf(sess);
    if (!smKeepServerAwake()) return -1;
    if (smHasEnded(sess)) return -1;
    if (!transport.isInObject) return 0;
    received = takeHeader(transport, buffer);
    while (received < buffer.size()) {
        if (transport.dataLeft == 0) {
            const Next next = nextDataVerb(sess, transport, true);
            if (next == Next::failed) return -1;
            // The buffer may be only partly filled here, so the caller must use `received`. A
            // further call finds isInObject false and returns 0 with nothing received.
            if (next == Next::end) return Verb(transport.pushed).code() == VB_SignOff ? -1 : 0;
            if (transport.dataLeft == 0) return smRefuseLength(sess), -1;
        }
        // A place never reaches past the current verb. With a buffer of 100 bytes, 30 of them
        // filled, and 50 left in the verb, it covers bytes 30 to 79, and the next turn reads a new
        // verb header.
        const std::span<std::byte> place =
            buffer.subspan(received, std::min(buffer.size() - received, transport.dataLeft));
        if (!receiveData(sess, transport, place)) return -1;
        received += place.size();
        sess.objectBytes += place.size();
    }
    return 0;
}

// ---- Dropping unwanted data ----------------------------------------------------------------------------------------

static bool dropData(SmSession& sess, SmTransport& transport, std::span<std::byte> scratch)
{
    while (transport.dataLeft > 0)
        if (!receiveData(sess, transport, scratch.first(std::min(scratch.size(), transport.dataLeft)))) return false;
    return true;
}

int smAbsorbData(SmSession& sess)
{
    SmTransport& transport = smTransportOf(sess);
    if (smHasEnded(sess)) return -1;
    if (!transport.isInObject) return 0;
    std::vector<std::byte> scratch(64 * 1024);
    Next next = Next::data;
    // The rest of a verb that was partly read is dropped first, since a header can be read only at
    // a verb's end.
    while (next == Next::data)
        next = dropData(sess, transport, scratch) ? nextDataVerb(sess, transport, false) : Next::failed;
    return next == Next::end ? 0 : -1;
}
