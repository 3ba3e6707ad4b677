/*
 * Builds the table rows shared by device types whose media carry a label, and judges names and
 * first blocks for them. The functions in a row serve volumes that are not open, and reach the
 * library manager by library and volume name. `complete` runs after the common fields are set, so
 * it can replace any of them.
 */
#include "device/labelledmedia.h"

#include "db/icvolhist.h"
#include "device/mms/mms.h"
#include "device/tapetypes.h"

bool pvrFitsLabel(const std::string& name)
{
    if (!name.empty() && name.size() <= mediaLongestName) return true;
    outMsgf(PVR_VOLNAME_TOO_LONG, name, static_cast<int>(mediaLongestName));
    return false;
}

PvrHolds pvrOwnerOf(const PvrBlock& first, std::uint32_t own)
{
    // With no server id in the block the owner stays unknown, and pvrIsFree does not take such a
    // medium for new.
    if (!first.server) return PvrHolds::unknown;
    // The history can be asked only if the tables are there. Without them the id alone decides.
    const bool isOwn = first.server == own && !(mmsHasTables() && icIsNewerVolume(first.volume, UINT32_MAX));
    return isOwn ? PvrHolds::ownData : PvrHolds::othersData;
}

// ---- Volumes that are not open -------------------------------------------------------------------------------------

// Makes this server the owner of a volume that is being defined. Success is pvrNoVolume: the size is not known yet.
static PvrRc measure(const DevClass& devClass, const std::string& name, std::uint64_t& bytes)
{
    bytes = 0;
    if (name.size() > mediaLongestName) return pvrFailed;
    const MmsRc rc = mmsAcquireVolume(devClass.library, name);
    return rc == mmsVolumeInUse ? pvrInUse : rc ? pvrUnreachable : pvrNoVolume;
}

static void removeVolume(const DevClass& devClass, const std::string& name, bool)
{
    mmsDeleteVolume(devClass.library, name);
}

static std::string fullName(const DevClass&, const std::string& name) { return strUpper(name); }

static std::string_view attributes()
{
    // The record is built once and lives on, so the view returned stays valid.
    static const std::string record = pvrAttributesOf(0, 2);
    return record;
}

std::vector<PvrTypeRow> pvrLabelledMedia(std::span<const TapeType> types, void (*complete)(PvrTypeRow& row))
{
    std::vector<PvrTypeRow> rows;
    for (const TapeType& type : types) {
        PvrTypeRow row{.type = type.type,
                       .name = type.name,
                       .attributes = attributes,
                       .open = nullptr,
                       .makeScratch = pvrMountScratch,
                       .measure = measure,
                       .remove = removeVolume,
                       .fullName = fullName,
                       .isMadeByWriting = true};
        complete(row);
        // This has to follow `complete`, which may set the field again.
        if (!rows.empty()) row.identify = nullptr; // the first row identifies the drives of the family
        rows.push_back(row);
    }
    return rows;
}
