// What the services for bitfiles ask of the inventory, which names the objects whose data they keep.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <string>

#include "bitfile/bf.h"

class AuditTables;

struct BfObjectNames { // as messages show them
    std::string node{}, filespace{}, object{}, kind{};
};

class AuditOwners // what the inventory knows of the objects, while the database is audited
{
public:
    virtual ~AuditOwners() = default;
    // Whether it has one, which lies in this cluster; also when only its entry by id is lost.
    virtual bool has(std::uint64_t id, std::uint32_t node, std::uint32_t group) = 0;
    // Where a bitfile belongs. False: the inventory knows nothing that is in it.
    virtual bool findCluster(std::uint64_t bitfile, std::uint32_t& node, std::uint32_t& group) = 0;
};

class BfInventory // bfNotFound: it has no such object
{
public:
    virtual ~BfInventory() = default;
    // The size is that of its stored header, 0 when nobody has noted it.
    virtual BfRc find(tmTxnDesc* txn, std::uint64_t id, std::uint16_t* headerSize = nullptr) = 0;
    virtual BfRc describe(tmTxnDesc* txn, std::uint64_t id, BfObjectNames& names) = 0;
    virtual bool isActive(tmTxnDesc* txn, std::uint64_t id) = 0; // a backup, and the newest one
    virtual BfRc remove(tmTxnDesc* txn, std::uint64_t id) = 0;   // one of which no data is left

    // bfRetained: it may not be deleted yet, or policy no longer tells.
    virtual BfRc checkRetention(tmTxnDesc* txn, std::uint64_t id) = 0;
    // The most days for which one of these is to be kept from today on; 0 also when policy no longer tells.
    virtual BfRc remainingDays(tmTxnDesc* txn, std::span<const std::uint64_t> ids, std::uint16_t& days) = 0;

    // The list of objects whose data may have been lost. Each in a transaction of its own.
    virtual BfRc addSuspect(std::uint64_t id, bool isPossible, bool isMarked) = 0;
    virtual BfRc clearSuspects(const std::function<bool()>& isCancelled) = 0; // bfCancelled

    virtual std::unique_ptr<AuditOwners> auditOwners(AuditTables& tables) = 0;
};
BfInventory& bfInventory();
