// Checksums of verbs. Each checksum is sent in a verb of its own, before the verb that it protects.
#include <utility>

#include "messages/session.h"
#include "output/trace.h"
#include "session/smunauthenticated.h"
#include "session/verbs/smtrans_private.h"
#include "session/verbs/verbs.h"

// Decides which verbs get a checksum, builds the verb that carries it, and checks what the peer
// sends. On receipt, smReceiveCrc stores the announced code and checksum in the transport,
// smCheckAnnounced compares the code with the next verb's header, and smCheckCrc compares the
// checksum. A wrong one either ends the session or sets a flag that smTakeCrcFailure hands over
// once.
static bool isData(std::uint32_t code)
{
    return code == VB_Data || code == VB_ExtendedData || code == VB_PartialObjData || code == VB_FramedData;
}

bool smSendsCrc(const SmSession& sess, std::uint32_t code)
{
    if (code == VB_Ping || code == VB_SignOffEnhanced) return false;
    const CrcMode mode = sess.crcMode;
    return mode == CrcMode::all || (mode == CrcMode::data && isData(code));
}

VerbBuilder smCrcVerb(const SmSession& sess, std::uint32_t code, std::uint32_t crc)
{
    TRACE(CRCPROTO, "session %u sends checksum %u for a verb %s", sess.sessNum, crc, smGetVerbName(code));
    VerbBuilder verb(VB_CRCVerb);
    verb.set(vb::CRCVerb::crc, crc).set(vb::CRCVerb::nextCode, code);
    return verb;
}

// ---- Receiving -----------------------------------------------------------------------------------------------------

static bool breakOff(SmSession& sess, TermReason reason)
{
    // Returns false so that callers can abort and report failure in one expression.
    smAbortSession(sess, reason);
    return false;
}

// Protects this side's verbs in the same way as the peer protects its own.
static void followPeer(SmSession& sess, std::uint32_t code)
{
    // Confirm and Ping tell nothing about the peer's mode. Once the mode is `all` it stays so: a
    // checksum for VB_Data sets `data`, and a later one for VB_Identify raises it to `all`.
    if (code == VB_Confirm || code == VB_Ping || sess.crcMode == CrcMode::all) return;
    sess.crcMode = code == VB_Data || code == VB_ExtendedData ? CrcMode::data : CrcMode::all;
}

bool smReceiveCrc(SmSession& sess, SmTransport& transport, const VerbHeader& header)
{
    std::array<std::byte, 21> bytes;
    // The buffer holds exactly one such verb, so any other length is refused before the rest is
    // read.
    if (header.size != bytes.size()) {
        smRefuseLength(sess);
        return false;
    }
    // The header was received earlier. It is put in front because Verb is given the whole verb.
    std::copy(transport.header.begin(), transport.header.end(), bytes.begin());
    if (!smReceiveBytes(sess, std::span(bytes).subspan(longVerbHeader))) return false;
    const Verb verb(bytes);
    if (verb[vb::CRCVerb::version] != 0) {
        TRACE(CRCPROTO, "session %u: unknown kind of checksum %d", sess.sessNum, verb[vb::CRCVerb::version]);
        return breakOff(sess, TermReason::internal);
    }
    transport.announced = {verb[vb::CRCVerb::nextCode], verb[vb::CRCVerb::crc]};
    followPeer(sess, transport.announced->code);
    return true;
}

static bool mayComeBetween(std::uint32_t code)
{
    return code == VB_Confirm || code == VB_Ping || code == VB_SignOffEnhanced || code == VB_SignOff ||
           code == VB_Identify || code == VB_PSQryEnhanced || code == VB_QueryConfig;
}

bool smCheckAnnounced(SmSession& sess, SmTransport& transport, const VerbHeader& header)
{
    if (!transport.announced || transport.announced->code == header.code) return true;
    TRACE(CRCPROTO, "session %u: a checksum for %s came before %s", sess.sessNum,
          smGetVerbName(transport.announced->code), smGetVerbName(header.code));
    // The announcement is dropped in either case: a VB_Ping after a checksum for VB_Data is
    // accepted, while a verb not listed in mayComeBetween ends the session.
    transport.announced.reset();
    return mayComeBetween(header.code) || breakOff(sess, TermReason::internal);
}

// Whether a damaged verb aborts only the session's transaction, and not the session itself.
static bool hasClientTxns(const SmSession& sess)
{
    switch (sess.kind) {
    case SessionKind::node:
    case SessionKind::scheduledNode:
    case SessionKind::serverNode:
    case SessionKind::agentNode:
    case SessionKind::agentProxy:
        return !sess.isOutbound;
    default:
        return false;
    }
}

bool smCheckCrc(SmSession& sess, SmTransport& transport, std::uint32_t crc)
{
    // An announcement must be present here. It is copied and cleared first, so that it serves for
    // one verb.
    const SmTransport::Announced expected = *transport.announced;
    transport.announced.reset();
    if (crc == expected.crc) return true;
    TRACE(CRCPROTO, "session %u: checksum %u of a verb %s should be %u", sess.sessNum, crc,
          smGetVerbName(expected.code), expected.crc);
    transport.isCrcWrong = true;
    // True although the checksum is wrong: the session goes on, and the failure is left to whoever
    // calls smTakeCrcFailure.
    if (hasClientTxns(sess)) return true;
    smTell(SESS_PROTO_BADCRC, sess.sessNum, sess.id, sess.platform);
    return breakOff(sess, TermReason::internal);
}

// Reads and clears the flag together, so one damaged verb is reported once.
bool smTakeCrcFailure(SmSession& sess) { return std::exchange(smTransportOf(sess).isCrcWrong, false); }
