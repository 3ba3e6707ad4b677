// TLS over a connected socket. Routines that can fail return the text of the error.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>
#include <string>

#include "platform/mutex.h"

struct ssl_ctx_st;
struct ssl_st;

struct TlsSettings { // all files in PEM form
    // This side's own certificate and key. A server makes a self-signed certificate if there is none.
    std::string certificateFile, keyFile;
    // Trusted certificates: the other side must show one of them, or a certificate signed by one. A client needs them.
    std::string trustedFile;
    std::string ciphers; // separated by ":"; empty: all safe ones
    std::string keyPassword{};
};

// Settings that many connections share.
class TlsContext
{
public:
    [[nodiscard]] std::string openServer(const TlsSettings& settings);
    [[nodiscard]] std::string openClient(const TlsSettings& settings);
    int daysLeft() const; // remaining validity of a server's certificate; negative: expired

private:
    friend class TlsConnection;
    struct Free {
        void operator()(ssl_ctx_st* context) const;
    };
    std::string open(const TlsSettings& settings);

    std::unique_ptr<ssl_ctx_st, Free> context;
    bool isServer = false;
};

inline constexpr const char* tlsPlainHttp = "the other side speaks HTTP without TLS";

// One thread may read while another one writes. The caller still owns the socket, which becomes non-blocking, and
// closes it after this object is destroyed. A socket shutdown wakes waiting threads. The process must ignore SIGPIPE.
class TlsConnection
{
public:
    TlsConnection(const TlsContext& context, int socket);
    ~TlsConnection();
    TlsConnection(const TlsConnection&) = delete;
    TlsConnection& operator=(const TlsConnection&) = delete;

    // Must be the first call. A client names the host, for which the server's certificate must be issued.
    [[nodiscard]] std::string handshake(std::uint32_t milliseconds, const std::string& host = {});

    // Waits until some bytes arrive; 0: the other side has ended its data.
    [[nodiscard]] std::string read(std::span<std::byte> buffer, std::size_t& got);
    std::size_t readNow(std::span<std::byte> buffer); // does not wait; 0: no data now, or an error that read returns
    [[nodiscard]] std::string write(std::span<const std::byte> data); // writes all bytes
    void shutdown(); // tells the other side that no more data will come

    std::string protocol();
    std::string cipher();

private:
    struct Free {
        void operator()(ssl_st* connection) const;
    };
    template <typename Call> std::string repeat(const Call& call, std::uint64_t untilMonotonicNs = 0);
    std::string checkHost(const std::string& host);

    const int socket;
    const bool isServer;
    PkMutex mutex{"TLS connection"}; // never held while waiting
    std::unique_ptr<ssl_st, Free> connection GUARDED_BY(mutex);
    bool isBroken GUARDED_BY(mutex) = false;
};
