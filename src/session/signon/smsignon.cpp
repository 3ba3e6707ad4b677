// Builds and reads the verbs around a sign-on.
#include "session/signon/smsignon.h"

#include <algorithm>

#include "accounts/settings.h"
#include "kernel/options.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/session.h"
#include "output/dump.h"
#include "output/events.h"
#include "session/smaffinity.h"
#include "session/smunauthenticated.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"

// Assembles the verbs with which the server answers a peer that signs on, and takes in what newer
// peers state about themselves. smSignOnEnhanced stores the peer's attributes in the session, and
// the answers depend on them later: the function map, the user id and the affinity id decide which
// verbs and fields are sent. A refusal starts as an account answer, becomes a log message and a
// code in smRefusalFor, and reaches both the log and the peer through smRefuse. The small answer
// functions translate stored node settings into the values that the verbs carry.
static constexpr std::uint8_t ascii = 21;

void smForget(std::string& secret)
{
    // The overwriting has to come first: clear() resets the length but need not touch the
    // characters, and a span over the emptied string would cover nothing.
    wipeMemory(std::as_writable_bytes(std::span(secret)));
    secret.clear();
}

// ---- Refusals ------------------------------------------------------------------------------------------------------

const Refusal& smRefusalFor(AdmAnswer answer)
{
    struct Row {
        AdmAnswer answer;
        Refusal refusal;
    };
    // Static, because the function returns a reference into this table. Several answers can share
    // a code while their messages differ: a bad password and a lock conflict both send 26, so only
    // the log tells them apart.
    static constexpr Row rows[] = {
        {admNoNode, {SESS_REFU_NOT_REG_NODE, signOnUnknown}},
        {admNoAdmin, {SESS_REFU_NOT_REG_ADMIN, signOnUnknown}},
        {admNoServer, {SESS_REFU_NOT_REG_SERVER, signOnUnknown}},
        {admNodeLocked, {SESS_REFU_NODE_LOCKED, signOnLocked}},
        {admAdminLocked, {SESS_REFU_ADMIN_LOCKED, signOnLocked}},
        {admBadPassword, {SESS_REFU_BADPASSW, signOnConflict}},
        {admLockConflict, {SESS_OP_LOCK_CONFLICT, signOnConflict}},
        {admNoLogSpace, {SESS_REFU_NO_LOG_SPACE, signOnNoLogSpace}},
        {admNoDbSpace, {SESS_REFU_NO_DB_SPACE, signOnNoDbSpace}},
        {admNoMemory, {SESS_REFU_NO_MEMORY, signOnNoMemory}},
        {admNotAuthorized, {SESS_REFU_NOT_AUTHORIZED_ADMIN, signOnNotAuthorized}},
        {admTxnAborted, {ADM_SESS_ABORTED, signOnInternal}},
        {admServerAway, {SESS_REFU_SERVER_AWAY, signOnNotNow}},
    };
    static constexpr Refusal unexpected{SESS_REFU_INTERNAL_ERROR, signOnInternal};
    const auto* const row =
        std::find_if(std::begin(rows), std::end(rows), [answer](const Row& other) { return other.answer == answer; });
    // An answer without a row is reported as an internal error, code 16. A new AdmAnswer that
    // peers should be able to distinguish therefore needs its own row.
    return row != std::end(rows) ? row->refusal : unexpected;
}

void smTellRefusal(const SmSession& sess, Message<Int, Text, Text> message)
{
    smTell(message, sess.sessNum, sess.id, sess.platform);
}

void smRefuse(SmSession& sess, const Refusal& refusal)
{
    // The message is logged before anything is sent, so the refusal is on record even if the peer
    // is gone. For the same reason the result of sending is dropped.
    smTellRefusal(sess, refusal.message);
    (void)smSendSignOnResp(sess, refusal.code);
}

// ---- Attributes of this server -------------------------------------------------------------------------------------

bool smSendIdentifyResp(SmSession& sess)
{
    using namespace vb::IdentifyResp;
    VerbBuilder verb(VB_IdentifyResp);
    // The four version fields come from protocolGeneration, thus 5, 5, 7 and 0, and not from
    // product, which supplies only the platform. Peers choose by these numbers what they send, so
    // a change here changes what arrives.
    verb.set(protocolLevel, 102)
        .set(charset, ascii)
        .set(date, localDate())
        .set(serverName, admGetServerName())
        .set(platform, product.platform)
        .set(version, protocolGeneration.version)
        .set(release, protocolGeneration.release)
        .set(level, protocolGeneration.level)
        .set(sublevel, protocolGeneration.sublevel)
        .set(functionMap, smServerFunctions().bytes());
    return smSendVerb(sess, verb);
}

