// The start modes PREPAREDB and EXTRACTDB. EXTRACTDB repeats the checks of PREPAREDB.
#include "start/upgrade.h"

#include "accounts/settings.h"
#include "accounts/tables.h"
#include "admin/deviceconfig/devconfig.h"
#include "command/change.h"
#include "inventory/imtables.h"
#include "inventory/imzpx.h"
#include "kernel/listfile.h"
#include "kernel/strings.h"
#include "messages/admin.h"
#include "messages/command.h"
#include "messages/db.h"
#include "messages/session.h"
#include "platform/file.h"
#include "platform/point.h"
#include "start/engine.h"
#include "start/extract/tbextract.h"
#include "start/extract/tbxiserver.h"
#include "start/keptvolumes.h"
#include "start/startmode.h"
#include "start/volumeinput.h"

// ---- Contents of the database --------------------------------------------------------------------------------------

template <typename Row> static TbRc findRows(TmTxnDesc* txn, const Table<Row>& table, NodeType type, bool& has)
{
    TbRc rc;
    for (const Node& node : nodes.scan(txn, rc)) {
        if (node.type != type) continue;
        Row row;
        const TbRc missing = table.first(txn, row, node.id);
        if (missing == tbNotFound) continue;
        has = missing == tbOk;
        return missing;
    }
    return rc;
}

namespace
{
struct Found { // data that the new server must know about
    bool archives = false, nasBackups = false;
};
} // namespace

static AdmRc checkDatabase(const AdmCmdDesc& cmd, Found& has)
{
    TmTxn txn(HERE);
    int rc = POINT("upgrade.nodes");
    if (!rc) rc = findRows(txn, archiveObjects, NodeType::client, has.archives);
    if (!rc) rc = findRows(txn, backupObjects, NodeType::nas, has.nasBackups);
    if (rc) return admReply(cmd, admAnswerOfTable(rc));
    if (has.archives) outMsgf(UPGRADE_ARCHIVES_FOUND, cmd.name);
    if (has.nasBackups) outMsgf(UPGRADE_TOCS_FOUND, cmd.name);
    if (!imZpxConversionNeeded(txn)) return RC_OK;
    outMsgf(UPGRADE_REQUIRES_ZPX_CONVERT);
    return RC_ERROR;
}

int runPrepareDb(StartRequest& request)
{
    AdmCmdDesc cmd;
    cmd.name = "PREPAREDB";
    if (const AdmRc rc = readModeCommand(request, cmd)) return rc;
    if (const AdmRc rc = admOperands(cmd, 0, {})) return rc;
    return workInDatabase(request, [&cmd]() -> int {
        Found has;
        const AdmRc rc = checkDatabase(cmd, has);
        if (!rc) outMsgf(ADM_PREPAREDB_DONE, RESP_NODETYPE_SERVER);
        return rc;
    });
}

// ---- EXTRACTDB -----------------------------------------------------------------------------------------------------

namespace
{
enum class EventRetention { used, unused, never }; // the operand EVENTBASEDUSED

struct Extraction {
    std::string deviceClass, highAddress, lowAddress, manifest;
    std::vector<std::string> volumes;
    std::optional<bool> scratch;
    int processes = 4, streams = 1;
    EventRetention eventRetention = EventRetention::used;
};
} // namespace

static AdmValue aVolumeList(std::vector<std::string>& to)
{
    return [&to](std::string_view text) {
        to.clear();
        for (std::string_view name; psNextListItem(text, name);) {
            if (name.empty()) return false;
            to.emplace_back(name);
        }
        return !to.empty();
    };
}

static AdmValue aPort(std::string& to)
{
    return [&to](std::string_view text) {
        to = text;
        return text.size() <= 32 && strIsNumeric(text);
    };
}

static constexpr const char* manifestTitle = "* Version 2 manifest file for EXTRACTDB";

// Whether the manifest can be written to this path: it is free, or has an older manifest.
static bool canWrite(const std::string& path)
{
    File file;
    const auto isManifest = [](std::string_view start) { return start.starts_with(manifestTitle); };
    if (file.open(path, fileWrite) == 0) return psCheckList(path, isManifest) == 0;
    return file.open(path, fileWrite | fileCreate | fileExclusive) == 0 && fileRemove(path) == 0;
}

static AdmRc checkVolumes(const AdmCmdDesc& cmd, const Extraction& extraction)
{
    constexpr std::size_t longestName = 1024;
    for (const std::string& volume : extraction.volumes)
        if (volume.size() > longestName) return admRefuse(cmd, RC_SYNTAX, ADM_INV_VOLUME_NAME, volume);
    if (extraction.scratch.value_or(true)) return RC_OK;
    const int count = static_cast<int>(extraction.volumes.size());
    if (count == 0) return admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    return count < extraction.streams ? admRefuse(cmd, RC_SYNTAX, DB_UPGRD_FEWER_VOLS, count, extraction.streams)
                                      : RC_OK;
}

static AdmRc checkTarget(const AdmCmdDesc& cmd, const Extraction& extraction)
{
    const bool hasHigh = !extraction.highAddress.empty(), hasLow = !extraction.lowAddress.empty();
    const bool hasManifest = !extraction.manifest.empty();
    if (extraction.deviceClass.empty()) {
        const bool hasVolumes = extraction.scratch || !extraction.volumes.empty();
        return hasHigh && hasLow && !hasManifest && !hasVolumes ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
    }
    if (hasHigh || hasLow)
        return admRefuse(cmd, RC_SYNTAX, ADM_PARAMETER_CONFLICT, "DEVCLASS", hasHigh ? "HLADDRESS" : "LLADDRESS");
    return hasManifest ? checkVolumes(cmd, extraction) : admRefuse(cmd, RC_SYNTAX, ADM_MISSING_ARG);
}

