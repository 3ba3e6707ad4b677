// The right to query: the option QUERYAUTH can require a class of rights for all queries, whichever way they are given.
#pragma once

#include <string_view>

#include "command/admanswer.h"

[[nodiscard]] AdmAnswer admMayQuery(std::string_view administrator);
