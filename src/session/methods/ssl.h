// Enciphered connections, and what they have in common: the server's certificate and the ciphers that it accepts.
#pragma once

#include "command/admanswer.h"
#include "session/methods/tcp_private.h"

// Opens the server's key database for enciphered connections; null after a message.
std::shared_ptr<const TlsContext> sslEnviroOpen();
// Reads the key database again, since its certificate can have been renewed. If the new one cannot be used, that is
// reported, and the old one stays.
void sslRenew();
// What a new connection takes: `opened`, or what sslRenew has read since.
std::shared_ptr<const TlsContext> sslRenewed(const std::shared_ptr<const TlsContext>& opened);
// Gives the key database that an administrator has set for the server. Without one the server makes its own.
using SslKeyringSource = AdmAnswer (*)(std::string& file, std::string& password);
void sslSetKeyringSource(SslKeyringSource source);

class SslConnection : public TcpConnection
{
public:
    SslConnection(Socket socket, const TcpPortKind& kind);

    bool begin(std::uint32_t sessNum) override; // the handshake
    bool send(std::span<const std::byte> data) override;
    bool sendAll(std::span<const std::span<const std::byte>> pieces) override { return smConnection::sendAll(pieces); }
    void close() override;
    void tellCipher(); // logs the cipher; called for only some of a browser's many connections

private:
    bool write(std::span<const std::byte> data, std::span<const std::byte> more) override;
    std::size_t read(std::span<std::byte> data, std::span<std::byte> ahead) override;
    std::size_t readNow(std::span<std::byte> data) override { return tls.readNow(data); }

    const std::shared_ptr<const TlsContext> context;
    TlsConnection tls;
};