bool sendQueryConfigResp(SmSession& sess)
{
    // One copy of the settings feeds the three fields, so that the addresses and the name belong
    // to the same reading.
    const ServerSettings settings = admGetSettings();
    VerbBuilder verb(VB_QueryConfigResp);
    verb.set(vb::QueryConfigResp::hlAddress, settings.highAddress)
        .set(vb::QueryConfigResp::llAddress, settings.lowAddress)
        .set(vb::QueryConfigResp::serverName, settings.serverName);
    return smSendVerb(sess, verb);
}

// ---- Attributes of the peer ----------------------------------------------------------------------------------------

namespace
{
// The two verbs declare fields of the same names in separate namespaces. Collecting the
// descriptors here lets takeEnhanced read either form with the same code.
struct EnhancedFields { // the fields that both forms of the verb have
    VerbNumber<std::uint16_t> version, release, level, sublevel;
    VerbText osLevel;
    VerbNumber<std::uint8_t> applType;
    VerbText userId;
    VerbNumber<std::uint16_t> authority, affinityId;
};
} // namespace

// The using-directive inside the lambda makes the bare names mean this verb's fields. The
// initializers go by position, and since version, release, level and sublevel have the same type,
// the compiler would not notice if two of them were swapped.
static constexpr EnhancedFields firstForm = [] {
    using namespace vb::SignOnEnhanced;
    return EnhancedFields{version, release, level, sublevel, osLevel, applType, userId, authority, affinityId};
}();
static constexpr EnhancedFields secondForm = [] {
    using namespace vb::SignOnEnhanced2;
    return EnhancedFields{version, release, level, sublevel, osLevel, applType, userId, authority, affinityId};
}();

static void takeEnhanced(SmSession& sess, const Verb& verb, const EnhancedFields& fields)
{
    sess.clientLevel = {verb[fields.version], verb[fields.release], verb[fields.level], verb[fields.sublevel]};
    sess.applType = verb[fields.applType];
    // Peers without canUserId give only their level and application type; the authority, affinity
    // id and user id in the session stay as they were.
    if (!sess.funcMap.has(canUserId)) return;
    sess.requestedAuthority = verb[fields.authority];
    sess.affinityId = verb[fields.affinityId];
    // Replacing a string is not atomic, so the user id changes under the session's mutex. The
    // numbers above are set without it.
    const Locked locked(sess.mutex);
    sess.userId = strUpper(verb[fields.userId]);
}

static void takeNote(const SmSession& sess, const Verb& verb, SignOnNote& note)
{
    note.platform = sess.platform;
    note.level = sess.clientLevel;
    note.osLevel = verb[verb.code() == VB_SignOnEnhanced2 ? secondForm.osLevel : firstForm.osLevel];
    // The fields below are read with the descriptors of the second form and must not be applied to
    // a verb of the first.
    if (verb.code() != VB_SignOnEnhanced2) return;
    note.hostName = verb[vb::SignOnEnhanced2::hostName];
    note.hostAddress = sess.connection->peerDigits(); // the address that the peer states cannot be checked
    // The stated address is only a fallback for a connection that yields no digits.
    if (note.hostAddress.empty()) note.hostAddress = verb[vb::SignOnEnhanced2::hostAddress];
    note.guid = hexDump(verb[vb::SignOnEnhanced2::guid], dumpHex);
}

int smSignOnEnhanced(SmSession& sess, SignOnNote* note)
{
    Verb verb = smRecvVerb(sess);
    const std::uint32_t code = verb.code();
    // A peer that signs off here ends the session in an orderly way, so no refusal is logged.
    if (verbIsSignOff(code)) return -1;
    if (code != VB_SignOnEnhanced && code != VB_SignOnEnhanced2) {
        // A verb that tests false is not reported as out of sequence, but the refusal below is
        // logged in either case.
        if (verb) smOutOfSequence(sess, verb);
        smTellRefusal(sess, SESS_REFU_SIGNONERR);
        return -1;
    }
    // The second form states its own area offset. It must be applied before takeEnhanced and
    // takeNote read the fields.
    if (code == VB_SignOnEnhanced2) verb.setAreaOffset(verb[vb::SignOnEnhanced2::areaOffset]);
    takeEnhanced(sess, verb, code == VB_SignOnEnhanced2 ? secondForm : firstForm);
    if (note) takeNote(sess, verb, *note);
    return 0;
}

// ---- The answer to the sign-on -------------------------------------------------------------------------------------

static std::uint8_t yesOrNo(bool yes) { return yes ? 1 : 2; }

