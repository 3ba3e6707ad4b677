// TLS with the crypto library. Its calls never wait, so they are made under the connection's mutex.
#include "platform/tls.h"

#include <fcntl.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <poll.h>

#include <algorithm>
#include <cerrno>

#include "platform/certificate.h"
#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/file.h"

// Defined here because the header only forward-declares the library's types.
void TlsContext::Free::operator()(ssl_ctx_st* context) const { SSL_CTX_free(context); }
void TlsConnection::Free::operator()(ssl_st* connection) const { SSL_free(connection); }

namespace
{
struct Reason {
    int code;
    const char* text;
};
} // namespace
static constexpr Reason reasons[] = {
    {SSL_R_UNEXPECTED_EOF_WHILE_READING, "the connection broke off"},
    {SSL_R_WRONG_VERSION_NUMBER, "the other side does not speak TLS"},
    {SSL_R_HTTP_REQUEST, tlsPlainHttp},
    {SSL_R_UNSUPPORTED_PROTOCOL, "the other side knows only old versions of TLS"},
    {SSL_R_TLSV1_ALERT_PROTOCOL_VERSION, "the two sides have no version of TLS in common"},
    {SSL_R_NO_SHARED_CIPHER, "the two sides have no cipher in common"},
    {SSL_R_SSLV3_ALERT_HANDSHAKE_FAILURE, "the two sides have no cipher in common"},
    {SSL_R_PEER_DID_NOT_RETURN_A_CERTIFICATE, "the other side has no certificate"},
    {SSL_R_TLSV13_ALERT_CERTIFICATE_REQUIRED, "the other side wants a certificate"},
    {SSL_R_TLSV1_ALERT_UNKNOWN_CA, "the other side does not trust our certificate"},
    {SSL_R_SSLV3_ALERT_BAD_CERTIFICATE, "the other side does not trust our certificate"},
};

// The oldest error in the library's queue is the cause of the others.
static std::string libraryError()
{
    // Reads the error without removing it. The queue must be cleared before the failing call, as
    // open and repeat do, or a stale error would pass for the cause.
    const unsigned long code = ERR_peek_error();
    if (ERR_SYSTEM_ERROR(code)) return fileErrorText(ERR_GET_REASON(code));
    for (const Reason& reason : reasons)
        if (ERR_GET_LIB(code) == ERR_LIB_SSL && ERR_GET_REASON(code) == reason.code) return reason.text;
    const char* const text = ERR_reason_error_string(code);
    return text ? text : "error " + std::to_string(code);
}

// Allows only TLS versions for which the list has ciphers.
static bool setCiphers(SSL_CTX* context, const std::string& ciphers)
{
    static constexpr const char* safe = "ECDHE+AESGCM:ECDHE+CHACHA20";
    // This narrows only the ciphers of TLS 1.2; version 1.3 keeps the library's own suites, and
    // both versions stay allowed.
    if (ciphers.empty()) return SSL_CTX_set_cipher_list(context, safe);
    std::string ofVersion2, ofVersion3;
    // Splits the list because the library takes the suites of TLS 1.3 through a call of their own.
    // With TLS_AES_128_GCM_SHA256:ECDHE-RSA-AES128-GCM-SHA256 each list gets one name and both
    // versions stay allowed; with the first name alone the minimum rises to 1.3.
    for (std::size_t begin = 0, end; begin < ciphers.size(); begin = end + 1) {
        // At the last name find returns npos, which the minimum turns into the end of the text.
        end = std::min(ciphers.find(':', begin), ciphers.size());
        const std::string name = ciphers.substr(begin, end - begin);
        std::string& list = name.starts_with("TLS_") ? ofVersion3 : ofVersion2;
        list += (list.empty() ? "" : ":") + name;
    }
    if (ofVersion2.empty()) SSL_CTX_set_min_proto_version(context, TLS1_3_VERSION);
    if (ofVersion3.empty()) SSL_CTX_set_max_proto_version(context, TLS1_2_VERSION);
    return (ofVersion2.empty() || SSL_CTX_set_cipher_list(context, ofVersion2.c_str())) &&
           (ofVersion3.empty() || SSL_CTX_set_ciphersuites(context, ofVersion3.c_str()));
}

