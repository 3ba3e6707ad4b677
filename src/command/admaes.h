// Nodes, administrators and servers that have signed on with AES. From then on the server refuses to sign them on with
// DES, since a recorded sign-on with DES is enough to find the password.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "command/admanswer.h"

class tmTxnDesc;
enum class AdmParty : std::uint8_t { node, admin, server };

// Also when that cannot be found out, and for an administrator who has the name and the password of a node that has.
[[nodiscard]] bool admHasUsedAes(AdmParty party, std::string_view name, std::string_view password);
void admNoteAes(AdmParty party, std::string_view name);
// A node or an administrator has another name now, or none any more.
[[nodiscard]] AdmAnswer admFollowSignOns(tmTxnDesc* txn, AdmParty party, const std::string& name,
                                         const std::string& newName = {});
