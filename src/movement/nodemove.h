// The data of some nodes moves off the volumes of a sequential pool: to another pool, or to other volumes of this one.
#pragma once

#include <map>
#include <set>

#include "movement/poolrun.h"

struct NodeMoveRequest : PoolWork {
    std::string target{};
    std::map<std::uint32_t, std::set<std::uint32_t>> nodes{}; // by node: the groups to move, see imGroupOf; none: all
    std::uint32_t processes = 1;                              // at most
    bool rebuilds = true;
};
// Begins to move the data. bfMovingNodes: one of the nodes is being moved already. bfRestoring: the pool is being
// restored. bfNotFound: no volume has data of the nodes; in a copy pool, only readable ones count. With `waits` the
// result is that of the whole run.
[[nodiscard]] BfRc bfBeginMoveNodeData(const NodeMoveRequest& request);
