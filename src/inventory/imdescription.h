// The archives of a node by their descriptions. A node that is sorted so has a row for each description and owner, and
// for each archive an entry below that; object sets have theirs whether the node is sorted or not. All entries of a
// node belong together: whoever changes one holds the node.
#pragma once

#include "inventory/im.h"

// The entries of a node stand in one of two tables. Those of older nodes are in the one that also has the names of the
// archives.
[[nodiscard]] ImRc imIsArchReorged(tmTxnDesc* txn, std::uint32_t node, bool& is);
template <typename Entry> Entry imDescribe(const ArchiveObject& archive, std::uint32_t description); // for either table
inline bool imIsOfSet(const DescribedArchive& entry) { return entry.setType.has_value(); }
inline bool imIsOfSet(const DescribedObject& entry) { return imIsObjectSet(entry.type); }

// Enters an archive under the description that it has. The date is that of a new description.
[[nodiscard]] ImRc imUpdateArchDescription(tmTxnDesc* txn, const ArchiveObject& archive, const Date& date);
// Takes it out. A node that has lost its last archive is no longer sorted. Forced: what is missing is no error.
[[nodiscard]] ImRc imDeleteArchDescriptionEntries(tmTxnDesc* txn, const ArchiveObject& archive, bool isForced);

// For archives that stay: the first one has become the second, by other names, or by another description or owner.
[[nodiscard]] ImRc imRenameDescribed(tmTxnDesc* txn, const ArchiveObject& before, const ArchiveObject& after);
[[nodiscard]] ImRc imMoveDescribed(tmTxnDesc* txn, const ArchiveObject& before, const ArchiveObject& after,
                                   const Date& date);

[[nodiscard]] ImRc imIsArchConverted(tmTxnDesc* txn, std::uint32_t node, bool& is); // whether it is sorted
// Moves the entries to the other of the two tables, or leaves them where they are. The node has only those of object
// sets.
[[nodiscard]] ImRc imReorgSets(tmTxnDesc* txn, std::uint32_t node, bool withNames);
