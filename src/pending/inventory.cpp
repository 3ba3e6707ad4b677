// What the inventory still lacks.
#include "inventory/im_private.h"
#include "pending/pending.h"

PENDING(int, imUnwrapEncryptionKey, (std::uint32_t, std::string_view, std::string&), -1)
PENDING(ImRc, ImDeleteFsObjects, (const ImFsDeletion&, std::uint32_t, procStatus&), imInternal)
