// The policy of a domain as clients ask for it.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "policy/policy.h"

struct PoolPath {              // what the client learns of a storage pool
    bool isLanFree = false;    // the client can reach the pool without this server
    bool hasOwnFormat = false; // only some clients can write the pool's data format
};
using PoolPaths = std::function<PoolPath(const std::string& pool)>;

// The answer to the client, in pieces that each fit into a reply verb. Old clients take only the first piece.
inline constexpr std::size_t pmLargestPiece = 32736;
std::vector<std::string> pmEncodePolicy(const Policy& policy, const PoolPaths& paths);
