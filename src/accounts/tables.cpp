// Defines the tables of the administration, so that each database gets them.
#include "accounts/tables.h"

const TableBase serverAttributes{"Administrative.Attributes", {30, 1, 0}};

const Table<Node> nodes{"Nodes",
                        1,
                        {&Node::name,
                         &Node::id,
                         &Node::platform,
                         &Node::contact,
                         &Node::registeredBy,
                         &Node::password,
                         &Node::cipher,
                         &Node::passwordDate,
                         &Node::badPasswords,
                         &Node::isLocked,
                         &Node::compression,
                         &Node::mayDeleteArchives,
                         &Node::mayDeleteBackups,
                         &Node::type,
                         &Node::lastAccess,
                         &Node::registered,
                         &Node::passwordDays,
                         &Node::conversionState,
                         &Node::optionSet,
                         &Node::aggregates,
                         &Node::url,
                         &Node::lastMethod,
                         &Node::lastBytesReceived,
                         &Node::lastBytesSent,
                         &Node::lastDurationMs,
                         &Node::lastIdleMs,
                         &Node::lastCommMs,
                         &Node::lastMediaMs,
                         &Node::clientVersion,
                         &Node::clientRelease,
                         &Node::clientLevel,
                         &Node::clientSublevel,
                         &Node::osLevel,
                         &Node::clientType,
                         &Node::keepsMountPoint,
                         &Node::maxMountPoints,
                         &Node::autoFsRename,
                         &Node::validateProtocol,
                         &Node::txnGroupMax,
                         &Node::writePath,
                         &Node::readPath,
                         &Node::sessionsByServerOnly,
                         &Node::highAddress,
                         &Node::lowAddress,
                         &Node::hasSubfiles,
                         &Node::cancelledOwner,
                         &Node::key,
                         &Node::sessionCounters,
                         &Node::aggregateSize,
                         &Node::lockedUntil}};

const Table<DomainMember> domainMembers{"Policy.Domain.Members", 1, {&DomainMember::node, &DomainMember::domain}};

const Table<Administrator> administrators{
    "Administrators",
    1,
    {&Administrator::name, &Administrator::id, &Administrator::contact, &Administrator::password,
     &Administrator::cipher, &Administrator::passwordDate, &Administrator::lastAccess, &Administrator::isLocked,
     &Administrator::badPasswords, &Administrator::registered, &Administrator::registeredBy,
     &Administrator::lockedUntil}};

static const TableColumn<ClassHolder> classColumns[]{&ClassHolder::admin, &ClassHolder::granted,
                                                     &ClassHolder::grantedBy, nullptr, nullptr};
const Table<ClassHolder> systemAdmins{"System.Administrators", 1, classColumns};
const Table<ClassHolder> analystAdmins{"Analyst.Administrators", 1, classColumns};
const Table<ClassHolder> operatorAdmins{"Operator.Administrators", 1, classColumns};

static const TableColumn<ScopedHolder> scopedColumns[]{
    &ScopedHolder::admin, &ScopedHolder::scope, &ScopedHolder::granted, &ScopedHolder::grantedBy, nullptr, nullptr};
const Table<ScopedHolder> policyAdmins{"Policy.Administrators", 2, scopedColumns};
const Table<ScopedHolder> storageAdmins{"Storage.Administrators", 2, scopedColumns};

const Table<NodeHolder> clientAdmins{
    "Client.Administrators",
    2,
    {&NodeHolder::admin, &NodeHolder::node, &NodeHolder::kind, &NodeHolder::granted, &NodeHolder::grantedBy, nullptr}};

const Table<NodeAddress> nodeAddresses{"Extended.Attrs",
                                       2,
                                       {&NodeAddress::kind, &NodeAddress::node, &NodeAddress::hostName,
                                        &NodeAddress::hostAddress, &NodeAddress::guid, nullptr, nullptr, nullptr}};
const Table<AdminPasswordDays> adminPasswordDays{"Extended.Attrs",
                                                 2,
                                                 {&AdminPasswordDays::kind, &AdminPasswordDays::admin,
                                                  &AdminPasswordDays::days, nullptr, nullptr, nullptr, nullptr,
                                                  nullptr}};

static const TableColumn<EmailAddress> emailColumns[]{&EmailAddress::id, &EmailAddress::address, &EmailAddress::one};
const Table<EmailAddress> nodeEmails{"Node.Emails", 2, emailColumns};
const Table<EmailAddress> adminEmails{"Admin.Emails", 2, emailColumns};

const Table<ProxyNode> proxyNodes{"Proxynode.Associations",
                                  3,
                                  {&ProxyNode::side, &ProxyNode::node, &ProxyNode::other, &ProxyNode::granted,
                                   &ProxyNode::grantedBy, nullptr, nullptr}};

const Table<NodeGroup> nodeGroups{
    "Node.Groups",
    2,
    {&NodeGroup::name, &NodeGroup::node, &NodeGroup::description, &NodeGroup::changed, &NodeGroup::changedBy}};

const Table<OptionSet> optionSets{"Client.Optionset",
                                  1,
                                  {&OptionSet::name, &OptionSet::id, &OptionSet::description, &OptionSet::changedBy,
                                   &OptionSet::changed, nullptr, nullptr, nullptr}};
