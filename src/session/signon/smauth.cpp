// Proves passwords by three messages. The peer sends a session key and a challenge, enciphered with a key made from the
// password. This side returns the challenge and adds its own, both enciphered with the session key. The peer returns
// the second challenge.
#include "session/signon/smauth.h"

#include "accounts/admin.h"
#include "accounts/aes.h"
#include "accounts/settings.h"
#include "kernel/crypt.h"
#include "kernel/serverstate.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "session/signon/smguess.h"
#include "session/signon/smsignon.h"
#include "session/smunauthenticated.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

static bool usesAes(const SmSession& sess, ClientType type)
{
    return isAesAvailable() && sess.funcMap.has(type == ClientType::server ? canServerAes : canAes);
}

// Whether the name must sign on with AES, since it has used AES before.
static bool needsAes(AdmParty party, std::string_view name, std::string_view password)
{
    return isAesAvailable() && !password.empty() && admHasUsedAes(party, name, password);
}

static AdmParty partyOf(ClientType type)
{
    return type == ClientType::admin ? AdmParty::admin : type == ClientType::server ? AdmParty::server : AdmParty::node;
}

static int noKeys(SmSession& sess)
{
    outDiagf(HERE, "Session %u: no keys can be made to authenticate %s.", sess.sessNum, sess.id.c_str());
    smAbortSession(sess, TermReason::internal);
    return authFailed;
}

static std::vector<std::byte> joined(const SecretKey& first, const SecretKey& second)
{
    std::vector<std::byte> both(first.bytes().begin(), first.bytes().end());
    both.insert(both.end(), second.bytes().begin(), second.bytes().end());
    return both;
}

static bool encryptBoth(const SecretKey& key, const SecretKey& first, const SecretKey& second,
                        std::vector<std::byte>& result)
{
    std::vector<std::byte> clear = joined(first, second);
    const bool done = smEncrypt(key, clear, result);
    wipeMemory(clear);
    return done;
}

// Deciphers exactly two keys. Other data is refused, since an answer to it would help an attacker to test passwords.
static bool decryptBoth(const SecretKey& key, std::span<const std::byte> data, SecretKey& first, SecretKey& second)
{
    std::vector<std::byte> clear;
    const std::size_t size = key.size();
    const bool done = smDecrypt(key, data, clear) && clear.size() == 2 * size;
    if (done) {
        first = SecretKey(std::span<const std::byte>(clear).first(size));
        second = SecretKey(std::span<const std::byte>(clear).subspan(size, size));
    }
    wipeMemory(clear);
    return done;
}

// ---- The peer proves who it is -------------------------------------------------------------------------------------

namespace
{
class Proof // checks whether the peer knows the password of one name
{
public:
    bool begin(std::string_view password, bool aes, AuthText text = AuthText::ascii);
    bool open(std::span<const std::byte> message) // opens the first message; false: wrong password (only AES can tell)
    {
        return decryptBoth(passwordKey, message, sessionKey, theirChallenge);
    }
    bool pretend() { return smRandomKey(isAes, sessionKey) && smRandomKey(isAes, theirChallenge); }
    bool answer(const SecretKey& ourChallenge, std::vector<std::byte>& message) const
    {
        return encryptBoth(sessionKey, theirChallenge, ourChallenge, message);
    }
    bool isGood(std::span<const std::byte> message, const SecretKey& ourChallenge) const; // checks the last message

    SecretKey sessionKey;

private:
    bool isAes = false;
    SecretKey passwordKey, theirChallenge;
};
} // namespace

// Makes the password's key. Without a password the key is random, and every proof fails.
bool Proof::begin(std::string_view password, bool aes, AuthText text)
{
    isAes = aes;
    const bool hasPassword = !password.empty();
    const std::string_view known = hasPassword ? password : "-";
    if (text == AuthText::ebcdic ? !smEbcdicKey(known, passwordKey) : !smPasswordKey(known, aes, passwordKey))
        return false;
    return hasPassword || smRandomKey(aes, passwordKey);
}

bool Proof::isGood(std::span<const std::byte> message, const SecretKey& ourChallenge) const
{
    std::vector<std::byte> clear;
    if (!smDecrypt(sessionKey, message, clear) || clear.size() != ourChallenge.size()) return false;
    return equalSecrets(clear, ourChallenge.bytes());
}

