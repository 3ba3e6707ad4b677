// The operand EMAILADDRESS of nodes and administrators.
#pragma once

#include "command/operands.h"

// Reads addresses that are separated by commas, and converts them to lower case. Reports errors.
[[nodiscard]] AdmRc admParseEmails(const AdmCmdDesc& cmd, std::string_view text, std::vector<std::string>& addresses);
