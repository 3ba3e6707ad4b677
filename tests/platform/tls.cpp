/*
 * Tests TLS connections between two ends of a socket pair in one process. The fixture names
 * certificate files in a test folder, opens a context for each side and runs both handshakes at
 * once. An empty string stands for success, other texts tell the reason. Tests then exchange data,
 * or alter certificates through OpenSSL directly to provoke refusals.
 */
#include "platform/tls.h"

#include <openssl/pem.h>
#include <openssl/ssl.h>
#include <openssl/x509v3.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <thread>

#include "platform/certificate.h"
#include "platform/file.h"
#include "support/testfolder.h"

using Answers = std::pair<std::string, std::string>; // of server and client

class Tls : public testing::Test
{
protected:
    Tls()
    {
        signal(SIGPIPE, SIG_IGN);
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
    }
    ~Tls() override
    {
        for (const int socket : sockets) close(socket);
    }

    // Gives just the paths of certificate and key; the files come from certificateMake, or from
    // openServer when it finds none. The last two fields are the trusted file and the ciphers.
    TlsSettings owning(const std::string& name) const
    {
        return {folder / (name + ".pem"), folder / (name + ".key"), "", ""};
    }

    // Shakes hands on a new pair of sockets and leaves the connections in server and client for
    // further use. The server's context is opened first because that may create the very
    // certificate the client is to trust. Both contexts end with this function, so the connections
    // have to work without these objects.
    Answers shakeHands(const TlsSettings& ofServer, const TlsSettings& ofClient,
                       const std::string& host = "server.example")
    {
        TlsContext serverContext, clientContext;
        EXPECT_EQ(serverContext.openServer(ofServer), "");
        EXPECT_EQ(clientContext.openClient(ofClient), "");
        // A second handshake in the same test must not find bytes left over from the first.
        for (const int socket : sockets) close(socket);
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, sockets), 0);
        server.emplace(serverContext, sockets[0]);
        client.emplace(clientContext, sockets[1]);
        Answers answers;
        // Each side waits for messages of the other, so the two handshakes cannot run one after
        // the other in one thread.
        std::thread other([&] { answers.first = server->handshake(10'000); });
        answers.second = client->handshake(10'000, host);
        other.join();
        return answers;
    }

    const TestFolder folder;
    int sockets[2];
    std::optional<TlsConnection> server, client;
};

// Three million bytes are more than the sockets buffer, so a write finishes only if the other side
// reads meanwhile. The first character differs by side, which shows data that came back to its
// sender.
static std::string dataOf(char begin)
{
    std::string data(3'000'000, ' ');
    for (std::size_t i = 0; i < data.size(); i++) data[i] = static_cast<char>(begin + i % 251);
    return data;
}

// Reads until a read succeeds with 0 bytes, which is how the other side's shutdown appears; got
// starts at 1 merely to enter the loop.
static void readAll(TlsConnection& connection, std::string& data)
{
    std::array<std::byte, 10'000> buffer;
    for (std::size_t got = 1; got;) {
        ASSERT_EQ(connection.read(buffer, got), "");
        data.append(reinterpret_cast<const char*>(buffer.data()), got);
    }
}

TEST_F(Tls, BothSidesSendAtTheSameTime)
{
    const TlsSettings own = owning("server");
    // The client has no certificate of its own and trusts the server's directly.
    ASSERT_EQ(shakeHands(own, {"", "", own.certificateFile, ""}), Answers());
    EXPECT_EQ(client->protocol(), "TLSv1.3");
    struct stat status {
    };
    ASSERT_EQ(stat(own.keyFile.c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u) << "nobody else reads the key";

    std::string atServer, atClient;
    std::vector<std::thread> threads;
    threads.emplace_back([&] { readAll(*server, atServer); });
    threads.emplace_back([&] { readAll(*client, atClient); });
    // Both sides write while both are being read, so reading and writing of one connection overlap
    // in two threads.
    for (TlsConnection* const side : {&*server, &*client})
        threads.emplace_back([side, data = dataOf(side == &*server ? 's' : 'c')] {
            EXPECT_EQ(side->write(std::as_bytes(std::span(data))), "");
            side->shutdown();
        });
    for (std::thread& thread : threads) thread.join();
    // Compared inside EXPECT_TRUE, as EXPECT_EQ would print megabytes on failure.
    EXPECT_TRUE(atServer == dataOf('c'));
    EXPECT_TRUE(atClient == dataOf('s'));
}

TEST_F(Tls, WhoIsNotTrustedIsRefused)
{
    const TlsSettings own = owning("server"), other = owning("other");
    ASSERT_EQ(certificateMake(other.certificateFile, other.keyFile), "");
    // The client trusts a certificate that the server does not use. It refuses, and the server
    // learns the reason from the client's alert.
    EXPECT_EQ(shakeHands(own, {"", "", other.certificateFile, ""}),
              Answers("the other side does not trust our certificate",
                      "the other side's certificate is not trusted: self-signed certificate"));
}

// Reads one object from a PEM file with the OpenSSL function given as read. The result owns the
// object and releases it with free.
template <typename Thing, auto read>
static std::unique_ptr<Thing, void (*)(Thing*)> load(const std::string& file, void (*free)(Thing*))
{
    const std::unique_ptr<BIO, int (*)(BIO*)> text(BIO_new_file(file.c_str(), "r"), BIO_free);
    return {read(text.get(), nullptr, nullptr, nullptr), free};
}

// Turns authority into a certificate authority and has it sign own, rewriting both files. Both
// certificates must exist already, together with the authority's key. The authority is signed
// again with its own key, because its extension and name have changed and the old signature no
// longer fits.
static void signBy(const TlsSettings& authority, const TlsSettings& own)
{
    const auto issuer = load<X509, PEM_read_bio_X509>(authority.certificateFile, X509_free);
    const auto certificate = load<X509, PEM_read_bio_X509>(own.certificateFile, X509_free);
    const auto key = load<EVP_PKEY, PEM_read_bio_PrivateKey>(authority.keyFile, EVP_PKEY_free);
    const std::unique_ptr<X509_EXTENSION, void (*)(X509_EXTENSION*)> isAuthority(
        X509V3_EXT_conf_nid(nullptr, nullptr, NID_basic_constraints, "critical,CA:TRUE"), X509_EXTENSION_free);
    X509_add_ext(issuer.get(), isAuthority.get(), -1);
    X509_NAME* const name = X509_get_subject_name(issuer.get());
    // Makes the authority's name its own. If it equalled the name in the host's certificate, that
    // certificate would have the same subject and issuer and look self-signed.
    X509_NAME_add_entry_by_txt(name, "O", MBSTRING_ASC, reinterpret_cast<const unsigned char*>("Authority"), -1, -1, 0);
    for (X509* const changed : {issuer.get(), certificate.get()}) {
        // Must come before signing, since the signature covers the issuer's name. For the
        // authority, issuer and subject are the same name.
        X509_set_issuer_name(changed, name);
        X509_sign(changed, key.get(), EVP_sha256());
        const std::string& file = changed == issuer.get() ? authority.certificateFile : own.certificateFile;
        const std::unique_ptr<BIO, int (*)(BIO*)> text(BIO_new_file(file.c_str(), "w"), BIO_free);
        ASSERT_EQ(PEM_write_bio_X509(text.get(), changed), 1);
    }
}

TEST_F(Tls, ItsOwnCertificateIsForAllNamesOfTheMachineAndTellsItsEnd)
{
    const TlsSettings own = owning("server");
    TlsContext context;
    ASSERT_EQ(context.openServer(own), "");
    // 3600 days are almost ten years.
    EXPECT_GT(context.daysLeft(), 3600);
    const auto certificate = load<X509, PEM_read_bio_X509>(own.certificateFile, X509_free);
    EXPECT_EQ(X509_check_host(certificate.get(), "localhost", 0, 0, nullptr), 1);
    EXPECT_EQ(X509_check_ip_asc(certificate.get(), "127.0.0.1", 0), 1);

    const auto key = load<EVP_PKEY, PEM_read_bio_PrivateKey>(own.keyFile, EVP_PKEY_free);
    // The end moves to a minute ago. It is part of the signed data, so the certificate is signed
    // again.
    X509_gmtime_adj(X509_getm_notAfter(certificate.get()), -60);
    X509_sign(certificate.get(), key.get(), EVP_sha256());
    {
        // The block ends before the context is opened, so that the file is closed and completely
        // written by then.
        const std::unique_ptr<BIO, int (*)(BIO*)> text(BIO_new_file(own.certificateFile.c_str(), "w"), BIO_free);
        ASSERT_EQ(PEM_write_bio_X509(text.get(), certificate.get()), 1);
    }
    ASSERT_EQ(context.openServer(own), "");
    // Expired by 60 seconds must already count as negative; a division by the seconds of a day
    // that cuts towards zero would give 0.
    EXPECT_LT(context.daysLeft(), 0);
}

// An authority signs certificates of many hosts.
TEST_F(Tls, ACertificateOfAnotherHostIsRefused)
{
    const TlsSettings authority = owning("authority"), own = owning("server");
    ASSERT_EQ(certificateMake(authority.certificateFile, authority.keyFile), "");
    ASSERT_EQ(certificateMake(own.certificateFile, own.keyFile), "");
    signBy(authority, own);
    const TlsSettings ofClient{"", "", authority.certificateFile, ""};
    // The chain is in order, so the server sees a complete handshake; the client alone objects, to
    // the name.
    EXPECT_EQ(shakeHands(own, ofClient), Answers("", "the other side's certificate is not for server.example"));
    char host[100];
    ASSERT_EQ(gethostname(host, sizeof host), 0);
    // The same files pass once the client asks for the machine's real name, so the refusal above
    // was about the name alone.
    EXPECT_EQ(shakeHands(own, ofClient, host), Answers());
}

TEST_F(Tls, AServerCanAskForCertificates)
{
    TlsSettings ofServer = owning("server"), ofClient = owning("client");
    ASSERT_EQ(certificateMake(ofClient.certificateFile, ofClient.keyFile), "");
    ASSERT_EQ(certificateMake(ofServer.certificateFile, ofServer.keyFile), "");
    // A trusted file on the server's side makes it ask for a certificate. Each side here trusts
    // exactly the other's.
    ofServer.trustedFile = ofClient.certificateFile;
    ofClient.trustedFile = ofServer.certificateFile;
    EXPECT_EQ(shakeHands(ofServer, ofClient), Answers());
}

TEST_F(Tls, WithoutACertificateNobodyGetsIn)
{
    TlsSettings ofServer = owning("server");
    ASSERT_EQ(certificateMake(ofServer.certificateFile, ofServer.keyFile), "");
    ofServer.trustedFile = ofServer.certificateFile;
    // Only the server's answer is compared: in TLS 1.3 the client has finished its handshake
    // before the server judges the missing certificate. The client hears of it on its next read,
    // below.
    EXPECT_EQ(shakeHands(ofServer, {"", "", ofServer.certificateFile, ""}).first, "the other side has no certificate");
    std::byte byte{};
    std::size_t got = 0;
    EXPECT_EQ(client->read({&byte, 1}, got), "the other side wants a certificate");
}

TEST_F(Tls, OnlyTheChosenCiphersAreUsed)
{
    const TlsSettings own = owning("server");
    const std::string cipher = "ECDHE-ECDSA-AES128-GCM-SHA256";
    ASSERT_EQ(shakeHands(own, {"", "", own.certificateFile, cipher}), Answers());
    // The chosen cipher belongs to TLS 1.2, so choosing it also rules out 1.3, which both sides
    // would otherwise use.
    EXPECT_EQ(server->protocol(), "TLSv1.2");
    EXPECT_EQ(server->cipher(), cipher);
    TlsContext context;
    EXPECT_EQ(context.openClient({"", "", own.certificateFile, "ROT13"}), "None of the ciphers ROT13 can be used");
}

TEST_F(Tls, OldVersionsAreRefused)
{
    TlsContext context;
    ASSERT_EQ(context.openServer(owning("server")), "");
    server.emplace(context, sockets[0]);
    const std::unique_ptr<SSL_CTX, void (*)(SSL_CTX*)> old(SSL_CTX_new(TLS_client_method()), SSL_CTX_free);
    // At higher levels newer OpenSSL releases do not offer TLS 1.0 and 1.1, and the handshake
    // would fail in the test's own client.
    SSL_CTX_set_security_level(old.get(), 0);
    SSL_CTX_set_min_proto_version(old.get(), TLS1_VERSION);
    SSL_CTX_set_max_proto_version(old.get(), TLS1_1_VERSION);
    const std::unique_ptr<SSL, void (*)(SSL*)> peer(SSL_new(old.get()), SSL_free);
    SSL_set_fd(peer.get(), sockets[1]);
    std::thread other([&] { EXPECT_LE(SSL_connect(peer.get()), 0); });
    EXPECT_EQ(server->handshake(10'000), "the other side knows only old versions of TLS");
    other.join();
}

TEST_F(Tls, WhoeverAnswersWronglyOrNotAtAllHoldsNobodyUp)
{
    TlsContext context;
    ASSERT_EQ(context.openServer(owning("server")), "");
    server.emplace(context, sockets[0]);
    // Nobody has written to the other socket, so the limit of 50 milliseconds ends the handshake.
    EXPECT_EQ(server->handshake(50), "the other side did not answer in time");
    ASSERT_EQ(::write(sockets[1], "GET / HTTP/1.0\r\n", 16), 16);
    // The same connection goes on after the timeout and recognizes a request of plain HTTP in
    // place of a TLS greeting.
    EXPECT_EQ(server->handshake(10'000), tlsPlainHttp);
    server.emplace(context, sockets[0]);
    // Waits up to a minute unless the shutdown below ends it. Whether the shutdown comes before or
    // during the handshake makes no difference.
    std::thread waiting([&] { EXPECT_NE(server->handshake(60'000), ""); });
    ::shutdown(sockets[0], SHUT_RDWR);
    waiting.join();
}
