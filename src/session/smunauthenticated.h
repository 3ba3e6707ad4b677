// Strangers: peers that have connected and have not signed on yet. Their number is limited, and so is the number of
// messages about them.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <type_traits>

#include "output/outmsg.h"

// ---- The number of strangers ---------------------------------------------------------------------------------------

// Whether the peer that this thread has just accepted may stay. An older stranger can be disconnected to make room.
bool smHasRoomForPeer();

// Returns the routine that the thread of an accepted connection runs. The connection's peer counts as a stranger from
// now on, until it has signed on or the routine is destroyed.
std::function<int()> smAsUnauthenticated(std::function<int()> runSession);
void smNotePeer(const std::string& address);
void smNoteAuthenticated();

// ---- Messages about strangers --------------------------------------------------------------------------------------

// Logs a message about the calling thread's peer, once the peer has signed on or gone. Messages about peers that go
// without signing on can be omitted.
template <typename... I> void smTell(Message<I...> message, const std::type_identity_t<I>&... inserts);
void smTellOfPeer(std::function<void()> tell);   // like smTell, by a routine that issues the message
void smReportOmitted(std::uint64_t monotonicNs); // logs for how many peers nothing was logged

struct SmKeptInsert {
    explicit SmKeptInsert(const Insert& insert) : insert(insert), text(insert.string) {}
    Insert get() const { return {insert.kind, text, insert.value}; }
    Insert insert;
    std::string text;
};

template <typename... I> void smTell(Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    smTellOfPeer([number = message.number, ... kept = SmKeptInsert(inserts)] { outPutMsg(number, {kept.get()...}); });
}
