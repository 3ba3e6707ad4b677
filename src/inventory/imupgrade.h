// What an inventory of an older release needs before it can be used. Each step commits in pieces and can be repeated;
// one that finds nothing to do does nothing.
#pragma once

#include "inventory/im.h"

// Before anybody uses the inventory: backups get their groups from the old tables, object sets their retention. When it
// fails, nobody may use the inventory, or objects would be deleted that others need.
[[nodiscard]] ImRc imUpgrade();

// Once data can be deleted: the groups that had no place in the new tables go with their objects. What is left after a
// failure waits for the next start.
ImRc imRemoveOldGroups();
