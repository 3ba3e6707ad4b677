// The output service as a whole: its start and end, and reports that go with chosen messages.
#pragma once

#include <cstdint>
#include <string>

// Everything may be said before the start and after the end too; it then goes straight to the standard error output.
int outStart(const std::string& consoleLogFile); // empty: there is none. 0, or -1 when its threads cannot be had
void outStop(); // what was said before comes out first; a terminal that takes nothing is waited for two seconds

// Waits until all that was said so far is out; false: not within this time.
bool outFlush(std::uint32_t milliseconds);

void outTellContext(bool on); // diagnostics are followed by a line that says for whom their thread works

// Whenever the message is issued, the stack of the thread that does it is shown, or the server's memory is written to a
// core file. Other numbers than those of messages are ignored.
void outMsgStackTraceEnable(std::uint32_t number);
void outMsgStackTraceDisable(std::uint32_t number);
void outMsgCoreEnable(std::uint32_t number);
void outMsgCoreDisable(std::uint32_t number);
