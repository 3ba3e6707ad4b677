// Lets a thread wait without holding mount points. While a PvrWait exists, the open volumes of the calling thread are
// "laid down": they are closed, so that others can use their drives.
#pragma once

#include <optional>
#include <set>

#include "device/mms/mms.h"
#include "device/pvr.h"

// Whether the calling session or process itself has all these volumes open.
bool pvrHasOpen(const std::set<std::string>& volumes);

// Whether the volume that the calling session writes to stays in its drive until the session ends.
bool pvrKeepsForSession();
// Releases mount points of the class that are unused, but kept for the user's next use. False: none was kept.
bool pvrReleaseKept(const ThreadContext& user, const std::string& devClass);
// Gives mount points that idle users have kept for two minutes back to library managers, since others may need them.
void pvrReturnKept();

// Has `mount` mount the volume. While people look for one that is outside of its library, the calling thread holds no
// drive: it gives up the mount point, and takes one again when the volume is there. Then it comes before all who wait
// for drives, since a library client still has its other ones.
[[nodiscard]] MmsRc pvrMountOrFetch(PvrMountPoint& on, const MmsMount& wanted, const std::string& pool,
                                    const std::function<MmsRc()>& mount);

class PvrWait
{
public:
    explicit PvrWait(Media what);
    ~PvrWait(); // opens the volumes again; if that fails, their next use reports it
    PvrWait(const PvrWait&) = delete;
    PvrWait& operator=(const PvrWait&) = delete;
    bool laysDown() const { return !volumes.empty(); } // whether its end has to mount volumes again
    // Waits for another mount point, and opens the volumes again. pvrNoMountPoint: the class never has that many.
    [[nodiscard]] PvrRc takeUp(const DevClassPointer& more, PvrRank rank, PvrMountPoint& mountPoint,
                               bool mustGoOn = false);

private:
    void openAgain(PvrRc rc, std::vector<PvrMountPoint> on);

    std::vector<class PvrOpenVolume*> volumes;
    std::vector<DevClassPointer> classes;
    PvrRank rank = PvrRank::process; // the rank of the most important volume
    std::optional<MediaNote> note;
};
