// Whether the drive or the volume is to blame for a request that has failed. A volume is bad when the same request
// fails in a second drive, or, where there is no second one, again in the only drive after that has worked. A drive is
// bad when it has failed with three volumes since it worked last. Until that is known, work goes on in another drive or
// with another volume. Each process counts only its own failures, for an hour.
#pragma once

#include <cstdint>
#include <string>

enum class PvrWork { read, write }; // a drive that writes also reads
enum class PvrBlame { nobody, drive, volume };

struct PvrFailure {
    std::string device{}, volume{}; // empty: not known
    PvrWork work{};
    std::uint32_t block = 0;    // that was to be read; 0: the label, or any
    bool isOfCartridge = false; // as the drive itself says, or shows by what it reads there
    bool hasOtherDrive = false; // free or in use, that reads the same volumes
};
PvrBlame pvrBlame(const PvrFailure& failure);
// The drive has read or written this block of the volume. Earlier failures of the drive in such work no longer count,
// nor do those of the volume at this block and at its label.
void pvrHasWorked(const std::string& device, const std::string& volume, PvrWork work, std::uint32_t block = 0);
// The volume has failed in a drive that has not worked since: a store takes another volume, which shows whether the
// drive works. A storage agent does not see whether there is another volume, and asks `once`: each failure counts only
// for the first time.
bool pvrIsDoubtful(const std::string& volume, bool once = false);
