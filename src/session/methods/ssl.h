// Enciphered connections, and the server's certificate.
#pragma once

#include "accounts/answer.h"
#include "session/methods/tcp_private.h"

// Opens the server's key database; null after a message.
std::shared_ptr<const TlsContext> sslEnviroOpen();
// Reads the key database again. If its certificate cannot be used, that is reported, and the old one stays.
void sslRenew();
// What a new connection takes: `opened`, or what sslRenew has read since.
std::shared_ptr<const TlsContext> sslRenewed(const std::shared_ptr<const TlsContext>& opened);
// Gives the key database that an administrator has set for the server.
using SslKeyringSource = AdmAnswer (*)(std::string& file, std::string& password);
void sslSetKeyringSource(SslKeyringSource source);

class SslConnection : public TcpConnection
{
public:
    SslConnection(Socket socket, const TcpPortKind& kind);

    bool begin(std::uint32_t sessNum) override;
    bool send(std::span<const std::byte> data) override;
    bool sendAll(std::span<const std::span<const std::byte>> pieces) override { return SmConnection::sendAll(pieces); }
    void close() override;
    void tellCipher();

private:
    bool write(std::span<const std::byte> data, std::span<const std::byte> more) override;
    std::size_t read(std::span<std::byte> data, std::span<std::byte> ahead) override;
    std::size_t readNow(std::span<std::byte> data) override { return tls.readNow(data); }

    const std::shared_ptr<const TlsContext> context;
    TlsConnection tls;
};
