// The labels of tape volumes: records of 80 characters in EBCDIC.
//
//    VOL1, HDR1, HDR2, for names of more than 6 characters UHL1, a tape mark; the data; a tape mark, EOF1, EOF2,
//    UTL1 with UHL1, a tape mark
//
// See docs/volumes.md for their fields.
#pragma once

#include <cstdint>
#include <string>

#include "device/scsi/tapedrive.h"

struct TapeLabels {
    std::string volume{}, first{}, second{}, user{}; // empty: it has none
    std::uint32_t blocks = 0;                        // on the tape, with the mark behind them

    std::string name() const; // empty: there is no label
};
// For a new volume. The data set is what stands on it, in the words of who writes it.
TapeLabels tapeMakeLabels(const std::string& name, const std::string& dataSet, std::uint32_t blockSize);

// All return completion codes. The tape stands behind the last mark, at `blocks`.
[[nodiscard]] int tapeWriteLabels(TapeDrive& drive, const TapeLabels& labels);
// compEndOfData: nothing was ever written on the tape. Without a failure it can still be something else than a volume:
// then there is no label.
[[nodiscard]] int tapeReadLabels(TapeDrive& drive, TapeLabels& labels);
// Behind the data, where the tape stands, at this block. The next data overwrite it.
[[nodiscard]] int tapeWriteTrailer(TapeDrive& drive, const TapeLabels& labels, std::uint32_t endBlock);
