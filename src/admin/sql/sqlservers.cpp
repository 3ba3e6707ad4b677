// Other servers and their groups as SQL tables.
#include "admin/servers/servers_private.h"
#include "admin/sql/sqlmanaged.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "messages/admin.h"
#include "messages/output.h"

static Message<> yesNo(bool value) { return value ? RESP_YES : RESP_NO; }

int sqlDeclareServers(SqlDb& db)
{
    using Server = const ServerEntry&;
    static const SqlRecords<ServerEntry> servers{
        "SERVERS",
        serverDirectory,
        {{"SERVER_NAME", &ServerEntry::name},
         {"COMMMETH", &ServerEntry::method},
         {"HL_ADDRESS", &ServerEntry::highAddress},
         {"LL_ADDRESS", &ServerEntry::lowAddress},
         {"DESCRIPTION", &ServerEntry::description},
         {"ALLOWREPLACE", [](Server s) { return s.info.mayBeReplaced == 1; }},
         {"NODE_NAME", admNodeNameAt},
         {"LASTACC_TIME", [](Server s) { return s.info.lastAccess; }},
         {"LOCKED", [](Server s) { return s.info.isLocked; }},
         {"COMPRESSION", [](Server s) { return SqlOrdinal{s.compression ? s.compression - 1 : 2}; }},
         {"ARCHDELETE",
          [](Server s) {
              return s.info.mayDeleteArchives ? std::optional(SqlOrdinal{*s.info.mayDeleteArchives}) : std::nullopt;
          }},
         {"URL", &ServerEntry::url},
         {"REG_TIME", &ServerEntry::defined},
         {"REG_ADMIN", &ServerEntry::definedBy},
         {"LASTSESS_RECVD", [](Server s) { return s.info.lastBytesReceived; }},
         {"LASTSESS_SENT", [](Server s) { return s.info.lastBytesSent; }},
         {"LASTSESS_DURATION", [](Server s) { return s.info.lastDurationMs; }},
         {"LASTSESS_IDLEWAIT", [](Server s) { return s.info.lastIdleMs; }},
         {"LASTSESS_COMMWAIT", [](Server s) { return s.info.lastCommMs; }},
         {"LASTSESS_MEDIAWAIT", [](Server s) { return s.info.lastMediaMs; }},
         {"GRACE_DEL_PERIOD", [](Server s) { return s.info.graceDays; }},
         {"PROFILE", sqlProfilesOf<ServerEntry>(CcType::server, &ServerEntry::name)},
         {"SERVER_PWD_SET", [](Server s) { return yesNo(!s.password.empty()); }},
         {"SERVER_PWSET_TIME", &ServerEntry::passwordDate},
         {"SERVER_INVALID_PWC", &ServerEntry::badPasswords},
         {"VVNODE_PWD_SET", [](Server s) { return yesNo(!s.info.nodePassword.empty()); }},
         {"VVNODE_PWSET_TIME", [](Server s) { return s.info.passwordDate; }},
         {"VVNODE_INVALID_PWC", [](Server s) { return s.info.badPasswords; }},
         {"VALIDATEPROTOCOL", [](Server s) { return s.validateProtocol == admValidatesAll ? RESP_ALL : RESP_NO; }}}};
    static const SqlRecords<ServerGroup> groups{
        "SERVER_GROUP",
        serverGroups,
        {{"GROUP_NAME", &ServerGroup::name},
         {"DESCRIPTION", &ServerGroup::description},
         {"CHG_TIME", &ServerGroup::changed},
         {"CHG_ADMIN", &ServerGroup::changedBy},
         {"PROFILE", sqlProfilesOf<ServerGroup>(CcType::serverGroup, &ServerGroup::name)}}};
    static const SqlRecords<ServerGroupMember> members{"GROUP_MEMBER",
                                                       serverGroupMembers,
                                                       {{"GROUP_NAME", &ServerGroupMember::group},
                                                        {"MEMBER_NAME", &ServerGroupMember::member},
                                                        {"CHG_TIME", &ServerGroupMember::changed},
                                                        {"CHG_ADMIN", &ServerGroupMember::changedBy}}};
    return sqlDeclareAll(db, servers, groups, members);
}
