// The server's transactions, tables, ids and policy, as its storage agent uses them. Most changes are queued: if the
// server refuses one, the transaction can only be undone.
#pragma once

#include "db/tb.h"
#include "policy/policy.h"

class AdmRemote;
class TmRemote;

TmRemote& lfServersTxns();
TbRc lfTableOpen(TmTxnDesc* txn, std::string_view name, TbUse use, TbHandle*& opened);
int lfAssignObjectId(std::uint64_t& id);
int lfAssignVolumeId(std::uint64_t& id);
PolicyPointer lfLoadDomain(std::uint32_t node); // the node's policy on the server; null: none that can be used
// Asks the server about nodes and administrators who sign on at this agent.
AdmRemote& lfServersAccounts();
void lfTellCancelled(const std::string& node, const std::string& user);
