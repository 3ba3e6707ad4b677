// The connections of sessions, and the communication methods that make them. A method runs smExecuteSession for each
// connection on a thread of its own.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>

struct PeerAddress { // empty: not known
    std::string address, port;
};

// A connection. Only its session's thread uses it, but any thread may call abort and hasPeer at any time.
class SmConnection
{
public:
    virtual ~SmConnection() = default;

    virtual const char* methodName() const = 0;
    // Called before anything is sent or received. False: no session can begin on this connection.
    [[nodiscard]] virtual bool begin(std::uint32_t /*sessNum*/) { return true; }

    // Sends data. False: the connection is broken. Small pieces can wait for a flush or a receive.
    [[nodiscard]] virtual bool send(std::span<const std::byte> data) = 0;
    // Sends large pieces, one behind the other.
    [[nodiscard]] virtual bool sendAll(std::span<const std::span<const std::byte>> pieces)
    {
        for (const std::span<const std::byte> piece : pieces)
            if (!send(piece)) return false;
        return true;
    }
    [[nodiscard]] bool receive(std::span<std::byte> data) // fills all of `data`
    {
        while (!data.empty()) {
            const std::size_t got = receiveSome(data);
            if (got == 0) return false;
            data = data.subspan(got);
        }
        return true;
    }
    [[nodiscard]] virtual bool flush() = 0;
    // Receives at least one byte. 0: the connection is broken or has ended.
    [[nodiscard]] virtual std::size_t receiveSome(std::span<std::byte> data) = 0;
    virtual void abort() = 0;                     // wakes the waiting thread; the connection sends and receives no more
    virtual bool hasPeer() const { return true; } // false: the peer has gone; bytes that it sent may be left
    // Like hasPeer, for the session's thread while it waits for something else. Bytes that the peer has sent are read
    // and kept.
    virtual bool awaitsPeer() { return hasPeer(); }

    virtual bool isClosed() const { return false; }       // true: nothing more can be received
    virtual PeerAddress peer() const { return {}; }       // the address is the peer's host name, if that is known
    virtual std::string peerDigits() const { return {}; } // the peer's address in digits; empty: none
    // Whether the peer is `id`; nothing: the method cannot tell, and the peer needs a password.
    virtual std::optional<bool> authorize(std::string_view /*id*/, std::string_view /*owner*/) { return {}; }
    virtual bool isRemote() const { return false; }
    // Whether the peer came to the clients' port (true) or the administrators' (false); nothing: one port serves both.
    virtual std::optional<bool> onClientPort() const { return {}; }
};
using Connection = std::shared_ptr<SmConnection>;

// Runs a whole session on the calling thread. 0, or 3: the server halts, and no session began.
int smExecuteSession(const Connection& connection);

// ---- Outbound connections ------------------------------------------------------------------------------------------

enum CommMethod : int { commTcp = 1 }; // fixed: stored with server definitions

// Opens a connection to an address; null after a message.
using CommOpen = Connection (*)(const std::string& highAddress, const std::string& lowAddress);

bool smIsCommMethodRegistered(CommMethod method);
int smRegisterCommMethod(CommMethod method, CommOpen open); // replaces the method's present routine; 3: no room
// 0, 2 when the method is not registered, or 1 when it could not connect.
int smCallCommOpen(CommMethod method, const std::string& highAddress, const std::string& lowAddress,
                   Connection& opened);
