// Check-in, labels, check-out and audit. A cartridge is this server's volume if it has a row and the right category.
#include <map>

#include "device/mms/l8tx/l8txlibrary.h"
#include "device/mms/mmsmanaged.h"
#include "kernel/options.h"
#include "messages/device.h"
#include "output/outmsg.h"

// ---- Check-in and labels -------------------------------------------------------------------------------------------

namespace
{
class L8txManager final : public MmsManager
{
public:
    explicit L8txManager(const std::string& name) : library(MmsFindLibDesc(name)) {}
    MmsRc list(std::vector<L8txVolume>& volumes) override { return FlagQueryCategories(*library, false, volumes); }
    MmsRc find(L8txVolume& volume) override;
    MmsRc claim(const L8txVolume& volume, LibVolumeStatus status) override
    {
        return FlagSetVolumeCategory(library->name, volume.name, FlagCategoryOf(*library, status, volume.isWorm));
    }
    void giveBack(const L8txVolume& volume) override
    {
        (void)FlagSetVolumeCategory(library->name, volume.name, volume.category);
    }
    MmsRc putOut(const L8txVolume& volume) override
    {
        hasPutOut = true;
        return FlagSetVolumeCategory(library->name, volume.name, l8txEjected);
    }

    const LibraryPointer library; // not null: the request keeps the library from being deleted
    bool hasPutOut = false;
};
} // namespace

MmsRc L8txManager::find(L8txVolume& volume)
{
    if (const MmsRc rc = FlagQueryVolumeData(library->name, volume)) return rc;
    if (volume.category == l8txEjected || volume.category == l8txEjectedInBulk) return mmsVolumeIsNotThere;
    if (FlagIsOwn(*library, volume.category) || volume.category == l8txInserted) return mmsOk;
    outMountMsgf(MMS_VOLUME_IN_OTHER_CATEGORY, volume.name, library->name);
    return mmsTold;
}

// Checks volumes in. If a single volume is wanted, and has a wrong label, people are asked to bring the right one.
MmsRc FlagCheckinVolumes(MmsCheckin& request)
{
    for (;;) {
        L8txManager manager(request.library);
        const MmsRc rc = MmsCheckinManaged(request, manager);
        if (rc != mmsTold || !manager.hasPutOut || request.volume.empty()) return rc;
    }
}

MmsRc FlagLabelVolume(MmsLabel& request)
{
    L8txManager manager(request.library);
    return MmsLabelManaged(request, manager);
}

// ---- Check-out -----------------------------------------------------------------------------------------------------

MmsRc FlagCheckoutVolume(MmsCheckout& request)
{
    const std::uint16_t category = !request.removes       ? l8txInserted
                                   : request.waitsForPort ? l8txEjectedInBulk
                                                          : l8txEjected;
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(request.library, MmsWork::checkout, request.isUnwanted)) return rc;
    if (const MmsRc rc = FlagSetVolumeCategory(request.library, request.volume, category)) {
        FlagFollowStatus({request.library, request.volume}); // the volume stays, with its old status
        return rc;
    }
    const MmsRc rc = MmsDeleteInvEntry(request.library, request.volume);
    if (rc) outMsgf(MMS_LIB_AUDIT_NEEDED, request.library);
    return rc;
}

// ---- Audit ---------------------------------------------------------------------------------------------------------

static MmsRc reconcile(const Library& library, const LibVolume& row, const L8txVolume* found)
{
    if (!found) {
        outMsgf(MMS_AUDIT_MISSING_VOL, row.name, library.name);
        return MmsDeleteInvEntry(library.name, row.name);
    }
    const std::uint16_t category = FlagCategoryOf(library, row.status, found->isWorm);
    return found->category == category ? mmsOk : FlagSetVolumeCategory(library.name, row.name, category);
}

// Makes the library's rows and the manager's categories agree. Volumes that are in the server's own categories, but
// have no row, become private.
MmsRc FlagPerformAudit(const std::string& name)
{
    const LibraryPointer library = MmsFindLibDesc(name);
    std::vector<L8txVolume> volumes;
    std::vector<LibVolume> rows;
    if (!library) return mmsNoLibrary;
    if (const MmsRc rc = FlagQueryCategories(*library, true, volumes, !platformOptions.auditSkipsInsertCategory))
        return rc;
    if (const MmsRc rc = MmsListLibVolumes(name, rows)) return rc;
    std::map<std::string, const L8txVolume*> unknown;
    for (const L8txVolume& one : volumes) unknown[one.name] = &one;
    for (const LibVolume& row : rows) {
        const auto found = unknown.find(row.name);
        if (const MmsRc rc = reconcile(*library, row, found == unknown.end() ? nullptr : found->second)) return rc;
        if (found != unknown.end()) unknown.erase(found);
    }
    for (const auto& [volume, one] : unknown) {
        if (one->category == l8txInserted) continue;
        if (one->category != library->privateCategory)
            (void)FlagSetVolumeCategory(name, volume, static_cast<std::uint16_t>(*library->privateCategory));
        outMsgf(MMS_VOLUME_CATEGORY_FOUND, volume, name, one->category);
    }
    return mmsOk;
}

MmsRc FlagAuditLibrary(MmsAudit& request)
{
    (void)MmsIsAuditUnwanted(request);
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(request.library, MmsWork::audit, [&] { return MmsIsAuditUnwanted(request); }))
        return rc;
    return FlagPerformAudit(request.library);
}
