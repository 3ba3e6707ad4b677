// Tables of contents of object sets, and queries on loaded tables of contents.
#pragma once

#include <cstdint>
#include <memory>

#include "inventory/imtoc.h"

// Find an object set's table of contents, and the object set of a table of contents.
[[nodiscard]] ImRc imGetSetContents(TmTxnDesc* txn, std::uint32_t node, std::uint64_t set, std::uint64_t& contents);
[[nodiscard]] ImRc imGetDescribedSet(TmTxnDesc* txn, std::uint32_t node, std::uint64_t contents, std::uint64_t& set);
[[nodiscard]] ImRc imSetHasContents(TmTxnDesc* txn, std::uint64_t set, bool has); // writes `has` into the set's row
[[nodiscard]] ImRc imForgetContents(TmTxnDesc* txn, std::uint32_t node,
                                    std::uint64_t contents); // called when a table of contents is deleted

// Temporary tables that queries on backups can read instead of the inventory's.
struct ImShownTables : ImTocTables {
    std::unique_ptr<TbHandle> longTexts{}, filespaceNames{};
};
[[nodiscard]] ImRc imCreateShownTables(ImShownTables& tables);
[[nodiscard]] ImRc imAddShownFs(ImShownTables& tables, const Filespace& fs);
// From now on this transaction reads these tables instead of the inventory's.
[[nodiscard]] ImRc imShowTables(TmTxnDesc* txn, const ImShownTables& tables);
