// Storage pools and volumes, and the stanzas that restore them.
#include <sstream>

#include "accounts/settings.h"
#include "command/command.h"
#include "device/mms/mms.h"
#include "device/pvrclass.h"
#include "drm/drmplan.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "messages/drm.h"
#include "platform/file.h"
#include "platform/filesystem.h"
#include "storage/ss.h"

// Reads the server's storage pools and their volumes into the plan and writes from them the
// commands that bring back copies, mark lost volumes, create replacements and restore primary
// pools. drmPrCollectStgPools() has to run for copy pools and for primary pools before the stanza
// writers, which merely read the lists that it fills. What a volume's access, location and pool
// type mean for recovery is decided while collecting; the writers rely on the resulting lists and
// flags. Problems with single pools or volumes are reported to the command's listener and do not
// stop the plan.
static constexpr std::size_t longestName = 1023;

// ---- Choosing pools and volumes ------------------------------------------------------------------------------------

static bool addPools(TmTxnDesc* txn, PoolType type, std::vector<DrmPrPool>& pools)
{
    TbRc rc;
    for (const StoragePool& row : storagePools.scan(txn, rc)) {
        if (poolTypeOf(row.id) != type) continue;
        DrmPrPool pool{row.name, ssClassName(txn, row.classId), row.id, row.classId, row.maxScratch};
        // Null if there is no such class; the flags below then stay false.
        const DevClassPointer devClass = pvrFindDevClass(row.classId);
        pool.isRemote = devClass && devClass->type == DeviceType::server;
        pool.hasFiles = devClass && devClass->type == DeviceType::file;
        const LibraryPointer library = devClass ? mmsFindLibDesc(devClass->library) : nullptr;
        pool.isSeen = pool.hasFiles || (library && library->isSeen());
        pools.push_back(std::move(pool));
    }
    // An error ends the loop like the last row does, so it shows only here; `pools` can then hold
    // a part of the pools.
    return !rc;
}

static std::set<std::string> choose(const std::vector<DrmPrPool>& pools, const std::vector<std::string>& patterns,
                                    const std::function<void(const std::string&)>& tellUnused)
{
    std::set<std::string> chosen;
    // Without patterns every pool is chosen.
    if (patterns.empty())
        for (const DrmPrPool& pool : pools) chosen.insert(pool.name);
    for (const std::string& typed : patterns) {
        // With the pools TAPE1, TAPE2 and DISK1, the patterns "tape*" and "x*" choose TAPE1 and
        // TAPE2, and "x*" is reported as it was typed.
        const std::string pattern = encodePattern(strUpper(typed));
        bool isUsed = false;
        for (const DrmPrPool& pool : pools) {
            if (!matchPattern(pool.name, pattern)) continue;
            isUsed = true;
            chosen.insert(pool.name);
        }
        if (!isUsed) tellUnused(typed);
    }
    return chosen;
}

static void addVolume(const DrmPlan& plan, const PoolVolume& row, const VolumeStatus& status, PoolType type,
                      DrmPrPool& pool)
{
    const bool isInLibrary = plan.inLibraries.contains(row.name), isEmpty = status.state == VolumeState::empty;
    const bool isOut = status.access == VolumeAccess::offsite;
    // Left out are destroyed volumes, empty ones that are offsite, and offsite volumes of primary
    // pools. `type` is the kind being collected, not the pool's own: active-data pools come with
    // PoolType::copy, so their offsite volumes are kept.
    if (status.access == VolumeAccess::destroyed || (isOut && (isEmpty || type != PoolType::copy))) return;
    DrmPrVolume volume{row.name, "", status.megabytes, false, isEmpty};
    if (status.sequential) {
        // The location is emptied for a volume that a library has now, whatever was recorded.
        // drmPrPrimaryDestroyed() takes an empty location as a sign that the server can check the
        // volume itself.
        volume.location = isInLibrary ? "" : status.sequential->location;
        volume.isScratch = status.sequential->isScratch;
    }
    if (pool.isRemote && isEmpty) return;
    // For a volume on another server, that server's name replaces the location.
    if (const DevClassPointer devClass = pool.isRemote ? pvrFindDevClass(pool.classId) : nullptr)
        volume.location = devClass->server;
    (pool.isRemote ? pool.remote : isOut ? pool.offsite : pool.onsite).push_back(std::move(volume));
}

