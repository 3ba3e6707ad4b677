// The terminal at which the program was started, or whatever its standard input and output are instead: files, pipes or
// nothing at all. While a person types a line, it stays below everything that is written.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

int terminalWidth(); // in characters, as it is now; 0: the output is no terminal

// Writes whole lines. False: nobody takes them any more. Waits for a slow reader, until the patience with it is over.
bool terminalWrite(std::string_view lines);
void terminalWriteError(std::string_view lines); // to the standard error output, whatever the other one does

// How long all writing may still wait altogether, for the end of the process. 0: without limit again.
void terminalSetPatience(std::uint32_t milliseconds);

enum class TerminalInput { line, nothing, ended };
// The next line that is typed, for one thread at a time; nothing: none came within the time, and what is typed so far
// is kept for the next call. A person sees the prompt and edits the line, which is not shown when it is secret; other
// input is just read.
TerminalInput terminalReadLine(std::string_view prompt, std::string& line, int milliseconds, bool isSecret = false);
void terminalClose(); // gives the terminal back as it was found; the end of the process does that too, whatever its
                      // cause
