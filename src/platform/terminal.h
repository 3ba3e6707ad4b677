// The terminal from which the program was started, or the files or pipes that replace its standard input and output.
// While a person types a line, it stays below all output.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

int terminalWidth(); // current width in characters; 0: the output is no terminal

// Writes whole lines, and waits for a slow reader. False: the reader is gone, or terminalSetPatience's time is over.
bool terminalWrite(std::string_view lines);
void terminalWriteError(std::string_view lines); // to the standard error output, even while terminalWrite waits

// After this time no output waits any longer, so that the process can end. 0: no limit.
void terminalSetPatience(std::uint32_t milliseconds);

enum class TerminalInput { line, nothing, ended };
// Reads the next line, for one thread at a time. `nothing`: no complete line within the time; the typed part is kept
// for the next call. On a terminal the prompt is shown and the line can be edited; a secret line is not shown.
TerminalInput terminalReadLine(std::string_view prompt, std::string& line, int milliseconds, bool isSecret = false);
void terminalClose(); // restores the terminal's settings; exit() and crashes do it, too
