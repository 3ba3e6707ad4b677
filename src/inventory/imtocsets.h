// Tables of contents of object sets, and queries on loaded tables.
#pragma once

#include <cstdint>
#include <memory>

#include "inventory/imtoc.h"

// Find the table of contents of a node's part of a set, and the set of a table of contents. imNotFound.
[[nodiscard]] ImRc imGetSetContents(tmTxnDesc* txn, std::uint32_t node, std::uint64_t set, std::uint64_t& contents);
[[nodiscard]] ImRc imGetDescribedSet(tmTxnDesc* txn, std::uint32_t node, std::uint64_t contents, std::uint64_t& set);
[[nodiscard]] ImRc imSetHasContents(tmTxnDesc* txn, std::uint64_t set, bool has); // notes it in the set's row
[[nodiscard]] ImRc imForgetContents(tmTxnDesc* txn, std::uint32_t node,
                                    std::uint64_t contents); // called when a table of contents is deleted

// All tables read by queries on backups, including those for long texts and names of filespaces.
struct ImShownTables : ImTocTables {
    std::unique_ptr<tbHandle> longTexts{}, filespaceNames{};
};
[[nodiscard]] ImRc imCreateShownTables(ImShownTables& tables);
[[nodiscard]] ImRc imAddShownFs(ImShownTables& tables, const Filespace& fs);
// From now on all queries in this transaction use these tables instead of the inventory.
[[nodiscard]] ImRc imShowTables(tmTxnDesc* txn, const ImShownTables& tables);