const Table<ClientOption> clientOptions{"Clientopt.Members",
                                        3,
                                        {&ClientOption::set, &ClientOption::name, &ClientOption::number, nullptr,
                                         &ClientOption::value, &ClientOption::isForced, &ClientOption::changedBy,
                                         &ClientOption::changed, nullptr}};

const Table<ServerConnect> serverConnects{"Server.Connect",
                                          1,
                                          {&ServerConnect::name,
                                           &ServerConnect::method,
                                           &ServerConnect::highAddress,
                                           &ServerConnect::lowAddress,
                                           &ServerConnect::password,
                                           &ServerConnect::passwordDate,
                                           &ServerConnect::badPasswords,
                                           &ServerConnect::definedBy,
                                           &ServerConnect::defined,
                                           &ServerConnect::changedBy,
                                           &ServerConnect::changed,
                                           &ServerConnect::url,
                                           &ServerConnect::description,
                                           &ServerConnect::key,
                                           &ServerConnect::cipher,
                                           nullptr,
                                           &ServerConnect::compression,
                                           nullptr,
                                           &ServerConnect::version,
                                           &ServerConnect::release,
                                           &ServerConnect::level,
                                           &ServerConnect::sublevel,
                                           nullptr,
                                           &ServerConnect::validateProtocol,
                                           &ServerConnect::roles,
                                           &ServerConnect::functions,
                                           nullptr,
                                           nullptr}};

const Table<ServerInfo> serverInfos{"Server.Connect.Info",
                                    1,
                                    {&ServerInfo::name,
                                     &ServerInfo::id,
                                     &ServerInfo::nodeName,
                                     &ServerInfo::nodePassword,
                                     &ServerInfo::passwordDate,
                                     &ServerInfo::badPasswords,
                                     &ServerInfo::graceDays,
                                     &ServerInfo::cipher,
                                     &ServerInfo::resets,
                                     &ServerInfo::mayDeleteArchives,
                                     &ServerInfo::nodeKey,
                                     nullptr,
                                     &ServerInfo::lastAccess,
                                     &ServerInfo::lastBytesReceived,
                                     &ServerInfo::lastBytesSent,
                                     &ServerInfo::lastDurationMs,
                                     &ServerInfo::lastIdleMs,
                                     &ServerInfo::lastCommMs,
                                     &ServerInfo::lastMediaMs,
                                     nullptr,
                                     &ServerInfo::isLocked,
                                     &ServerInfo::mayBeReplaced,
                                     nullptr,
                                     nullptr,
                                     nullptr,
                                     nullptr,
                                     nullptr}};

const Table<LogEntry> activityLog{"Activity.Log",
                                  2,
                                  {&LogEntry::date, &LogEntry::sequence, &LogEntry::number, &LogEntry::text,
                                   &LogEntry::origin, &LogEntry::peerSession, &LogEntry::severity, &LogEntry::node,
                                   &LogEntry::owner, &LogEntry::schedule, &LogEntry::domain, nullptr, &LogEntry::server,
                                   &LogEntry::session, &LogEntry::process, nullptr, nullptr, nullptr, nullptr}};

using Summary = ActivitySummary;
const Table<ActivitySummary> activitySummaries{
    "Activity.Summary",
    2,
    {&Summary::start,       &Summary::sequence,         &Summary::end,       &Summary::number,    &Summary::activity,
     &Summary::entity,      &Summary::examined,         &Summary::affected,  &Summary::failed,    &Summary::bytes,
     &Summary::idleSeconds, &Summary::mediaWaitSeconds, &Summary::processes, &Summary::hasFailed, &Summary::method,
     &Summary::address,     &Summary::schedule,         &Summary::volume,    &Summary::library,   &Summary::drive,
     &Summary::lastUse,     &Summary::commWaitSeconds}};

const Table<EventRule> serverEventRules{"Server.Eventrules",
                                        2,
                                        {&EventRule::date, &EventRule::sequence, &EventRule::receiver,
                                         &EventRule::event, &EventRule::operation, &EventRule::partner, nullptr,
                                         nullptr, nullptr}};
const Table<EventRule> clientEventRules{"Client.Eventrules",
                                        2,
                                        {&EventRule::date, &EventRule::sequence, &EventRule::partner,
                                         &EventRule::receiver, &EventRule::event, &EventRule::operation, nullptr,
                                         nullptr, nullptr, nullptr}};

const Table<StoredCommand> storedCommands{"Stored.Commands",
                                          2,
                                          {&StoredCommand::script, &StoredCommand::line, &StoredCommand::text,
                                           &StoredCommand::changed, &StoredCommand::changedBy}};

static const TableBase others[] = {
    {"Server.Eventvectors", {2, 1, 0}}, {"Server.Information", {8, 1, 0}},
    {"Server.Group", {7, 1, 0}},        {"Server.Group.Assocation", {7, 2, 0}}, // misspelled so in every database
    {"NFSExport", {2, 2, 0}},           {"NA.Disk", {9, 2, 0}},
};

// ---- Hidden columns ------------------------------------------------------------------------------------------------

static const bool areHidden = [] {
    for (const int column : {1, 16})
        tbHideColumn(serverAttributes.name, column); // the columns of the server's key and of its password
    return nodes.hide(&Node::password, &Node::key) && administrators.hide(&Administrator::password) &&
           serverConnects.hide(&ServerConnect::password, &ServerConnect::key) &&
           serverInfos.hide(&ServerInfo::nodePassword, &ServerInfo::nodeKey) &&
           storedCommands.hide(&StoredCommand::text);
}();
