/*
 * Plays the other end of a server's session: it signs on, proves passwords in both directions,
 * ends transactions and moves objects as verbs. The exchanges go through the session in
 * TestClient, whose connection is either TLS over a socket or one end of a pair in memory. For the
 * latter, a thread runs the server's session on the second end, and leaving aborts the connection
 * before that thread is joined. signOn() has to come before the proofs, because it stores the
 * client type and functions that decide on the kind of key.
 */
#include "support/client.h"

#include "platform/socket.h"
#include "platform/tls.h"
#include "session/data/smdata.h"
#include "session/verbs/smtrans_private.h"

// ---- Connections ---------------------------------------------------------------------------------------------------

class TlsEnd : public SmConnection
{
public:
    // A failed handshake only leaves isOpen false: the object exists, and the first flush or
    // receive reports the failure.
    explicit TlsEnd(Socket connected, const std::string& certificateFile) : socket(std::move(connected))
    {
        constexpr std::uint32_t patienceMs = 10'000;
        EXPECT_EQ(context.openClient({"", "", certificateFile, ""}), "");
        tls.emplace(context, socket.number());
        isOpen = tls->handshake(patienceMs, "any").empty();
    }
    const char* methodName() const override { return "SSL"; }
    bool send(std::span<const std::byte> data) override
    {
        // Small pieces are gathered, so 10000 and then 7000 bytes go out as one write of 17000. A
        // closed connection is noticed here only when the limit of 16384 is reached; before that,
        // send() returns true.
        collected.insert(collected.end(), data.begin(), data.end());
        return collected.size() < 16384 || flush();
    }
    bool flush() override
    {
        // Once a write has failed, isOpen stays false and later calls write nothing. The collected
        // bytes are dropped in either case.
        isOpen = isOpen && (collected.empty() || tls->write(collected).empty());
        collected.clear();
        return isOpen;
    }
    std::size_t receiveSome(std::span<std::byte> data) override
    {
        std::size_t got = 0;
        // What was collected goes out first, since the peer may be waiting for it before it
        // answers. 0 stands for an ended and for a failed connection alike.
        return flush() && tls->read(data, got).empty() ? got : 0;
    }
    void abort() override { socket.shutdown(); }

private:
    // tls is built from the context and the socket's number, so it is declared after both and
    // destroyed before them.
    Socket socket;
    TlsContext context;
    std::optional<TlsConnection> tls;
    bool isOpen = false;
    std::vector<std::byte> collected;
};

Connection tlsOpen(const std::string& host, const std::string& port, const std::string& certificateFile)
{
    constexpr std::uint32_t patienceMs = 10'000;
    Socket socket;
    if (socketConnect(host, port, patienceMs, socket) != 0) return nullptr;
    return std::make_shared<TlsEnd>(std::move(socket), certificateFile);
}

static std::vector<std::byte> joined(const SecretKey& first, const SecretKey& second)
{
    std::vector<std::byte> both(first.bytes().begin(), first.bytes().end());
    both.insert(both.end(), second.bytes().begin(), second.bytes().end());
    return both;
}

class ServerEnd : public SmConnection
{
public:
    ServerEnd(MemoryConnection::Ptr end, const TestMethod& method) : end(std::move(end)), method(method) {}
    ~ServerEnd() override { end->abort(); }
    const char* methodName() const override { return method.name; }
    bool send(std::span<const std::byte> data) override { return end->send(data); }
    bool flush() override { return end->flush(); }
    std::size_t receiveSome(std::span<std::byte> data) override { return end->receiveSome(data); }
    void abort() override { end->abort(); }
    PeerAddress peer() const override { return end->peer(); }
    std::optional<bool> authorize(std::string_view, std::string_view) override { return method.isAuthorized; }
    std::optional<bool> onClientPort() const override { return method.onClientPort; }

private:
    const MemoryConnection::Ptr end;
    const TestMethod method;
};

