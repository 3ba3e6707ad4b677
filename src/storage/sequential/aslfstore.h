// Bitfiles that storage agents write. The volumes remain this server's: it chooses them, and what an agent tells about
// them changes nothing before it fits to what the server has given it. One that an agent writes to is in use like any
// other, until the transaction ends; what was written for an aborted one is overwritten by the next.
#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "session/agentmedia.h"
#include "storage/ssactive.h"

class AsTxn;
class AsAgentStore // one bitfile
{
public:
    ~AsAgentStore(); // not closed: the transaction will not commit
    AsAgentStore(const AsAgentStore&) = delete;
    AsAgentStore& operator=(const AsAgentStore&) = delete;

    // With room for so many bytes of data. A refusal leaves the transaction as it was.
    [[nodiscard]] static SsRc open(tmTxnDesc* txn, std::int32_t pool, std::uint64_t id, std::uint64_t size,
                                   std::unique_ptr<AsAgentStore>& store);
    [[nodiscard]] SsRc expect(std::uint64_t size);           // so much more; ssNoSpace
    void count(std::uint64_t bytes) { active.count(bytes); } // for the displays

    const StoragePool& destination() const { return pool; }

    // The volume on which the agent stands and can go on; 0: it needs one.
    std::uint32_t current() const;
    [[nodiscard]] SsRc lend(bool waits, AgentVolume& volume); // the next one
    // Nobody else writes there from now on, or the agent cannot use it. ssVolInUse: it has not been lent. What is only
    // known of a volume when it is in a drive, the agent tells.
    [[nodiscard]] SsRc noteOpened(const AgentVolume& volume, bool isOpen);
    [[nodiscard]] SsRc noteFull(std::uint32_t volume, std::string_view position);
    void noteError(); // of the device, on the last volume: the next transaction gets another one

    // All of it is on the volumes, and the next block belongs at this position. ssInternal: that does not fit.
    [[nodiscard]] SsRc close(std::span<const AgentSegment> parts, std::string_view position, std::uint64_t bytes,
                             SsStored& stored);

private:
    AsAgentStore(tmTxnDesc* txn, const StoragePool& pool, std::uint64_t id);
    SsRc take(const AgentSegment& told, SsStored& stored);
    SsRc noteNew(const AgentVolume& told);

    tmTxnDesc* const txn;
    const StoragePool pool;
    AsTxn& part;
    SsActive active;
    std::uint64_t room = 0;       // bytes that the pool has for more, as far as it was asked
    std::uint64_t unreported = 0; // bytes that it has been asked for so far
};
