// Limits the directories in which administrators without system authority can have the server create files.
#include <set>

#include "admin/storage/spacetriggers.h"
#include "admin/storage/storagecommands.h"
#include "db/icvolhist.h"
#include "device/pvrclass.h"
#include "kernel/paths.h"
#include "log/lvm.h"
#include "messages/storage.h"
#include "platform/file.h"
#include "storage/sstables.h"

// Collects the directories of volumes, device classes and triggers. Links in their names are not followed, since a file
// system that does not answer would block the command.
static std::set<std::string> placesOfVolumes()
{
    std::set<std::string> places{"/dev", folderOf(psGetInstancePath())};
    const auto add = [&places](const std::string& file) { places.insert(folderOf(psInInstance(file))); };
    for (const DevClassPointer& one : pvrAllDevClasses())
        places.insert(one->directories.begin(), one->directories.end());
    for (const LvId kind : {lvDb, lvLog})
        for (const LvmVolumeInfo& volume : lvmQueryVolumes(kind))
            for (const LvmVolumeInfo::Copy& copy : volume.copies) add(copy.name);
    TbRc rc = tbOk;
    if (const TmTxn txn(HERE); txn) {
        for (const std::string& prefix : admTriggerPrefixes(txn)) add(prefix);
        for (const PoolVolume& volume : poolVolumes.scan(txn, rc)) add(volume.name);
        for (const VolHistRow& entry : volumeHistory.scan(txn, rc))
            if (icIsDatabaseBackup(entry.type)) add(entry.volume);
    }
    return places;
}

AdmRc admDemandPlace(const AdmCmdDesc& cmd, const std::string& path)
{
    const std::string& who = cmd.administrator; // empty: a command in the device configuration file
    if (who.empty() || who == serverConsole || admAuthSystem(who) == admOk) return RC_OK;
    const std::string full = psInInstance(path), folder = folderOf(full);
    const std::string place = full == folder + "/" ? fileResolve(folder) : folderOf(fileResolve(full));
    const bool isHidden = full.find("/.", full.rfind('/')) != full.npos;
    const std::set<std::string> places = placesOfVolumes();
    const bool isKnown = places.contains(place) || (places.contains(folder) && fileResolve(folder) == place);
    if (!isHidden && isKnown) return RC_OK;
    const AdmRc rc = admDemandFiles(cmd);
    if (rc && !isHidden) outTextf(cmd.out, SS_PLACE_IS_NEW, place);
    return rc;
}
