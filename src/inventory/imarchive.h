// Changes a stored archive at once. Most other changes are only made at the transaction's end; see imchange.h.
#pragma once

#include <optional>
#include <string>

#include "inventory/im.h"

struct ImRequester;

struct ImArchiveUpdate { // fields without a value are not changed
    std::uint64_t id = 0;
    std::optional<std::string> owner{}, info{}, description{};
};
[[nodiscard]] ImRc imUpdateArchive(TmTxnDesc* txn, const ImRequester& requester, const ImArchiveUpdate& change);
