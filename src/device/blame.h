// Whether the drive or the medium is to blame when both have failed together. One failure does not tell. Whoever is in
// doubt goes on in another drive, or with another volume, and so it comes out. Each process knows only what it has met
// itself in the last minutes.
#pragma once

#include <cstdint>
#include <string>

enum class PvrWork { label, read, write }; // whoever can do one can do those in front of it
enum class PvrBlame { nobody, drive, volume };

struct PvrFailure {
    std::string device{}, volume{}; // empty: nobody knows which one it is
    PvrWork work{};
    bool isOfCartridge = false, isOfDrive = false; // as the drive itself says, or shows by what it reads there
    bool hasOtherDrive = false;                    // that is free, and reads the volume
    std::uint32_t block = 0;                       // that was to be read
};
// The volume, when it fails in a second drive, or again in one that works with others; but what cannot be read is tried
// in a second drive, if one is free, unless other places of the volume are known to be bad. The drive, when it reads
// nothing of three volumes in a row, or fails with two and says so itself.
PvrBlame pvrBlame(const PvrFailure& failure);
// Neither is suspected any more of what it can do. But that some blocks of a volume can be read says nothing of the
// others.
void pvrHasWorked(const std::string& device, const std::string& volume, PvrWork work, std::uint32_t block = 0);
// It has failed within the last minute, and the drive may be to blame: whoever stores takes another one, by which that
// can prove itself. Who cannot know whether there is another one asks `once`: each failure counts only for the first
// time.
bool pvrIsDoubtful(const std::string& volume, bool once = false);
