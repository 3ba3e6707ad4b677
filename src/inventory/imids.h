// Assigns ids that are never reused: for objects, and for parts of long names.
#pragma once

#include <cstdint>

#include "inventory/im.h"
#include "session/assignid.h"

// Assigns an id, which is never 0. Some calls wait for the recovery log.
[[nodiscard]] ImRc imAssignObjId(std::uint64_t& id);
