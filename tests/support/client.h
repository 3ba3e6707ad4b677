// A client or another peer that signs on to a server, and sends and receives verbs and objects:
//
//     TestClient client(server.connect());
//     EXPECT_EQ(client.signOn({.name = "ANN"}), signOnAccepted);
//     EXPECT_EQ(client.prove("secret"), AuthVerdict::accepted);
//
// TestPeer also runs the server's session.
#pragma once

#include <gtest/gtest.h>

#include "kernel/pkthread.h"
#include "session/signon/smauth.h"
#include "session/signon/smsignon.h"
#include "session/verbs/smcipher.h"
#include "session/verbs/verbs.h"
#include "support/memoryconnection.h"

inline FunctionMap testFunctions(std::initializer_list<int> bits)
{
    FunctionMap map;
    for (const int bit : bits) map.set(static_cast<Capability>(bit));
    return map;
}
inline const FunctionMap newClient = testFunctions({canConverted, canPlainCompression, canEnhancedSignOn, canSubfiles,
                                                    canLanguages, canCrc, canLongNames, canRetention, canAes}),
                         oldClient = testFunctions({canPlainCompression}),
                         otherServer = testFunctions({canConverted, canServerAes});

inline FunctionMap without(Capability bit, FunctionMap map = newClient)
{
    map.set(bit, false);
    return map;
}

struct TestSignOn {
    SessionKind kind = SessionKind::node;
    ClientType type = ClientType::node;
    std::string name{};
    std::uint8_t protocolLevel = 102;
    FunctionMap functions = newClient;
    std::string userId{}; // needs the function canUserId
    std::uint16_t authority = 0;
    ClientLevel level = protocolGeneration;
    std::string language = "AMENG";
    std::string owner{};          // user of the node; empty: all users
    std::uint16_t affinityId = 0; // 0: begins a new run
    std::string hostName = "test.example", hostAddress{};
    std::string platform = "TestOS";
};

inline TestSignOn asAdmin(const std::string& name, SessionKind kind = SessionKind::admin)
{
    return {.kind = kind, .type = ClientType::admin, .name = name, .protocolLevel = 103};
}

inline TestSignOn asServer(SessionKind kind, const std::string& name = "PARTNER")
{
    return {.kind = kind, .type = ClientType::server, .name = name, .protocolLevel = 110, .functions = otherServer};
}

// Connects with TLS. Nothing can be sent unless the server shows this certificate.
Connection tlsOpen(const std::string& host, const std::string& port, const std::string& certificateFile);

class TestClient
{
public:
    explicit TestClient(Connection connection);
    virtual ~TestClient() { leave(); }
    TestClient(const TestClient&) = delete;
    TestClient& operator=(const TestClient&) = delete;
    virtual void leave(); // without a sign-off

    bool send(VerbBuilder verb) { return smSendVerb(sess, verb) && smFlushVerb(sess); }
    bool send(VerbCode code) { return send(VerbBuilder(code)); }
    bool sendBytes(std::span<const std::byte> bytes);
    Verb receive() { return smRecvVerb(sess); } // empty: the server has ended the session

    // Sends the data of an object in verbs of this code. The next verb of another kind ends the object.
    bool sendObject(std::span<const std::byte> data, VerbCode code = VB_ExtendedData);
    std::vector<std::byte> receiveObject();

    // Returns a SignOnCode; -1: there was no answer to the sign-on.
    int signOn(const TestSignOn& as);
    int answerToSignOn();
    AuthVerdict prove(const std::string& password, AuthText text = AuthText::ascii);
    int proveBoth(const std::string& nodePassword, const std::string& userPassword); // both results: node * 100 + user
    bool letServerProve(const std::string& password);
    int endTxn(std::uint8_t vote = 1); // why the transaction was aborted; 0: committed

    // Signs on completely.
    bool enter(const TestSignOn& as, const std::string& password, const std::string& serversPassword = {});
    bool isServed(); // whether the server answers

    SmSession sess{1};
    std::vector<std::byte> nodeAttributes; // the SignOnEResp, if there was one
};

struct TestMethod { // how the server sees the connection
    const char* name = "Memory";
    std::optional<bool> onClientPort{}, isAuthorized{};
};

class TestPeer : public TestClient
{
public:
    explicit TestPeer(const TestMethod& method = {});
    ~TestPeer() override { leave(); }
    void leave() override; // returns after the server has ended the session

    const MemoryConnection::Ptr clientEnd;

private:
    TestPeer(std::pair<MemoryConnection::Ptr, MemoryConnection::Ptr> ends, const TestMethod& method);
    ThreadIndex server = -1;
};
