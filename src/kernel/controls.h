// Texts of others, as people may see them.
#pragma once

#include <string>
#include <string_view>

// With blanks for all that would steer a terminal. Line ends can stay.
std::string strWithoutControls(std::string_view text, bool keepsLines = false);
