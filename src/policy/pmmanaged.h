// Policy domains that a configuration manager sends to managed servers. A managed server takes them over as drafts.
#pragma once

#include "accounts/managed.h"
#include "policy/pmset.h"
#include "policy/pmverbs.h"

// ---- On the configuration manager ----------------------------------------------------------------------------------

[[nodiscard]] AdmAnswer pmSendManagedDomain(SmSession& sess, const std::string& domain);

// ---- On the managed server -----------------------------------------------------------------------------------------

// Deletes a domain that has no nodes. A domain that a newer version replaces stays until pmAddManagedDomain.
[[nodiscard]] AdmAnswer pmDeleteManagedDomain(TmTxnDesc* txn, const std::string& domain, CcDeletion reason,
                                              CcFate& fate);

// Add a received domain, or replace the one of the same name, then add its sets, classes and copy groups, all in one
// transaction. admNoRow: the domain, set or class of the new row was not received.
[[nodiscard]] AdmAnswer pmAddManagedDomain(TmTxnDesc* txn, const ReceivedDomain& received);
[[nodiscard]] AdmAnswer pmAddManagedPolicySet(TmTxnDesc* txn, PolicySet set);
[[nodiscard]] AdmAnswer pmAddManagedMgmtClass(TmTxnDesc* txn, ManagementClass one);
[[nodiscard]] AdmAnswer pmAddManagedCopyGroup(TmTxnDesc* txn, CopyGroup group);
