// Nodes, administrators and servers that have signed on with AES. From then on the server refuses to sign them on with
// DES.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "accounts/answer.h"

class TmTxnDesc;
enum class AdmParty : std::uint8_t { node, admin, server };

// Whether the name has signed on with AES. Also true when the rows cannot be read, and for an administrator with the
// name and password of a node that has used AES.
[[nodiscard]] bool admHasUsedAes(AdmParty party, std::string_view name, std::string_view password);
void admNoteAes(AdmParty party, std::string_view name);
// Renames the record of a node or an administrator, or removes it when the new name is empty.
[[nodiscard]] AdmAnswer admFollowSignOns(TmTxnDesc* txn, AdmParty party, const std::string& name,
                                         const std::string& newName = {});
