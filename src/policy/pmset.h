// Changes of policy, in the transaction of the caller, who has locked the domain.
#pragma once

#include <string>

#include "accounts/answer.h"
#include "policy/pmtables.h"

// An import fills this set, which then becomes the active one.
inline constexpr const char* pmImportedSet = "$$ACTIVE$$";

// Locks the domain until the transaction ends, and reads its row. Lock several domains in the order of their names.
[[nodiscard]] AdmAnswer pmLockDomain(TmTxnDesc* txn, std::string_view name, PolicyDomain& domain);

// Records that a change within the domain waits for an activation.
[[nodiscard]] AdmAnswer pmSetPending(TmTxnDesc* txn, PolicyDomain& domain, PmChange change);

[[nodiscard]] AdmAnswer pmGetClassId(TmTxnDesc* txn, const std::string& className, std::uint32_t& id); // or makes an id
// The name of a class, even of a deleted one. Empty: no class ever had this id. Reads a whole table.
std::string pmGetMcName(TmTxnDesc* txn, std::uint32_t classId);

struct PmStamp {
    std::string by{};
    Date date = localDate();
};
// Copy what belongs to the row, not the row itself.
[[nodiscard]] AdmAnswer pmCopyInside(TmTxnDesc* txn, const PolicyDomain& from, const PolicyDomain& to,
                                     const PmStamp& stamp);
[[nodiscard]] AdmAnswer pmCopyInside(TmTxnDesc* txn, const PolicySet& from, const PolicySet& to, const PmStamp& stamp);
[[nodiscard]] AdmAnswer pmCopyInside(TmTxnDesc* txn, const ManagementClass& from, const ManagementClass& to,
                                     const PmStamp& stamp);
// Delete the row with everything that belongs to it.
[[nodiscard]] AdmAnswer pmDelete(TmTxnDesc* txn, const PolicyDomain& domain);
[[nodiscard]] AdmAnswer pmDelete(TmTxnDesc* txn, const PolicySet& set);
[[nodiscard]] AdmAnswer pmDelete(TmTxnDesc* txn, const ManagementClass& one);

// Activates a set that was found valid. admNoRow: its default class is gone.
[[nodiscard]] AdmAnswer pmActivate(TmTxnDesc* txn, PolicyDomain& domain, PolicySet& set, const PmStamp& stamp);
