// Commands on the nodes of machines, and on the machines of recovery media.
#include "admin/recovery/recoverycommands.h"
#include "command/names.h"
#include "messages/drm.h"

// ---- Nodes of a machine --------------------------------------------------------------------------------------------

static TbRc addNode(const AdmCmdDesc& cmd, AdmChange& change, const Machine& machine, const Node& node, int& count)
{
    // The scan reports its result through rc, so rc and owner can be relied on only after the loop
    // has ended.
    TbRc rc;
    std::optional<std::uint32_t> owner;
    for (const MachineNode& row : machineNodes.scan(change, rc))
        if (row.node == node.id) owner = row.machine;
    // A node that is already on this machine is not an error and is not counted. An empty owner
    // does not equal any id, so a free node goes on to the next test.
    if (rc || owner == machine.id) return rc;
    // Counting before the insert does no harm: if the insert fails, changeNodes answers with that
    // error and does not look at the count.
    if (!owner) {
        count++;
        change.tell(DRM_NODE_ASSOC, node.name, machine.name);
        return machineNodes.insert(change, {machine.id, node.id});
    }
    // A node belongs to one machine at most, so a node of another machine is left there and the
    // message names that machine. The result is still tbOk, and the remaining nodes are handled.
    for (const MachineName& row : machineNames.scan(change, rc))
        if (row.id == *owner) outTextf(cmd.out, DRM_NODE_ASSOC_ANOTHER_MACH, node.name, row.name);
    return rc;
}

// Removes the exact pair of machine and node. A pair that does not exist counts as nothing done,
// so a node of another machine stays untouched.
static TbRc takeNode(const AdmCmdDesc&, AdmChange& change, const Machine& machine, const Node& node, int& count)
{
    if (const TbRc rc = machineNodes.remove(change, {machine.id, node.id})) return rc == tbNotFound ? tbOk : rc;
    count++;
    change.tell(DRM_NODE_DISASSOC, node.name, machine.name);
    return tbOk;
}

namespace
{
// What differs between defining and deleting, so that changeNodes and changeMachines can each
// serve both commands.
template <typename Owner, typename Member> struct Change {
    // Returns tbOk without raising count when there was nothing to do for this member. Any other
    // code ends the command.
    TbRc (*work)(const AdmCmdDesc&, AdmChange&, const Owner&, const Member&, int& count);
    // The answer when count is still 0 after the last member.
    Message<Text, Text> nothingDone;
    AdmRc nothingRc;
};
} // namespace

static AdmRc changeNodes(AdmCmdDesc& cmd, const Change<Machine, Node>& given)
{
    Machine machine;
    std::vector<std::string> items, names;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(machine.name), aPatternList(items)})) return rc;
    if (const AdmRc rc = admFindKnownNodes(cmd, items, names)) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        int count = 0;
        if (const AdmRc rc = drmLockMachine(cmd, change, machine)) return rc;
        // The names were resolved before the transaction began, so a node that has disappeared
        // since then is simply skipped.
        for (const std::string& name : names)
            if (const auto node = nodeDirectory.find(name))
                if (const TbRc rc = given.work(cmd, change, machine, *node, count)) return drmReply(cmd, rc);
        // One change is enough for success. Of three nodes, one free, one already here and one on
        // another machine, the first makes count 1; repeating the command leaves it at 0 and gives
        // nothingRc.
        return count ? RC_OK : admRefuse(cmd, given.nothingRc, given.nothingDone, machine.name);
    });
}

static AdmRc defineNodes(AdmCmdDesc& cmd) { return changeNodes(cmd, {addNode, DRM_NO_NODE_ASSOC, RC_EXISTS}); }
static AdmRc deleteNodes(AdmCmdDesc& cmd) { return changeNodes(cmd, {takeNode, DRM_NO_NODE_DISASSOC, RC_NOTFOUND}); }

// ---- Machines of recovery media ------------------------------------------------------------------------------------

static TbRc addMachine(const AdmCmdDesc&, AdmChange& change, const RecoveryMedia& media, const MachineName& machine,
                       int& count)
{
    // Unlike addNode, this does not look for other owners: the pair is the key, so a machine can
    // be on several media.
    if (const TbRc rc = machineMedia.insert(change, {machine.id, media.id})) return rc == tbExists ? tbOk : rc;
    count++;
    change.tell(DRM_MACHINE_ASSOC, machine.name, media.name);
    return tbOk;
}

static TbRc takeMachine(const AdmCmdDesc&, AdmChange& change, const RecoveryMedia& media, const MachineName& machine,
                        int& count)
{
    if (const TbRc rc = machineMedia.remove(change, {machine.id, media.id})) return rc == tbNotFound ? tbOk : rc;
    count++;
    change.tell(DRM_MACHINE_DISASSOC, machine.name, media.name);
    return tbOk;
}

// Expands names and patterns in a single scan. Names left over without a row are reported one by
// one, but the command fails only if nothing was found: with A and B given and only A defined, B
// is reported and A is processed.
static AdmRc findMachines(const AdmCmdDesc& cmd, TmTxnDesc* txn, const std::vector<std::string>& items,
                          std::vector<MachineName>& found)
{
    TbRc rc;
    AdmNames wanted = admNames(items);
    for (const MachineName& row : machineNames.scan(txn, rc))
        if (wanted.fits(row.name)) found.push_back(row);
    if (rc) return drmReply(cmd, rc);
    for (const MachineName& row : found) wanted.names.erase(row.name);
    for (const std::string& name : wanted.names) admReportUnknownName(cmd, DRM_MACHINE_NOT_PROCESSED, name);
    return found.empty() ? admRefuse(cmd, RC_NOTFOUND, DRM_NO_MATCHING_MACHINE) : RC_OK;
}

static AdmRc changeMachines(AdmCmdDesc& cmd, const Change<RecoveryMedia, MachineName>& given)
{
    RecoveryMedia media;
    std::vector<std::string> items;
    if (const AdmRc rc = admOperands(cmd, 2, {aPattern(media.name), aPatternList(items)})) return rc;
    return admChange(cmd, [&](AdmChange& change) {
        int count = 0;
        std::vector<MachineName> found;
        if (const AdmRc rc = drmLockMedia(cmd, change, media)) return rc;
        // The machines are looked up in the same transaction that changes them, after the media
        // are locked.
        if (const AdmRc rc = findMachines(cmd, change, items, found)) return rc;
        for (const MachineName& machine : found)
            if (const TbRc rc = given.work(cmd, change, media, machine, count)) return drmReply(cmd, rc);
        return count ? RC_OK : admRefuse(cmd, given.nothingRc, given.nothingDone, media.name);
    });
}

static AdmRc defineMachines(AdmCmdDesc& cmd)
{
    return changeMachines(cmd, {addMachine, DRM_NO_MACHINE_ASSOC, RC_EXISTS});
}
static AdmRc deleteMachines(AdmCmdDesc& cmd)
{
    return changeMachines(cmd, {takeMachine, DRM_NO_MACHINE_DISASSOC, RC_NOTFOUND});
}

static const AdmCommands commands{{"DEFINE MACHNODEASSOCIATION", defineNodes},
                                  {"DELETE MACHNODEASSOCIATION", deleteNodes},
                                  {"DEFINE RECMEDMACHASSOCIATION", defineMachines},
                                  {"DELETE RECMEDMACHASSOCIATION", deleteMachines}};
