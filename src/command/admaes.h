// What is kept of right sign-ons. Who has proved his password with AES once: passwords that are proved with DES can be
// found by whoever listens or asks, so that nobody who knows better is ever asked for less. And from where he came.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "command/admanswer.h"
#include "db/table.h"

enum class AdmParty : std::uint8_t { node, admin, server }; // fixed: stored

struct KnownNetworks {
    explicit KnownNetworks(AdmParty party = {}, std::string name = {})
        : kind(103 + static_cast<std::uint32_t>(party)), name(std::move(name))
    {
    }

    std::uint32_t kind; // fixed: stored; tells these rows from others of the table
    std::string name;
    std::string networks; // the newest first, each between spaces
};
extern const Table<KnownNetworks> knownNetworks;

// Also when that cannot be found out, and for an administrator who has the name and the password of a node that has.
[[nodiscard]] bool admHasUsedAes(AdmParty party, std::string_view name, std::string_view password);
void admNoteAes(AdmParty party, std::string_view name);
// A node or an administrator has another name now, or none any more.
[[nodiscard]] AdmAnswer admFollowSignOns(tmTxnDesc* txn, AdmParty party, const std::string& name,
                                         const std::string& newName = {});
