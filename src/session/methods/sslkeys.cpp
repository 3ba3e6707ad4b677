// The keys for enciphered connections. The key database holds the server's key and certificate, another file the
// certificate alone, for the clients.
#include "accounts/settings.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "platform/certificate.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "platform/filesystem.h"
#include "platform/mutex.h"
#include "session/methods/ssl.h"
#include "session/smmonitor.h"

// Makes a key and a certificate in two files and joins them into the database. The database is
// written only when both have been read back, so a failure before that leaves none behind. The
// separate key file is removed in either case. Returns an empty string on success.
static std::string makeDatabase(const std::string& database, const std::string& certificate)
{
    const std::string newKey = database + ".new";
    (void)fileRemove(newKey); // left by a start that was interrupted
    std::string error = certificateMake(certificate, newKey);
    std::string key, made;
    int code = 0;
    if (error.empty() && !(code = fileReadAll(newKey, key)) && !(code = fileReadAll(certificate, made)))
        code = fileReplace(database, key + made);
    (void)fileRemove(newKey);
    if (code) error = database + ": " + fileErrorText(code);
    if (error.empty()) outMsgf(SSLTCP_CERT_MADE, certificate);
    return error.empty() ? error : "No certificate can be made: " + error;
}

static std::string firstCertificate(const std::string& database)
{
    static constexpr std::string_view begin = "-----BEGIN CERTIFICATE-----", end = "-----END CERTIFICATE-----";
    // If the begin mark is missing, `from` is npos and the second search fails too, so one test
    // covers both marks.
    const std::size_t from = database.find(begin), to = database.find(end, from);
    return to == database.npos ? "" : database.substr(from, to + end.size() - from) + "\n";
}

static std::string certificateFile() { return psGetInstancePath() + "cert.arm"; }

// Writes the certificate for the clients anew when the key database has another one.
static void exportCertificate(const std::string& database, const std::string& certificate)
{
    std::string all, present;
    if (fileReadAll(database, all) != 0) return; // opening the database reports the error
    (void)fileReadAll(certificate, present);
    // An unreadable or absent file leaves `present` empty, which differs from any certificate, so
    // the file is written. A database without a certificate in this text form changes nothing.
    const std::string wanted = firstCertificate(all);
    if (wanted.empty() || wanted == present) return;
    if (const int error = fileReplace(certificate, wanted, fileShared))
        outMsgf(SSLTCP_EXPORTCERT_ERR, certificate, fileErrorText(error));
}

// Turns the ciphers in the options, which are names or two-digit codes, into the crypto library's names.
static std::string ciphersOf(const std::string& codes)
{
    struct Cipher {
        std::string_view code, names;
    };
    static constexpr Cipher ciphers[] = {{"2F", "ECDHE+AESGCM+AES128:TLS_AES_128_GCM_SHA256"},
                                         {"35", "ECDHE+AESGCM+AES256:TLS_AES_256_GCM_SHA384"}};
    std::string names;
    // Reads two characters at a time and keeps the order given: "352f" yields the AES256 names,
    // then those of AES128. Unknown codes are skipped. If no code matches, the text is taken to be
    // names already and returned unchanged.
    for (std::size_t at = 0; at < codes.size(); at += 2)
        for (const Cipher& cipher : ciphers)
            if (strUpper(codes.substr(at, 2)) == cipher.code)
                names.append(names.empty() ? "" : ":").append(cipher.names);
    return names.empty() ? codes : names;
}

static void warnOfEnd(const std::string& database, int daysLeft)
{
    static constexpr int soon = 30;
    // Zero to 30 days left give the warning with the number of days, a negative count the message
    // that it has ended, and 31 or more nothing.
    if (daysLeft < 0)
        outMsgf(SSLTCP_CERT_ENDED, database);
    else if (daysLeft <= soon)
        outMsgf(SSLTCP_CERT_ENDS, database, daysLeft);
}

static SslKeyringSource keyringSource;
void sslSetKeyringSource(SslKeyringSource source) { keyringSource = source; }

