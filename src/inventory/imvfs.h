// A virtual filespace names a path on a network file server. The filespace of the same name has the path's backups.
#pragma once

#include <set>
#include <string>
#include <vector>

#include "inventory/imfs.h"

inline constexpr std::size_t imLongestVfsName = 64, imLongestPath = 1024;

// Defines a virtual filespace. imMappingExists: another one has the same path.
[[nodiscard]] ImRc imDefineVirtualFSMapping(TmTxnDesc* txn, const VirtualFilespace& vfs);

struct ImVfsChange { // fields without a value are not changed
    std::optional<std::string> fsName{}, path{};
    ImPath pathType = ImPath::text;
};
// Changes a virtual filespace. imMappingExists: this or another virtual filespace has the path already.
[[nodiscard]] ImRc imUpdateVirtualFSMapping(TmTxnDesc* txn, std::uint32_t node, const std::string& name,
                                            const ImVfsChange& change);
// Deletes a virtual filespace. imHasFs: there is a filespace with its backups.
[[nodiscard]] ImRc imDeleteVirtualFsMapping(TmTxnDesc* txn, std::uint32_t node, const std::string& name);
// Renames only the virtual filespace; imUpdateFsName also renames the filespace with its backups.
[[nodiscard]] ImRc renameVFSName(TmTxnDesc* txn, std::uint32_t node, const std::string& name,
                                 const std::string& newName);
// Frees a name by renaming the filespace or virtual filespace that has it. The new name is not in `avoided`. Commits at
// once.
[[nodiscard]] ImRc imAutoRenameVirtualFSMapping(std::uint32_t node, const std::string& name,
                                                const std::set<std::string>& avoided, std::string& newName);

[[nodiscard]] ImRc getVFSEntry(TmTxnDesc* txn, std::uint32_t node, const std::string& name, VirtualFilespace& vfs);
[[nodiscard]] ImRc imGetVfsList(TmTxnDesc* txn, std::uint32_t node, const ImPattern& pattern,
                                std::vector<VirtualFilespace>& list);
