// Strangers: peers that have connected and have not signed on yet. Anybody who reaches a port can be any number of
// them, so there is a limit to how many there are at once, and to what is said about them.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <type_traits>

#include "output/outmsg.h"

// ---- Their number --------------------------------------------------------------------------------------------------

// Asked by whoever accepts connections, about the one whom he has just met. When there are too many, the network that
// has the most loses one, there the address that has the most; or that is sent away at once when it comes back all the
// time: nobody else waits for that. An address from which somebody has signed on keeps a few places of its own.
bool smHasRoomForStranger();

// What the thread of an accepted connection runs. Its peer counts as a stranger from now on, until it has signed on or
// the routine is gone.
std::function<int()> smAsStranger(std::function<int()> runSession);
void smMeetStranger(const std::string& address); // of whoever has just connected
void smWelcomeStranger();                        // it has signed on

// ---- What is said about them ---------------------------------------------------------------------------------------

// A message about the calling thread's peer. Once there were many about strangers, or about those of one network, the
// next ones wait until their peer has signed on, and are left out when it does not. After ten minutes it begins anew.
template <typename... I> void smTell(Message<I...> message, const std::type_identity_t<I>&... inserts);
bool smMayTell();                              // false: a message now would have to wait
void smTellLeftOut(std::uint64_t monotonicNs); // of how many nothing was said, when the ten minutes are over by then
void smNoteNoPlace(); // it was refused for nothing else: when schedules begin there are many, who count apart

struct smKeptInsert {
    explicit smKeptInsert(const Insert& insert) : insert(insert), text(insert.string) {}
    Insert get() const { return {insert.kind, text, insert.value}; }
    Insert insert;
    std::string text;
};
void smTellLater(std::function<void()> tell);

template <typename... I> void smTell(Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    if (smMayTell()) return outMsgf(message, inserts...);
    smTellLater([number = message.number, ... kept = smKeptInsert(inserts)] { outPutMsg(number, {kept.get()...}); });
}