static Verb receiveFirst(SmSession& sess, VerbCode expected)
{
    const Verb verb = smRecvVerb(sess);
    if (!verb || verb.code() == expected) return verb;
    const bool isPing = verb.code() == VB_Ping && expected == VB_SignOnAuthEx;
    if (!verbIsSignOff(verb.code()) && !isPing) smOutOfSequence(sess, verb);
    return {};
}

// Receives the last message. If the peer ends the session instead, its password counts as wrong.
static Verb receiveLast(SmSession& sess, VerbCode expected)
{
    const Verb verb = smRecvVerb(sess);
    if (!verb || verb.code() == expected) return verb;
    smOutOfSequence(sess, verb);
    return {};
}

static bool sendAuth(SmSession& sess, std::span<const std::byte> data)
{
    VerbBuilder verb(VB_SignOnAuth);
    verb.set(vb::SignOnAuth::authData, data);
    return smSendVerb(sess, verb);
}

int smAuthenticate(SmSession& sess, std::string_view name, ClientType type, std::string_view password, AuthText text)
{
    if (!sess.authRequired) return authOk;
    const bool aes = usesAes(sess, type);
    TRACE(CRYPTO, "session %u: %.*s authenticates with %s", sess.sessNum, static_cast<int>(name.size()), name.data(),
          aes ? "AES" : "DES");
    Proof proof;
    SecretKey challenge;
    const AdmParty party = partyOf(type);
    const bool isTooOld = !aes && needsAes(party, name, password);
    if (isTooOld) smTellRefusal(sess, SESS_REFU_DLCLIENT);
    if (!proof.begin(isTooOld ? "" : password, aes, text) || !smRandomKey(aes, challenge)) return noKeys(sess);

    const Verb first = receiveFirst(sess, VB_SignOnAuth);
    if (!first) return authFailed; // no password was tried, so no try is counted
    const std::optional<SmTurn> turn = smAwaitTurn(sess, party, name);
    if (!turn) return authFailed;
    if (!proof.open(first[vb::SignOnAuth::authData])) return authWrong;
    std::vector<std::byte> answer;
    if (!proof.answer(challenge, answer)) return noKeys(sess);
    if (!sendAuth(sess, answer)) return authFailed;
    const Verb last = receiveLast(sess, VB_SignOnAuth);
    if (!last || !proof.isGood(last[vb::SignOnAuth::authData], challenge)) return authWrong;
    sess.key = proof.sessionKey;
    if (aes) admNoteAes(party, name);
    smNoteRight(sess, party, name, turn);
    return authOk;
}

bool smOpenProven(const SmSession& sess, const std::string& name, std::string_view password)
{
    AdminOpen now;
    AdmAnswer answer = admOpenAdmin(name, now);
    const bool isOpen = !answer;
    const AdmSecret known{std::move(now.password)};
    if (!answer && known.text != password) answer = admBadPassword;
    if (!answer) answer = admUpdateAdminSignOn(name, true);
    if (!answer) return true;
    if (isOpen) admCloseAdmin(name);
    smTell(answer == admBadPassword ? SESS_REFU_BADPASSW_ADMIN : smRefusalFor(answer).message, sess.sessNum, name,
           sess.platform);
    return false;
}

// ---- Node and administrator ----------------------------------------------------------------------------------------

namespace
{
struct Party {
    const AdmParty kind;
    const Claim& claim;
    const VerbBlock field;
    const bool takesPart;
    int& result;
    Proof proof{};
    bool isSent = false, isOthers = false; // whether a password was sent, and whether it was the other party's
    std::optional<SmTurn> turn{};
};
} // namespace

// Notes whether a password was sent for `party`, and whether it is that of `other`. With DES it always seems to be.
static void look(Party& party, const Party& other, const Verb& first)
{
    const std::span<const std::byte> message = first[party.field];
    party.isSent = party.takesPart && !message.empty();
    party.isOthers = other.takesPart && Proof(other.proof).open(message);
}

