// The server's console: the terminal that it was started from, and a log file with the same lines. Every line comes out
// whole. Its text is shown as far as the terminal is wide, with the rest on marked lines below.
#pragma once

#include <string>
#include <string_view>

// Whole lines, the last one with or without its end. Waits while the terminal is far behind.
void psConsolePuts(std::string_view text);

int pkConsoleWidth(); // characters in a line, as it is now; never below 50

// Waits for the next line that is typed, with the prompt before it. False: there will be none, because the input has
// ended or the server halts. For one thread at a time.
[[nodiscard]] bool pkConsoleGetLine(std::string_view prompt, std::string& line);
[[nodiscard]] bool pkConsoleGetSecret(std::string_view prompt, std::string& line); // which nobody sees
