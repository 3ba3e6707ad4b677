// Administrators: the people and programs that give commands.
#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>

#include "accounts/answer.h"
#include "kernel/date.h"

class TmTxnDesc;

inline constexpr const char* serverConsole = "SERVER_CONSOLE"; // the server's own console, without a sign-on

// Notes in a definition that the administrator changes it now.
template <typename Row> void admSign(Row& row, std::string_view administrator)
{
    row.changed = localDate();
    row.changedBy = administrator;
}

struct AdminOpen {
    std::string password; // to be wiped by the caller; empty: none is set
    bool passwordExpired = false;
    Date lastAccess;
    std::string managedBy; // the configuration manager that alone may change the administrator; empty: none
};
// Opens an administrator for a session, and counts a use until admCloseAdmin: a used administrator cannot be removed or
// renamed.
[[nodiscard]] AdmAnswer admOpenAdmin(std::string_view name, AdminOpen& admin);
void admCloseAdmin(std::string_view name);
// Notes a sign-on or a wrong password, in a transaction of its own.
[[nodiscard]] AdmAnswer admUpdateAdminSignOn(std::string_view name, bool success);

[[nodiscard]] AdmAnswer admSetAdminPassword(TmTxnDesc* txn, std::string_view name, std::string_view password);

// Whether only administrators in `names` can sign on with system authority. Call it before an administrator is locked,
// removed or loses this authority. Other transactions that call it wait until this one has ended.
using AdminNames = std::set<std::string, std::less<>>;
[[nodiscard]] AdmAnswer admAreLastSystemAdmins(TmTxnDesc* txn, const AdminNames& names, bool& areLast);

struct AdminRegistration {
    std::string name{}, password{}, contact{}, by{};
    std::string ownedNode{}; // the administrator becomes its owner; empty: none
};
[[nodiscard]] AdmAnswer admRegisterAdmin(TmTxnDesc* txn, const AdminRegistration& admin);

// Rights over a node, as bits; 0: none.
enum NodeAuthority : std::uint16_t { authAccess = 1, authOwner = 2, authPolicy = 4, authSystem = 8 }; // fixed: sent
[[nodiscard]] AdmAnswer admGetNodeAuthority(std::string_view admin, std::uint32_t nodeId, std::uint16_t& authority);

// Checks a class of rights. An empty domain or pool: the unrestricted class.
[[nodiscard]] AdmAnswer admAuthSystem(std::string_view admin);
[[nodiscard]] AdmAnswer admAuthPolicy(std::string_view admin, std::string_view domain = {});
[[nodiscard]] AdmAnswer admAuthAnyPolicy(std::string_view admin);
[[nodiscard]] AdmAnswer admAuthStorage(std::string_view admin, std::string_view pool = {});
[[nodiscard]] AdmAnswer admAuthAnyStorage(std::string_view admin);
[[nodiscard]] AdmAnswer admAuthOperator(std::string_view admin);
[[nodiscard]] AdmAnswer admAuthAnalyst(std::string_view admin);
[[nodiscard]] AdmAnswer admAuthOwner(std::string_view admin, std::string_view node);
