// Definitions of other servers and storage agents. A verification key shows both sides that they still mean the same
// partner.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "accounts/answer.h"
#include "accounts/peer.h"
#include "kernel/date.h"

class TmTxnDesc;

struct ServerDefinition {
    std::string name{};
    std::string method = "TCPIP", highAddress{}, lowAddress{};
    std::string password{}; // the password with which the partner signs on here; the caller wipes it
    std::string nodeName{}; // the node that owns this server's data on the partner
    std::string nodePassword{};
    std::string key{}, nodeKey{};                // verification keys; empty: none
    bool keyReset = false, nodeKeyReset = false; // the next sign-on makes a new key
    std::uint32_t graceDays = 5;
    bool isLocked = false;
    std::string definedBy{}, description{}, url{};
};

// Reads a server's definition, and counts a use of it until admReleaseServer.
[[nodiscard]] AdmAnswer admLookupServer(std::string_view name, ServerDefinition& server);
void admReleaseServer(std::string_view name);
void admReadServerKeys(ServerDefinition& server);
// Whether this is the server of this storage agent.
bool admIsAgentsServer(std::string_view name);

[[nodiscard]] AdmAnswer admDefineServer(TmTxnDesc* txn, const ServerDefinition& server); // or replaces it

[[nodiscard]] AdmAnswer admSetServerKey(TmTxnDesc* txn, std::string_view name, std::string_view key, bool ofNode);
// As admSetServerKey, in its own transaction.
[[nodiscard]] AdmAnswer admKeepServerKey(std::string_view name, std::string_view key, bool ofNode);

// Record data of a session with the server, each in a transaction of its own.
[[nodiscard]] AdmAnswer admRecordServerSignOn(std::string_view name, const ClientLevel& level, const FunctionMap& map,
                                              bool success);
struct ServerSessionStats {
    std::uint64_t bytesReceived = 0, bytesSent = 0;
    std::uint32_t durationMs = 0, idleMs = 0, commMs = 0, mediaMs = 0;
};
void admRecordServerStats(std::string_view name, const ServerSessionStats& stats);
// The password of this server's node there.
[[nodiscard]] AdmAnswer admSetNodePasswordAt(std::string_view name, std::string_view password);

// Encrypt a password for a file, and decrypt it.
std::string admFilePassword(std::string_view password, std::string_view server);
[[nodiscard]] AdmAnswer admReadFilePassword(std::string_view text, std::string_view server, std::string& password);

// The key that this server gives its partners.
std::string admGetDefaultServerKey();