// Whether the client shall compress. The compression of some clients can corrupt data.
static std::uint8_t compressionAnswer(const SmSession& sess, const NodeOpen* node)
{
    enum : std::uint8_t { yes = 1, no = 2, clientDecides = 3 };
    // Indexed by the stored setting: 0 leaves the choice to the client, 1 is no and 2 is yes. The
    // stored numbers differ from those that are sent.
    static constexpr std::uint8_t answers[] = {clientDecides, no, yes};
    const std::uint8_t wanted =
        node && node->compression < std::size(answers) ? answers[node->compression] : std::uint8_t{clientDecides};
    // Without a node, or when the answer is no already, there is nothing to guard against.
    // Otherwise a client lacking canPlainCompression is told no, unless the option accepts the
    // risk. A stored 2 thus becomes 1 for a capable client, but 2 with a message for another. A
    // stored 0 is overruled too, since the client could choose to compress.
    if (!node || wanted == no || options.riskCompressionCorruption || sess.funcMap.has(canPlainCompression))
        return wanted;
    smTell(SESS_INVALID_COMPRESSION, sess.sessNum, sess.id);
    return no;
}

static std::uint8_t renameAnswer(const NodeOpen* node)
{
    static constexpr std::uint8_t answers[] = {2, 1, 3}; // no, yes, the client decides
    // No node, or a stored value outside the table, counts as 0: a stored 2 sends 3, while a
    // stored 7 sends 2.
    return answers[node && node->autoFsRename < std::size(answers) ? node->autoFsRename : 0];
}

static std::uint16_t mountPointsAnswer(const NodeOpen* node)
{
    constexpr std::uint16_t noLimit = 0xFFFF, noLimitSent = 999;
    const std::uint16_t mountPoints = node ? node->maxMountPoints : 0;
    // 0xFFFF is the stored form of "no limit" and goes out as 999. Other values pass unchanged,
    // and without a node the answer is 0.
    return mountPoints == noLimit ? noLimitSent : mountPoints;
}

static bool sendNodeAttributes(SmSession& sess, const NodeOpen* node, const UserAnswer& user)
{
    // Both conditions count: a peer that can send a user id may have left it empty, and then the
    // result and authority go out as 0.
    const bool hasUser = sess.funcMap.has(canUserId) && !sess.userId.empty();

    using namespace vb::SignOnEResp;
    VerbBuilder verb(VB_SignOnEResp);
    // The subfile field runs opposite to yesOrNo: here 2 means on and 1 means off.
    verb.set(userResult, hasUser ? user.result : std::uint8_t{0})
        .set(eventVector, node ? outElClientVector(sess.id) : std::vector<std::byte>())
        .set(commTimeout, static_cast<std::uint32_t>(options.commTimeoutSeconds))
        .set(authority, hasUser ? user.authority : std::uint16_t{0})
        .set(affinityId, sess.affinityId)
        .set(subfile, admIsSubfileOn() ? 2 : 1)
        .set(autoFsRename, renameAnswer(node))
        .set(crcProtocol, node ? node->validateProtocol : std::uint8_t{0})
        .set(maxMountPoints, mountPointsAnswer(node));
    return smSendVerb(sess, verb);
}

bool smSendSignOnResp(SmSession& sess, SignOnCode code, const NodeOpen* node, const UserAnswer& user)
{
    const bool isNewNode = sess.clientType == ClientType::node && sess.funcMap.has(canEnhancedSignOn);
    // The id must exist before sendNodeAttributes, whose verb carries it. An id that the peer
    // stated in smSignOnEnhanced is kept. If none is free, the id stays 0 and the sign-on
    // continues.
    if (isNewNode && node && sess.affinityId == 0) (void)smNewAffinityId(sess);
    // Newer nodes get their attributes ahead of the SignOnResp. If that first verb fails, the
    // second is not attempted.
    if (isNewNode && !sendNodeAttributes(sess, node, user)) return false;

    using namespace vb::SignOnResp;
    VerbBuilder verb(VB_SignOnResp);
    // Refusals come without a node and get defaults: the client decides on compression, archive
    // deletion is 1 and backup deletion is 2. Note that authRequired is sent as 1 or 0, not as 1
    // or 2.
    verb.set(platform, product.platform)
        .set(result, code)
        .set(registration, yesOrNo(admIsOpenRegistration()))
        .set(compression, compressionAnswer(sess, node))
        .set(encryption, 3)
        .set(archiveDelete, yesOrNo(!node || node->mayDeleteArchives))
        .set(backupDelete, yesOrNo(node && node->mayDeleteBackups))
        .set(disableBackDelete, 2)
        .set(authRequired, sess.authRequired ? 1 : 0)
        .set(txnGroupMax, static_cast<std::uint16_t>(sess.txnGroupMax));
    return smSendVerb(sess, verb);
}