// Waits until the node's password may be tried, and then the administrator's, unless the client has sent none for the
// administrator, or the node's password for both. The node comes first, since look() tries the node's password.
static bool awaitTurns(SmSession& sess, Party& user, Party& node, const Verb& first)
{
    if (node.takesPart) node.turn = smAwaitTurn(sess, node.kind, node.claim.name);
    if (node.takesPart && !node.turn) return false;
    look(user, node, first);
    look(node, user, first);
    if (!user.isSent || user.isOthers) return true;
    user.turn = smAwaitTurn(sess, user.kind, user.claim.name);
    return user.turn.has_value();
}

static void blame(const SmSession& sess, const Party& party)
{
    (void)(party.kind == AdmParty::admin ? admUpdateAdminSignOn(party.claim.name, false)
                                         : admUpdateNodeSignOn(party.claim.name, {}, false));
    smTell(SESS_OTHER_PASSWORD_WRONG, sess.sessNum, party.claim.name, sess.platform);
}

// Called when one party has proved its password. A wrong password for the other party counts as a guess only with AES:
// DES does not show whether the client has sent one password for both.
static void endTurns(const SmSession& sess, const Party& proven, const Party& other, bool aes)
{
    smNoteRight(sess, proven.kind, proven.claim.name, proven.turn);
    if (aes && other.isSent && !other.isOthers && other.result != authOk)
        blame(sess, other);
    else if (other.takesPart && (other.result == authOk || other.kind == AdmParty::node))
        smNoteRight(sess, other.kind, other.claim.name, other.turn);
}

// Opens the parties' first messages, and returns how many had the right password. The others get random keys.
static int openAll(std::span<Party> parties, const Verb& first)
{
    int opened = 0;
    for (Party& party : parties) {
        if (!party.takesPart) continue;
        if (party.proof.open(first[party.field]))
            opened++;
        else if (!party.proof.pretend())
            return -1;
    }
    return opened;
}

static bool answerAll(SmSession& sess, std::span<const Party> parties, const SecretKey& challenge)
{
    VerbBuilder verb(VB_SignOnAuthEx);
    std::vector<std::byte> answer;
    for (const Party& party : parties) {
        if (!party.takesPart) continue;
        if (!party.proof.answer(challenge, answer)) return noKeys(sess) == authOk;
        verb.set(party.field, answer);
    }
    return smSendVerb(sess, verb);
}

static void keepPassword(SmSession& sess, std::string_view password)
{
    smForget(sess.password);
    sess.password = password;
}

int smDualAuthenticate(SmSession& sess, const Claim& node, const Claim& user, SignOnResults& results, bool isSecondary)
{
    if (!sess.authRequired) return authOk;
    const bool hasUser = !user.name.empty(), aes = usesAes(sess, sess.clientType);
    results = {authWrong, authWrong};
    Party parties[] = {
        {AdmParty::admin, user, vb::SignOnAuthEx::userAuth, hasUser, results.user},
        {AdmParty::node, node, vb::SignOnAuthEx::nodeAuth, !hasUser || user.name == node.name, results.node}};
    SecretKey challenge;
    bool isTooOld = true; // every party needs AES, which the client lacks
    if (!smRandomKey(aes, challenge)) return noKeys(sess);
    for (Party& party : parties) {
        if (!party.takesPart) continue;
        const bool isOld = !aes && needsAes(party.kind, party.claim.name, party.claim.password);
        if (!party.proof.begin(isOld ? "" : party.claim.password, aes)) return noKeys(sess);
        isTooOld &= isOld;
    }

    const Verb first = receiveFirst(sess, VB_SignOnAuthEx);
    if (!first || !awaitTurns(sess, parties[0], parties[1], first)) return authFailed;
    const int opened = openAll(parties, first);
    if (opened < 0) return noKeys(sess);
    if (opened == 0) return authWrong;
    if (!answerAll(sess, parties, challenge)) return authFailed;
    const Verb last = receiveLast(sess, VB_SignOnAuthEx);
    const Party* proven = nullptr;
    for (Party& party : parties) {
        if (!last || !party.takesPart || !party.proof.isGood(last[party.field], challenge)) continue;
        party.result = authOk;
        if (!proven) proven = &party;
    }
    if (!proven && isTooOld) smTellRefusal(sess, SESS_REFU_DLCLIENT);
    if (!proven) return authWrong;

    if (aes) admNoteAes(proven->kind, proven->claim.name);
    endTurns(sess, *proven, parties[proven == parties], aes);
    (isSecondary ? sess.secondaryKey : sess.key) = proven->proof.sessionKey;
    if (!isSecondary) keepPassword(sess, proven->claim.password);
    return authOk;
}

