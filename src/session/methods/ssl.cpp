// Enciphered connections. Data is sent in full records where possible.
#include "session/methods/ssl.h"

#include "kernel/strings.h"
#include "messages/session.h"
#include "output/instrument.h"
#include "output/trace.h"
#include "session/smunauthenticated.h"

// Takes the newest keys and shares their ownership, so a later renewal cannot destroy the context
// that `tls` uses.
SslConnection::SslConnection(Socket connected, const TcpPortKind& kind)
    : TcpConnection(std::move(connected), kind.methodName, kind.isClientPort), context(sslRenewed(kind.tls)),
      tls(*context, socket.number())
{
}

// Sends a browser that asks for http:// to https://.
static void redirectToHttps(Socket& socket)
{
    std::string request(8192, 0);
    request.resize(socket.receiveNow(std::as_writable_bytes(std::span(request))));
    static constexpr std::string_view field = "\r\nhost: ";
    const std::size_t at = strLower(request).find(field);
    if (at == std::string::npos) return;
    const std::size_t host = at + field.size();
    const std::string answer = "HTTP/1.0 303 See Other\r\nLocation: https://" +
                               request.substr(host, request.find('\r', host) - host) + "/\r\n\r\n";
    (void)socket.send(std::as_bytes(std::span(answer)));
}

bool SslConnection::begin(std::uint32_t number)
{
    sessNum = number;
    const std::string error = tls.handshake(commTimeoutMilliseconds());
    TRACE(TCPINFO, "TLS of session %u: %s", number, (error.empty() ? tls.cipher() : error).c_str());
    const bool isWeb = std::string_view(methodName()) == "HTTPS";
    // Tested before the message below, so a browser that speaks plain HTTP is redirected and not
    // reported as a failed handshake.
    if (isWeb && error == tlsPlainHttp) {
        redirectToHttps(socket);
        return false;
    }
    if (!error.empty() && !isAborted) smTell(SSLTCP_SOC_INIT_ERROR, sessNum, error);
    if (error.empty() && !isWeb) tellCipher();
    return error.empty();
}

void SslConnection::tellCipher() { smTell(SSLTCP_CONNECT_SPECS, sessNum, tls.protocol(), tls.cipher()); }

void SslConnection::close()
{
    // TLS must say its goodbye first, because abort() shuts the socket down for sending.
    if (!isAborted) tls.shutdown();
    abort();
}

bool SslConnection::send(std::span<const std::byte> data)
{
    if (isAborted || !canSend) return false;
    if (data.size() > collected.room()) { // fills the collected record, and sends further records without a copy
        // With 10000 bytes collected, a send of 40000 first adds 6384 to fill the record and
        // flushes it. Of the other 33616 bytes, 32768 go out directly as two records, and 848 are
        // collected. If nothing is collected, `head` is 0 and whole records go straight from
        // `data`.
        const std::size_t head = collected.end ? collected.room() : 0;
        collected.add(data.first(head));
        data = data.subspan(head);
        const std::size_t whole = data.size() - data.size() % SocketBuffer::size;
        if (!flush() || (whole && !write(data.first(whole), {}))) return false;
        data = data.subspan(whole);
    }
    // After the branch above, the buffer is empty and the rest is shorter than a record, so it
    // fits.
    collected.add(data);
    return true;
}

// The second span is ignored, so callers must leave it empty, as flush() and send() do. Errors
// that follow an abort are not reported, here and in read().
bool SslConnection::write(std::span<const std::byte> data, std::span<const std::byte>)
{
    const Instrumented timing(instrSslSend, data.size());
    const std::string error = tls.write(data);
    if (!error.empty() && !isAborted) smTell(SSLTCP_WRITE_ERROR, sessNum, error);
    return canSend = error.empty();
}

// Fills only `data`, never the space for further bytes, so receiveSome() finds nothing to keep in
// `ahead`.
std::size_t SslConnection::read(std::span<std::byte> data, std::span<std::byte>)
{
    Instrumented timing(instrSslReceive);
    std::size_t got = 0;
    const std::string error = tls.read(data, got);
    if (!error.empty() && !isAborted) smTell(SSLTCP_READ_ERROR, sessNum, error);
    timing.bytes = got;
    return got;
}
