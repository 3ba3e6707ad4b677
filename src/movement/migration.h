// Migration: what lies in a disk pool moves on into its next pool. It begins by itself when the pool is fuller than its
// HIGHMIG, or has no room for somebody, and ends at its LOWMIG.
#pragma once

#include <optional>

#include "movement/poolrun.h"

int bfStartMigration(); // start step; 0, or not after a message
void bfHaltMigration();

struct MigrationRequest : PoolWork {
    std::optional<std::uint32_t> lowMig{}; // instead of the pool's
    bool reclaims = false;                 // first; only of sequential pools
};
// bfMigrating, bfNoNextPool, bfNotRequired, bfNotFound: there is nothing that could move; with `waits` any other result
// tells why not all was done, after a message.
[[nodiscard]] BfRc bfBeginStgPoolMigration(const MigrationRequest& request);

// A pool can have other limits or more room now.
void bfPoolsChanged();
