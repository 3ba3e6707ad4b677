// MD5, only for protocols that prescribe it.
#pragma once

#include <array>
#include <cstddef>
#include <span>

using Md5 = std::array<std::byte, 16>;
[[nodiscard]] bool md5(std::span<const std::byte> data, Md5& digest); // false: the machine's library refuses
