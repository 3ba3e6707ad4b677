// What the inventory still lacks.
#include "inventory/im_private.h"
#include "pending/pending.h"

PENDING(ImRc, ImDeleteFsObjects, (const ImFsDeletion&, std::uint32_t, procStatus&), imInternal)
