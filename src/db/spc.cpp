// Growth by space triggers: first within the free space of the volumes, then by a new volume with as many copies as the
// existing ones. Only one growth runs at a time.
#include "db/spc.h"

#include "db/db.h"
#include "db/ic.h"
#include "messages/admin.h"
#include "messages/db.h"
#include "messages/log.h"
#include "output/outmsg.h"
#include "output/trace.h"
#include "platform/point.h"
#include "process/fmtvol.h"

// ---- Differences between the database and the log ------------------------------------------------------------------

static double databaseFullness()
{
    const std::uint32_t pages = lvmGetAllocatedPages(lvDb);
    // Without allocated pages the fullness is 0, which avoids a division by zero.
    return pages ? 100.0 * dbGetUsage().pagesInUse / pages : 0;
}

static double logFullness()
{
    const LogSpace space = logQuerySpace();
    return space.usablePages ? 100.0 * space.pagesInUse / space.usablePages : 0;
}

static bool extendDatabase(std::uint32_t megabytes)
{
    if (dbExtend(megabytes) != dbOk) return false;
    outMsgf(ADM_DB_EXTENDED);
    return true;
}

static bool extendLog(std::uint32_t megabytes) { return logExtendAndWait(megabytes) == logSizeOk; }

namespace
{
// Holds what differs between the log and the database, so that the functions below serve both.
struct Kind {
    LvId volume;
    const char* letter;
    const char* suffix;
    std::uint32_t mostPages;
    double (*fullness)(); // in percent
    bool (*extend)(std::uint32_t megabytes);
    Message<UInt> triggerHit;
    Message<> reachedMaximum, wouldPassLimit, isUnderLimit, copiesDiffer;
    Message<Text> volumeDefined, volumeFailed;
    Message<Text, Text> copyFailed;
};
// The log comes first and so is checked and grown first. The size limits are 12 GB for the log and
// 500 GB for the database.
constexpr Kind kinds[] = {
    {lvLog, "L", ".LOG", 12 * 1024 * lvmPagesPerMB, logFullness, extendLog, SPC_LOG_TRIGGER_HIT, LOG_MAXSIZE_REACHED,
     LOG_MAXMAX_SIZE_WOULD_BE_REACHED, LOG_MAXMAX_SIZE_NOW_UNDER, SPC_DIFFERENT_COPY_NUMBERS_LOG, ADM_LOGVOL_DEFINED,
     SPC_DEFINELOG_FAILURE, SPC_COPYLOG_FMT_FAILURE},
    {lvDb, "D", ".DBV", 500 * 1024 * lvmPagesPerMB, databaseFullness, extendDatabase, SPC_DB_TRIGGER_HIT,
     DB_MAXSIZE_REACHED, DB_MAXMAX_SIZE_WOULD_BE_REACHED, DB_MAXMAX_SIZE_NOW_UNDER, SPC_DIFFERENT_COPY_NUMBERS_DB,
     ADM_DBVOL_DEFINED, SPC_DEFINEDB_FAILURE, SPC_COPYDB_FMT_FAILURE}};

enum class Held { no, byMaximum, byLimit }; // the reason why a trigger does not act

struct Triggers {
    PkMutex mutex{"&SPCV->mutex"};
    SpcTrigger triggers[lvLog + 1] GUARDED_BY(mutex);
    bool grows GUARDED_BY(mutex) = false;
    bool changed GUARDED_BY(mutex) = false; // since the last check
    Held held[lvLog + 1] = {};              // the last reported reason; once checkpoints run, only their thread uses it
};
Triggers& SPCV = *new Triggers; // never destroyed: a growth may run until the very end
} // namespace

static SpcTrigger triggerOf(LvId volume)
{
    // Returns a copy, so that callers work with one consistent setting and hold no lock.
    const Locked lock(SPCV.mutex);
    return SPCV.triggers[volume];
}

static bool isActive(const SpcTrigger& trigger) { return trigger.fullPct > 0 && trigger.expansionPct > 0; }

static std::uint32_t neededMegabytes(const Kind& kind, const SpcTrigger& trigger)
{
    // The percentage is taken of the defined pages and rounded up to whole partitions: 25 percent
    // of 10 partitions is 2.5 and gives 3. The least is one partition. 64 bits keep the product
    // from overflowing.
    const std::uint64_t pages =
        std::uint64_t{lvmGetDefinedPages(kind.volume)} * static_cast<std::uint64_t>(trigger.expansionPct) / 100;
    const std::uint64_t partitions = (pages + lvmPartitionPages - 1) / lvmPartitionPages;
    return static_cast<std::uint32_t>(std::max<std::uint64_t>(partitions, 1)) * lvmPartitionMB;
}

