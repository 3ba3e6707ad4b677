/*
 * Asks a data mover's file server for its attributes and file systems over one NDMP session, and
 * keeps the systems that have a name and are online.
 */
#include "nas/images/nasfiler.h"

#include <algorithm>

std::string NasFiler::osLevel() const
{
    // Two parts of 64 characters, with blank and parentheses, make 131, so the last cut drops
    // three.
    static constexpr std::size_t longest = 128, longestPart = 64;
    std::string level = info.osLevel.substr(0, longestPart);
    if (!info.osDetail.empty()) level += " (" + info.osDetail.substr(0, longestPart) + ")";
    return level.substr(0, longest);
}

// The pointer leads into `systems` and lasts only until that vector changes.
const FilerFileSystem* NasFiler::find(std::string_view name) const
{
    const auto found =
        std::find_if(systems.begin(), systems.end(), [name](const FilerFileSystem& one) { return one.name == name; });
    return found == systems.end() ? nullptr : &*found;
}

NdmpRc nasAskFiler(const MoverPointer& mover, NasFiler& filer)
{
    filer = {mover};
    NdmpSession session;
    if (const NdmpRc rc = session.open(*mover)) return rc;
    if (session.getNasInfo(filer.info) != ndmpOk || session.listFileSystems(filer.systems) != ndmpOk) return ndmpFailed;
    std::erase_if(filer.systems, [](const FilerFileSystem& one) { return one.name.empty() || one.isOffline; });
    return filer.systems.empty() ? ndmpFailed : ndmpOk;
}
