// What the commands on images of file servers begin with: the node, the rights over it, and what its file server says.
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
// It must be a file server's, and the administrator one of its owners. Says what is wrong, as the others do.
[[nodiscard]] AdmRc admOpenFilerNode(const admCmdDesc& cmd, const std::string& name, AdmFilerNode& node);
[[nodiscard]] AdmRc admAskFiler(const admCmdDesc& cmd, const std::string& node, NasFiler& filer);
[[nodiscard]] AdmAnswer admNoteFiler(tmTxnDesc* txn, const std::string& node, const NasFiler& filer); // with the node

AdmValue aMirrorType(bool& isSnapMirror);

// How a process has ended, or why it has not begun.
AdmRc admTellImage(const admCmdDesc& cmd, BfRc rc, const NasWork& work, const std::string& pool);
