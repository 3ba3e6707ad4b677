// Routines that the queries on backups share.
#pragma once

#include "node/nodesession.h"

// The id of the node whose backups a verb asks for. nodeClientTooOld: the client may be unable to read some of them.
[[nodiscard]] int nodeFindBackups(NodeSession& session, std::string_view name, std::uint32_t& id);

// Returns nodeClientTooOld, after a message.
[[nodiscard]] int nodeRefuseOldClient(const NodeSession& session);
