// Verbs over a connection.
#include <pthread.h>

#include "kernel/check.h"
#include "session/data/smdata.h"
#include "session/sessionpair.h"
#include "session/verbs/smcryptkey.h"

// A fixed pattern that wraps within a byte: 5, 42, 79 and so on, with 264 becoming 8 at i = 7.
// Size 0 gives an empty key.
static SecretKey testKey(std::size_t size)
{
    SecretKey key(size);
    for (std::size_t i = 0; i < size; i++) key.bytes()[i] = static_cast<std::byte>(i * 37 + 5);
    return key;
}

// The key's size chooses the cipher: 0 bytes for none, 8 for DES and 16 for AES.
struct WireMode {
    const char* name;
    CrcMode crc;
    std::size_t keySize;
};
// The damage test takes entries 0, 2 and 4 by index, so their places matter.
static constexpr WireMode wireModes[] = {
    {"plain", CrcMode::off, 0}, {"data sums", CrcMode::data, 0}, {"all sums", CrcMode::all, 0},
    {"DES", CrcMode::off, 8},   {"AES", CrcMode::off, 16},       {"AES and sums", CrcMode::all, 16},
};

// Both ends need the same key, as the server deciphers with its own what the client enciphered.
static void setMode(SessionPair& pair, const WireMode& mode)
{
    pair.setCrc(mode.crc);
    pair.client.key = pair.server.key = testKey(mode.keySize);
}

// All verbs of a mode share one session, so bytes left over from one would spoil the next. 1048559
// is one less than a multiple of 16: one byte of padding fills the last AES block, and with the
// 12-byte header 1048572 bytes go out, still below the 1048577 that are refused as too long.
TEST(Trans, VerbsOfAllSizesArriveInEveryMode)
{
    struct {
        std::uint32_t code;
        std::size_t size;
    } const verbs[] = {{VB_SignOff, 0},     {VB_EventLog, 1},       {VB_EventLog, 100},
                       {VB_EventLog, 9000}, {VB_EventLog, 32764},   {VB_ScriptDef, 1},
                       {VB_ScriptDef, 16},  {VB_ScriptDef, 100000}, {VB_ScriptDef, 1048559}};
    for (const WireMode& mode : wireModes) {
        SCOPED_TRACE(mode.name);
        SessionPair pair;
        setMode(pair, mode);
        for (const auto& [code, size] : verbs) {
            std::vector<std::byte> sent = testVerb(code, size);
            const std::vector<std::byte> expected = sent;
            ASSERT_TRUE(smSendVerb(pair.client, sent));
            ASSERT_EQ(sent, expected) << "the sender's verb was changed";
            ASSERT_TRUE(smFlushVerb(pair.client));
            const Verb received = smRecvVerb(pair.server);
            ASSERT_TRUE(received);
            ASSERT_EQ(copyOf(received.bytes()), expected) << received.name() << " " << size;
        }
        EXPECT_FALSE(smTakeCrcFailure(pair.server));
    }
}

// Enciphered verbs are told by their growth: the 100 bytes after the header are filled up to 112,
// the next multiple of 16. For VB_TbOp the third number of the client's level decides, 3 being too
// low and 4 enough, while VB_ScriptDef is enciphered even at 0.
TEST(Trans, OnlyDefinitionsAndTableWorkAreEnciphered)
{
    struct {
        std::uint32_t code;
        std::uint16_t level;
        bool isEnciphered;
    } const cases[] = {{VB_ScriptDef, 0, true},      {VB_QryProfileResp, 9, false},
                       {VB_ObjectInsNorm, 9, false}, {VB_TbOp, 3, false},
                       {VB_TbOp, 4, true},           {VB_EventLog, 9, false}};
    for (const auto& [code, level, isEnciphered] : cases) {
        SessionPair pair;
        setMode(pair, {"AES", CrcMode::off, 16});
        pair.client.clientLevel = {5, 2, level, 0};
        std::vector<std::byte> verb = testVerb(code, 100);
        ASSERT_TRUE(smSendVerb(pair.client, verb));
        ASSERT_TRUE(smFlushVerb(pair.client));
        EXPECT_EQ(pair.serverEnd->arrived(), verb.size() + (isEnciphered ? 12 : 0)) << smGetVerbName(code);
    }
}

