// Kinds of sessions, and who runs them. The session manager signs a peer on as its kind demands and then calls the
// kind's routine.
#pragma once

#include <array>
#include <atomic>

#include "session/signon/smsignon.h"

enum class KeyState : std::uint8_t { // of the verification key that two servers have agreed on
    differs = 0,                     // the other server may only read
    verified = 1,
    isNew = 2, // the other server sends one now
};

inline constexpr std::uint8_t tolvLevel = 5; // of the protocol, before all that newer clients speak; fixed: sent

class BfAgent;
struct SignOn { // what became known of the peer, for whoever goes on with its session
    std::uint8_t protocolLevel = 0;
    ClientType statedType = ClientType::none; // as it says; the session's own type follows from the kind
    SignOnNote note;
    NodeOpen node; // of a session that works for one; its password stands below
    KeyState keyState = KeyState::verified;
    bool mayOnlyRead = false;         // its administrator has no more than the right to see and restore the node's data
    std::string password;             // while it is needed
    bool isInUse = false;             // the node or server, since the peer has proved to be it
    std::shared_ptr<BfAgent> agent{}; // that writes and reads volumes for its client; null: the server does

    ~SignOn() { smForget(password); }
};

// Whether a client that begins to work for another node is new enough for it; what is wrong has been told. From now on
// the node's clients must be able to read what this one stores. The session has the node's name.
[[nodiscard]] SignOnCode smAdmitClient(const SESSDESC& sess, const NodeOpen& node);

// A storage agent's session becomes that of a client who has proved at the agent who he is, by the SignOn that he sent
// there. Returns when the session is over, or when he may not come in, which has been told.
struct RelayedClient {
    std::string administrator{}; // who signed on in place of the node; empty: the node itself
    std::uint32_t sessNum = 0;   // at the agent
    std::size_t keySize = 0;
};
void smRunRelayed(SESSDESC& sess, const Verb& verb, const RelayedClient& client, SignOn& signOn);

using SessionRoutine = void (*)(SESSDESC& sess, SignOn& signOn); // returns when the session is over
class SessionRoutines
{
public:
    constexpr SessionRoutine& operator[](SessionKind kind) { return byKind[static_cast<std::size_t>(kind)]; }

private:
    std::array<SessionRoutine, 22> byKind{}; // null: nobody serves it
};
extern SessionRoutines smSessionRoutines; // a storage agent serves clients by other ones, and so do tests

// Whether a server is a storage agent. Others have passwords here, too, but no business with tables and nodes.
extern bool (*const smIsAgent)(const std::string& server);

// Before a program's start is complete, this serves who signs on. False: he can come in like everybody else.
extern std::atomic<bool (*)(SESSDESC& sess)> smServeEarly;

// Whoever plans the sessions of client schedules counts them and may refuse one. The end is told once for every begin
// that was accepted.
struct ScheduledSessions {
    int (*begin)(); // 0; 13: not now; else there are too many
    void (*end)();
};
extern ScheduledSessions smScheduledSessions;

// Conversations that begin with another verb than the usual ones, and need no sign-on. Requests of web browsers have no
// verbs at all.
inline constexpr std::uint32_t httpRequest = 0;
using ConversationRoutine = void (*)(SESSDESC& sess, const Verb& first);
void smRegisterConversation(std::uint32_t firstVerb, ConversationRoutine routine);
