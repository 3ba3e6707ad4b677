// Sends stored objects to a client. The stored header is removed, or sent in the form that the client understands.
#include <utility>

#include "kernel/crc.h"
#include "output/outmsg.h"
#include "session/verbs/smtrans_private.h"
#include "session/verbs/verbcheck.h"
#include "session/verbs/verbs.h"

// Sends a stored object to the client as data verbs, after removing or translating the stored
// header at its beginning. smBeginDataSend resets the state, smSetRetrieveLength may then give the
// object's stored size, and smSendData takes the pieces in order. While isAtStart is set, pieces
// go through sendStart, which gathers the whole header and has it described; later pieces go
// straight to sendOn and sendData. The restore state in the transport records whether the client
// already has a description, and decides when it is asked to confirm.
SmRestore& smRestoreOf(SmSession& sess) { return smTransportOf(sess).restore; }

void smBeginDataSend(SmSession& sess, const ObjectSend& object)
{
    SmTransport& transport = smTransportOf(sess);
    transport.object = object;
    transport.storedSize = 0;
    // Only a whole object that has not been begun yet can have a stored header in its first piece.
    // Otherwise all pieces are data from the start.
    transport.isAtStart = !object.isPartial && !object.isBegun;
    transport.objectStart.clear();
    transport.restore.objectBytes = 0;
}

int smSetRetrieveLength(SmSession& sess, std::uint64_t storedSize)
{
    if (smHasEnded(sess)) return -1;
    // This must follow smBeginDataSend, which sets the size back to 0. sendStart compares it with
    // the bytes it holds to learn that no more will come.
    smTransportOf(sess).storedSize = storedSize;
    return 0;
}

// ---- Data ----------------------------------------------------------------------------------------------------------

static bool sendDataVerb(SmSession& sess, std::uint32_t code, std::span<const std::byte> data)
{
    std::array<std::byte, longVerbHeader> bytes{};
    const std::span<std::byte> header = std::span(bytes).first(verbHeaderSize(code));
    verbWriteHeader(header.data(), code, header.size() + data.size());
    smTraceVerb(sess, Verb(header), VerbWay::sent);
    return smSendParts(sess, header, data);
}

static constexpr std::size_t shortDataLimit = shortVerbLimit - shortVerbHeader;

static VerbCode dataCode(const SmSession& sess, const SmTransport& transport)
{
    if (transport.object.isPartial) return VB_PartialObjData;
    return sess.funcMap.has(canExtendedData) ? VB_ExtendedData : VB_Data;
}

static std::size_t dataSize(VerbCode code, std::size_t left)
{
    static constexpr std::size_t partialData = 16382;
    if (code == VB_ExtendedData) return std::min(left, longVerbLimit - longVerbHeader);
    // What fits into one short verb goes out whole. Only a longer rest is cut, for partial objects
    // into pieces of partialData bytes.
    if (left <= shortDataLimit) return left;
    return code == VB_PartialObjData ? partialData : shortDataLimit;
}

// Sends several short verbs with data at once. `data` keeps the rest.
static bool sendShortVerbs(SmSession& sess, VerbCode code, std::span<const std::byte>& data)
{
    constexpr std::size_t most = 8;
    std::array<std::array<std::byte, shortVerbHeader>, most> headers;
    std::vector<VerbBuilder> sums;
    std::vector<std::span<const std::byte>> pieces;
    // `pieces` refers to bytes of the builders in `sums`. The reserved room keeps emplace_back
    // from moving them before smSendPieces has run.
    sums.reserve(most);
    // At most eight verbs go out per call, and sendData calls again for the rest: data for 20
    // verbs takes three calls, with 8, 8 and 4.
    for (std::size_t i = 0; i < most && !data.empty(); i++) {
        const std::span<const std::byte> body = data.first(dataSize(code, data.size()));
        verbWriteHeader(headers[i].data(), code, shortVerbHeader + body.size());
        smTraceVerb(sess, Verb(headers[i]), VerbWay::sent);
        if (smSendsCrc(sess, code)) {
            // The checksum covers the header and then the body, and its verb goes before the verb
            // that it describes.
            const std::uint32_t crc = crc32Update(crc32Update(0, headers[i]), body);
            pieces.push_back(sums.emplace_back(smCrcVerb(sess, code, crc)).finish());
        }
        pieces.insert(pieces.end(), {headers[i], body});
        data = data.subspan(body.size());
    }
    sess.lastVerb = code;
    sess.lastVerbReceived = false;
    return smSendPieces(sess, pieces);
}

