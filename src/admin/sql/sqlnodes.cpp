// Nodes and node groups as SQL tables.
#include "accounts/accounts.h"
#include "accounts/email.h"
#include "accounts/node.h"
#include "accounts/proxy.h"
#include "accounts/settings.h"
#include "admin/sqlcatalog.h"
#include "admin/sqltables.h"
#include "bitfile/bfcollgrp.h"

// ---- Values --------------------------------------------------------------------------------------------------------

template <std::uint8_t Node::*field, const auto& words> static const char* word(const Node& node)
{
    return words[node.*field];
}
static constexpr const char *pathWords[] = {"ANY", "LAN", "LANFREE"}, *protocolWords[] = {"NO", "DATAONLY", "ALL"};

static const char* typeWord(const Node& node)
{
    return node.type == NodeType::client ? "CLIENT" : node.type == NodeType::server ? "SERVER" : "NAS";
}

static SqlOrdinal compression(const Node& node) { return {node.compression ? node.compression - 1 : 2}; }

template <std::uint32_t Node::*partMs> static double shareOfSession(const Node& node)
{
    return node.lastDurationMs ? node.*partMs * 100.0 / node.lastDurationMs : 0;
}

template <std::optional<Date> Node::*date> static Date dateOrRegistration(const Node& node)
{
    return (node.*date).value_or(node.registered);
}

static std::uint32_t passwordDays(const Node& node)
{
    return node.passwordDays.value_or(admGetSettings().passwordDays);
}

// ---- Values from other tables --------------------------------------------------------------------------------------

template <std::string NodeAddress::*field> static std::string address(const Node& node, SqlMore& more)
{
    NodeAddress found{.node = node.name};
    const TbRc rc = nodeAddresses.fetch(more.txn, found);
    more.hasFailed |= rc && rc != tbNotFound;
    return found.*field;
}

static constexpr std::size_t roomForNames = 512;

template <ProxySide side> static std::string partners(const Node& node, SqlMore& more)
{
    std::vector<std::string> names;
    more.hasFailed |= admProxyPartners(more.txn, side, node.id, names) != admOk;
    return sqlNameList(names, roomForNames);
}

static std::string emails(const Node& node, SqlMore& more)
{
    std::vector<std::string> addresses;
    more.hasFailed |= admGetEmailAddrs(more.txn, nodeEmails, node.id, addresses) != admOk;
    return sqlNameList(addresses, roomForNames);
}

static std::string collocationGroup(const Node& node, SqlMore& more)
{
    CollocatedNode member{node.id};
    CollocationGroupName group;
    TbRc rc = collocatedNodes.fetch(more.txn, member);
    group.id = member.group;
    if (!rc) rc = collocationGroupNames.fetch(more.txn, group);
    more.hasFailed |= rc && rc != tbNotFound;
    return group.name;
}

// ---- Groups --------------------------------------------------------------------------------------------------------

namespace
{
struct MemberRow : NodeGroup {
    std::string member{};
};

// Gives a row for each member, and one row for a group without members.
class MemberReader final : public SqlReader<MemberRow>
{
public:
    explicit MemberReader(TmTxnDesc* txn) : rows(txn, nodeGroups) {}
    int reset(const SqlFrom& from) override
    {
        isAtEnd = isAlone = false;
        return rows.reset(from);
    }
    int next(const MemberRow*& row) override
    {
        row = &made;
        while (!isAtEnd) {
            const NodeGroup* stored = nullptr;
            const int rc = rows.next(stored);
            if (rc < 0) return rc;
            isAtEnd = rc == sqlEnd;
            if (!isAtEnd && stored->node) {
                isAlone = false;
                made = {group, admNodeNameForId(stored->node)};
                return sqlOk;
            }
            const bool wasAlone = isAlone;
            made = {group};
            isAlone = !isAtEnd;
            if (isAlone) group = *stored;
            if (wasAlone) return sqlOk;
        }
        return sqlEnd;
    }

private:
    SqlTableReader<NodeGroup> rows; // each group, followed by its members
    NodeGroup group;
    MemberRow made;
    bool isAlone = false; // no member of the group was found yet
    bool isAtEnd = false;
};
} // namespace

