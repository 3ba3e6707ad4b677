#include "start/keptvolumes.h"

#include "db/icvolhist.h"
#include "device/pvr.h"
#include "kernel/paths.h"
#include "messages/log.h"
#include "messages/output.h"
#include "output/outmsg.h"
#include "platform/clock.h"
#include "platform/file.h"
#include "storage/ss.h"

static constexpr const char* fileName = "volkept.txt";

// Files are never written over, and may be deleted by hand.
static bool isFile(const std::string& deviceClass)
{
    const DevClassPointer devClass = pvrFindDevClass(deviceClass);
    const PvrTypeRow* const type = devClass ? pvrTypeOf(*devClass) : nullptr;
    return type && !type->readLabel;
}

bool keepVolumes(const std::vector<VolHistRow>& entries)
{
    const std::string file = psInInstance(fileName);
    std::string text, added;
    for (const auto& [volume, entry] : icUsedVolumes(entries))
        if (!isFile(entry.deviceClass)) added += icHistoryLine(entry);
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
    entry.time = static_cast<std::uint32_t>(ServerSeconds());
    entry.deviceClass = deviceClass;
    for (const std::string& volume : volumes) {
        entry.sequence++;
        entry.volume = volume;
        entries.push_back(entry);
    }
    return keepVolumes(entries);
}

static int enter(tmTxnDesc* txn, std::map<std::string, VolHistRow> volumes)
{
    int rc;
    for (const PoolVolume& known : poolVolumes.scan(txn, rc)) volumes.erase(known.name);
    if (rc) return rc;
    for (const VolHistRow& known : volumeHistory.scan(txn, rc))
        if (icHoldsData(known.type)) volumes.erase(known.volume);
    for (auto& [volume, entry] : volumes) {
        if (isFile(entry.deviceClass)) continue;
        if (entry.type == VolHistType::remote)
            entry.location = " "; // nobody's, until the server asks for it that has it
        else if (entry.type != VolHistType::exported)
            entry.type = VolHistType::dbDump; // which no restore follows
        if (!rc) rc = icInsertVolHist(txn, entry);
    }
    return rc;
}

int startKeptVolumes(const StartRequest&)
{
    const std::string file = psInInstance(fileName);
    std::vector<VolHistRow> entries;
    if (!fileExists(file) || !icReadHistoryFile(file, entries)) return 0;
    tmTxn txn(HERE);
    int rc = txn ? enter(txn, icUsedVolumes(entries)) : int{tbNoMemory};
    if (!rc) rc = txn.end();
    if (rc)
        outMsgf(DIAG_TB_INSERT, HERE, rc, volumeHistory.name); // the next start tries it again
    else
        (void)fileRemove(file);
    return 0;
}
