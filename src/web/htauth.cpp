// Sign-ons of browsers. The table keeps only a hash of each cookie, and a hash of the password with the cookie as its
// key.
#include "web/htauth.h"

#include <map>

#include "accounts/aes.h"
#include "accounts/settings.h"
#include "db/tm.h"
#include "kernel/bytes.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/session.h"
#include "output/dump.h"
#include "output/outmsg.h"
#include "platform/crypto.h"
#include "platform/mutex.h"
#include "session/signon/smauth.h"
#include "session/signon/smguess.h"
#include "session/signon/token.h"
#include "session/smunauthenticated.h"

static constexpr std::string_view prefixBegin = "/ADMIN/";
// A browser can send a name of any length, so the message about a refused sign-on shows only this
// much of it.
static constexpr std::size_t longestName = 64;

// ---- The table -----------------------------------------------------------------------------------------------------

namespace
{
// One sign-on with a cookie. The mark can be checked only with both the cookie and the password,
// and neither is kept here. lastRequest is none until the cookie is first shown.
struct SignedOn {
    std::string administrator, formKey;
    Date since, lastRequest; // GMT
    Sha256 passwordMark{};
};
} // namespace
static PkMutex mutex{"&HTV->mutex"};
static std::map<Sha256, SignedOn> signedOn GUARDED_BY(mutex);
static std::map<std::string, Date, std::less<>> loggedOff GUARDED_BY(mutex); // by name; older tokens are not valid

// Empty when there are no random bytes; makeCookie() then gives up.
static std::string randomText()
{
    std::array<std::byte, 32> bytes;
    return randomBytes(bytes) ? hexDump(bytes, dumpHex) : std::string();
}

static Sha256 placeOf(std::string_view cookie)
{
    Sha256 place{};
    return sha256(textAsBytes(cookie), place) ? place : Sha256{};
}

static Date oldestValidSignOn() // none: sign-ons never end
{
    const int minutes = admIsAuthenticationOn() ? admGetSettings().webAuthTimeoutMinutes : 0;
    return minutes ? addSeconds(gmtDate(), -60 * minutes) : noDate;
}

// Whether a sign-on from that time has timed out. Also true for a time far ahead, from a clock that was wrong.
static bool isOver(Date since)
{
    static constexpr int hour = 3600; // clocks of other servers are ahead by less than this
    const Date oldest = oldestValidSignOn();
    // With a timeout of 10 minutes at 12:00, 11:49 and 13:01 are over, while 11:50 and 12:30 are
    // not. The second test is left out when sign-ons never end, as there is no limit to apply.
    return since < oldest || (!oldest.isNone() && since > addSeconds(gmtDate(), hour));
}

static bool isLoggedOff(const std::string& administrator, Date since) REQUIRES(mutex)
{
    const auto off = loggedOff.find(administrator);
    // A token made at the very moment of the log-off is refused too.
    return off != loggedOff.end() && since <= off->second;
}

// Called before a sign-on is added. When 10000 remain after the old ones are dropped, the oldest
// goes too, so the new one brings the table back to 10000 and no further.
static void forgetOld(Date oldest) REQUIRES(mutex)
{
    constexpr std::size_t most = 10000; // sign-ons
    std::erase_if(signedOn, [oldest](const auto& entry) { return entry.second.since < oldest; });
    while (signedOn.size() >= most) {
        const auto isOlder = [](const auto& a, const auto& b) { return a.second.since < b.second.since; };
        signedOn.erase(std::min_element(signedOn.begin(), signedOn.end(), isOlder));
    }
}

// ---- Administrators ------------------------------------------------------------------------------------------------

static HtRc rcOf(AdmAnswer answer)
{
    switch (answer) {
    case admOk:
        return htOk;
    case admNoAdmin:
    case admBadName:
        // The same answer as for a wrong password, so the reply does not tell whether the name
        // exists.
        return htRefused;
    case admAdminLocked:
        return htLocked;
    case admNoLogSpace:
        return htNoLogSpace;
    case admNoDbSpace:
        return htNoDbSpace;
    default:
        return htInternal;
    }
}

HtVisitor::~HtVisitor()
{
    close();
    admWipe(secret);
}

void HtVisitor::close()
{
    // The flag is cleared in the same step, so the administrator is closed once however often this
    // is called: by open(), by a failed sign-on, by logOff() and by the destructor.
    if (std::exchange(isOpen, false)) admCloseAdmin(name);
    name.clear();
}

