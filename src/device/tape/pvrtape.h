// Device types whose volumes are tapes: a row for each.
#pragma once

#include <span>

#include "device/pvr.h"

std::span<const PvrTypeRow> pvrTapeTypes();

// The type NAS: tapes whose data only a file server writes and reads.
const PvrTypeRow& pvrFilerType();
// Ends all use of a tape that may belong to another server by now.
void pvrRevokeTape(const std::string& device);
// Notes for the drive's library how the drive was used since the last call.
void pvrTellTapeUse(const std::string& device);
// Sets the installation id that a storage agent writes into blocks: that of its server.
void pvrWriteTapesFor(std::uint32_t server);
