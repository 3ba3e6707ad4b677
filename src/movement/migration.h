// Migration: data moves from a pool into its next pool. It begins automatically when the pool has reached its HIGHMIG
// and ends at its LOWMIG.
#pragma once

#include <optional>

#include "movement/poolrun.h"

int bfStartMigration(); // not 0: it failed, which has been reported
void bfHaltMigration();

struct MigrationRequest : PoolWork {
    std::optional<std::uint32_t> lowMig{}; // in place of the pool's LOWMIG
    bool reclaims = false;                 // reclaims volumes first; only for sequential pools
};
// Begins to migrate a pool. bfMigrating, bfReclaiming: the pool is busy. bfNotRequired, bfNotFound: there is nothing
// to migrate. With `waits` the result also tells why the migration failed, after a message.
[[nodiscard]] BfRc bfBeginStgPoolMigration(const MigrationRequest& request);

// To be called when a pool's definition has changed.
void bfPoolsChanged();