// Opens the administrator for this visitor, who has at most one open at a time. After htOk it
// stays open until close(); after any other answer nothing is left open.
HtRc HtVisitor::open(std::string_view administrator, AdminOpen& admin)
{
    close();
    if (administrator.empty() || administrator == serverConsole) return htRefused;
    if (const AdmAnswer answer = admOpenAdmin(administrator, admin)) return rcOf(answer);
    // The name and the flag are set before the password is looked at, because close() needs both
    // to undo the opening.
    name = administrator;
    isOpen = true;
    manager = admin.managedBy;
    // A managed administrator is not made to change an expired password here; signOn() sends a
    // message instead.
    isExpired = admin.passwordExpired && admIsAuthenticationOn() && manager.empty();
    if (admin.password.empty()) {
        close();
        return htRefused;
    }
    return htOk;
}

// Waits for its turn before the password is looked at, then compares, records the result and
// leaves the administrator open. The cookie or token is made by a separate call afterwards.
HtRc HtVisitor::signOn(std::string_view administrator, std::string_view password)
{
    const std::string wanted = strUpper(administrator);
    if (!smIsAdminEnabled(wanted)) return htNotNow; // earlier sign-ons stay valid, and can enable sessions again
    const Session sess = smFindSession(pkGetThreadContext().session);
    // Without a session there is nothing to wait for, and an empty turn lets the sign-on go ahead.
    // No turn at all means too many tries.
    const std::optional<SmTurn> turn = sess ? smAwaitTurn(*sess, AdmParty::admin, wanted) : SmTurn();
    if (!turn) return htTooManyTries;
    AdminOpen admin;
    const HtRc rc = open(wanted, admin);
    const AdmSecret known{std::move(admin.password)}, given{strUpper(password)};
    const bool isRight = rc == htOk && equalSecrets(textAsBytes(known.text), textAsBytes(given.text));
    if (sess && isRight) smNoteRight(*sess, AdmParty::admin, wanted, turn);
    // With authentication off a wrong password does not stop a known administrator, but an unknown
    // name is still refused.
    if (rc == htRefused || (rc == htOk && !isRight && admIsAuthenticationOn())) {
        smTell(SESS_REFU_BADPASSW_WEB, wanted.substr(0, longestName));
        close();
        // Only an administrator who exists can have a failed try recorded. close() has cleared
        // `name` by now, so `wanted` is used.
        if (rc == htOk) (void)admUpdateAdminSignOn(wanted, false);
        return htRefused;
    }
    if (rc != htOk) return rc;
    (void)admUpdateAdminSignOn(wanted, true);
    const bool isProxys = sess && sess->id == wanted; // the session of a web proxy, which signs on with DES
    // With authentication off the password may have been wrong, so isRight is asked again.
    if (isRight && !isProxys) admNoteAes(AdmParty::admin, wanted);
    if (admin.passwordExpired && !manager.empty()) outMsgf(ADM_MANAGED_ADMIN_PW_EXPIRED, name, manager);
    return htOk;
}

// Opens the administrator just long enough to take the password, apart from the one the visitor
// holds open.
static AdmSecret passwordOf(const std::string& name) // empty: no administrator or no password
{
    AdminOpen admin;
    if (admOpenAdmin(name, admin) != admOk) return {};
    admCloseAdmin(name);
    return {std::move(admin.password)};
}

std::string HtVisitor::passTo(const std::string& server) const
{
    const AdmSecret password = passwordOf(name);
    const std::string token = password.text.empty() ? "" : secMakeToken(name, gmtDate(), password.text, server);
    return token.empty() ? "" : std::string(prefixBegin) + name + "/" + token;
}

bool HtVisitor::makeToken()
{
    prefix = passTo(admGetServerName());
    // The token is what follows the last slash. With an empty prefix rfind() gives npos, npos + 1
    // is 0, and formKey is empty as well, which the caller sees as false.
    formKey = prefix.substr(prefix.rfind('/') + 1);
    return !formKey.empty();
}

std::string HtVisitor::makeCookie()
{
    const AdmSecret password = passwordOf(name);
    SignedOn entry{name, randomText(), gmtDate(), {}};
    secret = randomText();
    // Nothing goes into the table unless every part could be made. The random text must exist
    // before the mark, as it is the key.
    if (password.text.empty() || secret.empty() || entry.formKey.empty() ||
        !hmacSha256(textAsBytes(secret), textAsBytes(password.text), entry.passwordMark))
        return {};
    formKey = entry.formKey;
    // Read before the mutex is taken, so that the settings are not asked for while other requests
    // wait.
    const Date oldest = oldestValidSignOn();
    const Locked locked(mutex);
    forgetOld(oldest);
    signedOn[placeOf(secret)] = entry;
    return secret;
}

