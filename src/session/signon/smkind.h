// Kinds of sessions. The session manager signs a peer on as the session's kind demands, and calls the kind's routine.
#pragma once

#include <array>
#include <atomic>

#include "session/signon/smsignon.h"

enum class KeyState : std::uint8_t { // of the verification key that two servers have agreed on
    differs = 0,                     // a server that signs on as a node may then only read
    verified = 1,
    isNew = 2, // the other server sends a new key
};

inline constexpr std::uint8_t tolvLevel = 5; // the protocol's former level, of very old clients; fixed: sent

class BfAgent;
struct SignOn { // what the sign-on has found out, for the session's routine
    std::uint8_t protocolLevel = 0;
    ClientType statedType = ClientType::none;
    SignOnNote note;
    NodeOpen node; // the node that the session works for, without its password
    KeyState keyState = KeyState::verified;
    bool mayOnlyRead = false; // the administrator may only see and restore the node's data
    std::string password;
    bool isInUse = false;             // the node or server is marked as in use
    std::shared_ptr<BfAgent> agent{}; // accesses volumes for its client; null: the server does

    ~SignOn() { smForget(password); }
};

// Checks whether a client is new enough for the session's node, and notes how the client names filespaces. Returns
// signOnAccepted, or another code after a message.
[[nodiscard]] SignOnCode smAdmitClient(const SmSession& sess, const NodeOpen& node);

struct RelayedClient {           // a client that has signed on at a storage agent
    std::string administrator{}; // who signed on in place of the node; empty: the node itself
    std::uint32_t sessNum = 0;   // the number of the client's session at the agent
    std::size_t keySize = 0;
};
// Turns a storage agent's session into that of a client that has signed on at the agent. Returns when the session is
// over.
void smRunRelayed(SmSession& sess, const Verb& verb, const RelayedClient& client, SignOn& signOn);

using SessionRoutine = void (*)(SmSession& sess, SignOn& signOn); // returns when the session is over
class SessionRoutines
{
public:
    constexpr SessionRoutine& operator[](SessionKind kind) { return byKind[static_cast<std::size_t>(kind)]; }

private:
    std::array<SessionRoutine, 22> byKind{}; // null: this server does not serve the kind
};
extern SessionRoutines smSessionRoutines; // storage agents have routines of their own for clients

extern bool (*const smIsAgent)(const std::string& server);

// Serves peers that sign on before the program's start is complete. False: the sign-on goes on as usual.
extern std::atomic<bool (*)(SmSession& sess)> smServeEarly;

// Counts the sessions of client schedules; the scheduler may refuse a session. An accepted `begin` needs one `end`.
struct ScheduledSessions {
    int (*begin)(); // 0, or the reason for a refusal; 13: no schedules run now
    void (*end)();
};
extern ScheduledSessions smScheduledSessions;

// Conversations without the usual sign-on are registered by first verb, requests of web browsers as httpRequest.
inline constexpr std::uint32_t httpRequest = 0;
using ConversationRoutine = void (*)(SmSession& sess, const Verb& first);
void smRegisterConversation(std::uint32_t firstVerb, ConversationRoutine routine);
