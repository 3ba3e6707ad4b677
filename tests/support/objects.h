// Stored objects with all their rows, as they lie there when a client has sent them.
#pragma once

#include "inventory/im.h"

// Each gets an id, which it gives, and today's date where it has none. An archive without retention waits for an event.
std::uint64_t store(BackupObject object, std::uint64_t bytes = 0);
std::uint64_t store(ArchiveObject object, std::uint64_t bytes = 0);
