/*
 * Sets up a TCP connection in two steps: the constructor takes over the socket, and prepare() then
 * records who the peer is and applies the socket options.
 */
#include "session/methods/tcp.h"

#include "kernel/options.h"
#include "messages/session.h"
#include "session/methods/tcp_private.h"
#include "session/smunauthenticated.h"

TcpConnection::TcpConnection(Socket socket, const char* methodName, std::optional<bool> isClientPort)
    : SocketConnection(std::move(socket),
                       {TraceClass::TCPINFO, TraceClass::TCPERROR, instrNetworkSend, instrNetworkReceive}),
      itsMethodName(methodName), isClientPort(isClientPort)
{
}

void TcpConnection::prepare(const std::string& host)
{
    static constexpr std::size_t longestName = 64; // displays and tables have no more room
    static constexpr int silentSeconds = 300;
    const SocketPeer peer = socketPeer(socket);
    const std::string name = host.empty() && options.dnsLookup ? socketPeerName(socket) : host;
    // A missing name, or one of more than 64 characters, gives way to the peer's address.
    itsPeer = {name.empty() || name.size() > longestName ? peer.address : name, peer.port};
    itsAddress = peer.address;
    isFromHere = peer.address == socketOwnAddress(socket);
    (void)socket.setKeepAlive(silentSeconds);
    // An option that cannot be set is reported at most; the connection goes on without it, so
    // prepare() has no result.
    if (platformOptions.tcpNoDelay && socket.setNoDelay() != 0) smTell(TCP_NODELAY_FAIL, peer.address);
    const auto windowSize = static_cast<int>(platformOptions.tcpWindowSizeBytes);
    if (windowSize > 0 && socket.setBufferSizes(windowSize) != 0)
        smTell(TCP_WINDOWSIZE_BUFFER, windowSize, 0, peer.address);
}
