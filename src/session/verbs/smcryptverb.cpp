// Verbs that are sent enciphered: definitions that servers exchange, and a storage agent's requests to its server's
// database.
#include "output/outmsg.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/smcryptkey.h"
#include "session/verbs/smtrans_private.h"
#include "session/verbs/verbs.h"

// Decides which verbs cross a session as ciphertext, deciphers received ones in place, and wraps
// keys that travel inside verbs. The sender asks smIsEnciphered before it enciphers and
// smReceiveVerb asks it before smDecipherVerb, so both ends must reach the same answer. A verb's
// header stays readable, since its code decides whether the body is enciphered. smCryptKey works
// with a key made from the session's password instead of the session key.
static bool holdsDefinitions(std::uint32_t code)
{
    if (code == VB_RefConfigResp || code == VB_QryProfileResp) return false;
    return code >= VB_EndRefConfig && code <= VB_AdminDefV2;
}

bool smIsEnciphered(const SmSession& sess, std::uint32_t code)
{
    static constexpr ClientLevel firstWithCipher{5, 2, 4, 0};
    if (!verbIsLong(code) || sess.key.size() == 0) return false;
    if (code == VB_TbOp || code == VB_LFAttrMgr) return sess.clientLevel >= firstWithCipher;
    return holdsDefinitions(code);
}

bool smDecipherVerb(SmSession& sess, SmTransport& transport, std::span<std::byte> verb)
{
    const VerbHeader header = verbReadHeader(verb.data());
    const std::span<std::byte> body = verb.subspan(header.headerSize);
    std::vector<std::byte>& clear = transport.cipherText;
    if (body.empty()) return true;
    if (!smDecrypt(sess.key, body, clear)) {
        outDiagf(HERE, "Session %u: a verb %s cannot be deciphered.", sess.sessNum, smGetVerbName(header.code));
        smAbortSession(sess, TermReason::protocol);
        return false;
    }
    // The clear text must fit in the place of the enciphered body, because the caller's buffer
    // does not grow here.
    std::copy(clear.begin(), clear.end(), body.begin());
    // The new size makes a later Verb end at the clear text and leave out what remains of the
    // ciphertext.
    verbWriteHeader(verb.data(), header.code, header.headerSize + clear.size());
    // The buffer belongs to the transport and outlives this call, so the clear text must not stay
    // in it.
    wipeMemory(clear);
    return true;
}

// ---- Keys within verbs ---------------------------------------------------------------------------------------------

static bool hasMark(std::span<const std::byte> key)
{
    return key.size() >= sizeof(std::uint32_t) && be32(key.data()) == wrappedKeyMark;
}

int smCryptKey(const SmSession& sess, KeyWrap operation, std::span<const std::byte> key, std::vector<std::byte>& result)
{
    // This copy is the result when there is no key size, and the key then passes unchanged.
    result.assign(key.begin(), key.end());
    const std::size_t keySize = sess.agentName.empty() ? sess.key.size() : sess.agentKeySize;
    if (keySize == 0) return 0;
    SecretKey secret;
    if (!smPasswordKey(sess.password, keySize == aesKeySize, secret)) return cryptKeyFailed;
    if (operation == KeyWrap::encipher) return smEncrypt(secret, key, result) ? 0 : cryptKeyFailed;
    // A key made from a different password gives bytes without the mark, which is how a mismatch
    // shows.
    if (smDecrypt(secret, key, result) && hasMark(result)) return 0;
    outDiagf(HERE, "Session %u: the key of an object cannot be deciphered.", sess.sessNum);
    return cryptKeyFailed;
}
