// The terminal from which the program was started.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

int terminalWidth(); // 0: the output is no terminal

// Writes whole lines, and waits for a slow reader. False: the reader is gone, or terminalSetPatience's time is over.
bool terminalWrite(std::string_view lines);
void terminalWriteError(std::string_view lines); // to the standard error output, even while terminalWrite waits

// After this time no output waits any longer. 0: no limit.
void terminalSetPatience(std::uint32_t milliseconds);

enum class TerminalInput { line, nothing, ended };
// Reads the next line, for one thread at a time. `nothing`: no complete line within the time; the typed part is kept
// for the next call.
TerminalInput terminalReadLine(std::string_view prompt, std::string& line, int milliseconds, bool isSecret = false);
void terminalClose(); // restores the terminal's settings
