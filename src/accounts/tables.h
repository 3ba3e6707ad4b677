// The tables of the administration.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "accounts/node.h"
#include "db/table.h"
#include "kernel/date.h"

struct Node {
    std::string name{};
    std::uint32_t id = 0;
    std::string platform{}, contact{}, registeredBy{};
    std::string password{}; // encrypted, with the id as the seed
    std::uint8_t cipher = 0;
    std::optional<Date> passwordDate{};
    std::uint16_t badPasswords = 0;
    bool isLocked = false;
    std::uint8_t compression = 0;
    bool mayDeleteArchives = true, mayDeleteBackups = false;
    NodeType type = NodeType::client;
    std::optional<Date> lastAccess{};
    Date registered{};
    std::optional<std::uint16_t> passwordDays{}; // null: the server's setting; 0: it never expires
    std::uint16_t conversionState = 0;
    std::string optionSet{};
    bool aggregates = true;
    std::string url{}, lastMethod{};
    std::uint64_t lastBytesReceived = 0, lastBytesSent = 0;
    std::uint32_t lastDurationMs = 0, lastIdleMs = 0, lastCommMs = 0, lastMediaMs = 0;
    std::uint16_t clientVersion = 0, clientRelease = 0, clientLevel = 0, clientSublevel = 0;
    std::string osLevel{}, clientType{};
    bool keepsMountPoint = false;
    std::uint16_t maxMountPoints = 1;
    std::uint8_t autoFsRename = 0, validateProtocol = 0;
    std::uint32_t txnGroupMax = 0;
    std::uint8_t writePath = 0, readPath = 0;
    bool sessionsByServerOnly = false;
    std::string highAddress{}, lowAddress{}; // for sessions that the server opens
    bool hasSubfiles = false;
    std::optional<std::string> cancelledOwner{}; // null: the last session was not cancelled
    std::string key{};
    std::string sessionCounters{};
    std::uint64_t aggregateSize = 0;
    std::optional<Date> lockedUntil{}; // after too many wrong passwords
    std::string domain = "STANDARD";   // stored in domainMembers
};
extern const Table<Node> nodes;

struct DomainMember { // changed only by the policy component
    std::uint32_t node = 0;
    std::string domain{};
};
extern const Table<DomainMember> domainMembers;

struct Administrator {
    std::string name{};
    std::uint32_t id = 0;
    std::string contact{};
    std::string password{}; // encrypted, with the id as the seed
    std::uint8_t cipher = 0;
    std::optional<Date> passwordDate{}, lastAccess{};
    bool isLocked = false;
    std::uint16_t badPasswords = 0;
    Date registered{};
    std::string registeredBy{};
    std::optional<Date> lockedUntil{}; // after too many wrong passwords
};
extern const Table<Administrator> administrators;

bool admIsOver(Date lock); // whether a lock after wrong passwords has ended
template <typename Party> bool admIsLocked(const Party& party)
{
    return party.isLocked || (party.lockedUntil && !admIsOver(*party.lockedUntil));
}

// The classes of rights that administrators have.
struct ClassHolder {
    std::uint32_t admin = 0;
    Date granted{};
    std::string grantedBy{};
};
extern const Table<ClassHolder> systemAdmins, analystAdmins, operatorAdmins;

struct ScopedHolder {
    std::uint32_t admin = 0;
    std::optional<std::string> scope{}; // a policy domain or a storage pool; null: all of them
    Date granted{};
    std::string grantedBy{};
};
extern const Table<ScopedHolder> policyAdmins, storageAdmins;

struct NodeHolder {
    std::uint32_t admin = 0, node = 0;
    std::uint32_t kind = 0; // 1: owner, else access
    Date granted{};
    std::string grantedBy{};
};
extern const Table<NodeHolder> clientAdmins;

// NodeAddress and AdminPasswordDays are rows of the same table.
enum class ExtendedKind : std::uint32_t { nodeAddress = 1, adminPasswordDays = 2 }; // fixed: stored
struct NodeAddress {
    ExtendedKind kind = ExtendedKind::nodeAddress;
    std::string node{};
    std::string hostName{}, hostAddress{}, guid{};
};
extern const Table<NodeAddress> nodeAddresses;
struct AdminPasswordDays {
    ExtendedKind kind = ExtendedKind::adminPasswordDays;
    std::string admin{};
    std::uint32_t days = 0;
};
extern const Table<AdminPasswordDays> adminPasswordDays;

struct EmailAddress {
    std::uint32_t id = 0;
    std::string address{};
    std::uint8_t one = 1;
};
extern const Table<EmailAddress> nodeEmails, adminEmails;

