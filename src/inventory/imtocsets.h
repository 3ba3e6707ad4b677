// Tables of contents of object sets, and how queries see those that are loaded.
#pragma once

#include <cstdint>
#include <memory>

#include "inventory/imtoc.h"

// The stored one of a node's part of a set, and the other way round. imNotFound.
[[nodiscard]] ImRc imGetSetContents(tmTxnDesc* txn, std::uint32_t node, std::uint64_t set, std::uint64_t& contents);
[[nodiscard]] ImRc imGetDescribedSet(tmTxnDesc* txn, std::uint32_t node, std::uint64_t contents, std::uint64_t& set);
[[nodiscard]] ImRc imSetHasContents(tmTxnDesc* txn, std::uint64_t set, bool has); // in the set's own row
[[nodiscard]] ImRc imForgetContents(tmTxnDesc* txn, std::uint32_t node,
                                    std::uint64_t contents); // they are being deleted

// All tables that queries of backups read: also for information that is too long for a row, and to find filespaces.
struct ImShownTables : ImTocTables {
    std::unique_ptr<tbHandle> longTexts{}, filespaceNames{};
};
[[nodiscard]] ImRc imCreateShownTables(ImShownTables& tables);
[[nodiscard]] ImRc imAddShownFs(ImShownTables& tables, const Filespace& fs);
// The transaction sees these from now on, in place of the inventory, and so does every query in it.
[[nodiscard]] ImRc imShowTables(tmTxnDesc* txn, const ImShownTables& tables);
