// What sessions do with file servers: clients ask for their file systems, and describe a backup or a restore that the
// file server is to do, piece by piece. Until that begins, some verbs mean images in place of files.
#pragma once

#include "nas/images/nasfiler.h" // clients have file servers work for them
#include "nas/images/nasimage.h"
#include "node/node.h"

struct NodeFilerWork { // one of both, when it is complete
    std::string nodeName{}, pool{};
    std::uint32_t node = 0;
    NasToc toc = NasToc::no;
    bool isBackup = false;
    NasRestore restore{};
    std::optional<NasBackup> backup{};
    bool isComplete = false;
};

enum FilerReason : int { // fixed: sent
    nodeOtherNode = 23,
    nodeOtherPool = 49,
    nodeNoMover = 50,
    nodeWrongMover = 231,
    nodePlaceInUse = 232,
    nodeFilerAway = 234,
    nodeFilerTooOld = 235,
    nodeNoTocPool = 243,
};

// The node itself, or an administrator who may do everything with it; a refusal is told.
[[nodiscard]] int nodeDemandOwner(const NodeSession& node, const std::string& name);
[[nodiscard]] int nodeAskFiler(const NodeSession& node, const std::string& name, NasFiler& filer);
std::string nodeNameForFilers(const NodeSession& node); // in messages that others share: the session, too
