// Bitfiles written by storage agents. A lent volume stays claimed until the transaction ends.
#pragma once

#include <memory>
#include <span>
#include <string_view>

#include "device/pvr.h"
#include "session/agentmedia.h"
#include "storage/ssactive.h"

class AsTxn;
class AsAgentStore
{
public:
    ~AsAgentStore(); // without close() the transaction cannot commit
    AsAgentStore(const AsAgentStore&) = delete;
    AsAgentStore& operator=(const AsAgentStore&) = delete;

    // After an error the transaction can go on without the bitfile. `sources`: volumes that are read meanwhile, and so
    // cannot be written.
    [[nodiscard]] static SsRc open(TmTxnDesc* txn, std::int32_t pool, std::uint64_t id, std::uint64_t size,
                                   std::unique_ptr<AsAgentStore>& store, std::span<const AgentVolume> sources = {});
    [[nodiscard]] SsRc expect(std::uint64_t size);           // reserves space for more bytes
    void count(std::uint64_t bytes) { active.count(bytes); } // for displays

    const StoragePool& destination() const { return pool; }

    // 0: the agent needs another volume.
    std::uint32_t current() const;
    [[nodiscard]] SsRc lend(bool waits, AgentVolume& volume);
    // Notes that the agent has opened the volume, or why it cannot use it. ssVolInUse: the volume is not lent.
    [[nodiscard]] SsRc noteOpened(const AgentVolume& volume, PvrRc failure);
    [[nodiscard]] SsRc noteFull(std::uint32_t volume, std::string_view position);
    void noteError(); // a device error: later transactions use other volumes

    // Ends the bitfile that the agent wrote in `parts`. `position`: the next block's place. ssInternal: wrong report.
    [[nodiscard]] SsRc close(std::span<const AgentSegment> parts, std::string_view position, std::uint64_t bytes,
                             SsStored& stored);

private:
    AsAgentStore(TmTxnDesc* txn, const StoragePool& pool, std::uint64_t id);
    SsRc take(const AgentSegment& told, SsStored& stored);
    SsRc noteNew(const AgentVolume& told);

    TmTxnDesc* const txn;
    const StoragePool pool;
    AsTxn& part;
    SsActive active;
    std::uint64_t room = 0;       // reserved bytes that are still unused
    std::uint64_t unreported = 0; // bytes of the bitfile, which the volumes' rows do not include before close()
};
