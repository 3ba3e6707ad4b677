// Upgrades the inventory of an older release. Each step commits in portions, can be repeated, and does nothing if there
// is nothing to do.
#pragma once

#include "inventory/im.h"

// Converts groups of backups and the retention of object sets. Must succeed before the inventory is used, since objects
// that others need could be deleted otherwise.
[[nodiscard]] ImRc imUpgrade();

// Deletes the groups that could not be converted, with their objects. Called when data can be deleted. After a failure
// the next start tries again.
ImRc imRemoveOldGroups();
