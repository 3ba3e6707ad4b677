// A node's archives by description. A node sorted this way has a row for each description and owner, and an entry for
// each archive; object sets always have entries. Changes lock the whole node.
#pragma once

#include "inventory/im.h"

// Whether the node's entries are in the older table, which also has the archives' names.
[[nodiscard]] ImRc imHaveEntriesNames(TmTxnDesc* txn, std::uint32_t node, bool& is);
template <typename Entry> Entry imDescribe(const ArchiveObject& archive, std::uint32_t description); // for both tables
inline bool imIsOfSet(const DescribedArchive& entry) { return entry.setType.has_value(); }
inline bool imIsOfSet(const DescribedObject& entry) { return imIsObjectSet(entry.type); }

// Adds an archive's entry under its description. `date`: the date for a new description.
[[nodiscard]] ImRc imUpdateArchDescription(TmTxnDesc* txn, const ArchiveObject& archive, const Date& date);
// Deletes an archive's entry. With isForced, missing rows are ignored.
[[nodiscard]] ImRc imDeleteArchDescriptionEntries(TmTxnDesc* txn, const ArchiveObject& archive, bool isForced);

// Change an archive's entry: imRenameDescribed after a change of names, imMoveDescribed of the description or owner.
[[nodiscard]] ImRc imRenameDescribed(TmTxnDesc* txn, const ArchiveObject& before, const ArchiveObject& after);
[[nodiscard]] ImRc imMoveDescribed(TmTxnDesc* txn, const ArchiveObject& before, const ArchiveObject& after,
                                   const Date& date);

[[nodiscard]] ImRc imAreArchivesSorted(TmTxnDesc* txn, std::uint32_t node, bool& is); // whether the node is sorted
// Moves a node's entries to the older table (`withNames`) or the newer one. All entries must be of object sets.
[[nodiscard]] ImRc imSortSets(TmTxnDesc* txn, std::uint32_t node, bool withNames);