// Both sizes lie just past the limit once the header is added: 32765 + 4 = 32769 and 1048565 + 12
// = 1048577. The refusal comes before the first byte goes out, so the peer is not left with part
// of a verb.
TEST(Trans, TooLongVerbsAreNotSent)
{
    for (const auto& [code, size] :
         {std::pair<std::uint32_t, std::size_t>{VB_EventLog, 32765}, {VB_ScriptDef, 1048565}}) {
        SessionPair pair;
        std::vector<std::byte> verb = testVerb(code, size);
        EXPECT_FALSE(smSendVerb(pair.client, verb));
        EXPECT_EQ(pair.client.termReason, TermReason::internal);
        EXPECT_EQ(pair.client.bytesSent, 0u);
    }
}

// The refusal doesn't end the session: the same verb goes out as soon as canLongNames is set for
// it.
TEST(Trans, LongFileNamesGoOnlyToPeersThatTakeThem)
{
    SessionPair pair;
    VerbBuilder verb(VB_BackDel);
    verb.set(vb::BackDel::ll, std::string(257, 'n'));
    EXPECT_FALSE(smSendVerb(pair.client, verb));
    EXPECT_EQ(pair.client.bytesSent, 0u);
    pair.client.funcMap.set(canLongNames);
    EXPECT_TRUE(smSendVerb(pair.client, verb));
}

// ---- Damage --------------------------------------------------------------------------------------------------------

TEST(Trans, DamageIsNoticedBySumsAndCiphers)
{
    // The same damage ends differently by mode and kind of session: with sums, a node still gets
    // the verb along with a mark, while an agentDatabase session ends. A cipher without sums sets
    // no mark, and its failure counts as a protocol error.
    struct {
        const char* name;
        WireMode mode;
        SessionKind kind;
        bool isReceived, isMarked;
        TermReason reason;
    } const cases[] = {
        {"nobody notices", wireModes[0], SessionKind::node, true, false, TermReason::none},
        {"the client's transaction fails", wireModes[2], SessionKind::node, true, true, TermReason::none},
        {"a session without them ends", wireModes[2], SessionKind::agentDatabase, false, true, TermReason::internal},
        {"the cipher's padding is wrong", wireModes[4], SessionKind::configManager, false, false, TermReason::protocol},
    };
    for (const auto& [name, mode, kind, isReceived, isMarked, reason] : cases) {
        SCOPED_TRACE(name);
        SessionPair pair;
        setMode(pair, mode);
        pair.server.kind = kind;
        std::vector<std::byte> verb = testVerb(VB_ScriptDef, 100);
        ASSERT_TRUE(smSendVerb(pair.client, verb));
        ASSERT_TRUE(smFlushVerb(pair.client));
        // This byte lies in the verb's body in each mode, so the header stays whole. Under AES it
        // is the last byte of the last block but one, and through the chaining of blocks it spoils
        // the padding at the very end.
        pair.serverEnd->damage(pair.serverEnd->arrived() - 17);
        EXPECT_EQ(static_cast<bool>(smRecvVerb(pair.server)), isReceived);
        EXPECT_EQ(smTakeCrcFailure(pair.server), isMarked);
        EXPECT_FALSE(smTakeCrcFailure(pair.server)) << "it is told once";
        EXPECT_EQ(pair.server.termReason, reason);
    }
}

