// REPAIR BACKDEAC: checks the deactivation dates of old backup versions and corrects them on request.
#include "accounts/node.h"
#include "command/names.h"
#include "inventory/imbackdates.h"
#include "kernel/strings.h"
#include "messages/command.h"
#include "output/format.h"
#include "output/stream.h"
#include "platform/mutex.h"
#include "process/process.h"

namespace
{
enum class RepairWay : std::uint8_t { start = 2, force = 3, showNodes = 4 }; // fixed: stored
constexpr std::uint8_t fixFlag = 0x80;

struct RepairMark {         // progress of a node, or of the whole repair
    std::uint32_t kind = 9; // fixed: the table has other kinds of rows, too
    std::string name = "$REPAIRBACKDEAC$";
    std::uint64_t place = 0; // allDone for a finished node; for the whole repair, the id of the last finished node
    Date date{};
    std::optional<std::string> nodes{};
    std::optional<std::uint8_t> way{};
};
const Table<RepairMark> repairMarks{"Extended.Attrs",
                                    2,
                                    {&RepairMark::kind, &RepairMark::name, &RepairMark::place, &RepairMark::date,
                                     &RepairMark::nodes, &RepairMark::way, nullptr, nullptr}};
constexpr std::uint64_t allDone = UINT64_MAX;

class RepairStatus final : public ProcStatus
{
public:
    std::string text() override
    {
        const Locked lock(mutex);
        return "Node " + node + ": " + std::to_string(items) + " old versions examined so far.";
    }
    void setNode(const std::string& name)
    {
        const Locked lock(mutex);
        node = name;
    }

private:
    PkMutex mutex{"node being repaired"};
    std::string node GUARDED_BY(mutex);
};

struct DateRepair {
    std::string command{};
    std::vector<std::string> nodes{};
    RepairMark mark{};

    bool fixes() const { return mark.way.value_or(0) & fixFlag; }
    RepairWay way() const { return static_cast<RepairWay>(mark.way.value_or(0) & ~fixFlag); }
    bool run(RepairStatus& status);

private:
    bool isDone(const std::string& node) const;
    bool repair(const std::string& node, RepairStatus& status);
};
} // namespace

// ---- Marks ---------------------------------------------------------------------------------------------------------

static TbRc readMark(RepairMark& mark)
{
    const TmTxn txn(HERE);
    return repairMarks.fetch(txn, mark);
}

static bool changeMark(const RepairMark& mark, bool stays = true)
{
    TmTxn txn(HERE);
    TbRc rc = repairMarks.remove(txn, mark);
    if (rc == tbNotFound) rc = tbOk;
    if (!rc && stays) rc = repairMarks.insert(txn, mark);
    return !rc && txn.end() == tmOk;
}

// ---- The repair ----------------------------------------------------------------------------------------------------

bool DateRepair::isDone(const std::string& node) const
{
    RepairMark done{.name = node};
    if (way() != RepairWay::start || readMark(done) != tbOk || done.place != allDone) return false;
    outPrintf(procListener(), "%s: node %s was completed on %s. FORCE examines it again.~", command.c_str(),
              node.c_str(), dateTimeStr(done.date).c_str());
    return true;
}

bool DateRepair::repair(const std::string& node, RepairStatus& status)
{
    status.setNode(node);
    ImDateCounts counts;
    const std::uint32_t id = admGetNodeId(node).value_or(0);
    const ImRc rc = imCheckBackupDates(id, fixes(), status, counts);
    outPrintf(procListener(), "%s: node %s %s %u old versions. %u of them had a wrong date%s~", command.c_str(),
              node.c_str(), rc == imCancelled ? "was left after" : "has", counts.versions, counts.wrong,
              fixes() ? ", which is corrected." : ".");
    if (rc && rc != imCancelled)
        outPrintf(procListener(), "%s: node %s could not be examined to its end: %d.~", command.c_str(), node.c_str(),
                  rc);
    if (rc) return false;
    mark.place = id;
    return (!fixes() || changeMark({.name = node, .place = allDone, .date = localDate()})) && changeMark(mark);
}

