// Messages: for the server's log and consoles (outMsgf), for a command's issuer (outTextf), and diagnostics for
// developers (outDiagf).
#pragma once

#include <initializer_list>
#include <string>
#include <type_traits>

#include "kernel/message.h"

class OutStreamDesc;

void outPutMsg(std::uint16_t number, std::initializer_list<Insert> inserts);
void outPutMountMsg(std::uint16_t number, std::initializer_list<Insert> inserts);
void outPutText(OutStreamDesc* stream, std::uint16_t number, std::initializer_list<Insert> inserts);
void outPutTextLog(OutStreamDesc* stream, std::uint16_t number, std::initializer_list<Insert> inserts);
void outPutConfirm(OutStreamDesc* stream, std::uint16_t number, std::initializer_list<Insert> inserts);
std::string outComposeMsg(std::uint16_t number, std::initializer_list<Insert> inserts); // the text without identifier

// A server message: to the console, the activity log and the event receivers.
template <typename... I> void outMsgf(Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    outPutMsg(message.number, {inserts...});
}

// A server message that also goes to consoles in mount mode.
template <typename... I> void outMountMsgf(Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    outPutMountMsg(message.number, {inserts...});
}

// Output of one command or session. No stream: the server's own output.
template <typename... I>
void outTextf(OutStreamDesc* stream, Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    outPutText(stream, message.number, {inserts...});
}

// A message to the stream, if there is one, and to the server's log.
template <typename... I>
void outTextLogf(OutStreamDesc* stream, Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    outPutTextLog(stream, message.number, {inserts...});
}

// Asks the user to confirm a command, which then ends without doing its work.
template <typename... I>
void outConfirmf(OutStreamDesc* stream, Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    outPutConfirm(stream, message.number, {inserts...});
}

template <typename... I> std::string outGetMsgText(Message<I...> message, const std::type_identity_t<I>&... inserts)
{
    return outComposeMsg(message.number, {inserts...});
}

void outDiagf(SourceLine place, const char* format, ...) __attribute__((format(printf, 2, 3)));

// A line on the console only, for code that cannot use the message service.
void outConsolef(const char* format, ...) __attribute__((format(printf, 1, 2)));
