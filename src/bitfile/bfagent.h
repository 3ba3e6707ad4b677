// Objects that a storage agent writes or reads for its client, on volumes that this server reaches, too. The server
// decides where they lie and keeps their rows as those of all others; what moves the data fills this interface.
#pragma once

#include <string>

#include "bitfile/bf.h"
#include "storage/sstransfer.h"

class AsAgentStore;
struct StoragePool;

struct BfAgentObject {                  // on its way into a bitfile
    std::uint64_t bitfile = 0;          // the id of its first object
    bool isFirst = true, isLast = true; // there
    std::uint32_t node = 0, group = 0;
    std::span<const std::byte> header{}; // what is stored in front of the client's data
};

class BfAgent
{
public:
    virtual ~BfAgent() = default;
    virtual const std::string& name() const = 0;
    virtual bool canWrite() const = 0; // false: it did not get to the volumes, whatever its paths say
    // It takes the object from its client and writes it behind those that are in the bitfile already; so many bytes
    // with its header. After a failure the transaction can only be aborted.
    [[nodiscard]] virtual BfRc store(AsAgentStore& store, const BfAgentObject& object, std::uint64_t& bytes) = 0;
    // All of the bitfile is on its volumes: so many bytes of data.
    [[nodiscard]] virtual BfRc close(AsAgentStore& store, std::uint64_t bytes, SsStored& stored) = 0;
};

enum class BfObstacle { none, noPool, disk, retention, copies, noPath };
// Why agents cannot write to a pool by themselves: only to the one that policy names, and only if nobody else has to
// write, too. The pool has its name.
[[nodiscard]] BfObstacle bfFindObstacle(tmTxnDesc* txn, const std::string& agent, bool hasActivePools,
                                        StoragePool& pool);

// As bfCreate. None: the agent cannot write where the object belongs, and has ended what it was writing. `isTaken`
// tells whether it was asked to store the object.
[[nodiscard]] std::optional<BfRc> bfCreateByAgent(BfSession& session, tmTxnDesc* txn, const BfNewObject& object,
                                                  std::span<const std::byte> header, BfAgent& agent, bool& isTaken);
