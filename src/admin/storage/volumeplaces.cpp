// Where lesser administrators may let the server make files. It can write where they cannot, and a node says what
// stands in its volumes: one in a folder where programs look for keys or commands would open the machine.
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

// Where volumes lie, or where somebody who may choose has said that they can. They stand here as they were named, and
// nobody looks for them: one on a machine that does not answer would keep him waiting.
static std::set<std::string> placesOfVolumes(const admCmdDesc& cmd)
{
    std::set<std::string> places{"/dev", folderOf(psGetInstancePath())}; // for disks, and for classes without any
    const auto add = [&places](const std::string& file) { places.insert(folderOf(psInInstance(file))); };
    for (const DevClassPointer& one : pvrAllDevClasses())
        places.insert(one->directories.begin(), one->directories.end());
    for (const LvId kind : {lvDb, lvLog})
        for (const LvmVolumeInfo& volume : lvmQueryVolumes(kind))
            for (const LvmVolumeInfo::Copy& copy : volume.copies) add(copy.name);
    (void)admChange(cmd, [&add](AdmChange& change) { // his session may have changed them and not committed yet
        for (const std::string& prefix : admTriggerPrefixes(change)) add(prefix);
        return RC_OK;
    });
    int rc = tbOk;
    if (const tmTxn txn(HERE); txn) {
        for (const PoolVolume& volume : poolVolumes.scan(txn, rc)) add(volume.name);
        for (const VolHistRow& entry : volumeHistory.scan(txn, rc))
            if (icIsDatabaseBackup(entry.type)) add(entry.volume);
    }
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
    const bool isKnown = places.contains(place) || (places.contains(folder) && fileResolve(folder) == place);
    if (!isHidden && isKnown) return RC_OK;
    const AdmRc rc = admDemandFiles(cmd);
    if (rc && !isHidden) outTextf(cmd.out, SS_PLACE_IS_NEW, place);
    return rc;
}
