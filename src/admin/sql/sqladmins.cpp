// Administrators as an SQL table.
#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/email.h"
#include "accounts/settings.h"
#include "admin/sql/sqlmanaged.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "messages/admin.h"
#include "messages/output.h"
#include "output/outmsg.h"

// Declares the ADMINS table over the administrator directory. Plain columns point at fields of an
// entry, while others go through small functions, some of them templates that take the field or a
// flag so that one body serves several columns. Lists of names are joined within a fixed room for
// each column. Email addresses are read through the transaction of the query, and a failure there
// is reported through SqlMore.
template <bool AdminEntry::*field> static Message<> holds(const AdminEntry& admin)
{
    return admin.*field ? RESP_YES : RESP_NO;
}

template <AdminScope AdminEntry::*field> static std::string scope(const AdminEntry& admin)
{
    constexpr std::size_t room = 100;
    const AdminScope& held = admin.*field;
    // An unrestricted scope wins over any names it may also hold; an empty one shows the word for
    // no, so the column is never blank.
    if (held.all || held.isEmpty()) return outGetMsgText(held.all ? RESP_ALL : RESP_NO);
    return sqlNameList({held.names.begin(), held.names.end()}, room);
}

template <bool owned> static std::string nodesOf(const AdminEntry& admin)
{
    constexpr std::size_t room = 500;
    std::vector<std::string> names;
    // Nodes are held by id, so the name is looked up for each row; an id that the directory no
    // longer finds is left out.
    for (const auto& [id, isOwner] : admin.nodes)
        if (const auto node = nodeDirectory.find(id); node && isOwner == owned) names.push_back(node->name);
    std::sort(names.begin(), names.end());
    return sqlNameList(names, room);
}

static std::string emails(const AdminEntry& admin, SqlMore& more)
{
    constexpr std::size_t room = 512;
    std::vector<std::string> addresses;
    // Combined with |= so that a failure noted earlier is not wiped out by a later success. The
    // list is still built from whatever addresses were read.
    more.hasFailed |= admGetEmailAddrs(more.txn, adminEmails, admin.id, addresses) != admOk;
    return sqlNameList(addresses, room);
}

int sqlDeclareAdmins(SqlDb& db)
{
    static const SqlRecords<AdminEntry> admins{
        "ADMINS",
        adminDirectory,
        {{"ADMIN_NAME", &AdminEntry::name},
         {"LASTACC_TIME", &AdminEntry::lastAccess},
         {"PWSET_TIME", &AdminEntry::passwordDate},
         {"CONTACT", &AdminEntry::contact},
         {"LOCKED", admIsLocked<AdminEntry>},
         {"INVALID_PW_COUNT", &AdminEntry::badPasswords},
         {"SYSTEM_PRIV", holds<&AdminEntry::isSystem>},
         {"POLICY_PRIV", scope<&AdminEntry::policy>},
         {"STORAGE_PRIV", scope<&AdminEntry::storage>},
         {"ANALYST_PRIV", holds<&AdminEntry::isAnalyst>},
         {"OPERATOR_PRIV", holds<&AdminEntry::isOperator>},
         {"CLIENT_ACCESS", nodesOf<false>},
         {"CLIENT_OWNER", nodesOf<true>},
         {"REG_TIME", &AdminEntry::registered},
         {"REG_ADMIN", &AdminEntry::registeredBy},
         {"PROFILE", sqlProfilesOf<AdminEntry>(CcType::administrator, &AdminEntry::name)},
         {"PASSEXP", [](const AdminEntry& a) { return a.passwordDays.value_or(admGetSettings().passwordDays); }},
         {"EMAIL_ADDRESS", emails}}};
    return admins.declare(db);
}
