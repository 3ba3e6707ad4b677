// The attributes of a file server, and its file systems that can be backed up now. Each question opens a connection.
#pragma once

#include "nas/ndmp/ndmp.h"

struct NasFiler {
    MoverPointer mover{};
    FilerInfo info{};
    std::vector<FilerFileSystem> systems{}; // without offline file systems

    std::string osLevel() const; // the version of its operating system, with details
    const FilerFileSystem* find(std::string_view name) const;
};
// Asks the file server of this data mover about itself. ndmpFailed: also if it names no file system that can be used.
[[nodiscard]] NdmpRc nasAskFiler(const MoverPointer& mover, NasFiler& filer);