TestPeer::TestPeer(const TestMethod& method) : TestPeer(MemoryConnection::pair(), method) {}

TestPeer::TestPeer(std::pair<MemoryConnection::Ptr, MemoryConnection::Ptr> ends, const TestMethod& method)
    : TestClient(ends.first), clientEnd(ends.first)
{
    const auto serve = [connection = std::make_shared<ServerEnd>(ends.second, method)]() mutable {
        const int rc = smExecuteSession(connection);
        connection = nullptr; // the last reference closes the connection
        return rc;
    };
    EXPECT_EQ(pkCreateThread("server", serve, &server), 0);
}

void TestPeer::leave()
{
    if (server < 0) return;
    // The abort ends the server's wait for more verbs; joining first would block, as the session
    // would go on waiting for this client. The index -1 makes a second call, such as the
    // destructor's, do nothing.
    TestClient::leave();
    pkJoinThread(server);
    server = -1;
}

// ---- Verbs and objects ---------------------------------------------------------------------------------------------

TestClient::TestClient(Connection connection)
{
    EXPECT_TRUE(connection);
    sess.connection = std::move(connection);
    sess.isOutbound = true;
    sess.crcMode = CrcMode::off;
}

void TestClient::leave()
{
    if (sess.connection) sess.connection->abort();
}

bool TestClient::sendBytes(std::span<const std::byte> bytes)
{
    return sess.connection->send(bytes) && sess.connection->flush();
}

bool TestClient::sendObject(std::span<const std::byte> data, VerbCode code)
{
    // The verb's limit includes its header, so a piece holds at most the difference: 2 * most + 1
    // bytes need three verbs. Empty data sends no verb and only flushes.
    const std::size_t headerSize = verbHeaderSize(code),
                      most = (verbIsLong(code) ? longVerbLimit : shortVerbLimit) - headerSize;
    while (!data.empty()) {
        const std::span<const std::byte> piece = data.first(std::min(data.size(), most));
        std::array<std::byte, longVerbHeader> bytes{};
        const std::span<std::byte> header = std::span(bytes).first(headerSize);
        verbWriteHeader(header.data(), code, headerSize + piece.size());
        if (!smSendParts(sess, header, piece)) return false;
        data = data.subspan(piece.size());
    }
    return smFlushVerb(sess);
}

std::vector<std::byte> TestClient::receiveObject()
{
    constexpr std::size_t step = 1 << 20;
    std::vector<std::byte> data;
    std::size_t got = step;
    if (!smFlushVerb(sess) || smBeginDataRecv(sess) != 0) return {};
    // A full step means that more may follow. An object of 2.5 MiB arrives as 1, 1 and 0.5 MiB;
    // one of exactly 2 MiB needs a third round that gets 0 bytes. Each round trims the vector to
    // what has come. A failure returns an empty vector, like an empty object.
    for (std::size_t all = 0; got == step; all += got, data.resize(all)) {
        data.resize(all + step);
        if (smRecvNextData(sess, std::span(data).subspan(all), got) != 0) return {};
    }
    return data;
}

// ---- Signing on ----------------------------------------------------------------------------------------------------

