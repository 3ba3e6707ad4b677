// Makes certificates. The key is written before the certificate, so that an interrupted run can be repeated.
#include "platform/certificate.h"

#include <ifaddrs.h>
#include <netdb.h>
#include <netinet/in.h>
#include <openssl/pem.h>
#include <openssl/x509v3.h>
#include <unistd.h>

#include <cstring>
#include <ctime>
#include <memory>

#include "platform/clock.h"
#include "platform/crypto.h"
#include "platform/file.h"
#include "platform/socket.h"

namespace
{
// Turns a release function into a deleter for unique_ptr. The function is part of the type, so the
// pointers need not store it, and its result is ignored.
template <auto release> struct Release {
    template <typename T> void operator()(T* thing) const { release(thing); }
};
} // namespace
using Key = std::unique_ptr<EVP_PKEY, Release<EVP_PKEY_free>>;
using Certificate = std::unique_ptr<X509, Release<X509_free>>;
using Text = std::unique_ptr<BIO, Release<BIO_free>>;

// The characters still belong to the BIO, which must live until the file is written. The mode is 0
// for the key and fileShared for the certificate.
static std::string write(const std::string& file, const Text& text, unsigned mode)
{
    char* characters = nullptr;
    const long size = BIO_get_mem_data(text.get(), &characters);
    const int error = fileReplace(file, {characters, static_cast<std::size_t>(size)}, mode);
    return error ? file + " cannot be written: " + fileErrorText(error) : "";
}

static std::string readKey(const std::string& file, Key& key)
{
    const Text text(BIO_new_file(file.c_str(), "r"));
    // Without this callback OpenSSL would ask for a password at the terminal. The -1 makes an
    // encrypted key fail instead.
    const auto noPassword = [](char*, int, int, void*) { return -1; };
    // A file that cannot be opened leaves the key empty too, so both cases give the same error
    // text.
    if (text) key.reset(PEM_read_bio_PrivateKey(text.get(), nullptr, noPassword, nullptr));
    return key ? "" : file + " holds no key that can be read without a password";
}

static std::string makeKey(const std::string& file, Key& key)
{
    key.reset(EVP_EC_gen("P-256"));
    const Text text(BIO_new(BIO_s_mem()));
    // No cipher is given, so the key is written without a password, as readKey() needs it in a
    // later run.
    if (!key || !text || !PEM_write_bio_PrivateKey(text.get(), key.get(), nullptr, nullptr, 0, nullptr, nullptr))
        return "the crypto library makes no key";
    return write(file, text, 0);
}

static std::string hostName()
{
    char name[HOST_NAME_MAX + 1] = "";
    // An empty name counts as a failure, since the certificate needs some name.
    return gethostname(name, sizeof name) == 0 && name[0] ? name : "localhost";
}

// Names and addresses under which clients can reach this machine.
static std::string allNames(const std::string& host)
{
    // A host "alpha" gives "DNS:alpha,DNS:localhost", the form that OpenSSL's parser for this
    // extension reads. The full name is added only if it differs.
    std::string names = "DNS:" + host + ",DNS:localhost";
    if (const std::string full = socketHostName(); full != host) names += ",DNS:" + full;
    ifaddrs* found = nullptr;
    // Without the list of interfaces, the certificate is still made, with the names alone.
    if (getifaddrs(&found)) return names;
    const std::unique_ptr<ifaddrs, Release<freeifaddrs>> addresses(found);
    for (const ifaddrs* one = found; one; one = one->ifa_next) {
        // An interface can lack an address, so the pointer is tested before the family is read.
        const int family = one->ifa_addr ? one->ifa_addr->sa_family : AF_UNSPEC;
        const socklen_t size = family == AF_INET ? sizeof(sockaddr_in) : sizeof(sockaddr_in6);
        char text[NI_MAXHOST];
        if (family != AF_INET && family != AF_INET6) continue;
        if (getnameinfo(one->ifa_addr, size, text, sizeof text, nullptr, 0, NI_NUMERICHOST)) continue;
        if (!std::strchr(text, '%')) names += std::string(",IP:") + text; // addresses with "%" are valid only locally
    }
    return names;
}

static bool addName(X509* certificate, const std::string& host)
{
    // This is the certificate's own name object, not a copy, so the entry below changes the
    // certificate directly.
    X509_NAME* const name = X509_get_subject_name(certificate);
    const std::unique_ptr<X509_EXTENSION, Release<X509_EXTENSION_free>> extension(
        X509V3_EXT_conf_nid(nullptr, nullptr, NID_subject_alt_name, allNames(host).c_str()));
    // The entry must come before the issuer is set, because the issuer is a copy of the subject.
    // Equal names are what a self-signed certificate needs.
    return X509_NAME_add_entry_by_txt(name, "CN", MBSTRING_UTF8, reinterpret_cast<const unsigned char*>(host.c_str()),
                                      -1, -1, 0) &&
           X509_set_issuer_name(certificate, name) && extension && X509_add_ext(certificate, extension.get(), -1);
}

static bool addTimes(X509* certificate)
{
    // The certificate is valid from 3650 days before now until 3650 days after.
    static constexpr int days = 3650, daysBefore = -days; // the clocks of this machine and its clients may differ
    std::time_t now = clockSeconds();
    return X509_time_adj_ex(X509_getm_notBefore(certificate), daysBefore, 0, &now) &&
           X509_time_adj_ex(X509_getm_notAfter(certificate), days, 0, &now);
}

static bool addSerialNumber(X509* certificate)
{
    // Eight random bytes, so a certificate that is made again for the same key gets another
    // number.
    std::uint64_t number = 0;
    return randomBytes(std::as_writable_bytes(std::span(&number, 1))) &&
           ASN1_INTEGER_set_uint64(X509_get_serialNumber(certificate), number);
}

static Certificate selfSigned(const Key& key)
{
    Certificate certificate(X509_new());
    // The steps stop at the first failure. The signature comes last, because it covers what the
    // others have set.
    const bool isMade = certificate && X509_set_version(certificate.get(), X509_VERSION_3) &&
                        addSerialNumber(certificate.get()) && addTimes(certificate.get()) &&
                        addName(certificate.get(), hostName()) && X509_set_pubkey(certificate.get(), key.get()) &&
                        X509_sign(certificate.get(), key.get(), EVP_sha256());
    return isMade ? std::move(certificate) : nullptr;
}

std::string certificateMake(const std::string& certificateFile, const std::string& keyFile)
{
    Key key;
    // A key file that exists but cannot be read ends the run with an error; it is not replaced by
    // a new key.
    const std::string error = fileExists(keyFile) ? readKey(keyFile, key) : makeKey(keyFile, key);
    if (!error.empty()) return error;
    const Certificate certificate = selfSigned(key);
    const Text text(BIO_new(BIO_s_mem()));
    if (!certificate || !text || !PEM_write_bio_X509(text.get(), certificate.get()))
        return "the crypto library makes no certificate";
    return write(certificateFile, text, fileShared);
}
