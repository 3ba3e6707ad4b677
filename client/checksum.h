// A checksum of contents. fixed: stored
#pragma once

#define XXH_INLINE_ALL
#include <xxhash.h>

#include <span>
#include <string>

// Feeds data piece by piece into one running XXH3 state and gives its 64-bit digest as decimal
// text.
class Checksum
{
public:
    Checksum() { XXH3_64bits_reset(&state); }
    void add(std::span<const std::byte> data) { XXH3_64bits_update(&state, data.data(), data.size()); }
    std::string text() const { return std::to_string(XXH3_64bits_digest(&state)); }

private:
    XXH3_state_t state;
};