static bool addVolumes(const DrmPlan& plan, TmTxnDesc* txn, PoolType type, std::vector<DrmPrPool>& pools)
{
    std::map<std::int32_t, DrmPrPool*> byId;
    // The map points into `pools`, so the vector must not grow or shrink until the scan is over.
    for (DrmPrPool& pool : pools) byId[pool.id] = &pool;
    TbRc rc;
    for (const PoolVolume& row : poolVolumes.scan(txn, rc)) {
        const auto found = byId.find(row.pool);
        VolumeStatus status;
        // The scan covers the volumes of all pools; those of pools that were not collected or were
        // dropped by choosePrimary() are passed over here.
        if (found == byId.end()) continue;
        if (const SsRc failed = ssGetVolumeStatus(txn, row, status)) {
            if (failed == ssNoVol) continue; // deleted meanwhile
            return false;
        }
        addVolume(plan, row, status, type, *found->second);
    }
    return !rc;
}

static void choosePrimary(DrmPlan& plan)
{
    const DrmPrParms& parms = plan.parms;
    std::vector<DrmPrPool>& pools = plan.primaryPools;
    const std::set<std::string> chosen = choose(pools, parms.settings.primaryPools, [&](const std::string& pattern) {
        parms.tell(DRM_NO_ELIGIBLE_SP_MATCH, pattern);
    });
    // Primary pools that are not chosen leave the plan altogether, while copy pools stay and
    // merely lack isForRecovery.
    std::erase_if(pools, [&](const DrmPrPool& pool) { return !chosen.contains(pool.name); });
    // With patterns this message is not needed: each one that matched nothing has been reported
    // already.
    if (pools.empty() && parms.settings.primaryPools.empty()) parms.tell(DRM_NO_ELIGIBLE_PRIM_SP_DEFINED);
}

static void chooseCopies(DrmPlan& plan)
{
    const DrmPrParms& parms = plan.parms;
    if (plan.copyPools.empty()) return parms.tell(DRM_NO_CPY_STGPOOLS_DEFINED);
    const std::set<std::string> chosen =
        choose(plan.copyPools, parms.settings.copyPools,
               [&](const std::string& pattern) { parms.tell(DRM_STGPOOL_NOT_DEFINED, pattern, "POOLTYPE=Copy"); });
    // The other copy pools are kept because the access to their onsite volumes has to change too,
    // in drmPrCopiesDestroyed().
    for (DrmPrPool& pool : plan.copyPools) pool.isForRecovery = chosen.contains(pool.name);
}

DrmPrRc drmPrCollectStgPools(DrmPlan& plan, TmTxnDesc* txn, PoolType type)
{
    std::vector<DrmPrPool>& pools = type == PoolType::copy ? plan.copyPools : plan.primaryPools;
    if (!addPools(txn, type, pools)) {
        plan.parms.tell(DRM_QUERY_STGPOOL_FAILED);
        return drmPrTold;
    }
    // Choosing comes before the active-data pools are added, so the patterns for copy pools do not
    // apply to them and they never get isForRecovery. It also comes before addVolumes(), which
    // needs the final list.
    type == PoolType::copy ? chooseCopies(plan) : choosePrimary(plan);
    const bool isWhole = type != PoolType::copy || addPools(txn, PoolType::activeData, pools);
    if (!isWhole || !addVolumes(plan, txn, type, pools)) {
        plan.parms.tell(DRM_QUERY_VOL_FAILED);
        return drmPrTold;
    }
    for (const DrmPrPool& pool : pools) {
        const auto isEmpty = [](const DrmPrVolume& volume) { return volume.isEmpty; };
        // A pool is reported if it has nothing offsite or remote and its onsite volumes are all
        // empty; having no volumes at all counts as well.
        if (pool.isForRecovery && pool.offsite.empty() && pool.remote.empty() &&
            std::all_of(pool.onsite.begin(), pool.onsite.end(), isEmpty))
            plan.parms.tell(DRM_NO_CPYSTGPOOL_VOLS_AVAL, pool.name);
    }
    return drmPrOk;
}

// ---- Commands ------------------------------------------------------------------------------------------------------

// The command that changes the access to a volume. A pool's name that ends in "-" is quoted: at the end of a line, "-"
// would join the next line to the command.
static std::string update(const DrmPrPool& pool, const std::string& volume, const std::string& access)
{
    // `access` may carry conditions behind the new value: "READO whereacc=OFFSITE" changes only
    // volumes that are offsite so far.
    return " upd vol " + pkQuote(volume) + " acc=" + access +
           " wherestg=" + (pool.name.ends_with('-') ? pkQuote(pool.name) : pool.name) + "\n";
}

