// Shared by the migrations of disk pools and of sequential pools, and the thread that begins them.
#pragma once

#include "movement/migration.h"

struct StoragePool;

void bfMigrationEnded(const PoolRun& run, BfRc result); // called after the end of the last process
// Whether nothing is to be migrated. `lowMig`: counts in place of the pool's LOWMIG.
bool bfIsLow(std::int32_t pool, const std::optional<std::uint32_t>& lowMig);

void bfTellMigrationStart(const PoolRun& run, const std::optional<std::uint32_t>& lowMig);
void bfTellMigrationEnd(const PoolRun& run, BfRc rc);

// Migration of a sequential pool.
[[nodiscard]] BfRc bfMigrateVolumes(const MigrationRequest& request, const StoragePool& pool);
