// For the files of the output service: a server message on its way from the issuing thread to its receivers.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "kernel/date.h"
#include "kernel/message.h"
#include "kernel/pkthread.h"

class OutStreamDesc;

struct ServerMessage {
    std::uint16_t number = 0; // 0: text without a number
    char severity = ' ';
    std::string text; // whole lines, with the identifier; no line end after the last one
    Date date;
    ThreadContext context;
    bool forOperators = false; // also goes to consoles in mount mode
    bool isEvent = false;      // also goes to event receivers
    bool isShown = false;      // the console has already shown it
};

ServerMessage outMakeMessage(std::uint16_t number, std::initializer_list<Insert> inserts);

// Adds the message to every open stream that catches it. `receivers`: bit n for receiver n. Never waits.
void outCatchMessage(const ServerMessage& message, unsigned receivers);

// Output without a stream: goes to the consoles and the activity log. The thread's next call continues an open line.
void outDefaultOutput(std::string_view text);
void outWriteQuestion(OutStreamDesc& stream, std::string_view text);

// Formats a text. "~" in the format becomes a line end.
std::string outFormat(const char* format, std::va_list arguments, char lineEnd = '\n');

// The console has a thread of its own. Messages never wait for it.
int consoleStart(const std::string& logFile); // 0 or -1
void consoleStop();
void consoleShow(const ServerMessage& message);
bool consoleFlush(std::uint64_t untilMonotonicNs); // false: lines are left at that time
