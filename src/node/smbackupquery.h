// What the questions for backups have in common.
#pragma once

#include "node/node.h"

// Whose backups a verb asks for. Clients that could not read what is there are refused.
[[nodiscard]] int nodeFindBackups(NodeSession& node, std::string_view name, std::uint32_t& id);

// The client is too old for what it has asked for; that is told.
[[nodiscard]] int nodeRefuseOldClient(const NodeSession& node);
