// Connections, as sessions use them whatever method carries them, and the methods that make them. A method accepts
// connections and runs smExecuteSession for each on a thread of its own; outbound ones it opens when the session
// manager asks.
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

// One connection. Its session's thread calls everything; abort and hasPeer may come from any thread, also while
// the others wait. Each owner holds a share: the last one that lets go closes the connection.
class smConnection
{
public:
    virtual ~smConnection() = default;

    virtual const char* methodName() const = 0; // at most 15 characters: "Tcp/Ip", "SSL", "Named Pipe", ...
    // Before anything is sent or received. False: the peer does not speak as it must, which has been reported.
    [[nodiscard]] virtual bool begin(std::uint32_t /*sessNum*/) { return true; }

    // False: the connection is broken. Small pieces are collected until the next flush or receive.
    [[nodiscard]] virtual bool send(std::span<const std::byte> data) = 0;
    // Large pieces, one behind the other, with as few calls of the system as the method allows.
    [[nodiscard]] virtual bool sendAll(std::span<const std::span<const std::byte>> pieces)
    {
        for (const std::span<const std::byte> piece : pieces)
            if (!send(piece)) return false;
        return true;
    }
    [[nodiscard]] virtual bool receive(std::span<std::byte> data) = 0; // all of it
    [[nodiscard]] virtual bool flush() = 0;
    // Some bytes, at least one, for peers whose requests have no length; 0: broken or at its end.
    [[nodiscard]] virtual std::size_t receiveSome(std::span<std::byte> data) = 0;
    virtual void abort() = 0; // wakes the waiting thread; every later call fails; a second abort does nothing
    virtual bool hasPeer() const { return true; } // false: it has gone; for sessions that only ever send
    // The same for the session's thread, while it waits for something else. What the peer has sent is read and kept
    // meanwhile, since the end of the connection shows only behind it.
    virtual bool awaitsPeer() { return hasPeer(); }

    virtual bool isClosed() const { return false; } // by the other side, as far as that can be told without waiting
    virtual PeerAddress peer() const { return {}; } // by its name, if it has one
    virtual std::string peerDigits() const { return {}; } // its address in digits; empty: the method has none
    // Whether the method itself has proved who the peer is; nothing: it cannot tell, and the peer needs a password.
    virtual std::optional<bool> authorize(std::string_view /*id*/, std::string_view /*owner*/) { return {}; }
    virtual bool isRemote() const { return false; }                 // comes from another machine
    virtual std::optional<bool> onClientPort() const { return {}; } // nothing: the method knows no ports
};
using Connection = std::shared_ptr<smConnection>;

// Runs a whole session on the calling thread. 0, or 3 when there is no memory for one.
int smExecuteSession(const Connection& connection);

// ---- Outbound connections ------------------------------------------------------------------------------------------

enum CommMethod : int { commTcp = 1 }; // fixed: stored with server definitions

// Opens a connection to an address; null after a message that says what is wrong.
using CommOpen = Connection (*)(const std::string& highAddress, const std::string& lowAddress);

bool smIsCommMethodRegistered(CommMethod method);
int smRegisterCommMethod(CommMethod method, CommOpen open); // again: the new routine counts; 3: there are seven already
int smDeregisterCommMethod(CommMethod method);              // 2: not registered
// 0, 2 when the method is not registered, or 1 when it could not connect.
int smCallCommOpen(CommMethod method, const std::string& highAddress, const std::string& lowAddress,
                   Connection& opened);
