// Proxy nodes: nodes that may act for other nodes.
#pragma once

#include "command/admtables.h"

// The names of a node's partners: for a target, the nodes that may act for it; for an agent, the nodes for which it may
// act.
[[nodiscard]] AdmAnswer admProxyPartners(tmTxnDesc* txn, ProxySide side, std::uint32_t node,
                                         std::vector<std::string>& names);
[[nodiscard]] AdmAnswer admCheckProxyNode(tmTxnDesc* txn, std::uint32_t target, std::uint32_t agent, bool& mayAct);
