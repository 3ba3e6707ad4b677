// Connections to other servers.
#include <cerrno>

#include "messages/session.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "session/methods/tcp.h"
#include "session/methods/tcp_private.h"

// Writes exactly one message for an error of tcpTry(); codes without a case of their own go out
// with their error text.
static void reportFailure(const std::string& host, const std::string& port, int error)
{
    switch (error) {
    case socketNoHost:
        return outMsgf(TCP_RESOLVEERR, host);
    case ETIMEDOUT:
        return outMsgf(TCP_TIMEOUTERR, host);
    case ECONNREFUSED:
        return outMsgf(TCP_CONNECT_REFUSED, host);
    case EADDRNOTAVAIL:
        return outMsgf(TCP_CONNECT_NOTAVAIL, host, port);
    case ENETUNREACH:
    case EHOSTUNREACH:
    case EAFNOSUPPORT:
        return outMsgf(TCP_CONNECT_UNREACHABLE, host);
    default:
        return outMsgf(TCP_OUT_SOCKINITERR, host, fileErrorText(error));
    }
}

Connection tcpTry(const std::string& host, const std::string& port, int& error)
{
    Socket socket;
    error = socketConnect(host, port, commTimeoutMilliseconds(), socket);
    // The error is zero exactly when a connection is returned, so callers may test either.
    if (error) return nullptr;
    const auto connection = std::make_shared<TcpConnection>(std::move(socket), tcpMethodName, std::nullopt);
    // Passing the host keeps prepare() from looking up a name for the address, so the peer is
    // shown under the name that the caller used, if that is not too long.
    connection->prepare(host);
    return connection;
}

Connection tcpOpen(const std::string& host, const std::string& port)
{
    int error = 0;
    Connection connection = tcpTry(host, port, error);
    if (error) reportFailure(host, port, error);
    return connection;
}
