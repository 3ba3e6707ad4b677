// Two sessions at the ends of one connection, and the verbs between them.
#pragma once

#include <initializer_list>

#include "kernel/options.h"
#include "session/session.h"
#include "session/verbs/verbs.h"
#include "support/memoryconnection.h"

// Whatever one session sends through its connection, the other can receive, without a network or a
// second process. The ends are also kept here, so that a test can reach them directly.
struct SessionPair {
    SessionPair()
    {
        std::tie(clientEnd, serverEnd) = MemoryConnection::pair();
        client.connection = clientEnd;
        server.connection = serverEnd;
        client.isOutbound = true;
        server.kind = SessionKind::node;
        setCrc(CrcMode::off);
        options.verbCheck = false; // test verbs have no valid fields
    }
    // Both ends change together, since sender and receiver must agree on whether a verb carries a
    // checksum.
    void setCrc(CrcMode mode) { client.crcMode = server.crcMode = mode; }

    MemoryConnection::Ptr clientEnd, serverEnd;
    SmSession client{1}, server{2};
};

// Builds a whole verb: a header whose size depends on the code, then a body with a pattern that
// does not repeat every 256 bytes. The length in the header covers both.
inline std::vector<std::byte> testVerb(std::uint32_t code, std::size_t bodySize)
{
    const std::size_t headerSize = verbHeaderSize(code);
    std::vector<std::byte> verb(headerSize + bodySize);
    for (std::size_t i = 0; i < bodySize; i++) verb[headerSize + i] = static_cast<std::byte>(i * 7 + i / 251);
    verbWriteHeader(verb.data(), code, verb.size());
    return verb;
}

inline std::vector<std::byte> testBytes(std::initializer_list<int> values)
{
    std::vector<std::byte> bytes;
    for (const int value : values) bytes.push_back(static_cast<std::byte>(value));
    return bytes;
}

// The copy stays valid when the buffer behind the span is used again.
inline std::vector<std::byte> copyOf(std::span<const std::byte> bytes) { return {bytes.begin(), bytes.end()}; }
