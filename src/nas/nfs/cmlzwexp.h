// Expands files compressed by clients: LZW with codes of 9 to 16 bits.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

class CmExpander
{
public:
    using Source = std::function<std::size_t(std::span<std::byte>)>; // fewer bytes than asked for: the end
    explicit CmExpander(Source source, unsigned mostBits = 16) : source(std::move(source)), mostBits(mostBits) {}

    // Fills `to`, or gives fewer bytes at the end of the data. False: the data is not compressed in this form.
    [[nodiscard]] bool read(std::span<std::byte> to, std::size_t& got);

private:
    static constexpr unsigned leastBits = 9, clearCode = 256, firstFree = 257;
    [[nodiscard]] bool begin();
    bool nextCode(unsigned& code); // false: the end
    bool nextGroup();
    void noteGroup();
    void clear();
    void pushString(unsigned code);

    const Source source;
    unsigned mostBits;
    bool hasBegun = false, hasEnded = false;
    bool isGrouped = false; // further codes can follow a clear code in its group of eight

    std::vector<std::uint16_t> prefixes;
    std::vector<std::byte> suffixes, stack;
    unsigned nextFree = firstFree, previous = 0;
    std::byte first{}; // first byte of the previous string

    unsigned bits = leastBits;
    std::vector<std::byte> group, savedGroup, replay; // a group is eight codes: as many bytes as a code has bits
    std::size_t bitAt = 0, bitEnd = 0;
    unsigned groups = 0; // groups read since `bits` was set
    bool isCleared = false;
};