// The bytes go straight into the connection, not through smSendVerb. A short header is a 2-byte
// length, the code and 0xA5; code 8 announces the long form, with a 4-byte code and length behind
// it. A length that is too great must be refused from the header alone, since the bytes it
// promises never come.
TEST(Trans, WhatNoPeerMaySendEndsTheSession)
{
    const auto sum = [](int version, std::uint32_t next) {
        VerbBuilder verb(VB_CRCVerb);
        verb.set(vb::CRCVerb::version, static_cast<std::uint8_t>(version)).set(vb::CRCVerb::nextCode, next);
        return copyOf(verb.finish());
    };
    struct {
        const char* name;
        std::vector<std::byte> bytes, more;
        TermReason reason;
    } const cases[] = {
        {"no magic", testBytes({0, 4, VB_SignOff, 0xA4}), {}, TermReason::protocol},
        {"shorter than its header", testBytes({0, 3, VB_SignOff, 0xA5}), {}, TermReason::protocol},
        {"a long one that is", testBytes({0, 0, 8, 0xA5, 0, 0, 0x36, 0, 0, 0, 0, 11}), {}, TermReason::protocol},
        {"too long", testBytes({0, 0, 8, 0xA5, 0, 0, 0x36, 0, 0, 0x10, 0, 1}), {}, TermReason::protocol},
        {"as long as a number can be",
         testBytes({0, 0, 8, 0xA5, 0, 0, 1, 0, 0xFF, 0xFF, 0xFF, 0xFF}),
         {},
         TermReason::protocol},
        {"a sum of an unknown kind", sum(1, VB_SignOff), {}, TermReason::internal},
        {"a sum for another verb", sum(0, VB_BackIns), testVerb(VB_BackQry, 40), TermReason::internal},
        {"a sum before an end that needs none", sum(0, VB_BackIns), testVerb(VB_SignOff, 0), TermReason::none},
    };
    for (const auto& [name, bytes, more, reason] : cases) {
        SCOPED_TRACE(name);
        SessionPair pair;
        ASSERT_TRUE(pair.clientEnd->send(bytes) && pair.clientEnd->send(more) && pair.clientEnd->flush());
        // A verb comes out only in the last case, where the sign-off is taken although the sum
        // before it named VB_BackIns.
        EXPECT_EQ(static_cast<bool>(smRecvVerb(pair.server)), reason == TermReason::none);
        EXPECT_EQ(pair.server.termReason, reason);
    }
}

// ---- The order of verbs --------------------------------------------------------------------------------------------

TEST(Trans, AServersQuestionsAreAnsweredOnTheWay)
{
    SessionPair pair;
    pair.server.clientType = ClientType::serverNode;
    for (const std::uint32_t code : {VB_Confirm, VB_Confirm, VB_SignOff}) {
        std::vector<std::byte> verb = testVerb(code, 0);
        ASSERT_TRUE(smSendVerb(pair.client, verb));
    }
    ASSERT_TRUE(smFlushVerb(pair.client));
    // This one call takes all three verbs: it answers both VB_Confirm itself and returns the
    // sign-off. The test doesn't flush the server, so the call must also have sent the answers on,
    // or the client below would wait in vain.
    EXPECT_EQ(smRecvVerb(pair.server).code(), VB_SignOff);
    for (int i = 0; i < 2; i++) EXPECT_EQ(smRecvVerb(pair.client)[vb::ConfirmResp::status], 1);
}

