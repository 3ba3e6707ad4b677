// Policy domains: groups of nodes that are served by the same rules.
#pragma once

#include <cstdint>
#include <string>

#include "accounts/answer.h"

class TmTxnDesc;

// Starts policy on a server, whose administration runs already. 0, or another value after a message.
int pmInit();
void pmHalt();

// Takes a node out of its domain, in the transaction that removes the node, with the node locked. admNoNode: the node
// is in no domain.
[[nodiscard]] AdmAnswer pmRemoveNodeDomain(TmTxnDesc* txn, std::uint32_t nodeId);

std::string pmDomainNameForNode(std::uint32_t nodeId);

// Routines that delete what other components keep for a node that leaves its domain, or for a domain that is deleted.
struct PmBelongings {
    AdmAnswer (*removeOfMember)(TmTxnDesc* txn, std::uint32_t nodeId, const std::string& domain);
    AdmAnswer (*removeOfDomain)(TmTxnDesc* txn, const std::string& domain);
};
void pmSetBelongings(const PmBelongings* belongings);