// ---- The tables ----------------------------------------------------------------------------------------------------

int sqlDeclareNodes(SqlDb& db)
{
    static const SqlRecords<Node> nodeRows{
        "NODES",
        nodeDirectory,
        {{"NODE_NAME", &Node::name},
         {"PLATFORM_NAME", &Node::platform},
         {"DOMAIN_NAME", &Node::domain},
         {"PWSET_TIME", dateOrRegistration<&Node::passwordDate>},
         {"INVALID_PW_COUNT", &Node::badPasswords},
         {"CONTACT", &Node::contact},
         {"COMPRESSION", compression},
         {"ARCHDELETE", &Node::mayDeleteArchives},
         {"BACKDELETE", &Node::mayDeleteBackups},
         {"LOCKED", admIsLocked<Node>},
         {"LASTACC_TIME", dateOrRegistration<&Node::lastAccess>},
         {"REG_TIME", &Node::registered},
         {"REG_ADMIN", &Node::registeredBy},
         {"LASTSESS_COMMMETH", &Node::lastMethod},
         {"LASTSESS_RECVD", &Node::lastBytesReceived},
         {"LASTSESS_SENT", &Node::lastBytesSent},
         {"LASTSESS_DURATION", [](const Node& n) { return n.lastDurationMs / 1000.0; }},
         {"LASTSESS_IDLEWAIT", shareOfSession<&Node::lastIdleMs>},
         {"LASTSESS_COMMWAIT", shareOfSession<&Node::lastCommMs>},
         {"LASTSESS_MEDIAWAIT", shareOfSession<&Node::lastMediaMs>},
         {"CLIENT_VERSION", &Node::clientVersion},
         {"CLIENT_RELEASE", &Node::clientRelease},
         {"CLIENT_LEVEL", &Node::clientLevel},
         {"CLIENT_SUBLEVEL", &Node::clientSublevel},
         {"CLIENT_OS_LEVEL", &Node::osLevel},
         {"OPTION_SET", &Node::optionSet},
         {"AGGREGATION", &Node::aggregates},
         {"URL", &Node::url},
         {"NODETYPE", typeWord},
         {"PASSEXP", passwordDays},
         {"KEEP_MP", &Node::keepsMountPoint},
         {"MAX_MP_ALLOWED", &Node::maxMountPoints},
         {"AUTO_FS_RENAME", [](const Node& n) { return SqlOrdinal{n.autoFsRename}; }},
         {"VALIDATEPROTOCOL", word<&Node::validateProtocol, protocolWords>},
         {"TCP_NAME", address<&NodeAddress::hostName>},
         {"TCP_ADDRESS", address<&NodeAddress::hostAddress>},
         {"GUID", address<&NodeAddress::guid>},
         {"TXNGROUPMAX", &Node::txnGroupMax},
         {"DATAWRITEPATH", word<&Node::writePath, pathWords>},
         {"DATAREADPATH", word<&Node::readPath, pathWords>},
         {"SESSION_INITIATION", [](const Node& n) { return n.sessionsByServerOnly ? "SERVERONLY" : "CLIENTORSERVER"; }},
         {"CLIENT_HLA", &Node::highAddress},
         {"CLIENT_LLA", &Node::lowAddress},
         {"COLLOCGROUP_NAME", collocationGroup},
         {"PROXY_TARGET", partners<ProxySide::agent>},
         {"PROXY_AGENT", partners<ProxySide::target>},
         {"EMAIL_ADDRESS", emails}}};
    static const SqlRecords<MemberRow> groups{"NODEGROUP",
                                              [](TmTxnDesc* txn) { return std::make_unique<MemberReader>(txn); },
                                              {{"NODEGROUP_NAME", &NodeGroup::name},
                                               {"DESCRIPTION", &NodeGroup::description},
                                               {"CHG_TIME", &NodeGroup::changed},
                                               {"CHG_ADMIN", &NodeGroup::changedBy},
                                               {"NODE_NAME", &MemberRow::member}}};
    return sqlDeclareAll(db, nodeRows, groups);
}
