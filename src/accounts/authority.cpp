// Administrators' rights. System authority covers every class.
#include "accounts/accounts.h"
#include "accounts/admin.h"
#include "accounts/agentserver.h"
#include "accounts/managed.h"

// The server's console and the configuration manager have all rights.
static bool isBuiltIn(std::string_view name) { return name == serverConsole || name == admConfigManager; }

template <typename Right> static AdmAnswer check(std::string_view name, Right holds)
{
    if (isBuiltIn(name)) return admOk;
    Directory<AdminEntry>::Pointer admin;
    if (const AdmAnswer answer = adminDirectory.look(name, admin)) return answer;
    if (!admin) return admNoAdmin;
    return admin->isSystem || holds(*admin) ? admOk : admNotAuthorized;
}

AdmAnswer admAuthSystem(std::string_view name)
{
    return check(name, [](const AdminEntry&) { return false; });
}

AdmAnswer admAuthPolicy(std::string_view name, std::string_view domain)
{
    return check(name, [domain](const AdminEntry& admin) { return admin.policy.covers(domain); });
}

AdmAnswer admAuthAnyPolicy(std::string_view name)
{
    return check(name, [](const AdminEntry& admin) { return !admin.policy.isEmpty(); });
}

AdmAnswer admAuthStorage(std::string_view name, std::string_view pool)
{
    return check(name, [pool](const AdminEntry& admin) { return admin.storage.covers(pool); });
}

AdmAnswer admAuthAnyStorage(std::string_view name)
{
    return check(name, [](const AdminEntry& admin) { return !admin.storage.isEmpty(); });
}

AdmAnswer admAuthOperator(std::string_view name)
{
    return check(name, [](const AdminEntry& admin) { return admin.isOperator; });
}

AdmAnswer admAuthAnalyst(std::string_view name)
{
    return check(name, [](const AdminEntry& admin) { return admin.isAnalyst; });
}

AdmAnswer admAuthOwner(std::string_view name, std::string_view nodeName)
{
    const AdmAnswer answer = admAuthPolicy(name);
    if (answer != admNotAuthorized) return answer;
    const auto node = nodeDirectory.find(nodeName);
    if (!node) return admNoNode;
    std::uint16_t authority = 0;
    if (const AdmAnswer failed = admGetNodeAuthority(name, node->id, authority)) return failed;
    return authority & (authSystem | authPolicy | authOwner) ? admOk : admNotAuthorized;
}

AdmAnswer admGetNodeAuthority(std::string_view name, std::uint32_t nodeId, std::uint16_t& authority)
{
    authority = isBuiltIn(name) ? authSystem | authPolicy : 0;
    if (authority) return admOk;
    if (AdmRemote* const server = admRemote()) return server->nodeAuthority(name, nodeId, authority);
    const auto admin = adminDirectory.find(name);
    if (!admin) return admNoAdmin;
    const auto node = nodeDirectory.find(nodeId);
    if (admin->isSystem) authority |= authSystem | authPolicy;
    if (node && admin->policy.covers(node->domain)) authority |= authPolicy;
    if (const auto right = admin->nodes.find(nodeId); right != admin->nodes.end())
        authority |= right->second ? authOwner : authAccess;
    return admOk;
}
