// The accounts of this machine's users, and their groups.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

std::string accountName(std::uint32_t account);                    // empty: it has none
std::string accountOwnName();                                      // of the one for which this process runs
std::optional<std::uint32_t> groupNumber(const std::string& name); // nothing: there is no such group
