#include "start/keptvolumes.h"

#include <algorithm>

#include "db/icvolhist.h"
#include "device/mms/mmsvolumes.h"
#include "device/pvr.h"
#include "kernel/options.h"
#include "kernel/paths.h"
#include "messages/log.h"
#include "messages/output.h"
#include "output/outmsg.h"
#include "platform/file.h"
#include "storage/sstables.h"

static constexpr const char* fileName = "volkept.txt";

std::vector<VolHistRow> readHistory()
{
    const std::vector<std::string> files = options.volumeHistoryFiles.get();
    const auto isThere = [](const std::string& file) { return fileExists(psInInstance(file)); };
    std::vector<VolHistRow> entries;
    if (std::none_of(files.begin(), files.end(), isThere) || !icReadHistoryFiles(entries)) entries.clear();
    return entries;
}

// Whether the volume is a file or the like, which needs no entry in the volume history.
static bool isFile(const VolHistRow& entry)
{
    const DevClassPointer devClass = pvrFindDevClass(entry.deviceClass);
    const PvrTypeRow* const type = devClass ? pvrTypeOf(*devClass) : nullptr;
    return entry.volume.starts_with('/') || (type && !type->readLabel);
}

bool keepVolumes(const std::vector<VolHistRow>& entries)
{
    const std::string file = psInInstance(fileName);
    std::string text, added;
    for (const auto& [volume, entry] : icUsedVolumes(entries))
        if (!isFile(entry)) added += icHistoryLine(entry);
    if (added.empty()) return true;
    int error = fileExists(file) ? fileReadAll(file, text) : 0;
    if (!error) error = fileReplace(file, text + added);
    if (error) outMsgf(IC_VOLUMES_NOT_KEPT, file, fileErrorText(error));
    return !error;
}

bool keepVolumes(const std::string& deviceClass, const std::vector<std::string>& volumes)
{
    std::vector<VolHistRow> entries;
    VolHistRow entry;
    entry.time = static_cast<std::uint32_t>(serverSeconds());
    entry.deviceClass = deviceClass;
    for (const std::string& volume : volumes) {
        entry.sequence++;
        entry.volume = volume;
        entries.push_back(entry);
    }
    return keepVolumes(entries);
}

// Whether both entries are of the same use of a volume. Only the date tells that a tape was given up and used again.
// Dates in the file can be from another time zone, which is whole quarters of an hour away.
static bool isSameUse(const VolHistRow& known, const VolHistRow& kept)
{
    static constexpr std::int64_t quarter = 15 * 60;
    if (known.type == VolHistType::stgDelete || known.series != kept.series || known.number != kept.number)
        return false;
    const auto apart = std::abs(static_cast<std::int64_t>(known.time - kept.time));
    return apart <= widestZones && apart % quarter == 0;
}

static TbRc enter(TmTxnDesc* txn, std::map<std::string, VolHistRow> volumes)
{
    TbRc rc;
    for (const VolHistRow& known : volumeHistory.scan(txn, rc)) {
        const auto kept = volumes.find(known.volume);
        if (kept == volumes.end()) continue;
        if (isSameUse(known, kept->second))
            volumes.erase(kept);
        else if (known.type == VolHistType::remote) // of a former owner
            if (const TbRc failed = volumeHistory.remove(txn, known)) return failed;
    }
    const auto now = static_cast<std::uint64_t>(serverSeconds());
    for (auto& [volume, entry] : volumes) {
        // A volume that this server uses, too, stays in use until an administrator decides: the other server's audit
        // names it.
        const bool isClaimed = entry.type == VolHistType::remote && mmsPools.isUsed(txn, volume, false);
        if (isFile(entry) || isClaimed) continue;
        entry.time = std::min(entry.time, now); // so that DELETE VOLHISTORY TODATE=TODAY finds the entry
        if (entry.type == VolHistType::remote)
            entry.location = " "; // no known owner
        else if (entry.type != VolHistType::exported)
            entry.type = VolHistType::dbDump; // restores never look for dumps in the volume history
        if (!rc) rc = icInsertVolHist(txn, entry);
    }
    return rc;
}

TbRc keepNewerVolumes(TmTxnDesc* txn)
{
    static constexpr std::uint32_t least = 1 << 20; // the clock can be wrong
    const auto now = std::max(least, static_cast<std::uint32_t>(serverSeconds()));
    StorageGlobals ids;
    VolHistRow entry;
    if (const TbRc rc = storageGlobals.fetch(txn, ids)) return rc;
    entry.time = now;
    entry.volume = icNewerVolumes;
    entry.series = ids.nextVolume;
    // With a right clock no other state of the database has ids from now on, however often it was restored.
    entry.number = ids.nextVolume = now > ids.nextVolume ? now : ids.nextVolume + least;
    entry.location = "tapes that are newer than the restored database";
    const TbRc rc = storageGlobals.update(txn, ids, &StorageGlobals::nextVolume);
    return rc ? rc : icInsertVolHist(txn, entry);
}

int startKeptVolumes(const StartRequest&)
{
    const std::string file = psInInstance(fileName);
    std::vector<VolHistRow> entries;
    if (!fileExists(file) || !icReadHistoryFile(file, entries)) return 0;
    TmTxn txn(HERE);
    int rc = enter(txn, icUsedVolumes(entries));
    if (!rc) rc = txn.end();
    if (rc)
        outMsgf(DIAG_TB_INSERT, HERE, rc, volumeHistory.name); // the next start tries again
    else
        (void)fileRemove(file);
    return 0;
}
