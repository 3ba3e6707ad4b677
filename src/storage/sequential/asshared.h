// Sequential volumes in a storage agent.
//
//     AsSharedOutput volumes{...};
//     SsStore store;
//     asStoreShared(store, volumes, pool, group);      // then as always: store.room(), store.take()
//     if (SsRc rc = store.close(object)) return rc;    // volumes.written tells where it is
#pragma once

#include <functional>
#include <memory>
#include <vector>

#include "device/pvr.h"
#include "session/agentmedia.h"
#include "storage/sstransfer.h"

struct AsSharedOutput { // the volumes that an agent writes; the open one is kept for the next object
    std::function<SsRc(AgentVolume& row, std::unique_ptr<PvrVolume>& volume)> openNext;
    std::function<void(const AgentVolume& row)> noteFull; // `row.position`: the end of the data
    AgentVolume row{};                                    // the open volume, with the place of the next block
    std::unique_ptr<PvrVolume> volume{};
    std::vector<AgentSegment> written{}; // segments of the last closed object
};
void asStoreShared(SsStore& store, AsSharedOutput& volumes, std::int32_t pool, const SsGroup& group);

// The volume remains valid until the next call.
using AsFindShared = std::function<SsRc(std::uint32_t id, PvrVolume*& volume)>;
std::unique_ptr<SsReader> asReadShared(AsFindShared find, std::vector<AgentSegment> segments, SsFormat format,
                                       const SsGroup& group);

// For the server: finds what an agent needs to read the object. Not ssOk: the agent cannot read the object now.
[[nodiscard]] SsRc asDescribeShared(TmTxnDesc* txn, const SsStored& stored, std::vector<AgentSegment>& segments,
                                    std::vector<AgentVolume>& volumes);
void asNoteReadError(std::uint32_t volume);
