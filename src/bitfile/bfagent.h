// Objects that a storage agent writes for its client, on volumes that this server can access.
#pragma once

#include <string>

#include "bitfile/bf.h"
#include "storage/sstransfer.h"

class AsAgentStore;
struct StoragePool;

struct BfAgentObject {                  // an object that is added to a bitfile
    std::uint64_t bitfile = 0;          // the id of its first object
    bool isFirst = true, isLast = true; // in the bitfile
    std::uint32_t node = 0, group = 0;
    std::span<const std::byte> header{}; // stored in front of the client's data
};

class BfAgent
{
public:
    virtual ~BfAgent() = default;
    virtual const std::string& name() const = 0;
    virtual bool canWrite() const = 0; // false: the agent could not access the volumes
    // Receives the object from the client and appends it to the bitfile; `bytes` gets its size with the header.
    // After a failure the transaction can only be aborted.
    [[nodiscard]] virtual BfRc store(AsAgentStore& store, const BfAgentObject& object, std::uint64_t& bytes) = 0;
    // Ends the bitfile, which has `bytes` bytes of data. Afterwards all of them are on the volumes.
    [[nodiscard]] virtual BfRc close(AsAgentStore& store, std::uint64_t bytes, SsStored& stored) = 0;
};

enum class BfObstacle { none, noPool, disk, retention, copies, noPath };
// Tells why a storage agent cannot write to a pool itself. `pool` has the pool's name, and gets the other fields.
[[nodiscard]] BfObstacle bfFindObstacle(TmTxnDesc* txn, const std::string& agent, StoragePool& pool);

// Like bfCreate, but the storage agent writes the object. Null: the agent cannot do this, and the caller uses bfCreate.
// `isTaken`: the agent was asked to store the object.
[[nodiscard]] std::optional<BfRc> bfCreateByAgent(BfSession& session, TmTxnDesc* txn, const BfNewObject& object,
                                                  std::span<const std::byte> header, BfAgent& agent, bool& isTaken);
