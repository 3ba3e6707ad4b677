// GENERATE VOLUMELIST: finds the sequential volumes that have objects in the range of SET OBJECTRANGE.
#include <algorithm>

#include "admin/storage/commandfile.h"
#include "admin/storage/storagecommands.h"
#include "bitfile/bfquery.h"
#include "inventory/im.h"
#include "kernel/listfile.h"
#include "kernel/paths.h"
#include "messages/admin.h"
#include "messages/drm.h"
#include "messages/export.h"
#include "output/format.h"
#include "process/process.h"

namespace
{
// Searches filling and full sequential volumes for those that hold at least one object in a range
// of object ids, then lists them or writes a command for each. generateVolumeList checks the
// operands, reads the range and starts a process with a VolumeSearch, which owns its Wanted and a
// copy of the command. Its run() gets the candidates from ssFindVolumes, choose() drops those that
// cannot match, and hasObject() reads the contents of the rest. Results go to the log, since the
// process has no command output.
struct Wanted {
    std::string volume = "*", pool = "*";
    std::optional<PoolType> type = PoolType::primary; // none: any
    bool makesCommands = false;
    std::string command{};             // &VOL stands for the volume
    // Not set when CMDFILENAME was not given. checkCommandText refuses that for FORMAT=CMD, so
    // writeCommands can use the value without a test.
    std::optional<std::string> file{}; // for the commands; "": the activity log
    ObjectRange range{};
};

class VolumeSearch final : public ProcStatus
{
public:
    VolumeSearch(const AdmCmdDesc& cmd, Wanted wanted) : cmd(cmd), wanted(std::move(wanted)) { countsItems = true; }
    std::string text() override { return "Number of matching volumes found: " + std::to_string(items) + "."; }
    bool run();

private:
    BfRc choose(const std::vector<VolumeView>& candidates, std::vector<std::string>& volumes);
    BfRc hasObject(std::uint32_t volume, bool& has) const;
    bool writeCommands(const std::vector<std::string>& volumes) const;

    const AdmCmdDesc cmd; // a copy, since the command's session may have ended
    const Wanted wanted;
};
} // namespace

// ---- Commands ------------------------------------------------------------------------------------------------------

// Writes all commands or none.
bool VolumeSearch::writeCommands(const std::vector<std::string>& volumes) const
{
    // Gathered in full first, so a volume for which no command can be made ends the work before
    // anything is written.
    std::string lines;
    for (const std::string& volume : volumes)
        if (admAddCommand(cmd, wanted.command, {volume}, lines) != RC_OK) return false;
    if (wanted.file->empty()) {
        outWriteText(nullptr, lines);
        return true;
    }
    if (psWriteList(psInInstance(*wanted.file), lines, psIsText)) {
        outMsgf(DRM_CMD_FILE_OPEN_ERROR, cmd.name, *wanted.file);
        return false;
    }
    outMsgf(DRM_ORM_CMD_WRITTEN, cmd.name, *wanted.file);
    return true;
}

// ---- The search ----------------------------------------------------------------------------------------------------

BfRc VolumeSearch::hasObject(std::uint32_t volume, bool& has) const
{
    const ObjectRange& range = wanted.range;
    // One transaction for each volume, so none stays open for the whole search.
    TmTxn txn(HERE);
    BfContents contents(txn, volume);
    // Stops at the first match. When cancelled it returns bfOk with has still false, so the caller
    // must ask isCancelled() itself.
    for (BfContent bitfile; !has && !isCancelled();) {
        std::vector<std::uint64_t> objects;
        if (const BfRc rc = contents.next(bitfile)) return rc == bfNotFound ? bfOk : rc;
        const BfRc rc = bfResolveSuperBitfile(txn, bitfile.id, objects);
        // A bitfile that cannot be found, perhaps deleted since it was read, is passed over and
        // does not end the search.
        if (rc && rc != bfNotFound) return rc;
        // Both ends belong to the range: with 100 to 200, the ids 100 and 200 match and 201 does
        // not.
        has = std::any_of(objects.begin(), objects.end(),
                          [&range](std::uint64_t id) { return id >= range.low && id <= range.high; });
    }
    return bfOk;
}

// Makes the cheap tests on the status first, because hasObject may have to read all of a volume's
// contents.
BfRc VolumeSearch::choose(const std::vector<VolumeView>& candidates, std::vector<std::string>& volumes)
{
    for (const VolumeView& one : candidates) {
        const std::optional<SequentialStatus>& status = one.status.sequential;
        if (isCancelled()) return bfCancelled;
        // A volume last written before the range begins cannot hold its objects. There is no such
        // test against the end of the range, since a volume written later may still hold older
        // objects.
        if (!status || status->lastWrite.isNone() || status->lastWrite < wanted.range.begin) continue;
        if (wanted.type && poolTypeOf(one.pool) != *wanted.type) continue;
        bool has = false;
        if (const BfRc rc = hasObject(one.id, has)) return rc;
        if (!has) continue;
        volumes.push_back(one.name);
        // Counted at once, so that text() shows the progress of a running search.
        items++;
    }
    // Asked again because a cancel during the last volume looks like a volume without a match, and
    // a partial list would pass for a complete one.
    return isCancelled() ? bfCancelled : bfOk;
}

