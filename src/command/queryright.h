// The option QUERYAUTH can ask for a class of rights from everybody who looks at something, whatever way he takes.
#pragma once

#include <string_view>

#include "command/admanswer.h"

[[nodiscard]] AdmAnswer admMayQuery(std::string_view administrator);
