// The stream of verbs of one session, as its own thread knows it. Headers are only accepted with a length that such a
// verb can have.
#pragma once

#include <array>
#include <optional>

#include "session/data/smdata.h"
#include "session/session.h"

struct smTransport {
    std::vector<std::byte> received, pushed; // one verb each, and unused room
    bool hasPushed = false;                  // the next receive gets that one again
    std::vector<std::byte> cipherText;
    std::array<std::byte, longVerbHeader> header{}; // the last one that came

    // Checksums.
    struct Announced {
        std::uint32_t code = 0, crc = 0;
    };
    std::optional<Announced> announced; // the checksum of a verb that has not been checked yet
    bool isCrcWrong = false;            // of data that came; until smTakeCrcFailure

    // The object that is received.
    bool isInObject = false;
    std::vector<std::byte> storedHeader;
    std::size_t storedHeaderTaken = 0; // by the storage
    std::size_t dataLeft = 0;          // of the data verb that is being read
    std::uint32_t dataCrc = 0;

    // The object that is sent.
    ObjectSend object;
    std::uint64_t storedSize = 0;
    bool isAtStart = false;             // what stands in front of the data has not passed yet
    std::vector<std::byte> objectStart; // what came of that, in several pieces
    SmRestore restore;

    std::uint64_t idleWaitNs = 0, commWaitNs = 0; // not yet a whole millisecond
};
smTransport& smTransportOf(SESSDESC& sess);

// Results are false when the session has ended; its termReason tells why.

[[nodiscard]] bool smSendBytes(SESSDESC& sess, std::span<const std::byte> data);
[[nodiscard]] bool smSendPieces(SESSDESC& sess, std::span<const std::span<const std::byte>> pieces); // at once
[[nodiscard]] bool smReceiveBytes(SESSDESC& sess, std::span<std::byte> data);

// Sends one verb, whose header and body lie where they are, with its checksum when the session has them.
[[nodiscard]] bool smSendParts(SESSDESC& sess, std::span<std::byte> header, std::span<const std::byte> body);

// Receives the header of the next verb, which stands in transport.header, too; checksums before it are taken in.
[[nodiscard]] bool smReceiveHeader(SESSDESC& sess, smTransport& transport, VerbHeader& header);
// Receives that verb as a whole: checked, deciphered, at the beginning of the buffer.
[[nodiscard]] bool smReceiveVerb(SESSDESC& sess, smTransport& transport, const VerbHeader& header,
                                 std::vector<std::byte>& buffer);
[[nodiscard]] bool smAnswerConfirm(SESSDESC& sess, smTransport& transport, const VerbHeader& header,
                                   std::uint8_t status); // the peer's question, whose header has come
void smRefuseLength(SESSDESC& sess);

// ---- Checksums -----------------------------------------------------------------------------------------------------

bool smSendsCrc(const SESSDESC& sess, std::uint32_t code);
VerbBuilder smCrcVerb(const SESSDESC& sess, std::uint32_t code, std::uint32_t crc); // to stand in front of that verb
[[nodiscard]] bool smReceiveCrc(SESSDESC& sess, smTransport& transport, const VerbHeader& header);
[[nodiscard]] bool smCheckAnnounced(SESSDESC& sess, smTransport& transport, const VerbHeader& header);
[[nodiscard]] bool smCheckCrc(SESSDESC& sess, smTransport& transport, std::uint32_t crc);

// ---- Encryption ----------------------------------------------------------------------------------------------------

bool smIsEnciphered(const SESSDESC& sess, std::uint32_t code);
[[nodiscard]] bool smDecipherVerb(SESSDESC& sess, smTransport& transport, std::span<std::byte> verb); // in place

// ---- Stored headers ------------------------------------------------------------------------------------------------

bool smIsShredded(std::span<const std::byte> start);
// The header of a stored object. Headers have short forms of four bytes.
struct StoredHeader {
    std::uint8_t code = 0;
    std::size_t size = 0;
    bool hasMagic = false;
    bool isKnown = false;     // a verb that describes an object
    bool isPlausible = false; // a known verb with a possible length
};
StoredHeader smReadStoredHeader(std::span<const std::byte> start);

// Sends the client what it must know of an object before its data: the stored header, with what has changed since.
// noData: it gets the object without any. 0, or what went wrong.
[[nodiscard]] int smSendStoredHeader(SESSDESC& sess, const Verb& stored, bool& noData);