static AdmRc readExtraction(AdmCmdDesc& cmd, Extraction& to)
{
    const auto anEventRetention = aWord<EventRetention>(
        to.eventRetention,
        {{"YES", 1, EventRetention::used}, {"NO", 2, EventRetention::unused}, {"NEVER", 1, EventRetention::never}});
    if (const AdmRc rc = admOperands(cmd, 0, {},
                                     {{"DEVCLASS", aName(to.deviceClass, 30), ADM_INV_DEVCLASS_NAME},
                                      {"VOLUMENAMES", aVolumeList(to.volumes), ADM_INV_ARG_VALUE},
                                      {"SCRATCH", aYesNo(to.scratch), ADM_INV_ARG_VALUE},
                                      {"HLADDRESS", aText(to.highAddress, 64), ADM_INV_ARG_VALUE},
                                      {"LLADDRESS", aPort(to.lowAddress), ADM_INV_ARG_VALUE},
                                      {"MANIFEST", aText(to.manifest, 1024), ADM_INV_ARG_VALUE},
                                      {"MAXPROCESS", aNumber(to.processes, 1, 20), ADM_INV_ARG_VALUE},
                                      {"MAXSTREAM", aNumber(to.streams, 1, 20), ADM_INV_ARG_VALUE},
                                      {"EVENTBASEDUSED", anEventRetention, ADM_INV_ARG_VALUE}}))
        return rc;
    if (const AdmRc rc = checkTarget(cmd, to)) return rc;
    if (to.streams > to.processes)
        return admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG_VALUE, "MAXSTREAM", std::to_string(to.streams));
    const bool isWritable = to.manifest.empty() || canWrite(to.manifest);
    return isWritable ? RC_OK : admRefuse(cmd, RC_SYNTAX, ADM_INV_ARG_VALUE, "MANIFEST", to.manifest);
}

static int resultOf(TbxiRc rc)
{
    if (rc == TbxiRc::failed) outMsgf(DB_UPGRD_EXTRACTDB_FAILED);
    return rc == TbxiRc::whole ? 0 : 1;
}

static bool writeManifest(const Extraction& extraction, const std::vector<std::string>& volumes)
{
    AdmSecret text;
    text.text = manifestTitle;
    text.text += "\nDEVCLASS=" + extraction.deviceClass + "\nSTREAMS=1\nVOLUMENAMES000=";
    for (const std::string& volume : volumes) text.text += volume + (&volume == &volumes.back() ? "\n" : ",");
    text.text += ssMakeDevConfig();
    if (fileReplace(extraction.manifest, text.text) == 0) return true;
    outMsgf(ADM_LIST_FILE_OPEN_FAILED, extraction.manifest);
    return false;
}

static int extractToVolumes(const AdmCmdDesc& cmd, const Extraction& extraction, const TbxiParms& parms)
{
    if (!findDevClass(extraction.deviceClass)) return RC_NOTFOUND;
    const DevClassPointer devClass = pvrFindDevClass(extraction.deviceClass);
    if (!pvrTypeOf(*devClass)) return admRefuse(cmd, RC_SYNTAX, ADM_DEVCLASS_BAD_DEVTYPE, extraction.deviceClass);
    const auto streams = static_cast<std::uint32_t>(extraction.streams);
    if (streams > devClass->mountLimit)
        return admRefuse(cmd, RC_SYNTAX, DB_UPGRD_MOUNTLIMIT, extraction.streams, extraction.deviceClass,
                         devClass->mountLimit);
    VolumeOutput output({devClass, extraction.volumes, extraction.scratch.value_or(true), ".EXT", false},
                        tbxiVolumeHeader());
    TbxiRc rc = output.stream.open() != ssOk ? TbxiRc::failed : tbxiExtract(parms, output);
    if (rc != TbxiRc::failed && output.stream.close() != ssOk) rc = TbxiRc::failed;
    if (rc == TbxiRc::failed) return resultOf(rc);
    output.stream.keep();
    for (const std::string& volume : output.stream.volumes()) outMsgf(DB_UPGRD_EXTRACTDB_USED_VOL, cmd.name, 1, volume);
    const bool areKept = keepVolumes(extraction.deviceClass, output.stream.volumes());
    return writeManifest(extraction, output.stream.volumes()) && areKept ? resultOf(rc) : 1;
}

static int extractToServer(const Extraction& extraction, const TbxiParms& parms)
{
    TbxiServer output(parms.command);
    TbxiRc rc = TbxiRc::failed;
    if (output.open(extraction.highAddress, extraction.lowAddress)) {
        rc = tbxiExtract(parms, output);
        if (!output.close()) rc = TbxiRc::failed;
    }
    return resultOf(rc);
}

int runExtractDb(StartRequest& request)
{
    AdmCmdDesc cmd;
    cmd.name = "EXTRACTDB";
    Extraction extraction;
    if (const AdmRc rc = readModeCommand(request, cmd)) return rc;
    if (const AdmRc rc = readExtraction(cmd, extraction)) return rc;
    return workInDatabase(request, [&]() -> int {
        Found has;
        if (const AdmRc rc = checkDatabase(cmd, has)) return rc;
        const TbxiParms parms{cmd.name.c_str(), extraction.processes, extraction.eventRetention == EventRetention::used,
                              has.archives, has.nasBackups};
        return extraction.deviceClass.empty() ? extractToServer(extraction, parms)
                                              : extractToVolumes(cmd, extraction, parms);
    });
}