// The answer already lies in the connection when smSendConfirm asks, so one thread is enough. Code
// 10 brings just a yes (1) or no (2). With code 86, 2 ends, 3 skips and turns largeObjects into
// nextObject, and 4 goes on but turns everyObject into largeObjects. Any other verb, like code 20
// here, counts as a no.
TEST(Trans, AClientMayDeclineWhatComesNext)
{
    struct {
        std::vector<std::byte> answer;
        int result;
        NqrState state;
        ConfirmMode before, after;
    } const cases[] = {
        {testBytes({0, 5, 10, 0xA5, 1}), 0, NqrState::none, ConfirmMode::everyObject, ConfirmMode::everyObject},
        {testBytes({0, 5, 10, 0xA5, 2}), -1, NqrState::none, ConfirmMode::everyObject, ConfirmMode::everyObject},
        {testBytes({0, 7, 86, 0xA5, 1, 1, 4}), 0, NqrState::none, ConfirmMode::largeObjects, ConfirmMode::largeObjects},
        {testBytes({0, 7, 86, 0xA5, 2, 1, 4}), -1, NqrState::ended, ConfirmMode::everyObject, ConfirmMode::everyObject},
        {testBytes({0, 7, 86, 0xA5, 3, 1, 4}), -1, NqrState::skipped, ConfirmMode::largeObjects,
         ConfirmMode::nextObject},
        {testBytes({0, 7, 86, 0xA5, 4, 1, 4}), 0, NqrState::none, ConfirmMode::everyObject, ConfirmMode::largeObjects},
        {testBytes({0, 4, 20, 0xA5}), -1, NqrState::none, ConfirmMode::everyObject, ConfirmMode::everyObject},
    };
    for (const auto& [answer, result, state, before, after] : cases) {
        SCOPED_TRACE(testing::PrintToString(answer));
        SessionPair pair;
        SmRestore& restore = smRestoreOf(pair.server);
        restore.confirm = before;
        ASSERT_TRUE(pair.clientEnd->send(answer) && pair.clientEnd->flush());
        EXPECT_EQ(smSendConfirm(pair.server), result);
        EXPECT_EQ(restore.state, state);
        EXPECT_EQ(restore.confirm, after);
        // The answer's last two bytes, 1 and 4, are one big-endian number: 256 + 4 = 260.
        EXPECT_EQ(restore.confirmInterval, answer[2] == std::byte{86} ? 260u : 0u);
    }
}

// ---- Ends ----------------------------------------------------------------------------------------------------------

TEST(Trans, AnAbortWakesWhoeverWaitsForThePeer)
{
    SessionPair pair;
    const auto receive = [](void* sess) -> void* {
        return smRecvVerb(*static_cast<SmSession*>(sess)) ? sess : nullptr;
    };
    pthread_t thread;
    ASSERT_EQ(pthread_create(&thread, nullptr, receive, &pair.server), 0);
    // Waits until the receiver is blocked in the connection, so that the abort meets a waiting
    // thread and not one yet to start.
    pair.clientEnd->awaitWaitingEnd();
    EXPECT_EQ(pair.server.state, SessState::idleWait);
    smAbortSession(pair.server, TermReason::cancelled);
    void* result = nullptr;
    // Joined before the reason and state are looked at, since the woken receiver handles its
    // failure too and could still change them.
    pthread_join(thread, &result);
    EXPECT_EQ(result, nullptr);
    EXPECT_EQ(pair.server.termReason, TermReason::cancelled) << "the first reason stays";
    EXPECT_EQ(pair.server.state, SessState::start);

    std::vector<std::byte> verb = testVerb(VB_SignOff, 0);
    EXPECT_FALSE(smSendVerb(pair.server, verb));
    EXPECT_FALSE(smFlushVerb(pair.server));
    EXPECT_EQ(pair.server.bytesSent, 0u);
}

TEST(Trans, APeerThatGoesAwaySeversTheSession)
{
    SessionPair pair;
    pair.clientEnd->abort();
    EXPECT_FALSE(smRecvVerb(pair.server));
    EXPECT_EQ(pair.server.termReason, TermReason::severed);
}

// ---- Keys ----------------------------------------------------------------------------------------------------------

TEST(Trans, KeysOfObjectsTravelWrapped)
{
    std::vector<std::byte> key(20, std::byte{9}), wrapped, clear;
    putBe32(key.data(), wrappedKeyMark);
    for (const std::size_t keySize : {0u, 8u, 16u}) {
        SmSession sess(1);
        sess.key = testKey(keySize);
        sess.password = "SECRET";
        ASSERT_EQ(smCryptKey(sess, KeyWrap::encipher, key, wrapped), 0);
        EXPECT_EQ(wrapped == key, keySize == 0);
        ASSERT_EQ(smCryptKey(sess, KeyWrap::decipher, wrapped, clear), 0);
        EXPECT_EQ(clear, key);
        // The session key stays the same, so the failure shows that the password takes part in the
        // wrapping. Without a session key nothing was wrapped, and even a wrong password succeeds.
        sess.password = "OTHER";
        EXPECT_EQ(smCryptKey(sess, KeyWrap::decipher, wrapped, clear), keySize == 0 ? 0 : cryptKeyFailed);
    }
}
