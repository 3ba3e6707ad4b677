// Texts from outside, made safe for terminals.
#pragma once

#include <string>
#include <string_view>

// Replaces control characters by blanks.
std::string strWithoutControls(std::string_view text, bool keepsLines = false);
