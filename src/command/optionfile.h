// The options file has an option in each line. Of an option that is given twice the last line counts, unless its values
// form a list.
#pragma once

#include <string>
#include <vector>

const char* optFileBaseName();
std::string optFileName();

// Sets the options in the file, and all others to their defaults. 0, or 1 after messages.
[[nodiscard]] int optReadFile(const std::string& name);

// Precedes each key for stored passwords in a device configuration file. Older servers wrote the keys without quotes.
inline constexpr std::string_view optKeyStatement = "SET PASSWORDKEY ";

// Adds the keys of the lines that begin with `before` (in capitals). Without `before`, each line is a key. Returns the
// error of reading the file.
[[nodiscard]] int optReadKeys(const std::string& name, std::string_view before, std::vector<std::string>& keys);
