// Where lesser administrators may let the server make files. It can write where they cannot, and a node says what
// stands in its volumes: one in a folder where programs look for keys or commands would open the machine.
#include <set>

#include "admin/storage/spacetriggers.h"
#include "admin/storage/storagecommands.h"
#include "device/pvrclass.h"
#include "kernel/paths.h"
#include "log/lvm.h"
#include "messages/storage.h"
#include "nas/nacatalogue.h"
#include "platform/file.h"
#include "storage/sstables.h"

// As they were named: where volumes lie, or where somebody who may choose has said that they can.
static std::set<std::string> placesOfVolumes(const admCmdDesc& cmd)
{
    std::set<std::string> places{"/dev", folderOf(psGetInstancePath())}; // for disks, and for classes without any
    const auto add = [&places](const std::string& file) { places.insert(folderOf(psInInstance(file))); };
    for (const DevClassPointer& one : pvrAllDevClasses())
        places.insert(one->directories.begin(), one->directories.end());
    for (const PathPointer& one : pathDirectory.all()) places.insert(one->directories.begin(), one->directories.end());
    for (const LvId kind : {lvDb, lvLog})
        for (const LvmVolumeInfo& volume : lvmQueryVolumes(kind))
            for (const LvmVolumeInfo::Copy& copy : volume.copies) add(copy.name);
    (void)admChange(cmd, [&add](AdmChange& change) { // his session may have changed them and not committed yet
        for (const std::string& prefix : admTriggerPrefixes(change)) add(prefix);
        return RC_OK;
    });
    int rc = tbOk;
    if (const tmTxn txn(HERE); txn)
        for (const PoolVolume& volume : poolVolumes.scan(txn, rc)) add(volume.name);
    return places;
}

AdmRc admDemandPlace(const admCmdDesc& cmd, const std::string& path)
{
    const std::string& who = cmd.administrator; // nobody: a file at the start
    if (who.empty() || who == serverConsole || admAuthSystem(who) == admOk) return RC_OK;
    const std::string full = psInInstance(path), folder = folderOf(full);
    const std::string place = full == folder + "/" ? fileResolve(folder) : folderOf(fileResolve(full));
    const bool isHidden = full.find("/.", full.rfind('/')) != full.npos; // as settings are
    const std::set<std::string> places = placesOfVolumes(cmd);
    const auto isSame = [&place](const std::string& known) { return fileResolve(known) == place; };
    if (!isHidden && std::any_of(places.begin(), places.end(), isSame)) return RC_OK;
    const AdmRc rc = admDemandFiles(cmd);
    if (rc && !isHidden) outTextf(cmd.out, SS_PLACE_IS_NEW, place);
    return rc;
}
