// The interface through which the bitfile services use the inventory of objects.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>

#include "bitfile/bf.h"

class AuditTables;

struct BfObjectNames {
    std::string node{}, filespace{}, object{}, kind{};
};

class AuditOwners // the inventory's answers during the audit of the database
{
public:
    virtual ~AuditOwners() = default;
    // Whether the object exists. `group`: see imGroupOf.
    virtual bool has(std::uint64_t id, std::uint32_t node, std::uint32_t group) = 0;
    // Finds the node and the group of a bitfile. False: the inventory has none of its objects.
    virtual bool findCluster(std::uint64_t bitfile, std::uint32_t& node, std::uint32_t& group) = 0;
};

class BfInventory // bfNotFound: the inventory does not have the object
{
public:
    virtual ~BfInventory() = default;
    // Whether the inventory has the object. `headerSize`: size of the stored header; 0: not recorded.
    virtual BfRc find(TmTxnDesc* txn, std::uint64_t id, std::uint16_t* headerSize = nullptr) = 0;
    virtual BfRc describe(TmTxnDesc* txn, std::uint64_t id, BfObjectNames& names) = 0;
    virtual bool isActive(TmTxnDesc* txn, std::uint64_t id) = 0; // whether it is the active version of a backup

    // Whether the object may be deleted. bfRetained: no.
    virtual BfRc checkRetention(TmTxnDesc* txn, std::uint64_t id) = 0;
    // The longest remaining retention of these objects in days; 0 also if one of them has no policy.
    virtual BfRc remainingDays(TmTxnDesc* txn, std::span<const std::uint64_t> ids, std::uint16_t& days) = 0;

    // The list of objects that may have lost data. Each change is committed by itself.
    virtual BfRc addSuspect(std::uint64_t id, bool isPossible, bool isMarked) = 0;
    virtual BfRc clearSuspects(const std::function<bool()>& isCancelled) = 0;

    virtual std::unique_ptr<AuditOwners> auditOwners(AuditTables& tables) = 0;
};
BfInventory& bfInventory();
