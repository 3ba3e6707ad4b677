// Between the files of the output service: a server message on its way from the thread that issues it to everybody who
// hears it.
#pragma once

#include <cstdarg>
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "kernel/date.h"
#include "kernel/message.h"
#include "kernel/pkthread.h"

class outStreamDesc;

struct ServerMessage {
    std::uint16_t number = 0; // 0: text without a number
    char severity = ' ';
    std::string text; // whole lines with the identifier, the last one without its end
    Date date;
    ThreadContext context;
    bool forOperators = false; // consoles in mount mode show it too
    bool isEvent = false;      // event receivers get it too
    bool isShown = false;      // at the console, as the output of a command
};

ServerMessage outMakeMessage(std::uint16_t number, std::initializer_list<Insert> inserts);

// To every open stream that catches it: receivers has bit n for receiver n. Never waits.
void outCatchMessage(const ServerMessage& message, unsigned receivers);

// What is written without a stream: lines for all who hear the server's own messages. A line without an end is
// continued by the thread's next call.
void outDefaultOutput(std::string_view text);
void outWriteQuestion(outStreamDesc& stream, std::string_view text);

// "~" in the format becomes a line end.
std::string outFormat(const char* format, std::va_list arguments, char lineEnd = '\n');

// The console's own thread. Messages never wait for it; what a slow terminal has not taken is kept for it.
int consoleStart(const std::string& logFile); // 0 or -1
void consoleStop();
void consoleShow(const ServerMessage& message);
bool consoleFlush(std::uint64_t untilMonotonicNs); // false: not all is out by then
