// Other servers and storage agents. Each side proves its own password, which the other side has stored.
#include "accounts/server.h"
#include "accounts/settings.h"
#include "db/db.h"
#include "kernel/atend.h"
#include "kernel/crypt.h"
#include "kernel/options.h"
#include "messages/lanfree.h"
#include "messages/session.h"
#include "output/trace.h"
#include "session/resourcewait.h"
#include "session/signon/outbound_private.h"
#include "session/signon/smauth.h"
#include "session/signon/smkind_private.h"
#include "session/signon/smrequest.h"
#include "session/smunauthenticated.h"
#include "session/verbs/verbs.h"

// ---- Keys ----------------------------------------------------------------------------------------------------------

bool smCompareKeys(SmSession& sess, std::string_view known, KeyState& state)
{
    // The mode bits say what the other server wants: a comparison with the stored key, or a new
    // key. A verb with neither bit set is answered as out of sequence.
    enum : std::uint16_t { compare = 1, establish = 4 };
    enum Verdict : std::uint8_t { same = 1, none = 3, different = 4 };
    const Verb verb = smRecvVerb(sess);
    if (!verb) return false;
    const std::uint16_t mode = verb[vb::ServerVerify::mode];
    if (verb.code() != VB_ServerVerify || !(mode & (compare | establish))) return smOutOfSequence(sess, verb);
    const std::string_view shown = verb[vb::ServerVerify::key];
    const bool isSame = equalSecrets(std::as_bytes(std::span(shown)), std::as_bytes(std::span(known)));
    // An empty stored key gives none, whatever key was shown. With K1 stored and K2 shown, mode 1
    // answers 4 and leaves the state differs. Mode 4 also answers 4, but the state becomes isNew,
    // so agreeOnKey later takes a new key instead of refusing.
    const Verdict verdict = known.empty() ? none : isSame ? same : different;
    state = verdict == different ? KeyState::differs : KeyState::verified;
    if (verdict == none || mode & establish) state = KeyState::isNew;
    TRACE(SESSION, "session %u: verification of %s: %d", sess.sessNum, sess.id.c_str(), verdict);

    VerbBuilder answer(VB_ServerVerifyResp);
    answer.set(vb::ServerVerifyResp::result, verdict);
    // The result tells only whether the answer went out. A differing key still returns true, and
    // agreeOnKey refuses it once the passwords have been checked.
    return smSendVerb(sess, answer);
}

// Receives the key that the other server proposes and stores it under the session's id. An empty
// key is refused like a failed store, because smCompareKeys would read an empty stored key as no
// key at all.
static bool takeNewKey(SmSession& sess)
{
    const auto serve = [&sess](TmTxnDesc* txn, const Verb& verb) {
        const std::string_view key = verb[vb::ServerUpdKey::key];
        const bool isStored = !key.empty() && admSetServerKey(txn, sess.id, key, false) == admOk;
        if (!isStored) smTellRefusal(sess, SESS_TXN_FAILED_INTERNAL_ERROR);
        return isStored ? std::uint8_t{0} : std::uint8_t{nodeInternal};
    };
    const DbVitalWork vital;
    return smRunRequest(sess, VB_ServerUpdKey, serve, false) == requestDone;
}

// Acts on the state that smCompareKeys left behind. It must run after the password checks, since
// with isNew it lets the other server replace the stored key.
static bool agreeOnKey(SmSession& sess, SignOn& signOn)
{
    switch (signOn.keyState) {
    case KeyState::verified:
        return true;
    case KeyState::isNew:
        if (!takeNewKey(sess)) return false;
        signOn.keyState = KeyState::verified;
        return true;
    case KeyState::differs:
        break;
    }
    smTellRefusal(sess, SESS_REFU_OTHER_KEY); // needs no answer: smCompareKeys has told the other server
    return false;
}

// ---- Sign-on -------------------------------------------------------------------------------------------------------

// Marks the server as in use, and checks that it was not changed or removed during the proof.
static bool beginUse(const SmSession& sess, SignOn& signOn)
{
    // This lookup takes a use of the definition that someone must give back. isInUse is set
    // directly after it, before the passwords are compared, so the cleanup in smServerSetup
    // releases the definition even when the comparison fails.
    ServerDefinition now;
    if (admLookupServer(sess.id, now) != admOk) return false;
    signOn.isInUse = true;
    const AdmSecret known{std::move(now.password)}, other{std::move(now.nodePassword)};
    // signOn.password was read before the proof. If it was changed here in the meantime, the proof
    // was made against an outdated password and must not count.
    return known.text == signOn.password;
}

