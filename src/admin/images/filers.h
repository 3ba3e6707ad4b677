// Shared by the commands on file servers.
#pragma once

#include "command/change.h"
#include "inventory/imvfs.h"
#include "nas/images/nasfiler.h"
#include "nas/images/nasimage.h"

struct AdmFilerNode {
    NodeUse use{};
    NodeOpen open{};
    std::string name{};
};
// Opens the node of a file server, if the administrator has rights over it. Errors are reported.
[[nodiscard]] AdmRc admOpenFilerNode(const AdmCmdDesc& cmd, const std::string& name, AdmFilerNode& node);
[[nodiscard]] AdmRc admAskFiler(const AdmCmdDesc& cmd, const std::string& node, NasFiler& filer);
// Stores the file server's platform and version in the node's row.
[[nodiscard]] AdmAnswer admNoteFiler(TmTxnDesc* txn, const std::string& node, const NasFiler& filer);

AdmValue aMirrorType(bool& isSnapMirror);

// Reports why a process has failed or could not be started.
AdmRc admTellImage(const AdmCmdDesc& cmd, BfRc rc, const NasWork& work, const std::string& pool);
