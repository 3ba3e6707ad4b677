// Virtual filespaces: names for paths on a network file server, under which their backups are kept. While such a name
// is defined, no filespace of the node can be in its way, nor the other way round.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "inventory/imfs.h"

inline constexpr std::size_t imLongestVfsName = 64, imLongestPath = 1024;

// imNameTaken: by another one, or by a filespace; imMappingExists: of the same path; imNoName, imNameTooLong, ...
[[nodiscard]] ImRc imDefineVirtualFSMapping(tmTxnDesc* txn, const VirtualFilespace& vfs);

struct ImVfsChange { // what is not given stays
    std::optional<std::string> fsName{}, path{};
    ImPath pathType = ImPath::text; // of a path that is given
};
// imMappingExists: also when nothing would change; imNoMapping.
[[nodiscard]] ImRc imUpdateVirtualFSMapping(tmTxnDesc* txn, std::uint32_t node, const std::string& name,
                                            const ImVfsChange& change);
// imHasFs: there are backups of the path; imNoMapping.
[[nodiscard]] ImRc imDeleteVirtualFsMapping(tmTxnDesc* txn, std::uint32_t node, const std::string& name);
// imNoMapping, imNameTaken, imNameTooLong.
[[nodiscard]] ImRc RenameVFSName(tmTxnDesc* txn, std::uint32_t node, const std::string& name,
                                 const std::string& newName);
// Makes a name free for others, in a transaction of its own: the filespace or the mapping that has it gets a number
// behind it, and never one of the names to avoid.
[[nodiscard]] ImRc imAutoRenameVirtualFSMapping(std::uint32_t node, const std::string& name,
                                                const std::set<std::string>& avoided, std::string& newName);

[[nodiscard]] ImRc GetVFSEntry(tmTxnDesc* txn, std::uint32_t node, const std::string& name,
                               VirtualFilespace& vfs); // imNotFound
[[nodiscard]] ImRc imGetVfsList(tmTxnDesc* txn, std::uint32_t node, const ImPattern& pattern,
                                std::vector<VirtualFilespace>& list);
