// Policy domains: groups of nodes that are served by the same rules. Every node belongs to one of them, which must have
// an active policy set by then. A domain knows how many nodes it has.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "command/admanswer.h"

class tmTxnDesc;

// Start step of a server, after its administration: enters the default policy in a new database, then keeps all active
// policy in memory. 0, or the cause has been told.
int pmInit();
void pmHalt();

// ---- The domains of nodes ------------------------------------------------------------------------------------------

// Whoever registers, changes or removes a node does it with the node locked, calls one of these in the same transaction
// and then tells that the node has changed. Everybody sees the new domain when that commits; sessions that are open
// keep the policy with which they began. admNoDomain, admNoPolicySet: it was never activated; admLockConflict, ...
[[nodiscard]] AdmAnswer pmAssignNodeDomain(tmTxnDesc* txn, std::uint32_t nodeId, std::string_view domain);
[[nodiscard]] AdmAnswer pmChangeNodeDomain(tmTxnDesc* txn, std::uint32_t nodeId, std::string_view domain);
[[nodiscard]] AdmAnswer pmRemoveNodeDomain(tmTxnDesc* txn, std::uint32_t nodeId); // admNoNode: it is in none

std::string pmDomainNameForNode(std::uint32_t nodeId); // empty: there is no such node

// What lies above policy and belongs to a domain, or to a node as its member, goes in the same transaction.
struct PmBelongings {
    AdmAnswer (*removeOfMember)(tmTxnDesc* txn, std::uint32_t nodeId, const std::string& domain);
    AdmAnswer (*removeOfDomain)(tmTxnDesc* txn, const std::string& domain);
};
void pmSetBelongings(const PmBelongings* belongings); // at the start

// ---- Domains -------------------------------------------------------------------------------------------------------

bool pmDomainExists(std::string_view domain);
