// The options file has one option per line. If an option is repeated, its last line counts, unless it is a list.
#pragma once

#include <string>
#include <vector>

const char* optFileBaseName();
std::string optFileName();

// Reads the options file. Options that it does not name get their defaults. Returns 0, or 1 after messages.
[[nodiscard]] int optReadFile(const std::string& name);

// Precedes each key for stored passwords in a device configuration file. Older servers wrote the key without quotes,
// even if it had blanks.
inline constexpr std::string_view optKeyStatement = "SET PASSWORDKEY ";

// Adds the keys from the lines of a file that begin with `before` (in capitals). If `before` is empty, each line is a
// key. Returns 0, or the error of reading the file.
[[nodiscard]] int optReadKeys(const std::string& name, std::string_view before, std::vector<std::string>& keys);
