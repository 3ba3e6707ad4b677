// Space triggers of storage pools: a pool gets new volumes before it is full.
#pragma once

#include <cstdint>
#include <string>

#include "storage/ss.h"

struct SpcPoolTrigger { // active if both percentages are above 0
    std::uint32_t fullPct = 0, expansionPct = 0;
    std::string prefix{}; // for disk pools: directory and beginning of the new volumes' names
};
// Replaces an earlier trigger. With an empty `pool` the trigger is for all pools without a trigger of their own.
void spcStgRegisterTrigger(const std::string& pool, const SpcPoolTrigger& trigger);
void spcStgRemoveTrigger(const std::string& pool);
bool spcStgCanGrow(const StoragePool& pool); // disk pools, and file pools neither shared nor under retention

inline constexpr std::uint64_t spcNoRoom = UINT64_MAX; // given as `bytes` when a store has found no space
void spcStgCheckTrigger(const std::string& pool, std::uint64_t bytes); // counts bytes stored in the pool
// For an object that has found no room in the pool: waits while its trigger makes volumes. ssNoSpace: it makes none, or
// the disk cannot hold the object. The caller holds no mutex.
[[nodiscard]] SsRc spcStgAwaitVolume(TmTxnDesc* txn, std::int32_t pool, std::uint64_t size);

[[nodiscard]] int spcStgStart(); // called when the volumes are online; not 0: failed, with a message
void spcStgHalt();               // also forgets the triggers
