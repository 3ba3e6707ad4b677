// The plan: the nodes of each schedule, and the next window that each node has to use. Both change in the transaction
// that changes the schedule, so that the plan always fits the schedules.
#pragma once

#include <vector>

#include "command/admanswer.h"
#include "schedule/cstables.h"

// Lock until the transaction ends, as CsLock says: the first for a change of the schedule or of which nodes have it,
// the second for work with one node's window. admLockConflict.
[[nodiscard]] AdmAnswer csLockSchedule(tmTxnDesc* txn, const std::string& domain, const std::string& schedule);
[[nodiscard]] AdmAnswer csLockWindow(tmTxnDesc* txn, const std::string& domain, const std::string& schedule,
                                     std::uint32_t node, bool waits = true);

// Results are TbRc.

// Plans the next window that the node has not used yet, if there is one. `last`: the start of the one that has passed.
[[nodiscard]] int csAddPendingEntry(tmTxnDesc* txn, const Schedule& schedule, std::uint32_t node, Date last = {});
[[nodiscard]] int csRemovePendingEntry(tmTxnDesc* txn, const std::string& domain, const std::string& schedule,
                                       std::uint32_t node);
[[nodiscard]] int csPlanAnew(tmTxnDesc* txn, const Schedule& schedule); // for all nodes of the schedule

// Gives the schedule to nodes. Those that have it already get a new plan, and are not among the added ones.
[[nodiscard]] int csAddAssociations(tmTxnDesc* txn, const Schedule& schedule, const std::vector<std::uint32_t>& nodes,
                                    const std::string& by, std::vector<std::uint32_t>& added);
[[nodiscard]] int csRemoveAssociations(tmTxnDesc* txn, const Schedule& schedule,
                                       const std::vector<std::uint32_t>& nodes, std::vector<std::uint32_t>& removed);
bool csIsActive(tmTxnDesc* txn, const std::string& schedule); // of a command of the server

[[nodiscard]] int csDeleteSchedule(tmTxnDesc* txn, const Schedule& schedule); // with all rows of the schedule

// The names of the active server commands that run with this administrator's rights, or run a script line that the
// administrator has changed since; and of the schedules of a domain that a node has. Both TbRc.
[[nodiscard]] int csFindOwned(tmTxnDesc* txn, const std::string& admin, std::string& found);
[[nodiscard]] int csFindOfNode(tmTxnDesc* txn, std::uint32_t node, const std::string& domain, std::string& found);
// Server commands that run with the administrator's rights keep them under the new name.
[[nodiscard]] AdmAnswer csRenameOwner(tmTxnDesc* txn, const std::string& name, const std::string& newName);

// For a node that has left its last domain: deletes its events, and the address at which it wants to be called.
[[nodiscard]] int csForgetNode(tmTxnDesc* txn, std::uint32_t node); // TbRc

// For policy, which has locked the domain.
[[nodiscard]] AdmAnswer csDeleteNodeAssocs(tmTxnDesc* txn, std::uint32_t node, const std::string& domain);
[[nodiscard]] AdmAnswer csDeleteDomainSchedules(tmTxnDesc* txn, const std::string& domain);
