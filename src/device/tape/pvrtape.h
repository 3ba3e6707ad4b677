// Device types whose volumes are tapes: a row for each, all of them over the same code.
#pragma once

#include <span>

#include "device/pvr.h"

std::span<const PvrTypeRow> pvrTapeTypes();

// NAS: tapes that a file server writes and reads by itself, in its own drives. This server only labels them.
const PvrTypeRow& pvrFilerType();
// The tape in this drive may belong to somebody else by now: whoever uses it here is told so, and nothing more is
// written.
void pvrRevokeTape(const std::string& device);
// Tells the drive's library what has been done with it since the last time.
void pvrTellTapeUse(const std::string& device);
// Whose blocks a storage agent writes: those of its server, by the id of its installation.
void pvrWriteTapesFor(std::uint32_t server);
