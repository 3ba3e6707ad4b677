// Who has proved his password with AES once. Passwords that are proved with DES can be found by whoever listens or
// asks, so that nobody who knows better is ever asked for less.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "command/admanswer.h"
#include "db/table.h"

struct AesUser {
    std::uint32_t kind = ofNode; // fixed: stored; tells these rows from others of the table
    std::string node{};          // or the administrator
    static constexpr std::uint32_t ofNode = 101, ofAdmin = 102;
};
extern const Table<AesUser> aesUsers;

enum class AdmParty : std::uint8_t { node, admin, server };

// Also when that cannot be found out, and for an administrator who has the name and the password of a node that has.
[[nodiscard]] bool admHasUsedAes(AdmParty party, std::string_view name, std::string_view password);
void admNoteAes(AdmParty party, std::string_view name);
// An administrator has another name now, or none any more.
[[nodiscard]] AdmAnswer admFollowAes(tmTxnDesc* txn, const std::string& name, const std::string& newName);
