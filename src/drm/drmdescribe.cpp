// Parts of a recovery plan that people read: its description, what the recovery needs, and the server's machine.
#include "accounts/settings.h"
#include "db/db.h"
#include "db/icvolhist.h"
#include "drm/drmmedia.h"
#include "drm/drmplan.h"
#include "kernel/paths.h"
#include "kernel/product.h"
#include "kernel/strings.h"
#include "log/log.h"
#include "log/lvm.h"
#include "messages/admin.h"
#include "messages/drm.h"
#include "messages/kernel.h"
#include "messages/output.h"
#include "output/format.h"

// Lines up the colons by padding each head to the width of the longest. Further values of a label
// go on lines of their own, under the first value. With heads of 4 and 9 characters the width is
// 9, and a second value starts after 11 blanks: the width plus the colon and the space.
std::string drmPrLabelled(std::initializer_list<DrmPrLabel> labels)
{
    std::size_t width = 0;
    for (const DrmPrLabel& label : labels) width = std::max(width, outGetMsgText(label.head).size());
    std::string text;
    for (const DrmPrLabel& label : labels) {
        text += padString(outGetMsgText(label.head), width, Pad::right) + ": ";
        // The first value follows the colon directly. A label without values still gets its line,
        // so an empty list of nodes shows as a bare head.
        for (std::size_t i = 0; i < label.values.size(); i++)
            text += (i ? "\n" + std::string(width + 2, ' ') : "") + label.values[i];
        text += "\n";
    }
    return text;
}

// ---- The plan and what it needs ------------------------------------------------------------------------------------

DrmPrRc drmPrDescription(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    body = outGetMsgText(DRM_PLAN_DESC_001, admGetSettings().serverName) + "\n" +
           outGetMsgText(DRM_PLAN_DESC_002, fmtDateStr(plan.date), fmtTimeStr(plan.date)) + "\n" + "DRM PLANPREFIX " +
           plan.prefix + "\n" +
           outGetMsgText(SERVER_PLATFORM_AND_VERSION, product.platform, product.version, product.release, product.level,
                         product.sublevel);
    return drmPrOk;
}

// The sizes come from the logical volume itself, but the caller passes the page counts behind the
// percentages, because the database and the log count their usable pages differently.
static std::string spaceOf(LvId volume, std::uint32_t used, std::uint32_t mostUsed, std::uint32_t usable)
{
    const auto percent = [usable](std::uint32_t pages) {
        // Guards the division when no page is usable and shows 0 then. The factor 100.0 makes the
        // calculation floating point: 50 of 200 pages give 25 percent, not 0.
        return std::vector{outFmtFloat(usable ? pages * 100.0 / usable : 0, 1)};
    };
    return drmPrLabelled({{HD_AVAIL_SPACE_MB, {outFmtNumber(lvmGetDefinedPages(volume) / lvmPagesPerMB)}},
                          {HD_ASSIGNED_CAPACITY_MB, {outFmtNumber(lvmGetAllocatedPages(volume) / lvmPagesPerMB)}},
                          {HD_PCTUTIL, percent(used)},
                          {HD_MAX_PCTUTIL, percent(mostUsed)},
                          {HD_TOTAL_VOLUMES, {std::to_string(lvmQueryVolumes(volume).size())}}});
}

DrmPrRc drmPrRequirements(DrmPlan&, TmTxnDesc*, std::string& body)
{
    const DbUsage database = dbGetUsage();
    const LogSpace log = logQuerySpace();
    // For the database the allocated pages are the base of the percentages, while the log reports
    // its own number of usable pages.
    body = outGetMsgText(DRM_SVREQ_001) + "\n\n" +
           spaceOf(lvDb, database.pagesInUse, database.maxPagesInUse, lvmGetAllocatedPages(lvDb)) + "\n" +
           outGetMsgText(DRM_SVREQ_002) + "\n\n" + spaceOf(lvLog, log.pagesInUse, log.maxPagesUsed, log.usablePages) +
           "\n" + outGetMsgText(DRM_SVREQ_004, psGetInstallPath());
    return drmPrOk;
}

