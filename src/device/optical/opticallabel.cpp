/*
 * Converts the label of an optical side between its struct and its 8192 bytes on the disk. Writing
 * and reading share the offsets below, so a change to one must be matched in the other.
 */
#include "device/optical/opticallabel.h"

#include <cstring>

#include "device/tapetypes.h"
#include "kernel/bytes.h"

static constexpr char signature[] = "$KORB$00", version[] = "1.0";
static constexpr std::size_t nameAt = 16, nameSize = 64, sideAt = 80, beginAt = 81;

std::vector<std::byte> opticalPutLabel(const OpticalLabel& label)
{
    std::vector<std::byte> made(opticalLabelSize);
    std::memcpy(made.data(), signature, 8);
    std::memcpy(&made[8], version, sizeof version - 1);
    std::memcpy(&made[nameAt], label.name.data(), std::min(label.name.size(), mediaLongestName));
    made[sideAt] = std::byte{label.isSideB};
    putBe32(&made[beginAt], label.begin);
    return made;
}

bool opticalReadLabel(std::span<const std::byte> from, OpticalLabel& label)
{
    label = {};
    if (from.size() < opticalLabelSize || std::memcmp(from.data(), signature, 8) != 0) return false;
    const std::string_view name(reinterpret_cast<const char*>(&from[nameAt]), nameSize);
    // find() gives npos if there is no space or zero, so the smallest value also limits the
    // length.
    label.name = name.substr(0, std::min({name.find(' '), name.find('\0'), mediaLongestName}));
    label.isSideB = from[sideAt] == std::byte{1};
    label.begin = be32(&from[beginAt]);
    // A side byte above 1 or an empty name is refused, though `label` is filled by then.
    return from[sideAt] <= std::byte{1} && !label.name.empty();
}
