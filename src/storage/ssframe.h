// How objects lie in storage: as a group of frames. Each frame begins with a header that tells whose it is, which one
// of the group, and a checksum of its data; one without data closes the group. See docs/volumes.md.
#pragma once

#include <cstddef>
#include <cstdint>

#include "device/pvrblock.h"

struct SsGroup { // who the data belongs to
    std::uint32_t server = 0;
    std::uint64_t id = 0;
    friend bool operator==(const SsGroup&, const SsGroup&) = default;
};

inline constexpr std::uint32_t ssFrameHeader = 32, ssBlockHeader = pvrBlockHeader;
inline constexpr std::uint32_t ssLargestFrame = 262'144;

// How the data of an object is divided; fixed: kept with each object.
enum class SsFormat : std::uint32_t {
    frames4K = 4,
    frames16K = 5,
    frames32K = 6,
    frames64K = 7,
    frames256K = 9,
    blocks32K = 20,       // with room for a block header in front of each frame, and with it whole blocks
    blocks32KLabels = 21, // on devices that keep 8 bytes of each for themselves
    blocks256K = 22
};
std::uint32_t ssGetFrameSize(SsFormat format); // with its header; 0: no such format
inline std::uint32_t ssDataOfFrame(std::uint32_t frameSize) { return frameSize - ssFrameHeader; }

struct SsFrame {
    enum Version : std::uint16_t { unchecked = 2, checked = 3, shredded = 4 };
    std::uint16_t version = checked;
    std::uint32_t sequence = 0; // from 1
    std::uint32_t length = 0;   // of the data; 0: the end
    SsGroup group{};
    std::uint32_t crc = 0;
};
void ssPutFrame(std::byte* at, const SsFrame& frame);
void ssMarkShredded(std::byte* at); // whoever reads this frame later learns what has become of its data
[[nodiscard]] bool ssIdentifyFrame(const std::byte* at, SsFrame& frame); // whosever it is; false: there is none
// False after messages: no header of this group's next frame.
[[nodiscard]] bool ssReadFrame(const std::byte* at, const SsGroup& group, std::uint32_t sequence,
                               std::uint32_t frameSize, SsFrame& frame);
