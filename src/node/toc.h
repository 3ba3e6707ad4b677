// Tables of contents of backup sets and images, which clients load to look for single files.
#pragma once

#include <memory>

#include "movement/toc/toc.h"
#include "node/nodesession.h"

// Lets queries in the session's transaction find only the objects of the loaded table of contents. `places` gets the
// places of objects that lie in a backup set.
[[nodiscard]] int nodeShowContents(NodeSession& session, std::uint32_t handle,
                                   std::unique_ptr<TbHandle>* places = nullptr);
// Logs an error, and returns the reason to send.
[[nodiscard]] int nodeReasonOfToc(const NodeSession& session, TocRc rc);
