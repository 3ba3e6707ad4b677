// Whether the administrator may query. The option QUERYAUTH can require a class of rights.
#pragma once

#include <string_view>

#include "accounts/answer.h"

[[nodiscard]] AdmAnswer admMayQuery(std::string_view administrator);
