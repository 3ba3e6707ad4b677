/*
 * Hands work on a library's volumes to the functions in the table of the library's type, and turns
 * to the inventory where a type has no manager to ask. mmsCheckOut makes the checks that all types
 * share, holds the library and the volume, and then runs the type's own check-out or ejects
 * through a conversation with the manager. MmsBatches keeps one such conversation per library for
 * the whole command, including the ones that could not be opened. VolumeSelection stands apart: it
 * tests and generates names from a list or a numbered range.
 */
#include "device/mms/mmslibrarywork.h"

#include "device/mms/mmsinventory.h"
#include "device/mms/mmsrobot.h"
#include "device/mms/mmsshared.h"
#include "kernel/strings.h"
#include "messages/device.h"
#include "output/outmsg.h"

std::optional<std::uint32_t> MmsRequest::typeOfNew() const
{
    return deviceType == DeviceType::none ? mmsDeviceTypeOf(library) : static_cast<std::uint32_t>(deviceType);
}

// ---- Selected volumes ----------------------------------------------------------------------------------------------

bool VolumeSelection::contains(const std::string& name) const
{
    if (!names.empty()) return std::find(names.begin(), names.end(), name) != names.end();
    if (!length) return true;
    if (name.size() != length || !name.starts_with(prefix) || !name.ends_with(suffix)) return false;
    const std::string number = name.substr(prefix.size(), length - prefix.size() - suffix.size());
    // Both ends belong to the range. With prefix VOL, length 6, low 1 and high 20, VOL007 gives
    // "007", which is 7 and matches; VOL021 does not.
    return strIsNumeric(number) && aToInt64(number) >= low && aToInt64(number) <= high;
}

// Without any selection this is 0, although contains() then accepts every name.
std::uint64_t VolumeSelection::count() const { return length ? high - low + 1 : names.size(); }

std::string VolumeSelection::nameAt(std::uint64_t index) const
{
    if (!length) return names[index];
    const std::string digits = std::to_string(low + index);
    // Pads the number to the fixed length: prefix VOL, length 6, low 1 and index 8 give "9" and 6
    // - 3 - 0 - 1 = 2 zeros, so VOL009. The number must fit between prefix and suffix, because
    // this unsigned difference would wrap.
    const std::size_t zeros = length - prefix.size() - suffix.size() - digits.size();
    return prefix + std::string(zeros, '0') + digits + suffix;
}

// ---- Managers of libraries -----------------------------------------------------------------------------------------

MmsRc MmsBatches::open(const std::string& library, MmsBatch*& batch)
{
    const auto begin = mmsTypeOf(library).beginBatch;
    if (!begin) return mmsNotForType;
    auto at = std::find_if(all.begin(), all.end(), [&library](const auto& one) { return one.first == library; });
    if (at == all.end()) {
        std::unique_ptr<MmsBatch> opened;
        const MmsRc rc = begin(library, opened);
        // The entry is stored even if begin() failed. The first caller gets the real error, and
        // later ones find the null pointer and get mmsLibraryOffline at once.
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
    // mmsNotForType means that there is no manager to ask, so the inventory decides below.
    if (rc != mmsNotForType) return rc ? rc : batch->query(volume, isThere);
    LibVolume row{library, volume};
    const MmsRc missing = mmsFetchLibVolume(txn, row);
    isThere = !missing;
    // A missing row is an answer, not an error; other errors go to the caller.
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
    const auto audit = mmsTypeOf(request.library).audit;
    const MmsRc rc = audit ? audit(request) : mmsNotForType;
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
    const MmsTypeRow& type = mmsTypeOf(request.library);
    if (!mmsFindLibDesc(request.library)) return mmsNoLibrary;
    if (!type.checkOut && !type.beginBatch) return mmsNotForType;
    if (request.failsWhenFull && type.type != LibraryType::scsi) {
        outMountMsgf(PVR_UNTILEEFULL_OP_NOT_SUPPORTED_LIBTYPE, type.name, request.library);
        return mmsFailed;
    }
    // The library may have ejected this volume together with an earlier one of the command. Its
    // kept result is returned before anything is looked up or reserved again.
    const auto tried = request.leaving->outcomes.find({request.library, request.volume});
    if (tried != request.leaving->outcomes.end()) return tried->second;
    if (const MmsRc rc = type.hasDrives ? findVolume(request) : mmsOk) return rc;
    MmsLibraryUse use;
    if (const MmsRc rc = use.take(request.library)) return rc;
    MmsVolReservation reservation;
    // obtainFor() has already told the operators why. The reservation ends on each way out of this
    // function.
    if (!reservation.obtainFor("CHECKOUT LIBVOLUME", request.library, request.volume, MmsVolumeUse::checkout))
        return mmsFailed;
    return type.checkOut ? type.checkOut(request) : eject(request);
}
