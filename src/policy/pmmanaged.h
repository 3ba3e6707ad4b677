// Domains that a configuration manager hands out. The managed server takes them over as drafts with all their sets, and
// its nodes keep the rules that are in force there until somebody activates one of the sets.
#pragma once

#include "output/message.h"
#include "policy/pmset.h"
#include "policy/pmverbs.h"

inline constexpr const char* pmConfigManager = "$$CONFIG_MANAGER$$"; // who has changed what came from there

// ---- On the configuration manager ----------------------------------------------------------------------------------

// admNoDomain; admInternal: it could not be read, or the session is lost.
[[nodiscard]] AdmAnswer pmSendManagedDomain(SESSDESC& sess, const std::string& domain);

// ---- On the managed server -----------------------------------------------------------------------------------------

struct ManagedDomain {
    bool isManaged = false; // before the change: it came from the configuration manager
    // After it:
    bool isKept = false; // the old one stays, as nodes need it; what belongs to the new one is not taken
    std::optional<Message<Text>> news{}; // to be told with the domain's name when the changes last
};

// Puts a received domain in the place of the one with its name. All that follows of it is added in the same
// transaction; admNoRow: to something that has not come.
[[nodiscard]] AdmAnswer pmAddManagedDomain(tmTxnDesc* txn, const ReceivedDomain& received, ManagedDomain& state);
[[nodiscard]] AdmAnswer pmAddManagedPolicySet(tmTxnDesc* txn, PolicySet set);
[[nodiscard]] AdmAnswer pmAddManagedMgmtClass(tmTxnDesc* txn, ManagementClass one);
[[nodiscard]] AdmAnswer pmAddManagedCopyGroup(tmTxnDesc* txn, CopyGroup group);

// The configuration manager no longer hands it out.
[[nodiscard]] AdmAnswer pmDeleteManagedDomain(tmTxnDesc* txn, const std::string& domain, ManagedDomain& state);
