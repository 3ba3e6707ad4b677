/*
 * Defines the recovery tables and the lookups that join them within the caller's transaction.
 * Machines, nodes and media refer to each other by number through small tables of pairs, so a
 * lookup first collects numbers and then turns them into names. New numbers come from counters
 * kept in drmAttributes. Callers take drmLockUniverse() before they use the other functions;
 * drmDeleteNodeMachAssoc() takes the lock itself.
 */
#include "drm/drm.h"

#include <algorithm>

#include "accounts/accounts.h"

// The first five members form the key, so a machine with a new priority or room is a row with
// another key.
const Table<Machine> machines{"DRM.Machine.Definition",
                              5,
                              {&Machine::priority, &Machine::building, &Machine::floor, &Machine::room, &Machine::name,
                               &Machine::id, &Machine::holdsServer, &Machine::description, &Machine::instructionsFile,
                               &Machine::characteristicsFile, nullptr, nullptr, nullptr, nullptr}};
const Table<MachineName> machineNames{
    "DRM.MachName.MachId", 1, {&MachineName::name, &MachineName::id, nullptr, nullptr}};
const Table<MachineLine> machineCharacteristics{
    "DRM.Mach.Char", 2, {&MachineLine::machine, &MachineLine::number, &MachineLine::text, nullptr, nullptr}};
const Table<MachineLine> machineInstructions{
    "DRM.Rec.Inst", 2, {&MachineLine::machine, &MachineLine::number, &MachineLine::text, nullptr, nullptr}};
const Table<RecoveryMedia> recoveryMedia{
    "DRM.Recov.Media",
    1,
    {&RecoveryMedia::name, &RecoveryMedia::id, &RecoveryMedia::isBoot, &RecoveryMedia::volumes,
     &RecoveryMedia::location, &RecoveryMedia::description, &RecoveryMedia::product, &RecoveryMedia::productInformation,
     &RecoveryMedia::isOnsite, nullptr, nullptr, nullptr, nullptr}};
const Table<MachineNode> machineNodes{
    "DRM.Mach.Node", 2, {&MachineNode::machine, &MachineNode::node, nullptr, nullptr}};
const Table<MachineMedia> machineMedia{
    "DRM.Rm.Mach.Association", 2, {&MachineMedia::machine, &MachineMedia::media, nullptr, nullptr}};

LockRc drmLockUniverse(TmTxnDesc* txn, LockMode mode) { return tmLock(HERE, txn, LockType::machines, 0, {}, mode); }

// The name is the last part of the key and can't be searched for without the parts before it, so
// all rows are read. A failed scan gives its own code, not tbNotFound.
TbRc drmFindMachine(TmTxnDesc* txn, const std::string& name, Machine& machine)
{
    TbRc rc;
    for (const Machine& row : machines.scan(txn, rc)) {
        if (row.name != name) continue;
        machine = row;
        return tbOk;
    }
    return rc ? rc : tbNotFound;
}

// The attribute holds the next number to give out: with 7 stored, the caller gets 7 and 8 is
// stored. If it is missing, the caller gets 1 and 2 is inserted.
static TbRc nextId(TmTxnDesc* txn, const char* name, std::uint32_t& id)
{
    DrmAttribute next{name};
    const TbRc rc = drmAttributes.fetch(txn, next);
    if (rc && rc != tbNotFound) return rc;
    id = rc ? 1 : static_cast<std::uint32_t>(next.value.number());
    next.value = std::uint64_t{id} + 1;
    // `rc` still holds the result of the fetch and decides whether the row is new.
    return rc ? drmAttributes.insert(txn, next) : drmAttributes.replace(txn, next);
}

TbRc drmNextMachineId(TmTxnDesc* txn, std::uint32_t& id) { return nextId(txn, drmNextMachine, id); }
TbRc drmNextMediaId(TmTxnDesc* txn, std::uint32_t& id) { return nextId(txn, drmNextMedia, id); }

AdmAnswer drmDeleteNodeMachAssoc(TmTxnDesc* txn, std::uint32_t node)
{
    if (drmLockUniverse(txn, LockMode::exclusive) != lockGranted) return admLockConflict;
    // The key begins with the machine, so the rows of a node are found only by testing the whole
    // table.
    return admAnswerOfTable(machineNodes.removeIf(txn, [node](const MachineNode& row) { return row.node == node; }));
}

TbRc drmNodesOf(TmTxnDesc* txn, std::uint32_t machine, std::vector<std::string>& names)
{
    TbRc rc;
    for (const MachineNode& row : machineNodes.scan(txn, rc, machine))
        if (const auto node = nodeDirectory.find(row.node)) names.push_back(node->name);
    // The rows are selected by numbers, so the names need sorting.
    std::sort(names.begin(), names.end());
    return rc;
}

TbRc drmMediaOf(TmTxnDesc* txn, std::uint32_t machine, std::vector<std::string>& names)
{
    TbRc rc;
    std::vector<std::uint32_t> ids;
    for (const MachineMedia& row : machineMedia.scan(txn, rc, machine)) ids.push_back(row.media);
    // The second scan uses `rc` as well, so an error of the first must be returned before it is
    // lost.
    if (rc) return rc;
    for (const RecoveryMedia& row : recoveryMedia.scan(txn, rc))
        if (std::find(ids.begin(), ids.end(), row.id) != ids.end()) names.push_back(row.name);
    return rc;
}

TbRc drmMachinesOf(TmTxnDesc* txn, std::uint32_t media, std::vector<std::string>& names)
{
    TbRc rc;
    std::vector<std::uint32_t> ids;
    for (const MachineMedia& row : machineMedia.scan(txn, rc))
        if (row.media == media) ids.push_back(row.machine);
    if (rc) return rc;
    // This table has the name alone as its key, while `machines` is ordered by priority and place
    // first.
    for (const MachineName& row : machineNames.scan(txn, rc))
        if (std::find(ids.begin(), ids.end(), row.id) != ids.end()) names.push_back(row.name);
    return rc;
}
