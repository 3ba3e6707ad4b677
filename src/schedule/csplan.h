// The plan: the nodes of each schedule, and the next window that each node has to use. Both change in the transaction
// that changes the schedule.
#pragma once

#include <vector>

#include "accounts/answer.h"
#include "schedule/cstables.h"

// Locks that are held until the transaction ends: csLockSchedule for changes of a schedule or of its nodes,
// csLockWindow for work with one node's window. Both return admOk or admLockConflict.
[[nodiscard]] AdmAnswer csLockSchedule(TmTxnDesc* txn, const std::string& domain, const std::string& schedule);
[[nodiscard]] AdmAnswer csLockWindow(TmTxnDesc* txn, const std::string& domain, const std::string& schedule,
                                     std::uint32_t node, bool waits = true);

// Plans the next window that the node has not used yet. `last`: the start of the previous window.
[[nodiscard]] TbRc csAddPendingEntry(TmTxnDesc* txn, const Schedule& schedule, std::uint32_t node, Date last = {});
[[nodiscard]] TbRc csRemovePendingEntry(TmTxnDesc* txn, const std::string& domain, const std::string& schedule,
                                        std::uint32_t node);
[[nodiscard]] TbRc csPlanAnew(TmTxnDesc* txn, const Schedule& schedule);

// Gives the schedule to nodes. Nodes that have it already are not put into `added`.
[[nodiscard]] TbRc csAddAssociations(TmTxnDesc* txn, const Schedule& schedule, const std::vector<std::uint32_t>& nodes,
                                     const std::string& by, std::vector<std::uint32_t>& added);
[[nodiscard]] TbRc csRemoveAssociations(TmTxnDesc* txn, const Schedule& schedule,
                                        const std::vector<std::uint32_t>& nodes, std::vector<std::uint32_t>& removed);
bool csIsActive(TmTxnDesc* txn, const std::string& schedule); // for schedules of server commands

[[nodiscard]] TbRc csDeleteSchedule(TmTxnDesc* txn, const Schedule& schedule);

// Finds the active schedules whose server commands can run only because of this administrator's rights.
[[nodiscard]] TbRc csFindOwned(TmTxnDesc* txn, const std::string& admin, std::string& found);
// Finds the names of the domain's schedules that the node has.
[[nodiscard]] TbRc csFindOfNode(TmTxnDesc* txn, std::uint32_t node, const std::string& domain, std::string& found);
// Called when an administrator is renamed, so that the server commands that run with these rights keep them.
[[nodiscard]] AdmAnswer csRenameOwner(TmTxnDesc* txn, const std::string& name, const std::string& newName);

// For a node that is being removed: deletes its events, and the address at which it wants to be called.
[[nodiscard]] TbRc csForgetNode(TmTxnDesc* txn, std::uint32_t node);

// Delete the node's associations in the domain, or all schedules of the domain. Policy has locked the domain.
[[nodiscard]] AdmAnswer csDeleteNodeAssocs(TmTxnDesc* txn, std::uint32_t node, const std::string& domain);
[[nodiscard]] AdmAnswer csDeleteDomainSchedules(TmTxnDesc* txn, const std::string& domain);
