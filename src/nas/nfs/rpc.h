// Remote procedure calls (ONC RPC, version 2) over UDP and TCP, as NFS clients make them. A program answers calls on
// many threads at once.
#pragma once

#include <string>

#include "nas/nfs/xdr.h"

class outStreamDesc;

struct RpcCall {
    std::string client{}; // its address, in digits
    std::uint32_t id = 0, program = 0, version = 0, procedure = 0;
    std::uint32_t credentialKind = 0;
    std::string_view credential{};
    XdrReader arguments{};
    XdrWriter results{};
};

enum RpcResult { rpcDone, rpcNoProcedure, rpcBadArguments, rpcDenied }; // denied: who calls does not say who he is

struct RpcProgram {
    const char* name;
    std::uint32_t number, lowVersion, highVersion;
    RpcResult (*serve)(RpcCall& call);
};

// The whole reply; empty: the call makes no sense, and gets none.
std::vector<std::byte> rpcAnswer(const RpcProgram& program, const std::string& client, std::span<const std::byte> call);

// Serves a program at a port, over UDP and TCP. 0, or -1 after a message.
[[nodiscard]] int rpcRegisterService(const RpcProgram& program, std::uint16_t port);
void rpcHalt(); // all of them; waits until no call is being served
void rpcStatus(outStreamDesc* out);
