// High-level names that are too long for their column. They stand in a tree, once however many objects have them, and
// the rows have a reference in their place. All names keep every byte, whatever it is.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "inventory/im.h"

inline bool imIsLongName(std::string_view high) { return high.size() > imLongestHighName; }
// No client may give an object such a name.
inline bool imIsLongNameReference(std::string_view high) { return high.starts_with(imLongNameMark); }

struct ImNameTree { // of a filespace
    tbHandle* parts = nullptr;
    tbHandle* partsById = nullptr;
    std::uint32_t node = 0, fs = 0;
};
[[nodiscard]] ImRc imOpenNameTree(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, ImNameTree& tree);
[[nodiscard]] ImRc HasLongNames(const ImNameTree& tree, bool& has);

// These put the reference in place of a long name, and leave others alone. The first one counts a use of the name.
[[nodiscard]] ImRc ImInsertLongName(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high,
                                    std::string& low);
[[nodiscard]] ImRc ImResolveLongName(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high,
                                     std::string& low); // imNotFound: no object has the name
// Puts the names in place of a reference. imNotFound: the tree has lost them.
[[nodiscard]] ImRc ImFetchLongName(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string& high,
                                   std::string& low);
// Gives a use back; names that are no reference need none. imNotFound, as above.
[[nodiscard]] ImRc ImDeleteLongName(tmTxnDesc* txn, std::uint32_t node, std::uint32_t fs, std::string_view high,
                                    std::string_view low);
std::uint64_t imNameIdOf(std::string_view low);                              // of a reference; 0: it is none
void imMakeReference(std::uint64_t id, std::string& high, std::string& low); // in place of the names

// On the tables of one who reads a table of contents.
[[nodiscard]] ImRc ImInsertLongNameTemp(const ImNameTree& tree, std::string& high, std::string& low);
[[nodiscard]] ImRc ImFetchLongNameTemp(const ImNameTree& tree, std::string& high, std::string& low);

// How the tree has a high-level name; the low-level one follows.
std::vector<std::string> imPartsOfName(std::string_view high);
// The names that end in a part of the tree.
[[nodiscard]] ImRc SetName(const ImNameTree& tree, std::uint64_t id, std::string& high, std::string& low);

// Older releases had a part for each directory. This brings the names that end in such a part, or only ran through it,
// into the present form; references to them stay good. A part with others below it waits for the last of these. The
// delimiter is the filespace's.
[[nodiscard]] ImRc imConvertNamePart(const ImNameTree& tree, std::uint64_t id, char delimiter);
