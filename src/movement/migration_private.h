// Shared by the migrations of disk pools and of sequential pools, and the thread that begins them.
#pragma once

#include "movement/migration.h"

struct StoragePool;

void BfMigrationEnded(const PoolRun& run, BfRc result); // called after the end of the last process

void BfTellMigrationStart(const PoolRun& run, const std::optional<std::uint32_t>& lowMig);
void BfTellMigrationEnd(const PoolRun& run, BfRc rc);

// Migration of a sequential pool.
[[nodiscard]] BfRc BfMigrateVolumes(const MigrationRequest& request, const StoragePool& pool);
