// Client acceptors: the addresses where nodes listen.
#pragma once

#include "accounts/tables.h"

struct NodeAcceptor {
    static constexpr std::uint8_t noMethod = 99;
    std::uint32_t kind = 8; // fixed: stored; the table has other kinds of rows, too
    std::string node{}, highAddress{}, lowAddress{};
    std::uint8_t method = noMethod; // fixed: sent; 1: TCP/IP
};
extern const Table<NodeAcceptor> nodeAcceptors;

// Stores the acceptor in place of the node's previous one.
[[nodiscard]] AdmAnswer admRegisterCad(TmTxnDesc* txn, const NodeAcceptor& acceptor);
[[nodiscard]] AdmAnswer admGetCadInfo(TmTxnDesc* txn, NodeAcceptor& acceptor); // admNoRow: acceptor.node has none
