// TLS over a connected socket. Each call answers an empty text, or what went wrong, written for the console.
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
    // What this side shows of itself. A server needs both. Where there is no certificate yet, it makes one of its own.
    std::string certificateFile, keyFile;
    // Certificates that the other side must show, or that must vouch for the one that it shows. A client needs them; a
    // server that has them lets nobody else in.
    std::string trustedFile;
    std::string ciphers;       // names with ":" between them; empty: all that are safe today
    std::string keyPassword{}; // of an enciphered key
};

// What many connections have in common. Any thread may make connections of it.
class TlsContext
{
public:
    [[nodiscard]] std::string openServer(const TlsSettings& settings);
    [[nodiscard]] std::string openClient(const TlsSettings& settings);
    int daysLeft() const; // until a server's certificate ends; negative: it has ended

private:
    friend class TlsConnection;
    struct Free {
        void operator()(ssl_ctx_st* context) const;
    };
    std::string open(const TlsSettings& settings);

    std::unique_ptr<ssl_ctx_st, Free> context;
    bool isServer = false;
};

inline constexpr const char* tlsPlainHttp = "the other side speaks HTTP without TLS"; // what a handshake can answer

// One thread may read while another one writes. The socket stays the caller's, who closes it after this is gone; it no
// longer blocks. To wake the threads that wait here, shut the socket down. The process must ignore SIGPIPE.
class TlsConnection
{
public:
    TlsConnection(const TlsContext& context, int socket);
    ~TlsConnection();
    TlsConnection(const TlsConnection&) = delete;
    TlsConnection& operator=(const TlsConnection&) = delete;

    // Before anything else. A client names the host that it wants to reach: a certificate that stands in the trusted
    // file itself is good for any host, all others must be made for this one.
    [[nodiscard]] std::string handshake(std::uint32_t milliseconds, const std::string& host = {});

    // Waits until some bytes are there; 0: the other side has said that no more will come.
    [[nodiscard]] std::string read(std::span<std::byte> buffer, std::size_t& got);
    std::size_t readNow(std::span<std::byte> buffer); // what has come already; 0: nothing, or the next read tells more
    [[nodiscard]] std::string write(std::span<const std::byte> data); // all of it
    void shutdown();                                                  // says that no more will come; never waits

    std::string protocol(); // "TLSv1.3"
    std::string cipher();   // "TLS_AES_256_GCM_SHA384"

private:
    struct Free {
        void operator()(ssl_st* connection) const;
    };
    template <typename Call> std::string repeat(const Call& call, std::uint64_t untilMonotonicNs = 0);
    std::string checkHost(const std::string& host);

    const int socket;
    const bool isServer;
    pkMutex mutex{"TLS connection"}; // never held while waiting
    std::unique_ptr<ssl_st, Free> connection GUARDED_BY(mutex);
    bool isBroken GUARDED_BY(mutex) = false;
};
