// Device types whose volumes are tapes: a row for each, all of them over the same code.
#pragma once

#include <span>

#include "device/pvr.h"

std::span<const PvrTypeRow> pvrTapeTypes();
// What is kept with a volume: fourteen numbers, big-endian, among them the record's version, the format, the size of
// blocks, and whether they have headers.
inline constexpr std::size_t pvrAttributesSize = 56;
std::string pvrAttributesOf(std::uint32_t format, std::uint32_t headers, std::uint32_t scalePercent = 100);
struct TapeType;
// A row for each type whose media the server labels: their volumes are scratch ones of a library, or made by writing.
std::vector<PvrTypeRow> pvrLabelledMedia(std::span<const TapeType> types, void (*complete)(PvrTypeRow& row));

// NAS: tapes that a file server writes and reads by itself, in its own drives. This server only labels them.
inline constexpr DeviceType filerTapes = static_cast<DeviceType>(23); // fixed: stored
const PvrTypeRow& pvrFilerType();
// The tape in this drive may belong to somebody else by now: whoever uses it here is told so, and nothing more is
// written.
void pvrRevokeTape(const std::string& device);
// Tells the drive's library what has been done with it since the last time.
void pvrTellTapeUse(const std::string& device);
// Whose blocks a storage agent writes: those of its server, by the id of its installation.
void pvrWriteTapesFor(std::uint32_t server);
