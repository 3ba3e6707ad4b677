// Reclamation: sequential volumes on which little is still wanted are written anew elsewhere, without deleted files, so
// that they become free.
#pragma once

#include <optional>

#include "movement/poolrun.h"

struct ReclamationRequest : PoolWork {
    std::uint32_t threshold = 0;                 // percent of a volume that is not wanted any more; 0: as the pool says
    std::optional<std::uint32_t> offsiteLimit{}; // so many offsite volumes at most; null: as the pool says
};
// bfReclaiming or bfMigrating, bfNotFound: no volume is that empty. bfNotReclaimed: the pool never is. bfDeleting: a
// filespace is being deleted. With `waits` any other result tells why not all was done, after a message.
[[nodiscard]] BfRc bfBeginStgPoolReclamation(const ReclamationRequest& request);
