// The label in front of each side of an optical disk, 8192 bytes. By offset, with the sizes in brackets:
//
//    0  $KORB$00 (8); 8 "1.0" (8); 16 the name of the volume (64); 80 the side, 0 or 1 (1); 81 the byte at which the
//       data of the side begin (4)
//
// The rest is zeros. Numbers are big-endian.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <vector>

inline constexpr std::size_t opticalLabelSize = 8192;

struct OpticalLabel {
    std::string name{};
    bool isSideB = false;
    std::uint32_t begin = 24'576;
};
std::vector<std::byte> opticalPutLabel(const OpticalLabel& label);
[[nodiscard]] bool opticalReadLabel(std::span<const std::byte> from, OpticalLabel& label);
