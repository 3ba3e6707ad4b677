// The connections and ports of the network methods.
#pragma once

#include <optional>

#include "platform/tls.h"
#include "session/methods/acceptor.h"
#include "session/methods/socketconnection.h"

inline constexpr const char* tcpMethodName = "Tcp/Ip";
inline constexpr const char* sslMethodName = "SSL";

class TcpConnection : public SocketConnection
{
public:
    TcpConnection(Socket socket, const char* methodName, std::optional<bool> isClientPort);

    const char* methodName() const override { return itsMethodName; }
    PeerAddress peer() const override { return itsPeer; }
    std::string peerDigits() const override { return itsAddress; }
    bool isRemote() const override { return !isFromHere; }
    std::optional<bool> onClientPort() const override { return isClientPort; }

    // Sets the socket's options, and finds the peer's name unless the caller gives it. Called before the first use.
    void prepare(const std::string& host = {});

private:
    const char* const itsMethodName;
    const std::optional<bool> isClientPort;
    PeerAddress itsPeer;
    std::string itsAddress;
    bool isFromHere = false;
};

struct TcpPortKind {
    const char* methodName;
    std::optional<bool> isClientPort; // true: for clients; false: for administrators; nothing: for both
    int (*runSession)(const Connection&);
    Message<Int> ready, readyVersion6;
    Message<Int, Text> unusable;
    std::shared_ptr<const TlsContext> tls = nullptr; // null: nothing is enciphered
};

// An open port. Its destructor closes the port.
class TcpPort
{
public:
    // Opens a port; null after a message. With isTold, a port that cannot be used is not reported again.
    static std::unique_ptr<TcpPort> open(const TcpPortKind& kind, std::int64_t port, bool isTold = false);

    const std::unique_ptr<Acceptor> acceptor;
    const std::uint16_t number;

private:
    explicit TcpPort(std::unique_ptr<Acceptor> acceptor);
};
std::shared_ptr<TcpConnection> tcpMakeConnection(const TcpPortKind& kind, Socket socket);
