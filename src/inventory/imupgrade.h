// Upgrades an older release's inventory. Each step can be repeated.
#pragma once

#include "inventory/im.h"

// Converts what can be converted. Must succeed before the inventory is used.
[[nodiscard]] ImRc imUpgrade();

// Deletes the groups that could not be converted, and their objects that are in no other group.
ImRc imRemoveOldGroups();
