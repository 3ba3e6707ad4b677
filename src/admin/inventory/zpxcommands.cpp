// CONVERT ZPXFILESPACE: converts the file names of mainframe nodes from EBCDIC to ASCII. After an interruption the
// nodes stay locked.
#include "admin/fsnames.h"
#include "command/names.h"
#include "inventory/imzpx.h"
#include "kernel/pattern.h"
#include "kernel/strings.h"
#include "output/displayname.h"
#include "output/stream.h"
#include "process/process.h"
#include "session/smcancel.h"
#include "session/smview.h"

namespace
{
struct ZpxConversion {
    std::vector<Node> nodes{};
    std::vector<std::string> patterns{};
    std::string fsType = "YTB";
    bool continues = false;

    bool run(ProcStatus& status) const;

private:
    bool findFilespaces(ImZpxFilespaces& found) const;
    bool setLocks(bool locks) const;
    void cancelSessions() const;
};

struct ConversionStatus : ProcStatus {
    std::string text() override
    {
        return (isCancelled() ? "Conversion process canceled: " : "Conversion in progress: ") +
               std::to_string(items.load()) + " number of objects converted.";
    }
};
} // namespace

bool ZpxConversion::findFilespaces(ImZpxFilespaces& found) const
{
    const TmTxn txn(HERE);
    TbRc rc = tbOk;
    for (const Node& node : nodes) {
        for (const Filespace& fs : filespaces.scan(txn, rc, node.id)) {
            const std::string name = outDisplayName(fs.name);
            const bool fits = std::any_of(patterns.begin(), patterns.end(),
                                          [&name](const auto& pattern) { return matchPattern(name, pattern); });
            if (fits && fs.type == fsType && !imIsFsHidden(node.id, fs.id)) found.emplace(node.id, fs.id);
        }
        if (rc) return false;
    }
    return true;
}

// Locks or unlocks the nodes. Stored marks tell which nodes the conversion has locked.
bool ZpxConversion::setLocks(bool locks) const
{
    TmTxn txn(HERE);
    for (Node node : nodes) {
        FsConversion mark{"IMCSLOCK." + node.name};
        if (admLockNode(txn, node.name, node) != admOk) return false;
        const TbRc missing = fsConversions.fetch(txn, mark);
        if (missing && missing != tbNotFound) return false;
        if (locks ? node.isLocked : missing == tbNotFound) continue;
        node.isLocked = locks;
        if (admUpdateNode(txn, node, &Node::isLocked) != admOk) return false;
        if (locks && missing && fsConversions.insert(txn, mark) != tbOk) return false;
        if (!locks && fsConversions.remove(txn, mark) != tbOk) return false;
    }
    return txn.end() == tmOk;
}

void ZpxConversion::cancelSessions() const
{
    for (const Session& sess : smSessions()) {
        const std::string client = smGetWho(*sess).client;
        if (std::any_of(nodes.begin(), nodes.end(), [&client](const Node& node) { return node.name == client; }))
            smCancelSessionPtr(*sess);
    }
}

bool ZpxConversion::run(ProcStatus& status) const
{
    ImZpxFilespaces found;
    if (!setLocks(true)) return false;
    cancelSessions();
    const ImRc rc = findFilespaces(found) ? imConvertZpxNames(found, continues, status) : imInternal;
    const auto count = static_cast<unsigned long long>(status.items);
    if (rc == imCancelled) outPrintf(nullptr, "CONVERT ZPXFILESPACE canceled.~");
    if (rc && rc != imCancelled)
        outPrintf(nullptr,
                  "CONVERT ZPXFILESPACE terminated before completion due to transaction failure: %llu objects "
                  "converted.~",
                  count);
    return !rc && setLocks(false);
}

static AdmRc convertFilespaces(AdmCmdDesc& cmd)
{
    ZpxConversion wanted;
    std::string nodePattern = "*", fsPatterns = "*", platform = "ZPXOS";
    if (const AdmRc rc = admOperands(cmd, 0, {aPattern(nodePattern), aText(fsPatterns, imLongestFsName)},
                                     {{"PLATFORM", aText(platform, SIZE_MAX)},
                                      {"FILESPACETYPE", aText(wanted.fsType, imLongestFsType)},
                                      {"CONTINUE", aYesNo(wanted.continues)}}))
        return rc;
    for (std::string_view rest(fsPatterns), item; strNextCommaItem(rest, item);)
        wanted.patterns.push_back(encodePattern(item));
    admForEach(nodeDirectory, admNames(nodePattern), [&](const Node& node) {
        if (node.platform == platform) wanted.nodes.push_back(node);
        return true;
    });
    if (wanted.nodes.empty()) return admNothingFits(cmd);
    if (procIsRunning(cmd.name)) {
        outPrintf(cmd.out, "ZPX filespace conversion thread is already processing - another process cannot be started "
                           "until the current process completes or is cancelled.~");
        return RC_ERROR;
    }
    const auto status = std::make_shared<ConversionStatus>();
    status->countsItems = true;
    const auto work = [wanted](ProcStatus& own) { return wanted.run(own); };
    ProcessNumber process = 0;
    const ProcRc rc = procBeginProcess(cmd.name, status, work, &process);
    return admReplyProcess(cmd, rc, process);
}

static const AdmCommands commands{{"CONVERT ZPXFILESPACE", convertFilespaces}};
