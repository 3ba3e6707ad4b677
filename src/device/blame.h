// Whether the drive or the medium is to blame when both have failed together. One failure does not tell: the fault is
// with the one that has failed with two different partners. Each process knows only what it has met itself.
#pragma once

#include <string>

enum class PvrWork { label, read, write }; // whoever can do one can do those in front of it
enum class PvrBlame { nobody, drive, volume };

struct PvrFailure {
    std::string device{}, volume{}; // empty: nobody knows which one it is
    PvrWork work{};
    bool isOfCartridge = false;   // as the drive itself says
    bool hasNoOtherDrive = false; // for the volume: then it is told by others that the drive works with meanwhile
};
PvrBlame pvrBlame(const PvrFailure& failure);
// Neither is suspected any more of what it can do. But that some blocks of a volume can be read says nothing of the
// others, so that it remains suspect for a week.
void pvrHasWorked(const std::string& device, const std::string& volume, PvrWork work);
// It has failed in the only drive within the last minute: whoever stores takes another volume, by which that can prove
// itself.
bool pvrIsDoubtful(const std::string& volume);
