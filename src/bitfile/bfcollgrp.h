// Collocation groups: nodes whose data sequential pools keep on the same volumes. A node belongs to at most one group.
#pragma once

#include <cstdint>
#include <string>

#include "bitfile/bf.h"
#include "db/table.h"
#include "db/tm.h"
#include "kernel/date.h"

struct CollocationGroup {
    std::string name{};
    std::uint32_t id = 0;
    std::string description{};
    Date changed{};
    std::string changedBy{};
};
extern const Table<CollocationGroup> collocationGroups;

struct CollocationGroupName {
    std::uint32_t id = 0;
    std::string name{};
};
extern const Table<CollocationGroupName> collocationGroupNames;

struct CollocatedNode {
    std::uint32_t node = 0, group = 0;
    Date joined{};
    std::string changedBy{};
};
extern const Table<CollocatedNode> collocatedNodes;

struct CollocationMember { // a node's membership; the key begins with the group
    std::uint32_t group = 0, node = 0;
};
extern const Table<CollocationMember> collocationMembers;

struct LastCollocationGroup {    // a single row with the last id
    std::string key = "BFGAKEY"; // fixed
    std::uint32_t id = 0;
};
extern const Table<LastCollocationGroup> lastCollocationGroups;

// Locks all groups until the transaction ends.
[[nodiscard]] BfRc bfLockCollGrpUniverse(TmTxnDesc* txn, LockMode mode);
[[nodiscard]] BfRc bfAssignCollGrpId(std::uint32_t& id);                        // never reused
[[nodiscard]] BfRc bfRemoveNodeFromCollGrp(TmTxnDesc* txn, std::uint32_t node); // bfOk also for a node without group