bool smSendProxyResp(SmSession& sess, const ProxyAnswer& answer, const NodeOpen* open)
{
    using namespace vb::PNOpResp;
    VerbBuilder verb(VB_PNOpResp);
    verb.set(version, 1)
        .set(opType, static_cast<std::uint8_t>(answer.op))
        .set(rc, answer.result)
        .set(node, answer.node);
    // These are the attributes of the node in whose name the session works, hence the event vector
    // for answer.node and not for sess.id. Without an open node the answer keeps to the four
    // fields above, plus the affinity id at a beginning.
    if (open)
        verb.set(domain, open->domain)
            .set(compression, compressionAnswer(sess, open))
            .set(encryption, 3)
            .set(archiveDelete, yesOrNo(open->mayDeleteArchives))
            .set(backupDelete, yesOrNo(open->mayDeleteBackups))
            .set(disableBackDelete, 2)
            .set(txnGroupMax, static_cast<std::uint16_t>(sess.txnGroupMax))
            .set(subfile, admIsSubfileOn() ? 2 : 1)
            .set(autoFsRename, renameAnswer(open))
            .set(maxMountPoints, mountPointsAnswer(open))
            .set(crcProtocol, open->validateProtocol)
            .set(eventVector, outElClientVector(answer.node));
    if (answer.op == ProxyOp::begin) verb.set(affinityId, sess.affinityId);
    return smSendVerb(sess, verb);
}

// ---- The answer to the password ------------------------------------------------------------------------------------

bool smSendAuthResult(SmSession& sess, AuthVerdict verdict, Date lastAccess)
{
    VerbBuilder verb(VB_AuthResult);
    verb.set(vb::AuthResult::result, static_cast<std::uint8_t>(verdict));
    if (verdict == AuthVerdict::accepted) verb.set(vb::AuthResult::date, lastAccess);
    return smSendVerb(sess, verb);
}

static std::uint8_t verdictFor(int result)
{
    // These are values of the incoming result, not of AuthVerdict. For example, 0 is sent as 1, 5
    // as 3 and 11 as 4; 24 and 25 pass unchanged, and a result such as 21 falls to the default and
    // is sent as 2.
    constexpr int expired = 5, locked = 11, lockedSent = 4;
    switch (result) {
    case 0:
        return static_cast<std::uint8_t>(AuthVerdict::accepted);
    case expired:
        return static_cast<std::uint8_t>(AuthVerdict::expired);
    case locked:
        return lockedSent;
    case signOnByServerOnly:
    case signOnOnAdminPort:
        return static_cast<std::uint8_t>(result);
    default:
        return static_cast<std::uint8_t>(AuthVerdict::refused);
    }
}

static bool sendResultOfBoth(SmSession& sess, const SignOnOutcome& outcome)
{
    using namespace vb::AuthResultEx;
    VerbBuilder verb(VB_AuthResultEx);
    verb.set(nodeResult, verdictFor(outcome.node)).set(userResult, verdictFor(outcome.user));
    // Each date goes with its own result, so a refused party learns no date even if the other one
    // was accepted.
    if (outcome.node == 0) verb.set(nodeDate, outcome.nodeDate);
    if (outcome.user == 0) verb.set(userDate, outcome.userDate);
    if (sess.key.size() != 0) { // sends the secondary key, or zeros if there is none
        // The substitute has the length of the session key, so the field is present whether or not
        // a secondary key exists.
        const SecretKey further = sess.secondaryKey.size() ? sess.secondaryKey : SecretKey(sess.key.size());
        std::vector<std::byte> enciphered;
        // If enciphering fails, nothing is sent and the caller sees the session as over.
        if (!smEncrypt(sess.key, further.bytes(), enciphered)) return false;
        verb.set(sessionKey, enciphered);
    }
    return smSendVerb(sess, verb);
}

bool smSendSignOnAuthResult(SmSession& sess, const SignOnOutcome& outcome)
{
    // The verb with two results goes to peers that know user ids, and also when the user and the
    // node have the same name.
    if (sess.funcMap.has(canUserId) || sess.userId == sess.id) return sendResultOfBoth(sess, outcome);
    // The older verb has room for one result: the user's if a user id was given, otherwise the
    // node's. Any failure becomes a plain refusal, so an expired password is not distinguished
    // here.
    const int result = sess.userId.empty() ? outcome.node : outcome.user;
    return smSendAuthResult(sess, result == 0 ? AuthVerdict::accepted : AuthVerdict::refused, outcome.nodeDate);
}
