// The accounts of this machine's users, and their groups.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

std::string accountName(std::uint32_t account);                    // empty: no such account
std::string accountOwnName();                                      // the account that this process runs as
std::optional<std::uint32_t> groupNumber(const std::string& name); // nothing: no such group