static PkMutex mutex{"TLS keys"};
namespace
{
// What the last successful sslEnviroOpen() used, kept so that sslRenew() can read the same
// database again. A null `context` means that none has been opened, and then renewal and the daily
// warning do nothing.
struct Keys {
    std::string database{};
    AdmSecret password{};
    std::shared_ptr<const TlsContext> context{};
    bool areRenewed = false;
};
} // namespace
static Keys keys GUARDED_BY(mutex);

// The database is named twice because it holds both the certificate and the key. Takes no lock,
// and sslRenew() calls it without one, so new connections need not wait in sslRenewed() while
// files are read.
static std::shared_ptr<const TlsContext> readKeys(const std::string& database, const std::string& password,
                                                  std::string& error)
{
    const auto context = std::make_shared<TlsContext>();
    error = context->openServer({database, database, "", ciphersOf(platformOptions.sslCiphersTls.get()), password});
    if (!error.empty()) return nullptr;
    warnOfEnd(database, context->daysLeft());
    return context;
}

void sslRenew()
{
    std::string database, error;
    AdmSecret password;
    {
        const Locked locked(mutex);
        if (!keys.context) return;
        database = keys.database;
        password.text = keys.password.text;
    }
    std::shared_ptr<const TlsContext> renewed;
    // Stricter than sslEnviroOpen(), which accepts an ended certificate with a warning: here the
    // keys in use are the better choice, so an ended one is refused.
    if (!fileExists(database) || fileIsSpecial(database))
        error = "it is no file";
    else if ((renewed = readKeys(database, password.text, error)) && renewed->daysLeft() < 0)
        error = "it has ended";
    if (!error.empty()) return outMsgf(SSLTCP_OLD_CERT_STAYS, database, error);
    // Done only after the new keys are accepted, so that a refused database does not change the
    // certificate handed to clients.
    exportCertificate(database, certificateFile());
    const Locked locked(mutex);
    // Connections that already exist hold their own reference to the old context and go on with
    // it; new ones get this one through sslRenewed().
    keys.context = renewed;
    keys.areRenewed = true;
}

std::shared_ptr<const TlsContext> sslRenewed(const std::shared_ptr<const TlsContext>& opened)
{
    const Locked locked(mutex);
    return keys.areRenewed ? keys.context : opened;
}

static void warnDaily() // of a certificate that ends soon
{
    static constexpr std::uint64_t day = 86'400'000'000'000;
    // Set at the first pass, so the first warning here comes a day later; readKeys() has already
    // warned at the opening. Adding a day to the planned time, not to the present one, keeps late
    // passes from shifting the schedule.
    static std::uint64_t nextNs = clockMonotonicNs() + day;
    if (clockMonotonicNs() < nextNs) return;
    nextNs += day;
    const Locked locked(mutex);
    if (keys.context) warnOfEnd(keys.database, keys.context->daysLeft());
}
// The comma expression lets the initialization of a static register the function, so no other code
// has to call for it.
static const bool isWarnedDaily = (smAtMonitorPass(warnDaily), true);

std::shared_ptr<const TlsContext> sslEnviroOpen()
{
    const std::string certificate = certificateFile();
    std::string database = psGetInstancePath() + "cert.kdb";
    AdmSecret password;
    std::shared_ptr<const TlsContext> context;
    std::string error;
    if (platformOptions.sslFipsMode) error = "SSLTCPFIPSMODEON is YES, and this server has no FIPS mode";
    // A database that the administrator has set is used as it is. Only the default one is made
    // when it is absent; a given one that is missing ends in the error message below.
    const bool isGiven = keyringSource && keyringSource(database, password.text) == admOk;
    if (error.empty() && !isGiven && !fileExists(database)) error = makeDatabase(database, certificate);
    if (error.empty()) {
        exportCertificate(database, certificate);
        context = readKeys(database, password.text, error);
    }
    if (!context) {
        outMsgf(SSLTCP_ENVIRO_ERROR, error);
        return nullptr;
    }
    const Locked locked(mutex);
    keys.database = database;
    keys.password.text = password.text;
    keys.context = context;
    // Until the next renewal, sslRenewed() gives each caller back the context it opened itself.
    keys.areRenewed = false;
    return context;
}
