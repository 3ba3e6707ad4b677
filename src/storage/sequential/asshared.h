// Sequential volumes in a storage agent. The server chooses them, and updates their rows when the agent reports.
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

// Opens the volume with this id, unless it is open. It remains valid until the next call.
using AsFindShared = std::function<SsRc(std::uint32_t id, PvrVolume*& volume)>;
std::unique_ptr<SsReader> asReadShared(AsFindShared find, std::vector<AgentSegment> segments, SsFormat format,
                                       const SsGroup& group);

// For the server: describes the object's volumes and segments for an agent. Not ssOk: the agent cannot read it now.
[[nodiscard]] SsRc asDescribeShared(tmTxnDesc* txn, const SsStored& stored, std::vector<AgentSegment>& segments,
                                    std::vector<AgentVolume>& volumes);
void asNoteReadError(std::uint32_t volume);
