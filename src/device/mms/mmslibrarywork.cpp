#include "device/mms/mmslibrarywork.h"

#include "device/mms/mmsinventory.h"
#include "device/mms/mmsvolumes.h"

static const MmsTypeRow* typeOf(const std::string& library)
{
    const LibraryPointer found = MmsFindLibDesc(library);
    return found ? &MmsTypeOf(found->type) : nullptr;
}

MmsRc MmsCheckOut(MmsCheckout& request)
{
    const MmsTypeRow* const type = typeOf(request.library);
    if (!type) return mmsNoLibrary;
    if (!type->checkOut) return mmsNotForType;
    LibVolume row{request.library, request.volume};
    if (const MmsRc rc = MmsFindLibVolume(row)) return rc;
    MmsLibraryUse use;
    if (const MmsRc rc = use.take(request.library)) return rc;
    MmsVolReservation reservation;
    if (!reservation.obtainFor("CHECKOUT LIBVOLUME", request.library, request.volume, MmsVolumeUse::checkout))
        return mmsFailed;
    return type->checkOut(request);
}