// Checks the other server's proof, records the outcome and sends the verdict. A right password is
// not enough: the definition must be unchanged and the recording must succeed as well.
static bool smCheckServerPassword(SmSession& sess, SignOn& signOn)
{
    int rc = smAuthenticate(sess, sess.id, ClientType::server, signOn.password);
    // authFailed ends the sign-on with nothing recorded and no verdict sent, unlike a wrong
    // password.
    if (rc == authFailed) return false;
    if (rc == authOk && !beginUse(sess, signOn)) rc = authWrong;
    // Wrong passwords are recorded too, with false as the last argument. The answer can still turn
    // down a server whose password was right, and then it decides which refusal text is shown.
    const AdmAnswer noted = admRecordServerSignOn(sess.id, sess.clientLevel, sess.funcMap, rc == authOk);
    if (rc == authOk && noted == admOk) return smSendAuthResult(sess, AuthVerdict::accepted);
    smTellRefusal(sess, rc == authOk ? smRefusalFor(noted).message : SESS_REFU_BADPASSW_SERVER);
    (void)smSendAuthResult(sess, AuthVerdict::refused);
    return false;
}

// Passes the session's totals on under the name used at sign-on. The clock counts nanoseconds, so
// a session of 1,500,000,000 ns is recorded as 1500 ms.
static void recordStats(const SmSession& sess, const std::string& name)
{
    constexpr std::uint64_t millisecond = 1'000'000;
    admRecordServerStats(
        name, {
                  .bytesReceived = sess.bytesReceived,
                  .bytesSent = sess.bytesSent,
                  .durationMs = static_cast<std::uint32_t>((clockMonotonicNs() - sess.startNs) / millisecond),
                  .idleMs = static_cast<std::uint32_t>(sess.idleWaitMs),
                  .commMs = static_cast<std::uint32_t>(sess.commWaitMs),
              });
}

// Runs the session after the sign-on. A storage agent's session for a client is cancelled if it stays silent too long.
static void runSession(SmSession& sess, SignOn& signOn)
{
    // The wait is registered only for the two kinds below, but the variable has to live out here
    // so that the registration lasts until smRunSession returns.
    std::optional<ResourceWait> wait;
    // Captures the session number and not the session, so a cancel that comes late finds nothing
    // by that number instead of touching a session that has gone.
    const auto cancel = [number = sess.sessNum] {
        if (const Session waiting = smFindSession(number)) smAbortSession(*waiting, TermReason::cancelled);
    };
    // The larger of the two limits applies: with 60 minutes for resources and 15 for idling, the
    // wait ends after 60.
    if (sess.kind == SessionKind::agentNode || sess.kind == SessionKind::agentProxy)
        wait.emplace(ResourceWaiter{.kind = WaitKind::session,
                                    .session = sess.sessNum,
                                    .timeoutMinutes = static_cast<std::uint32_t>(std::max<std::int64_t>(
                                        options.resourceTimeoutMinutes, options.idleTimeoutMinutes)),
                                    .abort = cancel});
    smRunSession(sess, signOn);
}

// Runs the steps in the order in which the other server expects them: sign-on answer, key
// comparison for kinds that have keys, password proof, the check in the other direction, then the
// key agreement. The first step that fails ends the session's sign-on.
static void signOnServer(SmSession& sess, SignOn& signOn, const std::string& key)
{
    const bool hasKey = smFindKind(sess.kind)->has(comparesKeys);
    if (!smSendSignOnResp(sess, signOnAccepted)) return;
    if (hasKey && !smCompareKeys(sess, key, signOn.keyState)) return;
    const bool isRight = smCheckServerPassword(sess, signOn);
    // From here on nothing needs the password, so it is wiped before the result is looked at and
    // does not stay in memory while the session runs.
    smForget(signOn.password);
    if (!isRight || dualAuthServer(sess) != authOk) return;
    // The kind decided above whether keys were compared. Without that comparison keyState says
    // nothing about this server, so both steps hang on the same flag.
    if (hasKey && !agreeOnKey(sess, signOn)) return;
    smProtect(sess, sess.id);
    runSession(sess, signOn);
}

// Without a password of its own this server could not take part in the proof, so it turns the
// other one away before accepting the sign-on. The refusal is sent here, and callers just return.
static bool hasPassword(SmSession& sess)
{
    if (admHasServerPassword()) return true;
    smTell(SESS_REFU_NO_SERVER_PW);
    (void)smSendSignOnResp(sess, signOnNotNow);
    return false;
}

