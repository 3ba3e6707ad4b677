#include "device/mms/mmslibrarywork.h"

#include "device/mms/mmsinventory.h"
#include "device/mms/mmsrobot.h"
#include "device/mms/mmsshared.h"
#include "messages/device.h"
#include "output/outmsg.h"

std::optional<std::uint32_t> MmsRequest::typeOfNew() const
{
    return deviceType == DeviceType::none ? mmsDeviceTypeOf(library) : static_cast<std::uint32_t>(deviceType);
}

static const MmsTypeRow* typeOf(const std::string& library)
{
    const LibraryPointer found = mmsFindLibDesc(library);
    return found ? &mmsTypeOf(found->type) : nullptr;
}

// ---- Managers of libraries -----------------------------------------------------------------------------------------

MmsRc MmsBatches::open(const std::string& library, MmsBatch*& batch)
{
    const MmsTypeRow* const type = typeOf(library);
    if (!type || !type->beginBatch) return mmsNotForType;
    auto at = std::find_if(all.begin(), all.end(), [&library](const auto& one) { return one.first == library; });
    if (at == all.end()) {
        std::unique_ptr<MmsBatch> opened;
        const MmsRc rc = type->beginBatch(library, opened);
        at = all.insert(all.end(), {library, std::move(opened)});
        if (rc) return rc;
    }
    batch = at->second.get();
    return batch ? mmsOk : mmsLibraryOffline; // a library that has not answered is not asked again
}

MmsRc mmsCheckLibVolume(TmTxnDesc* txn, const std::string& library, const std::string& volume, MmsBatches& batches,
                        bool& isThere)
{
    MmsBatch* batch = nullptr;
    isThere = false;
    const MmsRc rc = batches.open(library, batch);
    if (rc != mmsNotForType) return rc ? rc : batch->query(volume, isThere);
    LibVolume row{library, volume};
    const MmsRc missing = mmsFetchLibVolume(txn, row);
    isThere = !missing;
    return missing == mmsVolumeIsNotThere ? mmsOk : missing;
}

static MmsRc eject(const MmsCheckout& request)
{
    MmsBatch* batch = nullptr;
    const MmsRc rc = request.batches->open(request.library, batch);
    return rc ? rc : batch->eject(request.volume, request.location);
}

// ---- Audits --------------------------------------------------------------------------------------------------------

MmsRc mmsAuditLibrary(MmsAudit& request)
{
    const MmsTypeRow* const type = typeOf(request.library);
    const MmsRc rc = type && type->audit ? type->audit(request) : mmsNotForType;
    return rc ? rc : mmsSyncLibOwnership(request.library);
}

// ---- Taking volumes out --------------------------------------------------------------------------------------------

static MmsRc findVolume(const MmsCheckout& request)
{
    LibVolume row{request.library, request.volume};
    return mmsFindLibVolume(row);
}

MmsRc mmsCheckOut(MmsCheckout& request)
{
    const MmsTypeRow* const type = typeOf(request.library);
    if (!type) return mmsNoLibrary;
    if (!type->checkOut && !type->beginBatch) return mmsNotForType;
    if (request.failsWhenFull && type->type != LibraryType::scsi) {
        outMountMsgf(PVR_UNTILEEFULL_OP_NOT_SUPPORTED_LIBTYPE, type->name, request.library);
        return mmsFailed;
    }
    const auto tried = request.leaving->outcomes.find({request.library, request.volume});
    if (tried != request.leaving->outcomes.end()) return tried->second;
    if (const MmsRc rc = type->hasDrives ? findVolume(request) : mmsOk) return rc;
    MmsLibraryUse use;
    if (const MmsRc rc = use.take(request.library)) return rc;
    MmsVolReservation reservation;
    if (!reservation.obtainFor("CHECKOUT LIBVOLUME", request.library, request.volume, MmsVolumeUse::checkout))
        return mmsFailed;
    return type->checkOut ? type->checkOut(request) : eject(request);
}
