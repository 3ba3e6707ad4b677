// The server's console: the terminal that it was started from, and a log file.
#pragma once

#include <string>
#include <string_view>

// Writes whole lines; the last one needs no line end. Waits while the terminal is far behind.
void outConsolePuts(std::string_view text);

int outConsoleWidth(); // characters per line; at least 50

// Shows the prompt and waits for a line. False: the input has ended or the server halts. For one thread at a time.
[[nodiscard]] bool outConsoleGetLine(std::string_view prompt, std::string& line);
[[nodiscard]] bool outConsoleGetSecret(std::string_view prompt, std::string& line); // the input is not shown
