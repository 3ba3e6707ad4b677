// The attributes of a file server, and its file systems that are online.
#pragma once

#include "nas/ndmp/ndmp.h"

struct NasFiler {
    MoverPointer mover{};
    FilerInfo info{};
    std::vector<FilerFileSystem> systems{};

    std::string osLevel() const; // the version of its operating system, with details
    const FilerFileSystem* find(std::string_view name) const;
};
// Asks the file server of this data mover about itself. ndmpFailed: also if none of its file systems is online.
[[nodiscard]] NdmpRc nasAskFiler(const MoverPointer& mover, NasFiler& filer);
