// Tables of contents of backup sets and images, which clients load to look for single files.
#pragma once

#include <memory>

#include "movement/toc/toc.h"
#include "node/node.h"

// Queries of the session's transaction find what is loaded, from now on and nothing else. The places are for answers:
// what stands there lies in a set and in no pool.
[[nodiscard]] int nodeShowContents(NodeSession& node, std::uint32_t handle,
                                   std::unique_ptr<tbHandle>* places = nullptr);
[[nodiscard]] int nodeReasonOfToc(const NodeSession& node, TocRc rc); // which is told
