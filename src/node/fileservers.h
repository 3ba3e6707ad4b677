// Work of file servers for client sessions: clients list the file systems of a file server, and describe a backup or a
// restore that it is to do.
#pragma once

#include "nas/images/nasfiler.h"
#include "nas/images/nasimage.h"
#include "node/nodesession.h"

struct NodeFilerWork { // a backup or a restore, as far as the client has described it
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
    nodeNoPool = 48,
    nodeOtherPool = 49,
    nodeImageNotWritten = 49,
    nodeNoMover = 50,
    nodeWrongMover = 231,
    nodePlaceInUse = 232,
    nodeFilerAway = 234,
    nodeFilerTooOld = 235,
    nodeNoTocPool = 243,
};

// Whether the session is the node's own, or its administrator has owner rights.
bool nodeIsOwner(const NodeSession& session, const std::string& name);
// nodeOk if it is so, else nodeMayNotDelete, after a message.
[[nodiscard]] int nodeDemandOwner(const NodeSession& session, const std::string& name);
[[nodiscard]] int nodeAskFiler(const NodeSession& session, const std::string& name, NasFiler& filer);
std::string nodeSessionLabel(const NodeSession& session); // the session, its node and platform