// ---- Volumes -------------------------------------------------------------------------------------------------------

namespace
{
// The order of the members is the sort order of the map: first by location, then by pool, then by
// class. describe() relies on this to print the volumes of one location together. The set of names
// in Places drops duplicates and sorts the volumes.
struct Place {
    std::string location, pool, className; // no pool: volumes of database backups
    friend auto operator<=>(const Place&, const Place&) = default;
};
using Places = std::map<Place, std::set<std::string>>;
} // namespace

static std::string describe(const Places& places)
{
    std::string text;
    // Points to the location in the previous key of the map, which stays valid because the map
    // does not change during the loop. Null means that no location has been printed yet.
    const std::string* last = nullptr;
    for (const auto& [place, volumes] : places) {
        // Starts a new heading only when the location changes, with an empty line between
        // locations. Two pools at one location therefore share a heading and follow each other
        // beneath it.
        if (!last || *last != place.location)
            text += (last ? "\n" : "") + outGetMsgText(DRM_REC_VOLS_REQ_003, place.location) + "\n";
        last = &place.location;
        if (!place.pool.empty()) text += outGetMsgText(DRM_REC_VOLS_REQ_004, place.pool) + "\n";
        text +=
            outGetMsgText(DRM_REC_VOLS_REQ_005, place.className) + "\n" + outGetMsgText(DRM_REC_VOLS_REQ_006) + "\n";
        for (const std::string& volume : volumes) text += "   " + volume + "\n";
    }
    return text;
}

// Finds the volumes of the newest full backup and its incremental backups, or the volumes of the newest snapshot.
static DrmPrRc drmPrQueryDbBackupVolumes(DrmPlan& plan, TmTxnDesc* txn, Places& places)
{
    // Full and incremental backups form one chain, while snapshots stand alone, so for snapshots
    // both types are the same.
    const VolHistType first = plan.parms.isSnapshot ? VolHistType::dbSnapshot : VolHistType::backupFull;
    const VolHistType next = plan.parms.isSnapshot ? VolHistType::dbSnapshot : VolHistType::backupIncr;
    std::vector<VolHistRow> backups, series;
    const TbRc rc = icReadBackups(txn, backups);
    for (const VolHistRow& entry : backups) {
        if (entry.type != first && entry.type != next) continue;
        // Number 0 with sequence 1 starts a new series and drops what was gathered before. This
        // needs the oldest entries first: from the pairs 0/1, 0/2, 1/1, 0/1, 1/1 only the last two
        // remain.
        if (entry.number == 0 && entry.sequence == 1) series.clear();
        series.push_back(entry);
    }
    // Tested after the loop, which changes nothing but the local series, so a failed read leaves
    // the plan and the places untouched.
    if (rc) {
        plan.parms.tell(DRM_QUERY_VOLHIST_FAILED);
        return drmPrTold;
    }
    // Having no backup is told but is no failure. The places stay empty, and drmPrRequiredVolumes
    // writes a line that says so.
    if (series.empty()) plan.parms.tell(DRM_DB_NO_BACKEDUP);
    for (const VolHistRow& entry : series) {
        // A volume in a library is shown without a location, even if the history still has one.
        // inLibraries must be filled before this, which drmPrRequiredVolumes does.
        const std::string place = plan.inLibraries.contains(entry.volume) ? "" : entry.location.value_or("");
        places[{place, "", entry.deviceClass}].insert(entry.volume);
        plan.classes.insert(entry.deviceClass);
        // Set again for each volume, so the class and the series of the newest volume remain in
        // the plan.
        plan.backupClass = entry.deviceClass;
        plan.backupSeries = entry.series;
    }
    return drmPrOk;
}