// The commands that look for copies with this access: those that are there can be read then, the others keep it.
static std::string lookFor(const DrmPrPool& pool, const std::string& access)
{
    if (!pool.isSeen) return "";
    // The order matters. For OFFSITE, the first command makes the offsite copies READO, and the
    // second returns those that are then OFFLINE to OFFSITE.
    return update(pool, "*", "READO whereacc=" + access) +
           update(pool, "*", access + " whereacc=READO wherestat=OFFLINE");
}

// Keeps a name from ending the comment around it.
static std::string inComment(std::string name)
{
    for (std::size_t at = 0; (at = name.find("*/", at)) != name.npos;) name.insert(++at, " ");
    return name;
}

static std::string scsiLibraryOf(const std::string& className) // empty: the class has none
{
    const DevClassPointer devClass = pvrFindDevClass(className);
    const LibraryPointer library = devClass ? mmsFindLibDesc(devClass->library) : nullptr;
    return library && library->type == LibraryType::scsi ? library->name : "";
}

// The commands that identify the devices of the server's paths anew.
static std::string identifyDevices(const DrmPlan& plan)
{
    // The space at the end of `start` keeps a server's name from matching a longer one that begins
    // with it. The verb is swapped: "DEFINE PATH S1 ..." becomes " upd PATH S1 ...
    // AUTODETECT=YES".
    const std::string verb = "DEFINE", start = verb + " PATH " + admGetServerName() + " ";
    std::string lines;
    // The function pointer is called unchecked, so the command must have set deviceConfig before.
    std::istringstream config(plan.parms.deviceConfig());
    for (std::string line; std::getline(config, line);)
        if (line.starts_with(start) && line.find(" DEVICE=\"/") != line.npos)
            lines += " upd" + line.substr(verb.size()) + " AUTODETECT=YES\n";
    return lines;
}

// The commands that check in the pool's copies, wherever they were: those that lie in the library now.
static std::string checkIn(const DrmPrPool& pool)
{
    // The 300 characters kept back are for the rest of the command: its words, the library's name
    // and the options.
    static constexpr std::size_t most = admCommandLimit - 300;
    const std::string robot = scsiLibraryOf(pool.className);
    std::string names, commands;
    // Writes a command for the names gathered so far and empties the list for the next one.
    // Without names it writes nothing, so the last call below does no harm when there are no
    // volumes.
    const auto end = [&] {
        if (!names.empty())
            commands += " checkin libvolume " + robot +
                        " search=yes status=private checklabel=barcode vollist=" + std::exchange(names, {}) + "\n";
    };
    if (!robot.empty())
        for (const auto* const volumes : {&pool.offsite, &pool.onsite})
            for (const DrmPrVolume& volume : *volumes) {
                // The comma is not counted here; the reserve in `most` covers it.
                if (names.size() + volume.name.size() > most) end();
                names += (names.empty() ? "" : ",") + volume.name;
            }
    end();
    return commands;
}

DrmPrRc drmPrCopiesAvailable(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    // The steps build on each other: devices are identified first, then libraries are audited,
    // then copies are checked in, and only after that does their access change.
    body = outGetMsgText(DRM_CPY_STGPOOL_002) + outGetMsgText(DRM_CPY_STGPOOL_003) + identifyDevices(plan);
    // Several device classes can share a library; the set makes sure that it is audited once.
    std::set<std::string> robots;
    for (const std::string& name : plan.classes) robots.insert(scsiLibraryOf(name));
    for (const std::string& robot : robots)
        if (!robot.empty()) body += " audit library " + robot + " checklabel=barcode\n";
    for (const DrmPrPool& pool : plan.copyPools) {
        if (!pool.isForRecovery) continue;
        body += checkIn(pool);
        for (const DrmPrVolume& volume : pool.offsite) body += update(pool, volume.name, "READO");
        // In a pool that the server can check, this also returns to OFFSITE the copies that were
        // made READO by name just above but are not there.
        body += lookFor(pool, "OFFSITE"); // some may be newer than the plan
    }
    return drmPrOk;
}

