// Device types whose volumes are tapes: a row for each, all of them over the same code.
#pragma once

#include <span>

#include "device/pvr.h"

std::span<const PvrTypeRow> pvrTapeTypes();

// NAS: tapes that a file server writes and reads by itself, in its own drives. This server only labels them.
inline constexpr DeviceType filerTapes = static_cast<DeviceType>(23); // fixed: stored
const PvrTypeRow& pvrFilerType();
