// How queries of the inventory end for the client that asked.
#pragma once

#include "node/node.h"

// The answer with which the query had no more to give; whether it has given anything.
inline int nodeEndQuery(const NodeSession& node, ImRc rc, bool hasAnswered)
{
    switch (rc) {
    case imEnd:
        return hasAnswered ? nodeOk : nodeNotFound;
    case imNoFs:
        return nodeNoFs;
    case imLockConflict:
        return nodeFsLocked;
    default:
        return nodeReasonOf(node, rc);
    }
}
