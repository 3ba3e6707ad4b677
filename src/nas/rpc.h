// Remote procedure calls (ONC RPC, version 2) over UDP and TCP. Programs answer calls on many threads at once.
#pragma once

#include <memory>
#include <string>

#include "nas/xdr.h"

class OutStreamDesc;
class Socket;

struct RpcKept { // what a program keeps for further calls of a connection; deleted after some seconds without use
    std::shared_ptr<void> what{};
    std::uint64_t usedAtNs = 0;
};

struct RpcCall {
    RpcKept& kept;
    std::string client{}; // the client's address, in digits
    std::uint32_t id = 0, program = 0, version = 0, procedure = 0;
    std::uint32_t credentialKind = 0;
    std::uint32_t mostData = 0; // the most data that one reply should have
    std::string_view credential{};
    XdrReader arguments{};
    XdrWriter results{};
};

enum RpcResult { rpcDone, rpcNoProcedure, rpcBadArguments, rpcDenied }; // denied: the caller has not said who it is

struct RpcProgram {
    const char* name;
    std::uint32_t number, lowVersion, highVersion;
    RpcResult (*serve)(RpcCall& call);
};

// Receives a whole record. False: the connection has failed, or the record is invalid or longer than `longest`.
[[nodiscard]] bool rpcReceiveRecord(Socket& from, std::size_t longest, std::vector<std::byte>& record);
[[nodiscard]] bool rpcSendRecord(Socket& to, std::span<const std::byte> record);

// Serves a program at a port, over UDP and TCP. 0, or -1 after a message.
[[nodiscard]] int rpcRegisterService(const RpcProgram& program, std::uint16_t port);
void rpcHalt(); // ends all services; waits until no call is being served
void rpcStatus(OutStreamDesc* out);
