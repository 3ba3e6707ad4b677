// Start and end of the output service, and reports for selected messages.
#pragma once

#include <cstdint>
#include <string>

// Messages may be issued before the start and after the end, too; they then go to the standard error output.
int outStart(const std::string& consoleLogFile); // an empty name: no log file. 0, or -1: no thread can be started
void outStop(); // writes all earlier messages first; waits at most two seconds for a stuck terminal

// Waits until all messages so far are written; false: not within this time.
bool outFlush(std::uint32_t milliseconds);

void outTellContext(bool on); // adds a line with thread, session and process to each diagnostic

// Selects a message: whenever it is issued, the log shows the stack of the issuing thread, or a core file of the server
// is written.
void outMsgStackTraceEnable(std::uint32_t number);
void outMsgStackTraceDisable(std::uint32_t number);
void outMsgCoreEnable(std::uint32_t number);
void outMsgCoreDisable(std::uint32_t number);
