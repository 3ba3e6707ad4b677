// Space triggers of storage pools: a pool on disks gets a new volume before it is full. Who stores only counts; an
// agent measures the pools that may be full enough, and a background process makes the volumes.
#pragma once

#include <cstdint>
#include <string>

struct SpcPoolTrigger { // acts when both percentages are above 0
    std::uint32_t fullPct = 0, expansionPct = 0;
    std::string prefix{}; // folder and beginning of the names of new volumes
};
// Takes the place of the one before. The one without a pool's name is for all pools that have none of their own.
void spcStgRegisterTrigger(const std::string& pool, const SpcPoolTrigger& trigger);
void spcStgRemoveTrigger(const std::string& pool);
struct StoragePool;
bool spcStgCanGrow(const StoragePool& pool); // on disks, or in files that it may also delete

inline constexpr std::uint64_t spcNoRoom = UINT64_MAX;             // there was none for what came, nor in a next pool
void BfCheckTrigger(const std::string& pool, std::uint64_t bytes); // so many were taken in the pool

[[nodiscard]] int spcStgStart(); // once the volumes are online; 0, or not after a message
void spcStgHalt();               // forgets the triggers
