// Ids that are given out once and never again: those of objects, and of the parts of long names.
#pragma once

#include <cstdint>

#include "inventory/im.h"
#include "session/assignid.h"

// Never 0. Both can wait for the recovery log: one time in a thousand.
[[nodiscard]] ImRc imAssignObjId(std::uint64_t& id);
[[nodiscard]] ImRc imAssignNameId(std::uint64_t& id);
