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
// Connects the server's volume rows with the categories that the library's manager keeps. For
// check-in and labels, an L8txManager is handed to the common routines, which find, claim, return
// or eject cartridges through it; each of these steps is a query or a change of category.
// Check-out changes the category first and deletes the row only after that has worked. The audit
// compares both sides: a row without a cartridge is deleted, a wrong category is set to match its
// row, and cartridges without a row are handled last.
class L8txManager final : public MmsManager
{
public:
    explicit L8txManager(const std::string& name) : library(mmsFindLibDesc(name)) {}
    MmsRc list(std::vector<L8txVolume>& volumes) override { return flagQueryCategories(*library, false, volumes); }
    MmsRc find(L8txVolume& volume) override;
    // The category depends on `volume.isWorm` as well as on the status, so the volume must have
    // been described by find or list before.
    MmsRc claim(const L8txVolume& volume, LibVolumeStatus status) override
    {
        return flagSetVolumeCategory(library->name, volume.name, flagCategoryOf(*library, status, volume.isWorm));
    }
    // Relies on `volume.category` still being the one that was read before claim. A failure is
    // ignored here.
    void giveBack(const L8txVolume& volume) override
    {
        (void)flagSetVolumeCategory(library->name, volume.name, volume.category);
    }
    MmsRc putOut(const L8txVolume& volume) override
    {
        // Set before the request, so it says that an ejection was tried, even if it fails.
        hasPutOut = true;
        return flagSetVolumeCategory(library->name, volume.name, l8txEjected);
    }

    const LibraryPointer library; // not null: the request keeps the library from being deleted
    bool hasPutOut = false;
};
} // namespace

MmsRc L8txManager::find(L8txVolume& volume)
{
    if (const MmsRc rc = flagQueryVolumeData(library->name, volume)) return rc;
    // The manager can still know a cartridge that is ejected or on its way out. For the server it
    // is no longer there.
    if (volume.category == l8txEjected || volume.category == l8txEjectedInBulk) return mmsVolumeIsNotThere;
    if (flagIsOwn(*library, volume.category) || volume.category == l8txInserted) return mmsOk;
    outMountMsgf(MMS_VOLUME_IN_OTHER_CATEGORY, volume.name, library->name);
    // The message has been given, so the caller gets mmsTold and not another error to report.
    return mmsTold;
}

// Checks volumes in. If a single volume is wanted, and has a wrong label, people are asked to bring the right one.
MmsRc flagCheckinVolumes(MmsCheckin& request)
{
    for (;;) {
        // A new manager for each round, so hasPutOut speaks only of this round. Another round
        // needs all three: the volume was refused after a message, a cartridge was put out, and
        // one certain volume was asked for.
        L8txManager manager(request.library);
        const MmsRc rc = mmsCheckinManaged(request, manager);
        if (rc != mmsTold || !manager.hasPutOut || request.volume.empty()) return rc;
    }
}

MmsRc flagLabelVolume(MmsLabel& request)
{
    L8txManager manager(request.library);
    return mmsLabelManaged(request, manager);
}

// ---- Check-out -----------------------------------------------------------------------------------------------------

MmsRc flagCheckoutVolume(MmsCheckout& request)
{
    // A cartridge that stays in the library goes back to the inserted category, where a later
    // check-in finds it. `waitsForPort` matters only for one that is removed.
    const std::uint16_t category = !request.removes       ? l8txInserted
                                   : request.waitsForPort ? l8txEjectedInBulk
                                                          : l8txEjected;
    MmsActivity activity;
    if (const MmsRc rc = activity.begin(request.library, MmsWork::checkout)) return rc;
    if (const MmsRc rc = flagSetVolumeCategory(request.library, request.volume, category)) {
        flagFollowStatus({request.library, request.volume}); // the volume stays, with its old status
        return rc;
    }
    // If this fails, the cartridge has already changed its category while its row remains. An
    // audit can settle that, hence the message.
    const MmsRc rc = mmsDeleteInvEntry(request.library, request.volume);
    if (rc) outMsgf(MMS_LIB_AUDIT_NEEDED, request.library);
    return rc;
}

// ---- Audit ---------------------------------------------------------------------------------------------------------

static MmsRc reconcile(const Library& library, const LibVolume& row, const L8txVolume* found)
{
    if (!found) {
        outMsgf(MMS_AUDIT_MISSING_VOL, row.name, library.name);
        return mmsDeleteInvEntry(library.name, row.name);
    }
    const std::uint16_t category = flagCategoryOf(library, row.status, found->isWorm);
    return found->category == category ? mmsOk : flagSetVolumeCategory(library.name, row.name, category);
}

// Makes the library's rows and the manager's categories agree. Volumes that are in the server's own categories, but
// have no row, become private.
MmsRc flagPerformAudit(const std::string& name)
{
    const LibraryPointer library = mmsFindLibDesc(name);
    std::vector<L8txVolume> volumes;
    std::vector<LibVolume> rows;
    if (!library) return mmsNoLibrary;
    // Mounted volumes must be in the list, or reconcile would take them for missing and delete
    // their rows.
    if (const MmsRc rc = flagQueryCategories(*library, true, volumes, !platformOptions.auditSkipsInsertCategory))
        return rc;
    if (const MmsRc rc = mmsListLibVolumes(name, rows)) return rc;
    // Points into `volumes`, which must not change from here on.
    std::map<std::string, const L8txVolume*> unknown;
    for (const L8txVolume& one : volumes) unknown[one.name] = &one;
    for (const LibVolume& row : rows) {
        const auto found = unknown.find(row.name);
        // The first error ends the audit, and corrections made so far remain. What has a row is
        // erased from the map, so the cartridges without one are left.
        if (const MmsRc rc = reconcile(*library, row, found == unknown.end() ? nullptr : found->second)) return rc;
        if (found != unknown.end()) unknown.erase(found);
    }
    for (const auto& [volume, one] : unknown) {
        // Such a cartridge waits for its check-in and needs no row yet.
        if (one->category == l8txInserted) continue;
        if (one->category != library->privateCategory)
            (void)flagSetVolumeCategory(name, volume, static_cast<std::uint16_t>(*library->privateCategory));
        // Shows the category that the query found, not the new one.
        outMsgf(MMS_VOLUME_CATEGORY_FOUND, volume, name, one->category);
    }
    return mmsOk;
}

MmsRc flagAuditLibrary(MmsAudit& request)
{
    // Must live until flagPerformAudit has returned, since it stands for the running audit.
    MmsActivity activity;
    if (const MmsRc rc = mmsBeginAudit(activity, request)) return rc;
    return flagPerformAudit(request.library);
}
