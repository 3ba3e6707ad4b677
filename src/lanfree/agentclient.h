// A client's session with its storage agent, and the agent's session with the server on behalf of this client.
#pragma once

#include <memory>

#include "session/agentmedia.h"
#include "session/signon/outbound.h"

struct SignOn;
class AgentRetrieve;
class AgentStore;

struct SmStgAgentCtl {
    explicit SmStgAgentCtl(SmSession& client);
    ~SmStgAgentCtl();

    SmSession& client;
    ServerSession server;
    int txnAbortRc = 0; // NodeReason: why the client's transaction must be undone
    std::unique_ptr<AgentStore> store;
    std::unique_ptr<AgentRetrieve> retrieve;
    std::uint64_t lastWordNs = 0; // when the server last got one of the client's verbs, or a ping

    SmSession& proxy() const { return *server->sess; }
    // Asks the server about volumes. An empty verb: the server is lost, or has answered something else.
    [[nodiscard]] Verb ask(VerbBuilder& question, AgentMedia expected);
};

void lfStgAgentSession(SmSession& sess, SignOn& signOn);
bool lfPing(); // keeps the server session of this thread's client alive; false: the server is lost
