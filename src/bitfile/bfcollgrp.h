// Collocation groups: nodes whose data pools on tapes and the like keep together on the same volumes. A node belongs to
// one at most.
#pragma once

#include <cstdint>
#include <string>

#include "bitfile/bf.h"
#include "db/table.h"
#include "db/tm.h"
#include "kernel/date.h"

struct CollocationGroup {
    std::string name{}; // the key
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
    std::uint32_t node = 0, group = 0; // the node is the key
    Date joined{};
    std::string changedBy{};
};
extern const Table<CollocatedNode> collocatedNodes;

struct CollocationMember { // the same, found by the group
    std::uint32_t group = 0, node = 0;
};
extern const Table<CollocationMember> collocationMembers;

struct LastCollocationGroup {    // one row: ids are given once
    std::string key = "BFGAKEY"; // fixed
    std::uint32_t id = 0;
};
extern const Table<LastCollocationGroup> lastCollocationGroups;

// Whoever reads or changes several of these rows has locked all groups, until his transaction ends. bfLockConflict.
[[nodiscard]] BfRc bfLockCollGrpUniverse(tmTxnDesc* txn, LockMode mode);
[[nodiscard]] BfRc bfAssignCollGrpId(std::uint32_t& id);                        // given once
[[nodiscard]] BfRc bfRemoveNodeFromCollGrp(tmTxnDesc* txn, std::uint32_t node); // also when it is in none