// Changes the access to the copies that were onsite: some can have survived, on another disk or in the library.
DrmPrRc drmPrCopiesDestroyed(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    // Goes through all copy pools, not just those for recovery. Where the server can check the
    // volumes they become READO, elsewhere UNAVAIL. The command that deletes a volume stands
    // inside a comment, so it does not run unless somebody takes it out.
    body = outGetMsgText(DRM_CPY_STGPOOL_004);
    for (const DrmPrPool& pool : plan.copyPools)
        for (const DrmPrVolume& volume : pool.onsite)
            body += update(pool, volume.name, pool.isSeen ? "READO" : "UNAVAIL") + " /* del vol " +
                    pkQuote(inComment(volume.name)) + " discarddata=yes wait=yes */\n";
    return drmPrOk;
}

std::string drmPrMarkLost(const std::string& pool)
{
    // Neither quotes the name nor ends the line, because drmPrPrimaryDestroyed() also puts this
    // text into an SQL string, with a column in place of the name.
    return " upd vol * wherestg=" + pool + " acc=DESTR wherestat=OFFL";
}

// Marks volumes that are not there. Of others only people know whether they are lost: disks with newer content than the
// database, cartridges on a shelf or in a library without a changer.
DrmPrRc drmPrPrimaryDestroyed(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    body = outGetMsgText(DRM_PRVOLS_DEST_001) + outGetMsgText(DRM_PRVOLS_DEST_002);
    for (const DrmPrPool& pool : plan.primaryPools) {
        for (const DrmPrVolume& volume : pool.onsite) {
            // These are left to the command behind the loop, which marks the volumes that turn out
            // to be offline.
            if (pool.isSeen && volume.location.empty()) continue;
            // Class 0 is DISK. The volume is taken offline first, and wait=yes holds back the
            // change of access until that is done.
            if (pool.classId == 0) body += " vary offline " + pkQuote(volume.name) + " wait=yes\n";
            body += update(pool, volume.name, "DESTROYED");
        }
        body += drmPrMarkLost(pool.name) + "\n\n";
    }
    // The second script gives the answers to the server: some pools can be newer than the plan.
    body += " set sqldisplaymode wide\n";
    std::vector<std::string> patterns = plan.parms.settings.primaryPools;
    if (patterns.empty()) patterns = {"*"};
    for (std::string pattern : patterns) {
        // Turns the wildcards of commands into those of SQL's LIKE: "tape?*" becomes "TAPE_%".
        std::replace(pattern.begin(), pattern.end(), '*', '%');
        std::replace(pattern.begin(), pattern.end(), '?', '_');
        // For a pool P1 the query answers " upd vol * wherestg=P1 acc=DESTR wherestat=OFFL", which
        // is itself a command.
        body += " select '" + drmPrMarkLost("' || stgpool_name || '") +
                "' from stgpools where pooltype='PRIMARY' and stgpool_name like '" + strUpper(pattern) + "'\n";
    }
    return drmPrOk;
}

DrmPrRc drmPrRestorePools(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    body = outGetMsgText(DRM_STGPOOL_REST_001);
    for (const DrmPrPool& pool : plan.copyPools) // some can be back only now
        body += lookFor(pool, "UNAVAIL") + (pool.isForRecovery ? lookFor(pool, "OFFSITE") : "");
    // Comes after the search for copies, since the restores read from them. Pools whose volumes
    // are on another server are not restored.
    for (const DrmPrPool& pool : plan.primaryPools)
        if (!pool.isRemote) body += " restore stgp " + pool.name + " wait=yes\n";
    return drmPrOk;
}

// ---- Replacements --------------------------------------------------------------------------------------------------

static std::string newName(const DrmPlan& plan, const DrmPrVolume& volume)
{
    // Both stanzas for replacements take the name from here; the file that one creates must be the
    // volume that the other defines. With the mark "@", "/d/v1" becomes "/d/v1@".
    return volume.name + plan.parms.settings.replacementMark;
}

// Whether a file with a new name can take the volume's place.
static bool isReplaceable(const DrmPlan& plan, const DrmPrVolume& volume)
{
    // The mark counts towards the length: a name of 1022 characters leaves room for a mark of one
    // character, not of two.
    return newName(plan, volume).size() <= longestName && !fileIsSpecial(volume.name);
}

static std::string megabytesOf(const DrmPrVolume& volume)
{
    // Fractions are cut off, and the result is at least 1: 10.9 gives 10, and 0.4 gives 1 rather
    // than a file without content.
    return std::to_string(std::max<std::uint64_t>(1, static_cast<std::uint64_t>(volume.megabytes)));
}

