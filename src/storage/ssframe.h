// An object is stored as a group of frames. See docs/volumes.md.
#pragma once

#include <cstddef>
#include <cstdint>

#include "device/pvrblock.h"

struct SsGroup { // the server and object to which the data belongs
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
    blocks32K = 20,       // a frame and a block header together fill a block
    blocks32KLabels = 21, // for devices that use 8 bytes of each block
    blocks256K = 22
};
std::uint32_t ssGetFrameSize(SsFormat format); // including the frame header; 0: no such format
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
void ssMarkShredded(std::byte* at);
[[nodiscard]] bool ssIdentifyFrame(const std::byte* at, SsFrame& frame); // of any group; false: no frame header
// Reads the header of a frame. False, after a message: it is not the group's frame with this sequence number.
[[nodiscard]] bool ssReadFrame(const std::byte* at, const SsGroup& group, std::uint32_t sequence,
                               std::uint32_t frameSize, SsFrame& frame);
