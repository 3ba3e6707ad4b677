// Strangers: peers that have connected and have not signed on yet. Anybody who reaches a port can open any number of
// connections, so the number of strangers is limited, and the number of messages about them, too.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <type_traits>

#include "output/outmsg.h"

// ---- The number of strangers ---------------------------------------------------------------------------------------

// Whether the peer that this thread has just accepted may stay. When there are too many strangers, the oldest from the
// most crowded address of the most crowded network is disconnected to make room. A new peer from that address itself
// can be refused instead. An address from which a peer has signed on has ten places of its own.
bool smHasRoomForPeer();

// Returns the routine that the thread of an accepted connection runs. The connection's peer counts as a stranger from
// now on, until it has signed on or the routine is destroyed.
std::function<int()> smAsUnauthenticated(std::function<int()> runSession);
void smNotePeer(const std::string& address); // notes the address of a new connection
void smNoteAuthenticated();                  // called when the peer has signed on

// ---- Messages about strangers --------------------------------------------------------------------------------------

// Logs a message about the calling thread's peer, once the peer has signed on or gone. If more than 200 peers go within
// ten minutes without signing on, the log gets only the number of the others.
template <typename... I> void smTell(Message<I...> message, const std::type_identity_t<I>&... inserts);
void smTellOfPeer(std::function<void()> tell);   // like smTell, by a routine that issues the message
void smReportOmitted(std::uint64_t monotonicNs); // after the ten minutes: logs for how many peers nothing was logged

struct smKeptInsert {
    explicit smKeptInsert(const Insert& insert) : insert(insert), text(insert.string) {}
    Insert get() const { return {insert.kind, text, insert.value}; }
    Insert insert;
    std::string text;
};

template <typename... I> void smTell(Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    smTellOfPeer([number = message.number, ... kept = smKeptInsert(inserts)] { outPutMsg(number, {kept.get()...}); });
}