// Proxy nodes: two rows for each pair.
enum class ProxySide : std::uint32_t { target = 1, agent = 2 }; // fixed: stored; what ProxyNode::node is
struct ProxyNode {
    ProxySide side = ProxySide::target;
    std::uint32_t node = 0, other = 0;
    Date granted{};
    std::string grantedBy{};
};
extern const Table<ProxyNode> proxyNodes;

struct NodeGroup { // a group, or one of its members
    std::string name{};
    std::uint32_t node = 0; // the member; 0: the group itself
    std::string description{};
    Date changed{};
    std::string changedBy{};
};
extern const Table<NodeGroup> nodeGroups;

// Options that the server gives to the clients of a node.
struct OptionSet {
    std::string name{};
    std::uint32_t id = 0;
    std::string description{}, changedBy{};
    Date changed{};
};
extern const Table<OptionSet> optionSets;
struct ClientOption {
    std::string set{}, name{};
    std::uint32_t number = 0; // numbers the values of an option
    std::string value{};
    bool isForced = false;
    std::string changedBy{};
    Date changed{};
};
extern const Table<ClientOption> clientOptions;

// A defined server has a row in each of two tables: ServerConnect and ServerInfo.
struct ServerConnect {
    std::string name{};
    std::string method{}, highAddress{}, lowAddress{};
    std::string password{}; // encrypted, with admNameSum of the name as the seed
    std::optional<Date> passwordDate{};
    std::uint16_t badPasswords = 0;
    std::string definedBy{};
    Date defined{};
    std::string changedBy{};
    std::optional<Date> changed{};
    std::string url{}, description{}, key{};
    std::uint8_t cipher = 0;
    std::uint16_t compression = 1;
    std::optional<std::uint32_t> version{}, release{}, level{}, sublevel{};
    std::uint16_t validateProtocol = 0;
    std::optional<std::uint8_t> roles{};
    std::string functions{};
};
extern const Table<ServerConnect> serverConnects;

enum KeyReset : std::uint8_t { resetNodeKey = 4, resetServerKey = 8 }; // fixed: stored
struct ServerInfo {
    std::string name{};
    std::uint32_t id = 0;
    std::string nodeName{}, nodePassword{};
    std::optional<Date> passwordDate{};
    std::uint16_t badPasswords = 0;
    std::optional<std::uint32_t> graceDays{};
    std::uint8_t cipher = 0;
    std::uint8_t resets = 0; // the keys that the next sign-on replaces
    std::optional<std::uint16_t> mayDeleteArchives{};
    std::string nodeKey{};
    std::optional<Date> lastAccess{};
    std::uint64_t lastBytesReceived = 0, lastBytesSent = 0;
    std::uint32_t lastDurationMs = 0, lastIdleMs = 0, lastCommMs = 0, lastMediaMs = 0;
    bool isLocked = false;
    std::uint16_t mayBeReplaced = 0;
};
extern const Table<ServerInfo> serverInfos;

// The activity log: the server's messages, and events of clients and other servers.
enum class LogOrigin : std::uint16_t { server = 0, client = 1 }; // fixed: stored
struct LogEntry {
    Date date{};
    std::uint16_t sequence = 0; // numbers the rows of the same second
    std::uint32_t number = 0;   // of the message; 0: none
    std::string text{};
    LogOrigin origin = LogOrigin::server;
    std::optional<std::uint32_t> peerSession{};
    std::optional<std::uint8_t> severity{};
    std::string node{}, owner{}, schedule{}, domain{}, server{};
    std::optional<std::uint32_t> session{}, process{};
};
extern const Table<LogEntry> activityLog;

// Summaries of ended processes, sessions and mounts.
struct ActivitySummary {
    Date start{};
    std::uint16_t sequence = 0;
    Date end{};
    std::uint32_t number = 0;
    std::string activity{}, entity{};
    std::uint64_t examined = 0, affected = 0, failed = 0, bytes = 0;
    std::uint32_t idleSeconds = 0, mediaWaitSeconds = 0, processes = 0;
    std::optional<std::uint32_t> hasFailed{};
    std::string method{}, address{}, schedule{}, volume{}, library{}, drive{}, lastUse{};
    std::uint32_t commWaitSeconds = 0; // for moves and reclamations: the number of offsite volumes
};
extern const Table<ActivitySummary> activitySummaries;

// Event rules say which receivers get which events.
struct EventRule {
    Date date{};
    std::uint16_t sequence = 0;
    std::string receiver{}, event{};
    std::uint32_t operation = 0; // 255: the receiver gets the event, 0: it does not
    std::string partner{};       // the server or node, or a pattern of names
};
extern const Table<EventRule> serverEventRules, clientEventRules;

// A line of a command script.
struct StoredCommand {
    std::string script{};
    std::uint32_t line = 0; // 0: the description
    std::string text{};
    Date changed{};
    std::string changedBy{};
};
extern const Table<StoredCommand> storedCommands;

extern const TableBase serverAttributes; // rows of different kinds
