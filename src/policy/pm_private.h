// Parts that only the files of this folder use.
#pragma once

#include <string_view>

#include "accounts/accounts.h"
#include "policy/pmdomain.h"
#include "policy/policy.h"

// Takes the lock exclusively until the transaction ends. admOk or admLockConflict.
[[nodiscard]] AdmAnswer pmLock(TmTxnDesc* txn, LockType lock, std::string_view name = {});

extern Directory<Policy> policyDirectory; // all domains, also those without an active set
[[nodiscard]] TbRc pmLoadPolicy(TmTxnDesc* txn);

[[nodiscard]] TbRc pmInstall(TmTxnDesc* txn); // the default policy of a new server

extern const PmBelongings* pmBelongings;