// Whether it is time to ask the client if it still wants more.
static bool isQuestionDue(SmRestore& restore)
{
    if (!restore.isRunning) return false;
    restore.sinceConfirm++;
    // An interval of 0 turns these questions off. With an interval of 3, the client is asked after
    // the third verb, the sixth and so on.
    if (restore.confirmInterval == 0 || restore.sinceConfirm < restore.confirmInterval) return false;
    restore.sinceConfirm = 0;
    return true;
}

static bool isThresholdReached(SmTransport& transport)
{
    // This question is asked once per object, so the threshold is cleared when it is reached. It
    // is tested after a whole piece: with a threshold of 1000 and pieces of 300 bytes, the client
    // is asked after the fourth piece, at 1200.
    const std::uint64_t threshold = transport.object.confirmAt;
    if (threshold == 0 || transport.restore.isRunning || transport.restore.objectBytes < threshold) return false;
    transport.object.confirmAt = 0;
    return true;
}

static int sendData(SmSession& sess, SmTransport& transport, std::span<const std::byte> data)
{
    const VerbCode code = dataCode(sess, transport);
    transport.restore.objectBytes += data.size();
    sess.objectBytes += data.size();
    while (!data.empty()) {
        // During a restore a question may be due after any verb, so verbs are then sent one at a
        // time. Batches are for short verbs outside a restore.
        if (code != VB_ExtendedData && !transport.restore.isRunning) {
            if (!sendShortVerbs(sess, code, data)) return sendDataFailed;
            continue;
        }
        const std::size_t size = dataSize(code, data.size());
        if (!sendDataVerb(sess, code, data.first(size))) return sendDataFailed;
        if (isQuestionDue(transport.restore) && smSendConfirm(sess) != 0) return sendDataFailed;
        data = data.subspan(size);
    }
    return isThresholdReached(transport) && smSendConfirm(sess) != 0 ? sendDataFailed : sendDataOk;
}

// ---- The beginning of an object ------------------------------------------------------------------------------------

static int refuseHeader(const SmSession& sess, const char* what, std::size_t size)
{
    outDiagf(HERE, "Session %u: the stored header of an object %s (%zu bytes).", sess.sessNum, what, size);
    return sendDataBadHeader;
}

// Finds the size of the stored header; 0: there is none. Returns a SendDataRc.
static int findHeader(const SmSession& sess, std::uint16_t expected, std::span<const std::byte> start,
                      std::size_t& size)
{
    size = 0;
    if (smIsShredded(start)) return sendDataShredded;
    const StoredHeader header = smReadStoredHeader(start);
    // No header is expected, but there may be one. It is taken only if its kind and length are
    // plausible; otherwise size stays 0 and all bytes count as data.
    if (!expected) {
        if (header.isPlausible) size = header.size;
        return 0;
    }
    if (!header.hasMagic) return refuseHeader(sess, "is missing", 0);
    if (!header.isKnown) return refuseHeader(sess, "is another verb", header.size);
    // A plausible length in the header itself wins over the expected one. If 200 bytes are
    // expected and the header says 210, this is logged and 210 bytes are taken.
    if (header.size != expected) {
        if (!header.isPlausible) return refuseHeader(sess, "has an impossible length", header.size);
        outDiagf(HERE, "Session %u: an object's header has %zu bytes, not %d.", sess.sessNum, header.size, expected);
    }
    size = header.size;
    return 0;
}

static bool wantsConfirm(SmRestore& restore, std::uint64_t size)
{
    if (restore.confirm == ConfirmMode::largeObjects) return size >= restore.confirmSize;
    // nextObject holds for one object: this one is asked about whatever its size, and later ones
    // only from confirmSize upwards.
    if (restore.confirm == ConfirmMode::nextObject) restore.confirm = ConfirmMode::largeObjects;
    return true;
}

static std::uint64_t objectSize(const Verb& header)
{
    switch (header.code()) {
    case VB_ArchInsNorm:
        return header[vb::ArchInsNorm::size];
    case VB_MigrInsNorm:
        return header[vb::MigrInsNorm::size];
    default:
        return header[vb::BackInsNorm::size];
    }
}

