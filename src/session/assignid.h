// Ids that are unique in a server's database and given once: of stored objects, and of volumes. Whoever owns a kind
// says at its start on a server how it makes them. A storage agent gets its ids from its server.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

enum class IdKind : std::uint32_t { object = 0, volume = 1 }; // fixed: sent

std::string imFormatId(std::uint64_t id); // "0.17"

using IdSource = int (*)(std::uint64_t& id); // 0, or the owner's code
void smSetIdSource(IdKind kind, IdSource source);

inline constexpr int idsNotServed = 1;                        // nobody makes them here, or no server answers
[[nodiscard]] int smAssignId(IdKind kind, std::uint64_t& id); // 0, idsNotServed, or the owner's code
[[nodiscard]] int smMakeIds(IdKind kind, std::size_t count, std::vector<std::uint64_t>& ids); // also when some came
