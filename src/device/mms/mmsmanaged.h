// Check-in and labelling in libraries whose own manager knows every cartridge by its name, and which other systems may
// use as well. How volumes are found there, and made this server's, each type tells by a class:
//
//     MmsRc AcsCheckin(MmsCheckin& request)
//     {
//         AcsManager manager(request.library);
//         return MmsCheckinManaged(request, manager);
//     }
#pragma once

#include "device/mms/mmsrobot.h"

struct MmsManagedVolume { // as the manager describes it
    std::string name{};
    std::uint16_t category = 0;     // where volumes belong to one
    std::uint32_t deviceType = 998; // that: any
    bool isWorm = false;
};

class MmsManager
{
public:
    virtual ~MmsManager() = default;
    // All that could be volumes of this library; those that have a row may be among them.
    [[nodiscard]] virtual MmsRc list(std::vector<MmsManagedVolume>& volumes) = 0;
    // The one of this name, when it is there. mmsVolumeIsNotThere; else after a message.
    [[nodiscard]] virtual MmsRc find(MmsManagedVolume& volume) = 0;
    // Somebody says that he has put it where the library takes cartridges in.
    virtual void takeIn() {}
    // It becomes the server's, or is no more: then it is what it was before.
    [[nodiscard]] virtual MmsRc claim(const MmsManagedVolume&, LibVolumeStatus) { return mmsOk; }
    virtual void giveBack(const MmsManagedVolume&) {}
    // It has the wrong label, or was only brought to get one: it leaves where the library does that by itself.
    [[nodiscard]] virtual MmsRc putOut(const MmsManagedVolume&) { return mmsOk; }
};

[[nodiscard]] MmsRc MmsCheckinManaged(MmsCheckin& request, MmsManager& manager);
[[nodiscard]] MmsRc MmsLabelManaged(MmsLabel& request, MmsManager& manager);

// Before and while an audit waits: volumes that are idle in drives go home. Whether nobody wants the audit any more.
bool MmsIsAuditUnwanted(const MmsAudit& request);
