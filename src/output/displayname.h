// Stored names as people read them.
#pragma once

#include <string>
#include <string_view>

std::string outDisplayName(std::string_view storedName); // "..." when it cannot be written in this machine's code page