// ---- The sign-on of a node -----------------------------------------------------------------------------------------

static int merge(const SignOnResults& results)
{
    if (results.user == authOk || results.user == authExpired) return results.user;
    if (results.node == authOk) return authOk;
    return results.user != authWrong ? results.user : results.node;
}

static int authenticateOne(SmSession& sess, const Claim& claim, ClientType type, int& result)
{
    result = smAuthenticate(sess, claim.name, type, claim.password);
    if (result == authOk) keepPassword(sess, claim.password);
    return result;
}

int smAuthenticateSignOn(SmSession& sess, std::string_view nodePassword, std::string_view userPassword,
                         SignOnResults& results)
{
    constexpr int foundExpired = 2;
    if (results.node == authLocked) return authLocked;
    const SignOnResults found = results;
    results = {};
    if (!sess.authRequired) return authOk;
    const Claim node{sess.id, nodePassword}, user{sess.userId, userPassword};
    if (!sess.funcMap.has(canUserId)) {
        if (user.name.empty()) return authenticateOne(sess, node, sess.clientType, results.node);
        if (user.name != node.name) return authenticateOne(sess, user, ClientType::admin, results.user);
    }
    if (const int rc = smDualAuthenticate(sess, node, user, results)) return rc;
    if (results.user == authOk && found.user == authLocked) results.user = authLocked;
    if (results.user == authOk && found.user == foundExpired) results.user = authExpired;
    if (results.node == authOk && found.node == foundExpired) results.node = authExpired;
    return merge(results);
}

// ---- This server proves who it is ----------------------------------------------------------------------------------

static int receiveFromServer(SmSession& sess, VerbCode expected, Verb& verb)
{
    constexpr std::uint8_t expired = 3;
    verb = smRecvVerb(sess);
    if (!verb) return authFailed;
    if (verb.code() == expected) return authOk;
    if (verb.code() == VB_AuthResult) return verb[vb::AuthResult::result] == expired ? authExpired : authWrong;
    smOutOfSequence(sess, verb);
    return authFailed;
}

// Proves the password to the other server. If the other server has not shown that it knows the password, the last
// message is random: a right answer could be used to test passwords.
int smProveTo(SmSession& sess, std::string_view password, SecretKey& key)
{
    const bool aes = usesAes(sess, ClientType::server);
    SecretKey passwordKey, challenge, echo, theirs;
    std::vector<std::byte> message;
    if (!smPasswordKey(password, aes, passwordKey) || !smRandomKey(aes, key) || !smRandomKey(aes, challenge) ||
        !encryptBoth(passwordKey, key, challenge, message))
        return noKeys(sess);
    if (!sendAuth(sess, message)) return authFailed;

    Verb verb;
    if (const int rc = receiveFromServer(sess, VB_SignOnAuth, verb)) return rc;
    const bool isRight =
        decryptBoth(key, verb[vb::SignOnAuth::authData], echo, theirs) && equalSecrets(echo.bytes(), challenge.bytes());
    if (isRight ? !smEncrypt(key, theirs.bytes(), message) : !randomBytes(message)) return noKeys(sess);
    if (!sendAuth(sess, message)) return authFailed;
    return isRight ? authOk : authWrong;
}

int dualAuthServer(SmSession& sess)
{
    if (!admHasServerPassword()) {
        smTell(SESS_REFU_NO_SERVER_PW);
        return authWrong;
    }
    std::string password = admGetServerPassword();
    SecretKey key; // not used
    Verb verb;
    int rc = smProveTo(sess, password, key);
    smForget(password);
    if (!rc) rc = receiveFromServer(sess, VB_AuthResult, verb);
    if (!rc && verb[vb::AuthResult::result] != static_cast<std::uint8_t>(AuthVerdict::accepted)) rc = authWrong;
    if (rc == authWrong) smTell(SESS_REFU_BADPASSW_SERVER, sess.sessNum, sess.id, sess.platform);
    return rc;
}

bool smIsAdminEnabled(std::string_view name)
{
    const unsigned enabled = pkGetSessionsEnabled();
    return enabled & adminSessions || (enabled & systemSessions && admAuthSystem(name) == admOk);
}
