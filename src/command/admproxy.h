// Which nodes may act for which others.
#pragma once

#include "command/admtables.h"

// The names of those that may act for this node (as a target), or of those that it may act for (as an agent).
[[nodiscard]] AdmAnswer admProxyPartners(tmTxnDesc* txn, ProxySide side, std::uint32_t node,
                                         std::vector<std::string>& names);
[[nodiscard]] AdmAnswer admCheckProxyNode(tmTxnDesc* txn, std::uint32_t target, std::uint32_t agent, bool& mayAct);
