// Shared by the commands on images of file servers: finds the node, checks the rights, and asks the file server.
#pragma once

#include "command/admchange.h"
#include "inventory/imvfs.h"
#include "nas/images/nasfiler.h"
#include "nas/images/nasimage.h"

struct AdmFilerNode {
    NodeUse use{};
    NodeOpen open{};
    std::string name{};
};
// Opens a node that must belong to a file server. The administrator must have rights over it. Errors are reported.
[[nodiscard]] AdmRc admOpenFilerNode(const admCmdDesc& cmd, const std::string& name, AdmFilerNode& node);
[[nodiscard]] AdmRc admAskFiler(const admCmdDesc& cmd, const std::string& node, NasFiler& filer);
// Stores the file server's platform and version in the node's row.
[[nodiscard]] AdmAnswer admNoteFiler(tmTxnDesc* txn, const std::string& node, const NasFiler& filer);

AdmValue aMirrorType(bool& isSnapMirror);

// Reports the result of a process, or why it could not be started.
AdmRc admTellImage(const admCmdDesc& cmd, BfRc rc, const NasWork& work, const std::string& pool);
