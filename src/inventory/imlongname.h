// High-level names that are too long for their column. Each is stored once in a tree, and the rows have a reference
// instead.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "inventory/im.h"

inline bool imIsLongName(std::string_view high) { return high.size() > imLongestHighName; }
// Clients must not use names that begin like a reference.
inline bool imIsLongNameReference(std::string_view high) { return high.starts_with(imLongNameMark); }

struct ImNameTree {
    TbHandle* parts = nullptr;
    TbHandle* partsById = nullptr;
    std::uint32_t node = 0, fs = 0;
};
[[nodiscard]] ImRc imOpenNameTree(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, ImNameTree& tree);
[[nodiscard]] ImRc imHasLongNames(const ImNameTree& tree, bool& has);

// Replace long names with references, and keep short names. imInsertLongName adds the name, or counts one more use.
[[nodiscard]] ImRc imInsertLongName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high,
                                    std::string& low);
[[nodiscard]] ImRc imResolveLongName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high,
                                     std::string& low); // imNotFound: no object has this name
// Replaces a reference with its names.
[[nodiscard]] ImRc imFetchLongName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high,
                                   std::string& low);
// Ends one use of a name. Does nothing for short names.
[[nodiscard]] ImRc imDeleteLongName(TmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string_view high,
                                    std::string_view low);
std::uint64_t imNameIdOf(std::string_view low);                              // `low`: the low-level name in a reference
void imMakeReference(std::uint64_t id, std::string& high, std::string& low); // replaces the names

// For the temporary tables of tables of contents.
[[nodiscard]] ImRc imInsertLongNameTemp(const ImNameTree& tree, std::string& high, std::string& low);
[[nodiscard]] ImRc imFetchLongNameTemp(const ImNameTree& tree, std::string& high, std::string& low);

std::vector<std::string> imPartsOfName(std::string_view high);

// Converts the name that ends in this part, if an older release has stored it with one part for each directory.
// References to it remain valid.
[[nodiscard]] ImRc imConvertNamePart(const ImNameTree& tree, std::uint64_t id, char delimiter);