int TestClient::signOn(const TestSignOn& as)
{
    if (!send(VB_Identify) || receive().code() != VB_IdentifyResp) return -1;
    sess.clientType = as.type;
    sess.funcMap = as.functions;
    VerbBuilder signOn(VB_SignOn);
    signOn.set(vb::SignOn::clientLevel, as.protocolLevel)
        .set(vb::SignOn::platform, as.functions.has(canNas) ? "KVSNAS" : as.platform)
        .set(vb::SignOn::sessType, static_cast<std::uint8_t>(as.kind))
        .set(vb::SignOn::clientType, static_cast<std::uint8_t>(as.type))
        .set(vb::SignOn::id, as.name)
        .set(vb::SignOn::owner, as.owner)
        .set(vb::SignOn::language, as.language)
        .set(vb::SignOn::functionMap, as.functions.bytes());
    if (!smSendVerb(sess, signOn)) return -1; // not flushed: the server could end the session too early
    const bool isClient = as.type == ClientType::node && as.functions.has(canEnhancedSignOn);
    if (isClient || as.type == ClientType::server) {
        using namespace vb::SignOnEnhanced2;
        VerbBuilder more(VB_SignOnEnhanced2);
        more.set(areaOffset, 41)
            .set(version, as.level.version)
            .set(release, as.level.release)
            .set(level, as.level.level)
            .set(sublevel, as.level.sublevel)
            .set(osLevel, "6.1")
            .set(userId, as.userId)
            .set(authority, as.authority)
            .set(affinityId, as.affinityId)
            .set(hostName, as.hostName)
            .set(hostAddress, as.hostAddress);
        if (as.kind != SessionKind::serverRegistration && as.kind != SessionKind::agentNode) send(more);
    }
    return answerToSignOn();
}

int TestClient::answerToSignOn()
{
    // The node's attributes may come before the real answer; they are kept raw and one more verb
    // is read. Any other verb in place of the answer gives -1.
    Verb answer = receive();
    if (answer.code() == VB_SignOnEResp) {
        nodeAttributes.assign(answer.bytes().begin(), answer.bytes().end());
        answer = receive();
    }
    return answer.code() == VB_SignOnResp ? answer[vb::SignOnResp::result] : -1;
}

// ---- Passwords -----------------------------------------------------------------------------------------------------

AuthVerdict TestClient::prove(const std::string& password, AuthText text)
{
    // Three messages: the fresh session key and a challenge, encrypted with the password's key;
    // the server's answer under the session key; then the second half of that answer, sent back as
    // proof. A server that decides at once sends its result instead of the second message.
    const bool aes = sess.funcMap.has(sess.clientType == ClientType::server ? canServerAes : canAes);
    SecretKey passwordKey, challenge;
    std::vector<std::byte> data;
    EXPECT_TRUE(text == AuthText::ebcdic ? smEbcdicKey(password, passwordKey)
                                         : smPasswordKey(password, aes, passwordKey));
    EXPECT_TRUE(smRandomKey(aes, sess.key) && smRandomKey(aes, challenge));
    EXPECT_TRUE(smEncrypt(passwordKey, joined(sess.key, challenge), data));
    send(VerbBuilder(VB_SignOnAuth).set(vb::SignOnAuth::authData, data));
    Verb verb = receive();
    if (verb.code() == VB_SignOnAuth) {
        const std::size_t size = challenge.size();
        EXPECT_EQ(verb.bytes().size(), aes ? 56 : 24);
        std::vector<std::byte> clear;
        // If this fails, the buffer still gets two halves, so that the subspan below stays in
        // range; wrong bytes go back and the server gives the verdict. With keys of 16 bytes,
        // bytes 16 to 31 are returned.
        if (!smDecrypt(sess.key, verb[vb::SignOnAuth::authData], clear)) clear.resize(2 * size);
        EXPECT_TRUE(smEncrypt(sess.key, std::span(clear).subspan(size, size), data));
        send(VerbBuilder(VB_SignOnAuth).set(vb::SignOnAuth::authData, data));
        verb = receive();
    }
    return verb.code() == VB_AuthResult ? static_cast<AuthVerdict>(verb[vb::AuthResult::result]) : AuthVerdict{0};
}

