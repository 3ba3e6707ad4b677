// The options file: each line has a keyword and its value. Lines that begin with "*" are comments; of a keyword that is
// given twice the last line counts, unless it is one that can be repeated.
#pragma once

#include <string>
#include <vector>

const char* optFileBaseName(); // without its folder
std::string optFileName();

// Sets all options, by the file or by default. 0, or 1 after messages: the file cannot be read or has wrong lines.
[[nodiscard]] int optReadFile(const std::string& name);

// Precedes each key in a device configuration file. Older servers wrote the key without quotes, even if it has spaces.
inline constexpr std::string_view optKeyStatement = "SET PASSWORDKEY ";

// Adds the keys from the lines that begin with `before`, given in capitals; if that is empty, each line is a key.
// Returns the error of reading the file.
[[nodiscard]] int optReadKeys(const std::string& name, std::string_view before, std::vector<std::string>& keys);
