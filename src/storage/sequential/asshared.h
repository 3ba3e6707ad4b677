// Sequential volumes without their rows: a storage agent writes and reads what its server has chosen for it, and the
// server keeps the rows by what the agent tells.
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

struct AsSharedOutput { // one volume after the other; the last one stays open for the next object
    std::function<SsRc(AgentVolume& row, std::unique_ptr<PvrVolume>& volume)> openNext;
    std::function<void(const AgentVolume& row)> noteFull; // with its last position
    AgentVolume row{};                                    // of the open one, with the position of the next block
    std::unique_ptr<PvrVolume> volume{};
    std::vector<AgentSegment> written{}; // of the last object that was closed; it is on its disk
};
void asStoreShared(SsStore& store, AsSharedOutput& volumes, std::int32_t pool, const SsGroup& group);

// The volume is valid until the next call.
using AsFindShared = std::function<SsRc(std::uint32_t id, PvrVolume*& volume)>;
std::unique_ptr<SsReader> asReadShared(AsFindShared find, std::vector<AgentSegment> segments, SsFormat format,
                                       const SsGroup& group);

// For the server, which has the rows: what an agent must know to read the object now. Any answer but ssOk: it cannot.
[[nodiscard]] SsRc asDescribeShared(tmTxnDesc* txn, const SsStored& stored, std::vector<AgentSegment>& segments,
                                    std::vector<AgentVolume>& volumes);
void asNoteReadError(std::uint32_t volume); // that somebody has met
