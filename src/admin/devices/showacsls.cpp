// SHOW ACSVOLUME: information about a volume from the manager of an ACSLS library.
#include "command/operands.h"
#include "device/mms/acsls/acslibrary.h"
#include "output/stream.h"

static void showInventory(OutStreamDesc* out, const LibVolume& volume)
{
    static constexpr const char* words[] = {"SCRATCH", "PRIVATE", "CLEANER"};
    const auto status = static_cast<std::size_t>(volume.status);
    outPrintf(out, "Library %s - Volume %s status = %s.~", volume.library.c_str(), volume.name.c_str(),
              status < std::size(words) ? words[status] : "UNKNOWN");
}

static void showPlace(OutStreamDesc* out, const std::string& volume)
{
    const char* const name = volume.c_str();
    std::vector<AcsItem> found;
    if (!acsQueryVolumes({volume}, found) || found.empty())
        return outPrintf(out, "ACSLS Query volume for %s failed.~", name);
    const AcsItem& at = found.front();
    const std::uint8_t* const place = at.place;
    if (at.kind == AcsPlace::cell)
        outPrintf(out, "ACSLS volume %s in HOME cell %d,%d,%d,%d,%d.~", name, place[0], place[1], place[2], place[3],
                  place[4]);
    else if (at.kind == AcsPlace::drive)
        outPrintf(out, "ACSLS volume %s in DRIVE  %d,%d,%d,%d.~", name, place[0], place[1], place[2], place[3]);
    else
        outPrintf(out, "ACSLS volume %s %s.~", name, at.status == acsIsBusy ? "IN-USE" : "not in library");
}

static void showLock(OutStreamDesc* out, const std::string& volume)
{
    AcsItem lock{};
    if (!acsQueryVolumeLock(volume, lock)) return outPrintf(out, "ACSLS Query Lock volume failed.~");
    outPrintf(out, "ACSLS volume %s status is %s : %d.~", volume.c_str(), acsStatusText(lock.status).c_str(),
              lock.status);
    if (lock.lock)
        outPrintf(out, "ACSLS volume %s LOCK-ID %d by user %s.~", volume.c_str(), lock.lock, lock.user.name);
    else
        outPrintf(out, "ACSLS volume %s has NO LOCK ID.~", volume.c_str());
}

static AdmRc showAcsVolume(AdmCmdDesc& cmd)
{
    LibVolume volume;
    if (const AdmRc rc = admOperands(cmd, 2, {aName(volume.library), aName(volume.name)})) return rc;
    const char *const library = volume.library.c_str(), *const name = volume.name.c_str();
    const LibraryPointer found = mmsFindLibDesc(volume.library);
    if (!found)
        outPrintf(cmd.out, "Unable to find Library %s.~", library);
    else if (found->type != LibraryType::acsls)
        outPrintf(cmd.out, "Library %s is not of type ACSLS.~", library);
    else if (mmsFindLibVolume(volume) != mmsOk)
        outPrintf(cmd.out, "Volume %s does not exist in library %s.~", name, library);
    else {
        showInventory(cmd.out, volume);
        showPlace(cmd.out, volume.name);
        showLock(cmd.out, volume.name);
    }
    return RC_OK;
}

static const AdmCommands commands{{"SHOW ACSVOLUME", showAcsVolume}};
