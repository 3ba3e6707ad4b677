// Finds out whether a drive or a volume is to blame for failed requests. A volume is bad when the same request fails in
// a second drive. A drive is bad when failures with three volumes count against it.
#pragma once

#include <cstdint>
#include <string>

enum class PvrWork { read, write }; // in this order: a drive that has written can also read
enum class PvrBlame { nobody, drive, volume };

struct PvrFailure {
    std::string device{}, volume{}; // empty: not known
    PvrWork work{};
    std::uint32_t block = 0;    // the block that was to be read; 0: the label, or no particular block
    bool isOfCartridge = false; // the drive's sense data blame the cartridge, or the drive has read another block of it
    bool hasOtherDrive = false; // another drive reads the same volumes
};
PvrBlame pvrBlame(const PvrFailure& failure);
// Notes that a drive has read or written a block of a volume.
void pvrHasWorked(const std::string& device, const std::string& volume, PvrWork work, std::uint32_t block = 0);
// Whether a volume has failed lately. With `once`, a failure counts only in the first call that finds it.
bool pvrIsDoubtful(const std::string& volume, bool once = false);
