// Check-in and labelling in libraries whose own manager knows every cartridge by its name, and which other systems may
// use as well. A class for each type finds volumes there, and makes them this server's:
//
//     MmsRc flagLabelVolume(MmsLabel& request)
//     {
//         L8txManager manager(request.library);
//         return mmsLabelManaged(request, manager);
//     }
#pragma once

#include "device/mms/mmsrobot.h"

struct MmsManagedVolume { // as the manager describes it
    std::string name{};
    std::uint16_t category = 0;
    std::uint32_t deviceType = mmsAnyDevice;
    bool isWorm = false;
    std::optional<std::string> obstacle{}; // why it cannot be taken in now
};

class MmsManager
{
public:
    virtual ~MmsManager() = default;
    // Lists the cartridges that can become volumes of this library, perhaps with some that already are.
    [[nodiscard]] virtual MmsRc list(std::vector<MmsManagedVolume>& volumes) = 0;
    // Finds the volume by its name. mmsVolumeIsNotThere: it is not in the library; other errors are reported.
    [[nodiscard]] virtual MmsRc find(MmsManagedVolume& volume) = 0;
    // Takes in cartridges that people say they have put into the library.
    virtual void takeIn() {}
    // claim() makes this server the owner of a volume, and giveBack() undoes that.
    [[nodiscard]] virtual MmsRc claim(const MmsManagedVolume&, LibVolumeStatus) { return mmsOk; }
    virtual void giveBack(const MmsManagedVolume&) {}
    // Ejects a volume, if the library can do that itself.
    [[nodiscard]] virtual MmsRc putOut(const MmsManagedVolume&) { return mmsOk; }
};

[[nodiscard]] MmsRc mmsCheckinManaged(MmsCheckin& request, MmsManager& manager);
[[nodiscard]] MmsRc mmsLabelManaged(MmsLabel& request, MmsManager& manager);

// Waits until the audit can begin. Meanwhile, dismounts the library's idle volumes.
[[nodiscard]] MmsRc mmsBeginAudit(MmsActivity& activity, const MmsAudit& request);
