// A client, or any other peer, that signs on to a server and sends and receives verbs and objects, as well or as badly
// as a test wants. It speaks over whatever connection it is given:
//
//     TestClient client(server.connect());                     // also tcpOpen(...), tlsOpen(...), one end of a pair
//     EXPECT_EQ(client.signOn({.name = "ANN"}), signOnAccepted);
//     EXPECT_EQ(client.prove("secret"), AuthVerdict::accepted);
//
// TestPeer brings a session of this process along, at the other end of a connection in memory.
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
    std::string owner{};          // as which user of the node; empty: as all of them
    std::uint16_t affinityId = 0; // of the run that it belongs to; 0: it is the first one of a new run
    std::string hostName = "test.example", hostAddress{};
    std::string platform = "TestOS"; // the server shows it with the session
};

inline TestSignOn asAdmin(const std::string& name, SessionKind kind = SessionKind::admin)
{
    return {.kind = kind, .type = ClientType::admin, .name = name, .protocolLevel = 103};
}

inline TestSignOn asServer(SessionKind kind, const std::string& name = "PARTNER")
{
    return {.kind = kind, .type = ClientType::server, .name = name, .protocolLevel = 110, .functions = otherServer};
}

// A server that shows this certificate, or one that it vouches for; null: there is none.
Connection tlsOpen(const std::string& host, const std::string& port, const std::string& certificateFile);

class TestClient
{
public:
    explicit TestClient(Connection connection);
    virtual ~TestClient() { leave(); }
    TestClient(const TestClient&) = delete;
    TestClient& operator=(const TestClient&) = delete;
    virtual void leave(); // without a word

    bool send(VerbBuilder verb) { return SmSendVerb(sess, verb) == 0 && SmFlushVerb(sess) == 0; }
    bool send(VerbCode code) { return send(VerbBuilder(code)); }
    bool sendBytes(std::span<const std::byte> bytes); // as they are, though they be no verbs
    Verb receive() { return SmRecvVerb(sess); }       // none: the server has ended the session

    // An object's data, in verbs of this code; it ends with the next verb.
    bool sendObject(std::span<const std::byte> data, VerbCode code = VB_ExtendedData);
    std::vector<std::byte> receiveObject(); // what was the end of it is received next

    // -1: the server ended the session without an answer.
    int signOn(const TestSignOn& as); // SignOnCode
    int answerToSignOn();
    AuthVerdict prove(const std::string& password, AuthText text = AuthText::ascii);
    int proveBoth(const std::string& nodePassword, const std::string& userPassword); // the results: node * 100 + user
    bool letServerProve(const std::string& password);                                // what is true when it knows it
    int endTxn(std::uint8_t vote = 1); // the reason for which the server undid it; 0: it did not

    // All of that; a server whose kind of session compares no keys also wants a password of its partner.
    bool enter(const TestSignOn& as, const std::string& password, const std::string& serversPassword = {});
    bool isServed(); // whether it answers

    SESSDESC sess{1};
    std::vector<std::byte> nodeAttributes; // the SignOnEResp, if there was one
};

struct TestMethod { // what the server's end of the connection tells of its peer
    const char* name = "Memory";
    std::optional<bool> onClientPort{}, isAuthorized{};
};

class TestPeer : public TestClient
{
public:
    explicit TestPeer(const TestMethod& method = {});
    ~TestPeer() override { leave(); }
    void leave() override; // and waits until the server has noticed

    const MemoryConnection::Ptr clientEnd;

private:
    TestPeer(std::pair<MemoryConnection::Ptr, MemoryConnection::Ptr> ends, const TestMethod& method);
    ThreadIndex server = -1;
};