// Sorts the copy pool volumes that the recovery needs by place, and adds the device classes of
// those pools to plan.classes. A pool without needed volumes adds no class.
static Places collectCopies(DrmPlan& plan)
{
    Places places;
    for (const DrmPrPool& pool : plan.copyPools) {
        if (!pool.isForRecovery) continue;
        const auto need = [&](const DrmPrVolume& volume) {
            places[{volume.location, pool.name, pool.className}].insert(volume.name);
            plan.classes.insert(pool.className);
        };
        for (const DrmPrVolume& volume : pool.offsite) need(volume);
        for (const DrmPrVolume& volume : pool.remote) need(volume);
        // Only the volumes on site are tested for being empty; those offsite and remote are taken
        // as they were collected.
        for (const DrmPrVolume& volume : pool.onsite)
            if (!volume.isEmpty) need(volume);
    }
    return places;
}

// The order of the steps matters: the list of media fills inLibraries for the backup query, and
// the pools must be collected before collectCopies reads them. On the way plan.classes gains the
// classes that drmPrRequiredDevices describes.
DrmPrRc drmPrRequiredVolumes(DrmPlan& plan, TmTxnDesc* txn, std::string& body)
{
    Places backups;
    std::vector<DrmMedia> media;
    // Asks for the volumes of any copy pool and for both kinds of backups, since at this point
    // only their presence in a library is of interest.
    if (drmListMedia(txn, {.copyPool = "*", .withAllBackups = true}, media) != tbOk) return drmPrFailed;
    for (const DrmMedia& one : media)
        if (!one.library.empty()) plan.inLibraries.insert(one.name);
    if (const DrmPrRc rc = drmPrCollectStgPools(plan, txn, PoolType::copy)) return rc;
    if (const DrmPrRc rc = drmPrQueryDbBackupVolumes(plan, txn, backups)) return rc;
    const Places copies = collectCopies(plan);
    body = outGetMsgText(DRM_REC_VOLS_REQ_001) + "\n\n" +
           (backups.empty() ? outGetMsgText(DRM_REC_VOLS_REQ_007) + "\n" : describe(backups)) + "\n" +
           outGetMsgText(DRM_REC_VOLS_REQ_002) + "\n\n" +
           (copies.empty() ? outGetMsgText(DRM_REC_VOLS_REQ_008) + "\n" : describe(copies));
    return drmPrOk;
}

// Describes the classes already in the plan together with those of the local primary pools. The
// classes of backups and copies are included only if drmPrRequiredVolumes ran before on the same
// plan.
DrmPrRc drmPrRequiredDevices(DrmPlan& plan, TmTxnDesc* txn, std::string& body)
{
    if (const DrmPrRc rc = drmPrCollectStgPools(plan, txn, PoolType::primary)) return rc;
    for (const DrmPrPool& pool : plan.primaryPools)
        if (pool.classId && !pool.isRemote) plan.classes.insert(pool.className);
    body = outGetMsgText(DRM_REC_DEVS_REQ_001);
    for (const std::string& name : plan.classes) {
        const DevClassPointer devClass = pvrFindDevClass(name);
        const std::string keywords = devClass ? plan.parms.describeClass(*devClass) : "";
        // A class that no longer exists and one that yields no description end the section alike,
        // because a plan with a device missing would mislead its reader.
        if (keywords.empty()) {
            plan.parms.tell(DRM_QUERY_DEVCLASS_FAILED);
            return drmPrTold;
        }
        body += "  " + name + " " + keywords + "\n";
    }
    return drmPrOk;
}

// ---- The machine ---------------------------------------------------------------------------------------------------

static DrmPrRc answerOf(const DrmPlan& plan, TbRc tbRc)
{
    // drmPrTold lets the caller know that the message about the failure has already been given.
    if (tbRc) plan.parms.tell(DRM_QUERY_MACHINE_FAILED);
    return tbRc ? drmPrTold : drmPrOk;
}

// The stored word NONE stands for no place and is shown as an empty value.
static std::string placeOf(const std::string& stored) { return stored == "NONE" ? "" : stored; }

