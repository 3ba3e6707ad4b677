// Upgrades an older release's inventory. Each step commits in portions, and can be repeated, even with nothing to do.
#pragma once

#include "inventory/im.h"

// Converts everything but the groups below. Must succeed before the inventory is used: otherwise objects could be
// deleted that other objects need.
[[nodiscard]] ImRc imUpgrade();

// Deletes unconvertible groups with their objects, once data can be deleted. After a failure the next start retries.
ImRc imRemoveOldGroups();
