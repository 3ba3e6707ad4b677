// Client acceptors: where a node's client listens, so that the server can call it when there is work for it.
#pragma once

#include "command/admtables.h"

struct NodeAcceptor {
    static constexpr std::uint8_t noMethod = 99;
    std::uint32_t kind = 8; // fixed: stored; tells these rows from others of the table
    std::string node{}, highAddress{}, lowAddress{};
    std::uint8_t method = noMethod; // fixed: sent; 1: TCP/IP
};
extern const Table<NodeAcceptor> nodeAcceptors;

// In place of the one that the node has.
[[nodiscard]] AdmAnswer admRegisterCad(tmTxnDesc* txn, const NodeAcceptor& acceptor);
[[nodiscard]] AdmAnswer admGetCadInfo(tmTxnDesc* txn, NodeAcceptor& acceptor); // of its node; admNoRow: it has none
