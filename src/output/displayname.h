// Converts stored names of files and filespaces for messages and displays.
#pragma once

#include <string>
#include <string_view>

std::string outDisplayName(std::string_view storedName); // "..." when this machine's code page cannot show it
