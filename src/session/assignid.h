// Unique ids of stored objects and volumes, never reused. The component that makes them sets an IdSource at the start.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

enum class IdKind : std::uint32_t { object = 0, volume = 1 }; // fixed: sent

std::string smFormatId(std::uint64_t id); // "0.17"

using IdSource = int (*)(std::uint64_t& id); // 0, or an error code
void smSetIdSource(IdKind kind, IdSource source);

inline constexpr int idsNotServed = 1;                        // no source is set, or the agent's server does not answer
[[nodiscard]] int smAssignId(IdKind kind, std::uint64_t& id); // 0, idsNotServed, or the IdSource's error
// Adds ids until `ids` has `count` of them. After an error there are fewer.
[[nodiscard]] int smMakeIds(IdKind kind, std::size_t count, std::vector<std::uint64_t>& ids);
