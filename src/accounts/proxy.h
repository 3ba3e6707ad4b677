// Proxy nodes: nodes that may act for other nodes.
#pragma once

#include "accounts/tables.h"

// Lists the nodes that may act for a target, or the nodes for which an agent may act.
[[nodiscard]] AdmAnswer admProxyPartners(TmTxnDesc* txn, ProxySide side, std::uint32_t node,
                                         std::vector<std::string>& names);
[[nodiscard]] AdmAnswer admCheckProxyNode(TmTxnDesc* txn, std::uint32_t target, std::uint32_t agent, bool& mayAct);
