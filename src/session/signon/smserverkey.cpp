// The verification key, by which two servers recognise each other, and the replacement of expired passwords. The other
// server changes its copy first, and gets the old value back if this server cannot store the new one.
#include <utility>

#include "accounts/server.h"
#include "command/txn.h"
#include "kernel/strings.h"
#include "messages/session.h"
#include "output/outmsg.h"
#include "session/signon/outbound_private.h"
#include "session/verbs/nodereason.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

// ---- Transactions on the other server ------------------------------------------------------------------------------

enum : std::uint8_t { voteCommit = 1, voteAbort = 2 };

static Message<> txnReasonText(std::uint8_t reason)
{
    struct Row {
        NodeReason reason;
        Message<> text;
    };
    // Folds the many reasons into fewer texts. A reason without a row, such as nodeBadPassword,
    // gets the general RESP_TRANS_FAILED.
    static constexpr Row texts[] = {
        {nodeInternal, RESP_SERVER_ERROR},      {nodeNotFound, RESP_NOT_FOUND},
        {nodeNoData, RESP_NOT_FOUND},           {nodeNoPolicy, RESP_NOT_FOUND},
        {nodeInUse, RESP_ITEM_INUSE},           {nodeNoMountPoint, RESP_ITEM_NOT_AVAIL},
        {nodeUnavailable, RESP_ITEM_NOT_AVAIL}, {nodeDataUnavailable, RESP_ITEM_NOT_AVAIL},
        {nodeNoSpace, RESP_STORAGE_SPACE},      {nodeNotWritable, RESP_STORAGE_SPACE},
        {nodeNoLogSpace, RESP_LOG_SPACE},       {nodeNoDbSpace, RESP_DB_SPACE},
        {nodeNoMemory, RESP_NO_MEMORY},         {nodeStoredAlready, RESP_ITEM_EXISTS},
        {nodeNameTaken, RESP_ITEM_EXISTS},      {nodeNoFs, RESP_NOT_DEFINED},
        {nodeNotDefined, RESP_NOT_DEFINED},     {nodeMayNotDelete, RESP_NOT_AUTH},
        {nodeNotAuthorized, RESP_NOT_AUTH},     {nodeMountLimit, RESP_EXCEED_MAXNUMMP},
    };
    for (const Row& row : texts)
        if (row.reason == reason) return row.text;
    return RESP_TRANS_FAILED;
}

// The other server sends no reply to this verb, so servOk just means that it was sent. A
// transaction that could not begin there shows up in the answer to endTxn.
ServRc SmServSess::beginTxn()
{
    VerbBuilder verb(VB_BeginTxn);
    return send(verb) ? servOk : servFailed;
}

// Sends the vote and waits for the other server's own. If the connection fails, reason stays 0,
// which lets a caller tell a lost connection from a refusal with a reason.
ServRc SmServSess::endTxn(bool commit, std::uint8_t& reason)
{
    reason = 0;
    VerbBuilder verb(VB_EndTxn);
    verb.set(vb::EndTxn::vote, commit ? voteCommit : voteAbort);
    if (!send(verb)) return servFailed;
    const Verb answer = receive(VB_EndTxn);
    if (!answer) return servFailed;
    const ServRc rc = takeEnd(answer, reason);
    // takeEnd has printed nothing for servNotFound, so the message is made up for here, and the
    // caller sees a plain failure.
    if (rc != servNotFound) return rc;
    outMsgf(SESS_VVOL_TXN_ERROR, request.server, txnReasonText(reason));
    return servFailed;
}

// Reads the other server's vote. An abort is reported here, except for nodeNotFound, which is
// handed back silently so that the caller can decide what it means. A vote other than abort counts
// as success.
ServRc SmServSess::takeEnd(const Verb& answer, std::uint8_t& reason)
{
    reason = answer[vb::EndTxn::reason];
    if (answer[vb::EndTxn::vote] != voteAbort) return servOk;
    if (reason == nodeNotFound) return servNotFound;
    outMsgf(SESS_VVOL_TXN_ERROR, request.server, txnReasonText(reason));
    return servFailed;
}

// ---- The verification key ------------------------------------------------------------------------------------------

static bool isForNode(const SmServSess& server)
{
    return smOpenMode(server.request.mode).signsOnAs == ClientType::serverNode;
}