bool DateRepair::run(RepairStatus& status)
{
    const auto isLast = [this](const std::string& node) { return mark.place && admGetNodeId(node) == mark.place; };
    auto next = std::find_if(nodes.begin(), nodes.end(), isLast);
    next = next == nodes.end() ? nodes.begin() : next + 1;
    bool isGood = changeMark(mark);
    for (; next != nodes.end() && isGood && !status.isCancelled(); ++next)
        isGood = isDone(*next) || repair(*next, status);
    return isGood && !status.isCancelled() && changeMark(mark, false);
}

// ---- The command ---------------------------------------------------------------------------------------------------

static AdmRc resume(const AdmCmdDesc& cmd, RepairMark& mark, std::vector<std::string>& items)
{
    static constexpr int mostDays = 7;
    if (const TbRc rc = readMark(mark)) {
        outPrintf(cmd.out, "%s: There is no previous command to resume (error %d)~", cmd.name.c_str(),
                  admAnswerOfTable(rc));
        return RC_NOTFOUND;
    }
    if (addDays(mark.date, mostDays) < localDate()) {
        outPrintf(cmd.out, "%s: The previous command was last run on %s. The command has expired~", cmd.name.c_str(),
                  dateTimeStr(mark.date).c_str());
        changeMark(mark, false);
        return RC_NOTFOUND;
    }
    return aPatternList(items)(mark.nodes.value_or("*")) ? RC_OK : RC_ERROR;
}

static void showNodes(const AdmCmdDesc& cmd, const std::vector<std::string>& nodes)
{
    for (const std::string& node : nodes) {
        RepairMark mark{.name = node};
        const bool isDone = readMark(mark) == tbOk && mark.place == allDone;
        outPrintf(cmd.out, "%s %s~", node.c_str(),
                  isDone ? ("completed on " + dateTimeStr(mark.date)).c_str() : "has not started");
    }
}

static AdmRc repairDates(AdmCmdDesc& cmd)
{
    DateRepair repair{.command = cmd.name};
    std::vector<std::string> items;
    RepairWay way = RepairWay::start;
    bool waits = false;
    std::optional<bool> fixes;
    if (const AdmRc rc = admOperands(
            cmd, 0,
            {aPatternList(items),
             aWord<RepairWay>(way, {{"FORCE", 1, RepairWay::force}, {"SHOWNODES", 2, RepairWay::showNodes}})},
            {{"WAIT", aYesNo(waits)}, {"FIX", aYesNo(fixes)}}))
        return rc;
    if (const AdmRc rc = admMayWait(cmd, waits)) return rc;
    if (procIsRunning(cmd.name)) return admRefuse(cmd, RC_NOLOCK, ADM_CMD_LOCK_CONFLICT);
    repair.mark.nodes = strJoin(items, ",");
    repair.mark.way = static_cast<std::uint8_t>(static_cast<int>(way) | (fixes == true ? fixFlag : 0));
    if (items.empty()) {
        if (fixes) outPrintf(cmd.out, "%s: FIX value will be set by the resumed command~", cmd.name.c_str());
        if (const AdmRc rc = resume(cmd, repair.mark, items)) return rc;
    }
    if (const AdmRc rc = admFindNodes(cmd, items, repair.nodes)) return rc;
    if (way == RepairWay::showNodes) {
        showNodes(cmd, repair.nodes);
        return RC_OK;
    }
    repair.mark.date = localDate();
    ProcessNumber process = 0;
    const auto status = std::make_shared<RepairStatus>();
    const auto work = [repair, status](ProcStatus&) mutable { return repair.run(*status); };
    const ProcRc rc = procBeginProcess(cmd.name, status, work, &process, waits ? cmd.out : nullptr);
    return admReplyProcess(cmd, rc, process);
}

static const AdmCommands commands{{"REPAIR BACKDEAC", repairDates}};
