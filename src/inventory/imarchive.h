// What clients change in their stored archives at once. Most changes wait for the end of the transaction; see
// imchange.h.
#pragma once

#include <optional>
#include <string>

#include "inventory/im.h"

struct ImRequester;

struct ImArchiveUpdate { // what is not given stays
    std::uint64_t id = 0;
    std::optional<std::string> owner{}, info{}, description{};
};
[[nodiscard]] ImRc imUpdateArchive(tmTxnDesc* txn, const ImRequester& requester, const ImArchiveUpdate& change);