static std::string titleOf(Message<Text, Text, Text, Text> title, const DrmPrPool& pool, const DrmPrVolume& volume)
{
    return outGetMsgText(title, inComment(volume.name), pool.className, strFormat("%.1f", volume.megabytes), pool.name);
}

static bool isThere(const DrmPlan& plan, const DrmPrVolume& volume, Message<> stanza)
{
    // Looks at the disk while the plan is being written. A volume whose file is missing now is
    // reported under the stanza's name and gets no replacement there.
    if (fileExists(volume.name)) return true;
    plan.parms.tell(DRM_FILE_NOT_FOUND, volume.name, stanza);
    return false;
}

DrmPrRc drmPrReplacementFiles(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    // The script can be run again after an interruption. Data go to a ".new" file that is renamed
    // when complete; a leftover one is removed first, because set -C would refuse to write over
    // it. The umask of 022 applies to parent folders that mkdir creates, while the mode 700
    // applies to the last folder.
    body = outGetMsgText(DRM_PRVOLS_REPL_006) + outGetMsgText(DRM_PRVOLS_REPL_007) +
           "\numask 077\n"
           "set -C # a file that exists is never written\n"
           "rc=0\n"
           "create() {\n"
           "    [ ! -e \"$1\" ] || return 0 # made before, and complete: it gets its name last\n"
           "    (umask 022 && mkdir -pm 700 \"$(dirname \"$1\")\") && rm -f \"$1.new\" &&\n"
           "        head -c \"$2M\" /dev/zero >\"$1.new\" && sync \"$1.new\" && mv \"$1.new\" \"$1\"\n"
           "}\n";
    for (const DrmPrPool& pool : plan.primaryPools) {
        if (pool.classId != 0) continue;
        for (const DrmPrVolume& volume : pool.onsite) {
            if (!isThere(plan, volume, DRM_PRVOLS_REPL_001)) continue;
            const bool isGood = isReplaceable(plan, volume);
            if (!isGood)
                plan.parms.tell(DRM_REPVOLNAME_INV_FOR_DEVCLASS, newName(plan, volume), pool.className, volume.name,
                                DRM_PRVOLS_REPL_001);
            // A volume of 10.9 megabytes gets a call of create with the size 10. If the new name
            // cannot be used, the call is still written, but behind "#". A failure sets rc and
            // lets the other files be created; the script returns it at the end.
            body += titleOf(DRM_PRVOLS_REPL_004, pool, volume) + (isGood ? "" : "# ") + "create " +
                    drmPrQuote(newName(plan, volume)) + " " + megabytesOf(volume) + " || rc=1\n";
        }
    }
    body += "exit $rc\n";
    return drmPrOk;
}

DrmPrRc drmPrReplacements(DrmPlan& plan, TmTxnDesc*, std::string& body)
{
    body = outGetMsgText(DRM_PRVOLS_REPL_002) + outGetMsgText(DRM_PRVOLS_REPL_003);
    for (const DrmPrPool& pool : plan.primaryPools) {
        // Keeps the message about unusable names to one for each pool, however many volumes are
        // affected.
        bool isTold = false;
        for (const DrmPrVolume& volume : pool.onsite) {
            // With maxScratch 0 the pool could not get new scratch volumes, so its old ones need
            // replacements like the others.
            if (volume.isScratch && pool.classId != 0 && pool.maxScratch != 0) continue; // the pool gets new volumes
            if (pool.classId == 0 && !isThere(plan, volume, DRM_PRVOLS_REPL_000)) continue;
            // isTold is set only when a name is unusable, because the exchange runs after the
            // first test. The definition is written in spite of the message.
            if (!isReplaceable(plan, volume) && !std::exchange(isTold, true))
                plan.parms.tell(DRM_REPVOLNAME_INVALID, pool.name, pool.className, DRM_PRVOLS_REPL_000);
            // For pools of files the command itself creates the file, with the size in f=. Volumes
            // of the class DISK have no size here, since the script from drmPrReplacementFiles()
            // makes their files.
            body += titleOf(DRM_PRVOLS_REPL_008, pool, volume) + " def vol " + pool.name + " " +
                    pkQuote(newName(plan, volume)) + " acc=READW" +
                    (pool.hasFiles ? " f=" + megabytesOf(volume) + " wait=yes" : "") + "\n";
        }
    }
    return drmPrOk;
}