// ---- Checking the triggers -----------------------------------------------------------------------------------------

static Held reasonNotToGrow(const Kind& kind, const SpcTrigger& trigger)
{
    const std::uint32_t pages = lvmGetAllocatedPages(kind.volume);
    // The maximum, if above 0, is compared with the present size, but the limit below with the
    // size after growth. With a maximum of 1000 MB, a database of 990 MB may still grow.
    if (trigger.maxMegabytes > 0 && pages / lvmPagesPerMB >= trigger.maxMegabytes) return Held::byMaximum;
    const std::uint64_t grown = pages + std::uint64_t{neededMegabytes(kind, trigger)} * lvmPagesPerMB;
    return grown > kind.mostPages ? Held::byLimit : Held::no;
}

static void tellHeld(const Kind& kind, Held now)
{
    // The check runs again and again at checkpoints, so messages appear only when the reason
    // changes. Going from byLimit to byMaximum writes two.
    const Held before = std::exchange(SPCV.held[kind.volume], now);
    if (now == before) return;
    if (before == Held::byLimit) outMsgf(kind.isUnderLimit);
    if (now == Held::byMaximum) outMsgf(kind.reachedMaximum);
    if (now == Held::byLimit) outMsgf(kind.wouldPassLimit);
}

static bool mustGrow(const Kind& kind)
{
    const SpcTrigger trigger = triggerOf(kind.volume);
    const bool isHit = isActive(trigger) && kind.fullness() >= trigger.fullPct;
    const Held held = isHit ? reasonNotToGrow(kind, trigger) : Held::no;
    // Also called without a hit, so that the old reason is forgotten and a later one is reported
    // anew.
    tellHeld(kind, held);
    if (!isHit || held != Held::no) return false;
    outMsgf(kind.triggerHit, neededMegabytes(kind, trigger));
    return true;
}

// ---- Growing -------------------------------------------------------------------------------------------------------

static bool makeVolume(ProcVolumeGrowth& growth, const std::string& name, std::uint32_t megabytes, auto define)
{
    const auto file = std::make_shared<ProcVolumeFormat>(name, megabytes + 1); // plus 1 MB for the volume manager
    growth.show(file);
    // This value stays if procMakeVolume fails before it calls take.
    LvmRc rc = lvmFailed;
    const auto take = [&] {
        rc = define();
        TRACE(FORMAT, "Defining volume %s: %d\n", name.c_str(), rc);
        // Whether the volume manager now has the volume is asked separately from the result of
        // define(); success needs both.
        return lvmGetVolumeLV(name) != lvNone;
    };
    return procMakeVolume(*file, nullptr, take) && rc == lvmOk;
}

static std::size_t copiesOfVolumes(const Kind& kind)
{
    // With 2 copies of one volume and 1 of another, the message appears and 2 is returned. Without
    // volumes, fewest stays above most, so there is no message and the result is 0.
    std::size_t most = 0, fewest = SIZE_MAX;
    for (const LvmVolumeInfo& volume : lvmQueryVolumes(kind.volume)) {
        most = std::max(most, volume.copies.size());
        fewest = std::min(fewest, volume.copies.size());
    }
    if (fewest < most) outMsgf(kind.copiesDiffer);
    return most;
}

static const std::string& copyPrefix(const SpcTrigger& trigger, std::size_t copy)
{
    // Searches from the copy's own prefix, at index copy - 1, back to the first one. For copy 2
    // with the prefixes "a" and "", index 1 is empty and index 0 gives "a". The result refers into
    // the trigger, which has to outlive it.
    while (copy > 0)
        if (const std::string& prefix = trigger.copyPrefixes[--copy]; !prefix.empty()) return prefix;
    return trigger.prefix;
}

static bool addVolume(const Kind& kind, const SpcTrigger& trigger, std::uint32_t megabytes, ProcVolumeGrowth& growth)
{
    // Counted before the new volume exists, since that one starts without its further copies and
    // would count as a difference.
    const std::size_t copies = copiesOfVolumes(kind);
    const std::string name = procNewVolumeName(trigger.prefix, kind.letter, kind.suffix);
    if (!makeVolume(growth, name, megabytes, [&] { return lvmAddVol(kind.volume, name); })) {
        outMsgf(kind.volumeFailed, name);
        return false;
    }
    outMsgf(kind.volumeDefined, name);
    for (std::size_t copy = 1; copy < copies; copy++) {
        const std::string copyName = procNewVolumeName(copyPrefix(trigger, copy), "C", kind.suffix);
        const auto define = [&] {
            LvmNewCopy result;
            return lvmAddCopy(kind.volume, copyName, name, false, result);
        };
        // A missing copy is reported but does not stop the growth, since the volume itself has
        // been added.
        if (!makeVolume(growth, copyName, megabytes, define)) outMsgf(kind.copyFailed, copyName, name);
    }
    return true;
}

