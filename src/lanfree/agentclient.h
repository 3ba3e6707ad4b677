// A client's session on its storage agent, and the session by which the agent stands in for it on the server.
#pragma once

#include <memory>

#include "session/agentmedia.h"
#include "session/signon/outbound.h"

struct SignOn;
class AgentRetrieve;
class AgentStore;

struct SmStgAgentCtl {
    explicit SmStgAgentCtl(SESSDESC& client);
    ~SmStgAgentCtl();

    SESSDESC& client;
    ServerSession server;              // the client's session on the server; null: it could not be opened
    int txnAbortRc = 0;                // NodeReason: why the client's transaction must be undone; 0: it may commit
    std::unique_ptr<AgentStore> store; // while the client's transaction stores data through the agent
    std::unique_ptr<AgentRetrieve> retrieve; // while the client reads data through the agent
    std::uint64_t lastWordNs = 0;            // when the server last got one of the client's verbs, or a ping

    SESSDESC& proxy() const { return *server->sess; }
    // Asks the server about volumes. An empty verb: the server is lost, or has answered something else.
    [[nodiscard]] Verb ask(VerbBuilder& question, AgentMedia expected);
};

// Runs a client's session on the storage agent, from its sign-on to its end.
void SmStgAgentSession(SESSDESC& sess, SignOn& signOn);
bool SmDoLFPing(); // keeps the server session of this thread's client alive; false: the server is lost
