// Sign-on tokens: the time in clear text, and a checksum of time, name and server, made with the password's key.
#include "session/signon/token.h"

#include <charconv>
#include <vector>

#include "accounts/settings.h"
#include "kernel/bytes.h"
#include "kernel/crypt.h"
#include "messages/session.h"
#include "output/dump.h"
#include "platform/crypto.h"
#include "session/signon/smguess.h"
#include "session/smunauthenticated.h"

static constexpr Date firstDate{100, 1, 1, 0, 0, 0}; // times are counted in seconds from this date
static constexpr std::size_t timeSize = 4, sizeBesideName = 7;
static constexpr std::size_t longestTold = 64; // characters of the name in the message about a wrong token

std::string secMakeToken(std::string_view name, Date date, std::string_view password, const std::string& server)
{
    std::vector<std::byte> token(name.size() + sizeBesideName);
    putBe32(token.data(), static_cast<std::uint32_t>(secondsBetween(date, firstDate)));
    std::string sealed(reinterpret_cast<const char*>(token.data()), timeSize);
    sealed.append(name).append(1, '\0').append(server);
    SecretKey key;
    if (genCryptoKey(aes256, password, key)) return {};
    // One round is enough: making the key from the password is slow already.
    if (!pbkdf2Sha256(key.bytes(), std::as_bytes(std::span(sealed)), 1, std::span(token).subspan(timeSize))) return {};
    return hexDump(token, dumpHex);
}

// Checks a token. For an unknown name, or one without a password, the check takes as long as for a wrong token.
bool secCheckToken(std::string_view token, std::string_view name, std::string_view password, Date& date)
{
    std::uint32_t seconds = 0;
    const std::string_view digits = token.substr(0, 2 * timeSize);
    if (std::from_chars(digits.begin(), digits.end(), seconds, 16).ec != std::errc()) return false;
    date = addSeconds(firstDate, seconds);
    const Session sess = smFindSession(pkGetThreadContext().session);
    const std::optional<SmTurn> turn = sess ? smAwaitTurn(*sess, AdmParty::admin, name, true) : SmTurn();
    if (!turn) return false;
    const std::string expected = secMakeToken(name, date, password.empty() ? "-" : password, admGetServerName());
    if (password.empty() || expected.empty() ||
        !equalSecrets(std::as_bytes(std::span(expected)), std::as_bytes(std::span(token)))) {
        if (sess) smTell(SESS_REFU_TOKEN, sess->sessNum, name.substr(0, longestTold));
        return false;
    }
    if (sess) smNoteRight(*sess, AdmParty::admin, name, turn);
    return true;
}
