// Stored objects with all their rows, as a client leaves them.
#pragma once

#include <vector>

#include "inventory/im.h"

std::uint32_t addHome(std::uint32_t node); // adds the filespace /home; returns its id

// Stores an object's rows and returns its new id.
std::uint64_t store(BackupObject object, std::uint64_t bytes = 0);
std::uint64_t store(ArchiveObject object, std::uint64_t bytes = 0);
std::uint64_t store(SpaceManagedObject object, std::uint64_t bytes);
// Stores the data of objects from store(): so many bytes for each, in the pool BACKUPPOOL.
void storeData(const std::vector<std::uint64_t>& ids, std::uint64_t bytes);
