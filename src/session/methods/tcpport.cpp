/*
 * Opens the listening ports and turns each accepted connection into a session. The init functions
 * describe a port by a TcpPortKind, and openPort() puts the open port in its slot or, if that
 * fails, in the list of missing ports, which openMissing() tries again at monitor passes. Accepted
 * sockets go through startSession() to a thread of their own. The mutex guards the slots, the
 * missing ports and the kind of the clients' port; ports are opened and closed without it, so code
 * that opened one must check afterwards whether it is still wanted.
 */
#include "kernel/optionchange.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "session/methods/directory.h"
#include "session/methods/ssl.h"
#include "session/methods/tcp.h"
#include "session/methods/tcp_private.h"
#include "session/smmonitor.h"

// ---- One port ------------------------------------------------------------------------------------------------------

static bool startSession(const TcpPortKind& kind, Socket connected)
{
    const std::shared_ptr<TcpConnection> connection = tcpMakeConnection(kind, std::move(connected));
    return startSessionThread([connection, runSession = kind.runSession] {
        // Runs on the session's own thread, because looking up the peer's name can take long and
        // would otherwise delay the start of further sessions.
        connection->prepare();
        const int rc = runSession(connection);
        connection->close();
        return rc;
    });
}

// The number is read from the member, as the parameter is empty after the move. This needs
// acceptor to be declared before number in the class.
TcpPort::TcpPort(std::unique_ptr<Acceptor> started) : acceptor(std::move(started)), number(acceptor->listening().port())
{
}

std::unique_ptr<TcpPort> TcpPort::open(const TcpPortKind& kind, std::int64_t number, bool isTold)
{
    Socket socket;
    if (const int error = socket.listen(static_cast<std::uint16_t>(number))) {
        if (!isTold) outMsgf(kind.unusable, number, fileErrorText(error));
        return nullptr;
    }
    // From here on the number is the one that the socket reports, so the messages and the accept
    // error routine, which copies it, name the real port.
    number = socket.port();
    std::unique_ptr<Acceptor> acceptor = Acceptor::start(
        std::move(socket),
        {"acceptorThread", [kind](Socket connected) { return startSession(kind, std::move(connected)); },
         [number](int error) { outMsgf(TCP_TERM_ACCEPTERR, number, fileErrorText(error)); }, TCP_TERM_NOMEM,
         TCP_THREAD_CREATION});
    if (!acceptor) return nullptr;
    outMsgf(kind.ready, number);
    // A kind that gives the same message twice, as the browser ports do, is announced only once.
    const bool isSaid = kind.readyVersion6.number == kind.ready.number;
    if (!isSaid && acceptor->listening().hasVersion6()) outMsgf(kind.readyVersion6, number);
    return std::unique_ptr<TcpPort>(new TcpPort(std::move(acceptor)));
}

std::shared_ptr<TcpConnection> tcpMakeConnection(const TcpPortKind& kind, Socket socket)
{
    if (kind.tls) return std::make_shared<SslConnection>(std::move(socket), kind);
    return std::make_shared<TcpConnection>(std::move(socket), kind.methodName, kind.isClientPort);
}

// ---- All ports -----------------------------------------------------------------------------------------------------

enum PortSlot { clients, admins, sslClients, sslAdmins, browsers, sslBrowsers, portCount };

static PkMutex mutex{"TCP ports"};
static std::array<std::unique_ptr<TcpPort>, portCount> ports GUARDED_BY(mutex);
static std::optional<TcpPortKind> clientKind GUARDED_BY(mutex); // none while TCP/IP is not started

namespace
{
struct MissingPort {
    int slot;
    TcpPortKind kind;
    std::int64_t number;
};
} // namespace
static std::vector<MissingPort> missing GUARDED_BY(mutex);
// The result tells whether the slot was still waiting for a port, which openMissing() uses to
// notice that it is no longer wanted.
static bool stopMissing(int slot) REQUIRES(mutex)
{
    return std::erase_if(missing, [slot](const MissingPort& one) { return one.slot == slot; }) > 0;
}

// Puts the port in the slot. The result is the previous port: it closes when the caller drops it, without the mutex.
static std::unique_ptr<TcpPort> put(int slot, std::unique_ptr<TcpPort> port)
{
    const Locked locked(mutex);
    std::swap(ports[static_cast<std::size_t>(slot)], port);
    return port;
}

static void openPort(int slot, const TcpPortKind& kind, std::int64_t number)
{
    if (std::unique_ptr<TcpPort> port = TcpPort::open(kind, number)) {
        put(slot, std::move(port));
        return;
    }
    smMonitorSoon();
    const Locked locked(mutex);
    missing.push_back({slot, kind, number});
}

