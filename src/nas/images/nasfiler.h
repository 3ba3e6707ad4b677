// What a file server says of itself, and which of its file systems can be backed up now. Each question is a connection
// of its own.
#pragma once

#include "nas/ndmp/ndmp.h"

struct NasFiler {
    MoverPointer mover{};
    FilerInfo info{};
    std::vector<FilerFileSystem> systems{}; // those that are offline are left out

    std::string osLevel() const; // with what else it says of that
    const FilerFileSystem* find(std::string_view name) const;
};
// Asks the file server of this data mover about itself. ndmpFailed: it has no file system that can be used, or does not
// tell them.
[[nodiscard]] NdmpRc nasAskFiler(const MoverPointer& mover, NasFiler& filer);