// A server holds two keys for the other one: which of them applies depends on whether this session
// signs on as a node. presentKey, wantsNewKey and admKeepServerKey must agree on that choice, or a
// key would be checked against the wrong entry.
static const std::string& presentKey(const SmServSess& server)
{
    return isForNode(server) ? server.definition.nodeKey : server.definition.key;
}

static bool wantsNewKey(const SmServSess& server)
{
    return isForNode(server) ? server.definition.nodeKeyReset : server.definition.keyReset;
}

ServRc smVerifyServerKey(SmServSess& server, KeyVerdict& verdict)
{
    constexpr std::uint16_t verify = 1, establish = 4;
    admReadServerKeys(server.definition); // the other server may have sent a new key since the look-up
    VerbBuilder question(VB_ServerVerify);
    // Without a key, or when a reset is due, there is nothing worth comparing, so the question
    // asks to establish one instead of verifying it.
    question.set(vb::ServerVerify::mode, wantsNewKey(server) || presentKey(server).empty() ? establish : verify)
        .set(vb::ServerVerify::key, server.toTarget(presentKey(server)));
    if (!server.send(question)) return servFailed;
    const Verb answer = server.receive(VB_ServerVerifyResp);
    if (!answer) return servFailed;
    verdict = static_cast<KeyVerdict>(answer[vb::ServerVerifyResp::result]);
    // The verdict comes from the connection as a bare number. The cases list the values that are
    // accepted; with another one the two servers no longer understand each other, and the session
    // is given up.
    switch (verdict) {
    case KeyVerdict::verified:
    case KeyVerdict::noKeyThere:
    case KeyVerdict::differs:
        return servOk;
    }
    server.isLost = true;
    return servFailed;
}

// Sends the key in a transaction of its own. The conditions are tried from left to right, so after
// a failed step nothing more is sent.
static ServRc sendKey(SmServSess& server, std::string_view key)
{
    VerbBuilder verb(VB_ServerUpdKey);
    verb.set(vb::ServerUpdKey::key, server.toTarget(key));
    std::uint8_t reason = 0;
    if (server.beginTxn() == servOk && server.send(verb) && server.endTxn(true, reason) == servOk) return servOk;
    outMsgf(SESS_VVOL_KEY_UPD_ERROR, server.request.server);
    return servFailed;
}

// Gives both servers a new key. If this server cannot store it, the other one gets the old key back, and that is a
// success, too: both hold the same key.
static ServRc giveNewKey(SmServSess& server)
{
    const std::string key = admGetDefaultServerKey();
    if (const ServRc rc = sendKey(server, key)) return rc;
    if (admKeepServerKey(server.request.server, key, isForNode(server)) == admOk) return servOk;
    // The definition in server has not been changed, so presentKey still gives the old key. If
    // this sending fails too, the caller gets servFailed.
    return sendKey(server, presentKey(server));
}

ServRc smAgreeOnKey(SmServSess& server, KeyVerdict verdict)
{
    // A session that signs on as a node replaces the key just when this server has a default key
    // to give. Other sessions go on without this test.
    const bool hasKey = !isForNode(server) || !admGetDefaultServerKey().empty();
    if (hasKey && (wantsNewKey(server) || verdict == KeyVerdict::noKeyThere)) {
        if (const ServRc rc = giveNewKey(server)) return rc;
        verdict = KeyVerdict::verified;
    }
    // A verdict of differs does not lead to a new key by itself. A session between servers then
    // ends with servVerificationFailed, while one that signs on as a node goes on with validated
    // set to false.
    server.validated = verdict == KeyVerdict::verified;
    return server.validated || isForNode(server) ? servOk : servVerificationFailed; // a node's data can still be read
}

// ---- Expired passwords ---------------------------------------------------------------------------------------------

static std::string randomPassword()
{
    constexpr std::size_t size = 64; // the most that is allowed, so that it is long enough for any server
    constexpr std::string_view characters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_.-+&";
    // There are 41 characters, and 256 / 41 is 6, so fair is 6 * 41 - 1 = 245. Bytes from 246 to
    // 255 are drawn again; otherwise the first ten characters would turn up more often than the
    // rest. The set has no lower case, so strUpper in sendPasswords leaves a new password
    // unchanged.
    constexpr std::uint8_t fair = 256 / characters.size() * characters.size() - 1; // each character is equally likely
    std::string password;
    while (password.size() < size) {
        std::byte random{};
        // An empty result stands for failure; smRenewExpiredPassword checks for it before it
        // contacts the other server.
        if (!randomBytes({&random, 1})) return {};
        const auto number = static_cast<std::uint8_t>(random);
        if (number <= fair) password += characters[number % characters.size()];
    }
    return password;
}

