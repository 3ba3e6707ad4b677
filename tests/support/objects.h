// Stored objects with all their rows, as they lie there when a client has sent them.
#pragma once

#include <vector>

#include "inventory/im.h"

std::uint32_t addHome(std::uint32_t node); // a filespace, /home; gives its id

// Each gets an id, which it gives, and today's date where it has none. An archive without retention waits for an event.
std::uint64_t store(BackupObject object, std::uint64_t bytes = 0);
std::uint64_t store(ArchiveObject object, std::uint64_t bytes = 0);
std::uint64_t store(SpaceManagedObject object, std::uint64_t bytes);
// The data of such objects of one filespace, together in one transaction: so many bytes each, in the pool BACKUPPOOL.
void storeData(const std::vector<std::uint64_t>& ids, std::uint64_t bytes);
