// The node that a verb names: the session's own, or one whose access rules let this session read some of its objects.
#pragma once

#include <string_view>
#include <vector>

#include "node/nodesession.h"

struct AskedNode {
    std::uint32_t id = 0;
    bool isOwn = true;
    std::vector<AccessRule> rules{}; // rules by which another node lets this session read objects
    bool shows(std::uint32_t fs) const;
};
// Finds the node by its name; without a name it is the session's own. nodeNotFound: the node lets the session read
// nothing. `withoutNode`: the reason that the client expects when no such node exists.
[[nodiscard]] int nodeFindAsked(const NodeSession& session, std::string_view name, AskedNode& asked,
                                NodeReason withoutNode = nodeNotFound);
