// The labels of tape volumes: records of 80 characters in EBCDIC.
//
//    VOL1, HDR1, HDR2, UHL1, a tapemark; the data; a tapemark, EOF1, EOF2, UTL1, a tapemark
//
// Only names of more than 6 characters have UHL1 and UTL1. See docs/volumes.md for the fields.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "device/scsi/tapedrive.h"

struct TapeLabels {
    std::string volume{}, first{}, second{}, user{};
    std::uint32_t blocks = 0;         // how many blocks the labels take, with their tapemark
    std::optional<bool> areCounted{}; // by the numbers in the blocks behind them; none: not known yet

    std::string name() const; // empty: there is no label
};
// Labels for a new volume. `dataSet` describes its contents.
TapeLabels tapeMakeLabels(const std::string& name, const std::string& dataSet, std::uint32_t blockSize);

// The following routines return completion codes. After writing or reading labels, the tape stands behind them.
[[nodiscard]] int tapeWriteLabels(TapeDrive& drive, const TapeLabels& labels);
// Reads the labels at the beginning of the tape. compEndOfData: the tape is blank. For a tape that is not a
// volume, the result is compOk, without labels.
[[nodiscard]] int tapeReadLabels(TapeDrive& drive, TapeLabels& labels);
// Writes a trailer at `endBlock`, the end of the data, where the tape must stand.
[[nodiscard]] int tapeWriteTrailer(TapeDrive& drive, const TapeLabels& labels, std::uint32_t endBlock);