int TestClient::proveBoth(const std::string& nodePassword, const std::string& userPassword)
{
    // Each password has its own key, which is kept here because the second message needs it again
    // to decrypt the answer. An empty password leaves its field out of both messages.
    struct Side {
        const std::string& password;
        VerbBlock field;
        SecretKey key{};
    };
    const bool aes = sess.funcMap.has(canAes);
    Side sides[] = {{nodePassword, vb::SignOnAuthEx::nodeAuth}, {userPassword, vb::SignOnAuthEx::userAuth}};
    VerbBuilder first(VB_SignOnAuthEx), last(VB_SignOnAuthEx);
    std::vector<std::byte> data, clear;
    for (Side& side : sides) {
        if (side.password.empty()) continue;
        SecretKey passwordKey, challenge;
        EXPECT_TRUE(smPasswordKey(side.password, aes, passwordKey));
        EXPECT_TRUE(smRandomKey(aes, side.key) && smRandomKey(aes, challenge));
        EXPECT_TRUE(smEncrypt(passwordKey, joined(side.key, challenge), data));
        first.set(side.field, data);
    }
    send(first);
    Verb verb = receive();
    if (verb.code() == VB_SignOnAuthEx) {
        for (const Side& side : sides) {
            if (side.password.empty()) continue;
            const std::size_t size = side.key.size();
            if (!smDecrypt(side.key, verb[side.field], clear)) clear.resize(2 * size);
            EXPECT_TRUE(smEncrypt(side.key, std::span(clear).subspan(size, size), data));
            last.set(side.field, data);
        }
        send(last);
        verb = receive();
    }
    if (verb.code() != VB_AuthResultEx) return -1;
    // A node result of 1 and a user result of 2 give 102; -1 means that no result came.
    return verb[vb::AuthResultEx::nodeResult] * 100 + verb[vb::AuthResultEx::userResult];
}

bool TestClient::letServerProve(const std::string& password)
{
    // The roles are turned round: the server begins, and its first message holds the session key
    // and its challenge. This side returns that challenge with one of its own, and accepts the
    // server if that one comes back under the same key. The key is a local one, so sess.key from
    // prove() stays.
    const bool aes = sess.funcMap.has(canServerAes);
    SecretKey passwordKey, challenge, key;
    std::vector<std::byte> clear, data;
    EXPECT_TRUE(smPasswordKey(password, aes, passwordKey) && smRandomKey(aes, challenge));
    Verb verb = receive();
    if (verb.code() != VB_SignOnAuth || !smDecrypt(passwordKey, verb[vb::SignOnAuth::authData], clear)) return false;
    const std::size_t size = challenge.size();
    key = SecretKey(std::span<const std::byte>(clear).first(size));
    const SecretKey theirs(std::span<const std::byte>(clear).subspan(size, size));
    EXPECT_TRUE(smEncrypt(key, joined(theirs, challenge), data));
    send(VerbBuilder(VB_SignOnAuth).set(vb::SignOnAuth::authData, data));
    verb = receive();
    return verb.code() == VB_SignOnAuth && smDecrypt(key, verb[vb::SignOnAuth::authData], clear) &&
           clear.size() >= size && equalSecrets(std::span<const std::byte>(clear).first(size), challenge.bytes());
}

int TestClient::endTxn(std::uint8_t vote)
{
    send(VerbBuilder(VB_EndTxn).set(vb::EndTxn::vote, vote));
    const Verb answer = receive();
    if (answer.code() != VB_EndTxn) return -1;
    // A reason has to come with vote 2, and 0 with vote 1; a mismatch fails the test, but the
    // reason is still returned.
    EXPECT_EQ(answer[vb::EndTxn::vote], answer[vb::EndTxn::reason] ? 2 : 1);
    return answer[vb::EndTxn::reason];
}

bool TestClient::enter(const TestSignOn& as, const std::string& password, const std::string& serversPassword)
{
    const int code = signOn(as);
    if (code != signOnAccepted && code != signOnAfterCancel) return false;
    if (prove(password) != AuthVerdict::accepted) return false;
    if (as.type != ClientType::server) return true;
    const bool isRight = letServerProve(serversPassword);
    // The result goes out before isRight is looked at, so a server with a wrong password is told 2
    // as well.
    return send(VerbBuilder(VB_AuthResult).set(vb::AuthResult::result, isRight ? 1 : 2)) && isRight;
}

bool TestClient::isServed() { return send(VB_Ping) && receive().code() == VB_Ping; }
