// Strangers: peers that have connected and have not signed on yet. Anybody who reaches a port can be any number of
// them, so there is a limit to how many there are at once, and to what is said about them.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <type_traits>

#include "output/outmsg.h"

// ---- The number of strangers ---------------------------------------------------------------------------------------

// Whether the peer that this thread has just accepted may stay. Above the limit, the largest crowd loses its oldest
// stranger: the crowd from the address that has the most, in the network that has the most. A new peer of that crowd
// is refused when another one was let in within the last millisecond. An address from which a client has signed on has
// ten places of its own.
bool smHasRoomForPeer();

// What the thread of an accepted connection runs. Its peer counts as a stranger from now on, until it has signed on or
// the routine is gone.
std::function<int()> smAsUnauthenticated(std::function<int()> runSession);
void smNotePeer(const std::string& address); // notes the address of a new connection
void smNoteAuthenticated();                  // called when the peer has signed on

// ---- Messages about strangers --------------------------------------------------------------------------------------

// A message about the calling thread's peer. It is kept until the peer has signed on or gone. In ten minutes the log
// tells of 200 peers that went without signing on, and then how many were left out.
template <typename... I> void smTell(Message<I...> message, const std::type_identity_t<I>&... inserts);
void smTellOfPeer(std::function<void()> tell);   // like smTell, by a routine that issues the message
void smReportOmitted(std::uint64_t monotonicNs); // when the ten minutes are over by then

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