HtRc HtVisitor::admitCookie(std::string_view cookie)
{
    constexpr std::int64_t quietSeconds = 60;
    SignedOn entry;
    const Sha256 place = placeOf(cookie);
    {
        const Locked locked(mutex);
        const auto found = signedOn.find(place);
        if (cookie.empty() || found == signedOn.end()) return htSignedOff;
        // Copied before lastRequest is renewed, because the pause further down is measured from
        // the request before this one. The copy also lets the mutex go before the administrator is
        // opened.
        entry = found->second;
        found->second.lastRequest = gmtDate();
    }
    AdminOpen admin;
    Sha256 mark{};
    HtRc rc = isOver(entry.since) ? htTimedOut : open(entry.administrator, admin);
    const AdmSecret password{std::move(admin.password)};
    if (rc == htOk &&
        (!hmacSha256(textAsBytes(cookie), textAsBytes(password.text), mark) || mark != entry.passwordMark))
        rc = htSignedOff; // the password was changed since
    secret = cookie;
    formKey = entry.formKey;
    since = entry.since;
    // A request 61 seconds after the last one counts as new, one after 60 seconds does not.
    isAnnounced = entry.lastRequest.isNone() || secondsBetween(gmtDate(), entry.lastRequest) > quietSeconds;
    // Any failure ends the sign-on, also a locked administrator. logOff() finds the entry by
    // `secret`, which is why that is set above.
    if (rc != htOk) logOff();
    return rc;
}

HtRc HtVisitor::admitToken(std::string& url)
{
    if (!url.starts_with(prefixBegin)) return htSignedOff;
    // For "/ADMIN/bob/T1/object/x" nameEnd is 10 and end is 13: the name is BOB, the token T1, and
    // the URL becomes "/object/x". The limits to url.size() replace npos, so "/ADMIN/bob" gives an
    // empty token.
    const std::size_t nameEnd = std::min(url.find('/', prefixBegin.size()), url.size());
    const std::size_t end = std::min(url.find('/', std::min(nameEnd + 1, url.size())), url.size());
    const std::string administrator = strUpper(url.substr(prefixBegin.size(), nameEnd - prefixBegin.size()));
    const std::string shown = url.substr(0, end), token = shown.substr(std::min(nameEnd + 1, end));
    // The URL is shortened even if the token is then refused, so that the token does not get into
    // the context of the page.
    url = end < url.size() ? url.substr(end) : "/";

    Date made;
    const AdmSecret password = passwordOf(administrator);
    if (!secCheckToken(token, administrator, password.text, made)) return htSignedOff;
    AdminOpen admin;
    HtRc rc = open(administrator, admin);
    admWipe(admin.password);
    if (rc == htOk && isOver(made)) rc = htTimedOut;
    if (rc == htOk) {
        // Tokens are not kept in a table and cannot be removed one by one. A log-off therefore
        // ends all tokens of the administrator made up to that time.
        const Locked locked(mutex);
        if (isLoggedOff(administrator, made)) rc = htSignedOff;
    }
    if (rc != htOk) {
        close();
        // Someone with a token has typed no password, so a refusal is answered with the need to
        // sign on.
        return rc == htRefused ? htSignedOff : rc;
    }
    since = made;
    prefix = shown;
    formKey = token; // no other site knows the token
    return htOk;
}

bool HtVisitor::isKnown(std::string_view cookie)
{
    const Sha256 place = placeOf(cookie);
    const Locked locked(mutex);
    return signedOn.contains(place);
}

bool HtVisitor::isCurrent() const
{
    if (isOver(since)) return false;
    const Locked locked(mutex);
    // An empty prefix means that the visitor came with a cookie. The password is not compared
    // again here.
    return prefix.empty() ? signedOn.contains(placeOf(secret)) : !isLoggedOff(name, since);
}

void HtVisitor::logOff()
{
    {
        // The block ends before close(), so the administrator is not closed under the mutex. The
        // log-off time must be noted inside it, while `name` is still set.
        const Locked locked(mutex);
        signedOn.erase(placeOf(secret));
        if (!prefix.empty()) loggedOff[name] = gmtDate();
    }
    close();
}

// Once the new password is committed, cookies and tokens made with a different one no longer fit,
// including the visitor's own. To stay signed on the visitor needs a new one from makeCookie() or
// makeToken().
HtRc HtVisitor::changePassword(std::string_view password)
{
    if (!admCheckPassword(strUpper(password)).empty()) return htRefused;
    TmTxn txn(HERE);
    const AdmAnswer answer = admSetAdminPassword(txn, name, strUpper(password));
    if (answer == admBadPassword) return htRefused;
    return answer == admOk && txn.end() == tmOk ? htOk : htInternal;
}
