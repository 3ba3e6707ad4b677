// Nodes: the machines, servers and file servers whose data is kept here. Most tables know a node by its id, which is
// never used again.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "accounts/answer.h"
#include "accounts/peer.h"
#include "kernel/date.h"

class TmTxnDesc;

enum class NodeType : std::uint32_t { client = 1, server = 3, nas = 4 }; // fixed: stored

// ---- Signing on ----------------------------------------------------------------------------------------------------

struct NodeOpen {
    std::uint32_t id = 0;
    std::string password; // to be wiped by the caller; empty: none is set
    bool passwordExpired = false;
    Date lastAccess;
    NodeType type = NodeType::client;
    std::string platform, domain;
    std::uint8_t compression = 0; // 0 the client decides, 1 no, 2 yes
    bool mayDeleteArchives = false, mayDeleteBackups = false;
    std::uint8_t autoFsRename = 0;     // 0 no, 1 yes, 2 the client decides
    std::uint8_t validateProtocol = 0; // checksums: 0 none, 1 of data only, 2 of everything
    std::uint32_t txnGroupMax = 0;     // 0: not told by the server of this agent
    std::uint16_t maxMountPoints = 0;  // 0xFFFF: no limit
    bool keepsMountPoint = false, aggregates = false, hasSubfiles = false;
    std::uint8_t writePath = 0, readPath = 0; // 0 any, 1 LAN, 2 LAN-free
    bool sessionsByServerOnly = false;
    bool lastSessionCancelled = false; // by an administrator; the client is informed once
};

// Opens a node for a session, and counts a use until admCloseNode.
[[nodiscard]] AdmAnswer admOpenNode(std::string_view name, std::string_view platform, std::uint32_t sessNum,
                                    NodeOpen& node);
void admCloseNode(std::string_view name, std::uint32_t sessNum);

struct SignOnNote {
    std::string platform{}, osLevel{}, hostName{}, hostAddress{}, guid{};
    ClientLevel level{};
};
// Notes a sign-on or a wrong password, in a transaction of its own. Too many wrong passwords in a row lock the node.
[[nodiscard]] AdmAnswer admUpdateNodeSignOn(std::string_view name, const SignOnNote& note, bool success);

struct NodeSessionStats {
    std::string method{};
    std::uint64_t bytesReceived = 0, bytesSent = 0, durationMs = 0, idleMs = 0, commMs = 0, mediaMs = 0;
};
[[nodiscard]] AdmAnswer admUpdateNodeSessionStats(std::string_view name, const NodeSessionStats& stats);

// The newest form of filespace names that the node's clients have supported: 0 to 5 (Unicode).
[[nodiscard]] AdmAnswer getNodeConv(std::string_view name, std::uint16_t& state);
[[nodiscard]] AdmAnswer setNodeConv(std::string_view name, std::uint16_t state);

// ---- Changes -------------------------------------------------------------------------------------------------------

// Checks the password and stores it in upper case. Clears the count of wrong passwords, but does not unlock the node.
[[nodiscard]] AdmAnswer admSetNodePassword(TmTxnDesc* txn, std::string_view name, std::string_view password);

struct NodeRegistration {
    std::string name{}, password{}, contact{};
    NodeType type = NodeType::client;
    std::uint16_t conversionState = 0;
    std::string by = "OPEN_REGISTRATION", domain = "STANDARD";
};
[[nodiscard]] AdmAnswer admRegisterNode(TmTxnDesc* txn, const NodeRegistration& node);
[[nodiscard]] AdmAnswer admSetNodeSessCanceled(TmTxnDesc* txn, std::string_view name,
                                               std::string_view owner); // txn may be null
[[nodiscard]] AdmAnswer admSetDeltaStored(TmTxnDesc* txn, std::string_view name);
[[nodiscard]] AdmAnswer admUpdateNodeKey(TmTxnDesc* txn, std::string_view name, std::string_view key);

// Services of the inventory for nodes.
struct AdmInventory {
    AdmAnswer (*addNode)(TmTxnDesc* txn, std::uint32_t node); // called in the transaction that adds the node
    bool (*hasUnicodeFs)(TmTxnDesc* txn, std::uint32_t node); // also true when that is unknown
};
extern const AdmInventory admInventory;

// ---- Names and ids -------------------------------------------------------------------------------------------------

std::optional<std::uint32_t> admGetNodeId(std::string_view name);
std::string admNodeNameForId(std::uint32_t id);   // empty: there is none
std::string admGetNodeKey(std::string_view name); // the verification key of a server that keeps its data here
