// The server's transactions, tables, ids and policy, as its storage agent uses them. Most changes are queued: if the
// server refuses one, the transaction can only be undone.
#pragma once

#include "db/tb.h"
#include "policy/policy.h"

class AdmRemote;
class TmRemote;

TmRemote& smServersTxns();
TbRc smTableOpen(TmTxnDesc* txn, std::string_view name, TbUse use, TbHandle*& opened);
int smAssignObjectId(std::uint64_t& id);
int smAssignVolumeId(std::uint64_t& id);
PolicyPointer smLoadDomain(std::uint32_t node); // the node's policy on the server; null: none that can be used
// Asks the server about nodes and administrators who sign on at this agent.
AdmRemote& smServersAccounts();
void smTellCancelled(const std::string& node, const std::string& user);