DrmPrRc drmPrMachine(DrmPlan& plan, TmTxnDesc* txn, std::string& body)
{
    // Without a machine in the plan this section does not exist, and body is left as it was.
    if (!plan.machine) return drmPrNothing;
    const Machine& machine = *plan.machine;
    std::vector<std::string> nodes, media;
    TbRc rc = drmNodesOf(txn, machine.id, nodes);
    // The first failure is kept and skips the second query. The text is still put together, but
    // answerOf then reports the failure.
    if (!rc) rc = drmMediaOf(txn, machine.id, media);
    body = outGetMsgText(DRM_MACHINE_GEN_INFO_000, machine.name) +
           drmPrLabelled({{HD_MACH_NAME, {machine.name}},
                          {HD_MACH_PRIORITY, {std::to_string(machine.priority)}},
                          {HD_BUILDING, {placeOf(machine.building)}},
                          {HD_FLOOR, {placeOf(machine.floor)}},
                          {HD_ROOM, {placeOf(machine.room)}},
                          {HD_MACH_DESCRIPTION, {machine.description}},
                          {HD_NODE_NAME, nodes},
                          {HD_RECOV_MEDIA_NAME, media}});
    return answerOf(plan, rc);
}

static DrmPrRc writeMachineText(const DrmPlan& plan, TmTxnDesc* txn, const Table<MachineLine>& table,
                                Message<Text> title, Message<Text, Text> missing, std::string& body)
{
    if (!plan.machine) return drmPrNothing;
    std::string text;
    // scan() sets this while the loop runs, so it has a meaning only after the loop.
    TbRc rc;
    for (const MachineLine& line : table.scan(txn, rc, plan.machine->id)) text += line.text + "\n";
    // Must come before the test for empty text. Otherwise a failed read would be told as
    // instructions or characteristics that were never defined.
    if (rc) return answerOf(plan, rc);
    if (text.empty()) {
        plan.parms.tell(missing, plan.machine->name);
        return drmPrNothing;
    }
    body = outGetMsgText(title, plan.machine->name) + text;
    return drmPrOk;
}

DrmPrRc drmPrMachineInstructions(DrmPlan& plan, TmTxnDesc* txn, std::string& body)
{
    return writeMachineText(plan, txn, machineInstructions, DRM_MACHINE_REC_INTR_000, DRM_MACH_RECINST_NOT_DEFINED,
                            body);
}

DrmPrRc drmPrMachineCharacteristics(DrmPlan& plan, TmTxnDesc* txn, std::string& body)
{
    return writeMachineText(plan, txn, machineCharacteristics, DRM_MACHINE_CHARS_000, DRM_MACH_CHAR_NOT_DEFINED, body);
}

DrmPrRc drmPrMachineMedia(DrmPlan& plan, TmTxnDesc* txn, std::string& body)
{
    if (!plan.machine) return drmPrNothing;
    std::vector<std::string> names;
    TbRc rc = drmMediaOf(txn, plan.machine->id, names);
    // Only a query that worked can show that the machine has no media. After a failed one the code
    // goes on, and answerOf tells of the failure at the end.
    if (!rc && names.empty()) {
        plan.parms.tell(DRM_RECMEDIA_NOT_DEFINED, plan.machine->name);
        return drmPrNothing;
    }
    body = outGetMsgText(DRM_MACHINE_REC_MEDIA_REQ_000, plan.machine->name);
    for (const std::string& name : names) {
        // The name is the key, and fetch() fills in the rest. After a failure the remaining media
        // are written with their names alone, and the result is drmPrTold.
        RecoveryMedia media{name};
        if (!rc) rc = recoveryMedia.fetch(txn, media);
        body += drmPrLabelled({{HD_RECOV_MEDIA_NAME, {media.name}},
                               {HD_RECOV_MEDIA_TYPE, {outGetMsgText(media.isBoot ? RESP_DRM_BOOT : RESP_DRM_OTHER)}},
                               {HD_RECOV_MEDIA_VOLUMES, {media.volumes}},
                               {HD_RECOV_MEDIA_LOCATION, {media.location}},
                               {HD_RECOV_MEDIA_DESCRIPTION, {media.description}},
                               {HD_RECOV_MEDIA_PRODUCT, {media.product}},
                               {HD_RECOV_MEDIA_PRODUCT_INFO, {media.productInformation}}}) +
                "\n";
    }
    return answerOf(plan, rc);
}
