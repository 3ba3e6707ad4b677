// The server's transactions, tables, ids and policy, as its storage agent uses them: under the same interfaces as on a
// server. Changes are queued and sent together, with the next row that the transaction reads or with its end. When the
// server refuses a change, the agent learns it only then, and the transaction can only be undone.
#pragma once

#include "db/tb.h"
#include "policy/policy.h"

class AdmRemote;
class tmRemote;

tmRemote& smServersTxns();
TbRc smTableOpen(tmTxnDesc* txn, std::string_view name, TbUse use, tbHandle*& opened);
int smAssignObjectId(std::uint64_t& id);
int smAssignVolumeId(std::uint64_t& id);
PolicyPointer smLoadDomain(std::uint32_t node); // the policy that is in force on the server; null: none
// Asks the server about nodes and administrators who sign on at this agent, and tells it of their sessions.
AdmRemote& smServersAccounts();
void smTellCancelled(const std::string& node, const std::string& user);