static int describeObject(SmSession& sess, SmTransport& transport, std::span<const std::byte> stored)
{
    SmRestore& restore = transport.restore;
    // An empty header leaves the state as it is, so that describeFromInventory can still describe
    // the object when its data comes.
    if (stored.empty() || (!restore.isRunning && !transport.object.sendsHeader)) return 0;
    std::vector<std::byte> copy(stored.begin(), stored.end());
    const Verb header(copy);
    if (!smIsValidVerbEx(sess, header, false)) return sendDataInvalidHeader;
    // An announced object has been described to the client already. Its header is neither sent
    // again nor followed by a question.
    const bool isAnnounced = restore.isRunning && restore.state == NqrState::announced;
    bool noData = false;
    if (!isAnnounced && !smSendStoredHeader(sess, header, noData)) return sendDataFailed;
    // From here on describeFromInventory does nothing, so the client does not get a second
    // description before the data.
    restore.state = NqrState::described;
    restore.sinceConfirm = 0;
    if (noData) return sendDataFailed; // ends the retrieve; nothing has failed
    if (!restore.isRunning || isAnnounced || !wantsConfirm(restore, objectSize(header))) return 0;
    return smSendConfirm(sess) == 0 ? 0 : sendDataFailed;
}

// Describes an object that was stored without a header.
static int describeFromInventory(SmSession& sess, SmRestore& restore)
{
    // This runs for every piece with data, but the state lets only the first one of an undescribed
    // object send the verb.
    const bool isDescribed = restore.state == NqrState::described || restore.state == NqrState::announced;
    if (!restore.isRunning || isDescribed) return 0;
    if (!restore.sendBackupVerb()) {
        outDiagf(HERE, "Session %u cannot describe an object to its client.", sess.sessNum);
        return sendDataFailed;
    }
    restore.state = NqrState::described;
    return 0;
}

static int sendOn(SmSession& sess, SmTransport& transport, std::span<const std::byte> data)
{
    if (data.empty()) return 0;
    if (const int rc = describeFromInventory(sess, transport.restore)) return rc;
    return sendData(sess, transport, data);
}

// Sends an object's beginning, or keeps it until the whole stored header has come.
static int sendStart(SmSession& sess, SmTransport& transport, std::span<const std::byte> start)
{
    std::size_t headerSize = 0;
    if (start.size() >= shortVerbHeader)
        if (const int rc = findHeader(sess, transport.object.headerSize, start, headerSize)) return rc;
    // With a header of 200 bytes and a first piece of 120, the piece is kept. If 500 bytes follow,
    // sendStart sees all 620 from the beginning, describes the first 200 and sends 420 as data.
    if (start.size() < std::max(headerSize, shortVerbHeader)) {
        // When the held bytes are already the whole object, waiting would lose them. An object of
        // 3 bytes without a header goes on as data; one that should have a header is refused.
        if (start.size() != transport.storedSize) {
            transport.objectStart.assign(start.begin(), start.end());
            return 0;
        }
        if (headerSize > 0 || transport.object.headerSize > 0) return refuseHeader(sess, "is cut off", start.size());
    }
    // This is cleared before anything is sent, so the header is handled only once.
    transport.isAtStart = false;
    if (const int rc = describeObject(sess, transport, start.first(headerSize))) return rc;
    return sendOn(sess, transport, start.subspan(headerSize));
}

int smSendData(SmSession& sess, std::span<const std::byte> piece)
{
    SmTransport& transport = smTransportOf(sess);
    if (piece.empty()) return 0;
    if (!smKeepServerAwake()) return sendDataFailed;
    if (smHasEnded(sess)) return sendDataFailed;
    if (!transport.isAtStart) return sendOn(sess, transport, piece);
    if (transport.objectStart.empty()) return sendStart(sess, transport, piece);
    // The kept bytes are moved out first. sendStart may have to keep the longer beginning again,
    // and then it must not assign objectStart from its own memory.
    std::vector<std::byte> start = std::exchange(transport.objectStart, {});
    start.insert(start.end(), piece.begin(), piece.end());
    return sendStart(sess, transport, start);
}