static void openMissing()
{
    std::vector<MissingPort> wanted;
    {
        const Locked locked(mutex);
        // Works on a copy, so that the mutex is free while the ports are opened.
        wanted = missing;
    }
    for (const MissingPort& one : wanted) {
        std::unique_ptr<TcpPort> port = TcpPort::open(one.kind, one.number, true);
        if (!port) smMonitorSoon();
        const Locked locked(mutex);
        // Meanwhile tcpHalt() or tcpSetNewPort() may have taken the slot off the list. Then the
        // port just opened stays out of the slots and closes at the end of this round, after the
        // mutex is released, since port is declared before locked.
        if (port && stopMissing(one.slot)) std::swap(ports[static_cast<std::size_t>(one.slot)], port);
    }
}
// Initializing this constant registers openMissing() at program start; the value itself only makes
// that possible.
static const bool isTriedAgain = (smAtMonitorPass(openMissing), true);

// With port 4000 and administrators' port 0 or 4000, one port serves both and isClientPort stays
// without a value. With 4000 and 4001, the first becomes a port for clients only, and the second
// goes to the next slot, so each administrators' slot must directly follow its clients' slot in
// PortSlot.
static void openPorts(PortSlot first, std::int64_t port, std::int64_t adminPort, TcpPortKind& forClients,
                      const TcpPortKind& forAdmins)
{
    const bool hasAdminPort = adminPort && adminPort != port;
    if (hasAdminPort) forClients.isClientPort = true;
    if (port) openPort(first, forClients, port);
    if (hasAdminPort) openPort(first + 1, forAdmins, adminPort);
}

void tcpInit()
{
    smRegisterCommMethod(commTcp, tcpOpen);
    TcpPortKind forClients{tcpMethodName,    {}, smExecuteSession, TCP_DRIVER_READY, TCP_V6_DRIVER_READY,
                           TCP_INIT_BINDERR, {}};
    const TcpPortKind forAdmins{
        tcpMethodName,         false, smExecuteSession, TCPADMIN_DRIVER_READY, TCPADMIN_V6_DRIVER_READY,
        TCP_ADMININIT_BINDERR, {}};
    openPorts(clients, platformOptions.tcpPort, platformOptions.tcpAdminPort, forClients, forAdmins);
    {
        // Stored only after openPorts(), which may have set isClientPort, so that a port moved
        // later serves the same peers as the first one.
        const Locked locked(mutex);
        clientKind = forClients;
    }
    optOnChange(platformOptions.tcpPort, tcpSetNewPort);
}

void sslTcpInit()
{
    const std::int64_t port = platformOptions.sslTcpPort, adminPort = platformOptions.sslTcpAdminPort;
    if (!platformOptions.sslCiphersV3.get().empty()) outMsgf(SSLTCP_V3_CIPHERS_UNUSED);
    // Without a port to open, the TLS environment is not needed and not opened.
    if (!port && !adminPort) return;
    const std::shared_ptr<const TlsContext> tls = sslEnviroOpen();
    if (!tls) return;
    TcpPortKind forClients{sslMethodName,    {}, smExecuteSession, SSLTCP_DRIVER_READY, SSLTCP_V6_DRIVER_READY,
                           TCP_INIT_BINDERR, tls};
    const TcpPortKind forAdmins{
        sslMethodName,         false, smExecuteSession, SSLTCPADMIN_DRIVER_READY, SSLTCPADMIN_V6_DRIVER_READY,
        TCP_ADMININIT_BINDERR, tls};
    openPorts(sslClients, port, adminPort, forClients, forAdmins);
}

static void openBrowserPort(PortSlot slot, const char* name, std::int64_t port, std::shared_ptr<const TlsContext> tls)
{
    const TcpPortKind kind{
        name, false, smExecuteSession, HTTP_DRIVER_READY, HTTP_DRIVER_READY, HTTP_INIT_BINDERR, std::move(tls)};
    openPort(slot, kind, port);
}

void httpInit() { openBrowserPort(browsers, "HTTP", platformOptions.httpPort, nullptr); }

void httpsInit()
{
    if (const std::shared_ptr<const TlsContext> tls = sslEnviroOpen())
        openBrowserPort(sslBrowsers, "HTTPS", platformOptions.httpsPort, tls);
}

void tcpHalt()
{
    {
        const Locked locked(mutex);
        // Cleared before the slots are emptied: a thread that is just opening a port then finds
        // that it is no longer wanted, and does not fill a slot that was already emptied here.
        clientKind.reset();
        missing.clear();
    }
    // Dropping the result of put() closes the port, without the mutex.
    for (int slot = 0; slot < portCount; slot++) put(slot, nullptr);
}

int tcpSetNewPort(std::int64_t number)
{
    std::optional<TcpPortKind> kind;
    {
        const Locked locked(mutex);
        if (ports[clients] && ports[clients]->number == number) return 0;
        kind = clientKind;
    }
    if (!kind) return 0; // the new port is used from the next start on
    // The new port is opened before the old one is given up, so a failure leaves the old one
    // working.
    std::unique_ptr<TcpPort> port = TcpPort::open(*kind, number);
    if (!port) return -1;
    const Locked locked(mutex);
    if (clientKind) std::swap(ports[clients], port); // otherwise the ports were closed meanwhile
    // Ends further attempts at the earlier number, which would otherwise replace the new port once
    // they succeed. The old port, now in port, closes after the mutex is released.
    stopMissing(clients);
    smAdFollowPort(number);
    return 0;
}
