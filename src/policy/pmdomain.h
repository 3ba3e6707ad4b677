// Policy domains: groups of nodes that are served by the same rules.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "command/admanswer.h"

class TmTxnDesc;

// Starts policy on a server, whose administration runs already. 0, or another value after a message.
int pmInit();
void pmHalt();

// Put a node into a domain, or take it out. Called in the transaction that registers, changes or removes the node, with
// the node locked. admNoDomain; admNoPolicySet: the domain has no active set; admLockConflict, ...
[[nodiscard]] AdmAnswer pmAssignNodeDomain(TmTxnDesc* txn, std::uint32_t nodeId, std::string_view domain);
[[nodiscard]] AdmAnswer pmChangeNodeDomain(TmTxnDesc* txn, std::uint32_t nodeId, std::string_view domain);
[[nodiscard]] AdmAnswer pmRemoveNodeDomain(TmTxnDesc* txn, std::uint32_t nodeId); // admNoNode: the node is in no domain

std::string pmDomainNameForNode(std::uint32_t nodeId);

// Routines that delete what other components keep for a node that leaves its domain, or for a domain that is deleted.
struct PmBelongings {
    AdmAnswer (*removeOfMember)(TmTxnDesc* txn, std::uint32_t nodeId, const std::string& domain);
    AdmAnswer (*removeOfDomain)(TmTxnDesc* txn, const std::string& domain);
};
void pmSetBelongings(const PmBelongings* belongings);
