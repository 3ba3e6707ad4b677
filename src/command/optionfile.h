// The options file: a keyword and its value a line. Lines that begin with "*" are comments; of a keyword that is given
// twice the last line counts, unless it is one that can be repeated.
#pragma once

#include <string>

const char* optFileBaseName(); // without its folder
std::string optFileName();

// Sets all options: those in the file, and the defaults of the others. 0, or 1 after a message for each line that is
// wrong.
[[nodiscard]] int optReadFile(const std::string& name);

// Without the key of the stored passwords, and any file that has it, nobody but the console would get in. So the start
// looks for it once there is a database. False after a message.
[[nodiscard]] bool admFindPasswordKey();
// From now on passwords are enciphered by this one, also after the next start. An error of the file, after a message.
[[nodiscard]] int admKeepPasswordKey(const std::string& key);
