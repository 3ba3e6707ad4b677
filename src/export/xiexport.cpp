// The process of an export. Its stream has a header, the definitions, the file data if that is wanted, and a trailer.
#include "accounts/settings.h"
#include "export/xiexportdefs.h"
#include "export/xisessions.h"
#include "kernel/pattern.h"
#include "kernel/pkthread.h"
#include "messages/export.h"
#include "output/displayname.h"
#include "platform/mutex.h"

const XiLayout<XiHeader> xiHeaderLayout{XiType::header,
                                        19,
                                        {{4, &XiHeader::made},
                                         {11, &XiHeader::version},
                                         {13, &XiHeader::kind},
                                         {14, &XiHeader::server},
                                         {18, &XiHeader::isProtected}},
                                        {{18, 1}}};
const XiLayout<XiTrailer> xiTrailerLayout{XiType::trailer, 13, {{4, &XiTrailer::made}, {11, &XiTrailer::result}}};

// ---- The stream ----------------------------------------------------------------------------------------------------

XiRc XiExport::write(std::span<const std::byte> record)
{
    if (const XiRc rc = output ? output->write(record) : xiOk) return rc;
    if (!isRepeated) parms.bytes += record.size();
    return xiOk;
}

const XiAnnounced* XiExport::announced(std::uint32_t node, std::uint32_t filespace) const
{
    const auto found = filespaces.find({node, filespace});
    return found == filespaces.end() ? nullptr : &found->second;
}

static XiRc writeHeader(XiExport& run)
{
    XiHeader header;
    header.made = run.parms.streamDate = localDate();
    while (xiStreamKinds[header.kind] != run.parms.kind) header.kind++;
    header.server = admGetServerName();
    header.isProtected = admIsArchRetProt();
    return run.write(xiHeaderLayout.put(header));
}

// Writes the trailer. A failed export gets no trailer, so that no import takes it for complete.
static XiRc writeTrailer(XiExport& run, XiRc rc)
{
    if (rc && (rc != xiSuspended || !run.parms.isRestartable)) return rc;
    XiTrailer trailer{run.parms.streamDate, static_cast<std::uint16_t>(rc)};
    if (!rc && run.parms.isIncomplete) trailer.result = XiTrailer::isIncomplete;
    const XiRc failed = run.write(xiTrailerLayout.put(trailer));
    return rc ? rc : failed;
}

// Names the chosen filespaces that no node has: each can be a slip of the pen.
static void tellMissing(const XiExport& run)
{
    std::vector<std::string> chosen = run.parms.filespaces;
    chosen.insert(chosen.end(), run.parms.uniFilespaces.begin(), run.parms.uniFilespaces.end());
    for (const std::uint32_t id : run.parms.fsIds) chosen.push_back(std::to_string(id));
    for (const auto& [key, fs] : run.filespaces)
        std::erase_if(chosen, [id = std::to_string(key.second), name = outDisplayName(fs.filespace)](const auto& one) {
            return one == id || matchPattern(name, encodePattern(one));
        });
    for (const std::string& one : chosen) outMsgf(XI_FS_NOT_THERE, run.parms.command, one);
    if (!chosen.empty()) run.parms.isIncomplete = true;
}

static XiRc writeAll(XiExport& run)
{
    XiParms& parms = run.parms;
    XiRc rc = writeHeader(run);
    if (!rc) rc = xiExportDefinitions(run);
    if (!rc && !parms.isIncomplete) tellMissing(run); // else the target has refused some that are there
    if (!rc && parms.isRestartable) rc = xiNotePhase(parms, XiPhase::identify);
    if (!rc) rc = parms.whyStop();
    if (!rc && parms.fileData != XiFileData::none) rc = xiExportFileData(run);
    if (!rc) rc = parms.whyStop();
    return writeTrailer(run, rc);
}

static XiRc exportTo(XiParms& parms, XiOutput* output)
{
    XiExport run{parms, output};
    if (!output) return writeAll(run);
    if (const XiRc rc = output->open()) return rc;
    const XiRc rc = writeAll(run);
    const XiRc failed = output->close(rc);
    return rc ? rc : failed;
}

// ---- Definitions ---------------------------------------------------------------------------------------------------

// Nearly every definition is written after the definitions that it needs.
XiRc xiExportDefinitions(XiExport& run)
{
    const XiKind kind = run.parms.kind;
    const bool isServer = kind == XiKind::server;
    const bool hasNodes = isServer || kind == XiKind::node, hasPolicy = isServer || kind == XiKind::policy;
    const std::vector<Node> wanted = hasNodes ? xiFindNodes(run.parms) : std::vector<Node>();
    std::set<std::string> setsOfNodes;
    for (const Node& node : wanted) setsOfNodes.insert(node.optionSet);

    run.isRepeated = run.parms.isRestarted;
    XiRc rc = hasPolicy ? xiExportPolicy(run) : xiOk;
    if (!rc && hasNodes) rc = xiExportOptionSets(run, isServer ? nullptr : &setsOfNodes);
    if (!rc && (isServer || kind == XiKind::admin)) rc = xiExportAdmins(run);
    if (!rc && hasNodes) rc = xiExportNodes(run, wanted);
    if (!rc && hasPolicy) rc = xiExportSchedules(run);
    if (!rc && isServer) rc = xiExportServerSchedules(run);
    run.isRepeated = false;
    return rc;
}

// ---- The process ---------------------------------------------------------------------------------------------------

static bool work(XiParms& parms)
{
    const auto process = static_cast<int>(parms.process = pkGetThreadContext().process);
    outMsgf(XI_PROCESS_STARTED_CONSOLE, parms.command, parms.administrator, process);
    XiRc rc = xiNotAuthorized;
    const bool needsOutput = !parms.server.empty() || !parms.preview;
    const std::unique_ptr<XiOutput> output = !needsOutput           ? nullptr
                                             : parms.server.empty() ? xiNewVolumes(parms)
                                                                    : xiConnectTarget(parms);
    if (output || !needsOutput)
        rc = exportTo(parms, output.get());
    else if (parms.whyStop() != xiOk)
        rc = parms.whyStop();
    const ExportSession totals = parms.isRestartable ? xiNoteEnd(parms, rc) : ExportSession();
    xiTellSummary(parms, rc);
    if (parms.isRestarted) xiTellTotals(parms, rc, totals);
    outMsgf(rc == xiSuspended ? XI_PROCESS_SUSPENDED_CONSOLE : XI_PROCESS_ENDED_CONSOLE, parms.command,
            parms.administrator, process);
    xiNoteActivity(parms, rc);
    return xiTellOutcome(parms, rc);
}

namespace
{
class Gate // holds the work of a process back until it is prepared
{
public:
    void open(bool isOpen)
    {
        const Locked lock(mutex);
        opened = isOpen;
        changed.broadcast();
    }
    bool pass()
    {
        const Locked lock(mutex);
        while (!opened) changed.wait(mutex);
        return *opened;
    }

private:
    PkMutex mutex{"&(parms->mutex)"};
    PkCondition changed;
    std::optional<bool> opened GUARDED_BY(mutex);
};
} // namespace

ProcRc xiBeginExport(const std::shared_ptr<XiParms>& parms, ProcessNumber& process,
                     const std::function<bool(ProcessNumber)>& prepare)
{
    const auto gate = std::make_shared<Gate>();
    const auto run = [gate](ProcStatus& status) { return gate->pass() && work(static_cast<XiParms&>(status)); };
    if (const ProcRc rc = procBeginProcess(parms->command, parms, run, &process)) return rc;
    const bool isReady = !prepare || prepare(process);
    gate->open(isReady);
    return procOk;
}