// Being cancelled or finding nothing is told in the log and still returns true; false is for
// failures.
bool VolumeSearch::run()
{
    std::vector<VolumeView> candidates;
    std::vector<std::string> volumes;
    // Offline is not among the states, so ssFindVolumes does not check whether files and
    // cartridges are there.
    const VolumeFilter filter{.pool = wanted.pool, .states = {VolumeState::filling, VolumeState::full}};
    if (ssFindVolumes(cmd, wanted.volume, filter, candidates) != RC_OK) return false;
    const BfRc rc = choose(candidates, volumes);
    if (rc == bfCancelled) {
        outPrintf(nullptr, "%s: it was cancelled before its end.~", cmd.name.c_str());
        return true;
    }
    if (rc) return admBitfileReply(cmd, rc) == RC_OK;
    if (volumes.empty()) {
        outPrintf(nullptr, "%s: No matching volume found.~", cmd.name.c_str());
        return true;
    }
    if (wanted.makesCommands) return writeCommands(volumes);
    outPrintf(nullptr, "The matching volumes are:~");
    for (const std::string& volume : volumes) outWriteText(nullptr, "      " + volume);
    return true;
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc checkCommandText(const AdmCmdDesc& cmd, const Wanted& wanted)
{
    // Checked for either format, even though FORMAT=STANDARD does not use the command.
    if (const AdmRc rc = admCheckCommandText(cmd, wanted.command, wanted.file)) return rc;
    if (!wanted.makesCommands) return RC_OK;
    if (wanted.command.empty()) return admRefuse(cmd, RC_SYNTAX, DRM_ORM_NO_CMD);
    if (wanted.file) return RC_OK;
    outPrintf(cmd.out, "%s: No command file name is specified for FORMAT=CMD.~", cmd.name.c_str());
    return RC_SYNTAX;
}

static AdmRc generateVolumeList(AdmCmdDesc& cmd)
{
    Wanted wanted;
    // Clears the default of primary first. ANY then leaves the type unset, which choose() takes as
    // every type, while PRIMARY or COPY sets it. Without POOLTYPE this is not called and primary
    // stays.
    const auto aType = [&type = wanted.type](std::string_view text) {
        type.reset();
        return admFits(text, "ANY", 3) ||
               aWord<PoolType>(type, {{"PRIMARY", 2, PoolType::primary}, {"COPY", 2, PoolType::copy}})(text);
    };
    if (const AdmRc rc =
            admOperands(cmd, 0, {aText(wanted.volume, ssLongestVolName)},
                        {{"STGPOOL", aPattern(wanted.pool)},
                         {"POOLTYPE", aType},
                         {"CMD", aText(wanted.command, SIZE_MAX)},
                         {"CMDFILENAME", aText(wanted.file, ssLongestVolName)},
                         {"FORMAT", aWord<bool>(wanted.makesCommands, {{"STANDARD", 1, false}, {"CMD", 1, true}})}}))
        return rc;
    if (wanted.pool.size() > ssLongestName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_STGPOOL_NAME, wanted.pool);
    if (const AdmRc rc = checkCommandText(cmd, wanted)) return rc;
    if (imGetObjectRange(cmd.out, wanted.range) != imOk) {
        outPrintf(cmd.out, "%s: No object range set by SET OBJECTRANGE.~", cmd.name.c_str());
        return RC_NOTFOUND;
    }
    // Made before wanted is moved into the search, as it should not be read after that.
    const std::string begin = dateTimeStr(wanted.range.begin), end = dateTimeStr(wanted.range.end);
    AdmCmdDesc worker = cmd;
    // The command can end before the process does, so the process must not write to its output.
    worker.out = nullptr;
    const auto search = std::make_shared<VolumeSearch>(worker, std::move(wanted));
    ProcessNumber process = 0;
    const ProcRc failed = procBeginProcess(
        cmd.name, search, [search](ProcStatus&) { return search->run(); }, &process);
    if (const AdmRc rc = admReplyProcess(cmd, failed)) return rc;
    outTextf(cmd.out, XI_PROCESS_STARTED, cmd.name, process);
    outPrintf(cmd.out, "%s looks for objects stored from %s to %s.~", cmd.name.c_str(), begin.c_str(), end.c_str());
    return RC_OK;
}

static const AdmCommands commands{{"GENERATE VOLUMELIST", generateVolumeList}};
