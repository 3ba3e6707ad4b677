// Verbs that name a node: mostly the session's own. Another one is there for this session as far as access rules of its
// owners let it read something.
#pragma once

#include <string_view>
#include <vector>

#include "node/node.h"

struct AskedNode {
    std::uint32_t id = 0;
    bool isOwn = true;
    std::vector<AccessRule> rules{}; // of another one, for this session
    bool shows(std::uint32_t fs) const;
};
// Without a name it is the session's own. nodeNotFound: it lets the session read nothing. Without such a node clients
// expect that, too, or another reason from some verbs.
[[nodiscard]] int nodeFindAsked(const NodeSession& node, std::string_view name, AskedNode& asked,
                                NodeReason withoutNode = nodeNotFound);
