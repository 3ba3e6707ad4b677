// Changes passwords. A new password is enciphered with a key made from the old one.
#include "session/signon/smpw.h"

#include "accounts/accounts.h"
#include "accounts/admin.h"
#include "accounts/node.h"
#include "accounts/settings.h"
#include "kernel/convert.h"
#include "kernel/options.h"
#include "messages/session.h"
#include "output/trace.h"
#include "session/signon/smrequest.h"
#include "session/signon/smsignon.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

static constexpr std::size_t longestVerifier = 80; // the longest password, filled up to whole blocks of AES

using Update = std::uint8_t (*)(SmSession& sess, TmTxnDesc* txn, const Verb& verb, std::string_view current);

// Lets the peer replace the password that is valid now. It can be newer than the one by which the peer has signed on.
static RequestRc run(SmSession& sess, VerbCode request, Update update, bool endsSession)
{
    const auto serve = [&](TmTxnDesc* txn, const Verb& verb) {
        const auto replace = [&](auto row, auto lock) {
            AdmSecret current;
            AdmAnswer answer = lock(txn, sess.id, row);
            if (!answer) answer = admDecryptPassword({row.password, row.cipher}, row.id, current.text);
            return answer ? std::uint8_t{nodeInternal} : update(sess, txn, verb, current.text);
        };
        return smIsAdminKind(sess.kind) ? replace(Administrator(), admLockAdmin) : replace(Node(), admLockNode);
    };
    return smRunRequest(sess, request, serve, endsSession);
}

static std::uint8_t store(SmSession& sess, TmTxnDesc* txn, std::string_view password)
{
    const AdmAnswer answer = smIsAdminKind(sess.kind) ? admSetAdminPassword(txn, sess.id, password)
                                                      : admSetNodePassword(txn, sess.id, password);
    switch (answer) {
    case admOk:
        return 0;
    case admBadPassword:
        smTellRefusal(sess, SESS_TXN_FAILED_BAD_PASSWORD);
        return nodeBadPassword;
    case admNoLogSpace:
        smTellRefusal(sess, SESS_TXN_FAILED_NO_LOG_SPACE);
        return nodeNoLogSpace;
    case admNoDbSpace:
        smTellRefusal(sess, SESS_TXN_FAILED_NO_DB_SPACE);
        return nodeNoDbSpace;
    default:
        smTellRefusal(sess, SESS_TXN_FAILED_INTERNAL_ERROR);
        return nodeInternal;
    }
}

// Deciphers the new password and stores it. Without a key the password has come in clear text.
static std::uint8_t pwSetNewVerifier(SmSession& sess, TmTxnDesc* txn, const Verb& verb, const SecretKey& key)
{
    const std::span<std::byte> verifier = verb[vb::VerUpd::newVerifier];
    std::vector<std::byte> password(verifier.begin(), verifier.end());
    const bool isReadable =
        verifier.size() <= longestVerifier && (key.size() == 0 || smDecrypt(key, verifier, password));
    const std::uint8_t reason = isReadable ? store(sess, txn, bytesAsText(password)) : std::uint8_t{nodeInternal};
    verbWipe(verifier);
    wipeMemory(password);
    return reason;
}

static bool pwCheckOldVerifier(const Verb& verb, std::string_view current, const SecretKey& key)
{
    const std::span<const std::byte> verifier = verb[vb::VerUpd::oldVerifier];
    std::vector<std::byte> password;
    const bool isRight = verifier.size() <= longestVerifier && smDecrypt(key, verifier, password) &&
                         equalSecrets(password, std::as_bytes(std::span(current)));
    wipeMemory(password);
    return isRight;
}

static std::uint8_t update(SmSession& sess, TmTxnDesc* txn, const Verb& verb, std::string_view current)
{
    if (sess.key.size() == 0) return pwSetNewVerifier(sess, txn, verb, sess.key); // the old password is not checked
    SecretKey key;
    if (current.empty() || !smVerifierKey(current, sess.key.size() == aesKeySize, key)) // a storage agent knows none
        return nodeInternal;
    if (pwCheckOldVerifier(verb, current, key)) return pwSetNewVerifier(sess, txn, verb, key);
    if (options.allowOldVerifier && pwCheckOldVerifier(verb, current, sess.key))
        return pwSetNewVerifier(sess, txn, verb, sess.key);
    smTellRefusal(sess, smIsAdminKind(sess.kind) ? SESS_REFU_BADPASSW_ADMIN : SESS_REFU_BADPASSW);
    return nodeBadPassword;
}

RequestRc smPwUpdateSession(SmSession& sess, bool endsSession)
{
    const RequestRc rc = run(sess, VB_VerUpd, update, endsSession);
    TRACE(SESSION, "session %u: the password change of %s ended with %d", sess.sessNum, sess.id.c_str(), rc);
    return rc;
}

// ---- The former protocol level -------------------------------------------------------------------------------------

// Reads a password, which the client has enciphered with the session's key or, if there is no key, sent in clear text.
static bool readTolvPassword(const SmSession& sess, std::span<std::byte> field, std::vector<std::byte>& password)
{
    const std::vector<std::byte> sent(field.begin(), field.end());
    verbWipe(field);
    password = sent;
    if (sess.key.size() && !smDecrypt(sess.key, sent, password)) return false;
    cvtEbcdicToAscii({reinterpret_cast<char*>(password.data()), password.size()});
    while (!password.empty() && password.back() == std::byte{0}) password.pop_back(); // the padding to whole blocks
    return true;
}

static std::uint8_t tolvUpdatePassword(SmSession& sess, TmTxnDesc* txn, const Verb& verb, std::string_view current)
{
    using namespace vb::UpdIDParms1;
    std::vector<std::byte> old, next;
    const bool isReadable = readTolvPassword(sess, verb[oldVerifier], old);
    std::uint8_t reason = nodeBadPassword;
    if (readTolvPassword(sess, verb[newVerifier], next) && isReadable &&
        equalSecrets(old, std::as_bytes(std::span(current))))
        reason = store(sess, txn, bytesAsText(next));
    else
        smTellRefusal(sess, SESS_TXN_FAILED_BAD_PASSWORD);
    wipeMemory(old);
    wipeMemory(next);
    return reason;
}

RequestRc tolvPasswordExchange(SmSession& sess) { return run(sess, VB_UpdIDParms1, tolvUpdatePassword, true); }