static bool setCertificate(SSL_CTX* context, const TlsSettings& settings)
{
    const auto givePassword = [](char* to, int room, int, void* from) { // otherwise the library asks at the terminal
        const std::string& password = *static_cast<const std::string*>(from);
        if (password.empty() || password.size() > static_cast<std::size_t>(room)) return -1;
        std::copy(password.begin(), password.end(), to);
        return static_cast<int>(password.size());
    };
    // The library gets only a pointer to this copy, so the pointer is taken back before the copy
    // is wiped and goes out of scope.
    std::string password = settings.keyPassword;
    SSL_CTX_set_default_passwd_cb(context, givePassword);
    SSL_CTX_set_default_passwd_cb_userdata(context, &password);
    // The certificate comes first, so that the library can refuse a key that does not belong to
    // it.
    const bool isGood = SSL_CTX_use_certificate_chain_file(context, settings.certificateFile.c_str()) == 1 &&
                        SSL_CTX_use_PrivateKey_file(context, settings.keyFile.c_str(), SSL_FILETYPE_PEM) == 1;
    SSL_CTX_set_default_passwd_cb_userdata(context, nullptr);
    wipeMemory(std::as_writable_bytes(std::span(password)));
    return isGood;
}

static bool setTrusted(SSL_CTX* context, const std::string& file)
{
    // Makes a server demand a certificate from its clients; without a trusted file it does not ask
    // for one.
    SSL_CTX_set_verify(context, SSL_VERIFY_PEER | SSL_VERIFY_FAIL_IF_NO_PEER_CERT, nullptr);
    // With this flag a chain may end at any certificate in the file, even one that is not a
    // self-signed root.
    return X509_VERIFY_PARAM_set_flags(SSL_CTX_get0_param(context), X509_V_FLAG_PARTIAL_CHAIN) &&
           SSL_CTX_load_verify_file(context, file.c_str());
}

