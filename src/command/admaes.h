// Names that have proved their password with AES. From then on the server takes no proof with DES for them, by which
// anybody who listens or asks could find the password.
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