// Refuses a server that would send its events in Unicode when the options have switched Unicode off.
static bool takesUnicode(SmSession& sess)
{
    // Other kinds, and event servers that do not ask for Unicode, pass with isUnicode left as it
    // was.
    if (sess.kind != SessionKind::eventServer || !sess.funcMap.has(wantsUnicode)) return true;
    sess.isUnicode = options.unicodeEnabled;
    if (!sess.isUnicode) smRefuse(sess, {SESS_REFU_DLSERVER, signOnNoUnicode});
    return sess.isUnicode;
}

void smServerSetup(SmSession& sess, SignOn& signOn)
{
    sess.authRequired = true; // also when authentication is off
    if (!takesUnicode(sess) || !hasPassword(sess)) return;
    // A copy, because the cleanup below runs after the whole session and must release the same
    // name that was looked up.
    const std::string name = sess.id;
    ServerDefinition server;
    if (const AdmAnswer answer = admLookupServer(name, server)) return smRefuse(sess, smRefusalFor(answer));
    admReleaseServer(name); // until the proof, the server can be changed or removed
    // Runs on each way out from here. It releases only the use that beginUse took, as the first
    // one has been given back above, and it records statistics only for sessions that got as far
    // as being signed on.
    const AtEnd close([&] {
        if (!signOn.isInUse) return;
        if (sess.isSignedOn) recordStats(sess, name);
        admReleaseServer(name);
    });
    // nodePassword plays no part in this direction, so it is wiped at once. The other password is
    // swapped into signOn, which avoids a second copy.
    smForget(server.nodePassword);
    signOn.password.swap(server.password);
    signOnServer(sess, signOn, server.key);
}

// ---- Storage agents ------------------------------------------------------------------------------------------------

static bool hasGoodLevel(SmSession& sess)
{
    constexpr ClientLevel oldest{5, 2, 3, 0}, newest{5, 5, 7, 0xFFFF};
    if (sess.clientLevel >= oldest && sess.clientLevel <= newest) return true;
    const bool isOld = sess.clientLevel < oldest;
    smTell(isOld ? SM_STA_DOWNLEVEL : SM_STA_UPLEVEL, sess.id);
    (void)smSendSignOnResp(sess, isOld ? signOnTooOld : signOnNoRoom);
    return false;
}

// Being defined as a server does not make the peer a storage agent, so its name is checked
// separately before the normal server sign-on begins.
static bool isAgent(SmSession& sess)
{
    if (smIsAgent(sess.id)) return true;
    smTell(SM_STA_NO_PATH, sess.sessNum, sess.id);
    (void)smSendSignOnResp(sess, signOnNotAllowed);
    return false;
}

void doDbServer(SmSession& sess, SignOn& signOn)
{
    // Each check sends its own refusal, and the second is skipped after the first fails, so the
    // agent gets a single answer.
    if (hasGoodLevel(sess) && isAgent(sess)) smServerSetup(sess, signOn);
}

// ---- Registration --------------------------------------------------------------------------------------------------

// Signs on a server that is not defined here yet. It can only prove that it knows this server's password. The proof
// needs AES: with DES, any peer could find the password.
void smServerRegistration(SmSession& sess, SignOn&)
{
    sess.authRequired = true;
    if (!isAesAvailable() || !sess.funcMap.has(canServerAes)) return smRefuse(sess, {SESS_REFU_DLCLIENT, signOnTooOld});
    if (!admIsCrossDefineOn()) return smRefuse(sess, {SESS_REFU_NO_CROSSDEF, signOnNotNow});
    // hasPassword answers by itself when it fails, so the accepting answer goes out only if no
    // refusal has been sent.
    if (!hasPassword(sess) || !smSendSignOnResp(sess, signOnAccepted)) return;
    std::string password = admGetServerPassword();
    // Guesses count for this server's name, since a peer could state a new name for each guess.
    const int rc = smAuthenticate(sess, admGetServerName(), ClientType::server, password);
    // Wiped ahead of the returns below, so that no outcome leaves the password behind.
    smForget(password);
    if (rc == authFailed) return;
    if (rc != authOk) smTellRefusal(sess, SESS_REFU_BADPASSW_SERVER);
    // A wrong password is answered with a verdict as well. Only a right one whose verdict was
    // delivered goes on to the registration.
    if (!smSendAuthResult(sess, rc == authOk ? AuthVerdict::accepted : AuthVerdict::refused) || rc != authOk) return;
    // smRunSession is not used here, so the session is put into its running state by hand before
    // regServ takes over.
    sess.state = SessState::run;
    sess.inTxn = false;
    smNoteSignedOn(sess);
    (void)regServ(sess);
}
