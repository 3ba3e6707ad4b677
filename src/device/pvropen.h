// Nobody waits with a mount point in his hands: what the calling thread has open lies down as long as a PvrWait lives,
// so that others can use its drives meanwhile. Then it is open again, where it was; who reads or writes it does not
// notice.
//
// Some volumes cannot lie down: those that threads read ahead from, and those that keep parts of objects. Who has one
// open and needs another takes all his mount points at the beginning.
#pragma once

#include <optional>

#include "device/pvr.h"

// True: the calling session or process has all drives itself that it can use there, and would wait for its own end.
// `failing`: so many of the drives are of no use to it.
bool pvrWaitsForItself(const std::string& library, DeviceType type, std::size_t failing = 0);

// The calling session wants what it writes to to stay in its drive until it ends.
bool pvrKeepsForSession();
// What the user has given back in the class, and only keeps, goes. False: there is nothing.
bool pvrGiveUpKept(const ThreadContext& user, const std::string& devClass);

class PvrWait
{
public:
    explicit PvrWait(Media what); // all displays tell it
    ~PvrWait();                   // waits for its mount points. What cannot be opened again tells it who uses it next
    PvrWait(const PvrWait&) = delete;
    PvrWait& operator=(const PvrWait&) = delete;
    // The same, together with one more. pvrNoMountPoint: there are never so many; pvrCancelled.
    [[nodiscard]] PvrRc takeUp(const DevClassPointer& more, PvrRank rank, PvrMountPoint& mountPoint);

private:
    void openAgain(PvrRc rc, std::vector<PvrMountPoint> on);

    std::vector<class PvrOpenVolume*> volumes;
    std::vector<DevClassPointer> classes; // theirs
    PvrRank rank = PvrRank::process;      // of the most important one
    std::optional<MediaNote> note;
};
