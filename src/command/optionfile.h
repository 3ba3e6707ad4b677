// The options file: each line has a keyword and its value. Lines that begin with "*" are comments; of a keyword that is
// given twice the last line counts, unless it is one that can be repeated.
#pragma once

#include <string>
#include <vector>

const char* optFileBaseName();
std::string optFileName();

// Sets the options in the file to their values there, and all others to their defaults. 0, or 1 after messages.
[[nodiscard]] int optReadFile(const std::string& name);

// Precedes each key for stored passwords in a device configuration file. Older servers wrote the keys without quotes.
inline constexpr std::string_view optKeyStatement = "SET PASSWORDKEY ";

// Adds the keys that stand behind `before` (in capitals) at the start of a line. Without `before`, each line is a key.
// Returns the error of reading the file.
[[nodiscard]] int optReadKeys(const std::string& name, std::string_view before, std::vector<std::string>& keys);
