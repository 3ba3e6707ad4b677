// Data for the time after a disaster: the machines that have to be rebuilt, the client nodes that run on them, and the
// media that help to rebuild them. A change locks all of these tables.
#pragma once

#include "accounts/answer.h"
#include "accounts/drmsettings.h"

struct Machine {
    std::uint16_t priority = 50; // the members up to `name` are the key
    std::string building = "NONE", floor = "NONE", room = "NONE";
    std::string name{};
    std::uint32_t id = 0;
    std::uint16_t holdsServer = 0; // 1: this server runs on the machine
    std::string description{};
    std::string instructionsFile{}, characteristicsFile{}; // an administrator's files with the machine's texts
};
extern const Table<Machine> machines;

struct MachineName {
    std::string name{}; // the key
    std::uint32_t id = 0;
};
extern const Table<MachineName> machineNames;

struct MachineLine {
    std::uint32_t machine = 0, number = 0;
    std::string text{};
};
extern const Table<MachineLine> machineCharacteristics, machineInstructions;

struct RecoveryMedia {
    std::string name{}; // the key
    std::uint32_t id = 0;
    std::uint16_t isBoot = 0;
    std::string volumes{}, location{}, description{}, product{}, productInformation{};
    std::uint16_t isOnsite = 1;
};
extern const Table<RecoveryMedia> recoveryMedia;

struct MachineNode { // a node has at most one machine
    std::uint32_t machine = 0, node = 0;
};
extern const Table<MachineNode> machineNodes;

struct MachineMedia {
    std::uint32_t machine = 0, media = 0;
};
extern const Table<MachineMedia> machineMedia;

// Locks all these tables.
[[nodiscard]] LockRc drmLockUniverse(TmTxnDesc* txn, LockMode mode);

// The caller must hold the lock.
[[nodiscard]] TbRc drmFindMachine(TmTxnDesc* txn, const std::string& name, Machine& machine);
[[nodiscard]] TbRc drmNextMachineId(TmTxnDesc* txn, std::uint32_t& id);
[[nodiscard]] TbRc drmNextMediaId(TmTxnDesc* txn, std::uint32_t& id);

[[nodiscard]] AdmAnswer drmDeleteNodeMachAssoc(TmTxnDesc* txn, std::uint32_t node);

// Give the names of a machine's nodes or media, or of a medium's machines, sorted.
[[nodiscard]] TbRc drmNodesOf(TmTxnDesc* txn, std::uint32_t machine, std::vector<std::string>& names);
[[nodiscard]] TbRc drmMediaOf(TmTxnDesc* txn, std::uint32_t machine, std::vector<std::string>& names);
[[nodiscard]] TbRc drmMachinesOf(TmTxnDesc* txn, std::uint32_t media, std::vector<std::string>& names);
