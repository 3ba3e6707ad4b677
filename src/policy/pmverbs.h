// Policy on its way to other machines. A storage agent gets the rules that are in force for a node; a managed server
// gets a domain without its active policy set.
#pragma once

#include "policy/policy.h"

class SmServSess;
struct SmSession;
class Verb;

// ---- To storage agents ---------------------------------------------------------------------------------------------

[[nodiscard]] bool pmSendPolicy(SmSession& sess, const Policy& policy); // false: the session is lost

// Adds a received verb to the policy. The verbs must come in the order of pmSendPolicy. False: do not use the policy.
[[nodiscard]] bool pmTakePolicy(const SmServSess& from, const Verb& verb, Policy& policy);

// ---- To managed servers --------------------------------------------------------------------------------------------

struct PolicyRows { // of one domain, without the set that is in force
    PolicyDomain domain{};
    std::vector<std::string> activePools{};
    std::vector<PolicySet> sets{};
    std::vector<ManagementClass> classes{};
    std::vector<CopyGroup> groups{};
};
[[nodiscard]] bool pmSendRows(SmSession& sess, const PolicyRows& rows); // false: the session is lost

struct ReceivedDomain {
    PolicyDomain domain{};
    std::vector<std::string> activePools{};
};
ReceivedDomain pmReadDomain(const SmServSess& from, const Verb& verb);
PolicySet pmReadSet(const SmServSess& from, const Verb& verb);
ManagementClass pmReadClass(const SmServSess& from, const Verb& verb);
CopyGroup pmReadGroup(const SmServSess& from, const Verb& verb);