// The caller sets isServer first, because it chooses the method. After a later error the context
// stays allocated but incompletely set up, so only an empty result permits its use.
std::string TlsContext::open(const TlsSettings& settings)
{
    static constexpr int securityLevel = 2; // excludes weak keys and checksums
    ERR_clear_error();
    context.reset(SSL_CTX_new(isServer ? TLS_server_method() : TLS_client_method()));
    SSL_CTX* const made = context.get();
    if (!made) return "TLS cannot be used: " + libraryError();
    // Must precede setCiphers, which may raise the minimum to 1.3.
    SSL_CTX_set_min_proto_version(made, TLS1_2_VERSION);
    // Must precede the loading of the certificate, which the library measures against this level.
    SSL_CTX_set_security_level(made, securityLevel);
    SSL_CTX_set_options(made, SSL_OP_NO_RENEGOTIATION | SSL_OP_NO_COMPRESSION | SSL_OP_NO_TICKET);
    SSL_CTX_set_session_cache_mode(made, SSL_SESS_CACHE_OFF);
    // SSL_OP_NO_TICKET alone does not keep a TLS 1.3 server from sending tickets.
    SSL_CTX_set_num_tickets(made, 0);
    // A write may now succeed with only part of the data, which is why TlsConnection::write loops.
    SSL_CTX_set_mode(made, SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    if (!setCiphers(made, settings.ciphers)) return "None of the ciphers " + settings.ciphers + " can be used";
    if (!settings.certificateFile.empty() && !setCertificate(made, settings))
        return "The certificate " + settings.certificateFile + " cannot be used with the key " + settings.keyFile +
               ": " + libraryError();
    if (!settings.trustedFile.empty() && !setTrusted(made, settings.trustedFile))
        return "The trusted certificates " + settings.trustedFile + " cannot be used: " + libraryError();
    return {};
}

std::string TlsContext::openServer(const TlsSettings& settings)
{
    isServer = true;
    // Only the certificate file is looked for: if it exists without its key, nothing is made and
    // open returns the error.
    if (!fileExists(settings.certificateFile))
        if (const std::string error = certificateMake(settings.certificateFile, settings.keyFile); !error.empty())
            return "No certificate can be made: " + error;
    return open(settings);
}

int TlsContext::daysLeft() const
{
    int days = 0, seconds = 0;
    const std::unique_ptr<ASN1_TIME, void (*)(ASN1_TIME*)> now(ASN1_TIME_set(nullptr, clockSeconds()), ASN1_TIME_free);
    const ASN1_TIME* const end = X509_get0_notAfter(SSL_CTX_get0_certificate(context.get()));
    if (!now || !ASN1_TIME_diff(&days, &seconds, now.get(), end)) return 0;
    // The library rounds towards zero: 12 hours past the end are 0 days and -43,200 seconds, which
    // must still count as expired. 12 hours before the end give 0.
    return days == 0 && seconds < 0 ? -1 : days;
}

std::string TlsContext::openClient(const TlsSettings& settings)
{
    isServer = false;
    if (settings.trustedFile.empty()) return "Without trusted certificates nobody can tell who answers";
    return open(settings);
}

TlsConnection::TlsConnection(const TlsContext& context, int socket)
    : socket(socket), isServer(context.isServer), connection(SSL_new(context.context.get()))
{
    // On a blocking socket a library call could wait while it holds the mutex and so keep the
    // other thread out.
    fcntl(socket, F_SETFL, fcntl(socket, F_GETFL) | O_NONBLOCK);
    // A missing connection object is reported later, by the first call that goes through repeat.
    if (!connection) return;
    SSL_set_fd(connection.get(), socket);
    isServer ? SSL_set_accept_state(connection.get()) : SSL_set_connect_state(connection.get());
}

TlsConnection::~TlsConnection() = default;

// False: the time is over.
static bool waitForSocket(int socket, short events, std::uint64_t untilMonotonicNs)
{
    static constexpr std::uint64_t millisecond = 1'000'000;
    const std::uint64_t now = clockMonotonicNs();
    if (untilMonotonicNs && now >= untilMonotonicNs) return false;
    pollfd wanted{socket, events, 0};
    // Adding 1 rounds up: with 0.4 ms left, poll waits 1 ms instead of returning at once in a busy
    // loop. Its result is not needed, since after a timeout or a signal the caller simply tries
    // again and the check above ends the wait.
    poll(&wanted, 1, untilMonotonicNs ? static_cast<int>((untilMonotonicNs - now) / millisecond + 1) : -1);
    return true;
}

static std::string errorText(const SSL* connection, int reason, int systemError)
{
    // Asked first because the library's own error would say only that the verification failed, not
    // why.
    const long verified = SSL_get_verify_result(connection);
    if (verified != X509_V_OK)
        return std::string("the other side's certificate is not trusted: ") + X509_verify_cert_error_string(verified);
    if (reason != SSL_ERROR_SYSCALL) return libraryError();
    // Without a system error, the other side closed the socket without ending TLS properly.
    return systemError ? fileErrorText(systemError) : "the connection broke off";
}

// Makes the call until it succeeds, fails for good or the time is over; 0 sets no limit. The mutex
// is held for one attempt at a time and free during the wait, so a waiting reader does not stop a
// writer. The call must return a positive number on success and may run several times.
template <typename Call> std::string TlsConnection::repeat(const Call& call, std::uint64_t untilMonotonicNs)
{
    for (;;) {
        short events = 0;
        {
            const Locked lock(mutex);
            if (!connection) return "TLS cannot be used";
            // SSL_get_error also looks at this thread's error queue, so a leftover error would
            // distort its answer.
            ERR_clear_error();
            errno = 0;
            const int rc = call(connection.get());
            // Saved at once, before further library calls can change errno.
            const int systemError = errno;
            if (rc > 0) return {};
            const int reason = SSL_get_error(connection.get(), rc);
            if (reason != SSL_ERROR_WANT_READ && reason != SSL_ERROR_WANT_WRITE) {
                isBroken = true;
                return errorText(connection.get(), reason, systemError);
            }
            events = reason == SSL_ERROR_WANT_READ ? POLLIN : POLLOUT;
        }
        if (!waitForSocket(socket, events, untilMonotonicNs)) return "the other side did not answer in time";
    }
}

// Checks whether the certificate is for this host, unless the certificate itself is trusted.
std::string TlsConnection::checkHost(const std::string& host)
{
    const Locked lock(mutex);
    // A verified chain of one certificate means that the other side's own certificate is in the
    // trusted file, so its names do not matter. A server does not check its clients' names.
    if (isServer || sk_X509_num(SSL_get0_verified_chain(connection.get())) == 1) return {};
    X509* const certificate = SSL_get0_peer_certificate(connection.get());
    // Only 1 is a match; the library returns 0 for none and negative numbers for errors.
    if (X509_check_host(certificate, host.c_str(), host.size(), 0, nullptr) == 1) return {};
    if (X509_check_ip_asc(certificate, host.c_str(), 0) == 1) return {};
    return "the other side's certificate is not for " + host;
}

std::string TlsConnection::handshake(std::uint32_t milliseconds, const std::string& host)
{
    // The product needs 64 bits: in 32 bits it would overflow from 4295 ms on. The limit covers
    // all attempts together, not each one.
    const std::uint64_t until = clockMonotonicNs() + milliseconds * std::uint64_t{1'000'000};
    const std::string error = repeat(SSL_do_handshake, until);
    // The check needs the verified chain, which exists only after a successful handshake.
    return error.empty() ? checkHost(host) : error;
}

std::string TlsConnection::read(std::span<std::byte> buffer, std::size_t& got)
{
    got = 0;
    return repeat([&](SSL* from) {
        const int rc = SSL_read_ex(from, buffer.data(), buffer.size(), &got);
        // A proper end of the data makes SSL_read_ex return 0. It is turned into success here, so
        // that repeat returns no error and got stays 0.
        return rc || SSL_get_error(from, rc) == SSL_ERROR_ZERO_RETURN;
    });
}

std::size_t TlsConnection::readNow(std::span<std::byte> buffer)
{
    std::size_t got = 0;
    const Locked lock(mutex);
    ERR_clear_error();
    if (connection) SSL_read_ex(connection.get(), buffer.data(), buffer.size(), &got);
    return got;
}

// Waits without a time limit. The mutex is free between the parts, so two writing threads could
// mix their data.
std::string TlsConnection::write(std::span<const std::byte> data)
{
    std::string error;
    while (!data.empty() && error.empty()) {
        std::size_t written = 0;
        error = repeat([&](SSL* to) { return SSL_write_ex(to, data.data(), data.size(), &written); });
        // After an error written is still 0, so the data stays as it is and the error ends the
        // loop.
        data = data.subspan(written);
    }
    return error;
}

void TlsConnection::shutdown()
{
    const Locked lock(mutex);
    // The library forbids SSL_shutdown after a fatal error. The call does not wait for the other
    // side's answer.
    if (connection && !isBroken) SSL_shutdown(connection.get());
}

std::string TlsConnection::protocol()
{
    const Locked lock(mutex);
    return SSL_get_version(connection.get());
}

std::string TlsConnection::cipher()
{
    const Locked lock(mutex);
    return SSL_get_cipher_name(connection.get());
}
