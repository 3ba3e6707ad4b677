// Nobody waits with a mount point in his hands: what the calling thread has open lies down as long as a PvrWait lives,
// so that others can use its drives meanwhile. Then it is open again, where it was; who reads or writes it does not
// notice.
//
// Some volumes cannot lie down: those that threads read ahead from, and those that keep parts of objects. Who has one
// open and needs another takes all his mount points at the beginning.
#pragma once

#include <optional>

#include "device/pvr.h"

// The calling session or process alone has more mount points there than drives are left, without so many that fail: the
// one that it needs next would come free only when it ends.
bool pvrWaitsForItself(const std::string& library, DeviceType type, std::size_t failing = 0);

// The calling session or process waits for a better drive than the free one, or does so no longer. Others can have its
// mount point meanwhile; but who has further ones keeps them all, lest two wait for each other's drives.
void pvrNoteWaiting(const std::string& library, DeviceType type, bool waits);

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