static bool grow(const Kind& kind, ProcVolumeGrowth& growth)
{
    const SpcTrigger trigger = triggerOf(kind.volume);
    if (!isActive(trigger)) return true; // the trigger was removed meanwhile
    const std::uint32_t needed = neededMegabytes(kind, trigger);
    // Space that the volumes have but that is not allocated. With 100 MB needed and 40 free, the
    // first extension takes 40, then a new volume is made for another 100. With 150 free, the
    // extension takes 100 and no volume is made.
    const std::uint32_t free = (lvmGetDefinedPages(kind.volume) - lvmGetAllocatedPages(kind.volume)) / lvmPagesPerMB;
    if (free > 0 && !kind.extend(std::min(needed, free))) return false;
    if (free >= needed) return true;
    return addVolume(kind, trigger, needed, growth) && kind.extend(needed);
}

static bool growAll(const std::vector<const Kind*>& due, ProcVolumeGrowth& growth)
{
    outMsgf(SPC_SPACE_EXPANSION_TRIGGERED);
    (void)POINT("spc.growth");
    bool hasGrown = true;
    // The operator &= lets the database grow even if the log could not.
    for (const Kind* const kind : due) hasGrown &= grow(*kind, growth);
    outMsgf(SPC_SPACE_EXPANSION_COMPLETE);
    return hasGrown;
}

namespace
{
struct GrowthRun { // exists while the volumes grow; only one may exist
    GrowthRun()
    {
        const Locked lock(SPCV.mutex);
        SPCV.grows = true;
    }
    ~GrowthRun()
    {
        bool looksAgain;
        {
            const Locked lock(SPCV.mutex);
            SPCV.grows = false;
            // After growth the space may still be too full, and a check during the run has
            // returned early. After a failure without changed triggers no checkpoint is requested,
            // so that a failing growth is not repeated at once.
            looksAgain = hasGrown || SPCV.changed;
        }
        // Requested after the flag is cleared, or the new check could find a growth still running
        // and return.
        if (looksAgain) dbRequestCheckpoint();
        (void)POINT("spc.growth.ended");
    }
    GrowthRun(const GrowthRun&) = delete;
    GrowthRun& operator=(const GrowthRun&) = delete;
    bool hasGrown = false;
};
} // namespace

// ---- Checkpoints ---------------------------------------------------------------------------------------------------

static void check()
{
    if (icIsBackupRunning()) return;
    {
        const Locked lock(SPCV.mutex);
        if (SPCV.grows) return;
        SPCV.changed = false;
    }
    std::vector<const Kind*> due;
    for (const Kind& kind : kinds)
        if (mustGrow(kind)) due.push_back(&kind);
    if (due.empty()) return;
    const auto growth = std::make_shared<ProcVolumeGrowth>();
    // The run belongs to the work, so that it ends even when the work throws or no thread can be started.
    const auto work = [due, growth, run = std::make_shared<GrowthRun>()](ProcStatus&) {
        // Stored before the run is destroyed, because its destructor decides by this value. If
        // growAll throws, it stays false.
        return run->hasGrown = growAll(due, *growth);
    };
    (void)procBeginProcess("SPACE TRIGGER", growth, work);
}

void spcStart()
{
    {
        const Locked lock(SPCV.mutex);
        for (SpcTrigger& trigger : SPCV.triggers) trigger = {};
    }
    // Done before the check is registered, as from then on the checkpoint thread uses these values
    // without a lock.
    for (Held& held : SPCV.held) held = Held::no;
    dbOnCheckpoint(check);
}

void spcRegisterTrigger(LvId volume, const SpcTrigger& trigger)
{
    {
        const Locked lock(SPCV.mutex);
        SPCV.triggers[volume] = trigger;
        // While a growth runs, the requested check returns at once; this flag makes the end of the
        // growth request another.
        SPCV.changed = true;
    }
    dbRequestCheckpoint();
}

// An empty trigger is not active, so storing one is the removal.
void spcRemoveTrigger(LvId volume) { spcRegisterTrigger(volume, {}); }
