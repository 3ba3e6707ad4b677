// Policy domains: groups of nodes that are served by the same rules. A node belongs to one domain, which must have an
// active policy set when the node enters it.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "command/admanswer.h"

class tmTxnDesc;

// Starts policy on a server, whose administration runs already: enters the default policy in a new database, then loads
// all active policy into memory. 0, or another value after a message.
int pmInit();
void pmHalt();

// ---- The domains of nodes ------------------------------------------------------------------------------------------

// Put a node into a domain, or take it out. Called in the transaction that registers, changes or removes the node, with
// the node locked. Open sessions can keep the policy of the old domain. admNoDomain; admNoPolicySet: the domain has
// no active set; admLockConflict, ...
[[nodiscard]] AdmAnswer pmAssignNodeDomain(tmTxnDesc* txn, std::uint32_t nodeId, std::string_view domain);
[[nodiscard]] AdmAnswer pmChangeNodeDomain(tmTxnDesc* txn, std::uint32_t nodeId, std::string_view domain);
[[nodiscard]] AdmAnswer pmRemoveNodeDomain(tmTxnDesc* txn, std::uint32_t nodeId); // admNoNode: the node is in no domain

std::string pmDomainNameForNode(std::uint32_t nodeId); // empty: there is no such node

// Routines that delete what other components keep for a node that leaves its domain, or for a domain that is deleted.
struct PmBelongings {
    AdmAnswer (*removeOfMember)(tmTxnDesc* txn, std::uint32_t nodeId, const std::string& domain);
    AdmAnswer (*removeOfDomain)(tmTxnDesc* txn, const std::string& domain);
};
void pmSetBelongings(const PmBelongings* belongings); // at the start
