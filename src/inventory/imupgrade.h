// Upgrades the inventory of an older release. Each step commits in portions, can be repeated, and does nothing if there
// is nothing to do.
#pragma once

#include "inventory/im.h"

// Converts groups of backups and the retention of object sets. Must succeed before the inventory is used: otherwise
// objects could be deleted that other objects need.
[[nodiscard]] ImRc imUpgrade();

// Deletes the groups that could not be converted, with their objects. Called when data can be deleted. After a failure
// the next start tries again.
ImRc imRemoveOldGroups();
