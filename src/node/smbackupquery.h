// Routines that the queries on backups share.
#pragma once

#include "node/node.h"

// The id of the node whose backups a verb asks for. nodeClientTooOld: the client could not read all backups that the
// node may have.
[[nodiscard]] int nodeFindBackups(NodeSession& node, std::string_view name, std::uint32_t& id);

// Answers nodeClientTooOld, after a message.
[[nodiscard]] int nodeRefuseOldClient(const NodeSession& node);
