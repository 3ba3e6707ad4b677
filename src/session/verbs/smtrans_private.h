// The stream of verbs of one session. Only the session's own thread uses it.
#pragma once

#include <array>
#include <optional>

#include "session/data/smdata.h"
#include "session/session.h"
#include "session/verbs/smstream.h"

struct SmTransport {
    std::vector<std::byte> received, pushed; // each holds one verb, and can be larger
    bool hasPushed = false;                  // the next receive returns `pushed`, the verb that ended an object
    std::vector<std::byte> cipherText;
    std::array<std::byte, longVerbHeader> header{}; // of the last received verb

    struct Announced {
        std::uint32_t code = 0, crc = 0;
    };
    std::optional<Announced> announced; // the checksum of a verb that has not been checked yet
    bool isCrcWrong = false;            // a received verb was damaged

    // The object that is received.
    bool isInObject = false;
    std::vector<std::byte> storedHeader;
    std::size_t storedHeaderTaken = 0; // bytes of the header that the storage has read
    std::size_t dataLeft = 0;          // bytes of the present data verb
    std::uint32_t dataCrc = 0;

    // The object that is sent.
    ObjectSend object;
    std::uint64_t storedSize = 0;
    bool isAtStart = false;             // the stored header has not been handled yet
    std::vector<std::byte> objectStart; // the bytes of an incomplete stored header
    SmRestore restore;

    std::uint64_t idleWaitNs = 0, commWaitNs = 0; // not yet in the session's totals
};
SmTransport& smTransportOf(SmSession& sess);

// These routines return false when the session has ended; the session's termReason tells why.

[[nodiscard]] bool smSendPieces(SmSession& sess, std::span<const std::span<const std::byte>> pieces);

// Sends a verb from its header and body, with a checksum if the session uses checksums.
[[nodiscard]] bool smSendParts(SmSession& sess, std::span<std::byte> header, std::span<const std::byte> body);

// Receives the next verb's header, and keeps its bytes in transport.header.
[[nodiscard]] bool smReceiveHeader(SmSession& sess, SmTransport& transport, VerbHeader& header);
// Receives the rest of the verb. The buffer then begins with the whole verb, checked and deciphered.
[[nodiscard]] bool smReceiveVerb(SmSession& sess, SmTransport& transport, const VerbHeader& header,
                                 std::vector<std::byte>& buffer);
[[nodiscard]] bool smAnswerConfirm(SmSession& sess, SmTransport& transport, const VerbHeader& header,
                                   bool wantsMore); // answers a VB_Confirm whose header has been received
void smRefuseLength(SmSession& sess);

// ---- Checksums -----------------------------------------------------------------------------------------------------

bool smSendsCrc(const SmSession& sess, std::uint32_t code);
VerbBuilder smCrcVerb(const SmSession& sess, std::uint32_t code,
                      std::uint32_t crc); // to be sent before the verb `code`
[[nodiscard]] bool smReceiveCrc(SmSession& sess, SmTransport& transport, const VerbHeader& header);
[[nodiscard]] bool smCheckAnnounced(SmSession& sess, SmTransport& transport, const VerbHeader& header);
[[nodiscard]] bool smCheckCrc(SmSession& sess, SmTransport& transport, std::uint32_t crc);

// ---- Encryption ----------------------------------------------------------------------------------------------------

bool smIsEnciphered(const SmSession& sess, std::uint32_t code);
[[nodiscard]] bool smDecipherVerb(SmSession& sess, SmTransport& transport, std::span<std::byte> verb); // in place

// ---- Stored headers ------------------------------------------------------------------------------------------------

bool smIsShredded(std::span<const std::byte> start);
// What the first four bytes of a stored object say about its header.
struct StoredHeader {
    std::uint8_t code = 0;
    std::size_t size = 0;
    bool hasMagic = false;
    bool isKnown = false;     // a verb that describes an object
    bool isPlausible = false; // a known verb with a possible length
};
StoredHeader smReadStoredHeader(std::span<const std::byte> start);

// Sends the client an object's stored header, with names and attributes brought up to date. `noData`: the client gets
// the object without data.
[[nodiscard]] bool smSendStoredHeader(SmSession& sess, const Verb& stored, bool& noData);
