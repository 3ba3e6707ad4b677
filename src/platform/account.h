// The accounts of this machine's users, and their groups.
#pragma once

#include <cstdint>
#include <optional>
#include <string>

std::string accountName(std::uint32_t account);                    // empty: it has none
std::optional<std::uint32_t> groupNumber(const std::string& name); // nothing: there is no such group
