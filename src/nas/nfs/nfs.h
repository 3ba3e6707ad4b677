// The NFS service: client machines mount and read what nodes have stored.
#pragma once

#include <string>

#include "nas/rpc.h"

class OutStreamDesc;

// Start step: begins the service if the options want it and something is exported.
int nfsStart();
void nfsServiceHalt();

// ---- Exports -------------------------------------------------------------------------------------------------------

// What a client's machine may read.
struct NfsRights {
    std::string node{}; // the node that the machine belongs to; empty: none
    std::vector<std::string> paths{};
    bool covers(const std::string& path) const; // `path`: "*", or a node's name
    bool coversNode(std::uint32_t node) const;  // 0: all nodes
};
[[nodiscard]] bool nfsRightsOf(const std::string& client, NfsRights& rights); // false: the rights cannot be read now

std::string nfsHandleOf(std::uint64_t object);

extern const RpcProgram nfsProgram, mountProgram;
void mountStatus(OutStreamDesc* out);
void mountForgetAll();

struct NfsPorts {
    std::uint16_t nfs = 2049, mount = 1027;
};
extern NfsPorts nfsPorts;