// Sends the old password as proof together with the new one, both under the same key. The old one
// is taken from request.password, so that must hold what the other server accepts at this moment.
static bool sendPasswords(SmServSess& server, const SecretKey& key, std::string_view newPassword)
{
    const auto enciphered = [&](std::string_view password, std::vector<std::byte>& result) {
        std::string text = server.toTarget(strUpper(password));
        const bool done = smEncrypt(key, std::as_bytes(std::span(text)), result);
        // Wipes the converted clear text also when the encryption has failed.
        wipeMemory(std::as_writable_bytes(std::span(text)));
        return done;
    };
    std::vector<std::byte> oldVerifier, newVerifier;
    if (!enciphered(server.request.password, oldVerifier) || !enciphered(newPassword, newVerifier)) return false;
    VerbBuilder verb(VB_VerUpd);
    verb.set(vb::VerUpd::oldVerifier, oldVerifier).set(vb::VerUpd::newVerifier, newVerifier);
    return server.send(verb);
}

// Changes the password on the other server, in a new session. Older servers want it enciphered with the session's key.
static ServRc changeThere(SmServSess& server, std::string_view newPassword, bool underSessionKey)
{
    SmServSess there(server.request);
    // The new session goes to the address that the definition of the first one holds.
    there.definition.highAddress = server.definition.highAddress;
    there.definition.lowAddress = server.definition.lowAddress;
    there.request.mode = OpenMode::passwordRenewal;
    if (smSignOnToServer(there) != servOk) return servFailed;

    SecretKey key = there.sess->key;
    // The kind of key is noted before smVerifierKey overwrites key, which starts out as the
    // session's key.
    const bool aes = key.size() == aesKeySize;
    if (!key.size()) { // without a key the passwords would travel in clear text
        outMsgf(SESS_VVOL_PASSWORD_UPD_ERROR, server.request.server);
        return servFailed;
    }
    // The regular way derives the key from the old password. With underSessionKey this step is
    // left out, and key remains that of the session.
    if (!underSessionKey && !smVerifierKey(there.toTarget(server.request.password), aes, key)) return servFailed;
    std::uint8_t reason = 0;
    if (there.beginTxn() == servOk && sendPasswords(there, key, newPassword) && there.endTxn(true, reason) == servOk)
        return servOk;
    // Just a refused password is worth a second try, since an older server can't read what was
    // enciphered with the derived key. The flag is then set, so there is at most one repetition,
    // and it signs on anew.
    if (reason == nodeBadPassword && !underSessionKey) return changeThere(server, newPassword, true);
    outMsgf(SESS_VVOL_PASSWORD_UPD_ERROR, server.request.server);
    return servFailed;
}

// Renews the password in a fixed order: the other server first, then the stored one here, then a
// new sign-on. If the first step fails, this server has changed nothing.
ServRc smRenewExpiredPassword(SmServSess& server)
{
    const std::string newPassword = randomPassword();
    if (newPassword.empty()) return servFailed;
    if (const ServRc rc = changeThere(server, newPassword, false)) return rc;
    // From here on the other server expects the new password, so request.password must hold it:
    // both the sign-on below and the way back in changeThere use it as the present one.
    const std::string oldPassword = std::exchange(server.request.password, newPassword);
    if (admSetNodePasswordAt(server.request.server, newPassword) == admOk) {
        admTellDeviceChange(); // the database may have to be restored from that server
        return smSignOnToServer(server);
    }
    // Roles are swapped on the way back: the new password is the proof, and the old one is what
    // gets set. If that fails as well, the two servers hold different passwords, and the message
    // says so.
    if (changeThere(server, oldPassword, false) != servOk) outMsgf(SESS_VVOL_PASSWORD_MISMATCH, server.request.server);
    // Matches the request to what is stored here again. The result is a failure even if the way
    // back has worked, because the password is still the expired one.
    server.request.password = oldPassword;
    return servFailed;
}
